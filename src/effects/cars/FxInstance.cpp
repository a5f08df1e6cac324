/*
 * Places a playing effect in game space by writing the rotation and position of its root node.
 * UpdatePlacement finds the car's model or the anchor, then lets one of four functions follow the
 * body, a wheel, a lamp or an exhaust pipe. Effects on rolling wheels also advance the angle in
 * the shared Info. ScaleFor and OffsetFor are independent of this and only turn size types into
 * vectors.
 */
#include "effects/cars/FxInstance.h"

#include <cmath>
#include <numbers>

namespace Velmora::World::FxPcSys {

using namespace Platform;

// Types 1 to 6 are bit masks: 1 lets X follow the car's size, 2 Y and 4 Z. For a ratio of (1.2,
// 1.5, 0.9), type 5 gives (1.2, 1, 0.9), while type 10 gives 0.9 on all axes.
Vec3 ScaleFor(int scaleType, const Vec3& r) {
    switch (scaleType) {
        case 0: return Vec3::One();
        case 1: return {r.X, 1, 1};
        case 2: return {1, r.Y, 1};
        case 3: return {r.X, r.Y, 1};
        case 4: return {1, 1, r.Z};
        case 5: return {r.X, 1, r.Z};
        case 6: return {1, r.Y, r.Z};
        case 8: return {r.X, r.X, r.X};
        case 9: return {r.X, r.Y, r.Y};  // not (Y, Y, Y): the PC game does the same
        case 10: return {r.Z, r.Z, r.Z};
        default: return r;
    }
}

// Bits 1, 2 and 4 keep X, Y and Z, so type 5 drops only Y.
Vec3 OffsetFor(int positionType, const Vec3& offset) {
    if (positionType > 7) return offset;
    return {positionType & 1 ? offset.X : 0, positionType & 2 ? offset.Y : 0,
            positionType & 4 ? offset.Z : 0};
}

Mat33 AxesOf(const SceneObject& object) {
    const Vec3 x = FxCam::ToGame(object.Right());
    const Vec3 y = FxCam::ToGame(object.Forward());
    const Vec3 z = FxCam::ToGame(object.Up());
    // Rows are stored one after the other, so the forward axis is at indices 1, 4 and 7, where
    // EffectAxes reads it.
    return {x.X, y.X, z.X, x.Y, y.Y, z.Y, x.Z, y.Z, z.Z};
}

static Vec3 PositionOf(const SceneObject& object) { return FxCam::ToGame(object.Position()); }

// Returns the axes of an effect, given those of its car or anchor (PC game: DDC49).
static Mat33 EffectAxes(int rotationType, const Mat33& axes) {
    constexpr int worldAxes = 0, headingOnly = 4;
    if (rotationType == worldAxes) return {1, 0, 0, 0, 1, 0, 0, 0, 1};
    if (rotationType != headingOnly) return axes;
    Vec3 heading{axes[1], axes[4], 0};
    const float length = Length(heading);
    // A car that points straight up or down has no heading, and its length of 0 must not be
    // divided by.
    const bool isVertical = axes[7] == 1 || length <= 1e-5f;
    heading = isVertical ? Vec3{0, 1, 0} : heading * (1 / length);
    // The right axis is the heading turned clockwise by 90 degrees, and up stays vertical: heading
    // (1, 0) gives right (0, -1).
    return {heading.Y, heading.X, 0, -heading.X, heading.Y, 0, 0, 0, 1};
}

void FxInstance::UpdatePlacement(float seconds) {
    const auto car = Car.lock();
    const Place body = Body();
    if (!body) {
        Root->IsActive = false;
        return;
    }
    // Returns before the model's visibility is copied to the root, unlike the other parts.
    if (car && AttachedTo == FxItem::Body) return PlaceOnBody(*body);
    Root->IsActive = body->IsActiveInTree();
    if (!car) return PlaceOnBody(*body);
    // While the model is hidden, the wheel angle stands still too.
    if (!Root->IsActive) return;
    if (AttachedTo <= FxItem::Wheel3) return PlaceOnWheel(*car, *body, seconds);
    if (AttachedTo == FxItem::Lamp) return PlaceOnLamp(*body);
    if (AttachedTo == FxItem::Port0 || AttachedTo == FxItem::Port1) PlaceOnPipe(*body);
}

void FxInstance::PlaceOnBody(const SceneObject& body) {
    const Mat33 axes = AxesOf(body);
    Root->Rotation = EffectAxes(Item->RotationType, axes);
    // The offset follows the full axes of the body, even if the effect itself keeps to the world
    // axes or the heading.
    Root->Position = PositionOf(body) + FxMath::Rotate(axes, Offset);
}

void FxInstance::PlaceOnWheel(const Drive::IFxCar& car, const SceneObject& model, float seconds) {
    struct Mount {
        int Wheel;
        bool Rolls;
        float Width;  // a factor; negative values mirror the effect
    };
    // In the order of FxItem::Attach.
    static constexpr Mount mounts[] = {{0, true, 1},   {0, false, 1},    {1, true, -1},
                                       {1, false, -1}, {2, false, 1.3f}, {3, false, -1.3f}};
    const Mount& mount = mounts[AttachedTo - FxItem::Wheel0];
    const Place wheel = car.Wheel(mount.Wheel);
    if (!wheel) {
        Root->IsActive = false;
        return;
    }
    Mat33 turn = FxMath::RotationAboutX(0);
    if (mount.Rolls) {
        const float radius = car.WheelRadius(mount.Wheel);
        // The distance driven divided by the radius gives radians: 20 units per second for 0.016 s
        // on a radius of 0.32 is 1 radian. Both vectors are in engine space, so neither is
        // converted.
        const float rolled = Dot(car.Velocity(), model.Forward()) * seconds / radius;
        // Ignore a speed that is infinite or NaN, because it would spoil the angle for ever.
        if (radius > 0.01f && std::isfinite(rolled))
            Info->WheelRoll = std::fmod(Info->WheelRoll + rolled, 2 * std::numbers::pi_v<float>);
        turn = FxMath::RotationAboutX(Info->WheelRoll);
    }
    // A rotation about X has 1 here and 0 in the rest of its first row and column, so this scales
    // or mirrors the width alone.
    turn[0] = mount.Width;
    const Mat33 axes = AxesOf(model);
    Root->Rotation = FxMath::Product(axes, turn);
    // Uses the axes without the turn, so the offset neither rolls nor is mirrored.
    Root->Position = PositionOf(*wheel) + FxMath::Rotate(axes, Offset);
}

// A car without a lamp shows the effect at its body instead, whereas a missing pipe hides the
// effect.
void FxInstance::PlaceOnLamp(const SceneObject& model) {
    const Place lamp = Info->FindLamp ? Info->FindLamp() : Place();
    if (!lamp) return PlaceOnBody(model);
    Root->Rotation = AxesOf(*lamp);
    Root->Position = PositionOf(*lamp) + FxMath::Rotate(AxesOf(model), Offset);
}

void FxInstance::PlaceOnPipe(const SceneObject& model) {
    const Place pipe = Info->FindPipe ? Info->FindPipe(AttachedTo - FxItem::Port0) : Place();
    if (!pipe) {
        Root->IsActive = false;
        return;
    }
    // Only the position comes from the pipe. The direction is the car's, and Offset is not used.
    Root->Rotation = AxesOf(model);
    Root->Position = PositionOf(*pipe);
}

}  // namespace Velmora::World::FxPcSys
