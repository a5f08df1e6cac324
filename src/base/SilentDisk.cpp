// Files::AskUntilAnswered, which waits for a disk that does not answer, and the functions that tell such a
// disk from a damaged file.
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <utility>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "base/WorkerPool.h"

namespace Velmora {

namespace fs = std::filesystem;

namespace {

// Whether the first byte of an open file can be read. False if the file is empty. This tries only once, and
// does not read from the cache of the operating system.
bool CanRead(int descriptor) {
#ifdef __APPLE__
    fcntl(descriptor, F_NOCACHE, 1);
#else
    fdatasync(descriptor);  // because the system keeps bytes in its cache until they are on the disk
    posix_fadvise(descriptor, 0, 0, POSIX_FADV_DONTNEED);
#endif
    char firstByte;
    return pread(descriptor, &firstByte, 1, 0) == 1;
}

// The same for a file that is not open.
bool CanRead(const std::string& path) {
    const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return false;
    const bool canRead = CanRead(descriptor);
    close(descriptor);
    return canRead;
}

// Whether the disk can create a file in the folder, read it, and look it up. The file has a name, because not
// every file system supports files without one (O_TMPFILE).
bool CanReadNewFile(const std::string& folder) {
    const std::string path = Files::Join(folder, "disk-test.tmp");
    const int descriptor = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (descriptor < 0) return false;
    unlink(path.c_str());  // immediately, so that no file is left if the app is killed later
    const bool canRead = write(descriptor, "x", 1) == 1 && CanRead(descriptor);
    close(descriptor);
    struct stat status;
    // The file exists if another thread is testing the same folder.
    return canRead && (stat(path.c_str(), &status) == 0 || errno == ENOENT);
}

// Whether the disk can list, look up and read any file in the folder or below it. Gives up when `triesLeft`
// files could not be read, or a stop is requested.
bool CanReadAnyFile(const fs::path& folder, int& triesLeft, const std::stop_token& stop) {
    std::vector<fs::path> folders;
    std::error_code error;
    fs::directory_iterator entry(folder, error);
    for (const fs::directory_iterator end; !error && entry != end; entry.increment(error)) {
        const std::string path = entry->path().string();
        std::error_code unknown;
        struct stat status;
        const bool isFound = stat(path.c_str(), &status) == 0;
        if (isFound && S_ISDIR(status.st_mode)) {
            if (!entry->is_symlink(unknown)) folders.push_back(path);
            continue;
        }
        if (isFound && S_ISREG(status.st_mode) && CanRead(path)) return true;
        if (--triesLeft <= 0 || stop.stop_requested()) return false;
    }
    return std::ranges::any_of(folders, [&](const fs::path& path) {
        return !stop.stop_requested() && CanReadAnyFile(path, triesLeft, stop);
    });
}

struct LastingError {
    std::mutex Mutex;
    std::string Text;

    // Keeps an earlier text: several threads may wait with different errors, and the player must be able to
    // read one.
    void Show(const std::string& text) {
        const std::scoped_lock lock(Mutex);
        if (Text.empty()) Text = text;
    }
    void Clear() {
        const std::scoped_lock lock(Mutex);
        Text.clear();
    }
};
LastingError& TheLastingError() {
    static LastingError& error = Forever<LastingError>();
    return error;
}

}  // namespace

bool Files::DiskAnswers(const std::string& folder, int most, const std::stop_token& stop) {
    return CanReadAnyFile(folder.empty() ? "." : folder, most, stop);
}

// Whether readable files can replace the old ones in this folder, and in each folder directly in it.
static bool CanReplaceFiles(const std::string& folder) try {
    const auto canReadNewFileIn = [&folder](const std::string& name) {
        return CanReadNewFile(Files::Join(folder, name));
    };
    return CanReadNewFile(folder) && std::ranges::all_of(Files::FoldersIn(folder), canReadNewFileIn);
} catch (const IoException&) {
    return false;
}

// Whether the disk has answered for other files for 10 s, as far as calls of this function have seen. If it
// can read no old file, new ones count: all old ones may belong to another user of the system, for example if
// they were restored from a backup.
//
// Call this after each failure to read a file. `isAskedAgain` means that the caller has done so before, so
// that the time has not been interrupted. All threads share it: once it has passed, other damaged files cost
// no time, until the disk is silent again.
static bool HasAnsweredForLong(const std::string& folder, bool isAskedAgain, const std::stop_token& stop) {
    constexpr std::int64_t limit = 10'000, longestInterruption = 1000;
    constexpr int mostFiles = 200;
    static std::atomic<std::int64_t> answersSince = 0, lastCheck = 0;
    const std::int64_t now = Clock::Milliseconds();
    const bool isInterrupted =
        !isAskedAgain && lastCheck - answersSince < limit && now - lastCheck > longestInterruption;
    const bool answers = Files::DiskAnswers(folder, mostFiles, stop) || CanReplaceFiles(folder);
    if (stop.stop_requested()) return false;  // DiskAnswers may have given up early
    if (!answers || isInterrupted) answersSince = Clock::Milliseconds();
    lastCheck = now;
    return now - answersSince >= limit;
}

bool DamagedFiles::TryRead(const std::function<void()>& read) const {
    for (bool isLastTry = false;; isLastTry = true) {
        try {
            read();
            return true;
        } catch (const IoException& error) {
            if (!_folder || !HasAnsweredForLong(*_folder, _isAskedAgain, _stop)) throw;
            if (!isLastTry) continue;  // the disk may have been silent until just now
            Log::Warning(fmt::format("disk: {} - doing without this file", error.what()));
            return false;
        }
    }
}

void Files::AskUntilAnswered(const std::string& folder, const std::stop_token& stop,
                             const std::function<void(const DamagedFiles&)>& ask) {
    constexpr std::int64_t timeUntilShown = 10'000;
    struct Wait {
        const std::int64_t Start = Clock::Milliseconds();
        std::string Error;
        ~Wait() {
            if (!Error.empty()) TheLastingError().Clear();
        }
    } wait;
    DamagedFiles damaged;
    damaged._folder = folder;
    damaged._stop = stop;
    while (true) {
        try {
            return ask(damaged);
        } catch (const IoException& error) {
            ThrowIfStopped(stop);
            if (wait.Error != error.what())
                Log::Warning(fmt::format("disk: {} - waiting for it", error.what()));
            wait.Error = error.what();
        }
        damaged._isAskedAgain = true;
        if (Clock::Milliseconds() - wait.Start >= timeUntilShown) TheLastingError().Show(wait.Error);
        SleepUnlessStopped(stop, std::chrono::milliseconds(100));
        ThrowIfStopped(stop);
    }
}

void Files::ReadWhenAnswered(const std::string& folder, const std::stop_token& stop,
                             const std::function<void()>& read) {
    AskUntilAnswered(folder, stop, [&read](const DamagedFiles& damaged) { damaged.TryRead(read); });
}

std::string Files::LastingError() {
    const std::scoped_lock lock(TheLastingError().Mutex);
    return TheLastingError().Text;
}

}  // namespace Velmora
