#include "core/log.h"

#include <algorithm>
#include <cstdio>
#include <mutex>

#include "core/clock.h"
#include "platform/files.h"
#include "platform/system.h"

namespace library {
namespace {

struct Log {
    std::mutex mutex;
    bool on = false;
    std::string path;
    std::FILE* file = nullptr;
    bool atLineStart = true;
    int indent = 0;
    LibraryError lastError;

    ~Log() { Close(); }
    void Close() {
        if (file) std::fclose(file);
        file = nullptr;
    }
    bool Open() {
        if (file) return true;
        if (path.empty()) {
            path = platform::ProgramPath();
            path = path.substr(0, path.rfind('/') + 1) + "Log.txt";
        }
        file = std::fopen(platform::ResolvePath(path).c_str(), "wb");
        if (!file) return false;
        std::fputs("\xEF\xBB\xBF", file);
        atLineStart = true;
        return true;
    }
};

Log& TheLog() {
    static Log log;
    return log;
}

}  // namespace

void SetLogFileOutput(bool on) {
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    log.on = on;
    if (!on) log.Close();
}

void SetLogFilePath(std::string_view path) {
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    log.Close();
    log.path = path;
}

int LogWrite(std::string_view text) {
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    if (!log.on) return 0;
    if (!log.Open()) return -1;
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size() - 1) + 1;
        if (log.atLineStart)
            std::fprintf(log.file, "%8lld: %*s", static_cast<long long>(GetMillisecondTime()), log.indent * 4, "");
        std::fwrite(text.data(), 1, end, log.file);
        log.atLineStart = text[end - 1] == '\n';
        text.remove_prefix(end);
    }
    return std::fflush(log.file) == 0 ? 0 : -1;
}

int LogWriteError(int code, std::string_view text, std::string_view reason) {
    LogFormat("%s", text);
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    log.lastError = {code, std::string(text), std::string(reason)};
    return -1;
}

LibraryError GetLastLibraryError() {
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    return log.lastError;
}

void LogIndentIn() {
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    ++log.indent;
}

void LogIndentOut() {
    Log& log = TheLog();
    const std::lock_guard lock(log.mutex);
    log.indent = std::max(log.indent - 1, 0);
}

}  // namespace library
