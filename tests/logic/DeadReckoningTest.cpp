#include "demo/logic/DeadReckoning.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "platform/Frame.h"

namespace Velmora::Main {
namespace {

using Platform::Frame, Platform::Vec3;

// Drives a car along x, and sends its state ten times per second.
struct Driver {
    DeadReckoning Car;  // as another player sees it
    Vec3 Position{1000, 1000, 0};
    float Speed = 14;           // metres per second
    std::uint32_t Time = -700;  // milliseconds; the clock soon wraps around
    std::uint32_t Tenth = 100;  // by how much the clock advances in a tenth of a second

    // Drives for some tenths of a second. Returns the largest distance between the car as another player sees
    // it and its true position.
    float Drive(int tenths, bool sendsStates = true) {
        constexpr int frames = 6;  // in each tenth
        float farthest = 0;
        for (int i = 0; i < tenths * frames; ++i) {
            Frame::Run(0.1 / frames);
            if (i % frames == 0 && sendsStates) SendState();
            Car.Update();
            farthest = std::max(farthest, Length(Car.Position() - Position));
            Position.X += Speed * 0.1f / frames;
            if (i % frames == frames - 1) Time += Tenth;
        }
        return farthest;
    }

    // Delivers the state that the car had some tenths of a second ago, at the same speed.
    void SendState(int tenthsAgo = 0) {
        Protocol::GameServer::GopCarStatus state;
        state.Time = Time - Tenth * static_cast<std::uint32_t>(tenthsAgo);
        state.X = Position.X - Speed * 0.1f * static_cast<float>(tenthsAgo);
        state.Y = Position.Y;
        Car.Add(state);
    }
};

TEST(DeadReckoning, StaysCloseToTheTruePositionWhateverHappens) {
    Driver driver;
    driver.Drive(5);
    EXPECT_LT(driver.Drive(10), 0.1f) << "at an even speed, while the sender's clock wraps around";
    for (const std::uint32_t seconds : {5, 3600}) {
        driver.Time -= 1000 * seconds;
        EXPECT_LT(driver.Drive(20), 2.5f) << "after the sender's clock was set back by " << seconds << " s";
    }
    for (const float distance : {8.0f, 80.0f}) {
        driver.Position.Y += distance;
        EXPECT_LT(driver.Drive(10), 1.5f) << "after the car was put " << distance << " m aside";
    }
    driver.Speed = -10;
    EXPECT_LT(driver.Drive(10), 2.5f) << "after the car has turned back";

    const float lastX = driver.Position.X;
    driver.Drive(50, /*sendsStates*/ false);
    EXPECT_NEAR(driver.Car.Position().X, lastX - 10, 1.5f) << "The car must stop if no more states arrive.";
    EXPECT_LT(driver.Drive(10), 1.5f) << "after a pause without states";
    driver.Drive(12, /*sendsStates*/ false);
    for (int tenthsAgo = 12; tenthsAgo > 0; --tenthsAgo)
        for (int copy = 0; copy < 2; ++copy) driver.SendState(tenthsAgo);
    EXPECT_LT(driver.Drive(10), 4) << "after a silence whose states all arrived at its end, and twice";
    for (const double seconds : {1.5, 30.0, 3600.0}) {
        Frame::Run(seconds);
        driver.Drive(10);
        EXPECT_LT(driver.Drive(10), 1.5f)
            << "after the sender's phone and its clock have slept " << seconds << " s";
    }
    driver.Tenth = 95;
    EXPECT_LT(driver.Drive(300), 4) << "while the sender's clock is slow";

    Driver newcomer;
    newcomer.Drive(1);
    newcomer.Position.Y += 1000;
    EXPECT_LT(newcomer.Drive(10), 1.5f) << "after a car with only one state was put somewhere else";
}

}  // namespace
}  // namespace Velmora::Main
