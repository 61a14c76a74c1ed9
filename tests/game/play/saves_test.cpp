#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <future>
#include <random>

#include "game/data/files.h"
#include "game/data/mix.h"
#include "game/data/paths.h"
#include "game/play/game_files.h"
#include "game/play/map/map_change.h"
#include "game/play/map/people.h"
#include "game/play/saves.h"
#include "game/play/scripts/scripts.h"
#include "game/play/scripts/system_variables.h"
#include "game/play/scripts/variables.h"
#include "game/presentation/fonts.h"
#include "game/presentation/pictures.h"
#include "game/presentation/sound.h"
#include "game/state/settings.h"
#include "library/files/write_behind.h"
#include "library/graphics/screens.h"
#include "library/image/image_file.h"
#include "library/library.h"
#include "platform/files.h"
#include "platform/window.h"
#include "tests/game/play/failing_files.h"
#include "tests/game/play/sample_world.h"
#include "tests/support/screen.h"

using namespace varn;

namespace {

constexpr VariableId FirstVariable = VariableIds;

class Saves : public SampleWorld {
protected:
    void Set(int value) { Variables(game).Put(FirstVariable, value); }
    int Get() { return Variables(game).Number(FirstVariable); }
    bool Load(int slot) { return LoadSaveFile(game, slot, "Save/Data", LoadMode::Play); }
    bool Save(int slot) {  // saves and waits until the file is written
        const bool saved = WriteSaveFile(game, slot, "Save/Data");
        FinishSaves(game);
        return saved;
    }
    // These access single variables of a save, as scripts do.
    int ReadSaved(int slot, VariableId id) {
        SavedGame* save = FindSave(game, slot, "Save/Data");
        return save ? Variables(game, *save).Number(id) : 0;
    }
    void Change(int slot, VariableId id, int value) {
        ChangeSave(game, slot, "Save/Data", [&](SavedGame& save) { Variables(game, save).Put(id, value); });
    }
    void WriteSaved(int slot, VariableId id, int value) {
        Change(slot, id, value);
        FinishSaves(game);
    }
    std::string Path(int slot) { return reports.gameFolder / "Save/Data0" + std::to_string(slot) + ".sav"; }
};

// Starts the library in a hidden window, so that images and sounds can be loaded.
class SavesWithMedia : public Saves {
protected:
    SavesWithMedia() {
        setenv("SDL_AUDIODRIVER", "dummy", 1);
        platform::UseHiddenDisplay();
        library::SelectRenderer(library::Renderer::Software);
        EXPECT_TRUE(library::StartLibrary());
        game.run.start.soundMask = 3;
    }
    ~SavesWithMedia() override {
        game.sound->Reset();
        library::EndLibrary();
        platform::UseHiddenDisplay(false);
        unsetenv("SDL_AUDIODRIVER");
    }
};

}  // namespace

TEST_F(Saves, RestoreTheGame) {
    Set(77);
    Variables(game).Put(TextIds, "灯台");
    Put(game.state.changeable, {0, 0, 0}, 5);
    const int x = game.state.people->hero.x;
    EXPECT_TRUE(Save(1));
    EXPECT_EQ(game.state.system.saveSlot, 1);
    Set(78);
    game.state.people->hero.x = 0;
    game.now.transfer = {.map = 0, .x = 6, .y = 6};
    ChangeMap(game);
    game.run.mouse.allowed = true;  // belongs to the run, not to the save
    game.state.system.saveSlot = 7;

    EXPECT_TRUE(Load(1));
    EXPECT_EQ(game.state.system.saveSlot, 1);
    EXPECT_FALSE(game.state.system.isSavedGame);
    EXPECT_TRUE(game.run.mouse.allowed);
    EXPECT_EQ(Get(), 77);
    EXPECT_EQ(Variables(game).Text(TextIds), "灯台");
    EXPECT_EQ(game.state.map.id, 1);
    EXPECT_FALSE(game.state.people->events.empty());
    EXPECT_EQ(game.state.people->hero.x, x);
    EXPECT_FALSE(Load(2));  // no such save
    EXPECT_EQ(Get(), 77);
    EXPECT_EQ(reports.Take(), "");
}

TEST_F(Saves, TheViewFollowsAHeroWhomAScriptMovedInTheSave) {
    constexpr VariableId heroX = 9099980;
    game.now.transfer = {.map = 0, .x = 10, .y = 10};
    ChangeMap(game);
    Variables(game).Put(heroX, 25);
    const int viewPosition = game.state.map.x.viewPosition;
    EXPECT_GT(viewPosition, 0);
    Variables(game).Put(heroX, 5);
    EXPECT_TRUE(Save(1));
    WriteSaved(1, heroX, 25);
    EXPECT_TRUE(Load(1));
    EXPECT_EQ(game.state.map.x.viewPosition, viewPosition);
}

