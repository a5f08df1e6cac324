#include "platform/scene/Scene.h"

#include <algorithm>
#include <map>
#include <string>
#include <utility>

#include "base/Log.h"
#include "base/WorkerPool.h"
#include "platform/core/Time.h"

namespace Velmora::Platform {

Scene& Scene::Get() {
    static Scene scene;
    return scene;
}

// Creates the workers first, so that they outlive the scene at the end of the process. Some of them may wait
// for a silent disk until the destructor of a component stops them.
Scene::Scene() { WorkerPool::Shared(); }

// Marks all objects as destroyed before it releases the first one. Otherwise, a component whose destructor
// destroys its own object, or another one that is just being released, would release that object twice.
Scene::~Scene() {
    // Destructors may create new objects, so this takes several rounds. The limit avoids an endless loop.
    constexpr int mostRounds = 10;
    for (int round = 0; round < mostRounds; ++round) {
        DestroyRoots(0);
        const auto components = std::exchange(DestroyedComponents, {});
        const auto objects = std::exchange(DestroyedObjects, {});
    }
}

// Logs an error when it first occurs. While it goes on, logs every ten seconds how often it has occurred
// since.
void Scene::Report(const std::type_info* componentClass, const char* what, const char* error) {
    struct Failure {
        double Last = 0, LastLogged = 0;  // when the error occurred and when it was logged, as Time::Real
        int Unlogged = 0;                 // how often the error has occurred since it was logged
    };
    static thread_local std::map<std::string, Failure> failures;
    constexpr std::size_t mostFailures = 1000;
    if (failures.size() >= mostFailures) failures.clear();
    constexpr double pause = 10;
    const std::string line = (componentClass ? TypeNameOf(*componentClass) + "." : "") + what + ": " + error;
    const double now = Time::Real();
    const auto [found, isNew] = failures.try_emplace(line);
    Failure& failure = found->second;
    if (isNew || now - std::exchange(failure.Last, now) > pause) {
        failure = {now, now, 0};
        Log::Error(line);
        return;
    }
    ++failure.Unlogged;
    if (now - failure.LastLogged <= pause) return;
    Log::Warning(line + ", " + std::to_string(std::exchange(failure.Unlogged, 0)) + " times more");
    failure.LastLogged = now;
}

void Scene::Add(Component& component) {
    component._isStarted = !(component._overridden & Callbacks::Start);
    _added.push_back(&component);
}

// Adds new components to the lists of those that are called in each frame. The list for LateUpdate is sorted
// by LateOrder; all others are in order of creation.
void Scene::AddToCallLists() {
    for (Component* component : std::exchange(_added, {})) {
        const unsigned overridden = component->_overridden;
        if (overridden & Callbacks::Start) _starting.push_back(component);
        if (overridden & Callbacks::Update) _updating.push_back(component);
        if (overridden & Callbacks::Gui) _withGui.push_back(component);
        if (overridden & Callbacks::Late)
            _late.insert(std::ranges::upper_bound(_late, component->_lateOrder, {}, &Component::_lateOrder),
                         component);
    }
}

// Calls a function for each component that is on and has been started. The list does not change meanwhile:
// new components join it later (AddToCallLists), and destroyed ones stay in it until the end of the frame.
template <class F> void Scene::CallEach(const std::vector<Component*>& list, const char* what, F call) {
    for (Component* component : list)
        if (component->Exists() && component->_isOn && component->_isStarted)
            CallAndLogErrors(*component, what, [&] { call(*component); });
}

// Calls Start for new components. Those that are off keep waiting for it until they are on.
void Scene::RunStarts() {
    AddToCallLists();
    for (Component* component : _starting) {
        if (!component->Exists() || !component->_isOn) continue;
        component->_isStarted = true;
        CallAndLogErrors(*component, "Start", [&] { component->Start(); });
    }
    std::erase_if(_starting,
                  [](const Component* component) { return component->_isStarted || !component->Exists(); });
}

void Scene::RunUpdates() {
    CallEach(_updating, "Update", [](Component& component) { component.Update(); });
}

void Scene::RunLateUpdates() {
    CallEach(_late, "LateUpdate", [](Component& component) { component.LateUpdate(); });
}

void Scene::RunGui(const std::function<void()>& beforeEach) {
    CallEach(_withGui, "DrawGui", [&](Component& component) {
        beforeEach();
        component.DrawGui();
    });
}

void Scene::RunCoroutines() {
    for (std::size_t i = 0; i < WithCoroutines.size(); ++i) {
        // A coroutine may destroy its component, and run a frame, which releases it.
        const Ref<Component> component = WithCoroutines[i];
        if (!component || !component->_isOn) continue;
        // A coroutine may start others. Those that started in this frame have already run up to their first
        // co_await.
        for (std::size_t k = 0; component && k < component->_coroutines.size(); ++k)
            if (const auto coroutine = component->_coroutines[k];
                coroutine->Exists() && coroutine->_firstFrame != FramesBegun)
                coroutine->Continue(*component);
        if (component)
            std::erase_if(component->_coroutines, [](const auto& coroutine) { return !coroutine->Exists(); });
    }
    std::erase_if(WithCoroutines, [](const Component* component) {
        return !component->Exists() || component->_coroutines.empty();
    });
}

void Scene::SendLastCalls(Component& component) {
    if (component._isOn) {
        component._isOn = false;
        CallAndLogErrors(component, "OnDisabled", [&] { component.OnDisabled(); });
    }
    if (component._wasActive) CallAndLogErrors(component, "OnDestroyed", [&] { component.OnDestroyed(); });
    component._coroutines.clear();
}

void Scene::SendLastCallsToTree(SceneObject& object) {
    for (const auto& component : object._components) SendLastCalls(*component);
    for (const auto& child : object._children) SendLastCallsToTree(*child);
}

void Scene::RemoveDestroyedFromLists() {
    for (auto* list : {&_added, &_starting, &_updating, &_late, &_withGui, &WithCoroutines})
        std::erase_if(*list, [](const Component* component) { return !component->Exists(); });
}

void Scene::ReleaseDestroyed() {
    if (DestroyedObjects.empty() && DestroyedComponents.empty()) return;
    std::vector<std::unique_ptr<SceneObject>> objects;
    std::vector<std::unique_ptr<Component>> components;
    while (!DestroyedObjects.empty() || !DestroyedComponents.empty()) {
        const std::size_t firstObject = objects.size();
        const std::size_t firstComponent = components.size();
        std::ranges::move(std::exchange(DestroyedObjects, {}), std::back_inserter(objects));
        std::ranges::move(std::exchange(DestroyedComponents, {}), std::back_inserter(components));
        for (std::size_t i = firstComponent; i < components.size(); ++i) SendLastCalls(*components[i]);
        for (std::size_t i = firstObject; i < objects.size(); ++i) SendLastCallsToTree(*objects[i]);
    }
    RemoveDestroyedFromLists();
}

// Does not call Destroy for each object, because that would search the list of roots every time.
void Scene::DestroyRoots(std::size_t first) {
    for (std::size_t i = first; i < Roots.size(); ++i) {
        Roots[i]->MarkTreeDestroyed();
        DestroyedObjects.push_back(std::move(Roots[i]));
    }
    Roots.resize(first);
}

void Scene::LoadPending() {
    if (Pending < 0) return;
    Active = std::exchange(Pending, -1);
    std::vector<Ref<SceneObject>> old;
    for (const auto& object : Roots) old.emplace_back(object.get());
    for (const auto& object : old)
        if (object && !object->_survivesLoads) object->DetachSurvivors();
    const auto gone =
        std::ranges::stable_partition(Roots, [](const auto& object) { return object->_survivesLoads; });
    DestroyRoots(Roots.size() - gone.size());
    ReleaseDestroyed();
    CallAndLogErrors("scene", Builders[static_cast<std::size_t>(Active)]);
}

void Scene::DestroyAll() {
    Pending = -1;
    // OnDestroyed may create new objects, so this takes several rounds. The limit avoids an endless loop.
    constexpr int mostRounds = 10;
    for (int round = 0; round < mostRounds && !Roots.empty(); ++round) {
        DestroyRoots(0);
        ReleaseDestroyed();
    }
}

}  // namespace Velmora::Platform
