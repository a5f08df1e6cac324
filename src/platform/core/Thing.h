// What scene objects, components and assets have in common, and the handles through which everybody holds
// them.
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "base/Errors.h"

namespace Velmora::Platform {

// A destroyed thing was used.
class GoneException : public Exception {
  public:
    using Exception::Exception;
};

// A call that belongs to the main thread came from another one.
class WrongThreadException : public Exception {
  public:
    using Exception::Exception;
};

// The main thread is the one that first touched the layer, or the last that claimed to be it.
class MainThread {
  public:
    static void Claim() { _main = &_here; }
    static bool IsThis() {
        const char* main = _main.load(std::memory_order_relaxed);
        if (!main) Claim();
        return !main || main == &_here;
    }
    static void Check() {
        if (!IsThis()) [[unlikely]]
            Fail();
    }

  private:
    [[noreturn]] static void Fail();

    static inline thread_local char _here = 0;  // its address tells the threads apart
    static inline std::atomic<const char*> _main = nullptr;
};

template <class T> class Asset;
template <class T> class Ref;

class Thing {
  public:
    virtual ~Thing();
    Thing& operator=(const Thing&) = delete;

    // Never given out again.
    std::uint64_t Id() const { return _id; }
    bool Exists() const { return _life->Id == _id; }

    template <class T> static std::vector<Ref<T>> Existing() {
        std::vector<Ref<T>> all;
        ForEach([&](Thing* thing) {
            if (T* found = dynamic_cast<T*>(thing)) all.emplace_back(found);
        });
        return all;
    }
    // How many things of that type exist, for tests.
    template <class T> static int Count() {
        int count = 0;
        ForEach([&](Thing* thing) { count += dynamic_cast<T*>(thing) != nullptr; });
        return count;
    }

  protected:
    Thing();
    // A copy is a thing of its own.
    Thing(const Thing&) : Thing() {}
    // From now on all handles know that it is gone.
    void Bury();

  private:
    template <class T> friend class Ref;
    friend void Destroy(const Ref<Thing>& thing);

    // Buries it, and sees to the release of what it has.
    virtual void Die() = 0;

    // Where handles look. It never goes away: once its thing is gone it serves another one.
    struct Life {
        std::atomic<std::uint64_t> Id;  // 0 without a thing
        Thing* Who;
    };
    struct Registry;
    static void ForEach(const std::function<void(Thing*)>& visit);

    Life* _life;
    std::uint64_t _id;
};

[[noreturn]] void FailGone(bool wasThere);

// Knows a thing without keeping it alive. Using one whose thing is gone throws; as a condition it says
// whether the thing still exists.
template <class T> class Ref {
  public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(T* thing) : _thing(thing) {
        if (thing) _life = thing->_life, _id = thing->_id;
    }
    template <std::derived_from<T> D>
    Ref(const Ref<D>& other) : _thing(other._thing), _life(other._life), _id(other._id) {}
    template <std::derived_from<T> D> Ref(const Asset<D>& asset) : Ref(asset._thing.get()) {}

    explicit operator bool() const { return _life && _life->Id == _id; }
    T* operator->() const { return &**this; }
    T& operator*() const {
        MainThread::Check();
        if (!*this) [[unlikely]]
            FailGone(_id != 0);
        return *_thing;
    }
    // Null for an empty one alone; for what may be left out, but not be gone.
    T* OrNull() const { return _id == 0 ? nullptr : &**this; }
    // All that are empty or gone are equal.
    bool operator==(const Ref& other) const { return *this ? _id == other._id : !other; }
    std::uint64_t Id() const { return _id; }

  private:
    template <class> friend class Ref;
    T* _thing = nullptr;
    const Thing::Life* _life = nullptr;
    std::uint64_t _id = 0;
};

// An object with its components and all below it, a single component, or an asset: gone at once for
// everybody. Last calls of components and the release of their memory follow at the end of the frame. Does
// nothing when the thing is gone already.
void Destroy(const Ref<Thing>& thing);

// A mesh, texture, material, clip or font: lives while somebody holds it or until it is destroyed, whichever
// comes first.
class AssetThing : public Thing {
  private:
    void Die() override {
        Bury();
        Free();
    }
    // Lets go of its data; somebody may hold the empty shell for long.
    virtual void Free() = 0;
};

// Holds an asset. One that was destroyed counts as none.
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
            FailGone(_thing != nullptr);
        return *_thing;
    }
    bool operator==(const Asset& other) const { return *this ? _thing == other._thing : !other; }
    std::uint64_t Id() const { return _thing ? _thing->Id() : 0; }
    bool IsHeldOnce() const { return _thing.use_count() == 1; }

    // The same asset as what it is more exactly, or none.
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
