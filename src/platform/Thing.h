// What scene objects, components and assets have in common, and the handles through which everybody holds
// them.
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <memory>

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
    static void Claim();
    static bool IsThis();
    static void Check() {
        if (!IsThis()) [[unlikely]]
            Fail();
    }

  private:
    [[noreturn]] static void Fail();
};

class Thing {
  public:
    virtual ~Thing();
    Thing& operator=(const Thing&) = delete;

    // Never given out again.
    std::uint64_t Id() const { return _life->Id; }
    bool Exists() const { return _life->Exists; }

  protected:
    Thing();
    // A copy is a thing of its own.
    Thing(const Thing&) : Thing() {}
    void Bury() { _life->Exists = false; }

  private:
    template <class T> friend class Ref;
    struct Life {
        std::uint64_t Id;
        std::atomic<bool> Exists = true;
    };
    std::shared_ptr<Life> _life;
};

// Knows a thing without keeping it alive. Using one whose thing is gone throws; as a condition it says
// whether the thing still exists.
template <class T> class Ref {
  public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    Ref(T* thing) : _thing(thing) {
        if (thing) _life = thing->_life;
    }
    template <std::derived_from<T> D> Ref(const Ref<D>& other) : _thing(other._thing), _life(other._life) {}

    explicit operator bool() const { return _life && _life->Exists; }
    T* operator->() const { return &**this; }
    T& operator*() const {
        MainThread::Check();
        if (!*this) throw GoneException(_life ? "used after it was destroyed" : "nothing there");
        return *_thing;
    }
    // The same thing, gone or not; all that are empty or gone equal nothing.
    bool operator==(const Ref& other) const { return *this ? _life == other._life : !other; }
    std::uint64_t Id() const { return _life ? _life->Id : 0; }

  private:
    template <class> friend class Ref;
    T* _thing = nullptr;
    std::shared_ptr<Thing::Life> _life;
};

// A mesh, texture, material, clip or font: lives while somebody holds it or until it is destroyed, whichever
// comes first.
class AssetThing : public Thing {
  public:
    // Its data goes at once; whoever still holds it holds nothing.
    void Destroy() {
        if (!Exists()) return;
        Bury();
        Free();
    }

  protected:
    virtual void Free() = 0;
};

// Holds an asset. One that was destroyed counts as none.
template <class T> class Asset {
  public:
    Asset() = default;
    Asset(std::nullptr_t) {}
    explicit Asset(std::shared_ptr<T> thing) : _thing(std::move(thing)) {}
    template <std::derived_from<T> D> Asset(const Asset<D>& other) : _thing(other._thing) {}
    template <class... A> static Asset Make(A&&... arguments) {
        MainThread::Check();
        return Asset(std::make_shared<T>(std::forward<A>(arguments)...));
    }

    explicit operator bool() const { return _thing && _thing->Exists(); }
    T* operator->() const { return &**this; }
    T& operator*() const {
        MainThread::Check();
        if (!*this) throw GoneException(_thing ? "used after it was destroyed" : "nothing there");
        return *_thing;
    }
    bool operator==(const Asset& other) const { return *this ? _thing == other._thing : !other; }
    std::uint64_t Id() const { return _thing ? _thing->Id() : 0; }
    // A handle that does not keep it.
    Platform::Ref<T> Weak() const { return _thing.get(); }

  private:
    template <class> friend class Asset;
    std::shared_ptr<T> _thing;
};

}  // namespace Velmora::Platform
