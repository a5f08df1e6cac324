#include "platform/scene/SceneObject.h"

#include <algorithm>
#include <ranges>

#include "platform/scene/Scene.h"

namespace Velmora::Platform {

// ---- Components

// The scene normally forgets a component before its destructor runs. But a constructor that throws may have
// started a coroutine before, and a destructor may start one.
Component::~Component() {
    if (!_coroutines.empty()) std::erase(Scene::Get().WithCoroutines, this);
}

void Component::SetEnabled(bool enabled) {
    MainThread::Check();
    if (!Exists()) ThrowGone(typeid(*this), true);
    _isEnabled = enabled;
    if (_object) _object->UpdateComponent(*this);
}

Ref<RunningCoroutine> Component::RunCoroutine(Coroutine coroutine, std::shared_ptr<void> captures) {
    MainThread::Check();
    Scene& scene = Scene::Get();
    auto& running = scene.WithCoroutines;
    if (std::ranges::find(running, this) == running.end()) running.push_back(this);
    const auto started =
        std::make_shared<RunningCoroutine>(std::move(coroutine), std::move(captures), scene.FramesBegun);
    _coroutines.push_back(started);
    started->Continue(*this);
    return started.get();
}

void RunningCoroutine::Continue(const Component& owner) {
    if (_isRunning) return;  // the coroutine itself has caused this call, for example by running a frame
    _isRunning = true;
    Scene::CallAndLogErrors(owner, "coroutine", [this] { _coroutine.Resume(); });
    _isRunning = false;
    if (_coroutine.IsDone()) MarkDestroyed();
}

// ---- Objects

Ref<SceneObject> SceneObject::Create(std::string name, const Ref<SceneObject>& parent) {
    MainThread::Check();
    auto made = std::make_unique<SceneObject>(std::move(name));
    SceneObject* object = made.get();
    object->_parent = parent.OrNull();
    object->_isActiveInTree = !parent || parent->_isActiveInTree;
    object->Siblings().push_back(std::move(made));
    return object;
}

std::vector<std::unique_ptr<SceneObject>>& SceneObject::Siblings() const {
    return _parent ? _parent->_children : Scene::Get().Roots;
}

std::unique_ptr<SceneObject> SceneObject::Detach() {
    auto& siblings = Siblings();
    const auto entry = std::ranges::find(siblings, this, &std::unique_ptr<SceneObject>::get);
    std::unique_ptr<SceneObject> self = std::move(*entry);
    siblings.erase(entry);
    return self;
}

static SceneObject* FindActive(const std::vector<std::unique_ptr<SceneObject>>& objects,
                               std::string_view name) {
    for (const auto& object : objects) {
        if (!object->IsActiveInTree()) continue;
        if (object->Name == name) return object.get();
        if (SceneObject* below = object->FindBelow(name)) return below;
    }
    return nullptr;
}

SceneObject* SceneObject::FindBelow(std::string_view name) const { return FindActive(_children, name); }

Ref<SceneObject> SceneObject::Find(std::string_view name) {
    MainThread::Check();
    return FindActive(Scene::Get().Roots, name);
}

Ref<SceneObject> SceneObject::Child(std::string_view name) const {
    const auto found =
        std::ranges::find(_children, name, [](const auto& child) -> std::string_view { return child->Name; });
    return found == _children.end() ? nullptr : found->get();
}

void SceneObject::SetParent(const Ref<SceneObject>& parent) {
    SceneObject* const newParent = parent.OrNull();
    for (const SceneObject* above = newParent; above; above = above->_parent)
        if (above == this) throw InvalidOperationException("an object can't be its own parent");
    std::unique_ptr<SceneObject> self = Detach();
    _parent = newParent;
    Siblings().push_back(std::move(self));
    InvalidateToWorld();
    UpdateActive();
}

void SceneObject::SetSiblingIndex(std::size_t n) {
    std::unique_ptr<SceneObject> self = Detach();
    auto& siblings = Siblings();
    siblings.insert(siblings.begin() + static_cast<std::ptrdiff_t>(std::min(n, siblings.size())),
                    std::move(self));
}

void SceneObject::SetActive(bool active) {
    _isActive = active;
    UpdateActive();
}

// Updates _isActiveInTree here and below, and sends the callbacks that follow from it. These callbacks may
// change the tree and destroy parts of it, so this works on copies of the lists, and skips what no longer
// exists.
void SceneObject::UpdateActive() {
    const bool inTree = _isActive && (!_parent || _parent->_isActiveInTree);
    if (inTree == _isActiveInTree) return;
    _isActiveInTree = inTree;
    std::vector<Ref<Component>> components;
    for (const auto& component : _components) components.emplace_back(component.get());
    std::vector<Ref<SceneObject>> children;
    for (const auto& child : _children) children.emplace_back(child.get());
    for (const auto& component : components)
        if (component) UpdateComponent(*component);
    for (const auto& child : children)
        if (child) child->UpdateActive();
}

void SceneObject::UpdateComponent(Component& component) {
    if (_isActiveInTree && !component._wasActive) {
        const Ref<Component> reference = &component;
        component._wasActive = true;
        Scene::CallAndLogErrors(component, "OnFirstActive", [&] { component.OnFirstActive(); });
        // The callback may have destroyed the component or this object, and run a frame, which releases them.
        if (!reference) return;
    }
    const bool on = component._isEnabled && _isActiveInTree;
    if (on == component._isOn) return;
    component._isOn = on;
    if (on)
        Scene::CallAndLogErrors(component, "OnEnabled", [&] { component.OnEnabled(); });
    else
        Scene::CallAndLogErrors(component, "OnDisabled", [&] { component.OnDisabled(); });
}

void SceneObject::Attach(std::unique_ptr<Component> component, const Traits& traits) {
    MainThread::Check();
    if (!Exists()) ThrowGone(typeid(*this), true);
    Component& added = *component;
    added._object = this;
    added._overridden = traits.Overridden;
    added._lateOrder = traits.LateOrder;
    added._copy = traits.Copy;
    _components.push_back(std::move(component));
    Scene::Get().Add(added);
    UpdateComponent(added);
}

// ---- Destruction

void SceneObject::MarkTreeDestroyed() {
    for (const auto& component : _components) component->MarkDestroyed();
    for (const auto& child : _children) child->MarkTreeDestroyed();
    MarkDestroyed();
}

void SceneObject::DestroyNow() {
    MarkTreeDestroyed();
    Scene::Get().DestroyedObjects.push_back(Detach());
}

// A survivor may become active when it leaves its parent, and its callbacks may destroy or move other
// objects. So this works on a copy of the list, and skips those that are no longer children of this object.
void SceneObject::DetachSurvivors() {
    std::vector<Ref<SceneObject>> children;
    for (const auto& child : _children) children.emplace_back(child.get());
    for (const auto& child : children | std::views::reverse) {
        if (!child || child->_parent != this) continue;
        if (child->_survivesLoads)
            child->SetParent({});
        else
            child->DetachSurvivors();
    }
}

void Component::DestroyNow() {
    if (!_object) throw InvalidOperationException("a component can't be destroyed in its constructor");
    MarkDestroyed();
    auto& siblings = _object->_components;
    const auto entry = std::ranges::find(siblings, this, &std::unique_ptr<Component>::get);
    Scene::Get().DestroyedComponents.push_back(std::move(*entry));
    siblings.erase(entry);
}

// ---- Copies

std::unique_ptr<SceneObject> SceneObject::CopyTree(CopyMap& map) const {
    auto copy = std::make_unique<SceneObject>(Name);
    map._copies[Id()] = copy.get();
    copy->Layer = Layer;
    copy->_isActive = _isActive;
    copy->_isActiveInTree = false;  // Copy() changes this when the copy has its parent
    copy->_position = _position;
    copy->_rotation = _rotation;
    copy->_scale = _scale;
    for (const auto& component : _components) {
        if (!component->_copy) throw NotSupportedException("a component of " + Name + " can't be copied");
        std::unique_ptr<Component> twin(component->_copy(*component));
        map._copies[component->Id()] = twin.get();
        twin->_object = copy.get();
        copy->_components.push_back(std::move(twin));
    }
    for (const auto& child : _children) {
        copy->_children.push_back(child->CopyTree(map));
        copy->_children.back()->_parent = copy.get();
    }
    return copy;
}

Ref<SceneObject> SceneObject::Copy(const Ref<SceneObject>& parent) {
    SceneObject* const newParent = parent.OrNull();
    CopyMap map;
    std::unique_ptr<SceneObject> tree = CopyTree(map);
    tree->ForEachInTree([&](Component& component) { component.Retarget(map); });
    // The copy joins the scene only now, so that nothing is left behind if one of the calls above throws.
    const Ref<SceneObject> copy = tree.get();
    copy->_parent = newParent;
    copy->Siblings().push_back(std::move(tree));
    copy->ForEachInTree([](Component& component) { Scene::Get().Add(component); });
    copy->UpdateActive();
    return copy;
}

Component::Component(const Component& other)
    : Thing(other),
      _isEnabled(other._isEnabled),
      _overridden(other._overridden),
      _lateOrder(other._lateOrder),
      _copy(other._copy) {}

// ---- Position, rotation and scale

void SceneObject::InvalidateToWorld() {
    if (!_isToWorldValid) return;  // the matrices of all objects below are invalid, too
    _isToWorldValid = false;
    for (const auto& child : _children) child->InvalidateToWorld();
}

const Mat4& SceneObject::ToWorld() const {
    if (!_isToWorldValid) {
        _toWorld = Mat4::Placement(_position, _rotation, _scale);
        if (_parent) _toWorld = _parent->ToWorld() * _toWorld;
        _isToWorldValid = true;
    }
    return _toWorld;
}

void SceneObject::SetLocalPosition(const Vec3& position) {
    _position = position;
    InvalidateToWorld();
}
void SceneObject::SetLocalRotation(const Quat& rotation) {
    _rotation = rotation;
    InvalidateToWorld();
}
void SceneObject::SetLocalScale(const Vec3& scale) {
    _scale = scale;
    InvalidateToWorld();
}

Quat SceneObject::Rotation() const { return _parent ? _parent->Rotation() * _rotation : _rotation; }

Vec3 SceneObject::WorldScale() const { return _parent ? _parent->WorldScale() * _scale : _scale; }

void SceneObject::SetPosition(const Vec3& position) {
    SetLocalPosition(_parent ? _parent->PointToLocal(position) : position);
}

void SceneObject::SetRotation(const Quat& rotation) {
    SetLocalRotation(_parent ? Inverse(_parent->Rotation()) * rotation : rotation);
}

// ---- Scenes

int Scenes::Add(std::function<void()> build) {
    auto& builders = Scene::Get().Builders;
    builders.push_back(std::move(build));
    return static_cast<int>(builders.size()) - 1;
}

int Scenes::Active() { return Scene::Get().Active; }

void Scenes::Load(int number) {
    MainThread::Check();
    if (number < 0 || number >= static_cast<int>(Scene::Get().Builders.size()))
        throw IndexException("scene " + std::to_string(number));
    Scene::Get().Pending = number;
}

}  // namespace Velmora::Platform
