// The scene: a tree of objects with position, rotation and scale, and the components that make them do
// things:
//
//     #include "platform/core/Time.h"
//
//     class Spin : public Component {
//       public:
//         float DegreesPerSecond = 90;
//         void Update() override {
//             Object()->Rotate(Quat::AngleAxis(DegreesPerSecond * Time::Delta(), Vec3::Up()));
//         }
//     };
//
//     auto wheel = SceneObject::Create("wheel", car);
//     wheel->Add<Spin>()->DegreesPerSecond = 720;
//
// Main thread only.
#pragma once

#include <array>
#include <cstddef>
#include <functional>
#include <limits>
#include <map>
#include <string>
#include <string_view>
#include <typeinfo>
#include <vector>

#include "platform/core/Math.h"
#include "platform/core/Thing.h"
#include "platform/scene/Coroutine.h"

namespace Velmora::Platform {

class Scene;
class SceneObject;

// After SceneObject::Copy has copied a tree, this finds the copy of each of its objects and components.
class CopyMap {
  public:
    // If the reference is to something in the original tree, changes it to the copy.
    template <class T> void Redirect(Ref<T>& reference) const {
        if (!reference) return;
        if (const auto copy = _copies.find(reference.Id()); copy != _copies.end())
            reference = Ref<T>(static_cast<T*>(copy->second));
    }

  private:
    friend class SceneObject;
    std::map<std::uint64_t, Thing*> _copies;  // by the id of the original
};

// Does the same as dynamic_cast<T*>(thing), but remembers the result for each class, because dynamic_cast is
// slow.
template <class T> T* CastTo(Thing* thing) {
    struct Result {
        const std::type_info* Class;
        std::ptrdiff_t Offset;
    };
    constexpr std::ptrdiff_t none = std::numeric_limits<std::ptrdiff_t>::min();
    static std::array<Result, 64> results{};
    const std::type_info* type = &typeid(*thing);
    char* start = reinterpret_cast<char*>(thing);
    Result& result =
        results[reinterpret_cast<std::uintptr_t>(type) / alignof(std::type_info) % results.size()];
    if (result.Class != type) {
        T* found = dynamic_cast<T*>(thing);
        result = {type, found ? reinterpret_cast<char*>(found) - start : none};
    }
    return result.Offset == none ? nullptr : reinterpret_cast<T*>(start + result.Offset);
}

// A part of a SceneObject that makes it do something. Derive from it and override the callbacks that you
// need. If a callback throws, the error is logged, and everything else goes on.
class Component : public Thing {
  public:
    ~Component() override;
    Ref<SceneObject> Object() const;
    bool IsEnabled() const { return _isEnabled; }
    void SetEnabled(bool enabled);
    // Whether the component works: it is enabled, and its object and all objects above it are active.
    bool IsOn() const { return _isOn; }

    // Runs a coroutine (see Coroutine.h): up to its first co_await immediately, then once in each frame,
    // while the component is on.
    Ref<RunningCoroutine> RunCoroutine(Coroutine coroutine) {
        return RunCoroutine(std::move(coroutine), nullptr);
    }
    // Runs a lambda that is a coroutine. Its captures live as long as the coroutine.
    template <std::invocable F> Ref<RunningCoroutine> RunCoroutine(F function) {
        const auto kept = std::make_shared<F>(std::move(function));
        return RunCoroutine((*kept)(), kept);
    }

    // ---- Callbacks, in the order in which a component first gets them

    // Called once, when the object is active for the first time, even if the component itself is disabled. If
    // the object is active already, Add calls this and OnEnabled, so fields that are set after Add have their
    // values only in Start.
    virtual void OnFirstActive() {}
    virtual void OnEnabled() {}   // called when IsOn() becomes true
    virtual void OnDisabled() {}  // called when IsOn() becomes false
    // Start is called once, before the first Update. Start, Update, LateUpdate and DrawGui are only called
    // while IsOn() is true.
    virtual void Start() {}
    virtual void Update() {}  // called in every frame
    // Called in every frame after all updates and coroutines. Components are called in the order of their
    // `static constexpr int LateOrder`; if a type does not define it, it is 0.
    virtual void LateUpdate() {}
    // Called in every frame. It can use the functions of Gui.h to draw over everything else.
    virtual void DrawGui() {}
    // Called at the end of the frame in which the component was destroyed, if OnFirstActive was called. Its
    // object may not exist any more.
    virtual void OnDestroyed() {}

    // Called on each component of a copied tree. Use CopyMap::Redirect for each reference that may point into
    // the tree.
    virtual void Retarget(const CopyMap&) {}

  protected:
    Component() = default;
    Component(const Component& other);

  private:
    friend class Scene;
    friend class SceneObject;
    void DestroyNow() override;
    Ref<RunningCoroutine> RunCoroutine(Coroutine coroutine, std::shared_ptr<void> captures);

