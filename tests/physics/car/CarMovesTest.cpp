// Tests when a car can do a skill move, what the move costs, and how the level of boosts rises.
#include "physics/car/CarMoves.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "physics/car/CarTopSpeed.h"
#include "physics/runtime/layout/SimCar.h"
#include "standins/files/CarImages.h"

namespace Velmora::Exact {
namespace {

using namespace X86;

// The car does not tick. The tests write the state of the emulated car that they need.
class CarMovesTest : public testing::Test {
  protected:
    // The car starts on the ground at full throttle, because moves can be refused without these.
    // Events joins the names with a space after each, so that one string comparison checks both
    // their order and their number.
    CarMovesTest() {
        Car.Apply(Demo::MakeCarSpec());
        Car.SetThrottle(1);
        Set(SimCar::OnGround, 1);
        Moves.Performed.Add([this](const std::string& event) { Events += event + " "; });
    }

    // type_identity_t keeps the value out of the deduction of T, so the field alone decides the
    // type and a plain 1 converts to it.
    template <class T> void Set(Field<SimCar, T> field, std::type_identity_t<T> value) {
        Car.Machine().Put(Ptr<SimCar>(Car.Car)->*field, value);
    }
    template <class T> T Get(Field<SimCar, T> field) {
        return Car.Machine().Get(Ptr<SimCar>(Car.Car)->*field);
    }
    // The whole speed lies on the X axis, so it equals the length of the velocity vector.
    void SetSpeed(double speed) {
        Car.Machine().Put(Ptr<SimCar>(Car.Car)->*SimBody::LinearVelocity, {F32(speed), F32(), F32()});
    }
    // One update stands for 10 ms, so Wait(300) makes 30 updates.
    void Wait(int milliseconds) {
        for (; milliseconds > 0; milliseconds -= 10) Moves.Update();
    }

