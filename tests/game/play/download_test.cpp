#include "game/play/download.h"

#include <filesystem>
#include <thread>

#include "game/data/script_writer.h"
#include "game/play/saves.h"
#include "game/play/scripts/variables.h"
#include "platform/files.h"
#include "platform/zip.h"
#include "tests/game/play/failing_files.h"
#include "tests/game/play/sample_world.h"
#include "tests/support/server.h"
#include "tests/support/zip.h"

using namespace varn;

namespace {

class Downloading : public SampleWorld {
protected:
    Downloading()
        : server([this](const std::string& request) {
              const size_t start = request.find('/'), end = request.find_first_of(" ?", start);
              const auto page = pages.find(request.substr(start, end - start));
              if (page == pages.end()) return std::string("HTTP/1.0 404 Not Found\r\nContent-Length: 4\r\n\r\ngone");
              return "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(page->second.size()) + "\r\n\r\n" +
                     page->second;
          }) {}

    int Fetch(DownloadRequest request) {  // runs a download and returns its final status
        request.url = "http://" + server.Address() + request.url;
        EXPECT_TRUE(StartDownload(game, request));
        while (IsDownloading(game)) {
            EXPECT_FALSE(StartDownload(game, request));  // one at a time
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            PollDownload(game);
        }
        return game.downloads->progress.status;
    }
    std::string Read(const char* file) { return support::ReadText(reports.gameFolder / file); }

    std::map<std::string, std::string> pages = {
        {"/notes.txt", "content"},
        {"/good.zip", support::MakeZip({{"a.txt", "first"}, {"sub/", ""}, {"sub/b.txt", "second"}})},
        {"/evil.zip", support::MakeZip({{"c.txt", "third"}, {"../../evil.txt", "out"}})},
        {"/broken.zip", support::MakeZip({{"d.txt", "fourth"}}).replace(36, 1, "X")},
    };
    support::Server server;
};

}  // namespace

TEST_F(Downloading, FilesStringsAndArchivesAreDownloaded) {
    EXPECT_EQ(Fetch({.url = "/notes.txt?x=1/2", .target = "Get/"}), DownloadProgress::Done);
    EXPECT_EQ(Read("Get/notes.txt"), "content");
    EXPECT_EQ(game.state.system.httpStatus, 200);
    pages["/12:30.txt"] = "lunch";
    EXPECT_EQ(Fetch({.url = "/12:30.txt", .target = "Get/"}), DownloadProgress::Done);
    EXPECT_EQ(Read("Get/12_30.txt"), "lunch");
    EXPECT_EQ(Fetch({.url = "/notes.txt", .keepsFile = false, .textVariable = TextIds}), DownloadProgress::Done);
    EXPECT_EQ(Variables(game).Text(TextIds), "content");
    EXPECT_FALSE(platform::FileExists(reports.gameFolder / "notes.txt"));
    EXPECT_EQ(Fetch({.url = "/good.zip", .target = "Pack", .unzips = true}), DownloadProgress::Done);
    EXPECT_EQ(Read("Pack/a.txt") + Read("Pack/sub/b.txt"), "firstsecond");
    game.data.basic.settings[BasicInfo::CharacterSet] = 1;  // Japanese
    pages["/names.zip"] = support::MakeZip({{"データ.txt", "UTF-8"}, {"\x89\xE6\x91\x9C.txt", "code page 932"}});
    EXPECT_EQ(Fetch({.url = "/names.zip", .target = "Pack", .unzips = true}), DownloadProgress::Done);
    EXPECT_EQ(Read("Pack/データ.txt") + Read("Pack/画像.txt"), "UTF-8code page 932");
    EXPECT_EQ(reports.Take(), "");
}

TEST_F(Downloading, TextIsStoredInTheRequestingCommonEvent) {
    pages["/scores:list"] = "no name for a file";
    pages["/best%20scores"] = "with a space";
    const struct {
        const char *page, *text;
    } cases[] = {{"/notes.txt", "content"}, {"/scores:list", "no name for a file"}, {"/best scores", "with a space"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.page);
        constexpr int event = 1, intoVariable = 1;
        const std::string address = "http://" + server.Address() + c.page;
        Interpreter script;
        script.Start(game, List({Line(0, Code::Download, {intoVariable, OwnCommonSelfIds + 5}, {address})}), 1, -1,
                     event);
        for (script.RunFrame(game); IsDownloading(game); PollDownload(game)) std::this_thread::yield();
        EXPECT_EQ(Variables(game).Text(CommonSelfId(event, 5)), c.text);
        EXPECT_EQ(reports.Take(), "");
    }
}