// Scripts can write any value, and none may cause an overflow.
TEST_F(Saves, AcceptExtremeValuesForTheHerosFields) {
    constexpr VariableId heroFields = 9099980;
    for (const int value : {INT32_MAX, INT32_MIN}) {
        EXPECT_TRUE(Save(1));
        for (int field = 0; field < 10; ++field) WriteSaved(1, heroFields + field, value);
        EXPECT_TRUE(Load(1));
    }
}

TEST_F(SavesWithMedia, LoadingResumesTheMusic) {
    game.sound->PlayListed(game, SoundManager::Music, 0);
    const int length = game.sound->GetLengthMs(SoundManager::Music);
    ASSERT_GT(length, 0);
    ASSERT_TRUE(Save(1));
    game.sound->Reset();
    ASSERT_EQ(game.sound->GetLengthMs(SoundManager::Music), 0);

    ASSERT_TRUE(Load(1));
    EXPECT_EQ(game.sound->GetLengthMs(SoundManager::Music), length);
}

TEST_F(SavesWithMedia, LoadingRestoresTheImagesOfPictures) {
    ShowPictures(game, 1, 1, {.source = "Pictures/Mira.png"});
    ASSERT_TRUE(Save(1));

    ASSERT_TRUE(Load(1));
    const PictureRecord* picture = game.state.pictures->Find(1);
    ASSERT_TRUE(picture);
    EXPECT_TRUE(picture->image);
    EXPECT_FALSE(picture->notShown);
}

TEST_F(SavesWithMedia, LoadingRestoresTheTypefaces) {
    SetupFontFaces(game);
    const std::string initial = game.fonts->faces[1];
    Variables(game).Put(system_id::FontFace1, "Noto Serif CJK JP");
    const std::string chosen = game.fonts->faces[1];
    ASSERT_NE(chosen, initial);
    ASSERT_TRUE(Save(1));
    Variables(game).Put(system_id::FontFace1, "");
    ASSERT_EQ(game.fonts->faces[1], initial);

    ASSERT_TRUE(Load(1));
    EXPECT_EQ(game.fonts->faces[1], chosen);
}

// Players keep their saves across program updates. "version_138.sav" was written from these values with format version
// 138 and must never be regenerated: a field added later needs a new version and `Since`.
TEST_F(Saves, FromEarlierVersionsKeepTheirValues) {
    // Only the system variables and strings that existed in that version.
    const std::span numbers(SystemVariables().data(), FindSystemVariable(system_id::MouseLockable) + 1);
    using enum system_id::Text;
    const std::pair<VariableId, std::string_view> texts[] = {
        {HeroImage, "image of the hero"},
        {Follower1Image, "image of follower 1"},
        {Follower2Image, "image of follower 2"},
        {Follower3Image, "image of follower 3"},
        {Follower4Image, "image of follower 4"},
        {Follower5Image, "image of follower 5"},
        {MessagePrefix, "text put before every message"},
        {MessageSuffix, "text put after every message"},
        {PanoramaImage, "image of the panorama"},
        {FogImage, "image of the fog"},
        {TitleAddition, "addition to the window title"},
        {FontFace0, "face of font slot 0"},
        {FontFace1, "face of font slot 1"},
        {FontFace2, "face of font slot 2"},
        {FontFace3, "face of font slot 3"},
        {TextInputFace, "face of the text input"},
    };
    for (const SystemVariable& number : numbers)
        if (number.write) number.write(game.state, number.id - SystemVariableIds + 2);
    for (const auto& [id, value] : texts) FindSystemText(id)->write(game.state, value);
    const VariableId gameVariables[] = {FirstVariable + 3, EventSelfId(1, 9), CommonSelfId(0, 99)};
    for (const VariableId id : gameVariables) Variables(game).Put(id, id / 7);
    ASSERT_TRUE(Save(1));
    std::filesystem::copy_file(OLD_SAVE, Path(2));

    SavedGame *newSave = FindSave(game, 1, "Save/Data"), *oldSave = FindSave(game, 2, "Save/Data");
    ASSERT_TRUE(newSave && oldSave) << reports.Take();
    for (const VariableId id : gameVariables) EXPECT_EQ(ReadSaved(1, id), id / 7);
    for (const VariableId id : gameVariables) EXPECT_EQ(ReadSaved(2, id), id / 7);
    for (const SystemVariable& number : numbers)
        EXPECT_TRUE(!number.write || number.read(game, *oldSave) == number.read(game, *newSave)) << number.name;
    for (const auto& [id, value] : texts)
        EXPECT_EQ(FindSystemText(id)->read(game, *oldSave), FindSystemText(id)->read(game, *newSave)) << value;
}

