// The base class of scene objects, components and assets, and the handles that refer to them: a Ref does not
// keep a thing alive, an Asset does.
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <typeinfo>
#include <vector>

#include "base/Errors.h"

namespace Velmora::Platform {

// Thrown by every use of an empty reference, or of a thing that was destroyed.
class GoneException : public Exception {
  public:
    using Exception::Exception;
};

// Thrown if another thread than the main thread uses a handle, or calls a function that checks the thread.
// Many functions that only the main thread may call do not check it.
class WrongThreadException : public Exception {
  public:
    using Exception::Exception;
};

// The main thread is the first thread that uses this layer, until another one calls Claim.
class MainThread {
  public:
    static void Claim() { _main = &_here; }
    // Whether the caller runs on the main thread.
    static bool IsThis() {
        const char* main = _main.load(std::memory_order_relaxed);
        if (!main) Claim();
        return !main || main == &_here;
    }
    // Throws a WrongThreadException on any other thread.
    static void Check() {
        if (!IsThis()) [[unlikely]]
            Fail();
    }

  private:
    [[noreturn]] static void Fail();

    // Has another address on each thread, which identifies the thread.
    static inline thread_local char _here = 0;
    static inline std::atomic<const char*> _main = nullptr;
};

template <class T> class Asset;
template <class T> class Ref;

class Thing {
  public:
    virtual ~Thing();
    Thing& operator=(const Thing&) = delete;

    // Unique: no other thing ever gets the same number.
    std::uint64_t Id() const { return _id; }
    bool Exists() const { return _slot->Id == _id; }

    // All things of type T that exist, or of types derived from it.
    template <class T> static std::vector<Ref<T>> Existing() {
        std::vector<Ref<T>> all;
        ForEach([&](Thing* thing) {
            if (T* found = dynamic_cast<T*>(thing)) all.emplace_back(found);
        });
        return all;
    }
    // The number of things of type T that exist. Tests use it to find leaks.
    template <class T> static int Count() {
        int count = 0;
        ForEach([&](Thing* thing) { count += dynamic_cast<T*>(thing) != nullptr; });
        return count;
    }

  protected:
    Thing();
    Thing(const Thing&) : Thing() {}  // a copy gets an id of its own
    // From now on, Exists() is false, and so are all handles to this thing.
    void MarkDestroyed();

  private:
    template <class T> friend class Ref;
    friend void Destroy(const Ref<Thing>& thing);

    // Does the work of Destroy(): calls MarkDestroyed, and has the memory released as soon as possible.
    virtual void DestroyNow() = 0;

    // Handles look here to find out whether a thing still exists: it does as long as its slot contains its
    // id. Handles may outlive the thing, so slots are never freed, but used again for later things.
    struct Slot {
        std::atomic<std::uint64_t> Id;  // 0 while the slot is unused
        Thing* Occupant;
    };
    struct Registry;
    static void ForEach(const std::function<void(Thing*)>& visit);

    Slot* _slot;
    std::uint64_t _id;
};

// Throws a GoneException for the use of a destroyed thing, or of an empty handle. `type` is the type of the
// thing, or of a pointer to it.
[[noreturn]] void ThrowGone(const std::type_info& type, bool wasDestroyed);

// Refers to a thing without keeping it alive. `if (reference)` checks whether the thing still exists, on any
// thread. If it does not, using the reference throws a GoneException.
template <class T> class Ref {
  public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(T* thing) : _thing(thing) {
        if (!thing) return;
        _slot = thing->_slot;
        _id = thing->_id;
    }
    template <std::derived_from<T> D>
    Ref(const Ref<D>& other) : _thing(other._thing), _slot(other._slot), _id(other._id) {}
    template <std::derived_from<T> D> Ref(const Asset<D>& asset) : Ref(asset._thing.get()) {}

    explicit operator bool() const { return _slot && _slot->Id == _id; }
    T* operator->() const { return &**this; }
    T& operator*() const {
        MainThread::Check();
        if (!*this) [[unlikely]]
            ThrowGone(typeid(T*), _id != 0);  // not typeid(T), because T may only be declared here
        return *_thing;
    }
    // Returns nullptr for an empty reference, but throws if the thing was destroyed. For optional parameters.
    T* OrNull() const { return _id == 0 ? nullptr : &**this; }
    // References without an existing thing, be they empty or not, are equal to each other.
    bool operator==(const Ref& other) const { return *this ? _id == other._id : !other; }
    std::uint64_t Id() const { return _id; }

  private:
    template <class> friend class Ref;
    T* _thing = nullptr;
    const Thing::Slot* _slot = nullptr;
    std::uint64_t _id = 0;
};

// Destroys an object with all its components and children, a single component, or an asset. No handle can use
// them from now on. At the end of the frame, components get their last callbacks and their memory is
// released. Does nothing if the thing does not exist.
void Destroy(const Ref<Thing>& thing);

// The base class of meshes, textures, materials, clips and fonts. An asset exists until no Asset handle holds
// it any more, or until Destroy().
class AssetThing : public Thing {
  private:
    void DestroyNow() override {
        MarkDestroyed();
        FreeData();
    }
    // Frees the memory of the asset's content. Called by Destroy, because handles may keep the object itself
    // for long.
    virtual void FreeData() = 0;
};

// Holds an asset and keeps it alive. A handle to a destroyed asset behaves like an empty one.
template <class T> class Asset {
  public:
    Asset() = default;
    Asset(std::nullptr_t) {}
    explicit Asset(std::shared_ptr<T> thing) : _thing(std::move(thing)) {}
    template <std::derived_from<T> D> Asset(const Asset<D>& other) : _thing(other._thing) {}

    explicit operator bool() const { return _thing && _thing->Exists(); }
    T* operator->() const { return &**this; }
    T& operator*() const {
        MainThread::Check();
        if (!*this) [[unlikely]]
            ThrowGone(typeid(T*), _thing != nullptr);
        return *_thing;
    }
    bool operator==(const Asset& other) const { return *this ? _thing == other._thing : !other; }
    std::uint64_t Id() const { return _thing ? _thing->Id() : 0; }
    bool HasOneOwner() const { return _thing.use_count() == 1; }

    // Converts the handle to a more specific type. Returns an empty handle if the asset has another type.
    template <class D> Asset<D> As() const { return Asset<D>(std::dynamic_pointer_cast<D>(_thing)); }

  private:
    template <class> friend class Asset;
    template <class> friend class Ref;
    std::shared_ptr<T> _thing;
};

// Makes an asset: Make<Mesh>("road").
template <class T, class... A> Asset<T> Make(A&&... arguments) {
    MainThread::Check();
    return Asset<T>(std::make_shared<T>(std::forward<A>(arguments)...));
}

}  // namespace Velmora::Platform
