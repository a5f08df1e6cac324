#include "platform/scene/SceneObject.h"

#include <algorithm>

#include "platform/scene/Scene.h"

namespace Velmora::Platform {

// ---- Components

Ref<SceneObject> Component::Object() const { return _object; }

void Component::SetEnabled(bool enabled) {
    MainThread::Check();
    if (!Exists()) throw GoneException("used after it was destroyed");
    _enabled = enabled;
    if (_object) _object->UpdateComponent(*this);
}

Ref<RunningCoroutine> Component::RunCoroutine(Coroutine steps, std::shared_ptr<void> keeps) {
    MainThread::Check();
    Scene& scene = Scene::Get();
    auto& running = scene.WithRoutines;
    if (std::ranges::find(running, this) == running.end()) running.push_back(this);
    const auto routine =
        std::make_shared<RunningCoroutine>(std::move(steps), std::move(keeps), scene.FramesBegun);
    _routines.push_back(routine);
    routine->Continue();
    return routine.get();
}

void RunningCoroutine::Continue() {
    if (_isRunning) return;  // it waits for what it is in the middle of
    _isRunning = true;
    Scene::CallAndLogErrors("routine", [this] { _steps.Resume(); });
    _isRunning = false;
    if (_steps.IsDone()) Bury();
}

// ---- Objects

Ref<SceneObject> SceneObject::Create(std::string name, const Ref<SceneObject>& parent) {
    MainThread::Check();
    auto made = std::make_unique<SceneObject>(std::move(name));
    SceneObject* object = made.get();
    object->_parent = parent.OrNull();
    object->_inTree = !parent || parent->_inTree;
    object->Siblings().push_back(std::move(made));
    return object;
}

std::vector<std::unique_ptr<SceneObject>>& SceneObject::Siblings() const {
    return _parent ? _parent->_children : Scene::Get().Roots;
}

std::unique_ptr<SceneObject> SceneObject::Detach() {
    auto& siblings = Siblings();
    const auto place = std::ranges::find(siblings, this, &std::unique_ptr<SceneObject>::get);
    std::unique_ptr<SceneObject> self = std::move(*place);
    siblings.erase(place);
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
    Moved();
    UpdateActive();
}

void SceneObject::SetSiblingIndex(std::size_t n) {
    std::unique_ptr<SceneObject> self = Detach();
    auto& siblings = Siblings();
    siblings.insert(siblings.begin() + static_cast<std::ptrdiff_t>(std::min(n, siblings.size())),
                    std::move(self));
}

void SceneObject::SetActive(bool active) {
    _active = active;
    UpdateActive();
}

// Tells components whose state changes. Their calls may change the tree, so only what still exists is told.
void SceneObject::UpdateActive() {
    const bool inTree = _active && (!_parent || _parent->_inTree);
    if (inTree == _inTree) return;
    _inTree = inTree;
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
    if (_inTree && !component._woken) {
        component._woken = true;
        Scene::CallAndLogErrors("OnFirstActive", [&] { component.OnFirstActive(); });
        if (!component.Exists()) return;
    }
    const bool on = component._enabled && _inTree;
    if (on == component._on) return;
    component._on = on;
    if (on)
        Scene::CallAndLogErrors("OnEnabled", [&] { component.OnEnabled(); });
    else
        Scene::CallAndLogErrors("OnDisabled", [&] { component.OnDisabled(); });
}

void SceneObject::Attach(std::unique_ptr<Component> component, const Traits& traits) {
    MainThread::Check();
    if (!Exists()) throw GoneException("used after it was destroyed");
    Component& added = *component;
    added._object = this;
    added._steps = traits.Steps;
    added._lateOrder = traits.LateOrder;
    added._copy = traits.Copy;
    _components.push_back(std::move(component));
    Scene::Get().Add(added);
    UpdateComponent(added);
}

// ---- Destruction

void SceneObject::BuryTree() {
    for (const auto& component : _components) component->Bury();
    for (const auto& child : _children) child->BuryTree();
    Bury();
}

void SceneObject::Die() {
    BuryTree();
    Scene::Get().BuriedObjects.push_back(Detach());
}

// A survivor below one that goes becomes an object without a parent.
void SceneObject::SaveSurvivors() {
    for (std::size_t i = _children.size(); i-- > 0;)
        if (_children[i]->_survives)
            _children[i]->SetParent({});
        else
            _children[i]->SaveSurvivors();
}

void Component::Die() {
    Bury();
    auto& siblings = _object->_components;
    const auto place = std::ranges::find(siblings, this, &std::unique_ptr<Component>::get);
    Scene::Get().BuriedComponents.push_back(std::move(*place));
    siblings.erase(place);
}

// ---- Copies

std::unique_ptr<SceneObject> SceneObject::CopyTree(CopyMap& map) const {
    auto copy = std::make_unique<SceneObject>(Name);
    map._copies[Id()] = copy.get();
    copy->Layer = Layer;
    copy->_active = _active;
    copy->_inTree = false;  // until it has its place
    copy->_position = _position, copy->_rotation = _rotation, copy->_scale = _scale;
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
    tree->ForEach([&](Component& component) { component.Retarget(map); });
    // Nobody knew of it until here, where nothing can fail any more.
    SceneObject* copy = tree.get();
    copy->_parent = newParent;
    copy->Siblings().push_back(std::move(tree));
    copy->ForEach([](Component& component) { Scene::Get().Add(component); });
    copy->UpdateActive();
    return copy;
}

Component::Component(const Component& other)
    : Thing(other),
      _enabled(other._enabled),
      _steps(other._steps),
      _lateOrder(other._lateOrder),
      _copy(other._copy) {}

// ---- Place

void SceneObject::Moved() {
    if (!_isCurrent) return;  // then nothing below is current
    _isCurrent = false;
    for (const auto& child : _children) child->Moved();
}

const Mat4& SceneObject::ToWorld() const {
    if (!_isCurrent) {
        _toWorld = Mat4::Placement(_position, _rotation, _scale);
        if (_parent) _toWorld = _parent->ToWorld() * _toWorld;
        _isCurrent = true;
    }
    return _toWorld;
}

void SceneObject::SetLocalPosition(const Vec3& position) {
    _position = position;
    Moved();
}
void SceneObject::SetLocalRotation(const Quat& rotation) {
    _rotation = rotation;
    Moved();
}
void SceneObject::SetLocalScale(const Vec3& scale) {
    _scale = scale;
    Moved();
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
