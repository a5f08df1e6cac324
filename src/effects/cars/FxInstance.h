// One effect that plays on a car, or at any place of the scene.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "effects/cars/FxSmoke.h"
#include "effects/files/FxItemList.h"
#include "effects/playing/FxNode.h"
#include "scenes/EffectPlayer.h"

namespace Velmora::World::FxPcSys {

using Place = Platform::Ref<Platform::SceneObject>;

// What all effects of one request know of their car. Lookups may find nothing, or be none.
struct FxOwnerInfo {
    Platform::Vec3 Size98;  // of the car: width, length, height
    PortLookup Port;
    std::function<Place()> Lamp;
    float Roll = 0;  // with the wheels, radians; each effect that rolls adds to it, as on the PC
};

// Times are milliseconds of the effect clock, and wrap.
struct FxInstance {
    FxItemList::Item ItemC;
    std::unique_ptr<FxNode> Node4C;
    std::uint8_t Attach10 = FxItem::Body;
    bool Loop11 = false;
    bool UpdatePrs2C = true;
    std::uint32_t Seq30 = 1;  // step that follows
    std::uint32_t Start34 = 0, Len38 = 0;
    Platform::Vec3 Off40;
    bool NoSeq = false;        // no steps follow
    bool IsTurnedOff = false;  // by the effect level, and comes back with it

    // On a car, or at an anchor.
    Drive::KnownCar Owner3C;
    std::shared_ptr<FxOwnerInfo> Info;
    bool AnchorSet = false;
    Place Anchor;

    Platform::Ref<EffectPlayer> Stub;  // whoever destroys it ends the effect
    std::string LogTag;                // the archive that it shows
    std::size_t LogMark = 0;           // next of the times at which it is traced

    // The car's model, or the anchor; none once that is gone.
    Place Body() const { return AnchorSet ? Anchor : ModelOf(Owner3C); }
    bool Gone() const { return !Body(); }
    bool IsOver(std::uint32_t now) const { return !Loop11 && now >= Start34 + Len38; }

    void Repeat() {
        Loop11 = true;
        Node4C->SetCycleD9A82A(0);
    }

    // Puts it where its item wants it; the frame's seconds turn the wheels.
    void UpdateAttach(float dt);

  private:
    void OnWheel(const Drive::IFxCar& car, const Platform::SceneObject& model, float dt);
    void OnLamp(const Platform::SceneObject& model);
    void OnPort(const Platform::SceneObject& model);
    void OnBody(const Platform::SceneObject& body);
};

// By the type and how much larger than the authors' car this one is.
Platform::Vec3 E0C2D(int scaleType, const Platform::Vec3& ratio);
Platform::Vec3 E0A86(int positionType, const Platform::Vec3& difference);

// Right, forward and up of an object as columns, in game space.
Mat33 FrameOf(const Platform::SceneObject& object);

}  // namespace Velmora::World::FxPcSys
