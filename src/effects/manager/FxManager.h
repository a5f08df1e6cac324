// The newer effects, as game logics use them: effects on cars and at any scene object, smoke, and bubbles.
// Also updates and draws them in each frame.
//
//     auto ready = FxManager::Prepare("drift_fire");    // while the game loads
//     ...
//     FxManager::F5E26B0("drift_fire", car, size, findPipe, findLamp, true);
//     FxManager::SetSmoke(FxManager::SmokeOf(car), car->Drifting(), 0);
#pragma once

#include <array>
#include <future>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "effects/cars/FxBubble.h"
#include "effects/cars/FxInstance.h"
#include "platform/scene/Scene.h"

namespace Velmora::World::FxPcSys {

// Main thread only. Names of groups, items and files are case-insensitive. The functions that the game logic
// passes, such as those that find exhaust pipes and lamps, are called in each frame and may show effects
// themselves.
class FxManager : public Platform::Component {
  public:
    // Stands for an effect in the scene. Destroy its object to end the effect.
    using Player = Platform::Ref<EffectPlayer>;
    // Returns the scene object of the lamp, or null if the car has none. The function itself may be empty.
    using LampLookup = std::function<Place()>;
    using Handle = std::shared_ptr<FxHandle>;

    // Returns the only manager. The first call creates it; it exists until the app ends.
    static Platform::Ref<FxManager> I();
    // Returns the time on the effect clock: milliseconds of game time since the start of the app. Never 0.
    static std::uint32_t Now();

    void OnDestroyed() override;

    // Loads all files of a group, or of the effect file of that name, on a worker thread. Effects can be
    // shown without this, but then a frame waits for the disk (FxPreparation.cpp).
    static std::future<void> Prepare(std::string groupOrFile);

    // ---- Effects on a car (FxManager.cpp). The size of the car is its width, length and height

    // Shows all effects of a group on a car, and returns their players. If an effect is to repeat and already
    // plays on the car, it is not started again: it continues, and repeats from now on.
    static std::vector<Player> F5E26B0(std::string_view group, const CarRef& car,
                                       const Platform::Vec3& carSize, PortLookup findPipe,
                                       LampLookup findLamp, bool repeats);
    // Shows one effect file on the part of the car that an item of the list names, or on the body if there is
    // no such item. Returns null if the file cannot be loaded.
    static Player F5E28B5File(std::string_view itemName, std::string_view file, const CarRef& car,
                              const Platform::Vec3& carSize, PortLookup findPipe, LampLookup findLamp,
                              bool repeats);

    // ---- Effects at any scene object (FxManager.cpp). `startMs` skips the first milliseconds of the
    // particles, and the effect ends that much earlier; movements and fades still start at their beginning

    // Shows one effect file. The offset is along the anchor's axes (right, forward, up); for the rotation
    // type, see FxItem. Returns null if the file cannot be loaded.
    static Player SpawnAnchored(std::string_view file, const Place& anchor, const Platform::Vec3& offset,
                                bool repeats, int rotationType, std::uint32_t startMs);
    static std::vector<Player> ShowGroupAnchored(std::string_view group, const Place& anchor, bool repeats,
                                                 std::uint32_t startMs);

    // ---- Smoke and bubbles of a car (FxManager.cpp)

    // Return the smoke of the car's tyres, or the black smoke of its exhaust pipes. The first call creates
    // it, switched off.
    static Handle SmokeOf(const CarRef& car);
    static Handle BlackSmokeOf(const CarRef& car, PortLookup findPipe);
    // `thinness` goes from 0, the thickest smoke, to 2.
    static void SetSmoke(const Handle& smoke, bool isOn, int thinness);
    // Each call creates another emitter of bubbles, switched off. SetBubble connects it to a car.
    static Handle BubbleGenOf(const CarRef& car);
    // Switches an emitter of bubbles on or off and moves it to the lamp. Call this in each frame; the emitter
    // does not follow the lamp by itself.
    static void SetBubble(const Handle& emitter, const CarRef& car, bool isOn, const Place& lamp);
    // Removes an emitter of bubbles. Its last bubbles live on.
    static void DropBubble(const Handle& emitter);

