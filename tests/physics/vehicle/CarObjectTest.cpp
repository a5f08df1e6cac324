// Tests the routines of the car that neither the driver's inputs nor skill moves use.
#include <gtest/gtest.h>

#include "physics/car/CarPhysics.h"
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Routines.h"
#include "physics/runtime/layout/SimCar.h"
#include "physics/runtime/layout/SimWorld.h"
#include "physics/runtime/layout/Terrain.h"
#include "standins/files/CarImages.h"

namespace Velmora::Exact::X86 {
namespace {

using namespace Routines;
// Drives a complete simulated car on level ground and calls single routines of the program on it
// by address. The fixture adds the ground and then calls Start, which builds a new simulation and
// brings the car up to speed. Tests change the car or put a body in its way, let ticks pass with
// Drive, and read the outcome from the objects' fields in emulated memory.
constexpr u32 CarSize = 21824;

// The car drives towards -y with full throttle.
class CarObject : public testing::Test {
  protected:
    CarObject() {
        Demo::AddGround(_ground, false);
        Start();
    }

    // Replaces the whole simulation, so a Cpu reference, Ptr or address taken before this call
    // must not be used afterwards. Tests call it again to give each case the same starting state.
    void Start() {
        Physics.emplace(Images.World, Images.Pages, _ground);
        Physics->Apply(Demo::MakeCarSpec());
        Physics->SetThrottle(1);
        Drive(400);
    }

    void Drive(int ticks) {
        for (int i = 0; i < ticks; ++i) Physics->Tick();
    }

    void Invoke(u32 routine, u32 object, std::initializer_list<u32> arguments = {}) {
        Physics->Invoke(routine, object, std::span(arguments.begin(), arguments.size()));
    }

    // Puts a body 10 m in front of the car. Its vtable is a copy of SimBody's with other routines in some
    // slots.
    Ptr<SimBody> PutInTheWay(u32 vtable, std::initializer_list<std::pair<SimBody::Slot, u32>> routines) {
        Cpu& cpu = Physics->Machine();
        // Copies 44 words: the one in front of the vtable and 43 slots. Replacing slots in the
        // copy leaves SimBody's own table, and the objects that use it, unchanged.
        cpu.Map(vtable - 4, cpu.Read(SimBody::Vtable - 4, 4 * 44));
        for (const auto& [slot, routine] : routines) cpu.W32(vtable + 4 * slot, routine);
        const Demo::Hull hull = Demo::MakeCarHull();
        const std::array place{0.0f, Physics->Position(1) - 10, 0.0f};
        const std::array<float, 9> rotation{1, 0, 0, 0, 1, 0, 0, 0, 1};
        Physics->LoadAiTemplate(Images.AiBody);
        const Ptr<SimBody> body(Physics->AddAiBody(300, hull.Vertices, hull.Triangles, place, rotation,
                                                   std::array{0.0f, 0.0f, 0.0f}, true));
        // AddAiBody has finished by now, so the replaced routines take effect for calls made after
        // the body was created.
        cpu.Put(body->*SimBody::VtablePointer, vtable);
        Physics->PairAi(body.Address);
        return body;
    }

    template <class Owner, class T> T Get(Field<Owner, T> field) {
        return Get(Ptr<SimCar>(Physics->Car), field);
    }
    template <class Object, class Owner, class T> T Get(Ptr<Object> object, Field<Owner, T> field) {
        return Physics->Machine().Get(object->*field);
    }

    const Demo::CarImages Images = Demo::MakeCarImages();
    std::optional<CarPhysics> Physics;

