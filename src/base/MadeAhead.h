// Objects that worker threads make in advance, such as the decoded images of textures. Each is handed over to
// one caller, who needs it later.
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
    // Calls make() and keeps the result for TakeOrMake. Does nothing if the object already exists or has been
    // taken. If another thread is already making it, waits for that. If make() throws, this call and all
    // calls that waited for it throw the same exception, and a later call tries again.
    template <class F> void Prepare(const std::string& name, F make) {
        const auto prepared = [&] {
            const std::scoped_lock lock(_mutex);
            const auto [entry, isNew] = _made.try_emplace(name);
            if (isNew) entry->second = std::make_shared<Once<T>>();
            return entry->second;
        }();
        if (prepared) prepared->Get(make);
    }
    // Returns the prepared object. If another thread is still making it, waits for that, and throws the same
    // exception if it fails. If there is no prepared object, returns the result of make(). After this call,
    // Prepare does nothing for this name.
    template <class F> T TakeOrMake(const std::string& name, F make) {
        const auto prepared = [&] {
            const std::scoped_lock lock(_mutex);
            return std::exchange(_made[name], nullptr);
        }();
        return prepared ? prepared->Get(make) : make();
    }
    // Lets Prepare make an object again that was taken.
    void Forget(const std::string& name) {
        const std::scoped_lock lock(_mutex);
        if (const auto entry = _made.find(name); entry != _made.end() && !entry->second) _made.erase(entry);
    }

  private:
    std::mutex _mutex;
    std::map<std::string, std::shared_ptr<Once<T>>> _made;  // null for objects that were taken
};

}  // namespace Velmora