    // The effect level, which the game logic sets. 3 hides the effects on the bodies of cars and those that
    // are placed only once, and stops the tints by speed. Other values have no effect.
    static inline int EffectLevel119094C = 0;

    // ---- For developers (FxDiagnostics.cpp)

    // If not negative, this replaces the speed of all cars in the tints by speed.
    static inline float SpeedTestKmh = -1;
    // Runs a command of the game's console and returns its output. The first word is the name of the command
    // itself.
    static std::string TestCmd(const std::vector<std::string>& words);

    // ---- Each frame (FxFrame.cpp)

    static constexpr int LateOrder = 5000;
    // Ends effects that are over, or shows their next step.
    void LateUpdate() override;
    // Places, updates and draws all effects, if this is the main camera.
    void OnPreCullCam(Platform::Camera& camera);

    // Returns all playing effects, the oldest first.
    const std::vector<std::unique_ptr<FxInstance>>& Live() const { return _instances; }

  private:
    // ---- Loading on a worker thread (FxPreparation.cpp)

    static void PrepareSteps(const FxItemList::Item& item);
    static void PrepareTexture(const char* name);

    // ---- New effects (FxManager.cpp)

    // Shows the item's file and its steps, or only another file if `file` is not null (PC game: F5E28B5).
    FxInstance* ShowOnCar(const FxItemList::Item& item, const CarRef& car,
                          const std::shared_ptr<FxOwnerInfo>& info, bool repeats, const std::string* file);
    // Shows the item's file without its steps. If the effect is to repeat and the item already plays at the
    // anchor, it is not started again, but repeats from now on.
    FxInstance* ShowAtAnchor(const FxItemList::Item& item, const Place& anchor, bool repeats,
                             std::uint32_t startMs);
    FxInstance* AddInstance(std::unique_ptr<FxInstance> instance, const Place& parent);

    // ---- Each frame (FxFrame.cpp)

    // Calls use() and logs what it throws. If a function of the game logic throws, the other effects go on.
    template <class F> static void Guarded(F use) { Platform::Scene::CallAndLogErrors("effect", use); }
    // Calls Guarded with use(element) for each element, including those that are added during the calls.
    template <class List, class F> static void ForEachGuarded(const List& list, F use) {
        for (std::size_t i = 0; i < list.size(); ++i) Guarded([&] { use(*list[i]); });
    }

    // Ends effects whose time is over, or shows their next step (PC game: F5DF5D2).
    void EndOrContinueInstances(std::uint32_t now);
    // Returns false if there is no further step or its file cannot be loaded.
    bool ShowNextStep(FxInstance& instance, std::uint32_t now);
    // Hides or shows effects as EffectLevel119094C says, and tints them by speed.
    void ApplyEffectLevel();
    // Tints the wind nodes of an effect, known by their names, by the speed of its car. Hides the effect
    // while the tint is transparent.
    void TintBySpeed(FxInstance& instance);

    using Planes = std::array<Platform::Plane, 6>;
    // Adds the meshes and particle layers of a node and of all nodes below it to the renderer's lists, unless
    // the nodes are hidden (PC game: D98807).
    void CollectNode(FxNode& node, std::uint32_t now, const Planes& planes);
    // Advances the time of an effect, and adds the particle layers right below it if the camera sees it
    // (PC game: DE0F5D).
    void CollectParticleLayers(FxNode& effect, std::uint32_t now, const Planes& planes);

    // ---- For developers (FxDiagnostics.cpp)

    // Logs the state of each effect when it reaches certain ages.
    void TraceInstances(std::uint32_t now);
    // Logs all playing effects with their nodes. Returns a summary.
    std::string LogInstances() const;

    std::vector<std::unique_ptr<FxInstance>> _instances;  // all playing effects (PC game: 20)
    std::vector<std::shared_ptr<FxSmoke>> _smokes;
    FxRenderer _renderer;
    FxBubble _bubbles;
    int _onPreCull = 0;  // the number under which OnPreCullCam is registered with Camera::PreCull
};

}  // namespace Velmora::World::FxPcSys
