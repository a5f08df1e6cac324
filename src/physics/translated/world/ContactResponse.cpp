#include "physics/translated/world/ContactResponse.h"

#include <optional>

#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/world/BodyQueries.h"

namespace Velmora::Exact::X86 {

namespace {

// How quickly the penetration of two bodies is removed. For contacts with terrain, the body has fields of the
// same names.
constexpr Ptr<F32> CorrectionRate{0x107A5AC}, CorrectionSpeedMax = Constant::One;
constexpr Ptr<F32> UsualRestitution = Constant::Half;

constexpr Ptr<F32> FixedFrictionLow = Constant::MinusOne;

// The squared speeds below which a body counts as not sliding. The first one is for materials with fixed
// friction.
constexpr Ptr<F32> SlowestFixedSliding{0x10888A8};
constexpr Ptr<double> SlowestSliding{0x108A018};

// The material class of terrain on which all bodies without a friction of their own (HasFriction) have the
// same one, from -1 to 1 times the normal force.
constexpr u8 FixedFriction = 1;

F32 DepthOf(Cpu& cpu, u8 contact) {
    const F32 depth = cpu.Get(ContactBuffer::Depth + contact);
    return depth < cpu.Get(Constant::Zero) ? F32() : depth;
}

F32 StepTime(Cpu& cpu, Ptr<SimBody> body) { return cpu.Get(cpu.Get(body->*SimBody::World)->*SimWorld::Dt); }

// Returns the speed at which a contact should separate, and stores it in ContactBuffer: that of a bounce, but
// at least the correction speed, which removes the penetration.
F32 ChooseTargetSpeed(Cpu& cpu, u8 contact, F32 restitution, F32 speed, F32 correction) {
    const double bounce = -(restitution * speed);
    const F32 target = bounce > correction ? F32(bounce) : correction;
    cpu.Put(ContactBuffer::TargetSpeed + contact, target);
    return target;
}

// Returns the direction of a velocity in the plane of a contact, and the direction perpendicular to it in
// that plane. Returns nothing if the velocity in the plane is too small.
std::optional<Directions> SlidingDirections(const Vec3& normal, const Vec3& velocity, double slowest) {
    const Vec3 sliding = velocity - normal * F32(Dot(normal, velocity));
    if (SquaredLength(sliding) < slowest) return {};
    const Vec3 first = Normalised(sliding);
    return Directions{first, Normalised(Cross(normal, first))};
}

// Adds the rows for one contact of a body with the terrain.
class TerrainContact {
  public:
    TerrainContact(Cpu& cpu, Ptr<SimBody> body, u8 contact)
        : _cpu(cpu),
          _body(body),
          _contact(contact),
          _point(cpu.Get(ContactBuffer::Point + contact)),
          _normal(cpu.Get(ContactBuffer::Normal + contact)),
          _arm(LeverArm(cpu, body, _point)) {}

    void AddRows() {
        AddNormalRow();
        if (Get(SimBody::HasFriction))
            AddFriction();
        else if (_cpu.Get(ContactBuffer::Material + _contact) == FixedFriction)
            AddFixedFriction();
    }

  private:
    template <class T> T Get(Field<SimBody, T> field) const { return _cpu.Get(_body->*field); }

    void AddNormalRow() {
        const Vec3 angular = Cross(_arm, _normal);
        const F32 turning = F32(Dot(angular, Get(SimBody::AngularVelocity)));
        const F32 speed = F32(SpeedAlong(_cpu, _body, _normal) + turning);
        const double correction =
            DepthOf(_cpu, _contact) * Get(SimBody::CorrectionRate) / StepTime(_cpu, _body);
        const F32 maxCorrection = Get(SimBody::CorrectionSpeedMax);
        F32 target = correction > maxCorrection ? maxCorrection : F32(correction);
        if (Get(SimBody::Bounces))
            target = ChooseTargetSpeed(_cpu, _contact, Get(SimBody::Restitution), speed, target);
        else
            _cpu.Put(ContactBuffer::TargetSpeed + _contact, target);
        _normalRow = AppendRow(_cpu, Get(SimBody::World),
                               {.A = {_body, _normal, angular},
                                .Softness = Get(SimBody::ContactSoftness),
                                .Target = target,
                                .Hi = _cpu.Get(Constant::NoUpperBound)});
    }

    // The velocity by which the direction of friction is chosen. As in the PC program, it is not quite that
    // of the body's point at the contact: the part that comes from the rotation has the opposite sign.
    Vec3 Velocity() const {
        const Vec3 arm = _point - PositionOf(_cpu, _body);
        const Vec3 linear = LinearVelocityOf(_cpu, _body);
        return linear + Cross(arm, Get(SimBody::AngularVelocity));
    }

    void AddFriction() {
        const bool fixedDirection = Get(SimBody::HasFrictionDirection);
        const Vec3 along = fixedDirection ? Get(SimBody::FrictionDirection) : Velocity();
        auto directions = SlidingDirections(_normal, along, _cpu.Get(SlowestSliding));
        if (!directions) {
            if (fixedDirection) return;
            directions = Perpendicular(_cpu, _normal);
        }
        const F32 friction = Get(SimBody::Friction);
        AddFrictionRow(directions->First, Negate(friction), friction);
        if (fixedDirection && !Get(SimBody::HasSecondFriction)) return;
        const F32 second = fixedDirection ? Get(SimBody::SecondFriction) : friction;
        AddFrictionRow(directions->Second, Negate(second), second);
    }

