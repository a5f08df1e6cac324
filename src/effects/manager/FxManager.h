// The newer effects: what the game logic shows on cars and at any place, and how it all plays from frame to
// frame.
//
//     auto ready = FxManager::Prepare("drift_fire");    // while the game loads
//     ...
//     FxManager::F5E26B0("drift_fire", car, size, ports, lamp, true);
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

// For the main thread. Names are found in any case of letters. What it asks of the game logic in a frame,
// like the lookups of ports and lamps, may itself show effects.
class FxManager : public Platform::Component {
  public:
    using Player = Platform::Ref<EffectPlayer>;  // destroy its object to end the effect
    using LampLookup = std::function<Place()>;
    using Handle = std::shared_ptr<FxHandle>;

    // Made at the first call, for good.
    static Platform::Ref<FxManager> I();
    // The effect clock: milliseconds since the start, and never 0.
    static std::uint32_t Now();

    // Reads in the background what a group, or an archive of that name, will show. It can be shown without,
    // too, but then a frame waits for the disk.
    static std::future<void> Prepare(std::string groupOrFile);

    // ---- On a car, whose size is its width, length and height

    // All effects of a group. One that repeats and plays there already goes on.
    static std::vector<Player> F5E26B0(std::string_view group, const CarRef& owner,
                                       const Platform::Vec3& size, PortLookup port, LampLookup lamp,
                                       bool loop);
    // An archive in the place of an item, or on the body; none without the file.
    static Player F5E28B5File(std::string_view itemName, std::string_view file, const CarRef& owner,
                              const Platform::Vec3& size, PortLookup port, LampLookup lamp, bool loop);

    // ---- At any object, so many milliseconds into their time already

    static Player SpawnAnchored(std::string_view file, const Place& anchor, const Platform::Vec3& offset,
                                bool loop, int rotationType, std::uint32_t startMs);
    static std::vector<Player> ShowGroupAnchored(std::string_view group, const Place& anchor, bool loop,
                                                 std::uint32_t startMs);

    // ---- Smoke and bubbles of a car. One smoke of a kind for each; a source of bubbles for each call

    static Handle SmokeOf(const CarRef& car);
    static Handle BlackSmokeOf(const CarRef& car, PortLookup port);
    static void SetSmoke(const Handle& smoke, bool on, int level);
    static Handle BubbleGenOf(const CarRef& car);
    // In every frame, since the source stays where the lamp is now.
    static void SetBubble(const Handle& gen, const CarRef& car, bool on, const Place& lamp);
    static void DropBubble(const Handle& gen);

    // As the game logic sets it: 3 hides the effects on the bodies of cars, and tints no others by speed.
    static inline int EffectLevel119094C = 0;

    // ---- For developers

    static inline float SpeedTestKmh = -1;  // from 0 on in place of the speed of all cars
    // Words of the console, of which the first is the command's own name. Gives its answer.
    static std::string TestCmd(const std::vector<std::string>& words);

    // ---- Each frame

    static constexpr int LateOrder = 5000;
    void LateUpdate() override;
    void OnPreCullCam(Platform::Camera& camera);
    void OnDestroyed() override;

    const std::vector<std::unique_ptr<FxInstance>>& Live() const { return _20; }

  private:
    // What will be shown a little later.
    static void PrepareSteps(const FxItemList::Item& item);
    static void PreparePicture(const char* texture);

    FxInstance* F5E28B5(const FxItemList::Item& item, const CarRef& owner,
                        const std::shared_ptr<FxOwnerInfo>& info, bool loop, const std::string* file);
    FxInstance* Anchored(const FxItemList::Item& item, const std::string& file, const Place& anchor,
                         bool loop, std::uint32_t startMs);
    FxInstance* Add(std::unique_ptr<FxInstance> instance, const Place& parent);

    // Does what asks the game logic about one car: what that throws costs this effect alone.
    template <class F> static void Ask(F use) { Platform::Scene::CallAndLogErrors("effect", use); }
    // Calls use(one) for each, also for those that the game logic adds when it is asked for something
    // meanwhile.
    template <class List, class F> static void ForEachIn(const List& list, F use) {
        for (std::size_t i = 0; i < list.size(); ++i) Ask([&] { use(*list[i]); });
    }

    void F5DF5D2(std::uint32_t now);
    bool NextStep(FxInstance& instance, std::uint32_t now);
    void SpeedSensitive(FxInstance& instance);

    using Planes = std::array<Platform::Plane, 6>;
    void D98807(FxNode& node, std::uint32_t now, const Planes& planes);
    void DE0F5D(FxNode& node, std::uint32_t now, const Planes& planes);

    void LogMarks(std::uint32_t now);
    std::string Dump() const;

    std::vector<std::unique_ptr<FxInstance>> _20;
    std::vector<std::shared_ptr<FxSmoke>> _smokes;
    FxRenderer _r;
    FxBubble _bubble;
    int _onPreCull = 0;
};

}  // namespace Velmora::World::FxPcSys
