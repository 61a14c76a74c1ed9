// Downloads one file at a time. The file is fetched and unpacked on a worker thread while the game continues.
#pragma once
#include <memory>
#include <optional>
#include <string>

namespace varn {

struct Game;
using VariableId = int;

struct DownloadRequest {
    std::string url;     // http or https
    std::string target;  // relative to the game folder; "folder/" uses the file name from the URL
    bool keepsFile = true;
    bool unzips = false;                  // extracts the file into `target`, which is treated as a folder
    VariableId textVariable = 0;          // receives the response body; 0 means none
    bool usesGameCharacterSet = false;    // instead of UTF-8
    std::optional<std::string> postData;  // if set, the request is a POST
};
// Returns false if another download is in progress. An invalid request returns true and is treated as a failed
// download. The error is reported, except that an unsafe target is reported only in test play.
bool StartDownload(Game& game, DownloadRequest request);
void PollDownload(Game& game);  // call once per frame; updates the progress and delivers the result
void AbortDownload(Game& game);
bool IsDownloading(const Game& game);

struct DownloadProgress {
    enum Status { Failed = -1, Running = 0, Done = 1 };
    int received = -1, total = -1;  // in bytes; -1 if unknown
    int bytesPerSecond = -1;
    int elapsed = -1, remaining = -1;  // in seconds; -1 if unknown
    int status = Failed;
};

struct Download;
struct Downloads {
    DownloadProgress progress;  // progress of the most recent download
    std::shared_ptr<Download> running;
};

}  // namespace varn