    void AddFixedFriction() {
        auto directions = SlidingDirections(_normal, Velocity(), _cpu.Get(SlowestFixedSliding));
        if (!directions) directions = Perpendicular(_cpu, _normal);
        for (const Vec3& direction : {directions->First, directions->Second})
            AddFrictionRow(direction, _cpu.Get(FixedFrictionLow), F32(1));
    }

    void AddFrictionRow(const Vec3& direction, F32 lo, F32 hi) {
        AppendRow(_cpu, Get(SimBody::World),
                  {.A = {_body, direction, Cross(_arm, direction)},
                   .Lo = lo,
                   .Hi = hi,
                   .FrictionIndex = _normalRow});
    }

    Cpu& _cpu;
    Ptr<SimBody> _body;
    u8 _contact;
    Vec3 _point, _normal, _arm;
    i32 _normalRow = -1;
};

}  // namespace

PairContact::PairContact(Cpu& cpu, Ptr<SimBody> a, Ptr<SimBody> b, u8 contact, F32 usualRestitution)
    : Normal(cpu.Get(ContactBuffer::Normal + contact)), Restitution(usualRestitution) {
    const Vec3 point = cpu.Get(ContactBuffer::Point + contact);
    const Vec3 against = -Normal;
    const Vec3 armA = LeverArm(cpu, a, point);
    const Vec3 armB = LeverArm(cpu, b, point);
    AngularA = Cross(armA, Normal);
    AngularB = Cross(armB, against);
    const F32 turningA = F32(Dot(AngularA, cpu.Get(a->*SimBody::AngularVelocity)));
    const F32 turningB = F32(Dot(AngularB, cpu.Get(b->*SimBody::AngularVelocity)));
    const F32 speedA = F32(SpeedAlong(cpu, a, Normal) + turningA);
    Speed = F32((SpeedAlong(cpu, b, against) + speedA) + turningB);

    bool any = false;
    for (Ptr<SimBody> body : {b, a}) {
        if (!cpu.Get(body->*SimBody::BouncesOffBodies) || !cpu.Get(body->*SimBody::Bounces)) continue;
        const F32 restitution = cpu.Get(body->*SimBody::Restitution);
        Restitution = any ? F32(Restitution + restitution) : body == a ? F32(0 + restitution) : restitution;
        const F32 slowestApproach = Negate(cpu.Get(body->*SimBody::BounceSpeedMin));
        if (!(Speed < slowestApproach)) Speed = slowestApproach;
        any = true;
    }
}

namespace {

void RespondToContact(Cpu& cpu, Ptr<SimBody> a, Ptr<SimBody> b, u8 contact) {
    const PairContact pair(cpu, a, b, contact, cpu.Get(UsualRestitution));
    const F32 rate = cpu.Get(CorrectionRate);
    const double wanted = DepthOf(cpu, contact) * rate / StepTime(cpu, a);
    const F32 correction = wanted > cpu.Get(CorrectionSpeedMax) ? F32(1) : F32(wanted);
    const F32 target = ChooseTargetSpeed(cpu, contact, pair.Restitution, pair.Speed, correction);

    const F32 scaleA = cpu.Get(a->*SimBody::ForceScale);
    const F32 scaleB = cpu.Get(b->*SimBody::ForceScale);
    ConstraintRow row{.A = {a, pair.Normal, pair.AngularA, scaleA, scaleA},
                      .B = {b, -pair.Normal, pair.AngularB, scaleB, scaleB},
                      .Target = target,
                      .Hi = cpu.Get(Constant::NoUpperBound)};
    if (cpu.Get(a->*SimBody::RespondsAlone) == 1) {
        row.A.TorqueScale = F32(rate * scaleA);
        row.B = {};
    }
    AppendRow(cpu, cpu.Get(a->*SimBody::World), row);
}

}  // namespace

Directions Perpendicular(Cpu& cpu, const Vec3& n) {
    if (!(Abs(n.z) > cpu.Get(Constant::RootOfHalf))) {
        const F32 a = F32(n.x * n.x + n.y * n.y);
        const F32 k = F32(1 / SquareRoot(a));
        const Vec3 p{F32(-(n.y * k)), F32(k * n.x), F32()};
        return {p, {F32(-(n.z * p.y)), F32(n.z * p.x), F32(k * a)}};
    }
    const F32 a = F32(n.y * n.y + n.z * n.z);
    const F32 k = F32(1 / SquareRoot(a));
    const Vec3 p{F32(), F32(-(n.z * k)), F32(k * n.y)};
    return {p, {F32(k * a), F32(-(n.x * p.z)), F32(n.x * p.y)}};
}

void RespondToTerrain(Cpu& cpu, Ptr<SimBody> body) {
    for (u8 contact = 0; contact < cpu.Get(ContactBuffer::Count); ++contact)
        TerrainContact(cpu, body, contact).AddRows();
}
ROUTINE(00E62FF3, Thiscall, RespondToTerrain)

void RespondToBody(Cpu& cpu, Ptr<SimBody> body, Ptr<SimBody> other, u8 isSensor) {
    if (isSensor) return;
    for (u8 contact = 0; contact < cpu.Get(ContactBuffer::Count); ++contact)
        RespondToContact(cpu, body, other, contact);
}
ROUTINE(00E63DE6, Thiscall, RespondToBody)

namespace {

void StorePerpendicular(Cpu& cpu, Ptr<Vec3> normal, Ptr<Vec3> first, Ptr<Vec3> second) {
    const Directions directions = Perpendicular(cpu, cpu.Get(normal));
    cpu.Put(first, directions.First);
    cpu.Put(second, directions.Second);
}

}  // namespace

ROUTINE(00E64E3B, Cdecl, StorePerpendicular)

}  // namespace Velmora::Exact::X86