// A replay repeats everything the player did, but their saves may have progressed since it was recorded.
TEST_F(Saves, AreNotWrittenDuringAReplay) {
    Set(1);
    ASSERT_TRUE(Save(1));
    const std::string before = support::ReadText(Path(1));
    game.state.replay.playing = true;
    Set(2);
    EXPECT_TRUE(Save(1));
    WriteSaved(1, FirstVariable, 3);
    EXPECT_TRUE(support::ReadText(Path(1)) == before);
}

// The disk may be slow. The game continues with the new save in memory, and the old file stays in place until the new
// one is complete, whatever happens to the program.
TEST_F(Saves, NeverBlockTheGame) {
    Set(1);
    ASSERT_TRUE(Save(1));
    const std::string old = support::ReadText(Path(1));
    const auto countFiles = [&] {  // includes temporary files
        return std::distance(std::filesystem::directory_iterator(reports.gameFolder / "Save"), {});
    };
    StallDisk(true);
    Set(2);
    EXPECT_TRUE(WriteSaveFile(game, 1, "Save/Data"));
    EXPECT_EQ(countFiles(), 2);
    EXPECT_EQ(ReadSaved(1, FirstVariable), 2);
    for (int i = 1; i <= 10; ++i) Change(1, FirstVariable + i, i);
    EXPECT_EQ(countFiles(), 2);
    UpdateSaves(game);
    EXPECT_EQ(countFiles(), 3);  // ten variables, one file
    for (int i = 1; i <= 10; ++i) Change(1, FirstVariable + i, 10 * i);
    UpdateSaves(game);
    EXPECT_EQ(countFiles(), 3);  // later changes don't queue another file
    EXPECT_EQ(support::ReadText(Path(1)), old);
    Set(3);
    EXPECT_TRUE(Load(1));
    EXPECT_EQ(Get(), 2);

    StallDisk(false);
    FinishSaves(game);
    EXPECT_EQ(countFiles(), 1);
    EXPECT_NE(support::ReadText(Path(1)), old);
    game.now.saves.clear();
    EXPECT_EQ(ReadSaved(1, FirstVariable), 2);
    EXPECT_EQ(ReadSaved(1, FirstVariable + 10), 100);
    EXPECT_EQ(reports.Take(), "");
}

TEST_F(Saves, ThatFailInTheBackgroundAreReportedAndDiscarded) {
    Set(1);
    ASSERT_TRUE(Save(1));
    const std::string old = support::ReadText(Path(1));
    const std::function<void()> writes[] = {
        [&] { EXPECT_TRUE(WriteSaveFile(game, 1, "Save/Data")); },
        [&] { Change(1, FirstVariable, 2); },
    };
    for (const auto& write : writes) {
        StallDisk(true);
        Set(2);
        write();
        UpdateSaves(game);
        EXPECT_EQ(ReadSaved(1, FirstVariable), 2);
        EXPECT_EQ(reports.Take(), "");
        FailFileOperation(1);
        StallDisk(false);
        library::AwaitWrites();
        EXPECT_TRUE(FailFileOperation(0));
        UpdateSaves(game);
        EXPECT_NE(reports.Take().find("保存できませんでした"), std::string::npos);
        EXPECT_EQ(ReadSaved(1, FirstVariable), 1);
        EXPECT_EQ(support::ReadText(Path(1)), old);
    }
}

// This must hold for both `exit` and `quick_exit`.
TEST_F(Saves, AreWrittenBeforeTheProgramExits) {
    Set(1);
    ASSERT_TRUE(Save(1));
    int value = 1;
    for (const auto exitProgram : {std::exit, std::quick_exit}) {
        Set(++value);
        EXPECT_EXIT((WriteSaveFile(game, 1, "Save/Data"), exitProgram(0)), testing::ExitedWithCode(0), "");
        game.now.saves.clear();
        EXPECT_EQ(ReadSaved(1, FirstVariable), value);
    }
}

// The game waits for the disk only where continuing could lose a save.
TEST_F(Saves, AreAwaitedBeforeADeleteAndWhenAHundredArePending) {
    ASSERT_TRUE(Save(1));
    const std::function<void()> cases[] = {
        [&] {
            for (int slot = 2; slot < 110; ++slot) EXPECT_TRUE(WriteSaveFile(game, slot, "Save/Data"));
        },
        [&] { EXPECT_TRUE(WriteSaveFile(game, 2, "Save/Data") && DeleteGameFile(game, "Save/Data01.sav")); },
    };
    for (const auto& action : cases) {
        StallDisk(true);
        const auto pending = std::async(std::launch::async, action);
        EXPECT_EQ(pending.wait_for(std::chrono::seconds(2)), std::future_status::timeout);
        EXPECT_TRUE(platform::FileExists(Path(1)));
        StallDisk(false);
        pending.wait();
        FinishSaves(game);
    }
    EXPECT_EQ(reports.Take(), "");
}

