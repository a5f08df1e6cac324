// Keeps what was made from files, such as models and tables. The first caller who needs a file reads it;
// other threads that need the same file wait for that.
//
//     const Model* FindModel(const std::string& path) {
//         static auto& models = Forever<ReadOnce<std::unique_ptr<Model>>>("models: ");
//         return models.Get(path, [&path] { return ParseModel(GameData::Bytes(path)); }).get();
//     }
//
// The function that reads must not catch the errors of the disk: only an IoException tells ReadOnce to try
// the file again later. After any other exception the file counts as damaged until the app is restarted.
#pragma once

#include <algorithm>
#include <cstdint>
#include <exception>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"

namespace Velmora {

template <class T, class Order = std::less<>> class ReadOnce {
  public:
    // Each warning in the log starts with this prefix.
    explicit ReadOnce(std::string logPrefix = "") : _logPrefix(std::move(logPrefix)) {}

    // Returns the result of read(), which is called only if there is none yet. If read() throws, the error is
    // logged and `none` is returned. After an IoException, calls return `none` for 100 ms before one of them
    // reads again, without waiting for the disk. If that fails, too, it is not logged. The pauses become
    // longer and longer, because some callers ask in every frame, and the file may be damaged for good.
    template <class F> const T& Get(std::string_view path, F read, T none = {}) {
        File& file = Find(path);
        const std::scoped_lock lock(file.Mutex);
        if (file.Value) return *file.Value;
        if (file.None && Clock::Milliseconds() < file.NextReadAt) return *file.None;
        std::optional<Files::Impatience> impatience;
        if (file.None) impatience.emplace();
        try {
            return file.Value.emplace(read());
        } catch (const IoException& error) {
            constexpr std::int64_t shortestPause = 100;
            const std::int64_t now = Clock::Milliseconds();
            if (!file.None) {
                LogError(path, error);
                file.None.emplace(std::move(none));
                file.FirstFailureAt = now;
            }
            file.NextReadAt = now + std::max(shortestPause, (now - file.FirstFailureAt) / 10);
            return *file.None;
        } catch (const std::exception& error) {
            LogError(path, error);
            return file.Value.emplace(std::move(none));
        }
    }
    // Makes the next call of Get read the file again. Results of earlier calls for this file must not be used
    // any more, by any thread.
    void Forget(std::string_view path) {
        const std::scoped_lock lock(_mutex);
        if (const auto known = _files.find(path); known != _files.end()) _files.erase(known);
    }
    // The number of files that were asked for, including damaged and missing ones.
    int Count() const {
        const std::scoped_lock lock(_mutex);
        return static_cast<int>(_files.size());
    }

  private:
    struct File {
        std::mutex Mutex;
        std::optional<T> Value, None;
        std::int64_t FirstFailureAt = 0, NextReadAt = 0;  // times of Clock::Milliseconds
    };

    File& Find(std::string_view path) {
        const std::scoped_lock lock(_mutex);
        const auto known = _files.find(path);
        return known != _files.end() ? known->second : _files.try_emplace(std::string(path)).first->second;
    }

    void LogError(std::string_view path, const std::exception& error) const {
        Log::Warning(_logPrefix + std::string(path) + ": " + error.what());
    }

    const std::string _logPrefix;
    mutable std::mutex _mutex;
    std::map<std::string, File, Order> _files;
};

}  // namespace Velmora
