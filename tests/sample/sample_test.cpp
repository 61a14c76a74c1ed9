// Tests of the generated sample game's files, and of running the executable on them.
#include <signal.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "game/data/error_report.h"
#include "game/play/scripts/command_table.h"
#include "game/play/scripts/script.h"
#include "game/state/game.h"
#include "platform/files.h"
#include "tests/support/screen.h"
#include "tests/support/support.h"

namespace varn {
namespace {

const std::string SampleFolder = SAMPLE_GAME;

class SampleGame : public testing::Test {
protected:
    SampleGame() {
        SetErrorPresenter([this](const ErrorReport& report) { reports += report.text + "\n"; });
        data.folder = SampleFolder + "/Data/";
        EXPECT_TRUE(LoadBasicInfo(data, data.folder + "BasicData/Game.dat"));
        EXPECT_TRUE(LoadDatabases(data));
        EXPECT_TRUE(LoadCommonEvents(data));
        EXPECT_TRUE(LoadTileSets(data));
        for (const CommonEvent& event : data.commonEvents) scripts.push_back(event.commands);
        for (int i = 0; i < System()[sys::Maps].Count(); ++i) {
            const auto map = LoadMap(data, data.folder + GetText(System(), sys::MapFile.Of(i)));
            if (!map) {
                ADD_FAILURE() << map.GetError().text;
                continue;
            }
            for (const auto& event : map->events)
                for (const EventPage& page : event->pages) {
                    graphics.push_back(page.graphic);
                    scripts.push_back(page.commands);
                }
        }
    }
    ~SampleGame() override {
        EXPECT_EQ(reports, "");
        SetErrorPresenter({});
    }

    const Database& System() const { return *data.databases[Database::System]; }

    GameData data;
    std::vector<CommandList> scripts;
    std::vector<std::string> graphics;
    std::string reports;
};

TEST_F(SampleGame, ContainsEveryFileItRefersTo) {
    std::vector<std::string> names = graphics;
    for (const int string : {BasicInfo::HeroGraphic, BasicInfo::LoadingImage, BasicInfo::LoadingGauge})
        names.push_back(data.basic.strings[size_t(string)]);
    for (const auto& image : GetTileSet(data, 0)->images) names.push_back(image);
    for (const int table : {sys::Maps, sys::Music, sys::AmbientSounds, sys::SoundEffects, sys::CharacterImages,
                            sys::Shadows, sys::WindowImages, sys::TransitionWipes, sys::Backdrops})
        for (int i = 0; i < System()[table].Count(); ++i) names.push_back(GetText(System(), {table, i, 0}));
    for (const CommandList& script : scripts)
        for (const EventCommand& command : *script)
            for (const std::string& text : command.texts)
                if (text.ends_with(".png") || text.ends_with(".wav")) names.push_back(text);
    for (const std::string& name : names) EXPECT_TRUE(name.empty() || platform::FileExists(data.folder + name)) << name;
    EXPECT_GT(names.size(), 60u);
}

TEST_F(SampleGame, ScriptsHaveNoErrors) {
    Game game;
    game.data = data;
    for (const CommandList& script : scripts) {
        std::vector<ScriptError> errors;
        Compile(game, script, 0, &errors);
        for (const ScriptError& error : errors) ADD_FAILURE() << error.line << ": " << error.what;
        for (const EventCommand& command : *script) {
            const Parameters& numbers = FindCommand(command.Code())->intParameters;
            EXPECT_TRUE(numbers.repeated || command.args.size() <= numbers.count + 1u) << command.args[0];
        }
    }
}

TEST_F(SampleGame, IsGeneratedReproducibly) {
    const support::TemporaryFolder folder;
    ASSERT_EQ(std::system((SAMPLE_WRITER " " + folder.path).c_str()), 0);
    int files = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.path)) {
        if (!entry.is_regular_file()) continue;
        const auto name = std::filesystem::relative(entry.path(), folder.path);
        EXPECT_TRUE(support::ReadText(entry.path()) == support::ReadText(SampleFolder + "/" + name.string())) << name;
        ++files;
    }
    EXPECT_GT(files, 40);
}

TEST(SampleWriter, FailsIfAFileCannotBeWritten) {
    for (const char* file : {"Data/Sound/Town.ogg", "Lantern.ttf"}) {
        const support::TemporaryFolder folder;
        std::filesystem::create_directories(folder / file);  // a folder with the file's name
        EXPECT_NE(std::system((SAMPLE_WRITER " " + folder.path).c_str()), 0) << file;
    }
}

// Runs the real executable, started the same way as by ./play.
TEST(Program, PlaysTheGameInItsFolderAndExitsCleanlyOnASignal) {
    support::VirtualScreen screen;
    ASSERT_TRUE(screen.Works());
    const support::TemporaryFolder folder;
    std::filesystem::copy(SampleFolder + "/Data", folder / "Data", std::filesystem::copy_options::recursive);
    // The executable may also be in the game folder, and must not load system libraries from there. The decoys are
    // FIFOs, so opening one would block forever.
    const std::string copy = folder / "copy";
    std::filesystem::copy(PROGRAM, copy);
    for (const char* library : {"libX11.so.6", "libasound.so.2"}) mkfifo((folder / library).c_str(), 0666);
    std::string name = folder / "varn", testPlay = "Test_Of_Main";
    char* const arguments[] = {name.data(), testPlay.data(), nullptr};
    const std::pair<std::string, int> runs[] = {{PROGRAM, SIGTERM}, {copy, SIGHUP}};
    for (const auto& [file, exitSignal] : runs) {
        SCOPED_TRACE(file);
        std::filesystem::remove(folder / "Log.txt");
        pid_t program = 0;
        ASSERT_EQ(posix_spawn(&program, file.c_str(), nullptr, nullptr, arguments, environ), 0);
        const bool hasStarted = support::Eventually(
            [&] { return support::ReadText(folder / "Log.txt").find("Entering the title") != std::string::npos; });
        kill(program, hasStarted ? exitSignal : SIGKILL);
        int status = -1;
        waitpid(program, &status, 0);
        EXPECT_EQ(status, 0);
        EXPECT_EQ(support::ReadText(folder / "Game_ErrorLog.txt"), "");
    }
}

}  // namespace
}  // namespace varn
