// The motion of one body in a step: integration, damping, and the values that depend on its pose.
#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/SimWorld.h"
#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/lib/Quaternions.h"
#include "physics/translated/world/Body.h"
#include "physics/translated/world/BodyQueries.h"
#include "physics/translated/world/Contacts.h"

namespace Velmora::Exact::X86 {

namespace {

// SpeedTolerance multiplies the square of the maximum speed, so it is a tolerance for the squared
// speed and not for the speed itself.
constexpr Ptr<F32> SpeedTolerance{0x1088904}, AngularDamping{0x108426C};

// Position and rotation advance by the two-step Adams-Bashforth method, at the rate (3 * now - before) / 2.
// These are the velocities after and before this step.
F32 StepRate(F32 now, F32 before, F32 three, F32 half) { return F32((three * now - before) * half); }

// The comparison uses squares, so only a vector that is too long costs a square root. A zero
// vector is never longer than the limit and so never reaches the division. With the limit 2, (3,
// 4, 0) has the squared length 25 > 4 and becomes (1.2, 1.6, 0).
Vec3 LimitLength(const Vec3& v, F32 limit) {
    if (!(SquaredLength(v) > limit * limit)) return v;
    return (v / Length(v)) * limit;
}

}  // namespace

void IntegrateBody(Cpu& cpu, Ptr<SimBody> body) {
    const F32 dt = cpu.Get(cpu.Get(body->*SimBody::World)->*SimWorld::Dt);
    const F32 three = cpu.Get(Constant::Three);
    const F32 half = cpu.Get(Constant::Half);
    const Mat3 rotation = cpu.Get(body->*SimBody::Rotation);
    // Must come before the motion below: Pose keeps the pose from the start of the step, from
    // which CollideHulls later takes the previous corners of triangles.
    cpu.Put(body->*SimBody::Pose, ToMat4(PoseOf(rotation, PositionOf(cpu, body))));

    // Both old velocities must be read before anything is added, because the two-step method below
    // needs the values from before and after this step.
    const Vec3 oldVelocity = CopyOfLinearVelocity(cpu, body);
    const Vec3 oldSpin = cpu.Get(body->*SimBody::AngularVelocity);
    const Vec3 acceleration = cpu.Get(body->*SimBody::ForceAccum) * cpu.Get(body->*SimBody::InvMass);
    // The solver's forces go through separate matrices, which contain the body's linear and
    // angular factors. The accumulated force and torque use the plain inverse mass and inertia.
    const Vec3 constraintAcceleration =
        Rotate(cpu.Get(body->*SimBody::LinearInvMass), cpu.Get(body->*SimBody::ConstraintForce));
    AddVelocity(cpu, body, (acceleration + constraintAcceleration) * dt);

    const Vec3 angularAcceleration =
        Rotate(cpu.Get(body->*SimBody::WorldInvInertia), cpu.Get(body->*SimBody::TorqueAccum));
    const Vec3 constraintAngularAcceleration =
        Rotate(cpu.Get(body->*SimBody::FactoredWorldInvInertia), cpu.Get(body->*SimBody::ConstraintTorque));
    Vec3 spin = oldSpin + (angularAcceleration + constraintAngularAcceleration) * dt;
    cpu.Put(body->*SimBody::AngularVelocity, spin);

    // Gravity is already a change of velocity for one step, so it is not multiplied by dt. It is
    // added before the speed limit, which therefore covers it too.
    if (!cpu.Get(body->*SimBody::TouchedTerrain)) AddVelocity(cpu, body, GravityOf(cpu, body));
    const F32 maxSpeed = cpu.Get(body->*SimBody::MaxSpeed);
    if (SquaredSpeedOf(cpu, body) > (maxSpeed * maxSpeed) * cpu.Get(SpeedTolerance))
        CallSlot(cpu, From{0xE627DE}, body, SimBody::SetSpeed, maxSpeed);
    // Reads the angular velocity back from memory, so that a change made by one of the vtable
    // calls above counts. The limited value also drives the rotation below.
    spin = LimitLength(cpu.Get(body->*SimBody::AngularVelocity), cpu.Get(body->*SimBody::MaxAngularSpeed));
    cpu.Put(body->*SimBody::AngularVelocity, spin);

    // For example, if a component of the velocity rises from 2 to 4 and dt is 0.1, the body moves
    // by (3 * 4 - 2) / 2 * 0.1 = 0.5 along that axis.
    MoveBody(cpu, body, ((LinearVelocityTimes(cpu, body, three) - oldVelocity) * half) * dt);

    const Quat orientation = QuatOf(cpu, cpu.Get(body->*SimBody::Rotation));
    // The angular velocity becomes a quaternion whose scalar part is 0, so that it can be
    // multiplied by the orientation.
    const Quat rate{F32(), StepRate(spin.x, oldSpin.x, three, half), StepRate(spin.y, oldSpin.y, three, half),
                    StepRate(spin.z, oldSpin.z, three, half)};
    // The derivative of an orientation is half the product of angular velocity and orientation.
    // This half is separate from the one in StepRate. From the identity, a steady spin of 2 about
    // z with dt 0.1 gives a z part of 0.1, which is a turn of about 0.2.
    const Quat change = (Product(rate, orientation) * half) * dt;
    // The sum is no longer a unit quaternion. Without normalising, the matrix would drift away
    // from a pure rotation, and UpdateDerivedState could not use its transpose as its inverse.
    cpu.Put(body->*SimBody::Rotation, RotationOf(Normalised(orientation + change), cpu.Get(Constant::Two)));
}
ROUTINE(00E627DE, Thiscall, IntegrateBody)

void DampBody(Cpu& cpu, Ptr<SimBody> body) {
    const auto force = body->*SimBody::ForceAccum;
    const auto torque = body->*SimBody::TorqueAccum;
    const Vec3 drag = LinearVelocityTimes(cpu, body, cpu.Get(Constant::Three));
    // The drag does not depend on the mass, so a heavy body slows down less: at speed 2 the force
    // is 6, which slows a body of mass 3 by 2 per second. This only changes the accumulators, so
    // it has an effect only if it runs before IntegrateBody reads them.
    cpu.Put(force, cpu.Get(force) - drag);
    cpu.Put(torque, cpu.Get(torque) - cpu.Get(body->*SimBody::AngularVelocity) * cpu.Get(AngularDamping));
}
ROUTINE(00E626F9, Thiscall, DampBody)

namespace {

constexpr Ptr<F32> LowestZ{0x1099100}, HighestZ{0x108BFD8};
// Limits for the squared length of a rotation's second column, which should be 1.
constexpr Ptr<F32> ShortestAxis{0x1089EC8}, LongestAxis{0x108A5B4};
// Here the memory images hold the addresses of two routines, such as LoadPose and TransformPoints: one loads
// a pose, and the other transforms points by it.
constexpr Ptr<u32> LoadPoseRoutine{0x11A9774}, TransformPointsRoutine{0x11A9768};

Mat3 Diagonal(F32 a, F32 b, F32 c) { return {{{a, F32(), F32()}, {F32(), b, F32()}, {F32(), F32(), c}}}; }

// Both limits belong to the range. A NaN passes, because both comparisons are false for it, which
// is why IsInWorld tests for NaN separately.
bool IsWithin(F32 value, F32 low, F32 high) { return !(value < low) && !(value > high); }

bool IsInWorld(Cpu& cpu, const Vec3& p) {
    return !std::isnan(p.x) && !std::isnan(p.y) && !std::isnan(p.z) &&
           IsWithin(p.z, cpu.Get(LowestZ), cpu.Get(HighestZ));
}

void TransformHull(Cpu& cpu, Ptr<SimBody> body, Ptr<SimHull> hull) {
    constexpr From from{0xE621F1};
    StackFrame frame(cpu, from);
    const auto pose = frame.Local<Pose>();
    cpu.Put(pose, PoseOf(cpu.Get(body->*SimBody::Rotation), PositionOf(cpu, body)));
    // The pose loaded here is the one that the next call applies, so the two calls must stay
    // together and in this order. Both addresses are read from memory at each call, so the
    // routines chosen there are used.
    CallAddress(cpu, From{0xE6260C}, cpu.Get(LoadPoseRoutine), Ptr<void>(), pose);
    CallAddress(cpu, From{0xE6262F}, cpu.Get(TransformPointsRoutine), Ptr<void>(),
                cpu.Get(hull->*SimHull::WorldVertices), cpu.Get(hull->*SimHull::Vertices),
                u32{cpu.Get(hull->*SimHull::VertexCount)});
    frame.Leave();
}

}  // namespace

u32 UpdateDerivedState(Cpu& cpu, Ptr<SimBody> body) {
    const Mat3 rotation = cpu.Get(body->*SimBody::Rotation);
    const Mat3 transposed = Transposed(rotation);
    const Mat3 inverse = cpu.Get(body->*SimBody::InvInertia);
    const F32 invMass = cpu.Get(body->*SimBody::InvMass);
    const Vec3 linear = cpu.Get(body->*SimBody::LinearFactors);
    const Vec3 angular = cpu.Get(body->*SimBody::AngularFactors);
    // Each call starts by making the body active again, so a reset further down lasts only until
    // the next call.
    cpu.Put(body->*SimBody::Active, 1);
    // Turns the inverse inertia from body axes into physics space: the transpose takes a torque
    // into body axes, and the rotation takes the result back.
    cpu.Put(body->*SimBody::WorldInvInertia, Product(Product(rotation, inverse), transposed));
    cpu.Put(body->*SimBody::LinearInvMass,
            Diagonal(F32(invMass * linear.x), F32(invMass * linear.y), F32(invMass * linear.z)));
    // The angular factors scale the result in body axes, before it is rotated back. With a factor
    // of 0, constraint torques cause no angular acceleration about that body axis.
    const Mat3 factored = Product(rotation, Diagonal(angular.x, angular.y, angular.z));
    cpu.Put(body->*SimBody::FactoredWorldInvInertia, Product(Product(factored, inverse), transposed));

    const auto shapes = cpu.Get(body->*SimBody::Shapes);
    for (auto element = shapes.Begin; element != shapes.End; ++element) {
        const auto shape = cpu.Get(element);
        // Bodies without a hull never reach the checks below, so their position and rotation are
        // not reset here.
        if (cpu.Get(shape->*SimShape::Kind) != SimShape::ShapeKind::Hull) continue;
        const bool isInWorld = IsInWorld(cpu, PositionOf(cpu, body));
        if (!isInWorld) CallSlot(cpu, From{0xE6251E}, body, SimBody::SetPosition, Constant::ZeroVector);
        const F32 axisLength(SquaredLength(Column(cpu.Get(body->*SimBody::Rotation), 1)));
        // An invalid position also resets the rotation, but an invalid rotation alone leaves the
        // position as it is.
        if (!isInWorld || !IsWithin(axisLength, cpu.Get(ShortestAxis), cpu.Get(LongestAxis))) {
            cpu.Put(body->*SimBody::Rotation, cpu.Get(Constant::Identity));
            cpu.Put(body->*SimBody::Active, 0);
            // The remaining hulls are not transformed, and the matrices stored above still belong
            // to the old rotation. The next call computes them from the identity.
            return body.Address;
        }
        TransformHull(cpu, body, shape->*SimShape::Hull);
    }
    return shapes.End.Address;
}
ROUTINE(00E621F1, Thiscall, UpdateDerivedState)

namespace {

// A body that comes to rest on the terrain. The more contacts support it from below, the stronger its motion
// is damped.
struct SettlingBody : SimBody {
    static constexpr Field<SettlingBody, F32> Support{616};  // 0.5 for each supporting contact
};

constexpr Ptr<F32> ForceFactor{0x1084268}, WeightPerMass{0x108A7D4};
// The least cosine of the angle between a supporting contact's normal and the body's up axis.
constexpr Ptr<F32> SupportingCosine{0x108A7D0};
// Both limits are compared with squares, so a quarter means an angular speed of 0.5.
constexpr Ptr<F32> SquaredRestSpeed = Constant::One, SquaredRestSpin = Constant::Quarter;

}  // namespace

static Ptr<Vec3> GetGravity(Cpu& cpu, Ptr<SimBody> body, Ptr<Vec3> out) {
    cpu.Put(out, cpu.Get(body->*SimBody::Gravity));
    return out;
}
ROUTINE(00622E90, Thiscall, GetGravity)

static void MeasureSupport(Cpu& cpu, Ptr<SettlingBody> body) {
    FindTerrainContacts(cpu, body);
    // The third column of the rotation is the body's up axis in physics space. A contact supports
    // the body only relative to this axis, so a tilted body counts other contacts than an upright
    // one.
    const Vec3 up = Column(cpu.Get(body->*SimBody::Rotation), 2);
    F32 support;
    for (u32 i = 0; i < cpu.Get(ContactBuffer::Count); ++i)
        if (Dot(cpu.Get(ContactBuffer::Normal + i), up) > cpu.Get(SupportingCosine))
            support = F32(support + cpu.Get(Constant::Half));
    cpu.Put(body->*SettlingBody::Support, support);
}
ROUTINE(0061D682, Thiscall, MeasureSupport)

// Besides the damping, Support scales a constant force forwards and a constant torque about the side axis.
static void AddSettlingForces(Cpu& cpu, Ptr<SettlingBody> body) {
    const F32 factor = cpu.Get(ForceFactor);
    const F32 support = cpu.Get(body->*SettlingBody::Support);
    const Mat3 rotation = cpu.Get(body->*SimBody::Rotation);
    const Vec3 force = -LinearVelocityTimes(cpu, body, factor) + -Column(rotation, 1) * factor;
    const Vec3 torque = -cpu.Get(body->*SimBody::AngularVelocity) * factor + -Column(rotation, 0) * factor;
    const Vec3 weight{F32(), F32(), F32(cpu.Get(WeightPerMass) * cpu.Get(body->*SimBody::Mass))};
    // Replaces the accumulated force and torque instead of adding to them, so forces added earlier
    // are lost, and DampBody has to come afterwards. Without support, only the weight and the
    // damping from DampBody remain.
    cpu.Put(body->*SimBody::ForceAccum, force * support + weight);
    cpu.Put(body->*SimBody::TorqueAccum, torque * support);
    DampBody(cpu, body);
}
ROUTINE(0061D722, Thiscall, AddSettlingForces)

// Integrates the body's motion. Then sets its linear and its angular velocity to zero if they are small.
static void IntegrateSettling(Cpu& cpu, Ptr<SettlingBody> body) {
    IntegrateBody(cpu, body);
    // The body has already moved in this step when its velocity is set to zero. A body at rest
    // gets going only if a single step lifts its speed above the limit; a smaller gain is removed
    // again each time.
    if (SquaredSpeedOf(cpu, body) <= cpu.Get(SquaredRestSpeed))
        CallSlot(cpu, From{0x61DAF5}, body, SimBody::SetLinearVelocity, Constant::ZeroVector);
    const auto spin = body->*SimBody::AngularVelocity;
    if (SquaredLength(cpu.Get(spin)) <= cpu.Get(SquaredRestSpin))
        cpu.Put(spin, cpu.Get(Constant::ZeroVector));
}
ROUTINE(0061DAF5, Thiscall, IntegrateSettling)

}  // namespace Velmora::Exact::X86
