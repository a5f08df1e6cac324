// The scene: a tree of objects with a place in space, and the components that make them do things.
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

// From a thing to the copy that stands in its place.
class CopyMap {
  public:
    template <class T> void Redirect(Ref<T>& reference) const {
        if (!reference) return;
        if (const auto copy = _copies.find(reference.Id()); copy != _copies.end())
            reference = Ref<T>(static_cast<T*>(copy->second));
    }

  private:
    friend class SceneObject;
    std::map<std::uint64_t, Thing*> _copies;
};

// The thing as a T, or none. A dynamic_cast compares names; the answer for a class is kept.
template <class T> T* CastTo(Thing* thing) {
    struct Answer {
        const std::type_info* Class;
        std::ptrdiff_t Offset;
    };
    constexpr std::ptrdiff_t none = std::numeric_limits<std::ptrdiff_t>::min();
    static std::array<Answer, 64> answers{};
    const std::type_info* type = &typeid(*thing);
    char* start = reinterpret_cast<char*>(thing);
    Answer& answer =
        answers[reinterpret_cast<std::uintptr_t>(type) / alignof(std::type_info) % answers.size()];
    if (answer.Class != type) {
        T* found = dynamic_cast<T*>(thing);
        answer = {type, found ? reinterpret_cast<char*>(found) - start : none};
    }
    return answer.Offset == none ? nullptr : reinterpret_cast<T*>(start + answer.Offset);
}

// Part of an object. Override what is needed; a component that is off, or whose object is inactive, gets no
// call but Destroyed. An error out of a call is logged, and the component is called again in the next frame.
class Component : public Thing {
  public:
    Ref<SceneObject> Object() const;
    bool IsEnabled() const { return _enabled; }
    void SetEnabled(bool enabled);
    // On, and its object active with all above it.
    bool IsOn() const { return _on; }

    // Runs the routine up to its first wait, and from then on once a frame, while the component is on.
    Ref<RunningCoroutine> RunCoroutine(Coroutine steps) { return RunCoroutine(std::move(steps), nullptr); }
    // The same for a lambda, which is kept with all that it has captured.
    template <std::invocable F> Ref<RunningCoroutine> RunCoroutine(F function) {
        const auto kept = std::make_shared<F>(std::move(function));
        return RunCoroutine((*kept)(), kept);
    }

    // In this order: Woken once when its object is first active, Enabled, Start before the first step.
    virtual void OnFirstActive() {}
    virtual void OnEnabled() {}
    virtual void OnDisabled() {}
    virtual void Start() {}
    virtual void Update() {}       // once a frame
    virtual void LateUpdate() {}   // after all of these; a static constexpr int LateOrder sorts them
    virtual void DrawGui() {}      // with the functions of Gui.h, over all else
    virtual void OnDestroyed() {}  // its object is gone by then

    // After a copy of a whole tree: turns references into the tree to the copies.
    virtual void Retarget(const CopyMap&) {}

  protected:
    Component() = default;
    Component(const Component& other);

  private:
    friend class Scene;
    friend class SceneObject;
    void Die() override;
    Ref<RunningCoroutine> RunCoroutine(Coroutine steps, std::shared_ptr<void> keeps);

    SceneObject* _object = nullptr;
    bool _enabled = true, _on = false, _woken = false, _started = false;
    unsigned _steps = 0;  // which of the calls the class overrides
    int _lateOrder = 0;
    Component* (*_copy)(const Component&) = nullptr;
    std::vector<std::shared_ptr<RunningCoroutine>> _routines;
};

class SceneObject : public Thing {
  public:
    static Ref<SceneObject> Create(std::string name = "", const Ref<SceneObject>& parent = {});
    // Any active object of that name.
    static Ref<SceneObject> Find(std::string_view name);
    // This object's whole tree once more; components are copied, assets shared.
    Ref<SceneObject> Copy(const Ref<SceneObject>& parent);

    std::string Name;
    int Layer = 0;

    Ref<SceneObject> Parent() const { return _parent; }
    // Keeps the local placement.
    void SetParent(const Ref<SceneObject>& parent);
    // Makes it the n-th child of its parent; the canvas draws the first one at the bottom.
    void SetSiblingIndex(std::size_t n);
    std::size_t ChildCount() const { return _children.size(); }
    Ref<SceneObject> Child(std::size_t i) const { return _children.at(i).get(); }
    Ref<SceneObject> Child(std::string_view name) const;

    bool IsActive() const { return _active; }        // its own flag
    bool IsActiveInTree() const { return _inTree; }  // with all above it
    void SetActive(bool active);
    // A load of another scene leaves it, and all below it.
    void SurviveLoads() { _survives = true; }

