#include "platform/scene/Scene.h"

#include <algorithm>
#include <map>
#include <string>
#include <utility>

#include "base/Log.h"
#include "platform/core/Time.h"

namespace Velmora::Platform {

Scene& Scene::Get() {
    static Scene scene;
    return scene;
}

// What fails in every frame is told once, and then counted.
void Scene::Report(const char* what, const char* error) {
    struct Failure {
        double Last = 0, Told = 0;
        int Since = 0;  // it was told
    };
    static thread_local std::map<std::string, Failure> failures;
    constexpr std::size_t most = 100;
    if (failures.size() >= most) failures.clear();
    constexpr double pause = 10;
    const std::string line = std::string(what) + ": " + error;
    const double now = Time::Real();
    const auto [found, isNew] = failures.try_emplace(line);
    Failure& failure = found->second;
    if (isNew || now - std::exchange(failure.Last, now) > pause) {
        failure = {now, now, 0};
        Log::Error(line);
    } else if (++failure.Since; now - failure.Told > pause) {
        Log::Warning(line + ", " + std::to_string(std::exchange(failure.Since, 0)) + " times more");
        failure.Told = now;
    }
}

void Scene::Add(Component& component) {
    component._started = !(component._steps & StepKinds::Start);
    _added.push_back(&component);
}

// Late steps stand by their order, equal ones in order of creation.
void Scene::TakeAdded() {
    for (Component* component : std::exchange(_added, {})) {
        const unsigned steps = component->_steps;
        if (steps & StepKinds::Start) _starting.push_back(component);
        if (steps & StepKinds::Update) _updating.push_back(component);
        if (steps & StepKinds::Gui) _drawing.push_back(component);
        if (steps & StepKinds::Late)
            _late.insert(std::ranges::upper_bound(_late, component->_lateOrder, {}, &Component::_lateOrder),
                         component);
    }
}

// What is added meanwhile has its turn in the next frame; what is destroyed stays in the list until its end.
template <class F> void Scene::Step(const std::vector<Component*>& list, const char* what, F call) {
    for (Component* component : list)
        if (component->Exists() && component->_on && component->_started)
            CallAndLogErrors(what, [&] { call(*component); });
}

// One that is off waits until it is on.
void Scene::RunStarts() {
    TakeAdded();
    for (Component* component : _starting) {
        if (!component->Exists() || !component->_on) continue;
        component->_started = true;
        CallAndLogErrors("Start", [&] { component->Start(); });
    }
    std::erase_if(_starting,
                  [](const Component* component) { return component->_started || !component->Exists(); });
}

void Scene::RunUpdates() {
    Step(_updating, "Update", [](Component& component) { component.Update(); });
}

void Scene::RunLateUpdates() {
    Step(_late, "LateUpdate", [](Component& component) { component.LateUpdate(); });
}

void Scene::RunGui(const std::function<void()>& before) {
    Step(_drawing, "Gui", [&](Component& component) {
        before();
        component.DrawGui();
    });
}

void Scene::RunRoutines() {
    for (std::size_t i = 0; i < WithRoutines.size(); ++i) {
        Component& component = *WithRoutines[i];
        if (!component.Exists() || !component._on) continue;
        // One may start others. Those that began in this frame have had their stretch of it.
        for (std::size_t k = 0; k < component._routines.size() && component.Exists(); ++k)
            if (const auto routine = component._routines[k];
                routine->Exists() && routine->_firstFrame != FramesBegun)
                routine->Continue();
        std::erase_if(component._routines, [](const auto& routine) { return !routine->Exists(); });
    }
    std::erase_if(WithRoutines, [](const Component* component) {
        return !component->Exists() || component->_routines.empty();
    });
}

void Scene::End(Component& component) {
    if (component._on) {
        component._on = false;
        CallAndLogErrors("OnDisabled", [&] { component.OnDisabled(); });
    }
    if (component._woken) CallAndLogErrors("OnDestroyed", [&] { component.OnDestroyed(); });
    component._routines.clear();
}

void Scene::EndTree(SceneObject& object) {
    for (const auto& component : object._components) End(*component);
    for (const auto& child : object._children) EndTree(*child);
}

// Nothing that is about to be freed may stand in a list.
void Scene::Forget() {
    for (auto* list : {&_added, &_starting, &_updating, &_late, &_drawing, &WithRoutines})
        std::erase_if(*list, [](const Component* component) { return !component->Exists(); });
}

void Scene::Release() {
    if (BuriedObjects.empty() && BuriedComponents.empty()) return;
    std::vector<std::unique_ptr<SceneObject>> objects;
    std::vector<std::unique_ptr<Component>> components;
    while (!BuriedObjects.empty() || !BuriedComponents.empty()) {
        const std::size_t firstObject = objects.size(), firstComponent = components.size();
        std::ranges::move(std::exchange(BuriedObjects, {}), std::back_inserter(objects));
        std::ranges::move(std::exchange(BuriedComponents, {}), std::back_inserter(components));
        for (std::size_t i = firstComponent; i < components.size(); ++i) End(*components[i]);
        for (std::size_t i = firstObject; i < objects.size(); ++i) EndTree(*objects[i]);
    }
    Forget();
}

// All at once, since there may be very many.
void Scene::BuryRoots(std::size_t first) {
    for (std::size_t i = first; i < Roots.size(); ++i) {
        Roots[i]->BuryTree();
        BuriedObjects.push_back(std::move(Roots[i]));
    }
    Roots.resize(first);
}

void Scene::LoadPending() {
    if (Pending < 0) return;
    Active = std::exchange(Pending, -1);
    std::vector<SceneObject*> old;
    for (const auto& object : Roots) old.push_back(object.get());
    for (SceneObject* object : old)
        if (object->Exists() && !object->_survives) object->SaveSurvivors();
    const auto gone =
        std::ranges::stable_partition(Roots, [](const auto& object) { return object->_survives; });
    BuryRoots(Roots.size() - gone.size());
    Release();
    CallAndLogErrors("scene", Builders[static_cast<std::size_t>(Active)]);
}

void Scene::DestroyAll() {
    Pending = -1;
    // Last calls may make objects, but not for ever.
    for (int round = 0; round < 10 && !Roots.empty(); ++round) {
        BuryRoots(0);
        Release();
    }
}

}  // namespace Velmora::Platform
