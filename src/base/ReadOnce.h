// What files hold, each read by whoever asks for it first, and kept. Any thread may ask; whoever asks for one
// that another one is just reading waits for it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Log.h"
#include "base/MadeOnce.h"

namespace Velmora {

// static auto& models = Forever<ReadOnce<Model>>();
// return models.Get(path, [&] { return ReadModel(path); });
template <class T, class Order = std::less<>> class ReadOnce {
  public:
    // Its lines in the log begin so.
    explicit ReadOnce(std::string about = "") : _about(std::move(about)) {}

    // What read() gives. Where it throws, that is logged, and none stands in: for good for a damaged file.
    // One that the disk does not give is read again a moment later, and then ever more rarely: it may stay
    // away, and some ask in every frame.
    template <class F> const T& Get(std::string_view path, F read, T none = {}) {
        const auto& file = _files.Get(path, std::make_shared<File>);
        const std::scoped_lock lock(file->Gate);
        if (file->Value) return *file->Value;
        if (file->None && Clock::Milliseconds() < file->AskAgain) return *file->None;
        try {
            return file->Value.emplace(read());
        } catch (const IoException& error) {
            Tell(path, error);
            constexpr std::int64_t moment = 100;
            const std::int64_t now = Clock::Milliseconds();
            if (!file->None) file->None.emplace(std::move(none)), file->Refused = now;
            file->AskAgain = now + std::max(moment, now - file->Refused);
            return *file->None;
        } catch (const std::exception& error) {
            Tell(path, error);
            return file->Value.emplace(std::move(none));
        }
    }
    int Count() const { return _files.Count(); }

  private:
    struct File {
        std::mutex Gate;
        std::optional<T> Value, None;
        std::int64_t Refused = 0, AskAgain = 0;  // since and until when
    };

    void Tell(std::string_view path, const std::exception& error) const {
        Log::Warning(_about + std::string(path) + ": " + error.what());
    }

    const std::string _about;
    MadeOnce<std::shared_ptr<File>, Order> _files;
};

}  // namespace Velmora
