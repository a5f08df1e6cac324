/*
 * Covers the life of a rigid body, from construction to the release of its references.
 * ConstructBody fills in defaults, and SetUpBody then takes the mass and the shapes from a
 * description and derives the bounds and the inertia from them. PlaceBody puts the body somewhere
 * at rest, while EnterWorld and LeaveWorld set and clear its link to the world. The accessors for
 * position and velocity come from the BodyMotion template, which reaches the vectors through
 * PlainStorage.
 */
#include "physics/translated/world/Body.h"

#include "physics/runtime/layout/Constants.h"
#include "physics/translated/engine/RawFields.h"
#include "physics/translated/lib/Boxes.h"
#include "physics/translated/lib/NewAndDelete.h"
#include "physics/translated/lib/Vectors.h"
#include "physics/translated/world/BodyMotion.h"

namespace Velmora::Exact::X86 {

namespace {

// Vtables of the base classes, which an object has while it is constructed or destroyed.
constexpr u32 RootVtable = 0x106DC74, NodeVtable = 0x10E8464, PairOwnerVtable = 0x10E845C;
constexpr Ptr<F32> SpeedBound{0x10861AC}, CorrectionRate{0x108426C}, Restitution{0x107F940};

// Tells BodyMotion where a plain body stores its vectors: in fields of its own.
struct PlainStorage {
    using Object = SimBody;
    // The values are byte offsets from the start of the body, so At only has to add one to the
    // body's address.
    enum Vector : u32 {
        Position = SimBody::Position.Offset,
        PrevPosition = SimBody::PrevPosition.Offset,
        Velocity = SimBody::LinearVelocity.Offset,
    };
    static Ptr<Vec3> At(Ptr<SimBody> body, Vector v) { return Ptr<Vec3>(body.Address + v); }
    static Vec3 Get(Cpu& cpu, Ptr<SimBody> body, Vector v) { return cpu.Get(At(body, v)); }
    static void Set(Cpu& cpu, Ptr<SimBody> body, Vector v, const Vec3& value) { cpu.Put(At(body, v), value); }
};
using Motion = BodyMotion<PlainStorage>;
constexpr auto Position = PlainStorage::Position, PrevPosition = PlainStorage::PrevPosition,
               Velocity = PlainStorage::Velocity;

}  // namespace

// Each line ties one instance of the template to a routine address. The extra parentheses around
// Assign keep the comma between its template arguments from splitting the argument of the macro.
ROUTINE(00E646BA, Thiscall, Motion::Copy<Position>)
ROUTINE(00E64606, Thiscall, Motion::Get<Position>)
ROUTINE(00E646D8, Thiscall, Motion::Copy<PrevPosition>)
ROUTINE(00E64642, Thiscall, Motion::Get<PrevPosition>)
ROUTINE(00E646F6, Thiscall, Motion::Copy<Velocity>)
ROUTINE(00E6467E, Thiscall, Motion::Get<Velocity>)
ROUTINE(00E64714, Thiscall, Motion::Set<Position>)
ROUTINE(00E64732, Thiscall, Motion::Set<PrevPosition>)
ROUTINE(00E64750, Thiscall, (Motion::Assign<Position, PrevPosition>))
ROUTINE(00E64772, Thiscall, (Motion::Assign<PrevPosition, Position>))
ROUTINE(00E64794, Thiscall, Motion::PositionPlus)
ROUTINE(00E647F6, Thiscall, Motion::Add<Position>)
ROUTINE(00E64840, Thiscall, Motion::PositionMinus)
ROUTINE(00E648A2, Thiscall, Motion::MinusPosition)
ROUTINE(00E64904, Thiscall, Motion::Advance)
ROUTINE(00E64987, Thiscall, Motion::Set<Velocity>)
ROUTINE(00E649A5, Thiscall, Motion::Speed)
ROUTINE(00E649BD, Thiscall, Motion::SquaredSpeed)
ROUTINE(00E649D4, Thiscall, Motion::SpeedAlong)
ROUTINE(00E64A11, Thiscall, Motion::VelocityTimes)
ROUTINE(00E64AD5, Thiscall, Motion::TurnVelocity)
ROUTINE(00E64B0C, Thiscall, Motion::Add<Velocity>)
ROUTINE(00E64B56, Thiscall, Motion::LimitRise)

static Ptr<Vec3> VelocityTimesSpeed(Cpu& cpu, Ptr<SimBody> body, Ptr<Vec3> out, F32 factor) {
    cpu.Put(out, ScaledByLength(cpu.Get(body->*SimBody::LinearVelocity), factor));
    return out;
}
ROUTINE(00E64A69, Thiscall, VelocityTimesSpeed)

static void SetSpeed(Cpu& cpu, Ptr<SimBody> body, F32 speed) {
    const auto velocity = body->*SimBody::LinearVelocity;
    // Keeps the direction and replaces the length: velocity (3, 4, 0) with speed 10 becomes (6, 8,
    // 0).
    cpu.Put(velocity, Normalised(cpu.Get(velocity)) * speed);
}
ROUTINE(00E64B80, Thiscall, SetSpeed)

// These functions fill the slots of a vtable that a class does not need. There is one for each number of
// arguments.
static void DoNothing(Cpu&, Ptr<void>) {}
static void DoNothingWithTwo(Cpu&, Ptr<void>, u32, u32) {}
ROUTINE(00E6428A, Thiscall, DoNothing)
ROUTINE(00E6427F, Thiscall, DoNothingWithTwo)

static Ptr<SimBody> ConstructNode(Cpu& cpu, Ptr<SimBody> node) {
    // A new object starts without references; whoever keeps it has to count its own.
    cpu.Put(node->*SimBody::RefCount, 0);
    cpu.Put(node->*SimBody::VtablePointer, NodeVtable);
    return node;
}
ROUTINE(00E64DEC, Thiscall, ConstructNode)

Ptr<SimBody> ConstructBody(Cpu& cpu, Ptr<SimBody> body) {
    // The base part is constructed first. It stores the vtable of the node, which the next line
    // replaces, so this order decides which vtable the finished body has.
    ConstructNode(cpu, body);
    cpu.Put(body->*SimBody::VtablePointer, SimBody::Vtable);
    // Both lists start empty. They need a valid state here because DestroyBody destroys them even
    // if no shape or pair was ever added.
    cpu.Put(body->*SimBody::Pairs, {});
    cpu.Put(body->*SimBody::Shapes, {});
    SetWords(cpu, body, {24, 32, 36}, 0);

    const Vec3 zero = cpu.Get(Constant::ZeroVector);
    const Vec3 ones = cpu.Get(Constant::Ones);
    for (const auto field : {SimBody::Position, SimBody::LinearVelocity, SimBody::AngularVelocity,
                             SimBody::ForceAccum, SimBody::TorqueAccum, SimBody::Gravity})
        cpu.Put(body->*field, zero);
    cpu.Put(body->*SimBody::LinearFactors, ones);
    cpu.Put(body->*SimBody::AngularFactors, ones);
    cpu.Put(body->*SimBody::Rotation, cpu.Get(Constant::Identity));

    const F32 one(1);
    const F32 bound = cpu.Get(SpeedBound);
    cpu.Put(body->*SimBody::ForceScale, one);
    cpu.Put(body->*SimBody::MaxSpeed, bound);
    cpu.Put(body->*SimBody::MaxAngularSpeed, bound);
    // ConstructWheel overwrites CorrectionSpeedMax, CorrectionRate, ContactSoftness, Bounces and
    // HasFriction after this call, so a new default for one of these does not reach the wheels.
    // Changes to the other defaults do.
    cpu.Put(body->*SimBody::CorrectionSpeedMax, one);
    cpu.Put(body->*SimBody::CorrectionRate, cpu.Get(CorrectionRate));
    cpu.Put(body->*SimBody::ContactSoftness, F32());
    cpu.Put(body->*SimBody::Kind, SimBody::Dynamic);
    cpu.Put(body->*SimBody::Bounces, 1);
    cpu.Put(body->*SimBody::Restitution, cpu.Get(Restitution));
    cpu.Put(body->*SimBody::BounceSpeedMin, F32());
    for (const auto flag : {SimBody::NoResponse, SimBody::RespondsAlone, SimBody::HasJoints,
                            SimBody::BouncesOffBodies, SimBody::HasFriction, SimBody::HasFrictionDirection,
                            SimBody::HasSecondFriction, SimBody::TouchedBody, SimBody::Active})
        cpu.Put(body->*flag, 0);
    return body;
}
ROUTINE(00E5FC6D, Thiscall, ConstructBody)

static void DestroyPairs(Cpu& cpu, Ptr<SimBody> object) {
    // Continues the destruction that DestroyBody began. The vtable steps down to the class whose
    // part is being destroyed, and ends as that of the root class once the pairs are gone.
    cpu.Put(object->*SimBody::VtablePointer, PairOwnerVtable);
    Destroy<HandleElement>(cpu, Raw(object->*SimBody::Pairs));
    cpu.Put(object->*SimBody::VtablePointer, RootVtable);
}

// Releases the body's references to its shapes and to the bodies that it was paired with.
Ptr<SimBody> DestroyBody(Cpu& cpu, Ptr<SimBody> body) {
    // A derived object, such as a wheel, arrives with its own vtable. From here on it counts as a
    // plain body. The shapes go before the pairs, the reverse of the order in which ConstructBody
    // set them up.
    cpu.Put(body->*SimBody::VtablePointer, SimBody::Vtable);
    Destroy<HandleElement>(cpu, Raw(body->*SimBody::Shapes));
    DestroyPairs(cpu, body);
    return body;
}
ROUTINE(00E5FE70, Thiscall, DestroyBody)

ROUTINE(00E64DAE, Thiscall, DeleteObject<DestroyPairs>)
ROUTINE(00E64E14, Thiscall, DeleteObject<DestroyBody>)

Ptr<SimBody> EnterWorld(Cpu& cpu, Ptr<SimBody> body, Ptr<SimWorld> world) {
    // Stores only the link and does not add the body to any list of the world. VehicleStep reads
    // the length of the step through this link, so a car must have entered a world before it is
    // stepped.
    cpu.Put(body->*SimBody::World, world);
    return body;
}
ROUTINE(00E5FEC4, Thiscall, EnterWorld)

Ptr<SimBody> LeaveWorld(Cpu& cpu, Ptr<SimBody> body, u32) { return EnterWorld(cpu, body, {}); }
ROUTINE(00E5FED8, Thiscall, LeaveWorld)

static void CopyTranslation(Cpu& cpu, Ptr<Pose> pose, Ptr<Vec3> out) {
    const Pose p = cpu.Get(pose);
    // The translation is the fourth column of the pose, one component in each row.
    cpu.Put(out, {p.m[0][3], p.m[1][3], p.m[2][3]});
    // These registers are part of what the routine leaves behind, in addition to the vector at
    // out.
    cpu.eax = 12;
    cpu.ecx = out.Address;
    cpu.edx = pose.Address;
}
ROUTINE(00E5F024, Cdecl, CopyTranslation)

static Ptr<Mat3> AddMatrices(Cpu& cpu, Ptr<Mat3> out, Ptr<Mat3> a, Ptr<Mat3> b) {
    // Both operands are read before the result is written, so out may be the same matrix as a or
    // b.
    cpu.Put(out, cpu.Get(a) + cpu.Get(b));
    return out;
}
ROUTINE(00E651E9, Cdecl, AddMatrices)

static Ptr<Box> GrowBox(Cpu& cpu, Ptr<Box> box, Ptr<Vec3> point) {
    Box grown = cpu.Get(box);
    Grow(grown, cpu.Get(point));
    cpu.Put(box, grown);
    return box;
}
ROUTINE(005EB93E, Thiscall, GrowBox)

namespace {

// Calls f with each shape in list order. The end is read again on every pass, but element points
// into the list, so f must not make the list move its elements.
template <class F> void ForEachShape(Cpu& cpu, Ptr<SimBody> body, F f) {
    const auto shapes = body->*SimBody::Shapes;
    for (auto element = cpu.Get(shapes).Begin; element != cpu.Get(shapes).End; ++element) f(cpu.Get(element));
}

}  // namespace

static void ComputeBounds(Cpu& cpu, Ptr<SimBody> body) {
    // Growing starts from the empty box, so the first point sets the bounds. A body without shapes
    // keeps the empty box.
    Box bounds = cpu.Get(Constant::EmptyBox);
    ForEachShape(cpu, body, [&](Ptr<SimShape> shape) {
        switch (cpu.Get(shape->*SimShape::Kind)) {
            case SimShape::ShapeKind::Hull: {
                const auto hull = shape->*SimShape::Hull;
                // The vertices are used as they are stored, without any offset or rotation, so the
                // bounds are in the coordinates of the hull.
                for (u32 i = 0; i < cpu.Get(hull->*SimHull::VertexCount); ++i)
                    Grow(bounds, cpu.Get(cpu.Get(hull->*SimHull::Vertices) + i));
                break;
            }
            case SimShape::ShapeKind::Sphere: {
                // Two opposite corners are enough to enclose a sphere around the origin. A radius
                // of 0.5 adds (0.5, 0.5, 0.5) and (-0.5, -0.5, -0.5).
                const Vec3 corner = cpu.Get(Constant::Ones);
                const F32 radius = cpu.Get(shape->*SimShape::Radius);
                Grow(bounds, corner * radius);
                Grow(bounds, -corner * radius);
                break;
            }
        }
    });
    cpu.Put(body->*SimBody::Bounds, bounds);
}
ROUTINE(00E644A1, Thiscall, ComputeBounds)

Ptr<BodyDescription> ConstructDescription(Cpu& cpu, Ptr<BodyDescription> description) {
    // The base object is constructed first, so that the vtable stored next is the one that
    // remains. The mass is not set here, but SetUpBody reads it, so it must be filled in before
    // that.
    ConstructEngineObject(cpu, description.As<EngineObject>());
    cpu.Put(description->*BodyDescription::VtablePointer, BodyDescription::Vtable);
    cpu.Put(description->*BodyDescription::Shapes, {});
    return description;
}
ROUTINE(006420DD, Thiscall, ConstructDescription)

// Distributes the mass over the shapes in proportion to their volumes.
void SetUpBody(Cpu& cpu, Ptr<SimBody> body, Ptr<BodyDescription> description) {
    const F32 mass = cpu.Get(description->*BodyDescription::Mass);
    cpu.Put(body->*SimBody::Mass, mass);
    // The body must have its shapes before the bounds, the volumes and the inertia are computed,
    // because all of these go through the body's own list.
    AssignHandles(cpu, Raw(body->*SimBody::Shapes), Raw(description->*BodyDescription::Shapes));
    ComputeBounds(cpu, body);

    // The first pass adds up the volumes and the second hands out the mass, because a share needs
    // the complete total. With volumes 1 and 3 and a mass of 8, the shapes get 2 and 6. The total
    // and the mass must not be 0, since both are divisors.
    F32 total;
    ForEachShape(cpu, body, [&](Ptr<SimShape> shape) { total = F32(VolumeOf(cpu, shape) + total); });
    Mat3 inertia = cpu.Get(Constant::ZeroMatrix);
    ForEachShape(cpu, body, [&](Ptr<SimShape> shape) {
        inertia = inertia + InertiaOf(cpu, shape, F32(VolumeOf(cpu, shape) * mass / total));
    });
    cpu.Put(body->*SimBody::Inertia, inertia);
    // The inverses are stored next to the mass and the inertia. Code that changes one of those
    // later must update its inverse too.
    cpu.Put(body->*SimBody::InvMass, F32(1 / mass));
    cpu.Put(body->*SimBody::InvInertia, Inverse(inertia));
    // Gives up one reference to the description, so a caller that still needs it must hold
    // another. This stays last because the mass and the shapes are read from it above.
    ReleaseReference(cpu, From{0xE64293}, description.As<RefCounted>());
}
ROUTINE(00E64293, Thiscall, SetUpBody)

void PlaceBody(Cpu& cpu, Ptr<SimBody> body, Ptr<Vec3> position, Ptr<Mat3> rotation) {
    constexpr From from{0xE64439};
    // Position and velocity are set through the vtable, so a class that stores these vectors
    // elsewhere can supply its own functions. The rotation and the angular velocity are written
    // directly to the body's fields.
    CallSlot(cpu, from, body, SimBody::SetPosition, position);
    cpu.Put(body->*SimBody::Rotation, cpu.Get(rotation));
    CallSlot(cpu, from, body, SimBody::SetLinearVelocity, Constant::ZeroVector);
    cpu.Put(body->*SimBody::AngularVelocity, cpu.Get(Constant::ZeroVector));
    // The saving comes after the new position and rotation are in place. If it came earlier, the
    // saved state would still describe the old place.
    CallSlot(cpu, from, body, SimBody::SavePosition);
    cpu.Put(body->*SimBody::SavedRotation, cpu.Get(body->*SimBody::Rotation));
}
ROUTINE(00E64439, Thiscall, PlaceBody)

}  // namespace Velmora::Exact::X86
