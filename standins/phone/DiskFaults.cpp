#include "standins/phone/DiskFaults.h"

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
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace {

std::atomic<std::int64_t> Room = -1;
std::atomic<bool> IsRoomTold = true;
std::atomic<int> ReadsToFail = 0;
std::atomic<std::chrono::steady_clock::time_point> LookUpsFailUntil;
thread_local std::vector<std::string>* NamedReads = nullptr;

template <class... A> long Call(long number, A... arguments) { return syscall(number, arguments...); }

// -1 for what is no file.
std::int64_t SizeOf(int descriptor) {
    struct stat status;
    return fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) ? status.st_size : -1;
}

// ---- What is not on the disk yet

struct Renaming {
    std::string From, To;
    int Replaced;  // what had the name before, or -1
};
struct Unsynced {
    int File = -1;  // stays open, whatever becomes of its name
    std::vector<std::pair<off_t, off_t>> Ranges;
};
using FileId = std::pair<dev_t, ino_t>;

std::atomic<bool> WillEnd = false;
std::mutex Disk;  // for all below
long LeftToKill = 0;
std::vector<Renaming> Renamings;
std::map<FileId, Unsynced> Writings;

// Once the end is planned, changes come one after the other. The last one never lets go of the disk.
std::unique_lock<std::mutex> TakeDisk() {
    return WillEnd ? std::unique_lock(Disk) : std::unique_lock<std::mutex>();
}

FileId IdOf(int descriptor) {
    struct stat status {};
    fstat(descriptor, &status);
    return {status.st_dev, status.st_ino};
}

void Remember(int descriptor, off_t from, off_t to) {
    Unsynced& writings = Writings[IdOf(descriptor)];
    if (writings.File < 0) writings.File = dup(descriptor);
    writings.Ranges.emplace_back(from, to);
}

