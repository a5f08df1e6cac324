#include "effects/cars/FxInstance.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

Vec3 E0C2D(int type, const Vec3& r) {
    switch (type) {
        case 0: return Vec3::One();
        case 1: return {r.X, 1, 1};
        case 2: return {1, r.Y, 1};
        case 3: return {r.X, r.Y, 1};
        case 4: return {1, 1, r.Z};
        case 5: return {r.X, 1, r.Z};
        case 6: return {1, r.Y, r.Z};
        case 8: return {r.X, r.X, r.X};
        case 9: return {r.X, r.Y, r.Y};  // as the PC game has it
        case 10: return {r.Z, r.Z, r.Z};
        default: return r;
    }
}

Vec3 E0A86(int type, const Vec3& d) {
    if (type > 7) return d;
    return {type & 1 ? d.X : 0, type & 2 ? d.Y : 0, type & 4 ? d.Z : 0};
}

Mat33 FrameOf(const SceneObject& object) {
    const Vec3 x = FxCam::G(object.Right()), y = FxCam::G(object.Forward()), z = FxCam::G(object.Up());
    return {x.X, y.X, z.X, x.Y, y.Y, z.Y, x.Z, y.Z, z.Z};
}

static Vec3 PositionOf(const SceneObject& object) { return FxCam::G(object.Position()); }

// The axes that an effect takes of those of its car or anchor.
static Mat33 DDC49(int rotationType, const Mat33& frame) {
    constexpr int none = 0, heading = 4;
    if (rotationType == none) return {1, 0, 0, 0, 1, 0, 0, 0, 1};
    if (rotationType != heading) return frame;
    Vec3 forward{frame[1], frame[4], 0};
    const float length = Length(forward);
    // Straight up or down there is none.
    forward = frame[7] == 1 || length <= 1e-5f ? Vec3{0, 1, 0} : forward * (1 / length);
    return {forward.Y, forward.X, 0, -forward.X, forward.Y, 0, 0, 0, 1};
}

void FxInstance::UpdateAttach(float dt) {
    const auto car = Owner3C.lock();
    const Place body = Body();
    if (!body) return void(Node4C->A0 = false);
    if (car && Attach10 == FxItem::Body) return OnBody(*body);
    Node4C->A0 = body->IsActiveInTree();
    if (!car) return OnBody(*body);
    if (!Node4C->A0) return;
    if (Attach10 <= FxItem::Wheel3) return OnWheel(*car, *body, dt);
    if (Attach10 == FxItem::Lamp) return OnLamp(*body);
    if (Attach10 == FxItem::Port0 || Attach10 == FxItem::Port1) OnPort(*body);
}

void FxInstance::OnBody(const SceneObject& body) {
    const Mat33 frame = FrameOf(body);
    Node4C->R2C = DDC49(ItemC->Rot22, frame);
    Node4C->T50 = PositionOf(body) + FxMath::F5C4AA3(frame, Off40);
}

void FxInstance::OnWheel(const Drive::IFxCar& car, const SceneObject& model, float dt) {
    struct Side {
        int Wheel;
        bool Rolls;
        float Width;  // below 0 mirrored
    };
    static constexpr Side sides[] = {{0, true, 1},   {0, false, 1},    {1, true, -1},
                                     {1, false, -1}, {2, false, 1.3f}, {3, false, -1.3f}};
    const Side& side = sides[Attach10 - FxItem::Wheel0];
    const Place wheel = car.Wheel(side.Wheel);
    if (!wheel) return void(Node4C->A0 = false);
    Mat33 turn = FxMath::RotX(0);
    if (side.Rolls) {
        const float radius = car.WheelRadius(side.Wheel);
        if (radius > 0.01f) Info->Roll += Dot(car.Velocity(), model.Forward()) * dt / radius;
        turn = FxMath::RotX(Info->Roll);
    }
    turn[0] = side.Width;
    const Mat33 frame = FrameOf(model);
    Node4C->R2C = FxMath::F5B56A2(frame, turn);
    Node4C->T50 = PositionOf(*wheel) + FxMath::F5C4AA3(frame, Off40);
}

void FxInstance::OnLamp(const SceneObject& model) {
    const Place lamp = Info->Lamp ? Info->Lamp() : Place();
    if (!lamp) return OnBody(model);
    Node4C->R2C = FrameOf(*lamp);
    Node4C->T50 = PositionOf(*lamp) + FxMath::F5C4AA3(FrameOf(model), Off40);
}

void FxInstance::OnPort(const SceneObject& model) {
    const Place port = Info->Port ? Info->Port(Attach10 - FxItem::Port0) : Place();
    if (!port) return void(Node4C->A0 = false);
    Node4C->R2C = FrameOf(model);
    Node4C->T50 = PositionOf(*port);
}

}  // namespace Velmora::World::FxPcSys