    SceneObject* _object = nullptr;
    bool _isEnabled = true, _isOn = false;
    bool _wasActive = false;   // OnFirstActive has been called
    bool _isStarted = false;   // Start has been called, or the class does not override it
    unsigned _overridden = 0;  // the callbacks that the class overrides: a combination of Callbacks
    int _lateOrder = 0;
    // Copies the component. It is nullptr if the class cannot be copied.
    Component* (*_copy)(const Component&) = nullptr;
    std::vector<std::shared_ptr<RunningCoroutine>> _coroutines;
};

// An object of the scene. Objects without a parent are the roots of the scene.
class SceneObject : public Thing {
  public:
    static Ref<SceneObject> Create(std::string name = "", const Ref<SceneObject>& parent = {});
    // Returns an active object of that name, or an empty reference.
    static Ref<SceneObject> Find(std::string_view name);
    // Copies this object with all its components and children, and puts the copy below `parent`. Assets are
    // not copied, but shared. Throws if one of the components cannot be copied.
    Ref<SceneObject> Copy(const Ref<SceneObject>& parent);

    std::string Name;
    int Layer = 0;  // 0 to 31; cameras draw some layers only (Camera::LayerMask)

    Ref<SceneObject> Parent() const { return _parent; }
    // Moves this object below another one, or makes it a root. Position, rotation and scale relative to the
    // parent stay as they are.
    void SetParent(const Ref<SceneObject>& parent);
    // Changes the order of the parent's children. On a canvas, child 0 is drawn first, below all others.
    void SetSiblingIndex(std::size_t index);
    std::size_t ChildCount() const { return _children.size(); }
    Ref<SceneObject> Child(std::size_t i) const { return _children.at(i).get(); }
    // Returns the first child of that name, or an empty reference.
    Ref<SceneObject> Child(std::string_view name) const;

    // What SetActive has set. The object works only if all objects above it are active, too (IsActiveInTree).
    bool IsActive() const { return _isActive; }
    bool IsActiveInTree() const { return _isActiveInTree; }
    void SetActive(bool active);
    // Keeps this object and all below it when another scene is loaded. If its parent disappears with the old
    // scene, the object becomes a root, and its local position is then its position in the world. It is still
    // destroyed if Destroy is called for an object above it.
    void SurviveLoads() { _survivesLoads = true; }

    // ---- Components

    // Creates a component with these arguments and adds it. If its class has a std::vector of unique
    // pointers, this only compiles if the class deletes its copy constructor. Then it also has to declare the
    // constructor that it needs:
    //     Shop() = default;
    //     Shop(const Shop&) = delete;
    template <std::derived_from<Component> T, class... A> Ref<T> Add(A&&... arguments) {
        auto component = std::make_unique<T>(std::forward<A>(arguments)...);
        const Ref<T> added = component.get();
        Attach(std::move(component), Traits::Of<T>());
        return added;
    }
    // Returns this object's first component of type T, or an empty reference.
    template <class T> Ref<T> Get() const {
        for (const auto& component : _components)
            if (T* found = CastTo<T>(component.get()); found && component->Exists()) return found;
        return {};
    }
    // Calls use(T&) for each component of type T on this object, but not on its children. `use` may add and
    // destroy components, but the one after a destroyed component may be skipped.
    template <class T, class F> void ForEachComponent(F use) const {
        for (std::size_t i = 0; i < _components.size(); ++i)
            if (T* found = CastTo<T>(_components[i].get()); found && found->Exists()) use(*found);
    }
    // Returns the components of type T on this object and all below it, parents before children.
    template <class T> std::vector<Ref<T>> GetAll(bool inactiveToo = true) const {
        std::vector<Ref<T>> found;
        ForEachInTree([&](Component& component) {
            if (!inactiveToo && !component.Object()->IsActiveInTree()) return;
            if (T* match = CastTo<T>(&component)) found.emplace_back(match);
        });
        return found;
    }

    // ---- Position, rotation and scale. "Local" means relative to the parent; all other values are in world
    // space.

    const Vec3& LocalPosition() const { return _position; }
    const Quat& LocalRotation() const { return _rotation; }
    const Vec3& LocalScale() const { return _scale; }
    void SetLocalPosition(const Vec3& position);
    void SetLocalRotation(const Quat& rotation);
    void SetLocalScale(const Vec3& scale);

    Vec3 Position() const { return ToWorld().Translation(); }
    Quat Rotation() const;
    void SetPosition(const Vec3& position);
    void SetRotation(const Quat& rotation);
    // Rotates about the object's own axes.
    void Rotate(const Quat& rotation) { SetLocalRotation(Normalised(_rotation * rotation)); }
    Vec3 Right() const { return Rotation() * Vec3::Right(); }
    Vec3 Up() const { return Rotation() * Vec3::Up(); }
    Vec3 Forward() const { return Rotation() * Vec3::Forward(); }
    Vec3 WorldScale() const;  // the product of the scales from the root to here, with their signs

