// The functions with which game logics show effects.
#include "effects/manager/FxManager.h"

#include <algorithm>

#include "formats/effects/FxArchive.h"
#include "platform/core/Time.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

// The first call builds a scene object that survives scene loads; later calls return the kept
// reference as long as it still tests true. The camera callback tests its own copy, because it may
// run when the manager is gone.
Ref<FxManager> FxManager::I() {
    static Ref<FxManager> manager;
    if (manager) return manager;
    const auto object = SceneObject::Create("FxPc manager");
    object->SurviveLoads();
    manager = object->Add<FxManager>();
    manager->_onPreCull = Camera::PreCull().Add([self = manager](Camera& camera) {
        if (self) self->OnPreCullCam(camera);
    });
    return manager;
}

void FxManager::OnDestroyed() {
    // The number comes from Add in I(). Without this call, the camera event would keep calling a
    // lambda whose manager is gone.
    Camera::PreCull().Remove(_onPreCull);
    _renderer.Release();
}

std::uint32_t FxManager::Now() {
    // The + 1 lets the clock start at 1: 2.5 seconds give 2501. The step through 64 bits makes the
    // value wrap after about 49.7 days, where converting a too large floating-point number
    // straight to 32 bits would be undefined.
    return static_cast<std::uint32_t>(static_cast<std::uint64_t>(Time::Now() * 1000)) + 1;
}

// ---- Effects on a car

std::vector<FxManager::Player> FxManager::F5E26B0(std::string_view group, const CarRef& car,
                                                  const Vec3& carSize, PortLookup findPipe,
                                                  LampLookup findLamp, bool repeats) {
    std::vector<Player> players;
    const FxItemList& list = FxItemList::OfGame();
    const auto* names = list.Group(group);
    if (!car || !names) return players;
    // All effects of this call share one owner info, so the lookups are moved once and stay alive
    // as long as one of the instances.
    const auto info =
        std::make_shared<FxOwnerInfo>(FxOwnerInfo{carSize, std::move(findPipe), std::move(findLamp)});
    // Names that the list does not know are skipped. An exception from one item is logged, and the
    // remaining items are still shown.
    for (const std::string& name : *names)
        if (const auto item = list.Find(name))
            Guarded([&] {
                // The null file makes ShowOnCar use the item's own file and its steps. An effect
                // that already repeats on the car also adds its player to the result.
                if (const FxInstance* instance = I()->ShowOnCar(item, car, info, repeats, nullptr))
                    players.push_back(instance->Player);
            });
    return players;
}

FxManager::Player FxManager::F5E28B5File(std::string_view itemName, std::string_view file, const CarRef& car,
                                         const Vec3& carSize, PortLookup findPipe, LampLookup findLamp,
                                         bool repeats) {
    const FxItemList& list = FxItemList::OfGame();
    if (!car || file.empty()) return {};
    // ShowOnCar takes a pointer to a string. That it is not null selects this file instead of the
    // item's, and leaves out the steps.
    const std::string shownFile(file);
    auto item = list.Find(itemName);
    // An unknown item name still shows the file, with the default placement of a new item.
    if (!item) {
        const auto newItem = std::make_shared<FxItem>();
        newItem->Name = itemName.empty() ? file : itemName;
        newItem->File = file;
        item = newItem;
    }
    const auto info =
        std::make_shared<FxOwnerInfo>(FxOwnerInfo{carSize, std::move(findPipe), std::move(findLamp)});
    const FxInstance* instance = I()->ShowOnCar(item, car, info, repeats, &shownFile);
    return instance ? instance->Player : Player();
}

