#include "game/data/basic_info.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <vector>

namespace varn {

struct SettingRange {
    int initial, low, high;
};
static constexpr SettingRange SettingRanges[] = {
    {32, 16, 48},                                                                          // TileSize
    {8, 4, 8},                                                                             // Facings
    {8, 0, 8},                                                                             // MoveDirections
    {1, 0, 1},                                                                             // Midi
    {60, 1, 60},                                                                           // FramesPerSecond
    {1, 0, 1},                                                                             // Shadows
    {0, 0, 127},                                                                           // MidiDevice
    {3, 3, 5},                                                                             // Patterns
    {0, 0, 1},                                                                             // WholeTileSteps
    {0, 0, 1},                                                                             // TallCollision
    {1, 1, 127},                                                                           // CharacterSet
    {0, 0, 1},                                                                             // Language
    {0, 0, 2},                                                                             // TextSmoothing
    {0, -100, 100},                                                                        // LetterSpacing
    {6, -128, 127},                                                                        // MessageLineSpacing
    {4, 4, 127},    {4, 4, 127},                                                           // unused
    {6, -128, 127},                                                                        // ChoiceLineSpacing
    {0, 0, 1},                                                                             // Smoothing
    {1, 0, 1},                                                                             // RunInBackground
    {0, -128, 127},                                                                        // unused
    {0, 0, 1},                                                                             // DoubleSmallScreen
    {1, 0, 1},      {1, 0, 1},      {1, 0, 1},      {1, 0, 1},      {1, 0, 1}, {1, 0, 1},  // AllowF4 to AllowScreenshot
    {0, -128, 127}, {0, -128, 127}, {0, -128, 127}, {0, -128, 127},                        // unused
    {1, 1, 8},                                                                             // ScreenScale
    {1, 0, 3},                                                                             // LoadingFades
    {0, 0, 1},                                                                             // LoopPatterns
};
static_assert(std::size(SettingRanges) == BasicInfo::SettingCount);

BasicInfo::BasicInfo() {
    std::ranges::transform(SettingRanges, settings.begin(), &SettingRange::initial);
    strings[Title] = "New Game Name";
}

struct Number {
    int& value;
    int low, high;
};

// Serialises a list of numbers, each with the type `Stored`. If the file's list is shorter, the remaining numbers are
// unchanged; if it is longer, the extra ones are ignored.
template <class Stored, class Archive>
static void Numbers(Archive& a, std::span<const Number> numbers) {
    std::vector<Stored> list;
    for (const Number& number : numbers) list.push_back(Stored(number.value));
    a(list);
    for (size_t i = 0; i < std::min(numbers.size(), list.size()); ++i)
        numbers[i].value = std::clamp<int>(list[i], numbers[i].low, numbers[i].high);
}

template <class Archive>
static void BasicFields(Archive& a, BasicInfo& basic) {
    constexpr int any = 32767;
    const Number first[] = {{basic.editorVersion, -any, any},
                            {basic.screenWidth, 160, 4096},
                            {basic.screenHeight, 160, 4096},
                            {basic.gaugeX, -any, any},
                            {basic.gaugeY, -any, any}};
    std::vector<Number> second = {{basic.dataVersion, 0, any}};
    for (size_t speed = 0; speed < basic.partyStep.size(); ++speed) {
        second.push_back({basic.partyStep[speed], 1, any});
        second.push_back({basic.eventStep[speed], 1, any});
    }
    std::vector<Number> settings;
    for (size_t i = 0; i < basic.settings.size(); ++i)
        settings.push_back({basic.settings[i], SettingRanges[i].low, SettingRanges[i].high});
    int customTitle = basic.customTitle ? 1 : -1;
    const Number ints[] = {{customTitle, -1, 1}};
    std::vector<std::string> strings(basic.strings.begin(), basic.strings.end());

    Numbers<int16_t>(a, first);
    Numbers<int16_t>(a, second);
    Numbers<int8_t>(a, settings);
    if constexpr (Archive::Reading) a.characterSet = basic.settings[basic.CharacterSet];  // for the strings below
    Numbers<int>(a, ints);
    a(strings);

    basic.customTitle = customTitle == 1;
    std::ranges::copy_n(strings.begin(), std::min(strings.size(), basic.strings.size()), basic.strings.begin());
    int& tileSize = basic.settings[basic.TileSize];
    if (tileSize != 16 && tileSize != 40 && tileSize != 48) tileSize = 32;
    int& patterns = basic.settings[basic.Patterns];
    if (patterns != 5) patterns = 3;
}
void Fields(SaveReader& a, BasicInfo& basic) { BasicFields(a, basic); }
void Fields(SaveWriter& a, BasicInfo& basic) { BasicFields(a, basic); }

}  // namespace varn
