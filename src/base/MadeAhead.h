// What workers make ahead of the one who will want it, until he takes it.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "base/Once.h"

namespace Velmora {

template <class T> class MadeAhead {
  public:
    // Does nothing for what was made or taken before, and waits for what another thread is just making. If
    // make() throws, this call and those that waited for it throw the same exception, and a later one tries
    // again.
    template <class F> void Make(const std::string& name, F make) {
        const auto coming = [&] {
            const std::scoped_lock lock(_gate);
            const auto [entry, isNew] = _made.try_emplace(name);
            if (isNew) entry->second = std::make_shared<Once<T>>();
            return entry->second;
        }();
        if (coming) coming->Get(make);
    }
    // What was made, or is just being made, and else is made now. Nobody makes it ahead again.
    template <class F> T Take(const std::string& name, F make) {
        const auto coming = [&] {
            const std::scoped_lock lock(_gate);
            return std::exchange(_made[name], nullptr);
        }();
        return coming ? coming->Get(make) : make();
    }

  private:
    std::mutex _gate;
    std::map<std::string, std::shared_ptr<Once<T>>> _made;  // none for what was taken
};

}  // namespace Velmora