// A disk may accept a save and reject it only when it is flushed. The save that it would replace is then the last one.
TEST_F(Saves, AreNotDeletedIfTheirReplacementFails) {
    ASSERT_TRUE(Save(1));
    Change(2, FirstVariable, 77);  // a script moves a variable to another save
    FillDisk(true);
    AwaitGameFile(game, "Save/Data02.sav");  // and checks whether the file exists
    EXPECT_FALSE(DeleteGameFile(game, "Save/Data01.png"));
    EXPECT_FALSE(DeleteGameFile(game, "Save/Data01.sav"));
    FillDisk(false);
    EXPECT_NE(reports.Take(), "");

    StallDisk(true);
    EXPECT_TRUE(WriteSaveFile(game, 2, "Save/Data"));
    FailFileOperation(1);
    StallDisk(false);
    EXPECT_FALSE(DeleteGameFile(game, "Save/Data01.sav"));
    EXPECT_TRUE(FailFileOperation(0));
    EXPECT_TRUE(platform::FileExists(Path(1)));
    EXPECT_NE(reports.Take(), "");
    game.now.failedSaves.clear();  // the frame ends
    EXPECT_TRUE(DeleteGameFile(game, "Save/Data01.sav"));
}

// A failed write no longer matters once the game has been saved there or the save has been deleted. However, a later
// change doesn't include the one that was lost.
TEST_F(Saves, ThatFailedBlockDeletionsUntilTheyAreReplacedOrDeleted) {
    const struct {
        std::function<void()> next;
        bool mayDelete;
    } cases[] = {
        {[&] { EXPECT_TRUE(DeleteGameFile(game, "Save/Data02.sav")); }, true},
        {[&] { EXPECT_TRUE(WriteSaveFile(game, 2, "Save/Data")); }, true},
        {[&] { Change(2, FirstVariable + 1, 78); }, false},
    };
    for (const auto& [next, mayDelete] : cases) {
        ASSERT_TRUE(Save(1) && Save(2));
        Change(2, FirstVariable, 77);
        FillDisk(true);
        EXPECT_FALSE(DeleteGameFile(game, "Save/Data01.sav"));
        FillDisk(false);
        next();
        EXPECT_EQ(bool(DeleteGameFile(game, "Save/Data01.sav")), mayDelete);
        game.now.failedSaves.clear();  // the frame ends
    }
}

// Only another save's changes have to be written first. A full disk would reject the save's own.
TEST_F(Saves, CanBeDeletedOnAFullDiskEvenIfAVariableWasJustWritten) {
    ASSERT_TRUE(Save(1));
    FillDisk(true);
    for (const int slot : {1, 2}) {  // the second save exists only in memory
        Change(slot, FirstVariable, 5);
        EXPECT_TRUE(DeleteGameFile(game, "save\\data0" + std::to_string(slot) + ".SAV"));
        EXPECT_EQ(ReadSaved(slot, FirstVariable), 0);
    }
    FillDisk(false);
    FinishSaves(game);
    EXPECT_TRUE(platform::ListFolder(reports.gameFolder / "Save").empty());
    EXPECT_EQ(reports.Take(), "");

    ASSERT_TRUE(Save(1));
    StallDisk(true);
    EXPECT_TRUE(WriteSaveFile(game, 1, "Save/Data"));
    FailFileOperation(1);
    StallDisk(false);
    EXPECT_TRUE(DeleteGameFile(game, "Save/Data01.sav"));
    EXPECT_TRUE(FailFileOperation(0));
    EXPECT_FALSE(platform::FileExists(Path(1)));
}

TEST_F(Saves, ThatCannotBeDeletedKeepTheirChanges) {
    ASSERT_TRUE(Save(1));
    Change(1, FirstVariable, 5);
    Change(2, FirstVariable, 5);
    FillDisk(true);
    EXPECT_FALSE(DeleteGameFile(game, "Save/Data01.sav"));
    FillDisk(false);
    const auto expectSaved = [&](int value) {
        FinishSaves(game);
        game.now.saves.clear();
        game.now.failedSaves.clear();  // the frame ends
        EXPECT_EQ(ReadSaved(1, FirstVariable), value);
    };
    expectSaved(5);

    int failures = 0;
    for (int step = 1; step < 50; ++step) {
        SCOPED_TRACE(step);
        StallDisk(true);
        Change(1, FirstVariable, 100 + step);
        UpdateSaves(game);  // this write may fail in the background
        Change(1, FirstVariable, step);
        FailFileOperation(step);
        StallDisk(false);
        const bool deleted = bool(DeleteGameFile(game, "Save/Data01.sav"));
        const bool failed = FailFileOperation(0);
        failures += !deleted;
        expectSaved(deleted ? 0 : step);
        if (!failed) break;  // every step has been tried
        ASSERT_TRUE(Save(1));
    }
    EXPECT_GE(failures, 1);
}

