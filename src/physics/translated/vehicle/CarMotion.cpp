// Moves the car after the constraints are solved. Then applies the moves that turn it, and ends those whose
// time is over.
#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/SimWorld.h"
#include "physics/translated/lib/Quaternions.h"
#include "physics/translated/vehicle/SkillMoves.h"
#include "physics/translated/world/Body.h"
#include "physics/translated/world/BodyQueries.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> JumpEndKick{0x108A624}, DriftDamping = Constant::Half;
constexpr Ptr<F32> SuperStartMostPitch{0x108F924}, UTurnRate{0x10E85B4};
constexpr Ptr<F32> FastestRise{0x108FA94};
constexpr Ptr<F32> LeastUpright = Constant::Half, TipDamping{0x107A5AC};

class CarMotion : CarAccess {
  public:
    CarMotion(Cpu& cpu, Ptr<SimCar> car)
        : CarAccess{cpu, car},
          _dt(cpu.Get(Get(SimBody::World)->*SimWorld::Dt)),
          _before(QuatOf(cpu, Get(SimBody::Rotation))) {}

    void Run();

  private:
    bool RunTimer(Field<SimCar, F32> timer) const;
    void CountDown(Field<SimCar, u8> state, Field<SimCar, F32> timer) const;

    // Recalculates the rotation after a change of the angular velocity. Starts from the rotation before the
    // step, so everything else that has turned the car in this step is undone.
    void RecalculateRotation() const {
        Set(SimBody::Rotation, RotationAfter(Machine, _before, Get(SimBody::AngularVelocity), _dt));
    }
    void Turn(const Mat3& by) const { Set(SimBody::Rotation, Product(by, Get(SimBody::Rotation))); }

    void Drift() const;
    void HoldNoseDown() const;
    void MakeUTurn() const;
    void ReadWheelLoads() const;
    void KeepUpright() const;

    const F32 _dt;
    const Quat _before;  // the rotation at the start of the step
};

// Subtracts the length of the step from a timer. Returns true if the timer has run out.
bool CarMotion::RunTimer(Field<SimCar, F32> timer) const {
    const F32 time = Get(timer);
    const bool goesOn = _dt < time;
    Set(timer, goesOn ? F32(time - _dt) : F32());
    return !goesOn;
}

// Ends a move when its timer has run out.
void CarMotion::CountDown(Field<SimCar, u8> state, Field<SimCar, F32> timer) const {
    if (Get(state) && RunTimer(timer)) Set(state, 0);
}

// Turns the car during a drift. Once DriftTurnTimer has run out, its velocity turns with it.
void CarMotion::Drift() const {
    const double rate = _dt * Get(SimCar::DriftRateFactor);
    const F32 angle =
        F32((Get(SimCar::Gear) < 0 ? rate : -rate) * Get(SimCar::Steer) * Get(SimCar::DriftRate));
    const Mat3 turn = RotationAbout(angle, Get(Constant::Up));
    if (const F32 time = Get(SimCar::DriftTurnTimer); time > 0) {
        Turn(turn);
        const double left = time - _dt;
        Set(SimCar::DriftTurnTimer, left < Get(Constant::Zero) ? F32() : F32(left));
        return;
    }
    const Vec3 spin = Get(SimBody::AngularVelocity) * Get(DriftDamping);
    RotateVelocity(Machine, Car, turn);
    Set(SimBody::AngularVelocity, Rotate(turn, spin));
    Turn(turn);
}

// Stops the pitching of the car when its nose has risen too far during a super start.
void CarMotion::HoldNoseDown() const {
    const Vec3 up = UpAxis();
    const Vec3 forward = -BackwardAxis();
    const Vec3 spin = Get(SimBody::AngularVelocity);
    if (!(Get(SimCar::SuperStartPitch) + Get(SuperStartMostPitch) < forward.z)) return;
    Set(SimBody::AngularVelocity, up * F32(Dot(spin, up)) + forward * F32(Dot(spin, forward)));
    RecalculateRotation();
}

// Turns the car until its time is over, or until it begins to turn back towards its first direction.
void CarMotion::MakeUTurn() const {
    const F32 angle = F32(2 * (_dt * Get(UTurnRate)));
    Turn(RotationAbout(Get(SimCar::UTurnLeft) ? Negate(angle) : angle, Get(Constant::Up)));
    const F32 alignment = F32(Dot(-BackwardAxis(), Get(SimCar::UTurnStartForward)));
    const F32 time = F32(Get(SimCar::UTurnTimer) - _dt);
    Set(SimCar::UTurnTimer, time);
    if (time < 0 || alignment > Get(SimCar::UTurnAlignment)) Set(SimCar::UTurning, 0);
    Set(SimCar::UTurnAlignment, alignment);
}

// Copies the forces of the springs from the solver's result to WheelLoad.
void CarMotion::ReadWheelLoads() const {
    const bool none = Get(SimCar::WheelContactId, 0) == -1;
    const Ptr<F32> forces = Get(Get(SimBody::World)->*SimWorld::RowForce);
    for (i32 i = 0; i < 4; ++i) {
        const i32 row = none ? -1 : Get(SimCar::WheelContactId, i);
        Set(SimCar::WheelLoad, i, row == -1 ? F32() : Get(forces + static_cast<u32>(row)));
    }
}

// Keeps the car from tipping over: reduces its pitch and roll rates up to three times, and stops them if it
// still tips too far.
void CarMotion::KeepUpright() const {
    const F32 least = Get(LeastUpright), damping = Get(TipDamping);
    for (int attempt = 0; attempt < 4 && UpAxis().z < least; ++attempt) {
        auto damped = [&](F32 rate) { return attempt < 3 ? F32(rate * damping) : F32(); };
        const Vec3 spin = Get(SimBody::AngularVelocity);
        Set(SimBody::AngularVelocity, {damped(spin.x), damped(spin.y), spin.z});
        RecalculateRotation();
    }
}

void CarMotion::Run() {
    IntegrateBody(Machine, Car);
    if (Get(SimCar::Drifting)) Drift();
    CountDown(SimCar::DriftEnding, SimCar::DriftEndTimer);
    if (Get(SimCar::Jumping) && RunTimer(SimCar::JumpTimer)) {
        Set(SimCar::Jumping, 0);
        KickPitch(*this, Get(JumpEndKick));
    }
    if (Get(SimCar::SuperStarting)) HoldNoseDown();
    CountDown(SimCar::SuperStarting, SimCar::SuperStartTimer);
    if (Get(SimCar::SuperStopping) && Get(SimCar::Gear) < 0) Set(SimCar::SuperStopTimer, F32());
    CountDown(SimCar::SuperStopping, SimCar::SuperStopTimer);
    CountDown(SimCar::TurnPushing, SimCar::TurnPushTimer);
    if (Get(SimCar::Sliding)) RunTimer(SimCar::SlidePhaseTimer);
    CountDown(SimCar::Sliding, SimCar::SlideTimer);
    if (Get(SimCar::AirSliding)) RunTimer(SimCar::AirSlidePhaseTimer);
    CountDown(SimCar::AirSliding, SimCar::AirSlideTimer);
    if (Get(SimCar::UTurning)) MakeUTurn();

    ReadWheelLoads();
    CallSlot(Machine, From{0xE7BCF9}, Car, SimBody::LimitRise, Get(FastestRise));
    KeepUpright();
}

}  // namespace

static void MoveCar(Cpu& cpu, Ptr<SimCar> car) { CarMotion(cpu, car).Run(); }
ROUTINE(00E7BCF9, Thiscall, MoveCar)

}  // namespace Velmora::Exact::X86
