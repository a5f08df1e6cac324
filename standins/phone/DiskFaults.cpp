#include "standins/phone/DiskFaults.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace {

std::atomic<std::int64_t> FreeSpace = -1;  // less than 0 means no limit
std::atomic<bool> IsFreeSpaceKnown = true;
std::atomic<bool> IsReadOnly = false;
std::atomic<bool> SupportsHoles = true;
std::string FalselyReported;  // renaming a file to this path reports an error, although it succeeds
std::atomic<int> PackSyncsToFail = 0;
std::atomic<int> ReadsToFail = 0;
std::atomic<bool> OpenFails = true;  // whether ReadsToFail applies to opening files, too
std::atomic<std::chrono::steady_clock::time_point> LookUpsFailUntil, SilentUntil, MountedAt;
std::mutex SilentFolderMutex;
std::string SilentFolder;          // only accepts changes before SilentUntil
std::atomic<int> SilentDelay = 0;  // milliseconds that each of its failing calls takes
std::string FolderToBeMounted;     // does not exist before MountedAt
thread_local std::vector<std::string>* RecordedReads = nullptr;

// Calls the operating system directly, past the functions that this file replaces.
template <class... A> long Call(long number, A... arguments) { return syscall(number, arguments...); }

// Returns -1 for a folder, a socket or anything else that is no regular file.
std::int64_t SizeOf(int descriptor) {
    struct stat status;
    return fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) ? status.st_size : -1;
}

// ---- Changes that are not safe on the disk yet, so a loss of power undoes them

struct Renaming {
    std::string From, To;
    int Replaced;  // the open file that had the new name before, or -1
};
struct UnsyncedBytes {
    int File = -1;  // a descriptor of its own, so that it stays valid if the file is closed or renamed
    std::vector<std::pair<off_t, off_t>> Ranges;
};
using FileId = std::pair<dev_t, ino_t>;

std::atomic<bool> WillBeKilled = false;
bool KillLosesPower = true;
std::mutex DiskMutex;  // guards the next three variables
long ChangesLeft = 0;
std::vector<Renaming> Renamings;
std::map<FileId, UnsyncedBytes> Writes;

// If the process will be killed, lets only one thread at a time change the disk. The last change keeps the
// lock, so that no other thread can change anything before the process ends.
std::unique_lock<std::mutex> LockDisk() {
    return WillBeKilled ? std::unique_lock(DiskMutex) : std::unique_lock<std::mutex>();
}

FileId IdOf(int descriptor) {
    struct stat status {};
    fstat(descriptor, &status);
    return {status.st_dev, status.st_ino};
}

void RememberWrite(int descriptor, off_t from, off_t to) {
    UnsyncedBytes& bytes = Writes[IdOf(descriptor)];
    if (bytes.File < 0) bytes.File = dup(descriptor);
    bytes.Ranges.emplace_back(from, to);
}

void ForgetWrites(int syncedFile) {
    const auto found = Writes.find(IdOf(syncedFile));
    if (found == Writes.end()) return;
    close(found->second.File);
    Writes.erase(found);
}

std::string PathOf(int descriptor) {
    char path[PATH_MAX];
    const auto link = "/proc/self/fd/" + std::to_string(descriptor);
    const ssize_t length = readlink(link.c_str(), path, sizeof path);
    return {path, static_cast<std::size_t>(std::max<ssize_t>(0, length))};
}

void ForgetRenamings(int syncedFolder) {
    const std::string path = PathOf(syncedFolder);
    std::erase_if(Renamings, [&path](const Renaming& renaming) {
        const std::string_view to = renaming.To;
        const bool isOnDisk = to.substr(0, to.rfind('/')) == path;
        if (isOnDisk && renaming.Replaced >= 0) close(renaming.Replaced);
        return isOnDisk;
    });
}

void OverwriteUnsyncedBytes() {
    for (const auto& [id, bytes] : Writes)
        for (const auto& [from, to] : bytes.Ranges) {
            const std::int64_t end = std::min<std::int64_t>(to, SizeOf(bytes.File));
            const std::string zeros(static_cast<std::size_t>(std::max<std::int64_t>(0, end - from)), '\0');
            Call(SYS_pwrite64, bytes.File, zeros.data(), zeros.size(), from);
        }
}

