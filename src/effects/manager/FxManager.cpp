// What the game logic asks of the effects.
#include "effects/manager/FxManager.h"

#include <algorithm>

#include "formats/effects/FxArchive.h"
#include "platform/core/Time.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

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
    Camera::PreCull().Remove(_onPreCull);
    _r.Release();
}

std::uint32_t FxManager::Now() {
    return static_cast<std::uint32_t>(static_cast<std::uint64_t>(Time::Now() * 1000)) + 1;
}

// ---- On a car

std::vector<FxManager::Player> FxManager::F5E26B0(std::string_view group, const CarRef& owner,
                                                  const Vec3& size, PortLookup port, LampLookup lamp,
                                                  bool loop) {
    std::vector<Player> players;
    const FxItemList& list = FxItemList::Load5E2201();
    const auto* names = list.Group(group);
    if (!owner || !names) return players;
    const auto info = std::make_shared<FxOwnerInfo>(FxOwnerInfo{size, std::move(port), std::move(lamp)});
    for (const std::string& name : *names)
        if (const auto item = list.Find(name))
            Ask([&] {
                if (const FxInstance* instance = I()->F5E28B5(item, owner, info, loop, nullptr))
                    players.push_back(instance->Stub);
            });
    return players;
}

FxManager::Player FxManager::F5E28B5File(std::string_view itemName, std::string_view file,
                                         const CarRef& owner, const Vec3& size, PortLookup port,
                                         LampLookup lamp, bool loop) {
    const FxItemList& list = FxItemList::Load5E2201();
    if (!owner || file.empty()) return {};
    const std::string shown(file);
    auto item = list.Find(itemName);
    if (!item) {
        const auto bare = std::make_shared<FxItem>();
        bare->Name = itemName.empty() ? file : itemName, bare->File30 = file;
        item = bare;
    }
    const auto info = std::make_shared<FxOwnerInfo>(FxOwnerInfo{size, std::move(port), std::move(lamp)});
    const FxInstance* instance = I()->F5E28B5(item, owner, info, loop, &shown);
    return instance ? instance->Stub : Player();
}

// With a file it shows that one, and no steps follow.
FxInstance* FxManager::F5E28B5(const FxItemList::Item& item, const CarRef& owner,
                               const std::shared_ptr<FxOwnerInfo>& info, bool loop, const std::string* file) {
    loop |= item->Loop11;
    if (loop)
        for (const auto& known : _20)
            if (known->ItemC == item && known->Owner3C.lock() == owner && known->Stub &&
                known->NoSeq == !!file && (!file || known->LogTag == *file)) {
                known->Repeat();
                return known.get();
            }
    auto instance = std::make_unique<FxInstance>();
    instance->LogTag = file ? *file : item->File30;
    const auto definition = FxArchive::Load(instance->LogTag);
    if (!definition) return nullptr;
    instance->Node4C = std::make_unique<FxNode>(definition);
    instance->Start34 = Now();
    if (loop) instance->Node4C->SetCycleD9A82A(0);
    instance->Node4C->Start(instance->Start34);

    // The car for which all effects were made.
    constexpr Vec3 model{1.6999348f, 4.125952f, 0.9793223f};
    const Vec3& size = info->Size98;
    instance->Node4C->S5C = E0C2D(item->Scl23, {size.X / model.X, size.Y / model.Y, size.Z / model.Z});
    instance->Off40 = E0A86(item->Pos21, (size - model) * Vec3{0.5f, 0.5f, 2}) + item->Off24;
    instance->ItemC = item;
    instance->Attach10 = item->Attach10;
    instance->UpdatePrs2C = item->UpdatePrs20;
    instance->Loop11 = loop;
    instance->NoSeq = file != nullptr;
    instance->Owner3C = owner;
    instance->Info = info;
    if (!file) PrepareSteps(item);
    return Add(std::move(instance), owner->Model());
}

// The player shows nothing itself: it stands for the effect in the scene.
FxInstance* FxManager::Add(std::unique_ptr<FxInstance> instance, const Place& parent) {
    instance->UpdateAttach(0);
    const auto object = SceneObject::Create("fxpc " + instance->ItemC->Name, parent);
    object->Layer = EffectPlayer::Layer;
    instance->Stub = object->Add<EffectPlayer>();
    instance->Stub->Loop = true;
    instance->Stub->Length = 1e9f;
    instance->Stub->File = instance->LogTag;
    instance->Len38 = instance->Node4C->DDCDAC();
    return _20.emplace_back(std::move(instance)).get();
}

// ---- At any object

