// What workers have made ahead of the one who will want it, until he takes it.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

namespace Velmora {

template <class T> class MadeAhead {
  public:
    // Does nothing for what was made or taken before. What make() throws reaches its caller, and nothing is
    // kept.
    template <class F> void Make(const std::string& name, F make) {
        {
            const std::scoped_lock lock(_gate);
            if (_made.contains(name)) return;
        }
        T made = make();
        const std::scoped_lock lock(_gate);
        _made.try_emplace(name, std::move(made));
    }
    // None for what nobody has made; then nobody will.
    std::optional<T> Take(const std::string& name) {
        const std::scoped_lock lock(_gate);
        return std::exchange(_made[name], std::nullopt);
    }

  private:
    std::mutex _gate;
    std::map<std::string, std::optional<T>> _made;
};

}  // namespace Velmora