TEST_F(Downloading, DownloadedSavesAreVisibleImmediately) {
    ASSERT_TRUE(WriteSaveFile(game, 1, "Save/Sent"));
    FinishSaves(game);
    pages["/saves.zip"] = support::MakeZip({{"Sent01.sav", Read("Save/Sent01.sav")}});
    std::filesystem::remove(reports.gameFolder / "Save/Sent01.sav");
    EXPECT_FALSE(FindSave(game, 1, "Save/Sent"));
    EXPECT_EQ(Fetch({.url = "/saves.zip", .target = "save", .unzips = true}), DownloadProgress::Done);
    EXPECT_TRUE(FindSave(game, 1, "Save/Sent"));
}

TEST_F(Downloading, FailuresChangeNoFiles) {
    support::WriteText(reports.gameFolder / "old.txt", "old");
    platform::MakeFolders(reports.gameFolder / "Taken/notes.txt/inside");
    pages["/many.zip"] = support::MakeZip(std::vector<std::pair<std::string, std::string>>(10001, {"a.txt", ""}));
    pages["/hidden.zip"] = support::MakeZip({{"e.txt", "fifth"}, {".git/config", "[core]"}});
    const struct {
        DownloadRequest request;
        bool reported;
    } cases[] = {
        {{.url = "/missing.txt", .target = "old.txt"}, false},  // the game can query the status instead
        {{.url = "/notes.txt", .target = "../old.txt"}, false},
        {{.url = "/notes.txt", .target = "run.sh"}, true},
        {{.url = "/notes.txt", .target = "Taken/"}, true},  // can't be written
        {{.url = "/evil.zip", .target = "Pack/", .unzips = true}, true},
        {{.url = "/broken.zip", .target = "Pack/", .unzips = true}, true},
        {{.url = "/many.zip", .target = "Pack/", .unzips = true}, true},
        {{.url = "/hidden.zip", .target = "Pack/", .unzips = true}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.request.url + " " + c.request.target);
        EXPECT_EQ(Fetch(c.request), DownloadProgress::Failed);
        EXPECT_EQ(!reports.Take().empty(), c.reported);
        EXPECT_EQ(game.downloads->progress.received, -1);
        EXPECT_EQ(game.downloads->progress.total, -1);
    }
    EXPECT_EQ(Read("old.txt"), "old");
    EXPECT_FALSE(platform::FolderExists(reports.gameFolder / "Pack"));
    EXPECT_FALSE(platform::FileExists(reports.gameFolder / "run.sh"));
}

TEST_F(Downloading, ARepeatedFailureIsReportedThreeTimes) {
    for (int attempt = 1; attempt <= 4; ++attempt) {
        EXPECT_EQ(Fetch({.url = "/notes.txt", .target = "run.sh"}), DownloadProgress::Failed);
        EXPECT_EQ(reports.Take().empty(), attempt > 3);
    }
}

TEST_F(Downloading, AbortingStopsUnpackingALargeArchive) {
    std::vector<std::pair<std::string, std::string>> entries;
    for (int i = 0; i < 5000; ++i) entries.push_back({std::to_string(i) + ".txt", "text"});
    pages["/large.zip"] = support::MakeZip(entries);
    ASSERT_TRUE(
        StartDownload(game, {.url = "http://" + server.Address() + "/large.zip", .target = "Pack/", .unzips = true}));
    while (!platform::FileExists(reports.gameFolder / "Pack/0.txt")) std::this_thread::yield();
    AbortDownload(game);
    EXPECT_LT(platform::ListFolder(reports.gameFolder / "Pack").size(), entries.size());
}

TEST_F(Downloading, UnpackedSizeIsLimited) {
    const auto file = support::Bytes(pages["/good.zip"]);
    EXPECT_TRUE(platform::ReadZip(file, 11));
    EXPECT_FALSE(platform::ReadZip(file, 10));
}

// Makes each step of writing the file fail in turn.
TEST_F(Downloading, WriteErrorsAreReportedAndKeepTheOldFile) {
    int failures = 0;
    for (int step = 1; step < 50; ++step) {
        support::WriteText(reports.gameFolder / "notes.txt", "old");
        game.now.reports = {};  // a repeated failure would no longer be reported
        FailFileOperation(step);
        const int status = Fetch({.url = "/notes.txt"});
        if (!FailFileOperation(0)) break;
        const bool failed = status == DownloadProgress::Failed;
        EXPECT_EQ(Read("notes.txt"), failed ? "old" : "content");
        EXPECT_EQ(!reports.Take().empty(), failed);
        failures += failed;
    }
    EXPECT_GE(failures, 3);
    EXPECT_EQ(Fetch({.url = "/notes.txt"}), DownloadProgress::Done);
}

TEST_F(Downloading, CanBeAborted) {
    pages["/slow.txt"] = "...";  // makes the server keep the connection open
    EXPECT_TRUE(StartDownload(game, {.url = "http://" + server.Address() + "/slow.txt", .target = "slow.txt"}));
    AbortDownload(game);
    EXPECT_FALSE(IsDownloading(game));
    EXPECT_EQ(game.downloads->progress.status, DownloadProgress::Failed);
}
