#include "platform/core/Thing.h"

#include <deque>
#include <mutex>
#include <vector>

namespace Velmora::Platform {

void MainThread::Fail() { throw WrongThreadException("only the main thread may do this"); }

void FailGone(bool wasThere) {
    throw GoneException(wasThere ? "used after it was destroyed" : "nothing there");
}

struct Thing::Registry {
    std::mutex Gate;
    std::deque<Life> Lives;
    std::vector<Life*> Free;
    std::uint64_t LastId = 0;

    // Never goes away: static objects may hold assets.
    static Registry& Get() {
        static Registry& registry = *std::make_unique<Registry>().release();
        return registry;
    }
};

Thing::Thing() {
    Registry& registry = Registry::Get();
    std::scoped_lock lock(registry.Gate);
    if (registry.Free.empty()) {
        _life = &registry.Lives.emplace_back();
    } else {
        _life = registry.Free.back();
        registry.Free.pop_back();
    }
    _life->Who = this;
    _life->Id = _id = ++registry.LastId;
}

Thing::~Thing() { Bury(); }

void Thing::Bury() {
    Registry& registry = Registry::Get();
    std::scoped_lock lock(registry.Gate);
    if (_life->Id != _id) return;
    _life->Id = 0;
    registry.Free.push_back(_life);
}

void Thing::ForEach(const std::function<void(Thing*)>& visit) {
    Registry& registry = Registry::Get();
    std::scoped_lock lock(registry.Gate);
    for (Life& life : registry.Lives)
        if (life.Id != 0) visit(life.Who);
}

void Destroy(const Ref<Thing>& thing) {
    MainThread::Check();
    if (thing) thing->Die();
}

}  // namespace Velmora::Platform