void UndoRenamings() {
    for (auto last = Renamings.rbegin(); last != Renamings.rend(); ++last) {
        const auto& [from, to, replaced] = *last;
        if (Call(SYS_renameat, AT_FDCWD, to.c_str(), AT_FDCWD, from.c_str()) != 0 || replaced < 0) continue;
        const auto old =
            static_cast<int>(Call(SYS_openat, AT_FDCWD, to.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644));
        while (sendfile(old, replaced, nullptr, 1 << 20) > 0) {
        }
    }
}

// ---- Changes to the disk

bool IsLastChange() { return WillBeKilled && --ChangesLeft == 0; }

[[noreturn]] void EndProcess() {
    if (KillLosesPower) {
        OverwriteUnsyncedBytes();
        UndoRenamings();
    }
    _exit(Velmora::Demo::DiskFaults::Killed);
}

// Whether the disk is read-only. Sets errno then.
bool RefusesChanges() {
    if (IsReadOnly) errno = EROFS;
    return IsReadOnly;
}

template <class... A> int Change(long number, A... arguments) {
    if (RefusesChanges()) return -1;
    const auto lock = LockDisk();
    if (IsLastChange()) EndProcess();
    return static_cast<int>(Call(number, arguments...));
}

int Rename(const char* from, const char* to) {
    if (RefusesChanges()) return -1;
    const auto lock = LockDisk();
    if (IsLastChange()) EndProcess();
    const auto replaced =
        WillBeKilled ? static_cast<int>(Call(SYS_openat, AT_FDCWD, to, O_RDONLY | O_CLOEXEC, 0)) : -1;
    const auto result = static_cast<int>(Call(SYS_renameat, AT_FDCWD, from, AT_FDCWD, to));
    if (result == 0 && WillBeKilled)
        Renamings.push_back({from, to, replaced});
    else if (replaced >= 0)
        close(replaced);
    return result;
}

// The number of bytes outside of holes.
std::int64_t SpaceOf(const struct stat& file) {
    return std::min<std::int64_t>(file.st_size, file.st_blocks * 512);
}
// Returns 0 if there is no such file.
std::int64_t SpaceOf(int folder, const char* path) {
    struct stat status;
    return fstatat(folder, path, &status, 0) == 0 && S_ISREG(status.st_mode) ? SpaceOf(status) : 0;
}

void AddFreeSpace(std::int64_t bytes) {
    if (FreeSpace >= 0) FreeSpace += bytes;
}

// Whether FailAllButChanges wants calls for this path to fail. Sets errno then.
bool IsSilent(std::string_view path) {
    if (std::chrono::steady_clock::now() >= SilentUntil.load()) return false;
    {
        const std::scoped_lock lock(SilentFolderMutex);
        if (!path.starts_with(SilentFolder)) return false;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(SilentDelay));
    errno = EIO;
    return true;
}
bool IsSilent(int descriptor) {
    return std::chrono::steady_clock::now() < SilentUntil.load() && IsSilent(PathOf(descriptor));
}

// Whether the path does not exist yet because of MountLater. Sets errno then.
bool IsUnmounted(std::string_view path) {
    if (std::chrono::steady_clock::now() >= MountedAt.load() || !path.starts_with(FolderToBeMounted))
        return false;
    errno = ENOENT;
    return true;
}

// Whether FailReads wants this call to fail. Sets errno then.
bool MustReadFail() {
    if (ReadsToFail <= 0 || ReadsToFail-- <= 0) return false;
    errno = EIO;
    return true;
}

// Whether FailPackSyncs wants this call to fail. Sets errno then.
bool MustSyncFail(int descriptor) {
    if (PackSyncsToFail <= 0) return false;
    const std::string path = PathOf(descriptor);
    if ((!path.ends_with(".pak") && !path.ends_with(".pak.part")) || PackSyncsToFail-- <= 0) return false;
    errno = EIO;
    return true;
}

// Whether the file or folder has none of these permissions. Sets errno then.
bool IsDamaged(const char* path, int folder = AT_FDCWD, mode_t permissions = ALLPERMS) {
    struct stat status;
    if (fstatat(folder, path, &status, 0) != 0 || (status.st_mode & permissions)) return false;
    errno = EACCES;
    return true;
}

// Whether the path leads to a file in memory. Sets errno then.
bool IsFileInMemory(const char* path) {
    std::error_code error;
    if (!std::filesystem::read_symlink(path, error).native().starts_with("/memfd:")) return false;
    errno = EACCES;
    return true;
}

