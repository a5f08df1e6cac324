#include "standins/phone/DiskFaults.h"

#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <string>
#include <vector>

namespace {

std::atomic<long> LeftToKill = 0;
std::atomic<std::int64_t> Room = -1;
std::atomic<int> ReadsToFail = 0;

template <class... A> long Call(long number, A... arguments) { return syscall(number, arguments...); }

// ---- New names that are not on the disk yet

struct Renaming {
    std::string From, To;
    int Replaced;  // what had the name before, or -1
};
std::mutex RenamingsGate;
std::vector<Renaming> Renamings;

void Forget(int syncedFolder) {
    char path[PATH_MAX];
    const auto link = "/proc/self/fd/" + std::to_string(syncedFolder);
    const ssize_t length = readlink(link.c_str(), path, sizeof path);
    const std::scoped_lock lock(RenamingsGate);
    std::erase_if(Renamings, [&](const Renaming& renaming) {
        const std::string_view to = renaming.To;
        const bool isOnDisk = length > 0 && to.substr(0, to.rfind('/')) ==
                                                std::string_view(path, static_cast<std::size_t>(length));
        if (isOnDisk && renaming.Replaced >= 0) close(renaming.Replaced);
        return isOnDisk;
    });
}

void UndoRenamings() {
    const std::scoped_lock lock(RenamingsGate);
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

bool IsLast() { return LeftToKill > 0 && --LeftToKill == 0; }

[[noreturn]] void End() {
    UndoRenamings();
    _exit(Velmora::Demo::DiskFaults::Killed);
}

template <class... A> int Change(long number, A... arguments) {
    if (IsLast()) End();
    return static_cast<int>(Call(number, arguments...));
}

int Rename(const char* from, const char* to) {
    const auto replaced =
        LeftToKill > 0 ? static_cast<int>(Call(SYS_openat, AT_FDCWD, to, O_RDONLY | O_CLOEXEC, 0)) : -1;
    const int result = Change(SYS_renameat, AT_FDCWD, from, AT_FDCWD, to);
    const std::scoped_lock lock(RenamingsGate);
    if (result == 0 && LeftToKill > 0)
        Renamings.push_back({from, to, replaced});
    else if (replaced >= 0)
        close(replaced);
    return result;
}

// -1 for what is no file.
std::int64_t SizeOf(int descriptor) {
    struct stat status;
    return fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) ? status.st_size : -1;
}
std::int64_t SizeOf(int folder, const char* path) {
    struct stat status;
    return fstatat(folder, path, &status, 0) == 0 && S_ISREG(status.st_mode) ? status.st_size : 0;
}

void GiveBack(std::int64_t bytes) {
    if (Room >= 0) Room += bytes;
}

// As much of the bytes as there is room for.
template <class... A>
ssize_t ChangeBytes(long number, int descriptor, off_t start, const void* bytes, size_t size, A... at) {
    const std::int64_t length = SizeOf(descriptor);
    if (length < 0) return Call(number, descriptor, bytes, size, at...);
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
    return Call(number, descriptor, bytes, size, at...);
}

}  // namespace

void Velmora::Demo::DiskFaults::KillAt(long change) { LeftToKill = change; }
void Velmora::Demo::DiskFaults::SetRoom(std::int64_t bytes) { Room = bytes; }
void Velmora::Demo::DiskFaults::FailReads(int count) { ReadsToFail = count; }

// The program's own definitions come before those of the C library.
extern "C" {

int open(const char* path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const int mode = flags & O_CREAT ? va_arg(more, int) : 0;
    va_end(more);
    const bool changes = (flags & O_TRUNC) || ((flags & O_CREAT) && access(path, F_OK) != 0);
    return changes ? Change(SYS_openat, AT_FDCWD, path, flags, mode)
                   : static_cast<int>(Call(SYS_openat, AT_FDCWD, path, flags, mode));
}
ssize_t write(int descriptor, const void* bytes, size_t size) {
    return ChangeBytes(SYS_write, descriptor, lseek(descriptor, 0, SEEK_CUR), bytes, size);
}
ssize_t pwrite(int descriptor, const void* bytes, size_t size, off_t at) {
    return ChangeBytes(SYS_pwrite64, descriptor, at, bytes, size, at);
}
ssize_t pread(int descriptor, void* bytes, size_t size, off_t at) {
    if (ReadsToFail > 0 && ReadsToFail-- > 0) {
        errno = EIO;
        return -1;
    }
    return Call(SYS_pread64, descriptor, bytes, size, at);
}
int rename(const char* from, const char* to) noexcept {
    GiveBack(SizeOf(AT_FDCWD, to));
    return Rename(from, to);
}
int fsync(int descriptor) {
    const auto result = static_cast<int>(Call(SYS_fsync, descriptor));
    if (LeftToKill > 0 && SizeOf(descriptor) < 0) Forget(descriptor);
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
}
