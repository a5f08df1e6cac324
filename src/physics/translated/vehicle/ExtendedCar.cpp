// A variant of the car that stores its position and velocity in entries (ParamVector), not in the fields of
// SimBody.
#include "physics/runtime/layout/Constants.h"
#include "physics/translated/lib/NewAndDelete.h"
#include "physics/translated/lib/ParamVector.h"
#include "physics/translated/vehicle/Car.h"
#include "physics/translated/world/BodyMotion.h"

namespace Velmora::Exact::X86 {

namespace {

// Extends SimCar with four ParamVector entries and registers the routines that read and change
// them. CarVectors tells the BodyMotion templates where the position, previous position and
// velocity of such a car are, and OneVector lets the same templates work on a lone ParamVector.
// Reads and writes of the entries go through ParamVector::Get and ParamVector::Set. Construction
// runs the base constructor first, then installs the vtable and sets the four entries to zero.
struct ExtendedCar : SimCar {
    static constexpr u32 Vtable = 0x10E873C;

    // The four entries start 36 bytes apart (21824, 21860, 21896, 21932), so a ParamVector may
    // take up at most 36 bytes here, or a write to one entry would reach into the next.
    static constexpr Field<ExtendedCar, ParamVector> Position{21824};
    static constexpr Field<ExtendedCar, ParamVector> PrevPosition{21860};
    static constexpr Field<ExtendedCar, ParamVector> Velocity{21896};
    static constexpr Field<ExtendedCar, ParamVector> Further{21932};  // purpose unknown; only has accessors
};

struct CarVectors {
    using Object = ExtendedCar;
    // The enumerators are byte offsets and not indices, because At adds them to the address of the
    // car. For a car at 0x1000, Velocity is at 0x1000 + 21896 = 0x6588.
    enum Vector : u32 {
        Position = ExtendedCar::Position.Offset,
        PrevPosition = ExtendedCar::PrevPosition.Offset,
        Velocity = ExtendedCar::Velocity.Offset,
        Further = ExtendedCar::Further.Offset,
    };
    static Ptr<ParamVector> At(Ptr<ExtendedCar> car, Vector v) { return Ptr<ParamVector>(car.Address + v); }
    static Vec3 Get(Cpu& cpu, Ptr<ExtendedCar> car, Vector v) { return ParamVector::Get(cpu, At(car, v)); }
    static void Set(Cpu& cpu, Ptr<ExtendedCar> car, Vector v, const Vec3& value) {
        ParamVector::Set(cpu, At(car, v), value);
    }
};

// Lets BodyMotion work on a single vector, which is both the position and the velocity.
struct OneVector {
    using Object = ParamVector;
    // The two values differ, but Get and Set ignore that argument, so both names reach the same
    // ParamVector.
    enum Vector : u32 { Position, Velocity };
    static Vec3 Get(Cpu& cpu, Ptr<ParamVector> vector, Vector) { return ParamVector::Get(cpu, vector); }
    static void Set(Cpu& cpu, Ptr<ParamVector> vector, Vector, const Vec3& value) {
        ParamVector::Set(cpu, vector, value);
    }
};
using Member = BodyMotion<OneVector>;

using Car = BodyMotion<CarVectors>;
constexpr auto Position = CarVectors::Position, PrevPosition = CarVectors::PrevPosition,
               Velocity = CarVectors::Velocity, Further = CarVectors::Further;

}  // namespace

static Ptr<ExtendedCar> ConstructExtendedCar(Cpu& cpu, Ptr<ExtendedCar> car) {
    ConstructCar(cpu, car);
    // Written after the base constructor has run, so that this class's table is the one that stays
    // in the finished object.
    cpu.Put(car->*SimBody::VtablePointer, ExtendedCar::Vtable);
    for (const auto vector : {Position, PrevPosition, Velocity, Further})
        CarVectors::Set(cpu, car, vector, cpu.Get(Constant::ZeroVector));
    return car;
}
ROUTINE(00E7EAC2, Thiscall, ConstructExtendedCar)

static void DestroyExtendedCar(Cpu& cpu, Ptr<ExtendedCar> car) {
    // While a C++ destructor runs, the object counts as an object of that destructor's class, so
    // this table is put back before the base destructor takes over.
    cpu.Put(car->*SimBody::VtablePointer, ExtendedCar::Vtable);
    DestroyCar(cpu, car);
}
ROUTINE(00E7EB7B, Thiscall, DestroyExtendedCar)
ROUTINE(00E7F0A4, Thiscall, DeleteObject<DestroyExtendedCar>)

ROUTINE(00E7ECDB, Thiscall, Car::Set<Position>)
ROUTINE(00E7ECF9, Thiscall, Car::Set<PrevPosition>)
ROUTINE(00E7EE07, Thiscall, Car::Set<Velocity>)
ROUTINE(00E7EBCD, Thiscall, Car::Get<Position>)
ROUTINE(00E7EC09, Thiscall, Car::Get<PrevPosition>)
ROUTINE(00E7EC45, Thiscall, Car::Get<Velocity>)
ROUTINE(00E7F068, Thiscall, Car::Get<Further>)
ROUTINE(00E7EC81, Thiscall, Car::Copy<Position>)
ROUTINE(00E7EC9F, Thiscall, Car::Copy<PrevPosition>)
ROUTINE(00E7ECBD, Thiscall, Car::Copy<Velocity>)
ROUTINE(00E7ED39, Thiscall, (Car::Assign<PrevPosition, Position>))
ROUTINE(00E7ED17, Thiscall, (Car::Assign<Position, PrevPosition>))
ROUTINE(00E7ED5B, Thiscall, Car::PositionPlus)
ROUTINE(00E7ED7C, Thiscall, Car::Add<Position>)
ROUTINE(00E7ED9A, Thiscall, Car::PositionMinus)
ROUTINE(00E7EDBB, Thiscall, Car::MinusPosition)
ROUTINE(00E7EDDC, Thiscall, Car::Advance)
ROUTINE(00E7EE25, Thiscall, Car::Speed)
ROUTINE(00E7EE3E, Thiscall, Car::SquaredSpeed)
ROUTINE(00E7EE57, Thiscall, Car::SpeedAlong)
ROUTINE(00E7EE75, Thiscall, Car::VelocityTimes)
ROUTINE(00E7EF11, Thiscall, Car::TurnVelocity)
ROUTINE(00E7EF2F, Thiscall, Car::Add<Velocity>)
ROUTINE(00E7EF4D, Thiscall, Car::LimitRise)

// Rounds differently from the function of SimBody, which multiplies the length by the factor first.
static Ptr<Vec3> VelocityTimesSpeed(Cpu& cpu, Ptr<ExtendedCar> car, Ptr<Vec3> out, F32 factor) {
    const Vec3 velocity = CarVectors::Get(cpu, car, Velocity);
    // Evaluated from left to right, and the order decides the rounding. A velocity of (3, 4, 0)
    // has the length 5 and becomes (15, 20, 0); a factor of 2 then gives (30, 40, 0).
    cpu.Put(out, velocity * Length(velocity) * factor);
    // The caller passes the address for the result and gets it back, which is how x86 code returns
    // a struct by value.
    return out;
}
ROUTINE(00E7EE9D, Thiscall, VelocityTimesSpeed)

// SetSpeed has no effect on this class.
static void IgnoreSpeed(Cpu&, Ptr<ExtendedCar>, F32) {}
// Under thiscall the callee removes its stack arguments, so the F32 stays in the signature
// although the body is empty.
ROUTINE(00E7EF92, Thiscall, IgnoreSpeed)

static void SetFurther(Cpu& cpu, Ptr<ExtendedCar> car, Vec3 value) {
    CarVectors::Set(cpu, car, Further, value);
}
ROUTINE(00E7F049, Thiscall, SetFurther)

ROUTINE(00E7F0CB, Thiscall, Member::Get<OneVector::Position>)
ROUTINE(00E7F107, Thiscall, Member::PositionPlus)
ROUTINE(00E7F166, Thiscall, Member::Add<OneVector::Position>)
ROUTINE(00E7F1F6, Thiscall, Member::PositionMinus)
ROUTINE(00E7F255, Thiscall, Member::MinusPosition)
ROUTINE(00E7F35A, Thiscall, Member::Speed)
ROUTINE(00E7F3A6, Thiscall, Member::SquaredSpeed)
ROUTINE(00E7F3F2, Thiscall, Member::SpeedAlong)
ROUTINE(00E7F444, Thiscall, Member::VelocityTimes)
ROUTINE(00E7F49E, Thiscall, Member::TurnVelocity)

static void AddScaled(Cpu& cpu, Ptr<ParamVector> vector, Ptr<ParamVector> other, F32 factor) {
    // Both vectors are read before the write, so `other` may be `vector` itself. With vector (1,
    // 0, 0), other (0, 2, 0) and factor 0.5, the result is (1, 1, 0).
    ParamVector::Set(cpu, vector, ParamVector::Get(cpu, other) * factor + ParamVector::Get(cpu, vector));
}
ROUTINE(00E7F2B4, Thiscall, AddScaled)

static Ptr<Vec3> DirectionTimes(Cpu& cpu, Ptr<ParamVector> vector, Ptr<Vec3> out, F32 factor) {
    // Only the direction of the vector counts, not its length: (0, 3, 4) with a factor of 10 gives
    // (0, 6, 8).
    cpu.Put(out, Normalised(ParamVector::Get(cpu, vector)) * factor);
    return out;
}
ROUTINE(00E7F500, Thiscall, DirectionTimes)

}  // namespace Velmora::Exact::X86