// Stopping a download can replace a save that a script has changed in the same frame.
TEST_F(Saves, ThatWereReplacedAreNotWritten) {
    Change(1, FirstVariable, 5);
    support::WriteText(Path(1), "downloaded");
    InvalidateFiles(game, {"Save/Data01.sav"});
    EXPECT_EQ(ReadSaved(1, FirstVariable), 0);
    EXPECT_NE(reports.Take(), "");
    FinishSaves(game);
    EXPECT_EQ(support::ReadText(Path(1)), "downloaded");
}

// The link might lead to another game's saves, or to a folder that is synchronised with the cloud.
TEST_F(Saves, InALinkedFolderAreIgnoredAndSavingReportsAnError) {
    const support::TemporaryFolder outside;
    Set(7);
    ASSERT_TRUE(Save(1));
    std::filesystem::rename(reports.gameFolder / "Save", outside / "Save");
    std::filesystem::create_directory_symlink(outside / "Save", reports.gameFolder / "Save");
    EXPECT_EQ(ReadSaved(1, FirstVariable), 0);
    EXPECT_FALSE(Load(1));
    EXPECT_EQ(reports.Take(), "");
    EXPECT_FALSE(Save(1));
    EXPECT_NE(reports.Take().find(Path(1)), std::string::npos);
    for (int i = 0; i < 100; ++i) WriteSaved(1, FirstVariable + i, 8);
    EXPECT_LE(reports.all.size(), 3u) << "a loop must not show an error for every variable";
    EXPECT_NE(reports.Take().find(Path(1)), std::string::npos);
}

// For example, a menu may access the save that it has just written.
TEST_F(Saves, StayAccessibleWhileBeingMovedIntoPlace) {
    for (int slot = 10; slot < 40; ++slot) {
        const std::string file = "Save/Data" + std::to_string(slot) + ".sav";
        ASSERT_TRUE(WriteSaveFile(game, 0, file));
        do {
            ASSERT_TRUE(MayScriptsWrite(file));
        } while (library::FindPendingWrite(GamePath() + file));
    }
}

TEST_F(Saves, AreDistinguishedInAFolderWhoseNameIsNotUtf8) {
    support::WriteText(reports.gameFolder / "\x83\x51\x81\x5B\x83\x80/varn", "");
    platform::SetProgramPath(reports.gameFolder / "\x83\x51\x81\x5B\x83\x80/varn");
    ASSERT_TRUE(WriteSaveFile(game, 0, "記録１.sav"));
    EXPECT_TRUE(FindSave(game, 0, "記録１.SAV"));
    EXPECT_FALSE(FindSave(game, 0, "記録２.sav"));
}

TEST_F(Saves, AllowReadingAndWritingSingleVariables) {
    constexpr VariableId isSavedGame = system_id::IsSavedGame;
    EXPECT_EQ(ReadSaved(3, isSavedGame), 0);
    WriteSaved(3, FirstVariable, 42);
    EXPECT_EQ(ReadSaved(3, FirstVariable), 42);
    EXPECT_EQ(ReadSaved(3, isSavedGame), 1);
    EXPECT_EQ(Get(), 0);
    game.now.saves.clear();  // forces a read from the file
    EXPECT_EQ(ReadSaved(3, FirstVariable), 42);
    EXPECT_EQ(reports.Take(), "");
}

TEST_F(Saves, ThatOnlyHoldVariablesCannotBeLoaded) {
    WriteSaved(3, FirstVariable, 42);
    EXPECT_EQ(Variables(game, *FindSave(game, 3, "Save/Data")).Text(system_id::MapName), "");  // how menus detect them
    Set(1);
    EXPECT_FALSE(Load(3));
    EXPECT_EQ(reports.Take(), "このセーブデータには変数だけがあり、続きから遊ぶことはできません");
    EXPECT_EQ(Get(), 1);
    EXPECT_EQ(ReadSaved(3, FirstVariable), 42);
}

TEST_F(Saves, RejectNegativeSlots) {  // a menu passes -1 if nothing was selected
    EXPECT_FALSE(Save(-1));
    WriteSaved(-1, FirstVariable, 42);
    EXPECT_FALSE(Load(-1));
    EXPECT_TRUE(platform::ListFolder(reports.gameFolder / "Save").empty());
}