  private:
    FieldGrid _ground;
};

TEST_F(CarObject, ContinuesAfterItsStateWasCopiedToANewCar) {
    Drive(100);
    const float expected = Physics->Position(1);
    Start();

    Cpu& cpu = Physics->Machine();
    const u32 old = Physics->Car;
    const u32 twin = cpu.Alloc(CarSize);
    Invoke(ConstructCar, twin);
    // Physics->Car is still the old car here, so Get reads the old shapes, which the twin then
    // uses as well.
    cpu.Put(Ptr<SimBody>(twin)->*SimBody::Shapes, Get(SimBody::Shapes));
    const WheelPoints mounts = Physics->WheelMounts();
    WheelSizes radii, halfWidths;
    for (u32 i = 0; i < 4; ++i) {
        const Ptr<SimWheel> wheel(Physics->Wheels[i]);
        // The sizes must be read before Physics->Wheels[i] is redirected below, because wheel
        // still refers to the old car's wheel and the new one gets its sizes from Apply.
        radii[i] = static_cast<float>(Get(wheel, SimWheel::Radius));
        halfWidths[i] = static_cast<float>(Get(wheel, SimWheel::HalfWidth));
        Physics->Wheels[i] = cpu.Get(Ptr<SimCar>(twin)->*SimCar::Wheels + i).Address;
    }
    // Must come before Apply, so that the settings go to the twin. From here on, Get without an
    // object reads the twin too.
    Physics->Car = twin;
    Physics->Apply(Demo::MakeCarSpec(), mounts, radii, halfWidths);
    Invoke(RemoveBody, Physics->World, {old});
    Invoke(AddBody, Physics->World, {twin});
    Invoke(TakeOverState, twin, {old});
    // Compares the first 12 bytes of each field, that is three floats, even where the field is
    // larger, as with the rotation matrices.
    const auto areEqual = [&](u32 a, u32 b, auto... fields) {
        return ((cpu.Read(a + fields.Offset, 12) == cpu.Read(b + fields.Offset, 12)) && ...);
    };
    EXPECT_TRUE(areEqual(twin, old, SimBody::Position, SimBody::PrevPosition, SimBody::LinearVelocity,
                         SimBody::AngularVelocity, SimBody::Rotation, SimBody::SavedRotation,
                         SimCar::WheelLoad, SimCar::WheelLoadHistory, SimCar::WheelSlip));
    Drive(100);
    EXPECT_NEAR(Physics->Position(1), expected,
                0.1);  // The wheels of the new car touch the ground one step later.
    // RemoveBody must have detached the old car from the world, and its four wheels with it.
    EXPECT_EQ(cpu.Get(Ptr<SimBody>(old)->*SimBody::World), Ptr<SimWorld>());
    for (u32 i = 0; i < 4; ++i)
        EXPECT_FALSE(cpu.Get(cpu.Get(Ptr<SimCar>(old)->*SimCar::Wheels + i)->*SimBody::World)) << i;
}

TEST_F(CarObject, IsTurnedAndRolledOverByEffects) {
    // The effect must change one component of one axis of the car within a second, and end later.
    const struct {
        u32 Start;
        Field<SimCar, u8> Running;
        // Axis selects a column of the rotation matrix and Component a row. With 0 and 2, the
        // value is the height component of the car's x axis: -0.7 or less means that this axis
        // points down by at least about 44 degrees.
        int Axis, Component;
        float Least, Most;
    } effects[] = {
        {LiftRightSide, SimCar::RollPushing, 0, 2, -1, -0.7f},  // It lies on its left side.
        {LiftLeftSide, SimCar::RollPushing, 0, 2, 0.7f, 1},     // It lies on its right side.
        {StartTurnPush, SimCar::TurnPushing, 1, 1, -1, -0.7f},  // It has turned round.
        {StartUTurnLeft, SimCar::UTurning, 1, 0, -0.9f, -0.3f},
        {StartUTurnRight, SimCar::UTurning, 1, 0, 0.3f, 0.9f},
    };
    for (const auto& effect : effects) {
        SCOPED_TRACE(effect.Start);
        Start();
        Invoke(effect.Start, Physics->Car);
        EXPECT_TRUE(Get(effect.Running));
        Drive(99);
        const Mat3 rotation = Get(SimBody::Rotation);
        EXPECT_GE(rotation.m[effect.Component][effect.Axis], effect.Least);
        EXPECT_LE(rotation.m[effect.Component][effect.Axis], effect.Most);
        // Together with the 99 ticks above, the effect has 349 ticks to clear its flag.
        Drive(250);
        EXPECT_FALSE(Get(effect.Running));
    }
}

TEST_F(CarObject, WakesARestingBody) {
    const Ptr<SimBody> body = PutInTheWay(0x10E8504, {{SimBody::BeginStep, SetForces},
                                                      {SimBody::Integrate, MoveWhenAwake},
                                                      {SimBody::RespondToBody, RespondAndWake},
                                                      {SimBody::AfterResponse, WakeAfterResponse}});
    Invoke(Sleep, body.Address);
    const Vec3 place = Get(body, SimBody::Position);
    Drive(20);
    // Pretends that one contact exists, so that the two routines can be called directly, without a
    // real collision. Their last argument, 1, marks the other body as a sensor.
    Physics->Machine().Put(ContactBuffer::Count, 1);
    for (const u32 afterContact : {RespondAndWake, WakeAfterResponse})
        Invoke(afterContact, body.Address, {Physics->Car, 1});  // A sensor does not wake the body.
    EXPECT_EQ(Get(body, SimBody::Kind), SimBody::BodyKind::Resting);
    EXPECT_EQ(Get(body, SimBody::Position).y, place.y);
    // Now the car really reaches the body. It must become dynamic and be pushed more than 2 m
    // towards -y, the car's driving direction.
    Drive(200);
    EXPECT_EQ(Get(body, SimBody::Kind), SimBody::Dynamic);
    EXPECT_LT(Get(body, SimBody::Position).y, place.y - 2);
}

// The game reads this list to find out what the car has hit.
TEST_F(CarObject, ListsTheBodiesThatItTouches) {
    for (const SimBody::BodyKind kind : {SimBody::Dynamic, SimBody::Sensor}) {
        Start();
        const bool isSensor = kind == SimBody::Sensor;
        Cpu& cpu = Physics->Machine();
        const Ptr<SimBody> body = PutInTheWay(0x10E8504, {});
        cpu.Put(body->*SimBody::Kind, kind);
        cpu.Put(body->*SimBody::FirstTag, 11);
        cpu.Put(body->*SimBody::SecondTag, 22);
        const F32 speed = Get(SimBody::LinearVelocity).y;
        // Empties the list, so that the first touch found by the loop below belongs to the body in
        // the way.
        Invoke(ClearTouches, Physics->Car);
        EXPECT_EQ(Get(SimCar::ContactCount), 0);
        EXPECT_EQ(Get(SimBody::TouchedBody), 0);
        while (!Get(SimBody::TouchedBody) && Physics->TickCount() < 600) Drive(1);

        // The newest contact is the last one in the list; the arrays read below are parallel and
        // share this index.
        const u32 last = static_cast<u32>(Get(SimCar::ContactCount)) - 1;
        const Ptr<SimCar> car(Physics->Car);
        EXPECT_EQ(cpu.Get((car->*SimCar::ContactKeys + last)->*ContactKey::First), 11u);
        EXPECT_EQ(cpu.Get((car->*SimCar::ContactKeys + last)->*ContactKey::Second), 22u);
        EXPECT_EQ(cpu.Get(ValueAt(car->*SimCar::ContactOther, static_cast<i32>(last))), 3);
        EXPECT_EQ(cpu.Get(car->*SimCar::ContactFlag + last), isSensor);
        // The car drives towards -y, so a smaller y is further ahead: the contact lies more than 1
        // m in front of the car's position.
        EXPECT_LT(cpu.Get(car->*SimCar::ContactPoint + last).y, Physics->Position(1) - 1);
        Drive(5);
        // Velocities are negative here. Going from -20 to -21 is less and means that the car kept
        // accelerating through a sensor; a collision slows it, for example to -15, which is
        // greater.
        EXPECT_EQ(Get(SimBody::LinearVelocity).y < speed, isSensor) << "only a sensor lets the car pass";
    }
}

TEST_F(CarObject, DoesNotPushOtherBodiesIfItRespondsAlone) {
    // The run with false shows that the collision does push the body, which gives the unchanged
    // body in the second run its meaning.
    for (const bool isAlone : {false, true}) {
        Start();
        Cpu& cpu = Physics->Machine();
        const Ptr<SimBody> body = PutInTheWay(0x10E8504, {});
        cpu.Put(body->*SimBody::Kind, SimBody::Dynamic);
        cpu.Put(Ptr<SimCar>(Physics->Car)->*SimBody::RespondsAlone, isAlone);
        while (!Get(SimBody::TouchedBody) && Physics->TickCount() < 600) Drive(1);
        EXPECT_EQ(Get(body, SimBody::LinearVelocity).y < -1, !isAlone);
    }
}

// With a capacity of one constraint row, only the first wheel gets a spring.
TEST_F(CarObject, HasNoLoadOnWheelsWithoutSpring) {
    Cpu& cpu = Physics->Machine();
    const Ptr<SimWorld> world(Physics->World);
    cpu.Put(world->*SimWorld::RowCapacity, 1);
    // Puts a huge force just before the first row. A wheel without a row that used the index -1
    // would read 1e6 from here instead of having no load.
    cpu.Put(cpu.Get(world->*SimWorld::RowForce) - 1, F32(1e6));
    Drive(1);
    EXPECT_NE(cpu.Get(ValueAt(Ptr<SimCar>(Physics->Car)->*SimCar::WheelLoad, 0)), 0);
    for (i32 i = 1; i < 4; ++i)
        EXPECT_EQ(cpu.Get(ValueAt(Ptr<SimCar>(Physics->Car)->*SimCar::WheelLoad, i)), 0) << i;
}

}  // namespace
}  // namespace Velmora::Exact::X86
