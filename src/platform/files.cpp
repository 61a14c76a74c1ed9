#include "platform/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <locale.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <wctype.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <map>
#include <mutex>

#include "platform/clock.h"
#include "platform/text_codec.h"

namespace platform {
namespace {

// Characters of UTF-8 text; empty when the bytes are not UTF-8.
std::optional<std::u32string> Decode(std::string_view text) {
    std::u32string result;
    for (size_t at = 0; at < text.size();) {
        const auto first = uint8_t(text[at++]);
        const int more = first < 0x80 ? 0 : first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
        if ((first >= 0x80 && first < 0xC2) || first > 0xF4 || at + more > text.size()) return std::nullopt;
        char32_t code = more ? first & (0x3F >> more) : first;
        for (int i = 0; i < more; ++i) {
            const auto next = uint8_t(text[at++]);
            if ((next & 0xC0) != 0x80) return std::nullopt;
            code = code << 6 | (next & 0x3F);
        }
        result += code;
    }
    return result;
}

// Kana with its voice mark (U+3099) or half voice mark (U+309A) as one character, 0 when they don't join.
char32_t JoinKana(char32_t kana, char32_t mark) {
    const char32_t katakana = kana >= 0x30A0 ? 0x60 : 0, k = kana - katakana;
    const bool half = mark == 0x309A, h = k >= 0x306F && k <= 0x307B && k % 3 == 0;
    if (mark != 0x3099 && !half) return 0;
    if (h) return kana + (half ? 2 : 1);
    if (half) return 0;
    if ((k >= 0x304B && k <= 0x3061 && k % 2 == 1) || k == 0x3064 || k == 0x3066 || k == 0x3068 || k == 0x309D)
        return kana + 1;
    if (k == 0x3046) return 0x3094 + katakana;
    if (kana >= 0x30EF && kana <= 0x30F2) return kana + 8;
    return 0;
}

// The names of one folder by their folded form. A listing is kept until the folder's date changes.
class FolderNames {
public:
    std::string Find(const std::string& folder, std::string_view name) {
        const std::lock_guard lock(mutex);
        struct stat status;
        if (stat(folder.c_str(), &status) != 0) return {};
        auto& listing = listings[folder];
        const int64_t date = status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec;
        if (!listing.settled || listing.date != date) {
            timespec now;
            clock_gettime(CLOCK_REALTIME, &now);
            listing.date = date;
            // The system's dates are coarse: what comes within the same tick would go unseen.
            listing.settled = now.tv_sec * 1'000'000'000 + now.tv_nsec - date > 50'000'000;
            listing.names.clear();
            if (DIR* files = opendir(folder.c_str())) {
                while (const dirent* entry = readdir(files))
                    listing.names.emplace(FoldName(entry->d_name), entry->d_name);
                closedir(files);
            }
        }
        const auto found = listing.names.find(FoldName(name));
        return found == listing.names.end() ? std::string() : found->second;
    }

private:
    struct Listing {
        int64_t date = 0;
        bool settled = false;
        std::map<std::u32string, std::string> names;
    };
    std::mutex mutex;
    std::map<std::string, Listing> listings;
};

bool Exists(const std::string& path) { return access(path.c_str(), F_OK) == 0; }

bool WriteAll(int file, std::span<const std::byte> bytes) {
    while (!bytes.empty()) {
        const ssize_t written = write(file, bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return false;
        bytes = bytes.subspan(size_t(written));
    }
    return true;
}

// A link keeps pointing to the file that it names.
std::string FollowLinks(const std::string& path) {
    char* real = realpath(path.c_str(), nullptr);
    const std::string result = real ? real : path;
    std::free(real);
    return result;
}

std::string ResolveToRead(std::string_view path) {
    const std::string_view cut = CutPathEnd(path);
    const std::string found = ResolvePath(path);
    return cut.size() == path.size() || Exists(found) ? found : ResolvePath(cut);
}

void FlushFolderOf(const std::string& path) {
    const size_t slash = path.rfind('/');
    const int folder = open(slash == path.npos ? "." : path.substr(0, slash + 1).c_str(), O_RDONLY | O_DIRECTORY);
    if (folder < 0) return;
    fsync(folder);
    close(folder);
}

}  // namespace

std::u32string FoldName(std::string_view name) {
    static const locale_t anyLanguage = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    auto text = Decode(name);
    if (!text) text = Decode(CodePageToUtf8(932, name));
    std::u32string result;
    if (!text) return result;
    for (const char32_t c : *text) {
        if (const char32_t joined = result.empty() ? 0 : JoinKana(result.back(), c))
            result.back() = joined;
        else
            result += anyLanguage ? towupper_l(wint_t(c), anyLanguage) : towupper(wint_t(c));
    }
    return result;
}

std::string ResolvePath(std::string_view asked) {
    std::string path(asked);
    std::ranges::replace(path, '\\', '/');
    if (path.empty() || Exists(path)) return path;
    static FolderNames folders;
    std::string found = path.starts_with('/') ? "/" : "";
    bool missing = false;
    for (size_t at = found.size(); at < path.size();) {
        const size_t end = std::min(path.find('/', at), path.size());
        const std::string name = path.substr(at, end - at);
        if (missing && name == "..") {  // leaves a folder that isn't there, such as the data folder of a packed game
            found.resize(found.rfind('/', found.size() - 2) + 1);
            if (found.empty()) found = "./";
            missing = !Exists(found);
            at = end + 1;
            continue;
        }
        if (!missing && !name.empty() && !Exists(found + name)) {
            const std::string real = folders.Find(found.empty() ? "." : found, name);
            missing = real.empty();
            found += missing ? name : real;
        } else {
            found += name;
        }
        if (end < path.size()) found += '/';
        at = end + 1;
    }
    return found;
}

std::string_view CutPathEnd(std::string_view path) { return path.substr(0, path.find_last_not_of(" .") + 1); }

std::optional<FolderEntry> FindEntry(std::string_view path) {
    const std::string real = ResolveToRead(path);
    struct stat status;
    if (stat(real.c_str(), &status) != 0) return std::nullopt;
    return FolderEntry{real.substr(real.rfind('/') + 1), S_ISDIR(status.st_mode), status.st_size,
                       status.st_mtim.tv_sec};
}

std::vector<FolderEntry> ListFolder(std::string_view path) {
    const std::string folder = ResolvePath(path.empty() ? "." : path);
    std::vector<std::pair<std::u32string, FolderEntry>> found;
    if (DIR* files = opendir(folder.c_str())) {
        while (const dirent* entry = readdir(files)) {
            const std::string name = entry->d_name;
            struct stat status;
            if (name == "." || name == ".." || fstatat(dirfd(files), name.c_str(), &status, 0) != 0) continue;
            found.push_back({FoldName(name),
                             {Decode(name) ? name : CodePageToUtf8(932, name), S_ISDIR(status.st_mode), status.st_size,
                              status.st_mtim.tv_sec}});
        }
        closedir(files);
    }
    std::ranges::sort(found, {}, [](const auto& entry) { return std::tie(entry.first, entry.second.name); });
    std::vector<FolderEntry> result;
    for (auto& entry : found) result.push_back(std::move(entry.second));
    return result;
}

std::vector<FolderEntry> ListFiles(std::string_view path, std::string_view ending) {
    std::vector<FolderEntry> files = ListFolder(path);
    std::erase_if(files, [end = FoldName(ending)](const FolderEntry& entry) {
        return entry.isFolder || !FoldName(entry.name).ends_with(end);
    });
    return files;
}

std::shared_ptr<File> File::Open(std::string_view path) {
    const int descriptor = open(ResolveToRead(path).c_str(), O_RDONLY | O_CLOEXEC);
    struct stat status;
    if (descriptor < 0) return nullptr;
    if (fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) {
        close(descriptor);
        return nullptr;
    }
    return std::shared_ptr<File>(new File(descriptor, status.st_size));
}

File::~File() {
    if (!mapped.empty()) munmap(const_cast<std::byte*>(mapped.data()), mapped.size());
    close(descriptor);
}

size_t File::ReadAt(int64_t position, std::span<std::byte> bytes) const {
    size_t done = 0;
    while (done < bytes.size()) {
        const ssize_t count = pread(descriptor, &bytes[done], bytes.size() - done, position + int64_t(done));
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        done += size_t(count);
    }
    return done;
}

std::span<const std::byte> File::Map() const {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    if (mapped.empty() && size > 0) {
        void* memory = mmap(nullptr, size_t(size), PROT_READ, MAP_PRIVATE, descriptor, 0);
        if (memory != MAP_FAILED) mapped = {static_cast<const std::byte*>(memory), size_t(size)};
    }
    return mapped;
}

bool WriteFile(std::string_view path, std::span<const std::byte> bytes) {
    const std::string target = FollowLinks(ResolvePath(path)), temporary = target + ".new";
    const int file = open(temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (file < 0) return false;
    const bool written = WriteAll(file, bytes) && fsync(file) == 0;
    if (close(file) != 0 || !written || rename(temporary.c_str(), target.c_str()) != 0) {
        unlink(temporary.c_str());
        return false;
    }
    FlushFolderOf(target);
    return true;
}

bool AppendToFile(std::string_view path, std::span<const std::byte> bytes) {
    const int file = open(ResolvePath(path).c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666);
    if (file < 0) return false;
    const bool written = WriteAll(file, bytes);
    return close(file) == 0 && written;
}

bool DeleteFile(std::string_view path) { return unlink(ResolvePath(path).c_str()) == 0; }

bool RenameNoReplace(std::string_view from, std::string_view to) {
    const std::string source = ResolvePath(from), target = ResolvePath(to);
    if (renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE) == 0) return true;
    // Network drives and some others can't look and rename in one step.
    return errno == EINVAL && !Exists(target) && rename(source.c_str(), target.c_str()) == 0;
}

bool MakeFolders(std::string_view path) {
    const std::string folder = ResolvePath(path);
    for (size_t end = folder.find('/', 1);; end = folder.find('/', end + 1)) {
        const std::string part = folder.substr(0, end);
        if (!part.empty() && mkdir(part.c_str(), 0777) != 0 && errno != EEXIST) return false;
        if (end == folder.npos) break;
    }
    return FolderExists(folder);
}

int64_t FreeSpace(std::string_view folder) {
    struct statvfs status;
    if (statvfs(ResolvePath(folder.empty() ? "." : folder).c_str(), &status) != 0) return 0;
    return int64_t(status.f_bavail) * int64_t(status.f_frsize);
}

}  // namespace platform
