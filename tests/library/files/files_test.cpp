#include <unistd.h>

#include <filesystem>
#include <thread>

#include "library/core/log.h"
#include "library/files/archive.h"
#include "library/files/streams.h"
#include "platform/files.h"
#include "tests/support/support.h"

using namespace library;

namespace {

std::string AsText(const Result<std::vector<std::byte>>& bytes) {
    return bytes ? std::string(reinterpret_cast<const char*>(bytes->data()), bytes->size()) : "(none)";
}

// A small game with one compressible file, one incompressible file and one empty file.
struct PackedGame : testing::Test {
    support::TemporaryFolder folder;
    const std::string compressible = std::string(5000, 'a'), empty;
    std::string incompressible;

    void SetUp() override {
        for (uint32_t x = 1; incompressible.size() < 500; x = x * 1664525 + 1013904223) incompressible += char(x >> 24);
        support::WriteText(folder / "Data/BasicData/Game.dat", compressible);
        support::WriteText(folder / "Data/Sound/町.ogg", incompressible);
        support::WriteText(folder / "Data/empty.txt", "");
        ASSERT_TRUE(PackArchive::Write(folder / "Data", folder / "Data.varn"));
        SetArchiveSettings({.on = true});
    }
    void TearDown() override { SetArchiveSettings({}); }
};

}  // namespace

TEST(Files, RelativePathsStartInTheFolderThatIsSet) {
    const support::TemporaryFolder folder;
    support::WriteText(folder / "Data/hero.txt", "Ulf");
    const std::string before = std::filesystem::current_path();
    EXPECT_TRUE(SetFolder(folder / "data"));
    EXPECT_EQ(AsText(LoadWholeFile("hero.txt")), "Ulf");
    EXPECT_FALSE(SetFolder("none"));
    EXPECT_EQ(AsText(LoadWholeFile("Hero.txt")), "Ulf");
    EXPECT_TRUE(SetFolder(before));
    EXPECT_TRUE(platform::FileExists(ProgramFolder() + "library_files_test"));
}

TEST_F(PackedGame, ReadsLikeItsFolder) {
    ASSERT_TRUE(platform::RenameNoReplace(folder / "Data", folder / "Away"));
    for (const char* path : {"Data/BasicData/Game.dat", "DATA\\basicdata\\game.DAT",
                             "Data/Sound/../BasicData/./Game.dat", "Data/BasicData/Game.dat "}) {
        EXPECT_EQ(AsText(LoadWholeFile(folder / path)), compressible);
        EXPECT_EQ(GetFileSize(folder / path), 5000);
    }
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/sound/町.OGG")), incompressible);
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/empty.txt")), "");
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/none.txt")), "(none)");
    const auto stream = *OpenFileStream(folder / "Data/Sound/町.ogg");
    std::string end(4, ' ');
    stream->Seek(-4, 2);
    EXPECT_EQ(stream->Read(std::as_writable_bytes(std::span(end))), 4U);
    EXPECT_EQ(end, incompressible.substr(496));
    EXPECT_TRUE(stream->AtEnd());
}

TEST_F(PackedGame, IsListedLikeItsFolder) {
    const platform::Folder game(folder.path);
    const auto describe = [](const platform::FolderEntry& entry) {
        return entry.name +
               (entry.isFolder ? "/" : " " + std::to_string(entry.size) + " " + std::to_string(entry.modified));
    };
    const auto listAll = [&] {
        std::string all;
        for (const char* path : {"Data", "Data/", "Data/Sound", "Data/BasicData/Game.dat", "Data/none"}) {
            const auto entry = FindEntry(folder / path);
            all += std::string(path) + ": " + (entry ? describe(*entry) : "none") + "\n";
            EXPECT_EQ(entry.has_value(), FindEntry(game, path).has_value());
            for (const auto& member : ListFolder(folder / path)) all += "  " + describe(member) + "\n";
            EXPECT_EQ(ListFolder(folder / path).size(), ListFolder(game, path).size());
        }
        return all;
    };
    SetArchiveSettings({});
    const std::string unpacked = listAll();
    EXPECT_NE(unpacked.find("町.ogg 500"), unpacked.npos);
    SetArchiveSettings({.on = true});
    EXPECT_EQ(listAll(), unpacked);  // both the folder and the archive exist
    ASSERT_TRUE(platform::RenameNoReplace(folder / "Data", folder / "Away"));
    EXPECT_EQ(listAll(), unpacked);
    std::string top;
    for (const auto& entry : ListFolder(game, "")) top += entry.name + (entry.isFolder ? "/ " : " ");
    EXPECT_EQ(top, "Away/ Data/ Data.varn ");
    const std::string before = std::filesystem::current_path();
    EXPECT_TRUE(SetFolder(folder.path));
    EXPECT_EQ(ListFolder("").size(), 3);
    EXPECT_TRUE(SetFolder(before));
}