FxInstance* FxManager::ShowOnCar(const FxItemList::Item& item, const CarRef& car,
                                 const std::shared_ptr<FxOwnerInfo>& info, bool repeats,
                                 const std::string* file) {
    // Either the caller or the item can ask for repetition; neither can cancel the other's
    // request.
    repeats |= item->Repeats;
    const bool hasSteps = !file;
    // The item, the car and the presence of steps must match, and the player must still exist. A
    // given file must match too, so one item can repeat on a car with two different files at once.
    if (repeats)
        for (const auto& known : _instances)
            if (known->Item == item && known->Car.lock() == car && known->Player &&
                known->HasSteps == hasSteps && (!file || known->File == *file)) {
                known->Repeat();
                return known.get();
            }
    auto instance = std::make_unique<FxInstance>();
    instance->File = file ? *file : item->File;
    const auto definition = FxArchive::Load(instance->File);
    // Nothing has to be undone here, as the scene object and the list entry are made later, in
    // AddInstance.
    if (!definition) return nullptr;
    instance->Root = std::make_unique<FxNode>(definition);
    instance->StartedAt = Now();
    if (repeats) instance->Root->SetCycle(FxCycle::Repeat);
    instance->Root->Start(instance->StartedAt);

    // The size of the car for which all effects were made.
    constexpr Vec3 modelSize{1.6999348f, 4.125952f, 0.9793223f};
    const Vec3& size = info->CarSize;
    const Vec3 ratio{size.X / modelSize.X, size.Y / modelSize.Y, size.Z / modelSize.Z};
    instance->Root->Scale = ScaleFor(item->ScaleType, ratio);
    // Half of the difference in width and length goes in, as it is split between two sides: a car
    // 0.3 wider than the model gives 0.15. The difference in height is doubled instead. The item's
    // own offset is added unscaled.
    instance->Offset = OffsetFor(item->PositionType, (size - modelSize) * Vec3{0.5f, 0.5f, 2}) + item->Offset;
    instance->Item = item;
    instance->AttachedTo = item->AttachedTo;
    instance->IsPlacedEachFrame = item->IsPlacedEachFrame;
    instance->Repeats = repeats;
    instance->HasSteps = hasSteps;
    instance->Car = car;
    instance->Info = info;
    // The files of later steps load on a worker thread while the first file plays, so that
    // ShowNextStep is less likely to wait for the disk.
    if (hasSteps) PrepareSteps(item);
    const Place model = car->Model();
    // If the car has no model or a destroyed one, the effect ends in one of the next frames.
    return AddInstance(std::move(instance), model ? model : nullptr);
}

// ShowOnCar and ShowAtAnchor both end here. Item, File and Root must be set before, since the
// object's name, the player's file and the length are taken from them.
FxInstance* FxManager::AddInstance(std::unique_ptr<FxInstance> instance, const Place& parent) {
    instance->UpdatePlacement(0);
    const auto object = SceneObject::Create("fxpc " + instance->Item->Name, parent);
    object->Layer = EffectPlayer::Layer;
    instance->Player = object->Add<EffectPlayer>();
    // The player itself gets a practically endless length, because LateUpdate decides when the
    // effect is over.
    instance->Player->Loop = true;
    instance->Player->Length = 1e9f;
    instance->Player->File = instance->File;
    instance->Length = instance->Root->TotalLength();
    // The list owns the instance on the heap, so the returned pointer stays valid when the list
    // grows, until the instance is removed. Adding at the end keeps the oldest first, as Live()
    // promises.
    return _instances.emplace_back(std::move(instance)).get();
}

// ---- Effects at any scene object

FxManager::Player FxManager::SpawnAnchored(std::string_view file, const Place& anchor, const Vec3& offset,
                                           bool repeats, int rotationType, std::uint32_t startMs) {
    if (!anchor || file.empty()) return {};
    // The item is new in each call, and ShowAtAnchor compares items by identity, so each call
    // starts another effect, even a repeating one.
    const auto item = std::make_shared<FxItem>();
    item->Name = file;
    item->File = file;
    item->Offset = offset;
    item->RotationType = rotationType;
    item->Repeats = repeats;
    const FxInstance* instance = I()->ShowAtAnchor(item, anchor, repeats, startMs);
    return instance ? instance->Player : Player();
}

std::vector<FxManager::Player> FxManager::ShowGroupAnchored(std::string_view group, const Place& anchor,
                                                            bool repeats, std::uint32_t startMs) {
    std::vector<Player> players;
    const FxItemList& list = FxItemList::OfGame();
    const auto* names = list.Group(group);
    if (!anchor || !names) return players;
    // ShowAtAnchor does not look at the item's own Repeats, unlike ShowOnCar, so it is combined
    // with the caller's wish here.
    for (const std::string& name : *names)
        if (const auto item = list.Find(name))
            if (const FxInstance* instance =
                    I()->ShowAtAnchor(item, anchor, repeats || item->Repeats, startMs))
                players.push_back(instance->Player);
    return players;
}

