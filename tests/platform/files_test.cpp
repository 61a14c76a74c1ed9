#include "platform/files.h"

#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <random>
#include <thread>

#include "tests/support/screen.h"
#include "tests/support/support.h"

using namespace platform;
using support::TemporaryFolder;

TEST(Files, OpenDespiteDifferencesInSpelling) {
    TemporaryFolder folder;
    const struct {
        const char *stored, *requested;
    } cases[] = {
        {"Map/Town.mps", "map\\TOWN.MPS"},
        {"Ünder/Straße.txt", "üNDER/straße.TXT"},
        {"ガイド.txt", "カ\u3099イト\u3099.txt"},  // decomposed kana
        {"ハ\u309Aン.txt", "パン.txt"},
        {"\x83\x5E\x83\x43\x83\x8B.png", "タイル.PNG"},  // stored as CP932
        {"ＡＢＣ.txt", "ａｂｃ.txt"},
        {"Shots/1.png", "Data/Picture/../../shots/1.png"},  // the folder Data doesn't exist
        {"Shots/2.png", "Data//./../shots/2.png"},
        {"BGM/song.ogg", "bgm/Song.ogg. "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.stored);
        support::WriteText(folder / c.stored, c.stored);
        const auto file = File::Open(folder / c.requested);
        ASSERT_TRUE(file);
        EXPECT_EQ(file->Size(), int64_t(std::string_view(c.stored).size()));
    }
    EXPECT_FALSE(FileExists(folder / "map/village.mps"));
}

TEST(Files, AnExactMatchTakesPrecedenceAndNewFilesAreFound) {
    TemporaryFolder folder;
    support::WriteText(folder / "a.txt", "small");
    EXPECT_EQ(ResolvePath(folder / "A.txt"), folder / "a.txt");
    support::WriteText(folder / "A.txt", "large");
    EXPECT_EQ(ResolvePath(folder / "A.txt"), folder / "A.txt");
    EXPECT_EQ(ResolvePath(folder / "b.TXT"), folder / "b.TXT");
    support::WriteText(folder / "B.txt", "");
    EXPECT_EQ(ResolvePath(folder / "b.TXT"), folder / "B.txt");
}

TEST(Files, NewFilesAreFoundOnFileSystemsThatStoreWholeSeconds) {
    using namespace std::chrono;
    file_clock::time_point wholeSecond;
    bool found = false;
    do {
        TemporaryFolder folder;
        wholeSecond = floor<seconds>(file_clock::now()) - 1s;
        const auto add = [&](const char* name) {
            support::WriteText(folder / name, "");
            std::filesystem::last_write_time(folder.path, wholeSecond);
        };
        add("a.txt");
        EXPECT_TRUE(FileExists(folder / "A.txt"));
        add("b.txt");
        found = FileExists(folder / "B.txt");
    } while (!found && file_clock::now() - wholeSecond > 2s);  // too slow for a conclusion
    EXPECT_TRUE(found);
}

TEST(Files, AreSortedByNameIgnoringCase) {
    TemporaryFolder folder;
    for (const char* name : {"b.txt", "A.txt", "c/inside.txt"}) support::WriteText(folder / name, "12");
    std::string names;
    for (const auto& entry : ListFolder(folder.path)) names += entry.name + (entry.isFolder ? "/ " : " ");
    EXPECT_EQ(names, "A.txt b.txt c/ ");
    EXPECT_EQ(ListFiles(folder.path, ".TXT").size(), 2U);
    EXPECT_TRUE(RenameNoReplace(folder / "a.TXT", folder / "d.txt"));
    EXPECT_FALSE(RenameNoReplace(folder / "b.txt", folder / "d.txt"));
}

TEST(Files, WritingCreatesMissingFolders) {
    TemporaryFolder folder;
    ASSERT_TRUE(WriteFile(folder / "Save/Slots/one.sav", support::Bytes("one")));
    EXPECT_EQ(support::ReadText(folder / "Save/Slots/one.sav"), "one");
    const auto written = WriteFile(folder / "Save/Slots/one.sav/two.sav", support::Bytes("two"));
    ASSERT_FALSE(written);
    EXPECT_TRUE(written.GetError().text.ends_with(": Not a directory")) << written.GetError().text;
}

// A tiny tar file can unpack to a sparse file of any size.
TEST(Files, HugeSparseFilesAreNotReadIntoMemory) {
    TemporaryFolder folder;
    const Folder game(folder.path);
    support::WriteText(folder / "hole.sav", "");
    ASSERT_EQ(truncate((folder / "hole.sav").c_str(), int64_t{1} << 42), 0);
    EXPECT_FALSE(File::Open(folder / "hole.sav")->ReadWhole());
    std::filesystem::create_hard_link(folder / "hole.sav", folder / "other.sav");
    EXPECT_FALSE(game.Append("other.sav", support::Bytes("text")));
}

