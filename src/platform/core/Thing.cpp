/*
 * Keeps the slots through which handles learn whether a thing exists. The constructor writes a new
 * id into a slot and MarkDestroyed clears it, so handles with the old id no longer match. One
 * mutex guards the slot lists and the id counter.
 */
#include "platform/core/Thing.h"

#include <deque>
#include <mutex>
#include <string>
#include <vector>

#include "base/Forever.h"

namespace Velmora::Platform {

void MainThread::Fail() { throw WrongThreadException("only the main thread may do this"); }

void ThrowGone(const std::type_info& type, bool wasDestroyed) {
    std::string name = TypeNameOf(type);
    if (name.ends_with('*')) name.pop_back();
    throw GoneException(wasDestroyed ? "the " + name + " was used after it was destroyed"
                                     : "there is no " + name);
}

struct Thing::Registry {
    std::mutex Mutex;
    // A deque, because growing at its end leaves the addresses of existing slots valid.
    std::deque<Slot> Slots;
    std::vector<Slot*> FreeSlots;
    std::uint64_t LastId = 0;

    // The registry is never destroyed, because static objects may still hold assets when the program ends.
    static Registry& Get() {
        static Registry& registry = Forever<Registry>();
        return registry;
    }
};

Thing::Thing() {
    Registry& registry = Registry::Get();
    std::scoped_lock lock(registry.Mutex);
    if (registry.FreeSlots.empty()) {
        _slot = &registry.Slots.emplace_back();
    } else {
        _slot = registry.FreeSlots.back();
        registry.FreeSlots.pop_back();
    }
    _slot->Occupant = this;
    _slot->Id = _id = ++registry.LastId;
}

Thing::~Thing() { MarkDestroyed(); }

void Thing::MarkDestroyed() {
    Registry& registry = Registry::Get();
    std::scoped_lock lock(registry.Mutex);
    // After Destroy, the destructor gets here again. By then the slot may hold a later thing's id,
    // say 9 instead of 5, and must not be freed twice.
    if (_slot->Id != _id) return;
    _slot->Id = 0;
    registry.FreeSlots.push_back(_slot);
}

void Thing::ForEach(const std::function<void(Thing*)>& visit) {
    Registry& registry = Registry::Get();
    // Held during all visits, so `visit` must not create or destroy a thing, which would lock this
    // mutex again.
    std::scoped_lock lock(registry.Mutex);
    for (Slot& slot : registry.Slots)
        if (slot.Id != 0) visit(slot.Occupant);
}

void Destroy(const Ref<Thing>& thing) {
    MainThread::Check();
    if (thing) thing->DestroyNow();
}

}  // namespace Velmora::Platform