FxInstance* FxManager::ShowAtAnchor(const FxItemList::Item& item, const Place& anchor, bool repeats,
                                    std::uint32_t startMs) {
    // An effect that is found here goes on from where it is; startMs does not apply to it.
    if (repeats)
        for (const auto& known : _instances)
            if (known->Item == item && known->IsAnchored && known->Anchor == anchor && known->Player) {
                known->Repeat();
                return known.get();
            }
    const auto definition = FxArchive::Load(item->File);
    if (!definition) return nullptr;
    auto instance = std::make_unique<FxInstance>();
    instance->Root = std::make_unique<FxNode>(definition);
    const std::uint32_t now = Now();
    if (repeats) instance->Root->SetCycle(FxCycle::Repeat);
    instance->Root->StartAt(now, startMs);
    instance->Root->Scale = Vec3::One();
    // Setting the start back makes the effect count as older: at 5000 with a startMs of 300 it
    // started at 4700, so it ends 300 ms earlier.
    instance->StartedAt = now - startMs;
    instance->Item = item;
    instance->IsPlacedEachFrame = item->IsPlacedEachFrame;
    instance->Repeats = repeats;
    instance->Offset = item->Offset;
    instance->HasSteps = false;
    instance->IsAnchored = true;
    instance->Anchor = anchor;
    instance->File = item->File;
    return AddInstance(std::move(instance), anchor);
}

// ---- Smoke and bubbles

static std::shared_ptr<FxSmoke> Find(const std::vector<std::shared_ptr<FxSmoke>>& smokes, const CarRef& car,
                                     FxSmoke::Kind kind) {
    // Car and kind together identify a smoke, so a car can have one of each kind. The smoke's weak
    // reference is locked only for the comparison and does not keep the car alive.
    const auto found = std::ranges::find_if(
        smokes, [&](const auto& smoke) { return smoke->Car.lock() == car && smoke->Id == kind; });
    return found == smokes.end() ? nullptr : *found;
}

FxManager::Handle FxManager::SmokeOf(const CarRef& car) {
    auto& smokes = I()->_smokes;
    if (const auto known = Find(smokes, car, FxSmoke::Kind::Drift)) return known;
    PrepareTexture(FxSmoke::TextureName(FxSmoke::Kind::Drift));
    return smokes.emplace_back(std::make_shared<FxSmoke>(car));
}

FxManager::Handle FxManager::BlackSmokeOf(const CarRef& car, PortLookup findPipe) {
    auto& smokes = I()->_smokes;
    // A known smoke keeps the lookup with which it was created; the findPipe of a later call is
    // ignored.
    if (const auto known = Find(smokes, car, FxSmoke::Kind::BlackExhaust)) return known;
    PrepareTexture(FxSmoke::TextureName(FxSmoke::Kind::BlackExhaust));
    return smokes.emplace_back(std::make_shared<FxSmoke>(car, std::move(findPipe)));
}

void FxManager::SetSmoke(const Handle& handle, bool isOn, int thinness) {
    // The cast gives null for an empty handle and for the handle of a bubble emitter; both are
    // ignored.
    if (const auto smoke = std::dynamic_pointer_cast<FxSmoke>(handle)) smoke->Set(isOn, thinness);
}

FxManager::Handle FxManager::BubbleGenOf(const CarRef&) {
    PrepareTexture(FxBubble::TextureName);
    // The list and the caller share the emitter, so letting go of the handle does not remove it.
    // That takes DropBubble.
    return I()->_bubbles.Emitters.emplace_back(FxBubble::NewEmitter());
}

void FxManager::SetBubble(const Handle& handle, const CarRef& car, bool isOn, const Place& lamp) {
    const auto emitter = std::dynamic_pointer_cast<FxBubble::Emitter>(handle);
    if (!emitter) return;
    emitter->Car = car;
    const Place model = car ? car->Model() : Place();
    // A model implies a car, so the last test can use the car without checking it. A hidden model,
    // or a speed at or above the emitter's limit, switches the bubbles off.
    emitter->IsOn = isOn && model && lamp && model->IsActiveInTree() && car->SpeedKmh() < emitter->SpeedLimit;
    // IsOn is already false here; the position and velocity keep their last values.
    if (!model || !lamp) return;
    // Above and behind the lamp; the bubbles fly upwards and backwards.
    emitter->Position = FxCam::ToGame(lamp->Position() + lamp->Forward() * -0.58f + lamp->Up() * 0.42f);
    // For a car that faces along the game's y axis, this gives (0, -3, 1). The car's own speed is
    // not added.
    emitter->Velocity = Vec3{0, 0, 1} - FxCam::ToGame(model->Forward()) * 3;
}

void FxManager::DropBubble(const Handle& handle) {
    const auto emitter = std::dynamic_pointer_cast<FxBubble::Emitter>(handle);
    if (!emitter) return;
    // Others may still hold the emitter, so it is switched off as well as taken from the list. A
    // second call finds nothing to erase.
    emitter->IsOn = false;
    std::erase(I()->_bubbles.Emitters, emitter);
}

}  // namespace Velmora::World::FxPcSys