TEST(Files, PipesAreRejected) {
    TemporaryFolder folder;
    ASSERT_EQ(mkfifo((folder / "notes.txt").c_str(), 0666), 0);
    EXPECT_FALSE(File::Open(folder / "notes.txt"));
    EXPECT_FALSE(FindEntry(folder / "notes.txt"));
    EXPECT_TRUE(ListFolder(folder.path).empty());
    const Folder game(folder.path);
    EXPECT_FALSE(game.OpenFile("notes.txt"));
    EXPECT_FALSE(game.Write("notes.txt", support::Bytes("text")));
    EXPECT_FALSE(game.Append("notes.txt", support::Bytes("text")));
}

TEST(Folders, ReadAndWriteDespiteDifferencesInSpelling) {
    TemporaryFolder folder;
    const Folder game(folder.path);
    ASSERT_TRUE(game.Write("Save\\Slots/one.sav", support::Bytes("old")));
    ASSERT_TRUE(game.Write("save/SLOTS/One.SAV", support::Bytes("new")));
    std::filesystem::permissions(folder / "Save/Slots/one.sav", std::filesystem::perms::owner_all);
    ASSERT_TRUE(game.Append("Save/slots/./one.sav", support::Bytes("er")));
    EXPECT_EQ(support::ReadText(folder / "Save/Slots/one.sav"), "newer");
    EXPECT_EQ(std::filesystem::status(folder / "Save/Slots/one.sav").permissions(), std::filesystem::perms(0600))
        << "the appended text must not be executable";
    EXPECT_EQ(game.Find("SAVE/slots/ONE.sav. ")->size, 5);
    EXPECT_EQ(game.OpenFile("SAVE/slots/ONE.sav. ")->Size(), 5);
    ASSERT_TRUE(game.MakeFolder("Save/empty"));
    ASSERT_TRUE(game.MakeFolder("Save/empty"));
    EXPECT_TRUE(game.Find("Save/empty")->isFolder);
    EXPECT_EQ(game.List("save").size(), 2U);
    EXPECT_EQ(game.List().size(), 1U);

    ASSERT_TRUE(game.Write("other.sav", support::Bytes("other")));
    EXPECT_FALSE(game.Rename("other.sav", "save/slots/ONE.sav"));
    EXPECT_TRUE(game.Rename("OTHER.sav", "Save/other.sav"));
    EXPECT_FALSE(game.Delete("Save/empty"));  // deletes only files
    EXPECT_TRUE(game.Delete("SAVE/Other.sav"));
    game.Clear("save");
    EXPECT_TRUE(game.List("Save").empty());
    EXPECT_TRUE(game.Find("Save"));
}

TEST(Folders, NoPathCanEscape) {
    TemporaryFolder folder;
    support::WriteText(folder / "secret.txt", "secret");
    support::WriteText(folder / "home/own.txt", "own");
    const Folder game(folder / "home");
    const auto home = std::filesystem::path(folder / "home");
    std::filesystem::create_symlink("../secret.txt", home / "link.txt");
    std::filesystem::create_symlink("..", home / "out");
    std::filesystem::create_hard_link(folder / "secret.txt", home / "hard.txt");
    std::filesystem::create_directory(home / "inner");
    std::filesystem::create_symlink("../..", home / "inner/out");
    for (const std::string_view path :
         {std::string_view("link.txt"), std::string_view("out/secret.txt"), std::string_view("../secret.txt"),
          std::string_view("inner/../own.txt"), std::string_view("/tmp"), std::string_view("own.txt\0.png", 12)}) {
        SCOPED_TRACE(path);
        EXPECT_FALSE(game.OpenFile(path));
        EXPECT_FALSE(game.Find(path));
        EXPECT_FALSE(game.Write(path, support::Bytes("changed")));
        EXPECT_FALSE(game.Append(path, support::Bytes("changed")));
        EXPECT_FALSE(game.Rename("own.txt", path));
        EXPECT_FALSE(game.MakeFolder(path));
        EXPECT_TRUE(game.List(path).empty());
    }
    EXPECT_FALSE(game.Delete("out/secret.txt"));
    EXPECT_FALSE(game.Delete(""));
    EXPECT_TRUE(game.List("out").empty());
    EXPECT_TRUE(game.Append("hard.txt", support::Bytes("s")));
    EXPECT_EQ(support::ReadText(folder / "home/hard.txt"), "secrets");
    game.Clear("out");
    game.Clear("inner");
    EXPECT_TRUE(std::filesystem::is_empty(home / "inner"));
    EXPECT_TRUE(game.Delete("link.txt"));  // deletes the link, not its target
    EXPECT_EQ(support::ReadText(folder / "secret.txt"), "secret");
    EXPECT_EQ(support::ReadText(folder / "home/own.txt"), "own");
}

