// How the car moves after the constraint solve, and how its timed moves end.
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
    bool RunsOut(Field<SimCar, F32> timer) const;
    void CountDown(Field<SimCar, u8> state, Field<SimCar, F32> timer) const;

    // The rotation that the car has from the step's beginning by its present spin. Drops any other turning.
    void TurnAgain() const {
        Set(SimBody::Rotation, RotationAfter(Machine, _before, Get(SimBody::AngularVelocity), _dt));
    }
    void Turn(const Mat3& by) const { Set(SimBody::Rotation, Product(by, Get(SimBody::Rotation))); }

    void Drift() const;
    void EndJump() const;
    void HoldNoseDown() const;
    void MakeUTurn() const;
    void TakeWheelLoads() const;
    void KeepUpright() const;

    const F32 _dt;
    const Quat _before;
};

// Takes the step off a timer; true when that was the last of it.
bool CarMotion::RunsOut(Field<SimCar, F32> timer) const {
    const F32 time = Get(timer);
    const bool goesOn = _dt < time;
    Set(timer, goesOn ? F32(time - _dt) : F32());
    return !goesOn;
}

void CarMotion::CountDown(Field<SimCar, u8> state, Field<SimCar, F32> timer) const {
    if (Get(state) && RunsOut(timer)) Set(state, 0);
}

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
    Detail::Tell(Machine, Car, SimBody::TurnVelocity, turn);
    Set(SimBody::AngularVelocity, Rotate(turn, spin));
    Turn(turn);
}

// A car that starts too steeply keeps its nose where it is.
void CarMotion::HoldNoseDown() const {
    const Vec3 up = UpAxis(), forward = -BackwardAxis(), spin = Get(SimBody::AngularVelocity);
    if (!(Get(SimCar::SuperStartPitch) + Get(SuperStartMostPitch) < forward.z)) return;
    Set(SimBody::AngularVelocity, up * F32(Dot(spin, up)) + forward * F32(Dot(spin, forward)));
    TurnAgain();
}

// Until its time is over, or the car has turned as far from its first direction as it gets.
void CarMotion::MakeUTurn() const {
    const F32 angle = F32(2 * (_dt * Get(UTurnRate)));
    Turn(RotationAbout(Get(SimCar::UTurnLeft) ? Negate(angle) : angle, Get(Constant::Up)));
    const F32 alignment = F32(Dot(-BackwardAxis(), Get(SimCar::UTurnStartForward)));
    const F32 time = F32(Get(SimCar::UTurnTimer) - _dt);
    Set(SimCar::UTurnTimer, time);
    if (time < 0 || alignment > Get(SimCar::UTurnAlignment)) Set(SimCar::UTurning, 0);
    Set(SimCar::UTurnAlignment, alignment);
}

// The forces of the springs.
void CarMotion::TakeWheelLoads() const {
    const bool none = Get(SimCar::WheelContactId, 0) == -1;
    const Ptr<F32> forces = Get(Get(SimBody::World)->*SimWorld::RowForce);
    for (i32 i = 0; i < 4; ++i) {
        const i32 row = none ? -1 : Get(SimCar::WheelContactId, i);
        Set(SimCar::WheelLoad, i, row == -1 ? F32() : Get(forces + static_cast<u32>(row)));
    }
}

// Damps the tilting of a car that lies on its side, and stops it where that is not enough.
void CarMotion::KeepUpright() const {
    const F32 least = Get(LeastUpright), damping = Get(TipDamping);
    for (int pass = 0; pass < 4 && UpAxis().z < least; ++pass) {
        auto damped = [&](F32 rate) { return pass < 3 ? F32(rate * damping) : F32(); };
        const Vec3 spin = Get(SimBody::AngularVelocity);
        Set(SimBody::AngularVelocity, {damped(spin.x), damped(spin.y), spin.z});
        TurnAgain();
    }
}

void CarMotion::Run() {
    IntegrateBody(Machine, Car);
    if (Get(SimCar::Drifting)) Drift();
    CountDown(SimCar::DriftEnding, SimCar::DriftEndTimer);
    if (Get(SimCar::Jumping) && RunsOut(SimCar::JumpTimer)) {
        Set(SimCar::Jumping, 0);
        KickPitch(*this, Get(JumpEndKick));
    }
    if (Get(SimCar::SuperStarting)) HoldNoseDown();
    CountDown(SimCar::SuperStarting, SimCar::SuperStartTimer);
    if (Get(SimCar::SuperStopping) && Get(SimCar::Gear) < 0) Set(SimCar::SuperStopTimer, F32());
    CountDown(SimCar::SuperStopping, SimCar::SuperStopTimer);
    CountDown(SimCar::TurnPushing, SimCar::TurnPushTimer);
    if (Get(SimCar::Sliding)) RunsOut(SimCar::SlidePhaseTimer);
    CountDown(SimCar::Sliding, SimCar::SlideTimer);
    if (Get(SimCar::AirSliding)) RunsOut(SimCar::AirSlidePhaseTimer);
    CountDown(SimCar::AirSliding, SimCar::AirSlideTimer);
    if (Get(SimCar::UTurning)) MakeUTurn();

    TakeWheelLoads();
    CallSlot(Machine, From{0xE7BCF9}, Car, SimBody::LimitRise, Get(FastestRise));
    KeepUpright();
}

}  // namespace

static void MoveCar(Cpu& cpu, Ptr<SimCar> car) { CarMotion(cpu, car).Run(); }
ROUTINE(00E7BCF9, Thiscall, MoveCar)

}  // namespace Velmora::Exact::X86