// Writes as many of the bytes as there is free space for. `position` is the last argument of pwrite.
template <class... A>
ssize_t WriteBytes(long number, int descriptor, off_t start, const void* bytes, size_t size, A... position) {
    const std::int64_t length = SizeOf(descriptor);
    if (length < 0) return Call(number, descriptor, bytes, size, position...);
    const auto lock = LockDisk();
    if (IsLastChange()) {
        Call(number, descriptor, bytes, size / 2, position...);
        EndProcess();
    }
    if (FreeSpace >= 0) {
        const std::int64_t growth =
            std::max<std::int64_t>(0, start + static_cast<std::int64_t>(size) - length);
        std::int64_t free = FreeSpace;
        while (!FreeSpace.compare_exchange_weak(free, free - std::min(free, growth))) {
        }
        if (growth > free) size -= static_cast<std::size_t>(growth - free);
        if (size == 0) {
            errno = ENOSPC;
            return -1;
        }
    }
    const ssize_t written = Call(number, descriptor, bytes, size, position...);
    if (written > 0 && WillBeKilled) RememberWrite(descriptor, start, start + written);
    return written;
}

}  // namespace

void Velmora::Demo::DiskFaults::KillAtChange(long change, Kill kill) {
    ChangesLeft = change;
    KillLosesPower = kill == Kill::LosesPower;
    WillBeKilled = change > 0;
}
void Velmora::Demo::DiskFaults::SetFreeSpace(std::int64_t bytes, bool isKnown) {
    FreeSpace = bytes;
    IsFreeSpaceKnown = isKnown;
}
void Velmora::Demo::DiskFaults::SetReadOnly(bool isReadOnly) { IsReadOnly = isReadOnly; }
void Velmora::Demo::DiskFaults::SetHoleSupport(bool supportsHoles) { SupportsHoles = supportsHoles; }
void Velmora::Demo::DiskFaults::ReportFalseErrorsFor(const std::string& path) { FalselyReported = path; }
void Velmora::Demo::DiskFaults::FailPackSyncs(int count) { PackSyncsToFail = count; }
void Velmora::Demo::DiskFaults::FailReads(int count, bool failsOpen) {
    OpenFails = failsOpen;
    ReadsToFail = count;
}
void Velmora::Demo::DiskFaults::FailLookUps(std::int64_t milliseconds) {
    LookUpsFailUntil = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
}
void Velmora::Demo::DiskFaults::FailAllButChanges(const std::string& folder, std::int64_t milliseconds,
                                                  int delay) {
    const std::scoped_lock lock(SilentFolderMutex);
    SilentFolder = folder;
    SilentDelay = delay;
    SilentUntil = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
}
void Velmora::Demo::DiskFaults::MountLater(const std::string& folder, std::int64_t milliseconds) {
    FolderToBeMounted = folder;
    MountedAt = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
}
void Velmora::Demo::DiskFaults::RecordReads(std::vector<std::string>* paths) { RecordedReads = paths; }

// ---- Functions of the C library. The program's own definitions take precedence over the library's.

