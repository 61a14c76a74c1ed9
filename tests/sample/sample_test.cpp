// The sample game as its program wrote it: all that the data names is there, and each run writes the same.
#include <cstdlib>
#include <filesystem>

#include "data/error_report.h"
#include "data/game_data.h"
#include "platform/files.h"
#include "support/support.h"

namespace varn {
namespace {

const std::string Game = SAMPLE_GAME;

TEST(SampleGame, HoldsEveryFileThatItNames) {
    GameData data;
    data.folder = Game + "/Data/";
    std::vector<ErrorReport> reports;
    SetErrorPresenter([&](const ErrorReport& report) { reports.push_back(report); });
    ASSERT_EQ(data.basic.LoadFile(data.folder + "BasicData/Game.dat", true), 1);
    ASSERT_EQ(LoadDatabases(data, false), 0);
    ASSERT_EQ(LoadCommonEvents(data), 0);
    ASSERT_EQ(LoadTileSets(data), 0);

    std::vector<std::string> names;
    for (const int string : {BasicInfoData::HeroGraphic, BasicInfoData::LoadingImage, BasicInfoData::LoadingGauge})
        names.push_back(data.basic.strings[size_t(string)]);
    for (const auto& image : GetTileSet(data, 0)->images) names.push_back(image);
    for (const int type : {sys::Maps, sys::Music, sys::AmbientSounds, sys::SoundEffects, sys::CharacterImages,
                           sys::UnderChips, sys::WindowImages, sys::TransitionRules, sys::Backdrops})
        for (int i = 0; i < GetDBDataCount(data.sysDB, type); ++i) names.push_back(GetDBString(data.sysDB, type, i, 0));
    const auto addFiles = [&](const CommandList& commands) {
        for (const EventCommand& command : commands ? *commands : std::vector<EventCommand>())
            for (const std::string& text : command.texts)
                if (text.ends_with(".png") || text.ends_with(".wav")) names.push_back(text);
    };
    for (const CommonEvent& event : data.commonEvents) addFiles(event.commands);
    for (int i = 0; i < GetDBDataCount(data.sysDB, sys::Maps); ++i) {
        MapData map;
        ASSERT_TRUE(map.LoadFile(data.folder + GetDBString(data.sysDB, sys::Maps, i, 0)));
        for (const auto& event : map.events)
            for (const EventPage& page : event->pages) {
                names.push_back(page.graphic);
                addFiles(page.commands);
            }
    }
    for (const std::string& name : names) EXPECT_TRUE(name.empty() || platform::FileExists(data.folder + name)) << name;
    EXPECT_GT(names.size(), 60u);
    EXPECT_EQ(reports.size(), 0u);
    SetErrorPresenter({});
}

TEST(SampleGame, IsWrittenTheSameEachTime) {
    const support::TemporaryFolder folder;
    ASSERT_EQ(std::system((SAMPLE_WRITER " " + folder.path).c_str()), 0);
    int files = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.path)) {
        if (!entry.is_regular_file()) continue;
        const auto name = std::filesystem::relative(entry.path(), folder.path);
        EXPECT_TRUE(support::ReadText(entry.path()) == support::ReadText(Game + "/" + name.string())) << name;
        ++files;
    }
    EXPECT_GT(files, 40);
}

}  // namespace
}  // namespace varn