TEST_F(Saves, KeepEverythingElseWhenAVariableIsWritten) {
    Set(77);
    ASSERT_TRUE(Save(1));
    Set(78);
    WriteSaved(1, FirstVariable + 1, 5);
    const VariableId lastEventVariable = CommonSelfIds + 100 * (int(data.commonEvents.size()) - 1);
    WriteSaved(1, lastEventVariable, 6);
    ASSERT_TRUE(Load(1));
    EXPECT_EQ(Variables(game).Number(lastEventVariable), 6);
    EXPECT_EQ(Get(), 77);
    EXPECT_EQ(Variables(game).Number(FirstVariable + 1), 5);

    // Whichever step fails, the save is never replaced by a new game, and a failure to store the variable is reported.
    const std::string saved = support::ReadText(Path(1));
    int failures = 0;
    for (int step = 1; step < 80; ++step) {
        SCOPED_TRACE(step);
        support::WriteText(Path(1), saved);
        game.now.saves.clear();
        FailFileOperation(step);
        WriteSaved(1, FirstVariable + 1, 6);
        if (!FailFileOperation(0)) break;  // every step has been tried
        const bool isStored = reports.Take().empty();
        failures += !isStored;
        EXPECT_EQ(support::ReadText(Path(1)) == saved, !isStored);
        for (int i = 0; i < 2; ++i, game.now.saves.clear()) {  // from memory, then from the file
            EXPECT_EQ(ReadSaved(1, FirstVariable), 77);
            EXPECT_EQ(ReadSaved(1, FirstVariable + 1), isStored ? 6 : 5);
        }
    }
    EXPECT_GE(failures, 5);
    support::WriteText(Path(1), saved);
    game.now.saves.clear();
    game.state.replay.playing = true;  // a replay's writes already happened when it was recorded
    WriteSaved(1, FirstVariable + 1, 6);
    EXPECT_EQ(support::ReadText(Path(1)), saved);
}

TEST_F(Saves, ThatAreUnusableLeaveTheGameUnchanged) {
    Set(1);
    ASSERT_TRUE(Save(1));
    const std::string intact = support::ReadText(Path(1));
    const auto unscrambled = [&] {  // returns the save without scrambling; such a file has no checksum
        std::string bytes = intact;
        ScrambleFileBuffer(std::as_writable_bytes(std::span(bytes)).subspan(20),
                           {uint8_t(intact[0]), uint8_t(intact[3]), uint8_t(intact[9])});
        bytes[0] = bytes[3] = bytes[9] = 0;
        return bytes;
    };
    const size_t version = 20 + 1 + 2 + data.basic.strings[BasicInfo::Title].size() + 1;
    const auto with = [](std::string bytes, size_t at, char value) { return bytes[at] = value, bytes; };
    const struct {
        const char* what;
        std::string bytes;
        const char* reported;
        const char* newName;
    } cases[] = {
        {"one wrong byte", with(intact, intact.size() / 2, char(intact[intact.size() / 2] + 1)), "破損している可能性",
         ".broken"},
        {"truncated", unscrambled().substr(0, intact.size() / 2), "破損しています", ".broken"},
        {"empty", "", "破損しています", ".broken"},
        {"trailing bytes", unscrambled() + std::string(300, 'x'), "破損しています", ".broken"},
        {"another game", with(unscrambled(), 25, '!'), "異なるゲーム", ".anotherGame"},
        {"a newer program", with(unscrambled(), version, char(200)), "新しいバージョン", ".anotherGame"},
    };
    Set(2);
    const int map = game.state.map.id;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        support::WriteText(Path(1), c.bytes);
        EXPECT_FALSE(Load(1));
        const std::string reported = reports.Take();
        EXPECT_NE(reported.find(c.reported), std::string::npos);
        EXPECT_EQ(reported.find("削除"), std::string::npos);
        EXPECT_EQ(Get(), 2);
        EXPECT_EQ(game.state.map.id, map);
        EXPECT_FALSE(platform::FileExists(Path(1)));
        EXPECT_EQ(support::ReadText(Path(1) + c.newName), c.bytes);
        std::filesystem::remove(Path(1) + c.newName);
    }
    support::WriteText(Path(1), unscrambled());
    EXPECT_TRUE(Load(1));
    support::WriteText(Path(1), intact + std::string(199, 'x'));  // some ways of copying files add padding
    EXPECT_TRUE(Load(1));
    EXPECT_FALSE(WriteSaveFile(game, 0, "../outside.sav"));
    EXPECT_FALSE(WriteSaveFile(game, 1, "../outside"));
}