TEST(Folders, KeepTheOldFileWhenTheDiskIsFull) {
    TemporaryFolder folder;
    const Folder game(folder.path);
    const struct {
        Result<void> (Folder::*write)(std::string_view, std::span<const std::byte>) const;
        const char* name;
    } cases[] = {{&Folder::Write, "a.sav"}, {&Folder::Append, "a.sav"}, {&Folder::Append, "new.txt"}};
    ASSERT_TRUE(game.Write("a.sav", support::Bytes("old")));
    for (const auto& c : cases) {
        rlimit originalLimit;
        getrlimit(RLIMIT_FSIZE, &originalLimit);
        const rlimit smallLimit{5, originalLimit.rlim_max};
        signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &smallLimit);
        const auto written = (game.*c.write)(c.name, support::Bytes("a longer one"));
        setrlimit(RLIMIT_FSIZE, &originalLimit);
        signal(SIGXFSZ, SIG_DFL);
        ASSERT_FALSE(written);
        EXPECT_EQ(written.GetError().text, std::string(c.name) + ": File too large");
        EXPECT_EQ(support::ReadText(folder / "a.sav"), "old");
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path), {}), 1);
    }
}

TEST(Folders, ReportThatTheyAreMissing) {
    const auto written = Folder("/missing").Write("a.sav", support::Bytes("new"));
    ASSERT_FALSE(written);
    EXPECT_EQ(written.GetError().text, "a.sav: Cannot open the folder");
}

TEST(Folders, KeepTheOldFileUntilTheNewOneIsFinished) {
    TemporaryFolder folder;
    const Folder game(folder.path);
    {
        auto first = game.BeginWrite("a.sav", support::Bytes("first")),
             second = game.BeginWrite("A.SAV", support::Bytes("second"));
        const auto abandoned = game.BeginWrite("a.sav", support::Bytes("never"));
        ASSERT_TRUE(first && second && abandoned);
        EXPECT_TRUE(game.List().empty());
        EXPECT_TRUE(first->Finish());
        EXPECT_EQ(support::ReadText(folder / "a.sav"), "first");
        EXPECT_TRUE(second->Finish());
    }
    EXPECT_EQ(support::ReadText(folder / "a.sav"), "second");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path), {}), 1);
}

TEST(Folders, CleanUpTemporaryFilesLeftByACrash) {
    TemporaryFolder folder;
    const Folder game(folder.path);
    support::WriteText(folder / "Save/one.sav", "whole");
    support::WriteText(folder / "Save/.unfinished-0123456789abcdef", "par");
    EXPECT_EQ(game.List("Save").size(), 1U);  // the temporary file isn't listed
    game.DeleteTemporaryFiles();
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / "Save"), {}), 1);
}

TEST(Folders, CanBeLockedByOnlyOneProgramAtATime) {
    TemporaryFolder folder;
    std::optional<Folder> first(folder.path);
    const Folder second(folder.path);
    EXPECT_TRUE(first->Lock());
    EXPECT_FALSE(second.Lock());
    first.reset();
    EXPECT_TRUE(second.Lock());
}

// Two processes write the same files and are killed at random moments. VARN_KILLS overrides the number of kills.
TEST(Folders, WritesAreAtomicEvenIfTheWriterIsKilled) {
    TemporaryFolder folder;
    const Folder game(folder.path);
    constexpr const char* names[] = {"Save/one.sav", "Save/two.sav"};
    const auto startWriter = [&](char letter) {
        const pid_t writer = fork();
        if (writer != 0) return writer;
        for (size_t i = 0;; ++i)  // until it is killed
            if (!game.Write(names[i % 2], support::Bytes(std::string(1000 * (1 + i * 7 % 300), letter)))) _exit(1);
    };
    std::mt19937 random(1);
    const char* requested = std::getenv("VARN_KILLS");
    const int kills = requested ? std::atoi(requested) : 60;
    pid_t writers[] = {startWriter('a'), startWriter('b')};
    EXPECT_TRUE(support::Eventually([&] { return bool(game.OpenFile(names[1])); }));  // the writers have started
    int filesRead = 0;
    for (int killed = 0; killed < kills; ++killed) {
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 30'000));
        pid_t& writer = writers[random() % 2];
        int status = 0;
        ASSERT_EQ(::kill(writer, SIGKILL), 0);
        ASSERT_EQ(waitpid(writer, &status, 0), writer);
        EXPECT_TRUE(WIFSIGNALED(status));  // it would have exited if a write had failed
        for (const char* name : names)
            if (const auto file = game.OpenFile(name)) {
                std::string text(size_t(file->Size()), ' ');
                ASSERT_EQ(file->ReadAt(0, std::as_writable_bytes(std::span(text))), text.size());
                ASSERT_FALSE(text.empty());
                EXPECT_EQ(text.find_first_not_of(text[0]), text.npos);
                EXPECT_EQ(text.size() % 1000, 0U);
                ++filesRead;
            }
        writer = startWriter(char('a' + random() % 26));
    }
    for (const pid_t writer : writers) {
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
    }
    EXPECT_GT(filesRead, kills / 2);
    game.DeleteTemporaryFiles();
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / "Save"), {}), 2);
}
