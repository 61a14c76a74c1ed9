#include "platform/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <locale.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>
#include <wctype.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <mutex>
#include <random>
#include <system_error>

#include "platform/clock.h"
#include "platform/text_codec.h"
#include "platform/utf8.h"

namespace platform {
namespace {

// Composes a kana with a voiced (U+3099) or semi-voiced (U+309A) sound mark. Returns 0 if they don't combine.
char32_t ComposeKana(char32_t kana, char32_t mark) {
    const char32_t katakanaOffset = kana >= 0x30A0 ? 0x60 : 0, hiragana = kana - katakanaOffset;
    const bool isSemiVoiced = mark == 0x309A, isHRow = hiragana >= 0x306F && hiragana <= 0x307B && hiragana % 3 == 0;
    if (mark != 0x3099 && !isSemiVoiced) return 0;
    if (isHRow) return kana + (isSemiVoiced ? 2 : 1);
    if (isSemiVoiced) return 0;
    if ((hiragana >= 0x304B && hiragana <= 0x3061 && hiragana % 2 == 1) || hiragana == 0x3064 || hiragana == 0x3066 ||
        hiragana == 0x3068 || hiragana == 0x309D)
        return kana + 1;
    if (hiragana == 0x3046) return 0x3094 + katakanaOffset;
    if (kana >= 0x30EF && kana <= 0x30F2) return kana + 8;
    return 0;
}

// Owns the descriptor of a file or folder.
class FileDescriptor {
public:
    explicit FileDescriptor(int descriptor) : descriptor(descriptor) {}
    FileDescriptor(FileDescriptor&& other) noexcept : descriptor(std::exchange(other.descriptor, -1)) {}
    FileDescriptor& operator=(FileDescriptor&& other) noexcept {
        std::swap(descriptor, other.descriptor);
        return *this;
    }
    ~FileDescriptor() { Close(); }
    explicit operator bool() const { return descriptor >= 0; }
    int Get() const { return descriptor; }
    int Release() { return std::exchange(descriptor, -1); }
    bool Close() { return descriptor < 0 || close(Release()) == 0; }

private:
    int descriptor;
};

constexpr int ReadFlags = O_RDONLY | O_CLOEXEC | O_NONBLOCK;  // O_NONBLOCK: don't wait for a pipe's writer
constexpr int FolderFlags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

// Calls `visit` for each entry of a folder except "." and "..".
void ForEachEntry(int folder, auto visit) {
    const int reopened = openat(folder, ".", FolderFlags);  // for a separate read position
    DIR* directory = reopened < 0 ? nullptr : fdopendir(reopened);
    if (!directory) return;
    while (const dirent* entry = readdir(directory))
        if (const std::string_view name = entry->d_name; name != "." && name != "..") visit(*entry);
    closedir(directory);
}

// Caches the entry names of folders by their folded form. A listing is valid until the folder's timestamp changes.
class EntryNameCache {
public:
    std::string Find(int folder, std::string_view name) {
        const std::lock_guard lock(mutex);
        struct stat status;
        if (fstat(folder, &status) != 0) return {};
        auto& listing = listings[{status.st_dev, status.st_ino}];
        const int64_t timestamp = status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec;
        if (!listing.settled || listing.timestamp != timestamp) {
            timespec now;
            clock_gettime(CLOCK_REALTIME, &now);
            listing.timestamp = timestamp;
            // Timestamps are coarse, so a second change within the same tick would go unnoticed. Some file systems
            // store only whole or even seconds.
            const int64_t tick = status.st_mtim.tv_nsec ? 50'000'000 : 2'050'000'000;
            listing.settled = now.tv_sec * 1'000'000'000 + now.tv_nsec - timestamp > tick;
            listing.names.clear();
            ForEachEntry(folder,
                         [&](const dirent& entry) { listing.names.emplace(FoldName(entry.d_name), entry.d_name); });
        }
        const auto found = listing.names.find(FoldName(name));
        return found == listing.names.end() ? std::string() : found->second;
    }

private:
    struct Listing {
        int64_t timestamp = 0;
        bool settled = false;
        std::map<std::u32string, std::string> names;
    };
    std::mutex mutex;
    std::map<std::pair<dev_t, ino_t>, Listing> listings;
};

// Constructed before the program's globals and any thread that uses it, and therefore destroyed after them.
EntryNameCache entryNameCache [[gnu::init_priority(101)]];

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

// Reserves disk space up front. Some file systems accept writes when they are full and only report it on fsync.
bool ReserveSpace(int file, size_t size) {
    const int error = size ? posix_fallocate(file, 0, off_t(size)) : 0;
    errno = error;
    return error != ENOSPC && error != EDQUOT;  // other errors are inconclusive and left to the write
}

// Resolves symbolic links, so that a write replaces the target instead of the link.
std::string FollowLinks(const std::string& path) {
    char* real = realpath(path.c_str(), nullptr);
    const std::string result = real ? real : path;
    std::free(real);
    return result;
}

std::string ResolveForReading(std::string_view path) {
    const std::string_view trimmed = TrimPathEnd(path);
    const std::string found = ResolvePath(path);
    return trimmed.size() == path.size() || Exists(found) ? found : ResolvePath(trimmed);
}

// The rest of a temporary name is unpredictable, so an attacker can't plant a symbolic link in advance.
constexpr std::string_view TemporaryPrefix = ".unfinished-";

std::string MakeTemporaryName() {
    std::random_device random;
    char digits[17];
    std::snprintf(digits, sizeof digits, "%08x%08x", random(), random());
    return std::string(TemporaryPrefix) + digits;
}

bool IsFileOrFolder(const struct stat& status) { return S_ISREG(status.st_mode) || S_ISDIR(status.st_mode); }

std::vector<FolderEntry> ListEntries(int folder, int flags) {
    std::vector<std::pair<std::u32string, FolderEntry>> found;
    ForEachEntry(folder, [&](const dirent& entry) {
        const std::string name = entry.d_name;
        struct stat status;
        if (name.starts_with(TemporaryPrefix) || fstatat(folder, name.c_str(), &status, flags) != 0 ||
            !IsFileOrFolder(status))
            return;
        found.push_back({FoldName(name),
                         {Utf8ToCodes(name) ? name : CodePageToUtf8(932, name), S_ISDIR(status.st_mode), status.st_size,
                          status.st_mtim.tv_sec}});
    });
    std::ranges::sort(found, {}, [](const auto& entry) { return std::tie(entry.first, entry.second.name); });
    std::vector<FolderEntry> result;
    for (auto& entry : found) result.push_back(std::move(entry.second));
    return result;
}

Error SystemError(std::string_view path) { return {std::string(path) + ": " + std::system_category().message(errno)}; }

// A resolved path: the open parent folder and the last component as it is spelled on disk.
struct ResolvedPath {
    FileDescriptor folder;
    std::string name;
};

// Returns the name as it is spelled on disk, or `requested` if nothing matches.
std::string FindStoredName(int folder, const std::string& requested) {
    struct stat status;
    if (fstatat(folder, requested.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0) return requested;
    const std::string stored = entryNameCache.Find(folder, requested);
    return stored.empty() ? requested : stored;
}

Result<ResolvedPath> ResolveInside(int root, std::string_view path, bool makesFolders) {
    if (path.starts_with('/') || path.starts_with('\\') || path.find('\0') != path.npos)
        return Error{std::string(path) + " is not a valid path inside the folder"};
    if (root < 0) return Error{std::string(path) + ": Cannot open the folder"};
    ResolvedPath resolved{FileDescriptor(openat(root, ".", FolderFlags)), "."};
    if (!resolved.folder) return SystemError(path);
    while (!path.empty()) {
        const size_t end = std::min(path.find_first_of("/\\"), path.size());
        const std::string component(path.substr(0, end));
        path.remove_prefix(std::min(end + 1, path.size()));
        if (component.empty() || component == ".") continue;
        if (component == "..") return Error{"The path must not contain \"..\""};
        if (resolved.name != ".") {
            const char* name = resolved.name.c_str();
            if (makesFolders && mkdirat(resolved.folder.Get(), name, 0777) != 0 && errno != EEXIST)
                return SystemError(name);
            FileDescriptor next(openat(resolved.folder.Get(), name, FolderFlags | O_NOFOLLOW));
            if (!next) return SystemError(name);
            resolved.folder = std::move(next);
        }
        resolved.name = FindStoredName(resolved.folder.Get(), component);
    }
    return resolved;
}

// Looks up a path for reading. If it isn't found, retries without trailing spaces and dots.
template <class Found>
Found FindInside(int root, std::string_view path, Found (*find)(const ResolvedPath&)) {
    const auto resolved = ResolveInside(root, path, false);
    Found found = resolved ? find(*resolved) : Found();
    const std::string_view trimmed = TrimPathEnd(path);
    return found || trimmed.size() == path.size() ? found : FindInside(root, trimmed, find);
}

bool RenameInto(int fromFolder, const std::string& from, int toFolder, const std::string& to) {
    if (renameat2(fromFolder, from.c_str(), toFolder, to.c_str(), RENAME_NOREPLACE) == 0) return true;
    // Some file systems, such as network drives, can't check and rename atomically.
    struct stat status;
    return errno == EINVAL && fstatat(toFolder, to.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0 &&
           renameat(fromFolder, from.c_str(), toFolder, to.c_str()) == 0;
}

// Recursively deletes everything in a folder, or only the temporary files. Symbolic links are never followed.
void DeleteInside(int folder, bool everything) {
    ForEachEntry(folder, [&](const dirent& entry) {
        const char* name = entry.d_name;
        if (entry.d_type == DT_DIR || entry.d_type == DT_UNKNOWN)
            if (const FileDescriptor subfolder(openat(folder, name, FolderFlags | O_NOFOLLOW)); subfolder) {
                DeleteInside(subfolder.Get(), everything);
                if (everything) unlinkat(folder, name, AT_REMOVEDIR);
                return;
            }
        if (everything || std::string_view(name).starts_with(TemporaryPrefix)) unlinkat(folder, name, 0);
    });
}

}  // namespace

std::u32string FoldName(std::string_view name) {
    static const locale_t utf8Locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    auto text = Utf8ToCodes(name);
    if (!text) text = Utf8ToCodes(CodePageToUtf8(932, name));
    std::u32string result;
    if (!text) return result;
    for (const char32_t c : *text) {
        if (const char32_t composed = result.empty() ? 0 : ComposeKana(result.back(), c))
            result.back() = composed;
        else
            result += utf8Locale ? towupper_l(wint_t(c), utf8Locale) : towupper(wint_t(c));
    }
    return result;
}

std::string ResolvePath(std::string_view requested) {
    std::string path(requested);
    std::ranges::replace(path, '\\', '/');
    if (path.empty() || Exists(path)) return path;
    std::string found = path.starts_with('/') ? "/" : "";
    bool missing = false;
    for (size_t at = found.size(); at < path.size();) {
        const size_t end = std::min(path.find('/', at), path.size());
        const std::string name = path.substr(at, end - at);
        if (missing && (name.empty() || name == ".")) {
            at = end + 1;
            continue;
        }
        if (missing && name == "..") {  // step out of a missing folder, such as the data folder of a packed game
            found.resize(found.rfind('/', found.size() - 2) + 1);
            if (found.empty()) found = "./";
            missing = !Exists(found);
            at = end + 1;
            continue;
        }
        if (!missing && !name.empty() && !Exists(found + name)) {
            const FileDescriptor folder(open(found.empty() ? "." : found.c_str(), FolderFlags));
            const std::string real = entryNameCache.Find(folder.Get(), name);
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

bool EnterFolder(std::string_view path) { return chdir(ResolvePath(path).c_str()) == 0; }

std::string_view TrimPathEnd(std::string_view path) { return path.substr(0, path.find_last_not_of(" .") + 1); }

std::optional<FolderEntry> FindEntry(std::string_view path) {
    std::string real = ResolveForReading(path);
    while (real.size() > 1 && real.ends_with('/')) real.pop_back();
    struct stat status;
    if (stat(real.c_str(), &status) != 0 || !IsFileOrFolder(status)) return std::nullopt;
    return FolderEntry{real.substr(real.rfind('/') + 1), S_ISDIR(status.st_mode), status.st_size,
                       status.st_mtim.tv_sec};
}

std::vector<FolderEntry> ListFolder(std::string_view path) {
    const FileDescriptor folder(open(ResolvePath(path.empty() ? "." : path).c_str(), FolderFlags));
    return ListEntries(folder.Get(), 0);
}

std::vector<FolderEntry> ListFiles(std::string_view path, std::string_view ending) {
    std::vector<FolderEntry> files = ListFolder(path);
    std::erase_if(files, [end = FoldName(ending)](const FolderEntry& entry) {
        return entry.isFolder || !FoldName(entry.name).ends_with(end);
    });
    return files;
}

std::shared_ptr<File> File::Open(std::string_view path) {
    return FromDescriptor(open(ResolveForReading(path).c_str(), ReadFlags));
}

std::shared_ptr<File> File::FromDescriptor(int descriptor) {
    FileDescriptor file(descriptor);
    struct stat status;
    if (!file || fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) return nullptr;
    return std::shared_ptr<File>(new File(file.Release(), status.st_size));
}

File::~File() { close(descriptor); }

bool File::HasChanged() const {
    struct stat status;
    return fstat(descriptor, &status) != 0 || status.st_size != size;
}

bool File::IsSameAs(const File& other) const {
    struct stat a, b;
    return fstat(descriptor, &a) == 0 && fstat(other.descriptor, &b) == 0 && a.st_dev == b.st_dev &&
           a.st_ino == b.st_ino;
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

Result<std::vector<std::byte>> File::ReadWhole() const {
    if (size > MaxWholeSize) return Error{"The file is larger than 1 GiB"};
    std::vector<std::byte> bytes(static_cast<size_t>(size));
    if (ReadAt(0, bytes) < bytes.size()) return Error{"Cannot read the whole file"};
    return bytes;
}

Folder::Folder(std::string_view path) : path(path), descriptor(open(ResolvePath(path).c_str(), FolderFlags)) {
    if (!path.ends_with('/')) this->path += '/';
}

Folder& Folder::operator=(Folder&& other) noexcept {
    std::swap(path, other.path);
    std::swap(descriptor, other.descriptor);
    return *this;
}

Folder::~Folder() {
    if (descriptor >= 0) close(descriptor);
}

std::shared_ptr<File> Folder::OpenFile(std::string_view path) const {
    return FindInside<std::shared_ptr<File>>(descriptor, path, [](const ResolvedPath& resolved) {
        return File::FromDescriptor(openat(resolved.folder.Get(), resolved.name.c_str(), ReadFlags | O_NOFOLLOW));
    });
}

std::optional<FolderEntry> Folder::Find(std::string_view path) const {
    return FindInside<std::optional<FolderEntry>>(descriptor, path, [](const ResolvedPath& resolved) {
        struct stat status;
        const bool found = fstatat(resolved.folder.Get(), resolved.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
        return found && IsFileOrFolder(status) ? std::optional(FolderEntry{resolved.name, S_ISDIR(status.st_mode),
                                                                           status.st_size, status.st_mtim.tv_sec})
                                               : std::nullopt;
    });
}

std::vector<FolderEntry> Folder::List(std::string_view path) const {
    const auto resolved = ResolveInside(descriptor, path, false);
    if (!resolved) return {};
    const FileDescriptor folder(openat(resolved->folder.Get(), resolved->name.c_str(), FolderFlags | O_NOFOLLOW));
    return ListEntries(folder.Get(), AT_SYMLINK_NOFOLLOW);
}

struct UnfinishedFile::Impl {
    std::string path;  // as passed by the caller
    ResolvedPath resolved;
    std::string temporaryName;
    FileDescriptor file;
};

UnfinishedFile::UnfinishedFile(std::unique_ptr<Impl> impl) : impl(std::move(impl)) {}
UnfinishedFile::UnfinishedFile(UnfinishedFile&&) noexcept = default;
UnfinishedFile::~UnfinishedFile() {
    if (impl) unlinkat(impl->resolved.folder.Get(), impl->temporaryName.c_str(), 0);
}

Result<void> UnfinishedFile::Finish() {
    if (fsync(impl->file.Get()) != 0 || !impl->file.Close()) return SystemError(impl->path);
    const int folder = impl->resolved.folder.Get();
    const std::string name = FindStoredName(folder, impl->resolved.name);  // the file may have been created since
    if (renameat(folder, impl->temporaryName.c_str(), folder, name.c_str()) != 0) return SystemError(impl->path);
    fsync(folder);
    impl = nullptr;
    return {};
}

Result<UnfinishedFile> Folder::BeginWrite(std::string_view path, std::span<const std::byte> bytes) const {
    auto resolved = ResolveInside(descriptor, path, true);
    if (!resolved) return resolved.GetError();
    const int folder = resolved->folder.Get();
    struct stat old;
    if (fstatat(folder, resolved->name.c_str(), &old, AT_SYMLINK_NOFOLLOW) == 0 && !S_ISREG(old.st_mode))
        return Error{std::string(path) + " is not a regular file"};
    const std::string temporaryName = MakeTemporaryName();
    FileDescriptor file(openat(folder, temporaryName.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (!file) return SystemError(path);
    UnfinishedFile unfinishedFile(std::make_unique<UnfinishedFile::Impl>(std::string(path), *std::move(resolved),
                                                                         temporaryName, std::move(file)));
    const int output = unfinishedFile.impl->file.Get();
    if (!ReserveSpace(output, bytes.size()) || !WriteAll(output, bytes)) return SystemError(path);
    return unfinishedFile;
}

Result<void> Folder::Write(std::string_view path, std::span<const std::byte> bytes) const {
    auto unfinishedFile = BeginWrite(path, bytes);
    return unfinishedFile ? unfinishedFile->Finish() : unfinishedFile.GetError();
}

Result<void> Folder::Append(std::string_view path, std::span<const std::byte> bytes) const {
    const auto resolved = ResolveInside(descriptor, path, true);
    if (!resolved) return resolved.GetError();
    FileDescriptor file(openat(resolved->folder.Get(), resolved->name.c_str(),
                               O_RDWR | O_APPEND | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (!file && errno == ENOENT) return Write(path, bytes);
    struct stat status;
    if (!file || fstat(file.Get(), &status) != 0) return SystemError(path);
    if (!S_ISREG(status.st_mode)) return Error{std::string(path) + " is not a regular file"};
    if (status.st_nlink > 1) {  // don't modify the file's other hard links, which may be outside the folder
        auto contents = File::FromDescriptor(file.Release())->ReadWhole();
        if (!contents) return Error{std::string(path) + ": " + contents.GetError().text};
        contents->insert(contents->end(), bytes.begin(), bytes.end());
        return Write(path, *contents);
    }
    if (status.st_mode & 0111) fchmod(file.Get(), status.st_mode & 0666);  // not executable, as after Write
    if (WriteAll(file.Get(), bytes) && file.Close()) return {};
    const Error error = SystemError(path);
    // Undo the partial write, which would leave half a line and use up the last bytes of a full disk.
    [[maybe_unused]] const bool isUndone = file && ftruncate(file.Get(), status.st_size) == 0;
    return error;
}

Result<void> Folder::Rename(std::string_view from, std::string_view to) const {
    const auto source = ResolveInside(descriptor, from, false), target = ResolveInside(descriptor, to, true);
    if (!source) return source.GetError();
    if (!target) return target.GetError();
    if (!RenameInto(source->folder.Get(), source->name, target->folder.Get(), target->name)) return SystemError(to);
    return {};
}

Result<void> Folder::Delete(std::string_view path) const {
    const auto resolved = ResolveInside(descriptor, path, false);
    if (!resolved) return resolved.GetError();
    if (unlinkat(resolved->folder.Get(), resolved->name.c_str(), 0) != 0) return SystemError(path);
    return {};
}

// MakeFolder and Clear resolve the path of an imaginary entry, whose parent is the folder itself.
Result<void> Folder::MakeFolder(std::string_view path) const {
    const auto inside = ResolveInside(descriptor, std::string(path) + "/x", true);
    return inside ? Result<void>() : inside.GetError();
}

void Folder::Clear(std::string_view path) const {
    const auto inside = ResolveInside(descriptor, std::string(path) + "/x", false);
    if (inside) DeleteInside(inside->folder.Get(), true);
}

bool Folder::Lock() const { return flock(descriptor, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK; }

void Folder::DeleteTemporaryFiles() const { DeleteInside(descriptor, false); }

Result<void> WriteFile(std::string_view path, std::span<const std::byte> bytes) {
    const std::string target = FollowLinks(ResolvePath(path));
    const size_t name = target.rfind('/') + 1;  // 0 if there is no slash
    if (name && !MakeFolders(target.substr(0, name))) return SystemError(path);
    return Folder(name ? target.substr(0, name) : "./").Write(target.substr(name), bytes);
}

std::FILE* OpenToAppend(std::string_view path, bool truncate) {
    const std::string found = ResolvePath(path);
    if (struct stat old; lstat(found.c_str(), &old) == 0) {
        if (!S_ISREG(old.st_mode)) return nullptr;
        // Don't truncate the file's other hard links.
        if (truncate && old.st_nlink > 1 && unlink(found.c_str()) != 0) return nullptr;
    }
    FileDescriptor file(
        open(found.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_CLOEXEC | (truncate ? O_TRUNC : 0), 0666));
    std::FILE* const stream = file ? fdopen(file.Get(), "ab") : nullptr;
    if (stream) file.Release();
    return stream;
}

bool RenameNoReplace(std::string_view from, std::string_view to) {
    return RenameInto(AT_FDCWD, ResolvePath(from), AT_FDCWD, ResolvePath(to));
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
    if (statvfs(ResolvePath(folder.empty() ? "." : folder).c_str(), &status) != 0) return INT64_MAX;
    return int64_t(status.f_bavail) * int64_t(status.f_frsize);
}

}  // namespace platform