// A menu that lists all saves reads each of them, which must not rename any.
TEST_F(Saves, ThatAreUnusableAreRenamedOnlyWhenTheirSlotIsWritten) {
    ASSERT_TRUE(Save(1));
    const std::string intact = support::ReadText(Path(1));
    std::string corrupt = intact;
    corrupt[100] ^= 1;
    std::string& title = data.basic.strings[BasicInfo::Title];
    const std::string ourTitle = std::exchange(title, "Another");
    ASSERT_TRUE(Save(1));  // overwrites another game's save
    const std::string foreign = support::ReadText(Path(1));
    EXPECT_EQ(support::ReadText(Path(1) + ".anotherGame"), intact);
    std::filesystem::remove(Path(1) + ".anotherGame");
    title = ourTitle;
    reports.Take();

    const struct {
        const std::string& bytes;
        const char* extension;
    } cases[] = {{corrupt, ".broken"}, {foreign, ".anotherGame"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.extension);
        support::WriteText(Path(1), c.bytes);
        game.now.saves.clear();
        EXPECT_EQ(ReadSaved(1, FirstVariable), 0);
        EXPECT_FALSE(FindSave(game, 1, "Save/Data"));
        EXPECT_EQ(reports.all.size(), 1u);
        EXPECT_EQ(reports.Take().find("変更"), std::string::npos);
        EXPECT_EQ(support::ReadText(Path(1)), c.bytes);

        WriteSaved(1, FirstVariable, 5);
        EXPECT_EQ(ReadSaved(1, FirstVariable), 5);
        EXPECT_EQ(support::ReadText(Path(1) + c.extension), c.bytes);
        EXPECT_NE(reports.Take(), "");
    }
}

// Entries were moved, the author added a field, and a common event was loaded from its own file.
TEST_F(Saves, AdaptToTheGameThatLoadsThem) {
    for (const char* name : {"DataBase", "CDataBase", "SysDataBase", "CommonEvent", "Game", "TileSetData"})
        for (const char* extension : {".dat", ".project"}) {
            const std::string file = std::string("BasicData/") + name + extension;
            if (platform::FileExists(data.folder + file))
                support::WriteText(reports.gameFolder / "Data/" + file, support::ReadText(data.folder + file));
        }
    std::filesystem::copy(data.folder + "Maps", reports.gameFolder / "Data/Maps");
    data.folder = game.run.start.dataFolder = reports.gameFolder / "Data/";
    Database& database = game.state.changeable;
    const int entries = database[0].Count();
    DataTable& table = database.Edit(0);
    table.naming = DataTable::OwnNames;
    ASSERT_TRUE(table.Insert(0, 2));
    table.entries[2].name = "moved";
    support::WriteText(reports.gameFolder / "A.common", "");
    ASSERT_TRUE(SaveRecord(reports.gameFolder / "A.common", 'E', CommonEvent{"A", {}, {}}));
    const int event = *LoadCommonEventFile(data, reports.gameFolder / "A.common");
    CompileCommonEvents(game);
    const VariableId selfVariable = CommonSelfIds + 100 * event;
    Variables(game).Put(selfVariable, 7);
    ASSERT_TRUE(Save(1));
    EXPECT_EQ(Variables(game).Number(selfVariable), 7);

    Database changed = *data.databases[Database::Changeable];
    changed.Edit(0).naming = DataTable::OwnNames;
    changed.Edit(0).fields.push_back({"New", false, 1, 9});
    ASSERT_TRUE(SaveDatabase(data.folder + "BasicData/CDataBase", changed));
    game.run.start.testPlay = false;
    ASSERT_TRUE(Load(1));
    EXPECT_EQ(Variables(game).Number(selfVariable), 0);
    game.run.start.testPlay = true;
    ASSERT_TRUE(Load(1));
    EXPECT_EQ(database[0].Count(), entries + 2);
    EXPECT_EQ(GetNumber(database, {0, 2, database[0].FindField("New")}), 9);
    EXPECT_EQ(FindEntry(GetNameDatabases(game), database, 0, "moved"), 2);
    EXPECT_EQ(reports.Take(), "");
}

// Makes each step of writing a file fail in turn.
TEST_F(Saves, AndOtherFilesSurviveWriteErrors) {
    Set(1);
    const auto picture = library::MakeImage(4, 4, library::ARGB32);
    const struct {
        const char* what;
        std::string path;
        std::function<bool()> write;
    } files[] = {
        {"save", Path(1), [&] { return Save(1) && reports.all.empty(); }},
        {"settings", reports.gameFolder / "Game.ini", [&] { return game.run.settingsFile.Write(game.run.settings); }},
        {"picture", reports.gameFolder / "Shot.png",
         [&] { return bool(library::WritePNG(reports.gameFolder / "Shot.png", picture, 6)); }},
    };
    for (const auto& file : files) {
        SCOPED_TRACE(file.what);
        ASSERT_TRUE(file.write());
        int failures = 0;
        for (int step = 1; step < 50; ++step) {
            const std::string old = support::ReadText(file.path);
            FailFileOperation(step);
            const bool written = file.write();
            if (!FailFileOperation(0)) break;  // every step has been tried
            if (written) continue;             // the failed step was not essential
            ++failures;
            EXPECT_EQ(support::ReadText(file.path), old);
            EXPECT_EQ(reports.Take().empty(), &file == &files[2] || (&file == &files[1] && failures > 1));
        }
        EXPECT_GE(failures, 3);
        EXPECT_TRUE(file.write());
    }
}