    // The order of these members matters: Car is built from Images and Plain, and Moves from Car,
    // and C++ initialises members in the order of their declaration.
    Demo::CarImages Images = Demo::MakeCarImages();
    CarTopSpeed::FlatField Plain{0, 0, 0};
    CarPhysics Car{Images.World, Images.Pages, Plain};
    CarMoves Moves{Car};
    std::string Events;
};

TEST_F(CarMovesTest, JumpsUpToThreeTimesBeforeItLands) {
    EXPECT_TRUE(Moves.Jump());
    EXPECT_EQ(Moves.Sp, 167);
    EXPECT_EQ(Moves.Last, "jump (skill 7)");
    // Nothing has cleared Jumping since the first jump, so this one is refused, and Last gives the
    // reason.
    EXPECT_FALSE(Moves.Jump());
    EXPECT_EQ(Moves.Last, "jump: still jumping");

    // Ends the previous jump by hand, then tries the next one.
    auto jumpAgain = [&] {
        Set(SimCar::Jumping, 0);
        return Moves.Jump();
    };
    Set(SimCar::OnGround, 0);
    Moves.Update();
    EXPECT_TRUE(jumpAgain());
    // A jump refused during a flip does not count as one of the three: the next attempt still
    // succeeds.
    Moves.Flipping = true;
    EXPECT_FALSE(jumpAgain());
    Moves.Flipping = false;
    EXPECT_TRUE(jumpAgain());
    EXPECT_FALSE(jumpAgain());
    EXPECT_EQ(Moves.Last, "jump: no more in the air");
    // The two jumps in the air cost 167 - 142 = 25 points together. The refused ones cost nothing.
    EXPECT_EQ(Moves.Sp, 142);

    Set(SimCar::OnGround, 1);
    // This update lets Moves see the landing, which makes the jumps in the air available again.
    // Without it the landing would go unnoticed, because OnGround is 0 again before the next jump.
    Moves.Update();
    Set(SimCar::OnGround, 0);
    EXPECT_TRUE(jumpAgain());
    EXPECT_EQ(Events, "jump airjump jump3 airjump ");

    // The refusal for lack of points does not use up the jump, and exactly 10 points are enough
    // for it.
    Moves.Sp = 5;
    EXPECT_FALSE(jumpAgain());
    EXPECT_EQ(Moves.Last, "jump: not enough SP (5 / 10)");
    Moves.Sp = 10;
    EXPECT_TRUE(jumpAgain());
}

TEST_F(CarMovesTest, SlidesRepeatedlyToTheSameSideWithRisingCost) {
    std::string skills;
    // Adds the end of Last after "skill ", and the cost. A message that ends in "skill 9)" and a
    // fall from 100 to 93 points give "9):7 ".
    auto slide = [&](bool left) {
        Moves.Sp = 100;
        Moves.Slide(left);
        skills += Moves.Last.substr(Moves.Last.find("skill ") + 6);
        skills += fmt::format(":{} ", 100 - Moves.Sp);
    };
    // Four slides to the left use skills 9, 12, 13 and 14, and the fifth finds no further one. A
    // change of side begins again at 9. The refused slide also causes no event.
    for (const bool left : {true, true, true, true, true, false, false}) slide(left);
    EXPECT_EQ(skills, "9):7 12):15 13):15 14):15 0 not available:0 9):7 12):15 ");
    EXPECT_EQ(Events, "slideL slideL slideL slideL slideR slideR ");

    skills.clear();
    // Slides in the air have a row of their own. The last slide on the ground was to the right,
    // but the first one to the right in the air still begins at skill 17.
    Set(SimCar::OnGround, 0);
    for (const bool left : {false, false, false, true}) slide(left);
    EXPECT_EQ(skills, "17):10 18):15 20 not available:0 17):10 ");
}

TEST_F(CarMovesTest, AllowsASuperStartAtSpeedOnlySoonAfterALongDrift) {
    SetSpeed(19);
    // A super start uses up the lift: the value is 0 afterwards.
    Set(SimCar::SuperStartLift, F32(7));
    EXPECT_TRUE(Moves.SuperStart());
    EXPECT_EQ(Moves.Last, "super start (skill 1)");
    EXPECT_EQ(Get(SimCar::SuperStartLift), 0);
    SetSpeed(25);
    EXPECT_FALSE(Moves.SuperStart());
    EXPECT_EQ(Moves.Last, "super start: too fast");

    // The speed is still 25, so only a drift can make the start possible. It has to last longer
    // than 500 ms, and the start may follow up to 1000 ms after its end.
    for (const auto& [driftMs, waitMs, isAllowed] :
         {std::tuple{500, 100, false}, {510, 1000, true}, {510, 1010, false}}) {
        Moves.Sp = 100;
        EXPECT_TRUE(Moves.DriftStart(true));
        // A drift that is under way refuses a second one, even to the other side.
        EXPECT_FALSE(Moves.DriftStart(false));
        Wait(driftMs);
        Moves.DriftEnd();
        Wait(waitMs);
        EXPECT_EQ(Moves.SuperStart(), isAllowed) << driftMs << " " << waitMs;
    }
    EXPECT_TRUE(Moves.SuperStop());
    Set(SimCar::OnGround, 0);
    EXPECT_FALSE(Moves.SuperStart());
    EXPECT_EQ(Moves.Last, "super start: in the air (skill 3 not learned)");
    Events.clear();
    Moves.DriftEnd();  // ignored without a drift
    EXPECT_EQ(Events, "");
}

TEST_F(CarMovesTest, RecoversSkillPointsOverTime) {
    Moves.Sp = 100;
    // The first of these 30 updates only starts the clock, so just 290 ms have passed and no point
    // is added yet.
    Wait(300);
    EXPECT_EQ(Moves.Sp, 100);
    Wait(10);  // The time counts from the first update on.
    EXPECT_EQ(Moves.Sp, 101);
    // With one point per millisecond, a single update of 10 ms adds 10 points: 101 becomes 111.
    Moves.SpRecoverMs = 1;
    Wait(10);
    EXPECT_EQ(Moves.Sp, 111);
    // Zero turns the recovery off.
    Moves.SpRecoverMs = 0;
    Wait(1000);
    EXPECT_EQ(Moves.Sp, 111);
}

TEST_F(CarMovesTest, RaisesTheLevelOfBoostsThatFollowSoon) {
    const F32 power = Get(SimCar::BoostPower), over = Get(SimCar::BoostOver),
              duration = Get(SimCar::BoostDuration);
    // The bonus is added to the duration when a boost starts, which the check of BoostTimer below
    // shows.
    Set(SimCar::BoostDurationBonus, F32(1));
    auto end = [&] {
        Set(SimCar::Boosting, 0);
        Moves.Update();
    };
    // Refills the points each time, so that a series of boosts is never refused for lack of them.
    // A boost costs 177 - 142 = 35.
    auto boost = [&] {
        Moves.Sp = 177;
        return Moves.Boost();
    };

    EXPECT_TRUE(boost());
    EXPECT_EQ(Moves.Sp, 142);
    EXPECT_EQ(Get(SimCar::BoostPowerActive), power);
    EXPECT_EQ(Get(SimCar::BoostTimer), F32(duration + 1));
    EXPECT_FALSE(boost());
    EXPECT_EQ(Moves.Last, "boost: already boosting");
    // Updates of Moves alone do not end a boost, however many there are. It lasts until Boosting
    // in the emulated car is 0, which end() sets.
    Wait(5000);
    EXPECT_TRUE(Moves.Boosting());
    // Overwrites the parameters during the boost, to show that its end writes back the values from
    // before it.
    for (const auto parameter : {SimCar::BoostPower, SimCar::BoostOver, SimCar::BoostDuration})
        Set(parameter, F32(99));
    end();
    EXPECT_FALSE(Moves.Boosting());
    EXPECT_EQ(Get(SimCar::BoostPower), power);
    EXPECT_EQ(Get(SimCar::BoostOver), over);
    EXPECT_EQ(Get(SimCar::BoostDuration), duration);
    EXPECT_EQ(Events, "boost boostend ");

    // A boost that starts soon enough after the last one ended gets the next level, up to 5. A
    // pause of 1190 ms still raises it, and 1200 ms brings it back to 1. The bonus is added to the
    // original power, not to that of the previous level.
    for (const auto& [pauseMs, level, bonus] : {std::tuple{1000, 2, 0.12f},
                                                {1190, 3, 0.25f},
                                                {0, 4, 0.39f},
                                                {0, 5, 0.54f},
                                                {0, 5, 0.54f},
                                                {1200, 1, 0.0f}}) {
        Wait(pauseMs);
        EXPECT_TRUE(boost());
        EXPECT_EQ(Moves.Last, fmt::format("boost level {}", level));
        EXPECT_EQ(Get(SimCar::BoostPowerActive), F32(bonus + power));
        end();
    }

    Moves.Sp = 30;
    EXPECT_FALSE(Moves.Boost());
    EXPECT_EQ(Moves.Last, "boost: not enough SP (30 / 50)");
    // The need does not sink to 5 with this value: 19 points are still too few, and 20 are enough.
    Moves.BoostNeedSp = 5;
    Moves.Sp = 19;
    EXPECT_FALSE(Moves.Boost());
    Moves.Sp = 20;
    EXPECT_TRUE(Moves.Boost());
    end();
    Car.SetThrottle(0);
    EXPECT_FALSE(Moves.Boost());
    EXPECT_EQ(Moves.Last, "boost: needs throttle");
}

TEST(CarTopSpeed, FindsTheTrianglesOfItsPlain) {
    CarTopSpeed::FlatField plain(0, 0, 5);
    std::vector<i32> ids;
    // The box begins at a height of 6, above the plain at 5, so it finds nothing.
    plain.Overlap({{-1, -1, 6}, {1, 1, 7}}, ids);
    EXPECT_TRUE(ids.empty());
    plain.Overlap({{-1, -1, 4}, {1, 1, 6}}, ids);
    // The plain reaches from -2000 to 2000 in 400 by 400 cells, 10 wide, with two triangles each.
    // The box around the origin touches cells 199 and 200 on both axes. The next cell along X is
    // 400 cells further, which makes 800 ids.
    const i32 corner = 2 * (400 * 199 + 199);
    EXPECT_EQ(ids, (std::vector<i32>{corner, corner + 1, corner + 2, corner + 3, corner + 800, corner + 801,
                                     corner + 802, corner + 803}));
    ids.clear();
    // Sides far beyond the plain are cut off at its edge. This leaves the cell with X index 0 and
    // Y index 399, whose triangles are 2 * 399 = 798 and 799.
    plain.Overlap({{-1e30f, 1999, 4}, {-1999, 1e30f, 6}}, ids);
    EXPECT_EQ(ids, (std::vector<i32>{798, 799}));
    // Id 801 is the second triangle of cell 400, which has X index 1 and Y index 0. Its corner is
    // therefore at X = -2000 + 10 = -1990.
    const FieldTriangle odd = plain.Triangle(801);
    EXPECT_EQ(odd.A.X, -1990);
    EXPECT_EQ(odd.B.Y, -1990);
    EXPECT_EQ(odd.C.X, -1990);
}

}  // namespace
}  // namespace Velmora::Exact
