// What is made once, by whoever asks first, and kept. Any thread may ask; whoever asks for what another one
// is just making waits for it.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace Velmora {

template <class T> class Once {
  public:
    // What make() throws reaches its caller, and the next one tries again.
    template <class F> const T& Get(F make) {
        const std::scoped_lock lock(_gate);
        if (!_value) _value.emplace(make());
        return *_value;
    }

  private:
    std::mutex _gate;
    std::optional<T> _value;
};

// One of each name, for good.
//
// static auto& models = Forever<MadeOnce<Model>>();
// return models.Get(name, [&] { return Read(name); });
template <class T, class Order = std::less<>> class MadeOnce {
  public:
    template <class F> const T& Get(std::string_view name, F make) { return Find(name).Get(make); }
    int Count() const {
        const std::scoped_lock lock(_gate);
        return static_cast<int>(_entries.size());
    }

  private:
    Once<T>& Find(std::string_view name) {
        const std::scoped_lock lock(_gate);
        const auto known = _entries.find(name);
        return known != _entries.end() ? known->second
                                       : _entries.try_emplace(std::string(name)).first->second;
    }

    mutable std::mutex _gate;
    std::map<std::string, Once<T>, Order> _entries;
};

}  // namespace Velmora
