// What is made of a name once, and kept for good. Any thread may ask; whoever asks for what another one is
// just making waits for it.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace Velmora {

// static auto& models = Forever<MadeOnce<Model>>();
// return models.Get(name, [&] { return Read(name); });
template <class T, class Order = std::less<>> class MadeOnce {
  public:
    // What make() throws reaches its caller, and the next one tries again.
    template <class F> const T& Get(std::string_view name, F make) {
        Entry& entry = Find(name);
        std::call_once(entry.Once, [&] { entry.Value = make(); });
        return entry.Value;
    }
    int Count() const {
        const std::scoped_lock lock(_gate);
        return static_cast<int>(_entries.size());
    }

  private:
    struct Entry {
        std::once_flag Once;
        T Value{};
    };
    Entry& Find(std::string_view name) {
        const std::scoped_lock lock(_gate);
        const auto known = _entries.find(name);
        return known != _entries.end() ? known->second
                                       : _entries.try_emplace(std::string(name)).first->second;
    }

    mutable std::mutex _gate;
    std::map<std::string, Entry, Order> _entries;
};

}  // namespace Velmora