FxManager::Player FxManager::SpawnAnchored(std::string_view file, const Place& anchor, const Vec3& offset,
                                           bool loop, int rotationType, std::uint32_t startMs) {
    if (!anchor || file.empty()) return {};
    const auto item = std::make_shared<FxItem>();
    item->Name = item->File30 = file;
    item->Off24 = offset;
    item->Rot22 = rotationType;
    item->Loop11 = loop;
    const FxInstance* instance = I()->Anchored(item, item->File30, anchor, loop, startMs);
    return instance ? instance->Stub : Player();
}

std::vector<FxManager::Player> FxManager::ShowGroupAnchored(std::string_view group, const Place& anchor,
                                                            bool loop, std::uint32_t startMs) {
    std::vector<Player> players;
    const FxItemList& list = FxItemList::Load5E2201();
    const auto* names = list.Group(group);
    if (!anchor || !names) return players;
    for (const std::string& name : *names)
        if (const auto item = list.Find(name))
            if (const FxInstance* instance =
                    I()->Anchored(item, item->File30, anchor, loop || item->Loop11, startMs))
                players.push_back(instance->Stub);
    return players;
}

FxInstance* FxManager::Anchored(const FxItemList::Item& item, const std::string& file, const Place& anchor,
                                bool loop, std::uint32_t startMs) {
    if (loop)
        for (const auto& known : _20)
            if (known->ItemC == item && known->AnchorSet && known->Anchor == anchor && known->Stub) {
                known->Repeat();
                return known.get();
            }
    const auto definition = FxArchive::Load(file);
    if (!definition) return nullptr;
    auto instance = std::make_unique<FxInstance>();
    instance->Node4C = std::make_unique<FxNode>(definition);
    const std::uint32_t now = Now();
    if (loop) instance->Node4C->SetCycleD9A82A(0);
    instance->Node4C->StartAt(now, startMs);
    instance->Node4C->S5C = Vec3::One();
    instance->Start34 = now - startMs;
    instance->ItemC = item;
    instance->UpdatePrs2C = item->UpdatePrs20;
    instance->Loop11 = loop;
    instance->Off40 = item->Off24;
    instance->NoSeq = true;
    instance->AnchorSet = true;
    instance->Anchor = anchor;
    instance->LogTag = file;
    return Add(std::move(instance), anchor);
}

// ---- Smoke and bubbles

static std::shared_ptr<FxSmoke> Find(const std::vector<std::shared_ptr<FxSmoke>>& smokes, const CarRef& car,
                                     FxSmoke::Kind kind) {
    const auto found = std::ranges::find_if(
        smokes, [&](const auto& smoke) { return smoke->Car.lock() == car && smoke->Id == kind; });
    return found == smokes.end() ? nullptr : *found;
}

FxManager::Handle FxManager::SmokeOf(const CarRef& car) {
    auto& smokes = I()->_smokes;
    if (const auto known = Find(smokes, car, FxSmoke::Kind::Drift)) return known;
    PreparePicture(FxSmoke::Texture(FxSmoke::Kind::Drift));
    return smokes.emplace_back(std::make_shared<FxSmoke>(car));
}

FxManager::Handle FxManager::BlackSmokeOf(const CarRef& car, PortLookup port) {
    auto& smokes = I()->_smokes;
    if (const auto known = Find(smokes, car, FxSmoke::Kind::BlackExhaust)) return known;
    PreparePicture(FxSmoke::Texture(FxSmoke::Kind::BlackExhaust));
    return smokes.emplace_back(std::make_shared<FxSmoke>(car, std::move(port)));
}

void FxManager::SetSmoke(const Handle& handle, bool on, int level) {
    if (const auto smoke = std::dynamic_pointer_cast<FxSmoke>(handle)) smoke->Set(on, level);
}

FxManager::Handle FxManager::BubbleGenOf(const CarRef&) {
    PreparePicture(FxBubble::Texture);
    return I()->_bubble.Gens40.emplace_back(FxBubble::NewGen());
}

void FxManager::SetBubble(const Handle& handle, const CarRef& car, bool on, const Place& lamp) {
    const auto gen = std::dynamic_pointer_cast<FxBubble::Gen>(handle);
    if (!gen) return;
    gen->Car = car;
    const Place model = car ? car->Model() : Place();
    gen->OnC = on && model && lamp && model->IsActiveInTree() && car->SpeedKmh() < gen->Limit30;
    if (!model || !lamp) return;
    gen->P10 = FxCam::G(lamp->Position() + lamp->Forward() * -0.58f + lamp->Up() * 0.42f);
    gen->V1C = Vec3{0, 0, 1} - FxCam::G(model->Forward()) * 3;
}

void FxManager::DropBubble(const Handle& handle) {
    const auto gen = std::dynamic_pointer_cast<FxBubble::Gen>(handle);
    if (!gen) return;
    gen->OnC = false;
    std::erase(I()->_bubble.Gens40, gen);
}

}  // namespace Velmora::World::FxPcSys
