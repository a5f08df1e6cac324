// Simulates faults of the disk for the whole process: a loss of power during a change, a full disk, and
// errors while reading. This replaces the C library's functions for files, so it affects all code of the
// process.
//
// A file or folder without any permissions is damaged here: it cannot be looked up, listed or opened for
// reading, and no file can be created in it, not even by the superuser. A folder whose owner may not read it
// cannot be listed.
//
// As on Android, a file in memory (memfd_create) cannot be opened by its path.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

namespace Velmora::Demo {

struct DiskFaults {
    static constexpr int Killed = 99;  // the exit code after KillAtChange

    // What a kill does to changes that were not synced. A loss of power undoes them: bytes become zeros, and
    // files get their old names again. Only holes in files remain. If only the app is killed, all survive.
    enum class Kill { LosesPower, OnlyTheApp };
    // Ends the process in the middle of its n-th change to the disk from now on. 0 means never.
    static void KillAtChange(long change, Kill kill = Kill::LosesPower);
    // Sets the free space of the disk in bytes; less than 0 means no limit. If `isKnown` is false, the disk
    // does not report its free space, like some real disks.
    static void SetFreeSpace(std::int64_t bytes, bool isKnown = true);
    // Makes the disk read-only: it refuses all changes, but can be read.
    static void SetReadOnly(bool isReadOnly);
    // Whether the disk supports holes in files, which it does at first.
    static void SetHoleSupport(bool supportsHoles);
    // From now on, renaming a file to this path reports an I/O error, although it succeeds. An empty path
    // stops this.
    static void ReportFalseErrorsFor(const std::string& path);
    // Lets the next calls of fsync for packs fail with an I/O error, also for packs that are being
    // downloaded.
    static void FailPackSyncs(int count);
    // Lets the next calls that open or read a file fail with an I/O error. `count` is the number of such
    // calls in all threads, so it is only exact for tests that read on one thread. If `failsOpen` is false,
    // files can still be opened, but not read.
    static void FailReads(int count, bool failsOpen = true);
    // For this many milliseconds from now on, stat fails with an I/O error: the disk does not say whether a
    // file or folder exists.
    static void FailLookUps(std::int64_t milliseconds);
    // For this many milliseconds from now on, looking up, listing, opening and reading fail in this folder
    // and below it. Changes, such as creating, writing or renaming files, still succeed. Each call takes
    // `delay` milliseconds before it fails.
    static void FailAllButChanges(const std::string& folder, std::int64_t milliseconds, int delay = 0);
    // For this many milliseconds from now on, the folder does not exist and cannot be created, like a folder
    // on a storage that the phone has not mounted yet. Files that are already open are not affected.
    static void MountLater(const std::string& folder, std::int64_t milliseconds);
    // Adds the path of each file that this thread reads, and of each folder that it lists, to `paths` from
    // now on. nullptr stops this.
    static void RecordReads(std::vector<std::string>* paths);
};

// Runs the work in a child process, and kills it at its n-th change to the disk. Returns false if the work
// ended before that change.
template <class F>
bool RunAndKillAt(long change, F work, DiskFaults::Kill kill = DiskFaults::Kill::LosesPower) {
    const pid_t child = fork();
    if (child == 0) {
        DiskFaults::KillAtChange(change, kill);
        work();
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (!WIFEXITED(status) || (WEXITSTATUS(status) != 0 && WEXITSTATUS(status) != DiskFaults::Killed))
        std::abort();
    return WEXITSTATUS(status) == DiskFaults::Killed;
}

}  // namespace Velmora::Demo
