// Makes file positions 64 bits long on 32-bit systems, too, because packs can be longer than 2 GB.
#ifndef __LP64__
#define _FILE_OFFSET_BITS 64
#endif

#include "base/Files.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <optional>
#include <thread>
#include <utility>

#ifdef __APPLE__
#include <CoreFoundation/CoreFoundation.h>
#endif

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/WorkerPool.h"

namespace Velmora {

namespace fs = std::filesystem;

static_assert(sizeof(off_t) == sizeof(std::int64_t), "positions in long files would be cut off");

namespace {

[[noreturn]] void Fail(std::string_view action, const std::string& path, const std::string& reason) {
    throw IoException(fmt::format("cannot {} {}: {}", action, path, reason));
}

// Takes the reason from errno.
[[noreturn]] void Fail(std::string_view action, const std::string& path) {
    Fail(action, path, std::strerror(errno));
}

void Check(const std::error_code& error, std::string_view action, const std::string& path) {
    if (error) Fail(action, path, error.message());
}

// Whether this value of errno means that there is nothing with the path, or only a link that leads to itself
// (ELOOP). After any other error, the disk cannot tell.
bool MeansMissing(int error) {
    return error == ENOENT || error == ENOTDIR || error == ENAMETOOLONG || error == ELOOP;
}

// Whether a later attempt may succeed after this value of errno.
bool IsTemporary(int error) {
    return !MeansMissing(error) && error != EISDIR && error != ENOSPC && error != EDQUOT && error != EROFS;
}

thread_local std::int64_t nextWaitTime = 0;  // in Clock::Milliseconds()
thread_local int impatiences = 0;            // number of objects of Files::Impatience that this thread has
// The arguments of the thread's Files::Patience, if it has one.
struct PatienceOfThread {
    std::string Folder;
    std::stop_token Stop;
};
thread_local std::optional<PatienceOfThread> patience;

// Calls a function of the operating system, and repeats the call if it fails for a temporary reason: on
// phones, a read sometimes fails, but succeeds a moment later. call() must return a negative number and set
// errno if it fails. Background threads wait between the attempts. The main thread does so, too, but not
// within a second after the last attempt has failed, because a disk with a lasting fault would delay every
// frame. Files::Patience and Files::Impatience change how long a thread waits.
template <class F> auto Retry(F call) {
    constexpr std::int64_t timeWithoutWaits = 1000;
    const auto isUnanswered = [](auto result) { return result < 0 && IsTemporary(errno); };
    const auto isStopped = [] { return patience && patience->Stop.stop_requested(); };
    const bool neverWaits = Files::Impatience::IsOnThisThread();
    if (isStopped()) {
        errno = ECANCELED;
        return decltype(call()){-1};
    }
    for (const int milliseconds : {1, 10, 50}) {
        const auto result = call();
        if (!isUnanswered(result) || neverWaits || isStopped()) return result;
        if (IsBackgroundThread() || Clock::Milliseconds() >= nextWaitTime)
            std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    }
    nextWaitTime = Clock::Milliseconds() + timeWithoutWaits;
    auto result = call();
    // Unless it is stopped, a patient thread only gives up if the file is damaged: if the call fails twice
    // just after the disk has read another file. Looks at more and more other files, because some may be
    // damaged, too.
    constexpr int mostRefusals = 2, mostOtherFiles = 200;
    int refusals = 0, otherFiles = 5;
    while (isUnanswered(result) && patience && !isStopped() && refusals < mostRefusals) {
        if (Files::DiskAnswers(patience->Folder, otherFiles, patience->Stop))
            ++refusals;
        else
            SleepUnlessStopped(patience->Stop, std::chrono::milliseconds(50));
        otherFiles = std::min(otherFiles + 1, mostOtherFiles);
        result = call();
    }
    return result;
}

// Returns the status of a file or folder. Its mode is 0 if there is nothing with this path. Returns nullopt
// if the disk cannot tell right now, even after some retries.
std::optional<struct stat> StatusOf(const std::string& path) {
    struct stat status {};
    const bool isFound = Retry([&] { return stat(path.c_str(), &status); }) == 0;
    if (!isFound && !MeansMissing(errno)) return std::nullopt;
    if (!isFound) status.st_mode = 0;
    return status;
}

struct stat StatusOrThrow(const std::string& path) {
    const auto status = StatusOf(path);
    if (!status) Fail("look up", path);
    return *status;
}

// An empty name stands for the current folder.
std::string Folder(const std::string& name) { return name.empty() ? "." : name; }

// Returns the entries of a folder, sorted by name. Empty if the folder does not exist.
std::vector<fs::directory_entry> EntriesIn(const std::string& name) {
    const std::string folder = Folder(name);
    std::vector<fs::directory_entry> entries;
    const auto result = Retry([&] {
        std::error_code error;
        entries.clear();
        fs::directory_iterator entry(folder, error);
        for (const fs::directory_iterator end; !error && entry != end; entry.increment(error))
            entries.push_back(*entry);
        errno = error.value();
        return error ? -1 : 0;
    });
    if (result != 0 && MeansMissing(errno)) return {};
    if (result != 0) Fail("list", folder);
    std::ranges::sort(entries);
    return entries;
}

// Whether the entry has this type. Some disks do not list the types, so each entry must be looked up. Also
// true if that fails, so that a file does not count as missing.
bool Has(bool (fs::directory_entry::*type)(std::error_code&) const, const fs::directory_entry& entry) {
    std::error_code error;
    return (entry.*type)(error) || (error && !MeansMissing(error.value()));
}

// Adds the paths of all files in the folder and below it, each with the prefix.
void AddFilesBelow(const std::string& folder, const std::string& prefix, std::vector<std::string>& paths) {
    for (const fs::directory_entry& entry : EntriesIn(folder)) {
        const std::string path = prefix + entry.path().filename().string();
        std::error_code unknown;
        if (entry.is_directory(unknown) && !entry.is_symlink(unknown))
            AddFilesBelow(entry.path().string(), path + '/', paths);
        else if (Has(&fs::directory_entry::is_regular_file, entry))
            paths.push_back(path);
    }
}

// Waits until everything that was written to a file or folder is on the disk. Returns 0 if it succeeds.
int Sync(int descriptor) {
#ifdef F_FULLFSYNC  // on iPhones, fsync leaves the bytes in the disk's own cache
    if (fcntl(descriptor, F_FULLFSYNC) == 0) return 0;
#endif
    return fsync(descriptor);
}

}  // namespace

Files::Patience::Patience(const std::string& folder, const std::stop_token& stop) {
    patience = {folder, stop};
}
Files::Patience::~Patience() { patience.reset(); }

Files::Impatience::Impatience() { ++impatiences; }
Files::Impatience::~Impatience() { --impatiences; }
bool Files::Impatience::IsOnThisThread() { return impatiences > 0 && !patience; }

bool Files::Exists(const std::string& path) {
    const auto status = StatusOf(path);
    return !status || S_ISREG(status->st_mode);
}

bool Files::FolderExists(const std::string& path) {
    const auto status = StatusOf(Folder(path));
    return !status || S_ISDIR(status->st_mode);
}

std::int64_t Files::Size(const std::string& path) {
    const struct stat status = StatusOrThrow(path);
    return S_ISREG(status.st_mode) ? status.st_size : -1;
}

std::int64_t Files::SpaceOf(const std::string& path) {
    constexpr std::int64_t blockUnit = 512;  // of st_blocks, whatever the size of the disk's own blocks is
    const struct stat status = StatusOrThrow(path);
    return S_ISREG(status.st_mode) ? std::min<std::int64_t>(status.st_size, status.st_blocks * blockUnit)
                                   : -1;
}

ByteBuffer Files::ReadAll(const std::string& path) {
    const FileHandle file(path, FileHandle::Mode::Read);
    ByteBuffer bytes(static_cast<std::size_t>(file.Size()));
    bytes.resize(file.ReadAt(0, bytes));
    return bytes;
}

std::string Files::ReadText(const std::string& path) {
    const ByteBuffer bytes = ReadAll(path);
    return {bytes.begin(), bytes.end()};
}

void Files::Replace(const std::string& path, std::span<const std::uint8_t> bytes) {
    const std::string temporary = path + ".tmp";
    try {
        FileHandle file(temporary, FileHandle::Mode::Write);
        file.Write(bytes);
        file.Sync();
        Rename(temporary, path);
    } catch (...) {
        unlink(temporary.c_str());  // it would occupy space, and the disk may be full
        throw;
    }
    SyncFolder(Parent(path));
}

void Files::Replace(const std::string& path, std::string_view text) {
    Replace(path, std::span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size()));
}