TEST_F(PackedGame, RejectsWritesThatTheArchiveWouldHide) {
    const platform::Folder game(folder.path);
    const auto text = support::Bytes("new");
    EXPECT_FALSE(WriteWholeFile(game, "data/EMPTY.txt", text));
    EXPECT_FALSE(AppendToFile(game, "Data/empty.txt", text));
    EXPECT_FALSE(WriteWholeFile(folder / "Data/empty.txt", text));
    EXPECT_EQ(support::ReadText(folder / "Data/empty.txt"), "");
    EXPECT_TRUE(AppendToFile(game, "Data/other.txt", text));
    EXPECT_EQ(AsText(LoadWholeFile(game, "Data/other.txt")), "new");
    SetArchiveSettings({.on = true, .diskFirst = true});
    EXPECT_TRUE(WriteWholeFile(game, "Data/empty.txt", text));
    EXPECT_EQ(AsText(LoadWholeFile(game, "Data/empty.txt")), "new");
}

// Simulates the archive being overwritten, or its disk being removed, while it is open.
TEST_F(PackedGame, ReadsFailSafelyWhenTheArchiveIsTruncated) {
    ASSERT_TRUE(platform::RenameNoReplace(folder / "Data", folder / "Away"));
    const auto music = *OpenFileStream(folder / "Data/Sound/町.ogg");
    ASSERT_EQ(truncate((folder / "Data.varn").c_str(), 80), 0);
    std::vector<std::byte> bytes(500);
    EXPECT_LT(music->Read(bytes), bytes.size());
    EXPECT_FALSE(OpenFileStream(folder / "Data/Sound/町.ogg"));
    EXPECT_FALSE(LoadWholeFile(folder / "Data/BasicData/Game.dat"));
}

// A file that exists but can't be read is logged; a missing file is not.
TEST_F(PackedGame, ReportsWhyAFileCannotBeRead) {
    ASSERT_TRUE(platform::RenameNoReplace(folder / "Data", folder / "Away"));
    std::string archive = support::ReadText(folder / "Data.varn");
    archive[ArchiveHeader::Size + 5] ^= 1;  // inside the first member
    support::WriteText(folder / "Data.varn", archive);
    ASSERT_TRUE(PackArchive::Write(folder / "Away", folder / "Sealed.varn", "key"));
    support::WriteText(folder / "hole.txt", "");
    ASSERT_EQ(truncate((folder / "hole.txt").c_str(), int64_t{1} << 42), 0);
    const struct {
        const char* path;
        std::string error;
        bool isLogged = true;
    } cases[] = {
        {"none.txt", "There is no such file", false},
        {"Data/none.txt", "There is no such file", false},
        {"Away", "It is a folder"},
        {"hole.txt", "The file is larger than 1 GiB"},
        {"Data/BasicData/Game.dat", "The file is corrupt in the archive " + folder / "Data.varn"},
        {"Sealed/empty.txt",
         "The archive " + folder / "Sealed.varn" + " can't be opened: it is encrypted and no key was given"},
    };
    SetLogFilePath(folder / "Log.txt");
    SetLogFileOutput(true);
    const platform::Folder game(folder.path);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        for (const auto& bytes : {LoadWholeFile(folder / c.path), LoadWholeFile(game, c.path)}) {
            ASSERT_FALSE(bytes);
            EXPECT_EQ(bytes.GetError().text, c.error);
        }
        LogWrite("before\n");
        EXPECT_FALSE(LoadOptionalFile(folder / c.path));
        const std::string line = GetLastLogLines(1)[0];
        EXPECT_TRUE(line.ends_with(c.isLogged ? folder / c.path + ": " + c.error : "before")) << line;
    }
    SetLogFileOutput(false);
}

TEST_F(PackedGame, TakesPrecedenceOverTheDiskByDefault) {
    support::WriteText(folder / "Data/BasicData/Game.dat", "newer");
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/BasicData/Game.dat")), compressible);
    SetArchiveSettings({.on = true, .diskFirst = true});
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/BasicData/Game.dat")), "newer");
    EXPECT_EQ(ListFolder(folder / "Data/BasicData").at(0).size, 5);
    // A subfolder can have an archive of its own.
    ASSERT_TRUE(std::filesystem::remove(folder / "Data.varn"));
    ASSERT_TRUE(PackArchive::Write(folder / "Data/Sound", folder / "Data/Sound.varn"));
    support::WriteText(folder / "Data/Sound/町.ogg", "newer");
    SetArchiveSettings({.on = true});
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/Sound/町.ogg")), incompressible);
}

