// What the scene keeps for all objects together: the roots, what is to be called in a frame, and what waits
// for its release. For the sources of this room, but for Guard.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "platform/scene/SceneObject.h"

namespace Velmora::Platform {

class Scene {
  public:
    static Scene& Get();

    // Calls a component's functions; an error is logged and stays here.
    template <class F> static void CallAndLogErrors(const char* what, F call) {
        try {
            call();
        } catch (const std::exception& error) {
            Report(what, error.what());
        } catch (...) {
            Report(what, "unknown error");
        }
    }

    void Add(Component& component);
    void RunStarts();
    void RunUpdates();
    void RunRoutines();
    void RunLateUpdates();
    // Calls `before` ahead of each component.
    void RunGui(const std::function<void()>& before);
    // Last calls and memory of what was destroyed, and of what these calls destroy.
    void Release();
    void LoadPending();
    // For the end of the app: all objects, also those that survive loads.
    void DestroyAll();

    std::vector<std::unique_ptr<SceneObject>> Roots;
    std::vector<std::unique_ptr<SceneObject>> BuriedObjects;
    std::vector<std::unique_ptr<Component>> BuriedComponents;
    std::vector<Component*> WithRoutines;
    std::uint64_t FramesBegun = 0;  // what happens between two frames belongs to the first

    std::vector<std::function<void()>> Builders;  // of the numbered scenes
    int Active = 0;
    int Pending = -1;

  private:
    static void Report(const char* what, const char* error);
    template <class F> static void Step(const std::vector<Component*>& list, const char* what, F call);
    void TakeAdded();
    void End(Component& component);
    void EndTree(SceneObject& object);
    void Forget();
    void BuryRoots(std::size_t first);  // from that one on

    std::vector<Component*> _added, _starting, _updating, _late,
        _drawing;  // gone ones leave at the end of the frame
};

}  // namespace Velmora::Platform