extern "C" {

int open(const char* path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const int mode = flags & O_CREAT ? va_arg(more, int) : 0;
    va_end(more);
    if (IsUnmounted(path) || IsFileInMemory(path)) return -1;
    if ((flags & O_ACCMODE) != O_RDONLY && RefusesChanges()) return -1;
    if (flags & O_TRUNC) AddFreeSpace(SpaceOf(AT_FDCWD, path));
    const bool changes = (flags & O_TRUNC) || ((flags & O_CREAT) && access(path, F_OK) != 0);
    if (changes && IsDamaged(std::string(path, std::string_view(path).rfind('/') + 1).c_str())) return -1;
    if (changes) return Change(SYS_openat, AT_FDCWD, path, flags, mode);
    if (!(flags & O_DIRECTORY) && (IsSilent(path) || (OpenFails && MustReadFail()) ||
                                   ((flags & O_ACCMODE) == O_RDONLY && IsDamaged(path))))
        return -1;
    return static_cast<int>(Call(SYS_openat, AT_FDCWD, path, flags, mode));
}
ssize_t write(int descriptor, const void* bytes, size_t size) {
    return WriteBytes(SYS_write, descriptor, lseek(descriptor, 0, SEEK_CUR), bytes, size);
}
ssize_t pwrite(int descriptor, const void* bytes, size_t size, off_t position) {
    return WriteBytes(SYS_pwrite64, descriptor, position, bytes, size, position);
}
ssize_t pread(int descriptor, void* bytes, size_t size, off_t position) {
    if (RecordedReads) RecordedReads->push_back(PathOf(descriptor));
    if (IsSilent(descriptor) || MustReadFail()) return -1;
    return Call(SYS_pread64, descriptor, bytes, size, position);
}
// To list a folder, the C++ library of g++ calls openat, and that of clang opendir.
int openat(int folder, const char* path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const int mode = flags & O_CREAT ? va_arg(more, int) : 0;
    va_end(more);
    if ((flags & O_DIRECTORY) && RecordedReads) RecordedReads->push_back(path);
    if ((flags & O_DIRECTORY) && (IsUnmounted(path) || IsSilent(path))) return -1;
    // Only folders count as damaged here: for a file, the call itself must fail, with ENOTDIR.
    const auto opened = static_cast<int>(Call(SYS_openat, folder, path, flags, mode));
    if (!(flags & O_DIRECTORY) || opened < 0 || !IsDamaged(path, folder, S_IRUSR)) return opened;
    close(opened);
    return -1;
}
DIR* opendir(const char* path) {
    const int folder = openat(AT_FDCWD, path, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    return folder < 0 ? nullptr : fdopendir(folder);
}
int stat(const char* path, struct stat* status) noexcept {
    if (IsUnmounted(path) || IsSilent(path) || IsDamaged(path)) return -1;
    if (std::chrono::steady_clock::now() < LookUpsFailUntil.load()) {
        errno = EIO;
        return -1;
    }
    return fstatat(AT_FDCWD, path, status, 0);
}
int rename(const char* from, const char* to) noexcept {
    AddFreeSpace(SpaceOf(AT_FDCWD, to));
    const int result = Rename(from, to);
    if (FalselyReported != to) return result;
    errno = EIO;
    return -1;
}
int fsync(int descriptor) {
    if (MustSyncFail(descriptor)) return -1;
    const auto lock = LockDisk();
    const auto result = static_cast<int>(Call(SYS_fsync, descriptor));
    if (result == 0 && WillBeKilled) {
        if (SizeOf(descriptor) < 0)
            ForgetRenamings(descriptor);
        else
            ForgetWrites(descriptor);
    }
    return result;
}
int unlink(const char* path) noexcept { return unlinkat(AT_FDCWD, path, 0); }
int unlinkat(int folder, const char* path, int flags) noexcept {
    AddFreeSpace(SpaceOf(folder, path));
    return Change(SYS_unlinkat, folder, path, flags);
}
int rmdir(const char* path) noexcept { return Change(SYS_unlinkat, AT_FDCWD, path, AT_REMOVEDIR); }
int mkdir(const char* path, mode_t mode) noexcept {
    if (IsUnmounted(path)) return -1;
    if (access(path, F_OK) != 0) return Change(SYS_mkdirat, AT_FDCWD, path, mode);
    errno = EEXIST;  // even if the disk refuses changes
    return -1;
}
int ftruncate(int descriptor, off_t size) noexcept {
    AddFreeSpace(std::max<std::int64_t>(0, SizeOf(descriptor) - size));
    return Change(SYS_ftruncate, descriptor, size);
}
int fallocate(int descriptor, int mode, off_t start, off_t size) {
    if (!SupportsHoles) {
        errno = EOPNOTSUPP;
        return -1;
    }
    if (RefusesChanges()) return -1;
    const auto lock = LockDisk();
    if (IsLastChange()) {
        Call(SYS_fallocate, descriptor, mode, start, size / 2);
        EndProcess();
    }
    struct stat file {};
    fstat(descriptor, &file);
    const std::int64_t space = SpaceOf(file);
    const auto result = static_cast<int>(Call(SYS_fallocate, descriptor, mode, start, size));
    fstat(descriptor, &file);
    AddFreeSpace(space - SpaceOf(file));
    return result;
}
int statvfs(const char* path, struct statvfs* disk) noexcept {
    struct statfs real;
    if (statfs(path, &real) != 0) return -1;
    *disk = {};
    disk->f_frsize = FreeSpace < 0 ? static_cast<unsigned long>(real.f_frsize) : 1;
    disk->f_blocks = IsFreeSpaceKnown ? real.f_blocks : 0;
    disk->f_bavail = !IsFreeSpaceKnown ? 0
                     : FreeSpace < 0   ? real.f_bavail
                                       : static_cast<fsblkcnt_t>(FreeSpace);
    return 0;
}
}
