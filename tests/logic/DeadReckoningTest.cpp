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

    for (const float speed : {14.0f, 50.0f}) {
        driver.Speed = speed;
        driver.Drive(20);
        driver.Drive(20, /*sendsStates*/ false);
        const float shownX = driver.Car.Position().X;
        for (int tenthsAgo = 20; tenthsAgo > 15; --tenthsAgo) driver.SendState(tenthsAgo);
        driver.Drive(2, /*sendsStates*/ false);
        EXPECT_GE(driver.Car.Position().X, shownX - 0.1f)
            << "The car must not jump back if the first states after a silence are old.";
    }

    Driver newcomer;
    newcomer.Drive(1);
    newcomer.Position.Y += 1000;
    EXPECT_LT(newcomer.Drive(10), 1.5f) << "after a car with only one state was put somewhere else";

    for (const float speed : {0.0f, 0.2f, 0.9f}) {
        newcomer.Speed = speed;
        newcomer.Drive(10);
        newcomer.Drive(1, /*sendsStates*/ false);
        newcomer.Drive(1);
        newcomer.Position.Y += 12;
        EXPECT_LT(newcomer.Drive(10), 1.5f)
            << "after a car at " << speed << " m/s was put aside, and a state was lost before";
    }
}

// While another app is in front, the clock of the game stands still, but states arrive.
TEST(DeadReckoning, IsAtTheTruePositionWhenThePlayerReturnsFromAnotherApp) {
    Driver driver;
    driver.Drive(10);
    for (int tenth = 0; tenth < 120; ++tenth) {
        driver.Time += driver.Tenth;
        driver.Position.X += driver.Speed / 10;
        driver.SendState();
    }
    EXPECT_LT(driver.Drive(10), 1.5f);
}

// The sender has 30 frames per second, but every three seconds, a frame takes 100 ms longer. Its state is
// sent at the end of this time, with the position from the beginning. The next frame sends another state,
// which arrives together with the late one every other time.
TEST(DeadReckoning, MovesACarEvenlyWhosePhoneStutters) {
    for (const float speed : {14.0f, 1.2f, 0.1f}) {
        Driver driver;
        driver.Speed = speed;
        const float step = speed / 30;  // metres in each frame
        float worst = 0;
        for (int frame = 0; frame < 900; ++frame) {
            Frame::Run(1 / 30.0);
            driver.Time += frame % 3 == 0 ? 34 : 33;
            driver.Position.X += step;
            const int sinceStutter = frame % 90;
            const int delay = frame / 90 % 2;  // of the late state, in frames
            if (sinceStutter == 3 + delay) {
                driver.Time -= 33 * delay;
                driver.Position.X -= step * static_cast<float>(sinceStutter);
                driver.SendState();
                driver.Time += 33 * delay;
                driver.Position.X += step * static_cast<float>(sinceStutter);
            }
            if (sinceStutter == 4 || (sinceStutter > 4 && sinceStutter % 3 == 0)) driver.SendState();
            const float last = driver.Car.Position().X;
            driver.Car.Update();
            if (frame >= 30) worst = std::max(worst, std::abs(driver.Car.Position().X - last - step));
        }
        EXPECT_LT(worst, 0.64f * step)
            << "metres that a car at " << speed << " m/s moves too far in a frame, or not far enough";
    }
}

TEST(DeadReckoning, StopsACarWhosePlayerLeavesTheApp) {
    Driver driver;
    driver.Speed = 50;
    driver.Drive(10);
    driver.Speed = 0;
    for (int i = 0; i < 2; ++i) {
        driver.Time += 5;
        driver.SendState();
    }
    driver.Drive(50, /*sendsStates*/ false);
    EXPECT_LT(driver.Drive(1, /*sendsStates*/ false), 0.1f);
}

}  // namespace
}  // namespace Velmora::Main
