// Compares what the car does after single changes of its settings, and with effects of the PC game, with
// recorded results.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <functional>

#include "physics/runtime/layout/Routines.h"
#include "tests/physics/car/TestDrive.h"
#include "tests/support/Recorded.h"

namespace Velmora::Exact {
namespace {

using X86::F32;
using X86::SimCar;

// Runs one scripted drive for each change and compares the resulting table with a recorded text. A
// change is a name and a function that is applied to a moving car; Setting builds one that writes
// a field, Effect one that calls a routine of the program on the car. Each change adds four rows,
// taken at fixed points of the drive, and the whole text is compared once at the end.
struct Change {
    const char* Name;
    std::function<void(TestDrive&)> Apply;
};

// Takes each value as a double and converts it to the field's own type, so one helper serves
// integer and floating-point fields. The lambda captures copies because it runs long after this
// call has returned.
template <class Owner, class T> Change Setting(const char* name, X86::Field<Owner, T> field, double value) {
    return {name, [=](TestDrive& drive) { drive.Set(field, T(value)); }};
}

// Arguments are raw 32-bit words, so a float must be passed as its bit pattern, as the row for the
// maximum speed does.
Change Effect(const char* name, std::uint32_t routine, std::vector<std::uint32_t> arguments = {}) {
    return {name, [=](TestDrive& drive) { drive.Car.Invoke(routine, drive.Car.Car, arguments); }};
}

TEST(CarSettings, HaveTheRecordedConsequences) {
    constexpr std::uint32_t startDefaultBoost = 0xE7669D, engageGear = 0xE76638, setMaxSpeed = 0xE7EA5F;
    const Change changes[] = {
        {"nothing", [](TestDrive&) {}},
        Setting("drive cut", SimCar::DriveCut, 1),
        {"restricted to gear 3",
         [](TestDrive& drive) {
             drive.Set(SimCar::Restricted, 1);
             drive.Set(SimCar::MaxGear, 4);
         }},
        Setting("keeps its gear", SimCar::KeepsGearUnderThrottle, 1),
        Setting("RpmScale 0.7", SimCar::RpmScale, 0.7),
        Setting("RpmBonus 900", SimCar::RpmBonus, 900),
        Setting("RedRpmBonus 900", SimCar::RedRpmBonus, 900),
        Setting("MaxRpmBonus 900", SimCar::MaxRpmBonus, 900),
        Setting("TorqueBonus 20", SimCar::TorqueBonus, 20),
        Setting("TireMuBonus 4", SimCar::TireMuBonus, 4),
        Setting("SteerPowerBonus -100", SimCar::SteerPowerBonus, -100),
        Setting("BrakeMuBonus 0.1", SimCar::BrakeMuBonus, 0.1),
        Setting("BoostPowerBonus 2", SimCar::BoostPowerBonus, 2),
        Setting("BoostPowerBonus2 1", SimCar::BoostPowerBonus2, 1),
        Setting("BoostOverBonus -1.8", SimCar::BoostOverBonus, -1.8),
        Setting("BoostOverBonus2 2", SimCar::BoostOverBonus2, 2),
        Setting("front wheels driven", SimCar::Traction, 0),
        Setting("all wheels driven", SimCar::Traction, 2),
        Setting("GripFactor 0.3", SimCar::GripFactor, 0.3),
        Setting("SteerStiff 0", SimCar::SteerStiff, 0),
        Setting("SteerLag 0.2", SimCar::SteerLag, 0.2),
        Setting("SuStable 1", SimCar::SuStable, 1),
        {"fast, in a long gear",
         [](TestDrive& drive) {
             // The velocity is set along with the ratio, towards -y, so the car is fast at once
             // instead of having to accelerate in this gear.
             drive.Set(SimCar::DriveRatio, F32(0.8));
             drive.Set(X86::SimBody::LinearVelocity, {F32(), F32(-90), F32()});
         }},
        Effect("max speed 9", setMaxSpeed, {std::bit_cast<std::uint32_t>(9.0f)}),
        Effect("gear 1", engageGear, {1}),
        Effect("default boost", startDefaultBoost),
        Effect("left side lifted", X86::Routines::LiftLeftSide),
        Effect("right side lifted", X86::Routines::LiftRightSide),
        Effect("turn push", X86::Routines::StartTurnPush),
        Effect("U-turn left", X86::Routines::StartUTurnLeft),
        Effect("U-turn right", X86::Routines::StartUTurnRight),
    };
    std::string text = "                            x        y       z  speed gear   rpm  hash\n";
    for (const Change& change : changes) {
        // A new drive for each change keeps one change from affecting the rows of the next.
        TestDrive drive;
        const auto add = [&](const char* name) {
            // The header, these widths and the number of decimals are part of the recorded text,
            // so changing them makes the comparison fail even if the car behaves the same.
            text += fmt::format("{:22} {:8.3f} {:8.3f} {:7.3f} {:6.2f} {:4} {:5}  {:016X}\n", name,
                                drive.Car.Position(0), drive.Car.Position(1), drive.Car.Position(2),
                                drive.Moves.Speed(), drive.Gear(), drive.Get(SimCar::EngineRpm),
                                drive.Hash.Value());
        };
        CarSpec spec = drive.Car.ReadSpec();
        spec.MaxGear = 2;  // so that the engine reaches its highest speed
        drive.Car.SetParams(spec);
        drive.Run(250, {.Throttle = 1});
        // Applied after 250 ticks of full throttle, so the change meets a car that is already
        // moving. The drive then goes on for 895 more ticks.
        change.Apply(drive);
        drive.Run(250, {.Steer = 0.2f, .Throttle = 1});
        add(change.Name);
        drive.Moves.Boost();
        drive.Run(150, {.Steer = -0.1f, .Throttle = 1});
        add("  after a boost");
        drive.Run(145, {.Brake = 1});
        drive.Run(100, {.Throttle = 1});
        add("  after braking");
        // The brake is held for 250 ticks, against 145 before, so that the car gets past
        // standstill and into reverse.
        drive.Run(250, {.Steer = 0.5f, .Brake = 1});
        add("  after reversing");
    }
    EXPECT_TRUE(Testing::IsAsRecorded("physics/vehicle/CarSettings.txt", text));
}

}  // namespace
}  // namespace Velmora::Exact