TEST_F(PackedGame, IsThreadSafeWhileSettingsChange) {
    std::vector<std::jthread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([this] {
            for (int times = 0; times < 100; ++times)
                EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/BasicData/Game.dat")), compressible);
        });
    for (int times = 0; times < 100; ++times) SetArchiveSettings({.on = times % 3 != 0, .diskFirst = times % 2 != 0});
}

TEST_F(PackedGame, SeeksAreClampedToTheStream) {
    constexpr int64_t far = std::numeric_limits<int64_t>::max();
    support::WriteText(folder / "loose.txt", "0123456789");
    const std::string text = "0123456789";
    for (const auto& stream : {*OpenFileStream(folder / "loose.txt"), OpenMemoryStream(support::Bytes(text))})
        for (const int origin : {0, 1, 2}) {
            stream->Seek(5, 0);
            stream->Seek(far, origin);
            EXPECT_EQ(stream->Tell(), 10);
            stream->Seek(-far - 1, origin);
            EXPECT_EQ(stream->Tell(), 0);
        }
}

TEST_F(PackedGame, CanBePreloaded) {
    EXPECT_FALSE(PreloadArchive(folder / "Nothing.varn"));
    ASSERT_TRUE(PreloadArchive(folder / "Data.varn"));
    while (!IsArchivePreloaded(folder / "Data.varn")) std::this_thread::yield();
    ReleaseArchive(folder / "Data.varn");
    EXPECT_FALSE(IsArchivePreloaded(folder / "Data.varn"));
    // Releasing the archive doesn't wait for the preload, which would take an hour with this huge hole appended.
    ASSERT_EQ(truncate((folder / "Data.varn").c_str(), int64_t{1} << 42), 0);
    ASSERT_TRUE(PreloadArchive(folder / "Data.varn"));
    ReleaseArchive(folder / "Data.varn");
}

TEST_F(PackedGame, SkipsHiddenFilesAndItselfAndRejectsCaseClashes) {
    const auto names = [&](const char* archive) {
        std::string all;
        for (const std::string& name : (*PackArchive::Open(folder / archive))->Names()) all += name + " ";
        return all;
    };
    support::WriteText(folder / "Data/.git/HEAD", "ref: refs/heads/main");
    support::WriteText(folder / "Data/Sound/.directory", "");
    for (int turn = 0; turn < 2; ++turn) {  // the second time, the archive is already in the folder
        const auto packed = PackArchive::Write(folder / "Data", folder / "Data/All.varn");
        ASSERT_TRUE(packed);
        EXPECT_EQ(*packed, 3);
        EXPECT_EQ(names("Data/All.varn"), "BasicData/Game.dat empty.txt Sound/町.ogg ");
    }
    support::WriteText(folder / "Data/Sound/Town.txt", "large");
    support::WriteText(folder / "Data/Sound/town.txt", "small");
    const auto packed = PackArchive::Write(folder / "Data", folder / "New.varn");
    ASSERT_FALSE(packed);
    EXPECT_EQ(packed.GetError().text,
              "Sound/Town.txt and Sound/town.txt clash: file names in a game are case-insensitive");
    EXPECT_FALSE(platform::FileExists(folder / "New.varn"));
}

// The archive is extended to a huge sparse file, and its header claims a huge index that fits inside it.
TEST_F(PackedGame, RejectsAHugeIndexInASparseFile) {
    constexpr uint64_t huge = uint64_t{1} << 42;
    const auto put = [](std::string& file, size_t at, uint64_t number) {
        for (size_t i = 0; i < 8; ++i) file[at + i] = char(number >> 8 * i);
    };
    std::string file = support::ReadText(folder / "Data.varn");
    put(file, 8, 0);      // offset of the index
    put(file, 16, huge);  // stored size of the index
    support::WriteText(folder / "Hole.varn", file);
    ASSERT_EQ(truncate((folder / "Hole.varn").c_str(), int64_t(2 * huge)), 0);
    EXPECT_EQ(PackArchive::FindError(folder / "Hole.varn"), ArchiveError::Corrupt);
}

TEST_F(PackedGame, CorruptArchivesAreReadSafely) {
    const std::string whole = support::ReadText(folder / "Data.varn"), path = folder / "Broken.varn";
    int intact = 0;
    const auto readAll = [&](const std::string& bytes) {
        support::WriteText(path, bytes);
        const auto archive = PackArchive::Open(path);
        if (!archive) return;
        for (const char* name : {"BasicData/Game.dat", "Sound/町.ogg", "empty.txt"})
            if (const auto* member = (*archive)->Find(name))
                intact += AsText((*archive)->Load(*member)) == compressible;
    };
    readAll(whole);
    EXPECT_EQ(intact, 1);
    for (size_t size = 0; size < whole.size(); ++size) readAll(whole.substr(0, size));
    EXPECT_EQ(intact, 1);  // a truncated archive never opens, because its index is incomplete
    for (size_t at = 0; at < whole.size(); ++at)
        for (const char flip : {char(0x01), char(0x80), char(0xFF)}) {
            std::string bytes = whole;
            bytes[at] ^= flip;
            readAll(bytes);
        }
}