void Files::Rename(const std::string& from, const std::string& to) {
    if (std::rename(from.c_str(), to.c_str()) != 0) Fail("rename to", to);
}

void Files::Delete(const std::string& path) {
    if (unlink(path.c_str()) != 0 && errno != ENOENT) Fail("delete", path);
}

void Files::DeleteTree(const std::string& path) {
    std::error_code error;
    fs::remove_all(path, error);
    Check(error, "delete", path);
}

// Does not look up the folder first. If the disk cannot answer that right now, it may still accept changes.
void Files::CreateFolders(const std::string& path) {
    const std::string folder = Folder(path);
    const auto exists = [&folder] { return mkdir(folder.c_str(), 0777) == 0 || errno == EEXIST; };
    if (exists()) return;
    if (errno == ENOENT && !path.empty()) {
        CreateFolders(Parent(path));
        if (exists()) return;
    }
    Fail("create", path);
}

void Files::SyncFolder(const std::string& path) {
    const int descriptor =
        Retry([&] { return open(Folder(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC); });
    if (descriptor < 0) Fail("open", path);
    const int result = Sync(descriptor);
    close(descriptor);
    // EINVAL: this file system cannot sync folders. Nothing else can be done there, so it is not an error.
    if (result != 0 && errno != EINVAL) Fail("sync", path);
}

std::vector<std::string> Files::NamesIn(const std::string& folder) {
    std::vector<std::string> names;
    for (const fs::directory_entry& entry : EntriesIn(folder))
        names.push_back(entry.path().filename().string());
    return names;
}

std::vector<std::string> Files::FoldersIn(const std::string& folder) {
    std::vector<std::string> names;
    for (const fs::directory_entry& entry : EntriesIn(folder))
        if (Has(&fs::directory_entry::is_directory, entry)) names.push_back(entry.path().filename().string());
    return names;
}

std::vector<std::string> Files::FilesBelow(const std::string& folder) {
    std::vector<std::string> paths;
    AddFilesBelow(folder, "", paths);
    std::ranges::sort(paths);
    return paths;
}

#ifdef __APPLE__
// The free space of the folder's disk, including the space of files that the system deletes when an app needs
// it, such as copies of files in the cloud. iPhones fill their disk with these. Returns 0 if it is unknown.
static std::int64_t SpaceWithDeletableFiles(const std::string& folder) {
    const CFURLRef url = CFURLCreateFromFileSystemRepresentation(
        nullptr, reinterpret_cast<const UInt8*>(folder.data()), static_cast<CFIndex>(folder.size()), true);
    if (!url) return 0;
    CFNumberRef space = nullptr;
    std::int64_t bytes = 0;
    if (CFURLCopyResourcePropertyForKey(url, kCFURLVolumeAvailableCapacityForImportantUsageKey, &space,
                                        nullptr) &&
        space) {
        CFNumberGetValue(space, kCFNumberSInt64Type, &bytes);
        CFRelease(space);
    }
    CFRelease(url);
    return bytes;
}
#endif

std::int64_t Files::FreeSpace(const std::string& folder) {
    struct statvfs disk {};
    if (statvfs(Folder(folder).c_str(), &disk) != 0 || disk.f_blocks == 0) return INT64_MAX;
    const auto free = static_cast<std::int64_t>(
        std::min<std::uint64_t>(std::uint64_t{disk.f_bavail} * disk.f_frsize, INT64_MAX));
#ifdef __APPLE__
    return std::max(free, SpaceWithDeletableFiles(Folder(folder)));
#else
    return free;
#endif
}

std::uint64_t Files::DiskId(const std::string& folder) { return StatusOrThrow(Folder(folder)).st_dev; }

std::string Files::Join(std::string_view folder, std::string_view name) {
    std::string path(folder);
    if (!path.empty() && path.back() != '/') path += '/';
    return path += name;
}

std::string Files::Parent(const std::string& path) { return fs::path(path).parent_path().string(); }

FileHandle::FileHandle(const std::string& path, Mode mode) : _path(path) {
    const int flags = mode == Mode::Read    ? O_RDONLY
                      : mode == Mode::Write ? O_RDWR | O_CREAT | O_TRUNC
                                            : O_RDWR | O_CREAT;
    _descriptor = Retry([&] { return open(path.c_str(), flags | O_CLOEXEC, 0644); });
    if (_descriptor < 0) Fail("open");
    struct stat status;
    if (fstat(_descriptor, &status) == 0 && S_ISDIR(status.st_mode)) {
        Close();
        errno = EISDIR;
        Fail("open");
    }
    if (mode == Mode::Append && lseek(_descriptor, 0, SEEK_END) < 0) Fail("open");
}

FileHandle::~FileHandle() { Close(); }

FileHandle::FileHandle(FileHandle&& other) noexcept
    : _descriptor(std::exchange(other._descriptor, -1)), _path(std::move(other._path)) {}

FileHandle& FileHandle::operator=(FileHandle&& other) noexcept {
    std::swap(_descriptor, other._descriptor);
    std::swap(_path, other._path);
    return *this;
}

void FileHandle::Fail(const char* action) const { Velmora::Fail(action, _path); }

std::int64_t FileHandle::Size() const {
    struct stat status;
    if (fstat(_descriptor, &status) != 0) Fail("ask for the size of");
    return status.st_size;
}

std::size_t FileHandle::ReadAt(std::int64_t position, std::span<std::uint8_t> into) const {
    std::size_t done = 0;
    while (done < into.size()) {
        const ssize_t count = Retry([&] {
            return pread(_descriptor, into.data() + done, into.size() - done,
                         position + static_cast<std::int64_t>(done));
        });
        if (count == 0) break;
        if (count > 0)
            done += static_cast<std::size_t>(count);
        else if (errno != EINTR)
            Fail("read");
    }
    return done;
}

void FileHandle::Write(std::span<const std::uint8_t> bytes) {
    while (!bytes.empty()) {
        const ssize_t count = write(_descriptor, bytes.data(), bytes.size());
        if (count >= 0)
            bytes = bytes.subspan(static_cast<std::size_t>(count));
        else if (errno != EINTR)
            Fail("write");
    }
}

void FileHandle::WriteAt(std::int64_t position, std::span<const std::uint8_t> bytes) {
    while (!bytes.empty()) {
        const ssize_t count = pwrite(_descriptor, bytes.data(), bytes.size(), position);
        if (count >= 0) {
            bytes = bytes.subspan(static_cast<std::size_t>(count));
            position += count;
        } else if (errno != EINTR) {
            Fail("write");
        }
    }
}

void FileHandle::Truncate(std::int64_t size) {
    if (ftruncate(_descriptor, size) != 0) Fail("shorten");
    // If the position for Write is now past the end of the file, move it to the end.
    if (lseek(_descriptor, 0, SEEK_CUR) > size && lseek(_descriptor, size, SEEK_SET) < 0) Fail("shorten");
}

bool FileHandle::MakeHole([[maybe_unused]] std::int64_t from, [[maybe_unused]] std::int64_t to) {
#ifdef __linux__  // also on Android; iPhones do not have this function
    struct stat status;
    if (fstat(_descriptor, &status) != 0) Fail("make a hole in");
    const auto block = std::max<std::int64_t>(4096, status.st_blksize);
    from = (from + block - 1) / block * block;
    to = to / block * block;
    constexpr int mode = FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE;
    while (from < to && fallocate(_descriptor, mode, from, to - from) != 0) {
        if (errno == EOPNOTSUPP || errno == ENOSYS) return false;
        if (errno != EINTR) Fail("make a hole in");
    }
    return true;
#else
    return false;
#endif
}

void FileHandle::Sync() {
    if (Velmora::Sync(_descriptor) != 0) Fail("sync");
}

void FileHandle::Close() {
    if (_descriptor >= 0) close(std::exchange(_descriptor, -1));
}

FolderLock::FolderLock(const std::string& path) {
    const std::string folder = Folder(path);
    std::error_code error;
    fs::create_directories(folder, error);
    // If the folder could not be created, or the file system has no locks, the app runs without a lock.
    _descriptor = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (_descriptor < 0 || flock(_descriptor, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return;
    close(_descriptor);
    throw InvalidOperationException("another client is already running with the data in " + folder);
}

FolderLock::~FolderLock() {
    if (_descriptor >= 0) close(_descriptor);
}

}  // namespace Velmora
