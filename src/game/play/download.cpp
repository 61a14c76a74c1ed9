#include "game/play/download.h"

#include <algorithm>
#include <array>
#include <thread>

#include "game/data/limits.h"
#include "game/data/paths.h"
#include "game/data/text.h"
#include "game/play/scripts/variables.h"
#include "game/presentation/pictures.h"
#include "game/state/game.h"
#include "game/state/report.h"
#include "library/core/clock.h"
#include "library/core/log.h"
#include "library/files/streams.h"
#include "library/files/write_behind.h"
#include "platform/http.h"
#include "platform/utf8.h"
#include "platform/zip.h"

namespace varn {

// The worker thread's state. The game thread reads `progress` and, once `ended` is true, the results.
struct Download {
    DownloadRequest request;
    int characterSet = 1;  // the game's character set
    std::string fileName;
    platform::HttpRequest http;
    int64_t startMs = library::GetMillisecondTime();
    platform::HttpProgress progress;

    bool succeeded = false;
    int httpStatus = -1;
    std::string text;
    std::vector<std::string> written;  // files written, even if the download as a whole failed
    std::array<std::string, 2> report;
    std::atomic<bool> ended = false;
    std::jthread thread;  // declared last, so that it is joined before the other members are destroyed

    void Run(std::stop_token stop);

private:
    bool Fetch(std::stop_token stop, std::vector<std::byte>& body);
    bool Store(const std::string& target, std::span<const std::byte> bytes);
    bool Unzip(std::stop_token stop, std::span<const std::byte> file);
};

namespace {

constexpr int HttpStatusOk = 200;

std::string OutsideFolderMessage() {
    return Localize("Error: No file output/reading outside the game folder. ([./] also cannot be used)");
}

// Returns the file name for a URL, or "" if the URL has none. Replaces ":", which file names must not contain.
std::string FileNameOf(std::string_view url) {
    url = url.substr(0, url.find('?'));
    const size_t slash = url.rfind('/');
    if (slash == url.npos || slash == 0) return {};
    return slash + 1 == url.size() ? "index.htm" : ReplaceAll(url.substr(slash + 1), ":", "_");
}

}  // namespace

void Download::Run(std::stop_token stop) {
    std::vector<std::byte> body;
    succeeded = Fetch(stop, body);
    if (succeeded && request.textVariable) {
        text.assign(reinterpret_cast<const char*>(body.data()), body.size());
        text.resize(std::min(text.find('\0'), text.size()));
        if (request.usesGameCharacterSet) text = LocaleTextToUtf8(text, characterSet);
    }
    if (succeeded && request.unzips)
        succeeded = Unzip(stop, body);
    else if (succeeded && request.keepsFile)
        succeeded = Store(request.target, body);
    ended = true;
}

bool Download::Fetch(std::stop_token stop, std::vector<std::byte>& body) {
    platform::HttpResponse response = platform::FetchHttp(http, progress, stop);
    httpStatus = response.status;
    body = std::move(response.body);
    if (response.complete && httpStatus == HttpStatusOk) return true;
    library::LogFormat("Download of %s failed: status %d %s", http.url, httpStatus, response.error);
    // A failure to connect is not reported: the game can query the status of the download.
    if (!response.complete && progress.received > 0 && !stop.stop_requested())
        report = {Localize("Download of file %s was interrupted", fileName), http.url};
    return false;
}

bool Download::Store(const std::string& target, std::span<const std::byte> bytes) {
    if (!MayScriptsWrite(target)) {
        report = {OutsideFolderMessage(), target};
        return false;
    }
    library::AwaitWrites(GamePath() + target);  // so that an earlier pending save can't overwrite the file
    if (library::WriteWholeFile(GameFolder(), target, bytes)) {
        written.push_back(target);
        return true;
    }
    report = {Localize("[Download] The file could not be saved. Please check whether the following file is read-only."),
              GamePath() + target};
    return false;
}

// Checks all entries first: if any has a forbidden path, the archive is rejected before anything is written.
bool Download::Unzip(std::stop_token stop, std::span<const std::byte> file) {
    auto entries = platform::ReadZip(file, limits::Unpacked, stop);
    if (!entries) {
        report = {Localize("Failed to download file %s", fileName), http.url};
        return false;
    }
    if (entries->size() > limits::UnpackedFiles) {
        report = {Localize("Cannot unpack %s because it contains more than %d files", fileName, limits::UnpackedFiles),
                  http.url};
        return false;
    }
    const auto isFolder = [](const platform::ZipEntry& entry) { return entry.name.ends_with('/'); };
    for (platform::ZipEntry& entry : *entries) {
        const bool isUtf8 = entry.utf8 || (entry.fromUnix && platform::Utf8ToCodes(entry.name));
        entry.name =
            request.target + ReplaceAll(isUtf8 ? entry.name : LocaleTextToUtf8(entry.name, characterSet), "\\", "/");
        if (isFolder(entry) ? IsSafeRelativePath(entry.name) : MayScriptsWrite(entry.name)) continue;
        report = {OutsideFolderMessage(), entry.name};
        return false;
    }
    return std::ranges::all_of(*entries, [&](const platform::ZipEntry& entry) {
        if (stop.stop_requested()) return false;
        return isFolder(entry) ? bool(GameFolder().MakeFolder(entry.name)) : Store(entry.name, entry.bytes);
    });
}

bool StartDownload(Game& game, DownloadRequest request) {
    Downloads& downloads = *game.downloads;
    if (downloads.running) return false;
    downloads = {};
    game.state.system.httpStatus = -1;

    const std::string fileName = FileNameOf(request.url);
    if (fileName.empty()) {
        ReportLines(game, Localize("There is no file name designated in the URL"),
                    library::FormatText("URL : %s", request.url));
        return true;
    }
    request.target = ReplaceAll(request.target, "\\", "/");
    if (!request.target.empty() && !IsSafeRelativePath(request.target)) {
        if (game.run.start.testPlay)
            ReportLines(
                game,
                Localize(
                    "[Download] Error for Test Play only: The path is absolute or refers to a parent folder (..)."),
                OutsideFolderMessage());
        return true;
    }
    const bool isFolder = request.target.empty() || request.target.ends_with('/');
    if (request.unzips && !isFolder) request.target += '/';
    if (!request.unzips && isFolder) request.target += fileName;

    const auto download = std::make_shared<Download>();
    std::string proxy = game.run.settings.proxy;
    if (!proxy.empty() && proxy != "NO" && !game.run.settings.proxyPort.empty())
        proxy += ":" + game.run.settings.proxyPort;
    download->http = {.url = ReplaceAll(request.url, " ", "%20"),
                      .form = request.postData,
                      .userAgent = "VARN RPG EDITOR",
                      .proxy = proxy,
                      .maximumSize = limits::Download};
    download->request = std::move(request);
    download->fileName = fileName;
    download->characterSet = game.data.basic.settings[BasicInfo::CharacterSet];
    download->thread = std::jthread([&work = *download](std::stop_token stop) { work.Run(stop); });
    downloads.running = download;
    downloads.progress.status = DownloadProgress::Running;
    return true;
}

void PollDownload(Game& game) {
    Downloads& downloads = *game.downloads;
    if (!downloads.running) return;
    const auto download = downloads.running;
    const bool ended = download->ended;
    const int64_t received = download->progress.received, total = download->progress.total;
    DownloadProgress& progress = downloads.progress;
    progress.received = int(received);
    progress.total = int(total);
    progress.elapsed = int((library::GetMillisecondTime() - download->startMs) / 1000);
    progress.bytesPerSecond = int(received / std::max(progress.elapsed, 1));
    progress.remaining = total < 0 ? -1 : int((total - received) / std::max(progress.bytesPerSecond, 1));
    if (!ended) return;

    downloads.running = nullptr;
    progress.status = download->succeeded ? DownloadProgress::Done : DownloadProgress::Failed;
    if (!download->succeeded) progress.received = progress.total = -1;  // the body may have been an error page
    game.state.system.httpStatus = download->httpStatus;
    if (download->succeeded && download->request.textVariable)
        Variables(game).Put(download->request.textVariable, download->text);
    InvalidateFiles(game, download->written);
    if (!download->report[0].empty()) ReportLines(game, download->report[0], download->report[1]);
}

void AbortDownload(Game& game) {
    const auto download = game.downloads->running;
    if (!download) return;
    game.downloads = {};
    download->thread.request_stop();
    download->thread.join();
    InvalidateFiles(game, download->written);
}

bool IsDownloading(const Game& game) { return game.downloads->running != nullptr; }

}  // namespace varn
