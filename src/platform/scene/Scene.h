// The state that all objects of the scene share: the root objects, the lists of components to call in each
// frame, and the destroyed things whose memory is not released yet. Only the engine layer uses this class,
// except CallAndLogErrors, which anyone may use.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <typeinfo>
#include <vector>

#include "platform/scene/SceneObject.h"

namespace Velmora::Platform {

class Scene {
  public:
    static Scene& Get();
    // At the end of the process. Releases all objects without any callbacks.
    ~Scene();

    // Calls a function and logs its exceptions as "what: error". If the same error comes again and again,
    // most repetitions are only counted.
    template <class F> static void CallAndLogErrors(const char* what, F call) {
        CallAndReport(nullptr, what, call);
    }
    // Does the same for a callback of a component. The log line also names its class: "Radar.Update: error".
    template <class F>
    static void CallAndLogErrors(const Component& component, const char* callback, F call) {
        CallAndReport(&typeid(component), callback, call);
    }

    void Add(Component& component);
    // Each of these functions runs one stage of a frame. Frame::Run calls them.
    void RunStarts();
    void RunUpdates();
    void RunCoroutines();
    void RunLateUpdates();
    void RunGui(const std::function<void()>& beforeEach);
    // Sends the last callbacks to everything that was destroyed, and releases its memory. This includes
    // things that these callbacks destroy.
    void ReleaseDestroyed();
    // Loads the scene that Scenes::Load has chosen, if any.
    void LoadPending();
    // Destroys all objects, even those that survive loads. For the end of the app.
    void DestroyAll();

    std::vector<std::unique_ptr<SceneObject>> Roots;
    std::vector<std::unique_ptr<SceneObject>> DestroyedObjects;
    std::vector<std::unique_ptr<Component>> DestroyedComponents;
    std::vector<Component*> WithCoroutines;
    std::uint64_t FramesBegun = 0;

    // The functions given to Scenes::Add. The index is the scene's number.
    std::vector<std::function<void()>> Builders;
    int Active = 0;
    int Pending = -1;  // the number of the scene to load at the end of the frame, or -1

  private:
    Scene();
    // Takes the class and not the component, because the call may destroy the component and release it.
    template <class F>
    static void CallAndReport(const std::type_info* componentClass, const char* what, F& call) {
        try {
            call();
        } catch (const std::exception& error) {
            Report(componentClass, what, error.what());
        } catch (...) {
            Report(componentClass, what, "unknown error");
        }
    }
    static void Report(const std::type_info* componentClass, const char* what, const char* error);
    template <class F> static void CallEach(const std::vector<Component*>& list, const char* what, F call);
    void AddToCallLists();
    // Calls OnDisabled and OnDestroyed, if they are due, and ends the coroutines.
    void SendLastCalls(Component& component);
    void SendLastCallsToTree(SceneObject& object);
    void RemoveDestroyedFromLists();
    void DestroyRoots(std::size_t first);  // the root objects from this index on

    // Components that are not in the lists below yet.
    std::vector<Component*> _added;
    // Components whose Start has not been called yet, and those that override Update, LateUpdate and DrawGui.
    // Destroyed components stay in the last three lists until the end of the frame.
    std::vector<Component*> _starting, _updating, _late, _withGui;
};

}  // namespace Velmora::Platform
