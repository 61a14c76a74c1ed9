#include "game/state/system_state.h"

#include <algorithm>

#include "game/data/limits.h"
#include "game/data/text.h"
#include "game/state/game.h"

namespace varn {

SystemState::SystemState(const StartValues& start, const BasicInfo& basic) {
    const int width = start.ViewWidth(), tile = start.tileSize;
    messageFontSize = width >= 800 ? 28 : width >= 640 ? 22 : 12;
    rubySize = width >= 640 ? 10 : 5;
    waitCursorX = int16_t(tile * 10);
    waitCursorY = int16_t(tile * 4.3);
    textInputX = int16_t(tile * 4.7);
    textInputY = int16_t(tile * 12.5);
    const int margin = DataRules(basic).oldChoiceLayout ? -999 : 14 / start.screenScale;
    choiceMargin = {margin, margin};
}

// The entry number that a save stores for a sound that was played by file name.
static constexpr int ByFile = -3;

template <class Archive>
static void SoundEntry(Archive& a, ListedSound& music) {
    int entry = music.byFile ? ByFile : music.entry;
    a(entry);
    if constexpr (Archive::Reading) {
        music.entry = entry;
        music.byFile = entry == ByFile;
    }
}

// Serialises a list. If the save has fewer items, the list keeps its length.
template <class Archive, class T>
static void List(Archive& a, std::vector<T>& list) {
    int count = int(list.size());
    a(count);
    for (int i = 0; i < count; ++i) {
        if constexpr (Archive::Reading) {
            if (!a.Ok()) return;
            if (size_t(i) == list.size()) list.emplace_back();
        }
        if constexpr (std::is_same_v<T, std::string>)
            a.Text32(list[size_t(i)]);
        else
            a(list[size_t(i)]);
    }
}

static void ApplyTileImages(SystemState& s, const std::vector<std::string>& images) {
    s.tileImages.clear();
    for (const std::string& text : images) {
        const auto lines = Lines(text);
        const auto number = [&lines](size_t i) { return i < lines.size() ? ReadNumber(lines[i]) : 0; };
        s.tileImages.push_back({.file = std::string(lines.empty() ? "" : lines[0]),
                                .frames = std::clamp(number(1), 1, limits::Pixels),
                                .period = std::clamp(number(2), 1, limits::Frames),
                                .x = limits::Clamp(number(3), limits::Pixels),
                                .y = limits::Clamp(number(4), limits::Pixels)});
    }
}

// Integers are 32 bits unless their type or `As` specifies otherwise. This program ignores the "spare" fields.
template <class Archive>
static void SystemFields(Archive& a, SystemState& s) {
    uint8_t spareByte = 0;
    int spare = 0;
    std::string spareText;

    a(spareByte, spareByte);
    AsClamped(a, limits::Number, s.playSeconds);
    a(spare);
    SoundEntry(a, s.music);
    SoundEntry(a, s.ambience);
    float drawRate = s.DrawRate();  // these two are player settings, so loading a game doesn't change them
    int frameSkipLevel = s.frameSkipLevel;
    a(drawRate, frameSkipLevel);
    a(s.faceNumber, s.messageX, s.messageY, s.choiceX, s.choiceY, s.choiceSounds, s.choiceStart);
    a(s.tone.current, s.tone.target, s.tone.start);
    As<int16_t>(a, s.tone.time.remaining, s.tone.time.total);
    a(s.flash.color);
    As<int16_t>(a, s.flash.time.remaining, s.flash.time.total);
    a(s.messageFontSize, s.panorama.number, s.panorama.driftX, s.panorama.driftY);
    a(s.fog.number, s.fog.driftX, s.fog.driftY, s.fog.blend, s.fog.opacity);
    a(s.eventsMove, s.heroShadow, s.keyRepeatDelay, s.keyRepeatInterval);
    a(s.waitCursorX, s.waitCursorY, s.textInputX, s.textInputY);
    a(s.messageSpeed, s.pictureTextSpeed, s.messageDelay, s.choiceFrame);
    if (a.version <= 96) a(spare);
    As<int32_t>(a, s.scrollLocked);
    if (a.version >= 98) As<int32_t>(a, s.textShadow, s.mouseOperatesWindows);
    if (a.version >= 100) {
        a(s.transitionWipe, s.transitionFrames, s.transitionWaits);
        std::vector<std::string> images;
        for (const TileImage& image : s.tileImages)
            images.push_back(
                library::FormatText("%s\n%d\n%d\n%d\n%d", image.file, image.frames, image.period, image.x, image.y));
        List(a, images);
        if constexpr (Archive::Reading) ApplyTileImages(s, images);
        List(a, s.followerShadows);
        As<int32_t>(a, s.choiceCursorBlend, s.panorama.followRate, s.fog.followRate, s.confirmRepeat, s.cancelRepeat);
    }
    if (a.version >= 101)
        for (size_t i = 0; i < 3; ++i) AsClamped(a, limits::Number, s.keyConfigKeyboard[i], s.keyConfigPad[i]);
    a.Since(102, s.followerSpacing);
    if (a.version >= 103) {
        a.Text16(spareText);
        a.Text16(spareText);
    }
    if (a.version >= 104) AsClamped(a, limits::Number, s.playFrames);
    a.Since(106, s.masterVolume);
    if (a.version >= 108)
        for (ListedSound* music : {&s.music, &s.ambience}) {
            a.Text16(music->file);
            a(music->volume, music->tempo, music->loopStartOrKey);
        }
    if (a.version >= 109) {
        a.Text16(s.panorama.image);
        a.Text16(s.fog.image);
        a(s.showMouseCursor);
    }
    a.Since(110, s.followersFollow);
    if (a.version >= 119) {
        a.Text16(s.lastMessage);
        a.Text16(s.messageSuffix);
        a.Text16(s.messagePrefix);
    }
    a.Since(121, s.characterShiftY);
    a.Since(122, s.textInputSmoothing);
    if (a.version >= 124) As<int32_t>(a, s.immediateMoveRoute);
    a.Since(126, s.rubySize);
    if (a.version >= 128) As<int32_t>(a, s.mapFromImages);
    if (a.version >= 129) As<int32_t>(a, s.pictureSharp, s.fontThickness);
    if (a.version >= 130) As<int32_t>(a, s.tileSmoothing);
    if (a.version >= 131) As<int32_t>(a, s.saveWithoutTiles);
    a.Since(132, s.diagonalSpeed.x, s.diagonalSpeed.y, s.cameraOffset.x, s.cameraOffset.y);
    a.Since(134, s.hatDirections);
    a.Since(136, s.stickDirections);
    if (a.version >= 137) {
        As<int32_t>(a, s.drawsWiderWhenZoomedOut, s.filtersActive, s.filters[0].setsHue, s.filters[1].setsHue);
        for (ScreenFilter& f : s.filters) {
            AsClamped(a, limits::Number, f.color[0].target, f.color[1].target, f.color[2].target);
            AsClamped(a, ScreenFilter::MaxBlur, f.blur.target);
            a(f.colorTime.remaining, f.blurTime.remaining);
        }
        for (ScreenFilter& f : s.filters) {
            AsClamped(a, limits::Number, f.color[0].start, f.color[1].start, f.color[2].start);
            AsClamped(a, ScreenFilter::MaxBlur, f.blur.start);
            a(f.colorTime.total, f.blurTime.total);
        }
    }
    if (a.version >= 138) {
        a(s.mapMask, s.choiceMargin, s.language);
        a.Text32(s.titleAddition);
        List(a, s.fontFaces);
    }
}
void Fields(SaveWriter& a, SystemState& system) { SystemFields(a, system); }
void Fields(SaveReader& a, SystemState& system) { SystemFields(a, system); }

}  // namespace varn