TEST_F(Saves, AndSettingsReportAFullDisk) {
    const auto reportedFullDisk = [&] { return reports.Take().find("容量が足りません") != std::string::npos; };
    FillDisk(true);
    for (int i = 0; i < 5; ++i) {
        EXPECT_FALSE(Save(1));
        EXPECT_TRUE(reportedFullDisk());
    }
    for (int i = 0; i < 100; ++i) WriteSaved(1, FirstVariable, i);
    EXPECT_LE(reports.all.size(), 3u) << "a script may change a variable of a save in every frame";
    EXPECT_TRUE(reportedFullDisk());
    EXPECT_FALSE(game.run.settingsFile.Write(game.run.settings));
    EXPECT_TRUE(reportedFullDisk());
    FillDisk(false);
    std::filesystem::remove_all(reports.gameFolder.path);  // as if the game's USB stick were unplugged
    EXPECT_FALSE(Save(1));
    EXPECT_EQ(reports.all.size(), 1u);
    EXPECT_FALSE(reportedFullDisk());
}

TEST_F(Saves, AreUnchangedAfterAReadError) {
    Set(1);
    ASSERT_TRUE(Save(1));
    const std::string saved = support::ReadText(Path(1));
    int failures = 0;
    for (int step = 1; step < 50; ++step) {
        Set(2);
        FailFileOperation(step);
        const bool loaded = Load(1);
        if (!FailFileOperation(0)) break;
        EXPECT_EQ(support::ReadText(Path(1)), saved);
        EXPECT_EQ(Get(), loaded ? 1 : 2);
        EXPECT_EQ(reports.Take().empty(), loaded);
        failures += !loaded;
    }
    EXPECT_GE(failures, 3);
}

TEST_F(Saves, NeverOverwriteADataFile) {
    const std::string file = reports.gameFolder / "A.common";
    ASSERT_TRUE(SaveRecord(file, 'E', CommonEvent{"A", {}, {}}));
    const std::string data = support::ReadText(file);
    for (int step = 1;; ++step) {  // even if the data file is temporarily unreadable
        FailFileOperation(step);
        EXPECT_FALSE(WriteSaveFile(game, 0, "A.common"));
        EXPECT_NE(reports.Take(), "");
        if (!FailFileOperation(0)) break;
    }
    EXPECT_EQ(support::ReadText(file), data);
}

// Two processes write the same save, bypassing the lock, and are killed at random times. A complete save, old or new,
// must always remain.
TEST_F(Saves, SurviveTheProgramBeingKilled) {
    const VariableId last = CommonSelfIds + 100 * (int(data.commonEvents.size()) - 1);
    const auto set = [&](SavedGame& state, int value) {
        const Variables variables(game, state);
        variables.Put(FirstVariable, value);
        variables.Put(last, value);
        variables.Put(TextIds, std::string(size_t(value) * 100, 'x'));
    };
    const std::function<void(int)> writes[] = {
        [&](int value) {  // the whole game
            set(game.state, value);
            WriteSaveFile(game, 1, "Save/Data");
        },
        [&](int value) {  // some variables
            ChangeSave(game, 1, "Save/Data", [&](SavedGame& save) { set(save, value); });
            UpdateSaves(game);
        },
    };
    set(game.state, 1);
    ASSERT_TRUE(Save(1));
    const char* const setting = std::getenv("KILLS");  // set this for a longer run
    std::mt19937 random(std::random_device{}());
    const std::string original = support::ReadText(Path(1));
    int newer = 0;
    for (int kills = setting ? std::atoi(setting) : 40; kills > 0; kills -= 2) {
        pid_t writers[2];
        for (int i = 0; i < 2; ++i) {
            writers[i] = fork();
            for (int value = 2 + i; writers[i] == 0; value += 2) {
                writes[i](value);
                if (value % 3 == 0) FinishSaves(game);
            }
        }
        // On a slow machine every writer could otherwise be killed before its first save.
        EXPECT_TRUE(support::Eventually([&] { return HasFailure() || support::ReadText(Path(1)) != original; }));
        for (const pid_t writer : writers) {
            usleep(useconds_t(1000 + random() % 60000));
            kill(writer, SIGKILL);
            waitpid(writer, nullptr, 0);
        }
        game.now.saves.clear();
        SavedGame* save = FindSave(game, 1, "Save/Data");
        ASSERT_TRUE(save);
        const Variables saved(game, *save);
        const int value = saved.Number(FirstVariable);
        ASSERT_GE(value, 1);
        EXPECT_EQ(saved.Number(last), value);
        EXPECT_EQ(saved.Text(TextIds).size(), size_t(value) * 100);
        newer += value > 1;
    }
    EXPECT_GT(newer, 0);
    EXPECT_EQ(reports.Take(), "");
    GameFolder().DeleteTemporaryFiles();
    EXPECT_EQ(platform::ListFolder(reports.gameFolder / "Save").size(), 1u);
}
