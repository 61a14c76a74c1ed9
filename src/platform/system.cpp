#include "platform/system.h"

#include <malloc.h>
#include <sched.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/utsname.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <thread>

extern char** environ;

namespace platform {
namespace {

// Never destroyed, because the destructors of globals may still use it.
std::string& LaunchPath() {
    static std::string* const path = std::make_unique<std::string>(ExecutablePath()).release();
    return *path;
}

bool gpuAssumed = false;

// Reads the number of kilobytes that follows `key` in a file and returns it in bytes, or 0 if it is missing.
int64_t ReadKilobytes(const char* path, std::string_view key) {
    std::ifstream file(path);
    for (std::string word; file >> word;)
        if (int64_t kilobytes = 0; word == key && file >> kilobytes) return kilobytes * 1024;
    return 0;
}

}  // namespace

std::string_view EnvironmentValue(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

bool IsSystemJapanese() {
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (const std::string_view value = EnvironmentValue(name); !value.empty()) return value.starts_with("ja");
    return false;
}

void AssumeGpu(bool present) { gpuAssumed = present; }
bool IsGpuAssumed() { return gpuAssumed; }

bool HasGpu() {
    if (gpuAssumed) return true;
    std::error_code error;
    for (const auto& device : std::filesystem::directory_iterator("/dev/dri", error))
        if (device.path().filename().string().starts_with("renderD")) return true;
    return std::filesystem::exists("/dev/nvidiactl", error) || std::filesystem::exists("/dev/dxg", error);
}

std::string SystemName() {
    utsname kernel;
    std::string name = uname(&kernel) == 0 ? std::string(kernel.sysname) + " " + kernel.release : "";
    std::ifstream file("/etc/os-release");
    constexpr std::string_view key = "PRETTY_NAME=\"";
    for (std::string line; std::getline(file, line);)
        if (line.starts_with(key) && line.ends_with('"'))
            name = line.substr(key.size(), line.size() - key.size() - 1) + ", " + name;
    return name;
}

std::string CpuName() {
    std::string name = "unknown";
    std::ifstream file("/proc/cpuinfo");
    for (std::string line; std::getline(file, line);)
        if (const size_t colon = line.find(": "); line.starts_with("model name") && colon != line.npos) {
            name = line.substr(colon + 2);
            break;
        }
    return name + " x " + std::to_string(std::thread::hardware_concurrency());
}

int CountCpus() {
    cpu_set_t available;
    return sched_getaffinity(0, sizeof available, &available) == 0 ? CPU_COUNT(&available) : 1;
}

int64_t TotalMemory() { return ReadKilobytes("/proc/meminfo", "MemTotal:"); }
int64_t FreeMemory() { return ReadKilobytes("/proc/meminfo", "MemAvailable:"); }
int64_t UsedMemory() { return ReadKilobytes("/proc/self/status", "VmRSS:"); }

std::string ProgramPath() { return LaunchPath(); }
std::string ProgramFolder() { return LaunchPath().substr(0, LaunchPath().rfind('/') + 1); }

void SetProgramPath(std::string_view argument0) {
    if (argument0.find('/') == argument0.npos) return;
    std::error_code error;
    const auto path = std::filesystem::absolute(argument0, error).lexically_normal();
    if (!error) LaunchPath() = path;
}

std::string ExecutablePath() { return std::filesystem::read_symlink("/proc/self/exe"); }

void UseHugePages() {
    constexpr size_t heapGrowth = 256 << 20, page = 2 << 20;
    mallopt(M_MMAP_THRESHOLD, 32 << 20);  // allocate images and files from the heap too
    mallopt(M_ARENA_MAX, 1);              // make all threads share that heap
    mallopt(M_TOP_PAD, heapGrowth);       // grow it in large steps, which cost nothing until touched
    void* volatile first = std::malloc(page);
    std::free(first);
    const uintptr_t end = reinterpret_cast<uintptr_t>(sbrk(0)), start = (end - heapGrowth + page - 1) / page * page;
    madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
}

void LowerThreadPriority() {
    constexpr int niceness = 10;  // about a tenth of the CPU time that a normal thread gets
    setpriority(PRIO_PROCESS, id_t(syscall(SYS_gettid)), niceness);
}

bool OpenWithDesktop(std::string_view target) {
    std::string program = "xdg-open", argument(target);
    if (argument.starts_with('-')) argument.insert(0, "./");
    char* const command[] = {program.data(), argument.data(), nullptr};
    pid_t child = 0;
    if (posix_spawnp(&child, command[0], nullptr, nullptr, command, environ) != 0) return false;
    std::thread([child] { waitpid(child, nullptr, 0); }).detach();
    return true;
}

}  // namespace platform
