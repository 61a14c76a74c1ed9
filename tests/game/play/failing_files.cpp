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

static std::atomic<int> left = 0;
static std::atomic<bool> failed = false;
static std::atomic<bool> isFull = false;
static std::atomic<bool> isHeld = false;

bool FailFileStep(int number) {
    left = number;
    return failed.exchange(false);
}

void FillDisk(bool full) { isFull = full; }

void HoldDisk(bool held) {
    isHeld = held;
    isHeld.notify_all();
}

static bool Fails() {
    if (left == 0 || --left > 0) return false;
    errno = EIO;
    return failed = true;
}
static bool IsOnDisk(int file) {  // false for sockets and pipes
    struct stat about;
    return fstat(file, &about) == 0 && (S_ISREG(about.st_mode) || S_ISDIR(about.st_mode));
}
static bool Fails(int file) { return left && IsOnDisk(file) && Fails(); }

template <class Function>
static Function* Real(Function*, const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

// These definitions intercept the program's calls to the C library.
extern "C" {

int open(const char* path, int flags, ...) {
    static const auto real = reinterpret_cast<int (*)(const char*, int, ...)>(dlsym(RTLD_NEXT, "open"));
    va_list more;
    va_start(more, flags);
    const int mode = flags & O_CREAT ? va_arg(more, int) : 0;
    va_end(more);
    return Fails() ? -1 : real(path, flags, mode);
}
int openat(int folder, const char* path, int flags, ...) {
    static const auto real = reinterpret_cast<int (*)(int, const char*, int, ...)>(dlsym(RTLD_NEXT, "openat"));
    va_list more;
    va_start(more, flags);
    const int mode = flags & O_CREAT ? va_arg(more, int) : 0;
    va_end(more);
    return Fails() ? -1 : real(folder, path, flags, mode);
}
ssize_t write(int file, const void* bytes, size_t size) {
    static const auto real = Real(write, "write");
    if (isFull && IsOnDisk(file)) {
        errno = ENOSPC;
        return -1;
    }
    return Fails(file) ? -1 : real(file, bytes, size);
}
int statvfs(const char* path, struct statvfs* status) noexcept {
    static const auto real = reinterpret_cast<int (*)(const char*, struct statvfs*)>(dlsym(RTLD_NEXT, "statvfs"));
    const int result = real(path, status);
    if (isFull) status->f_bavail = 0;
    return result;
}
ssize_t pread(int file, void* bytes, size_t size, off_t position) noexcept(noexcept(::pread(0, nullptr, 0, 0))) {
    static const auto real = reinterpret_cast<ssize_t (*)(int, void*, size_t, off_t)>(dlsym(RTLD_NEXT, "pread"));
    return Fails(file) ? -1 : real(file, bytes, size, position);
}
int fsync(int file) {
    static const auto real = Real(fsync, "fsync");
    isHeld.wait(true);
    return Fails(file) ? -1 : real(file);
}
int close(int file) {
    static const auto real = Real(close, "close");
    const bool fails = Fails(file);
    return real(file) || fails ? -1 : 0;
}
int renameat(int fromFolder, const char* from, int toFolder, const char* to) noexcept {
    static const auto real = Real(renameat, "renameat");
    return Fails() ? -1 : real(fromFolder, from, toFolder, to);
}
}
