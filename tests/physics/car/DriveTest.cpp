// Tests complete drives with a stand-in car. It must drive as a car does, and with the same bits on every
// machine.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cfenv>
#include <cmath>

#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/Routines.h"
#include "tests/physics/car/TestDrive.h"
#include "tests/support/Recorded.h"

namespace Velmora::Exact {
namespace {

// Compares the state of the car and its wheels after each tick with the recorded one. The hash must be the
// same for every compiler, optimisation and processor. If it changes without a deliberate change of the
// rules, the game has changed: correct the code, do not record anew.
testing::AssertionResult HasRecordedHash(const TestDrive& drive, const std::string& name) {
    // The hash grows with each tick, so a record covers the whole drive up to this call, not just
    // its last part. A drive can be checked at several points under different names, as the one
    // that ends in Walls is.
    return Testing::IsAsRecorded("physics/car/hashes/" + name + ".txt",
                                 fmt::format("{}\n", drive.Hash.Value()));
}

// The car is ticked directly at first, so that the handler for unmapped addresses sees only what
// the physics itself reads. After 200 ticks, which are two seconds, the car must have settled: 100
// more ticks may change its height by at most 5 mm.
TEST(Drive, FallsAndComesToRest) {
    TestDrive drive;
    drive.Car.Machine().SetOnUnmapped(
        [](auto address) { ADD_FAILURE() << "the memory images have no page for " << std::hex << address; });
    for (int i = 0; i < 200; ++i) drive.Car.Tick();
    drive.Car.Machine().SetOnUnmapped(nullptr);  // Run also reads pages that the images do not have.
    EXPECT_EQ(drive.Car.TickCount(), 200u);
    const float height = drive.Car.Position(2);
    EXPECT_TRUE(drive.Car.OnGround());
    EXPECT_GT(height, 0.1f);
    drive.Run(100, {});
    EXPECT_NEAR(drive.Car.Position(2), height, 0.005f);
    EXPECT_LT(drive.Moves.Speed(), 0.1f);
}

// One long drive, in which each part starts from the speed and gear that the part before has left.
// Changing the ticks of one part therefore shifts the conditions of all later ones.
TEST(Drive, ShiftsTurnsBrakesAndReverses) {
    TestDrive drive;
    drive.Run(100, {});
    std::vector<int> gears;
    // 40 rounds of 25 ticks are ten seconds of full throttle, with the gear read each quarter of a
    // second.
    for (int i = 0; i < 40; ++i) {
        drive.Run(25, {.Throttle = 1});
        // Only changes are kept, so 1, 1, 2, 2, 3 becomes 1, 2, 3. A shift down during the
        // acceleration would give a list like 1, 2, 1, which is not sorted.
        if (gears.empty() || gears.back() != drive.Gear()) gears.push_back(drive.Gear());
    }
    EXPECT_TRUE(std::ranges::is_sorted(gears));
    EXPECT_GE(gears.back(), 4);
    EXPECT_GT(drive.ForwardSpeed(), 25);
    EXPECT_LT(drive.Car.Position(1), -100);

    const float before = drive.Car.Position(0);
    drive.Run(150, {.Steer = 1});
    EXPECT_GT(drive.Car.Position(0), before + 3);  // The car drives along -y, so +x is left.
    // Seven seconds are enough for the brake to stop the car first and then to drive it backwards.
    drive.Run(700, {.Brake = 1});
    EXPECT_LT(drive.ForwardSpeed(), 0);  // In reverse gear, the brake accelerates.
    EXPECT_EQ(drive.Gear(), -1);
}

TEST(Drive, TellsHowTheCarMovedInTheLastTick) {
    TestDrive drive;
    CarPhysics& car = drive.Car;
    const Inputs inputs{.Steer = 0.1f, .Throttle = 1};
    drive.Run(200, inputs);
    const CarPhysics::Movement first = car.LastMovement(car.Car);
    drive.Run(1, inputs);
    const CarPhysics::Movement second = car.LastMovement(car.Car);
    // Exactly one tick lies between the two movements, so the second must start with the very bits
    // at which the first ended.
    EXPECT_EQ(second.Before, first.After);
    // A movement holds poses of three rows with four numbers. Elements 3, 7 and 11 are x, y and z
    // of the place, and the others are the rotation. The way over the ground in one tick must
    // match the speed times the length of a tick.
    EXPECT_NEAR(std::hypot(second.After[3] - second.Before[3], second.After[7] - second.Before[7]),
                CarPhysics::TickSeconds * drive.Moves.Speed(), 0.001f);
    // Position gives the place where the last tick began, not the one where it ended. Code that
    // needs the newest place must take After.
    EXPECT_EQ(car.Position(1), second.Before[7]);
    // The axes are 0 to 2, and a larger index throws instead of reading on.
    EXPECT_THROW(car.Position(3), IndexException);

    // Nothing lies between the old place and the one where the game has put the car.
    const X86::Ptr<X86::Vec3> place(car.Machine().Alloc(12));
    // The routine takes addresses in the memory of the machine, so the three floats, 12 bytes, are
    // first written there. The second argument is the identity matrix, which leaves the car
    // unrotated.
    car.Machine().Put(place, {X86::F32(1), X86::F32(2), X86::F32(3)});
    const std::uint32_t arguments[] = {place.Address, X86::Constant::Identity.Address};
    car.Invoke(X86::Routines::PlaceCar, car.Car, arguments);
    const CarPhysics::Movement placed = car.LastMovement(car.Car);
    // The rows of the identity matrix, with 1, 2 and 3 in their last column.
    EXPECT_EQ(placed.After, (std::array<float, 12>{1, 0, 0, 1, 0, 1, 0, 2, 0, 0, 1, 3}));
    EXPECT_EQ(placed.Before, placed.After);
    EXPECT_EQ(drive.Moves.Speed(), 0);
    // The wheels must move along with the body. As the car is not rotated, the x of the first
    // wheel is that of the car, 1, plus the x of its mount.
    EXPECT_NEAR(car.LastMovement(car.Wheels[0]).After[3], 1 + car.WheelMounts()[0], 1e-6);
}

TEST(Drive, ContinuesLikeANewCarAfterItWasPutBackOnTheRoad) {
    using namespace X86;
    // Puts the car on the road, lets it settle for one second without any input and then
    // accelerates for three. The result is x, y and speed, which differ if anything of the earlier
    // state has survived.
    const auto driveOn = [](TestDrive& drive) {
        drive.Car.PutOnRoad({20, -100, 0}, 0.5f);
        for (int tick = 0; tick < 100; ++tick) drive.Car.Tick();
        EXPECT_TRUE(drive.Car.OnGround());
        drive.Run(300, {.Throttle = 1});
        return std::array{drive.Car.Position(0), drive.Car.Position(1), drive.Moves.Speed()};
    };
    TestDrive newCar;
    const auto expected = driveOn(newCar);
    // At angle 0 the car drives along -y. Turned by 0.5, it moves by d * sin(0.5) in x and by -d *
    // cos(0.5) in y, so the ratio of the two ways is -tan(0.5), about -0.546.
    EXPECT_NEAR((expected[0] - 20) / (expected[1] + 100), -std::tan(0.5f), 0.01f);

    const std::pair<const char*, void (*)(TestDrive&)> states[] = {
        {"on its roof",
         [](TestDrive& drive) {
             drive.Set(SimBody::Position, {F32(), F32(), F32(2)});
             // Negating x and z is half a turn about the y axis, which is the long axis of the
             // car. It stays a true rotation, because two signs change.
             drive.Set(SimBody::Rotation,
                       {{{F32(-1), F32(), F32()}, {F32(), F32(1), F32()}, {F32(), F32(), F32(-1)}}});
             drive.Run(300, {.Throttle = 1});
             EXPECT_FALSE(drive.Car.OnGround());
         }},
        {"below the ground",
         [](TestDrive& drive) {
             // The car starts 10 m below the ground and must fall past -40, so nothing down there
             // catches it.
             drive.Set(SimBody::Position, {F32(), F32(), F32(-10)});
             drive.Run(300, {.Throttle = 1});
             EXPECT_LT(drive.Car.Position(2), -40);
         }},
        {"in a super start",
         [](TestDrive& drive) {
             drive.Run(100, {});
             EXPECT_TRUE(drive.Moves.SuperStart());
             drive.Run(20, {.Throttle = 1});
         }},
        {"in a drift, with its brake pressed",
         [](TestDrive& drive) {
             drive.Run(200, {.Throttle = 1});
             // DriftEnd is not called, so the drift has not been ended when the car is put back.
             EXPECT_TRUE(drive.Moves.DriftStart(true));
             drive.Run(20, {.Steer = 1, .Brake = 1});
         }},
    };
    for (const auto& [name, reach] : states) {
        SCOPED_TRACE(name);
        // Each state gets its own drive, so that no state can influence the next one.
        TestDrive drive;
        reach(drive);
        const auto reached = driveOn(drive);
        for (std::size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(reached[i], expected[i], 0.1f) << i;
    }
}

TEST(Drive, ClimbsARamp) {
    TestDrive drive(true);
    // Stops as soon as the car is beyond y = -170, but after 1000 ticks at the latest, so a car
    // that is stuck fails the checks below instead of looping forever. The place is looked at only
    // each 50 ticks, so the car may be somewhat further.
    for (int i = 0; i < 20 && drive.Car.Position(1) > -170; ++i) drive.Run(50, {.Throttle = 1});
    EXPECT_NEAR(drive.Car.Position(2), 2.3f, 0.4f);
    EXPECT_TRUE(drive.Car.OnGround());
}

// The order of the moves matters, since each starts from what the one before has left: the super
// start needs the car that has come to rest, and the first slide is asked for while the car is
// still in the air after its jump. If a move is refused, the failure shows its Last text.
TEST(Drive, DoesEachSkillMove) {
    TestDrive drive;
    CarMoves& moves = drive.Moves;
    drive.Run(100, {});
    EXPECT_TRUE(moves.SuperStart()) << moves.Last;
    drive.Run(100, {.Throttle = 1});
    const float started = drive.ForwardSpeed();
    EXPECT_TRUE(moves.Boost()) << moves.Last;
    drive.Run(200, {.Throttle = 1});
    EXPECT_GT(drive.ForwardSpeed(), started + 5);

    const float ground = drive.Car.Position(2);
    EXPECT_TRUE(moves.Jump()) << moves.Last;
    drive.Run(30, {.Throttle = 1});
    EXPECT_GT(drive.Car.Position(2), ground + 0.5f);
    EXPECT_FALSE(drive.Car.OnGround());
    const float sideways = drive.Car.Position(0);
    EXPECT_TRUE(moves.Slide(true)) << moves.Last;
    drive.Run(300, {.Throttle = 1});
    EXPECT_TRUE(drive.Car.OnGround());
    // Only the size of the sideways shift counts here, not its direction.
    EXPECT_GT(std::abs(drive.Car.Position(0) - sideways), 1);

    EXPECT_TRUE(moves.Slide(false)) << moves.Last;
    drive.Run(100, {.Throttle = 1});
    EXPECT_TRUE(moves.DriftStart(true)) << moves.Last;
    drive.Run(50, {.Throttle = 1});
    moves.DriftEnd();
    drive.Run(100, {.Throttle = 1});
    const float fast = drive.Moves.Speed();
    EXPECT_TRUE(moves.SuperStop()) << moves.Last;
    drive.Run(150, {.Brake = 1});
    EXPECT_LT(drive.Moves.Speed(), fast * 0.7f);
    EXPECT_TRUE(HasRecordedHash(drive, "SkillMoves"));
}

TEST(Drive, IsStoppedByAnotherCar) {
    TestDrive drive;
    drive.Run(100, {});
    const Demo::Hull hull = Demo::MakeCarHull();
    const float still[3] = {}, place[3] = {0, -15, 0.35f}, level[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    // Without a loaded template no body can be made, and the result is 0. The same call succeeds
    // after LoadAiTemplate.
    EXPECT_EQ(drive.Car.AddAiBody(1300, hull.Vertices, hull.Triangles, place, level, still, false), 0u);
    drive.Car.LoadAiTemplate(Images().AiBody);
    const auto other = drive.Car.AddAiBody(1300, hull.Vertices, hull.Triangles, place, level, still, false);
    ASSERT_NE(other, 0u);
    bool touched = false;
    for (int i = 0; i < 400; ++i) {
        // The test holds the other car in place by setting its pose before each tick. The pair is
        // announced anew each time: BeginPairs, then PairAi, then the tick that uses it.
        drive.Car.SetAiPose(other, place, level, still);
        drive.Car.BeginPairs();
        drive.Car.PairAi(other);
        drive.Run(1, {.Throttle = 1});
        touched = touched || drive.Car.AiTouched(other);
    }
    EXPECT_TRUE(touched);
    EXPECT_GT(drive.Car.Position(1), -15);  // It did not pass through the other car.
    drive.Car.RemoveAiBody(other);
    // BeginPairs without PairAi leaves the car with no partner, so it can now drive past -15,
    // where the other one stood.
    drive.Car.BeginPairs();
    drive.Run(500, {.Throttle = 1});
    EXPECT_LT(drive.Car.Position(1), -20);
    EXPECT_TRUE(HasRecordedHash(drive, "OtherCar"));
}

// The hull of the other car must move with its body.
TEST(Drive, IsHitByACarThatMoves) {
    TestDrive drive;
    drive.Run(100, {});
    const Demo::Hull hull = Demo::MakeCarHull();
    const float level[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, velocity[3] = {0, 10, 0};
    float place[3] = {0, -15, 0.35f};
    drive.Car.LoadAiTemplate(Images().AiBody);
    const auto other =
        drive.Car.AddAiBody(1300, hull.Vertices, hull.Triangles, place, level, velocity, false);
    const float before = drive.Car.Position(1);
    for (int i = 0; i < 150; ++i) {
        // The pose and the velocity must agree, so the place advances by velocity times tick: 10
        // m/s give 0.1 m per tick, and 150 ticks carry the other car from -15 to 0, where the
        // player's car stands.
        place[1] += velocity[1] * CarPhysics::TickSeconds;
        drive.Car.SetAiPose(other, place, level, velocity);
        drive.Car.BeginPairs();
        drive.Car.PairAi(other);
        drive.Run(1, {});
    }
    EXPECT_TRUE(drive.Car.AiTouched(other));
    EXPECT_GT(drive.Car.Position(1), before + 0.1f);
    EXPECT_TRUE(HasRecordedHash(drive, "MovingCar"));
}

// In the air and on its side, the forces act along other axes than while the car stands on its wheels.
TEST(Drive, LandsOnItsSide) {
    TestDrive drive;
    drive.Run(100, {});
    // Throws the car up at 6 m/s while it rolls about its long axis. The 1000 ticks leave time to
    // land and slide to rest.
    drive.Set(X86::SimBody::LinearVelocity, {X86::F32(), X86::F32(), X86::F32(6)});
    drive.Set(X86::SimBody::AngularVelocity, {X86::F32(), X86::F32(14), X86::F32()});
    drive.Run(1000, {.Steer = 0.5f, .Brake = 1});
    EXPECT_TRUE(drive.Car.OnGround());
    EXPECT_TRUE(HasRecordedHash(drive, "OnItsSide"));
}

TEST(Drive, GivesTheSameBitsOnEveryMachine) {
    TestDrive drive(true);
    drive.Run(50, {});
    drive.Run(600, {.Steer = 0.02f, .Throttle = 1});
    drive.Moves.Boost();
    drive.Run(200, {.Steer = -0.1f, .Throttle = 1});
    drive.Moves.Jump();
    drive.Run(200, {.Steer = 0.5f, .Throttle = 0.4f});
    drive.Moves.DriftStart(false);
    drive.Run(100, {.Steer = -1, .Throttle = 1});
    drive.Moves.DriftEnd();
    drive.Run(400, {.Steer = 0.3f, .Brake = 1});
    // A drive that ended in NaN could repeat its hash just as well, so the place is checked on its
    // own.
    EXPECT_TRUE(std::isfinite(drive.Car.Position(0)));
    EXPECT_TRUE(HasRecordedHash(drive, "Ramp"));

    // Now the car drives along walls.
    const float x = drive.Car.Position(0);
    const float y = drive.Car.Position(1);
    // The walls are put up around the present place of the car, so x and y must be read before.
    // The same drive goes on, and its second hash depends on the first part too.
    drive.Enclose(12);
    drive.Run(400, {.Steer = 0.1f, .Throttle = 1});
    drive.Run(200, {.Steer = -0.3f, .Brake = 1});
    drive.Run(400, {.Steer = -0.2f, .Throttle = 1});
    EXPECT_LT(std::max(std::abs(drive.Car.Position(0) - x), std::abs(drive.Car.Position(1) - y)), 12);
    EXPECT_TRUE(HasRecordedHash(drive, "Walls"));
}

// Other code of the app may change how a thread rounds numbers.
TEST(Drive, IgnoresTheRoundingModeOfItsThread) {
    const auto hashOf = [](int mode) {
        TestDrive drive;
        // The mode is set after the drive was built, so only the ticks run with it. They must also
        // leave it as they found it. It is reset before the return, or later tests would round
        // differently.
        std::fesetround(mode);
        drive.Run(300, {.Steer = 0.5f, .Throttle = 1});
        EXPECT_EQ(std::fegetround(), mode);
        std::fesetround(FE_TONEAREST);
        return drive.Hash.Value();
    };
    EXPECT_EQ(hashOf(FE_UPWARD), hashOf(FE_TONEAREST));
}

}  // namespace
}  // namespace Velmora::Exact