// ---- Encryption ----

TEST_F(PackedGame, EncryptedArchiveNeedsTheRightKey) {
    const std::string packed = folder / "Data.varn", before = support::ReadText(packed);
    ASSERT_TRUE(PackArchive::Write(folder / "Data", packed, "open sesame"));
    ASSERT_TRUE(platform::RenameNoReplace(folder / "Data", folder / "Away"));
    const std::string encrypted = support::ReadText(packed);
    for (const std::string_view secret :
         std::initializer_list<std::string_view>{incompressible, "Game.dat", "open sesame"})
        EXPECT_EQ(encrypted.find(secret), encrypted.npos);
    const struct {
        const char* text;
        ArchiveError error;
        bool canRead;
    } keys[] = {{"", ArchiveError::NoKey, false},
                {"open sesam", ArchiveError::WrongKey, false},
                {"open sesame", ArchiveError::None, true}};
    for (const auto& key : keys) {
        SCOPED_TRACE(key.text);
        SetArchiveSettings({.on = true, .keyText = key.text});
        EXPECT_EQ(PackArchive::FindError(packed, key.text), key.error);
        EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/BasicData/Game.dat")), key.canRead ? compressible : "(none)");
        EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/Sound/町.ogg")), key.canRead ? incompressible : "(none)");
        EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/empty.txt")), key.canRead ? "" : "(none)");
        EXPECT_EQ(PreloadArchive(packed), key.canRead);
    }
    std::string end(4, ' ');
    const auto stream = *OpenFileStream(folder / "Data/Sound/町.ogg");
    stream->Seek(-4, 2);
    EXPECT_EQ(stream->Read(std::as_writable_bytes(std::span(end))), 4U);
    EXPECT_EQ(end, incompressible.substr(496));
    ReleaseArchive(packed);
    // An unencrypted archive opens even if a key is given.
    support::WriteText(packed, before);
    EXPECT_EQ(PackArchive::FindError(packed, "open sesame"), ArchiveError::None);
}

TEST_F(PackedGame, EncryptedArchiveDetectsAnyTampering) {
    const std::string packed = folder / "Data.varn";
    ASSERT_TRUE(PackArchive::Write(folder / "Data", packed, "key"));
    const std::string whole = support::ReadText(packed);
    // Returns how many of the three members can be loaded, and checks that their contents are correct.
    const auto countIntact = [&](const std::string& file) {
        const auto bytes = support::Bytes(file);
        const auto archive = PackArchive::Open(std::vector(bytes.begin(), bytes.end()), "key");
        int intact = 0;
        for (const auto& [name, content] : {std::pair("BasicData/Game.dat", compressible),
                                            std::pair("Sound/町.ogg", incompressible), std::pair("empty.txt", empty)})
            if (const auto* member = archive ? (*archive)->Find(name) : nullptr)
                if (const auto loaded = (*archive)->Load(*member)) {
                    EXPECT_EQ(AsText(loaded), content);
                    ++intact;
                }
        return intact;
    };
    EXPECT_EQ(countIntact(whole), 3);
    for (size_t at = 0; at < whole.size(); ++at) {
        std::string changed = whole;
        changed[at] ^= 1;
        ASSERT_LT(countIntact(changed), 3) << at;
    }
    EXPECT_EQ(countIntact(whole.substr(0, whole.size() - 1)), 0);
}

TEST_F(PackedGame, KeyFileIsInaccessibleThroughTheGameFolder) {
    EXPECT_FALSE(ReadKeyFile(folder / "Data.key"));
    support::WriteText(folder / "Data.key", "\r\n");
    EXPECT_FALSE(ReadKeyFile(folder / "Data.key"));
    support::WriteText(folder / "Data.key", " a b \r\n");
    const auto key = ReadKeyFile(folder / "Data.key");
    ASSERT_TRUE(key);
    EXPECT_EQ(*key, " a b ");
    const platform::Folder game(folder.path);
    std::filesystem::create_hard_link(folder / "Data.key", folder / "other.txt");
    for (const char* name : {"Data.key", "DATA.KEY", "Save/../Data.key", "Data.key ", "other.txt"}) {
        EXPECT_EQ(AsText(LoadWholeFile(game, name)), "(none)") << name;
        EXPECT_FALSE(WriteWholeFile(game, name, support::Bytes("mine"))) << name;
        EXPECT_FALSE(AppendToFile(game, name, support::Bytes("mine"))) << name;
    }
    EXPECT_EQ(support::ReadText(folder / "Data.key"), " a b \r\n");
}