    // The matrix and the functions below convert positions and directions between this object's own space and
    // world space. The scale changes the length of vectors, but not of directions.
    const Mat4& ToWorld() const;
    Vec3 PointToWorld(const Vec3& p) const { return ToWorld().TransformPoint(p); }
    Vec3 VectorToWorld(const Vec3& v) const { return ToWorld().TransformVector(v); }
    Vec3 DirectionToWorld(const Vec3& d) const { return Rotation() * d; }
    Vec3 PointToLocal(const Vec3& p) const { return Inverse(ToWorld()).TransformPoint(p); }
    Vec3 DirectionToLocal(const Vec3& d) const { return Inverse(Rotation()) * d; }

    // What the scene has to know about a component's class. Add<T> determines it at compile time.
    struct Traits {
        unsigned Overridden;                   // a combination of Callbacks
        int LateOrder;                         // the class's LateOrder, or 0
        Component* (*Copy)(const Component&);  // nullptr if the class cannot be copied

        template <class T> static Traits Of();
    };
    void Attach(std::unique_ptr<Component> component, const Traits& traits);  // used by Add

    SceneObject* FindBelow(std::string_view name) const;               // used by Find
    explicit SceneObject(std::string name) : Name(std::move(name)) {}  // use Create instead

  private:
    friend class Scene;
    friend class Component;
    void DestroyNow() override;

    // Calls f for each component of this object and of all below it.
    template <class F> void ForEachInTree(F f) const {
        for (const auto& component : _components)
            if (component->Exists()) f(*component);
        for (const auto& child : _children) child->ForEachInTree(f);
    }
    std::vector<std::unique_ptr<SceneObject>>& Siblings() const;  // the list that owns this object
    std::unique_ptr<SceneObject> Detach();                        // removes this object from Siblings()
    std::unique_ptr<SceneObject> CopyTree(CopyMap& map) const;
    void MarkTreeDestroyed();
    // Turns those objects below this one that survive loads into roots of the scene.
    void DetachSurvivors();
    void UpdateActive();
    // Updates Component::IsOn and sends the callbacks that follow from it.
    void UpdateComponent(Component& component);
    // Marks _toWorld as outdated, here and in all objects below.
    void InvalidateToWorld();

    SceneObject* _parent = nullptr;
    std::vector<std::unique_ptr<SceneObject>> _children;
    std::vector<std::unique_ptr<Component>> _components;
    bool _isActive = true, _isActiveInTree = true, _survivesLoads = false;

    Vec3 _position, _scale = Vec3::One();
    Quat _rotation;
    mutable Mat4 _toWorld;
    mutable bool _isToWorldValid = false;
};

inline Ref<SceneObject> Component::Object() const { return _object; }

// The scenes of the app. Each is a function that creates the objects of the scene.
class Scenes {
  public:
    // Returns the number of the new scene.
    static int Add(std::function<void()> build);
    static int Active();  // the number of the scene that was loaded last
    // At the end of this frame, destroys all objects except those with SurviveLoads, and builds the scene.
    static void Load(int number);
};

// ---- How Add<T> determines which callbacks T overrides

namespace Callbacks {
enum : unsigned { Start = 1, Update = 2, Late = 4, Gui = 8 };
}

// True if T overrides this function of Component. Then &T::member does not point to a member of Component, or
// is invalid because T's own function is private or overloaded. The first operand makes sure that Component
// has such a function, because `requires` alone would accept a misspelt name.
#define OVERRIDES(member)              \
    (sizeof(&Component::member) > 0 && \
     !requires { requires std::is_same_v<decltype(&T::member), void (Component::*)()>; })

template <class T> SceneObject::Traits SceneObject::Traits::Of() {
    constexpr bool updates = OVERRIDES(Update), late = OVERRIDES(LateUpdate), starts = OVERRIDES(Start),
                   draws = OVERRIDES(DrawGui);
    Traits traits{(updates ? Callbacks::Update : 0u) | (late ? Callbacks::Late : 0u) |
                      (starts ? Callbacks::Start : 0u) | (draws ? Callbacks::Gui : 0u),
                  0, nullptr};
    if constexpr (requires { T::LateOrder; }) traits.LateOrder = T::LateOrder;
    if constexpr (std::is_copy_constructible_v<T>)
        traits.Copy = [](const Component& component) -> Component* {
            return new T(static_cast<const T&>(component));
        };
    return traits;
}
#undef OVERRIDES

}  // namespace Velmora::Platform
