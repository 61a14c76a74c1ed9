#include <thread>

#include "files/archive.h"
#include "files/streams.h"
#include "platform/files.h"
#include "support/support.h"

using namespace DoRir;

namespace {

std::string AsText(const std::optional<std::vector<std::byte>>& bytes) {
    return bytes ? std::string(reinterpret_cast<const char*>(bytes->data()), bytes->size()) : "(none)";
}

// A small game: one file that packs well, one that doesn't, one that is empty.
struct PackedGame : testing::Test {
    support::TemporaryFolder folder;
    std::string flat = std::string(5000, 'a'), noisy;

    void SetUp() override {
        for (uint32_t x = 1; noisy.size() < 500; x = x * 1664525 + 1013904223) noisy += char(x >> 24);
        support::WriteText(folder / "Data/BasicData/Game.dat", flat);
        support::WriteText(folder / "Data/Sound/町.ogg", noisy);
        support::WriteText(folder / "Data/empty.txt", "");
        ASSERT_EQ(PackArchive::Write(folder / "Data", folder / "Data.varn"), 0);
        EnableArchiveLookup(true);
    }
    void TearDown() override {
        EnableArchiveLookup(false);
        SetDiskFilesFirst(false);
    }
};

}  // namespace

TEST_F(PackedGame, ReadsLikeItsFolder) {
    ASSERT_TRUE(platform::RenameNoReplace(folder / "Data", folder / "Away"));
    for (const char* path : {"Data/BasicData/Game.dat", "DATA\\basicdata\\game.DAT",
                             "Data/Sound/../BasicData/./Game.dat", "Data/BasicData/Game.dat "}) {
        EXPECT_EQ(AsText(LoadWholeFile(folder / path)), flat);
        EXPECT_EQ(GetFileSizeByPath(folder / path), 5000);
    }
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/sound/町.OGG")), noisy);
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/empty.txt")), "");
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/none.txt")), "(none)");
    const auto stream = OpenFileStream(folder / "Data/Sound/町.ogg");
    std::string end(4, ' ');
    EXPECT_EQ(stream->Seek(-4, 2), 0);
    EXPECT_EQ(stream->Read(std::as_writable_bytes(std::span(end))), 4U);
    EXPECT_EQ(end, noisy.substr(496));
    EXPECT_TRUE(stream->AtEnd());
}

TEST_F(PackedGame, IsAskedBeforeTheDiskUnlessToldOtherwise) {
    support::WriteText(folder / "Data/BasicData/Game.dat", "newer");
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/BasicData/Game.dat")), flat);
    SetDiskFilesFirst(true);
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/BasicData/Game.dat")), "newer");
    // An archive inside the folder stands for one of its own folders.
    SetDiskFilesFirst(false);
    ASSERT_TRUE(platform::DeleteFile(folder / "Data.varn"));
    ASSERT_EQ(PackArchive::Write(folder / "Data/Sound", folder / "Data/Sound.varn"), 0);
    support::WriteText(folder / "Data/Sound/町.ogg", "newer");
    EnableArchiveLookup(true);
    EXPECT_EQ(AsText(LoadWholeFile(folder / "Data/Sound/町.ogg")), noisy);
}

TEST_F(PackedGame, ComesIntoMemoryAhead) {
    EXPECT_EQ(LoadArchiveAhead(folder / "Nothing.varn"), -1);
    ASSERT_EQ(LoadArchiveAhead(folder / "Data.varn"), 0);
    while (!IsArchiveLoadedByPath(folder / "Data.varn")) std::this_thread::yield();
    DropArchiveReference(folder / "Data.varn");
    EXPECT_FALSE(IsArchiveLoadedByPath(folder / "Data.varn"));
}

TEST_F(PackedGame, DamageNeverHurtsTheReader) {
    const std::string whole = support::ReadText(folder / "Data.varn"), path = folder / "Broken.varn";
    int sound = 0;
    const auto readAll = [&](const std::string& bytes) {
        support::WriteText(path, bytes);
        const auto archive = PackArchive::Open(path);
        if (!archive) return;
        for (const char* name : {"BasicData/Game.dat", "Sound/町.ogg", "empty.txt"})
            if (const auto* member = archive->Find(name)) sound += AsText(archive->Load(*member)) == flat;
    };
    readAll(whole);
    EXPECT_EQ(sound, 1);
    for (size_t size = 0; size < whole.size(); ++size) readAll(whole.substr(0, size));
    EXPECT_EQ(sound, 1);  // a cut one is never opened: its index is gone
    for (size_t at = 0; at < whole.size(); ++at)
        for (const char flip : {char(0x01), char(0x80), char(0xFF)}) {
            std::string bytes = whole;
            bytes[at] ^= flip;
            readAll(bytes);
        }
}
