#include "tests/game/play/failing_files.h"

#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <stdarg.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <atomic>

static std::atomic<int> operationsLeft = 0;
static std::atomic<bool> failed = false;
static std::atomic<bool> isFull = false;
static std::atomic<bool> isStalled = false;

bool FailFileOperation(int number) {
    operationsLeft = number;
    return failed.exchange(false);
}

void FillDisk(bool full) { isFull = full; }

void StallDisk(bool stalled) {
    isStalled = stalled;
    isStalled.notify_all();
}

static bool ShouldFail() {
    if (operationsLeft == 0 || --operationsLeft > 0) return false;
    errno = EIO;
    return failed = true;
}
static bool IsOnDisk(int file) {  // false for sockets and pipes
    struct stat status;
    return fstat(file, &status) == 0 && (S_ISREG(status.st_mode) || S_ISDIR(status.st_mode));
}
static bool ShouldFail(int file) { return operationsLeft && IsOnDisk(file) && ShouldFail(); }

template <class Function>
static Function* FindOriginal(Function*, const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

// These definitions intercept the program's calls to the C library.
extern "C" {

int open(const char* path, int flags, ...) {
    static const auto original = reinterpret_cast<int (*)(const char*, int, ...)>(dlsym(RTLD_NEXT, "open"));
    va_list more;
    va_start(more, flags);
    const int mode = flags & O_CREAT ? va_arg(more, int) : 0;
    va_end(more);
    return ShouldFail() ? -1 : original(path, flags, mode);
}
int openat(int folder, const char* path, int flags, ...) {
    static const auto original = reinterpret_cast<int (*)(int, const char*, int, ...)>(dlsym(RTLD_NEXT, "openat"));
    va_list more;
    va_start(more, flags);
    const int mode = flags & O_CREAT ? va_arg(more, int) : 0;
    va_end(more);
    return ShouldFail() ? -1 : original(folder, path, flags, mode);
}
ssize_t write(int file, const void* bytes, size_t size) {
    static const auto original = FindOriginal(write, "write");
    if (isFull && IsOnDisk(file)) {
        errno = ENOSPC;
        return -1;
    }
    return ShouldFail(file) ? -1 : original(file, bytes, size);
}
int statvfs(const char* path, struct statvfs* status) noexcept {
    static const auto original = reinterpret_cast<int (*)(const char*, struct statvfs*)>(dlsym(RTLD_NEXT, "statvfs"));
    const int result = original(path, status);
    if (isFull) status->f_bavail = 0;
    return result;
}
ssize_t pread(int file, void* bytes, size_t size, off_t position) noexcept(noexcept(::pread(0, nullptr, 0, 0))) {
    static const auto original = reinterpret_cast<ssize_t (*)(int, void*, size_t, off_t)>(dlsym(RTLD_NEXT, "pread"));
    return ShouldFail(file) ? -1 : original(file, bytes, size, position);
}
int fsync(int file) {
    static const auto original = FindOriginal(fsync, "fsync");
    isStalled.wait(true);
    return ShouldFail(file) ? -1 : original(file);
}
int close(int file) {
    static const auto original = FindOriginal(close, "close");
    const bool fails = ShouldFail(file);
    return original(file) || fails ? -1 : 0;
}
int renameat(int fromFolder, const char* from, int toFolder, const char* to) noexcept {
    static const auto original = FindOriginal(renameat, "renameat");
    return ShouldFail() ? -1 : original(fromFolder, from, toFolder, to);
}
}
