// Faults of the disk, for the whole process: its end in the midst of a chosen change, and no room left. All
// calls that change or read files are caught below the system's own code, so nothing can slip past. A file
// that nobody may read is not read by the superuser either.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

namespace Velmora::Demo {

struct DiskFaults {
    static constexpr int Killed = 99;  // the exit code

    // Lets the process end half-way through its n-th change from now on, as a loss of power would: bytes that
    // were not synced are zeros, and files have their old names again where the folder was not synced.
    static void KillAtChange(long change);
    // From then on, so many bytes can be written; less than 0 is without end. Some disks do not tell it.
    static void SetFreeSpace(std::int64_t bytes, bool isTold = true);
    // So many of the next calls that open or read a file fail; for tests that read on one thread.
    static void FailReads(int count);
    // For this many milliseconds from now on, stat fails with an I/O error: the disk does not say whether a
    // file or folder exists.
    static void FailLookUps(std::int64_t milliseconds);
    // Adds the path of each file that this thread reads from now on; none ends it.
    static void RecordReads(std::vector<std::string>* paths);
};

// Runs the work in a process of its own that ends at its n-th change; false when it came to its end before.
template <class F> bool RunAndKillAt(long change, F work) {
    const pid_t child = fork();
    if (child == 0) {
        DiskFaults::KillAtChange(change);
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
