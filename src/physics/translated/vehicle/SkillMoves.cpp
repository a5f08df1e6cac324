// Starts the skill moves of a car, and the effects that the PC game has on it. The caller has written the
// parameters of the move to the car. While it runs, the functions in MoveForces.cpp and CarMotion.cpp move
// the car.
#include "physics/translated/vehicle/SkillMoves.h"

#include "physics/runtime/layout/Constants.h"
#include "physics/translated/world/BodyQueries.h"

namespace Velmora::Exact::X86 {

namespace {

// Starts moves by writing flags, timers and sides into the fields of SimCar; some moves also
// change the velocity or the spin at once. The lasting effect comes from code that reads these
// fields in later steps, so a flag and the values that belong to it have to be set together. Moves
// with a left and a right form share one template, in which Direction picks the sign.
constexpr Ptr<F32> JumpTime{0x107A5AC}, JumpKick{0x108A718}, BackwardSlide{0x107A5AC};
constexpr Ptr<F32> SlidePhaseTime{0x107A5AC}, SlideTime = Constant::Half, SlideSpeed{0x108A00C};
constexpr Ptr<F32> RollPushTime = Constant::Three, UTurnTime{0x108F924};

enum Direction { Left, Right };

// The speed is added along the world's z axis and not the car's up axis, so a tilted car also
// rises vertically.
void Lift(const CarAccess& car, F32 speed) { AddVelocity(car.Machine, car.Car, {F32(), F32(), speed}); }

}  // namespace

void KickPitch(const CarAccess& car, F32 factor) {
    // Adds to the present spin, so repeated calls build up, and a factor of the opposite sign
    // takes a kick back. A JumpStrength of 4 and a factor of 0.5 add 2 about the left axis.
    car.Add(SimBody::AngularVelocity, car.LeftAxis() * car.Get(SimCar::JumpStrength) * factor);
}

static void Jump(Cpu& cpu, Ptr<SimCar> self) {
    const CarAccess car{cpu, self};
    car.Set(SimCar::Jumping, 1);
    Lift(car, car.Get(SimCar::JumpStrength));
    KickPitch(car, car.Get(JumpKick));
    car.Set(SimCar::JumpTimer, car.Get(JumpTime));
    // The latch outlasts the jump: ClearMoveLatches resets it only when the car is on the ground
    // and Jumping is 0.
    car.Set(SimCar::JumpLatch, 1);

    // Takes back the push of a slide that points backwards.
    const Vec3 push = car.Get(SimCar::SlidePush);
    // Both vectors have unit length, so this is the cosine of the angle between them: 1 for a push
    // straight back, 0 for one straight to the side. Slide leaves its push in SlidePush, so the
    // test of Sliding below keeps an old one from counting.
    const F32 backward = F32(Dot(Normalised(push), Normalised(car.BackwardAxis())));
    if (car.Get(SimCar::Sliding) && car.Get(BackwardSlide) < backward) AddVelocity(cpu, self, -push);
}
ROUTINE(00E7DE38, Thiscall, Jump)

// Starts a drift. The faster the car is, the more slowly it will turn.
static void StartDrift(Cpu& cpu, Ptr<SimCar> self) {
    const CarAccess car{cpu, self};
    car.Set(SimCar::Drifting, 1);
    car.Set(SimCar::DriftTurnTimer, car.Get(SimCar::DriftTurnTime));
    const F32 speed = Negate(F32(SpeedAlong(cpu, self, car.BackwardAxis())));
    const F32 least = car.Get(SimCar::DriftFactorMin), most = car.Get(SimCar::DriftFactorMax);
    // The result is kept between least and most. With least 2, most 5 and a scale of 10, a speed
    // of 20 gives 3, a speed of 50 gives 0 and is raised to 2, and reversing at 10 gives 6 and is
    // cut to 5. The scale must not be 0.
    const double wanted = most - speed / car.Get(SimCar::DriftSpeedScale);
    const F32 factor = wanted > most ? most : F32(wanted);
    car.Set(SimCar::DriftRateFactor, factor < least ? least : factor);
}
ROUTINE(00E7E07C, Thiscall, StartDrift)

static void EndDrift(Cpu& cpu, Ptr<SimCar> self) {
    const CarAccess car{cpu, self};
    // A second call must not start the end phase again, so nothing happens unless a drift is
    // running.
    if (!car.Get(SimCar::Drifting)) return;
    car.Set(SimCar::Drifting, 0);
    car.Set(SimCar::DriftEnding, 1);
    car.Set(SimCar::DriftEndTimer, car.Get(SimCar::DriftEndTime));
}
ROUTINE(00E7E17A, Thiscall, EndDrift)

static void SuperStart(Cpu& cpu, Ptr<SimCar> self) {
    const CarAccess car{cpu, self};
    car.Set(SimCar::SuperStarting, 1);
    // AddSuperStart scales its lift by 1 minus this timer, so with a time of 1 the lift grows from
    // nothing to its full size as the timer falls to 0.
    car.Set(SimCar::SuperStartTimer, car.Get(SimCar::SuperStartTime));
    // This is the z part of the forward axis, such as 0.5 for a nose that points up by 30 degrees.
    // It is stored because the pitch changes during the move.
    car.Set(SimCar::SuperStartPitch, Negate(car.BackwardAxis().z));
    Lift(car, car.Get(SimCar::SuperStartLift));
}
ROUTINE(00E7E1B7, Thiscall, SuperStart)

static void SuperStop(Cpu& cpu, Ptr<SimCar> car) {
    cpu.Put(car->*SimCar::SuperStopping, 1);
    cpu.Put(car->*SimCar::SuperStopTimer, F32(1));
}
ROUTINE(00E7E22B, Thiscall, SuperStop)

// Pushes the car to one side, and makes it roll.
template <Direction D> static void Slide(Cpu& cpu, Ptr<SimCar> self) {
    const CarAccess car{cpu, self};
    car.Set(SimCar::Sliding, 1);
    car.Set(SimCar::SlidePhaseTimer, car.Get(SlidePhaseTime));
    car.Set(SimCar::SlideTimer, car.Get(SlideTime));
    car.Set(SimCar::SlideLeft, D == Left);
    const Vec3 push = (D == Left ? car.LeftAxis() : -car.LeftAxis()) * car.Get(SlideSpeed);
    // Kept so that Jump can subtract exactly the velocity that is added here.
    car.Set(SimCar::SlidePush, push);
    AddVelocity(cpu, self, push);
    const Vec3 roll = car.BackwardAxis() * 2;
    car.Add(SimBody::AngularVelocity, D == Left ? roll : -roll);
}
ROUTINE(00E7E249, Thiscall, Slide<Left>)
ROUTINE(00E7E37C, Thiscall, Slide<Right>)

template <Direction D> static void AirSlide(Cpu& cpu, Ptr<SimCar> self) {
    const CarAccess car{cpu, self};
    car.Set(SimCar::AirSliding, 1);
    car.Set(SimCar::AirSlidePhaseTimer, car.Get(SimCar::AirSlidePhaseTime));
    car.Set(SimCar::AirSlideTimer, car.Get(SimCar::AirSlideTime));
    car.Set(SimCar::AirSlideLeft, D == Left);
    car.Set(SimCar::AirSlideLatch, 1);
    auto sided = [&car](F32 value) { return D == Left ? value : F32(car.Get(Constant::MinusOne) * value); };
    // The cross product with the vertical is always horizontal, so a rolled car is still pushed
    // level, unlike in Slide. A backward axis of (0, -1, 0) gives (-1, 0, 0).
    const Vec3 left = Normalised(Cross(car.BackwardAxis(), {F32(), F32(), F32(1)}));
    AddVelocity(cpu, self, left * sided(car.Get(SimCar::AirSlidePush)));
    // Replaces the whole spin, so earlier pitch and yaw rates are lost, whereas Slide adds its
    // roll to them.
    car.Set(SimBody::AngularVelocity, car.BackwardAxis() * sided(car.Get(SimCar::AirSlideRoll)));
}
ROUTINE(00E7E4F6, Thiscall, AirSlide<Left>)
ROUTINE(00E7E6C7, Thiscall, AirSlide<Right>)

// Starts to push one side of the car upwards, so that it rolls over.
template <Direction D> static void StartRollPush(Cpu& cpu, Ptr<SimCar> self) {
    const CarAccess car{cpu, self};
    car.Set(SimCar::RollPushing, 1);
    car.Set(SimCar::RollPushTimer, car.Get(RollPushTime));
    // The arm is in the car's own axes, and AddRollPush rotates it into the world. For an
    // unrotated car, (1, 0, 0) and an upward force f give the torque (0, -f, 0); the other side
    // gives (0, f, 0).
    car.Set(SimCar::RollPushArm, {D == Left ? F32(1) : car.Get(Constant::MinusOne), F32(), F32()});
}
ROUTINE(00E7E8EA, Thiscall, StartRollPush<Left>)
ROUTINE(00E7E8A0, Thiscall, StartRollPush<Right>)

// Starts to turn the car round by a push.
static void StartTurnPush(Cpu& cpu, Ptr<SimCar> self) {
    const CarAccess car{cpu, self};
    car.Set(SimCar::TurnPushing, 1);
    car.Set(SimCar::TurnPushTimer, F32(1));
    // AddTurnPush compares this stored axis with the current forward axis. Their dot product
    // starts at -1 and reaches 0 after a right angle, where the torque changes.
    car.Set(SimCar::TurnPushAxis, car.BackwardAxis());
}
ROUTINE(00E7E930, Thiscall, StartTurnPush)

template <Direction D> static void StartUTurn(Cpu& cpu, Ptr<SimCar> self) {
    const CarAccess car{cpu, self};
    car.Set(SimCar::UTurning, 1);
    car.Set(SimCar::UTurnLeft, D == Left);
    car.Set(SimCar::UTurnAlignment, F32(1));
    car.Set(SimCar::UTurnStartForward, -car.BackwardAxis());
    car.Set(SimCar::UTurnDuration, car.Get(UTurnTime));
    car.Set(SimCar::UTurnTimer, car.Get(UTurnTime));
}
ROUTINE(00E7E973, Thiscall, StartUTurn<Left>)
ROUTINE(00E7E9E9, Thiscall, StartUTurn<Right>)

// Limits the speed of the car and its wheels.
static void SetMaxSpeed(Cpu& cpu, Ptr<SimCar> car, F32 speed) {
    cpu.Put(car->*SimBody::MaxSpeed, speed);
    // Each wheel is a body with its own limit. An empty wheel slot is null and is skipped.
    for (u32 i = 0; i < 4; ++i)
        if (const auto wheel = cpu.Get(car->*SimCar::Wheels + i)) cpu.Put(wheel->*SimBody::MaxSpeed, speed);
}
ROUTINE(00E7EA5F, Thiscall, SetMaxSpeed)

}  // namespace Velmora::Exact::X86