void ForgetWritings(int syncedFile) {
    const auto found = Writings.find(IdOf(syncedFile));
    if (found == Writings.end()) return;
    close(found->second.File);
    Writings.erase(found);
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

void LoseWritings() {
    for (const auto& [id, writings] : Writings)
        for (const auto& [from, to] : writings.Ranges) {
            const std::int64_t end = std::min<std::int64_t>(to, SizeOf(writings.File));
            const std::string zeros(static_cast<std::size_t>(std::max<std::int64_t>(0, end - from)), '\0');
            Call(SYS_pwrite64, writings.File, zeros.data(), zeros.size(), from);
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

// ---- The end

bool IsLast() { return WillEnd && --LeftToKill == 0; }

[[noreturn]] void End() {
    LoseWritings();
    UndoRenamings();
    _exit(Velmora::Demo::DiskFaults::Killed);
}

template <class... A> int Change(long number, A... arguments) {
    const auto disk = TakeDisk();
    if (IsLast()) End();
    return static_cast<int>(Call(number, arguments...));
}

int Rename(const char* from, const char* to) {
    const auto disk = TakeDisk();
    if (IsLast()) End();
    const auto replaced =
        WillEnd ? static_cast<int>(Call(SYS_openat, AT_FDCWD, to, O_RDONLY | O_CLOEXEC, 0)) : -1;
    const auto result = static_cast<int>(Call(SYS_renameat, AT_FDCWD, from, AT_FDCWD, to));
    if (result == 0 && WillEnd)
        Renamings.push_back({from, to, replaced});
    else if (replaced >= 0)
        close(replaced);
    return result;
}

std::int64_t SizeOf(int folder, const char* path) {
    struct stat status;
    return fstatat(folder, path, &status, 0) == 0 && S_ISREG(status.st_mode) ? status.st_size : 0;
}

void GiveBack(std::int64_t bytes) {
    if (Room >= 0) Room += bytes;
}

bool IsReadRefused() {
    if (ReadsToFail <= 0 || ReadsToFail-- <= 0) return false;
    errno = EIO;
    return true;
}

bool IsForbidden(const char* path, int flags) {
    struct stat status;
    if ((flags & O_ACCMODE) != O_RDONLY || fstatat(AT_FDCWD, path, &status, 0) != 0 ||
        (status.st_mode & S_IRUSR))
        return false;
    errno = EACCES;
    return true;
}

// As much of the bytes as there is room for.
template <class... A>
ssize_t ChangeBytes(long number, int descriptor, off_t start, const void* bytes, size_t size, A... at) {
    const std::int64_t length = SizeOf(descriptor);
    if (length < 0) return Call(number, descriptor, bytes, size, at...);
    const auto disk = TakeDisk();
    if (IsLast()) {
        Call(number, descriptor, bytes, size / 2, at...);
        End();
    }
    if (Room >= 0) {
        const std::int64_t wanted =
            std::max<std::int64_t>(0, start + static_cast<std::int64_t>(size) - length);
        std::int64_t room = Room;
        while (!Room.compare_exchange_weak(room, room - std::min(room, wanted))) {
        }
        if (wanted > room) size -= static_cast<std::size_t>(wanted - room);
        if (size == 0) {
            errno = ENOSPC;
            return -1;
        }
    }
    const ssize_t written = Call(number, descriptor, bytes, size, at...);
    if (written > 0 && WillEnd) Remember(descriptor, start, start + written);
    return written;
}

}  // namespace

void Velmora::Demo::DiskFaults::KillAtChange(long change) {
    LeftToKill = change;
    WillEnd = change > 0;
}
void Velmora::Demo::DiskFaults::SetFreeSpace(std::int64_t bytes, bool isTold) {
    Room = bytes;
    IsRoomTold = isTold;
}
void Velmora::Demo::DiskFaults::FailReads(int count) { ReadsToFail = count; }
void Velmora::Demo::DiskFaults::FailLookUps(std::int64_t milliseconds) {
    LookUpsFailUntil = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
}
void Velmora::Demo::DiskFaults::RecordReads(std::vector<std::string>* paths) { NamedReads = paths; }

// The program's own definitions come before those of the C library.
extern "C" {

int open(const char* path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const int mode = flags & O_CREAT ? va_arg(more, int) : 0;
    va_end(more);
    if (flags & O_TRUNC) GiveBack(SizeOf(AT_FDCWD, path));
    const bool changes = (flags & O_TRUNC) || ((flags & O_CREAT) && access(path, F_OK) != 0);
    if (changes) return Change(SYS_openat, AT_FDCWD, path, flags, mode);
    if (!(flags & O_DIRECTORY) && (IsReadRefused() || IsForbidden(path, flags))) return -1;
    return static_cast<int>(Call(SYS_openat, AT_FDCWD, path, flags, mode));
}
ssize_t write(int descriptor, const void* bytes, size_t size) {
    return ChangeBytes(SYS_write, descriptor, lseek(descriptor, 0, SEEK_CUR), bytes, size);
}
ssize_t pwrite(int descriptor, const void* bytes, size_t size, off_t at) {
    return ChangeBytes(SYS_pwrite64, descriptor, at, bytes, size, at);
}
ssize_t pread(int descriptor, void* bytes, size_t size, off_t at) {
    if (NamedReads) NamedReads->push_back(PathOf(descriptor));
    if (IsReadRefused()) return -1;
    return Call(SYS_pread64, descriptor, bytes, size, at);
}
int stat(const char* path, struct stat* status) noexcept {
    if (std::chrono::steady_clock::now() < LookUpsFailUntil.load()) {
        errno = EIO;
        return -1;
    }
    return fstatat(AT_FDCWD, path, status, 0);
}
int rename(const char* from, const char* to) noexcept {
    GiveBack(SizeOf(AT_FDCWD, to));
    return Rename(from, to);
}
int fsync(int descriptor) {
    const auto disk = TakeDisk();
    const auto result = static_cast<int>(Call(SYS_fsync, descriptor));
    if (result == 0 && WillEnd)
        SizeOf(descriptor) < 0 ? ForgetRenamings(descriptor) : ForgetWritings(descriptor);
    return result;
}
int unlink(const char* path) noexcept { return unlinkat(AT_FDCWD, path, 0); }
int unlinkat(int folder, const char* path, int flags) noexcept {
    GiveBack(SizeOf(folder, path));
    return Change(SYS_unlinkat, folder, path, flags);
}
int rmdir(const char* path) noexcept { return Change(SYS_unlinkat, AT_FDCWD, path, AT_REMOVEDIR); }
int mkdir(const char* path, mode_t mode) noexcept { return Change(SYS_mkdirat, AT_FDCWD, path, mode); }
int ftruncate(int descriptor, off_t size) noexcept {
    GiveBack(std::max<std::int64_t>(0, SizeOf(descriptor) - size));
    return Change(SYS_ftruncate, descriptor, size);
}
int statvfs(const char* path, struct statvfs* disk) noexcept {
    struct statfs real;
    if (statfs(path, &real) != 0) return -1;
    *disk = {};
    disk->f_frsize = Room < 0 ? static_cast<unsigned long>(real.f_frsize) : 1;
    disk->f_blocks = IsRoomTold ? real.f_blocks : 0;
    disk->f_bavail = !IsRoomTold ? 0 : Room < 0 ? real.f_bavail : static_cast<fsblkcnt_t>(Room);
    return 0;
}
}
