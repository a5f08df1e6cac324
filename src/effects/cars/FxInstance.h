// One playing effect of the newer effects, with its place on a car or at any other scene object.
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

// The values that a game logic passes when it shows a group of effects on a car. All effects of the group
// share them.
struct FxOwnerInfo {
    Platform::Vec3 CarSize;           // width, length and height (PC game: 98)
    PortLookup FindPipe;              // may be empty
    std::function<Place()> FindLamp;  // returns null if the car has no lamp; may be empty
    // The angle of the wheels in radians, without full turns, so that it stays exact after hours of driving.
    // As in the PC game, each effect on a rolling wheel adds to it in every frame, so with two such effects
    // it grows twice as fast.
    float WheelRoll = 0;
};

// Times are milliseconds on the effect clock and wrap around. "(PC game: 30)" gives the offset of a field in
// the PC program's object.
struct FxInstance {
    FxItemList::Item Item;         // the item from which it was made (PC game: 0C)
    std::string File;              // the name of the first file; further steps do not change it
    std::unique_ptr<FxNode> Root;  // the root of its nodes (PC game: Node4C)
    bool Repeats = false;          // if set, the effect does not end by itself (PC game: 11)
    std::uint32_t StartedAt = 0;   // the start of the current file (PC game: 34)
    std::uint32_t Length = 0;      // how long the current file plays (PC game: 38)

    bool HasSteps = true;        // whether the further steps of Item follow the first file
    std::uint32_t NextStep = 1;  // the next step's index in FxItem::Steps (PC game: 30)

    // Where the effect is: on a car, or at an anchor.
    Drive::KnownCar Car;                     // empty at an anchor (PC game: 3C)
    std::shared_ptr<FxOwnerInfo> Info;       // null at an anchor
    std::uint8_t AttachedTo = FxItem::Body;  // the part of the car (PC game: 10)
    bool IsAnchored = false;
    Place Anchor;
    Platform::Vec3 Offset;          // in the axes of the car or the anchor (PC game: 40)
    bool IsPlacedEachFrame = true;  // if not, the effect stays where it started (PC game: 2C)

    // An empty player that stands for this effect in the scene. Destroying its object ends the effect.
    Platform::Ref<EffectPlayer> Player;
    bool IsHiddenByLevel = false;   // whether FxManager::EffectLevel119094C has switched Root->IsActive off
    std::size_t NextTraceMark = 0;  // the index of the next age at which TraceInstances logs the effect

    // Returns the car's model or the anchor, or null if that has been destroyed.
    Place Body() const { return IsAnchored ? Anchor : ModelOf(Car); }
    // Whether the current file has been played. As in the PC game, this is immediately true if the length has
    // wrapped around, because something in the file ends before it begins.
    bool IsOver(std::uint32_t now) const {
        const bool hasWrapped = Length >> 31;  // otherwise, the effect would last for weeks
        return !Repeats && (hasWrapped || now - StartedAt >= Length);
    }

    // Makes the effect repeat until it is ended.
    void Repeat() {
        Repeats = true;
        Root->SetCycle(FxCycle::Repeat);
    }

    // Moves the effect to its part of the car, or to its anchor. `seconds` is the length of the frame.
    void UpdatePlacement(float seconds);

  private:
    void PlaceOnWheel(const Drive::IFxCar& car, const Platform::SceneObject& model, float seconds);
    void PlaceOnLamp(const Platform::SceneObject& model);
    void PlaceOnPipe(const Platform::SceneObject& model);
    void PlaceOnBody(const Platform::SceneObject& body);
};

// Returns the scale of an effect, given how many times larger the car is than the one for which the effects
// were made. The type is FxItem::ScaleType (PC game: E0C2D).
Platform::Vec3 ScaleFor(int scaleType, const Platform::Vec3& sizeRatio);
// Returns how far the size of the car moves an effect: by `offset`, but only along the axes of the type,
// which is FxItem::PositionType (PC game: E0A86).
Platform::Vec3 OffsetFor(int positionType, const Platform::Vec3& offset);

// Returns the right, forward and up axes of an object in game space, as the columns of a matrix.
Mat33 AxesOf(const Platform::SceneObject& object);

}  // namespace Velmora::World::FxPcSys
