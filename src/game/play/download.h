// One file at a time from the network, fetched and unpacked on a thread of its own while the game goes on.
#pragma once
#include <memory>
#include <optional>
#include <string>

namespace varn {

struct Game;
using VariableId = int;

struct DownloadRequest {
    std::string url;     // http or https
    std::string target;  // below the program's folder; "folder/" takes the name from the address
    bool keepsFile = true;
    bool unzips = false;              // into the target, a folder
    VariableId text = 0;              // takes the answer; 0: none
    bool gameCharacters = false;      // the answer is in the game's character set
    std::optional<std::string> form;  // sent by POST
};
// False when another download runs. What is wrong with the request has been reported, and it counts as failed.
bool StartDownload(Game& game, DownloadRequest request);
void PollDownload(Game& game);  // once a frame: hands over what has come
void AbortDownload(Game& game);
bool IsDownloading(const Game& game);

struct DownloadProgress {
    enum Status { Failed = -1, Running = 0, Done = 1 };
    int received = -1, total = -1;  // bytes, -1 unknown
    int bytesPerSecond = -1;
    int elapsed = -1, remaining = -1;  // seconds, -1 unknown
    int status = Failed;
};

struct Download;
struct Downloads {
    DownloadProgress progress;  // of the last one
    std::shared_ptr<Download> running;
};

}  // namespace varn
