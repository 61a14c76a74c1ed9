#include "library/core/log.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <mutex>
#include <set>
#include <utility>

#include "library/core/clock.h"
#include "platform/files.h"
#include "platform/report.h"
#include "platform/system.h"

namespace library {
namespace {

struct Log {
    std::mutex mutex;
    bool on = false, reportsErrors = true;
    std::string path;
    bool isCustomPath = false;  // the program set `path`; the default path is in a possibly untrusted folder
    std::FILE* file = nullptr;
    std::set<std::string> openedPaths;  // all paths opened so far; reopening one appends to it
    bool atLineStart = true;
    int indent = 0;
    LibraryError lastError;
    std::string lastReported;  // the last message written to standard error
    static constexpr size_t MaxLastLines = 100;
    std::deque<std::string> lastLines;

    ~Log() { Close(); }
    void Close() {
        if (!file) return;
        if (!std::exchange(atLineStart, true)) std::fputc('\n', file);
        std::fclose(std::exchange(file, nullptr));
    }
    bool Open() {
        if (file) return true;
        if (path.empty()) path = platform::ProgramFolder() + "Log.txt";
        const bool isFirstOpen = !openedPaths.contains(path);
        file = isCustomPath ? std::fopen(platform::ResolvePath(path).c_str(), isFirstOpen ? "wb" : "ab")
                            : platform::OpenToAppend(path, isFirstOpen);
        if (file && openedPaths.insert(path).second) std::fputs("\xEF\xBB\xBF", file);
        return file != nullptr;
    }
};

Log log [[gnu::init_priority(101)]];

}  // namespace

void SetLogFileOutput(bool on) {
    const std::lock_guard lock(log.mutex);
    log.on = on;
    platform::SetReportHook(on ? +[](std::string_view line) { LogFormat("%s", line); } : nullptr);
    if (!on) log.Close();
}

void SetErrorOutput(bool on) {
    const std::lock_guard lock(log.mutex);
    log.reportsErrors = on;
}

void SetLogFilePath(std::string_view path) {
    const std::lock_guard lock(log.mutex);
    log.Close();
    log.path = path;
    log.isCustomPath = !path.empty();
}

bool LogWrite(std::string_view text) {
    const std::lock_guard lock(log.mutex);
    if (!log.on) return true;
    if (!log.Open()) return false;
    while (!text.empty()) {
        const size_t lineEnd = text.find('\n');
        std::string_view piece = text.substr(0, lineEnd == text.npos ? lineEnd : lineEnd + 1);
        text.remove_prefix(piece.size());
        if (log.atLineStart) {
            log.lastLines.push_back(FormatText("%8d: ", GetMillisecondTime()).append(size_t(log.indent) * 4, ' '));
            if (log.lastLines.size() > Log::MaxLastLines) log.lastLines.pop_front();
            std::fputs(log.lastLines.back().c_str(), log.file);
        }
        std::fwrite(piece.data(), 1, piece.size(), log.file);
        log.atLineStart = piece.ends_with('\n');
        if (log.atLineStart) piece.remove_suffix(1);
        log.lastLines.back() += piece;
    }
    return std::fflush(log.file) == 0;
}

std::vector<std::string> GetLastLogLines(size_t count) {
    const std::lock_guard lock(log.mutex);
    return {log.lastLines.end() - ptrdiff_t(std::min(count, log.lastLines.size())), log.lastLines.end()};
}

Error Report(Error error) {
    LogFormat("%s", error.text);
    const std::lock_guard lock(log.mutex);
    if (!log.on && log.reportsErrors && error.text != log.lastReported)  // don't repeat the same error every frame
        std::fprintf(stderr, "%s\n", (log.lastReported = error.text).c_str());
    return error;
}

Error Report(LibraryError error) {
    {
        const std::lock_guard lock(log.mutex);
        log.lastError = error;
    }
    return Report(Error{std::move(error.text)});
}

LibraryError GetLastLibraryError() {
    const std::lock_guard lock(log.mutex);
    return log.lastError;
}

void LogIndentIn() {
    const std::lock_guard lock(log.mutex);
    ++log.indent;
}

void LogIndentOut() {
    const std::lock_guard lock(log.mutex);
    log.indent = std::max(log.indent - 1, 0);
}

}  // namespace library