    // ---- Components

    template <std::derived_from<Component> T, class... A> Ref<T> Add(A&&... arguments) {
        auto component = std::make_unique<T>(std::forward<A>(arguments)...);
        T* added = component.get();
        Attach(std::move(component), Traits::Of<T>());
        return added;
    }
    // The first of that type, or none.
    template <class T> Ref<T> Get() const {
        for (const auto& component : _components)
            if (T* found = CastTo<T>(component.get()); found && component->Exists()) return found;
        return {};
    }
    // Calls use(T&) for all of that type on this object alone; it may add and destroy others.
    template <class T, class F> void ForEachComponent(F use) const {
        for (std::size_t i = 0; i < _components.size(); ++i)
            if (T* found = CastTo<T>(_components[i].get()); found && found->Exists()) use(*found);
    }
    // On this object and below it, parents before children.
    template <class T> std::vector<Ref<T>> GetAll(bool inactiveToo = true) const {
        std::vector<Ref<T>> found;
        ForEach([&](Component& component) {
            if (!inactiveToo && !component.Object()->IsActiveInTree()) return;
            if (T* match = CastTo<T>(&component)) found.emplace_back(match);
        });
        return found;
    }

    // ---- Place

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
    void Rotate(const Quat& rotation) { SetLocalRotation(_rotation * rotation); }
    Vec3 Right() const { return Rotation() * Vec3::Right(); }
    Vec3 Up() const { return Rotation() * Vec3::Up(); }
    Vec3 Forward() const { return Rotation() * Vec3::Forward(); }
    Vec3 WorldScale() const;  // with its signs

    const Mat4& ToWorld() const;
    Vec3 PointToWorld(const Vec3& p) const { return ToWorld().TransformPoint(p); }
    Vec3 VectorToWorld(const Vec3& v) const { return ToWorld().TransformVector(v); }
    Vec3 DirectionToWorld(const Vec3& d) const { return Rotation() * d; }
    Vec3 PointToLocal(const Vec3& p) const { return Inverse(ToWorld()).TransformPoint(p); }
    Vec3 DirectionToLocal(const Vec3& d) const { return Inverse(Rotation()) * d; }

    // What the class of a component needs; Add finds it out.
    struct Traits {
        unsigned Steps;
        int LateOrder;
        Component* (*Copy)(const Component&);

        template <class T> static Traits Of();
    };
    void Attach(std::unique_ptr<Component> component, const Traits& traits);

    SceneObject* FindBelow(std::string_view name) const;
    // For Create.
    explicit SceneObject(std::string name) : Name(std::move(name)) {}

  private:
    friend class Scene;
    friend class Component;
    void Die() override;

    template <class F> void ForEach(F f) const {
        for (const auto& component : _components)
            if (component->Exists()) f(*component);
        for (const auto& child : _children) child->ForEach(f);
    }
    std::vector<std::unique_ptr<SceneObject>>& Siblings() const;
    std::unique_ptr<SceneObject> Detach();
    std::unique_ptr<SceneObject> CopyTree(CopyMap& map) const;
    void BuryTree();
    void SaveSurvivors();
    void UpdateActive();
    void UpdateComponent(Component& component);
    void Moved();

    SceneObject* _parent = nullptr;
    std::vector<std::unique_ptr<SceneObject>> _children;
    std::vector<std::unique_ptr<Component>> _components;
    bool _active = true, _inTree = true, _survives = false;

    Vec3 _position, _scale = Vec3::One();
    Quat _rotation;
    mutable Mat4 _toWorld;
    mutable bool _isCurrent = false;
};

// The numbered scenes of the app. A load destroys all objects but the survivors, and then builds the new
// scene.
class Scenes {
  public:
    static int Add(std::function<void()> build);  // gives its number
    static int Active();
    static void Load(int number);  // at the end of the frame
};

// ---- How Add knows what a class overrides

namespace StepKinds {
enum : unsigned { Start = 1, Update = 2, Late = 4, Gui = 8 };
}

// A member that T inherits still belongs to Component. One that is private or has overloads cannot be asked
// for; then T has its own.
#define OVERRIDES(member) \
    (!requires { requires std::is_same_v<decltype(&T::member), void (Component::*)()>; })

template <class T> SceneObject::Traits SceneObject::Traits::Of() {
    constexpr bool updates = OVERRIDES(Update), late = OVERRIDES(LateUpdate), starts = OVERRIDES(Start),
                   draws = OVERRIDES(DrawGui);
    Traits traits{(updates ? StepKinds::Update : 0u) | (late ? StepKinds::Late : 0u) |
                      (starts ? StepKinds::Start : 0u) | (draws ? StepKinds::Gui : 0u),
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
