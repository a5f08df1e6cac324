// Drives through the city with the keys, like a player.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "net/messages/CarStates.h"
#include "platform/device/App.h"
#include "platform/device/Input.h"
#include "tests/support/City.h"

namespace Velmora::Main {
namespace {

using namespace Platform;
using Protocol::GameServer::GopCarStatus;
using World::GameData;

// Each test gets a city of its own and advances it in equal steps. The keys do not belong to the
// city, so a test sets them with Hold before it calls Run.
class Driving : public testing::Test {
  protected:
    static constexpr double frame = 1 / 30.0;  // seconds

    // Keys that are still down would otherwise steer the car of the next test.
    ~Driving() override { Input::ReleaseKeys(); }

    // Holds these keys and releases all others.
    static void Hold(std::initializer_list<int> keys) {
        Input::ReleaseKeys();
        for (const int key : keys) Input::PressKey(key);
        Input::PressKey(Key::Letter('Q'));  // does nothing, but keeps the autopilot away
    }
    // Runs frames for a time, and calls use() after each of them.
    template <class F> void Run(double seconds, F use) {
        // Rounds up to whole frames, so Run(0.9) takes at least 27 of them.
        for (double time = 0; time < seconds; time += frame) {
            City.RunFrame(frame);
            use();
        }
    }
    void Run(double seconds) {
        Run(seconds, [] {});
    }
    // Tells the game where the car of another player is, at a time in milliseconds. Returns its model.
    PlayerCar::Object PlaceOtherCar(const Vec3& position, std::uint32_t time = 0) {
        // Because the id is fixed, a second call sends a new state for the same car instead of
        // adding another one.
        constexpr std::uint64_t id = 99;
        GopCarStatus state;
        state.ObjectId = id;
        state.Time = time;
        state.X = position.X;
        state.Y = position.Y;
        state.Rest = Protocol::GameServer::CarMotion().ToRest();  // The car looks south, along -y.
        City.Logic->HandleMessage("game", state);
        const auto& car = City.Logic->Object()->Get<OtherCars>()->All().at(id);
        // The model may appear later than the state. If it never does, the test fails here, but
        // goes on with an empty reference.
        EXPECT_TRUE(Testing::RunUntil([&car] { return static_cast<bool>(car.Model); }, frame));
        return car.Model;
    }

    Testing::City City{"-ownserver"};
};

float Distance(const PlayerCar::Object& a, const PlayerCar::Object& b) {
    return Length(a->Position() - b->Position());
}

TEST_F(Driving, DoesNotTurnACarThatStands) {
    const Vec3 start = City.Car->Position(), direction = City.Car->Direction();
    Hold({Key::Left});
    Run(2);
    // Allows a turn of about 8 degrees, the angle whose cosine is 0.99.
    EXPECT_GT(Dot(City.Car->Direction(), direction), 0.99f) << "The car turns on the spot.";
    Hold({Key::Left, Key::Down});
    Run(3);
    EXPECT_GT(Length(City.Car->Position() - start), 5) << "The car turns on the spot instead of reversing.";
}

TEST_F(Driving, DoesNotSpinWhenTheAutopilotReversesAwayFromAWall) {
    Hold({Key::Up});
    Run(2);
    Hold({Key::Up, Key::Right});
    Run(0.9);
    Hold({Key::Up});
    Run(3);
    // Without a wall in front, the autopilot need not reverse, and the checks below would mislead.
    ASSERT_LT(City.Car->Speed(), 1) << "There must be a house beside the road.";
    Input::ReleaseKeys();  // The autopilot takes over 10 s later.
    Vec3 last = City.Car->Direction();
    float fastest = 0;  // degrees per second
    Run(20, [&] {
        const Vec3 direction = City.Car->Direction();
        constexpr float degreesPerRadian = 180 / std::numbers::pi_v<float>;
        // Rounding can make the product of two unit vectors slightly larger than 1, for which acos
        // gives NaN.
        const float turned = std::acos(std::min(Dot(direction, last), 1.0f)) * degreesPerRadian;
        // Turning counts only in reverse gear. With 30 frames per second, 4 degrees in one frame
        // are 120 degrees per second, the upper limit below.
        if (City.Car->Gear() < 0) fastest = std::max(fastest, turned / static_cast<float>(frame));
        last = direction;
    });
    // This also fails if the car never reversed, because the value is then still 0.
    EXPECT_GT(fastest, 10) << "The autopilot must steer while it reverses.";
    EXPECT_LT(fastest, 120) << "The car turns on the spot instead of reversing.";
}

TEST_F(Driving, MeetsTrafficThatStopsForOtherPlayers) {
    const World::RoadNetwork roads(GameData::Bytes("field/kr/traffic.0m"));
    const auto here = RoadPosition::Nearest(roads, City.Car->Position(), City.Car->Direction());
    const auto parked = PlaceOtherCar(here.Ahead(40).OtherSide().Point());
    Hold({});
    float nearest = 1000;
    double shortestStop = 1000;  // seconds for which a car stood in view of the player before it vanished
    // Where a car of the traffic came to rest, and when. While the car moves, both are renewed.
    struct Stop {
        Vec3 Position;
        double Start = 0;
    };
    std::vector<Stop> stops(City.Traffic.size());
    Run(120, [&] {
        for (std::size_t i = 0; i < stops.size(); ++i) {
            const auto& car = City.Traffic[i];
            const Vec3 last = stops[i].Position;
            const float moved = Length(car->Position() - last);
            // After the first frame, the old place is within a centimetre of where the car was one
            // frame ago. More than 20 m thus means that it was put elsewhere, as driving there
            // would take 600 m/s. The view is checked at the old place, where the player would see
            // it vanish.
            if (moved > 20 && IsInFront(City.View->FrustumPlanes(), {last, {}}))
                shortestStop = std::min(shortestStop, City.Seconds - stops[i].Start);
            // Must follow the check above, which still needs the start of the stop. A car that
            // stops at 40 s and vanishes at 70 s has stood for 30 s.
            if (moved > 0.01f) stops[i] = {car->Position(), City.Seconds};
            nearest = std::min(nearest, Distance(car, parked));
        }
    });
    EXPECT_GT(nearest, 5) << "Traffic drives through the car of another player.";
    EXPECT_GT(shortestStop, 25) << "A car vanishes before the eyes of the player.";
}

TEST_F(Driving, IsNotBlockedByACarThatWasHitFromBehind) {
    const auto nearest = [&] {
        // Returns a copy of the reference, so `hit` below stays the same car when another one
        // becomes the nearest. The traffic must not be empty.
        return *std::ranges::min_element(City.Traffic, {},
                                         [&](const auto& car) { return Distance(car, City.Car->Body()); });
    };
    Hold({Key::Up});
    while (City.Seconds < 20 && Distance(nearest(), City.Car->Body()) > 4) City.RunFrame(frame);
    // The loop also ends when the time is up, and then no car was hit.
    ASSERT_LT(City.Seconds, 20) << "There must be a slower car ahead.";
    const auto hit = nearest();
    const Vec3 position = hit->Position();
    Run(4);
    EXPECT_GT(Length(hit->Position() - position), 20) << "The car that was hit blocks the road.";
}

// Two states with the same position stop the car for the other players (see DeadReckoning). Without them, it
// would drive on, and stand in a wrong place until its player returns.
TEST_F(Driving, TellsOtherPlayersThatTheCarStandsWhenThePlayerLeavesTheApp) {
    Hold({Key::Up});
    Run(3);
    App::SetInBackground(true);
    const auto hasStopped = [this] {
        std::vector<GopCarStatus> states;
        for (const auto& [server, message] : City.Server.Received())
            if (const auto* state = dynamic_cast<const GopCarStatus*>(message.get()))
                states.push_back(*state);
        // With fewer than two states, the indexes from the end would be out of range.
        if (states.size() < 2) return false;
        const GopCarStatus &last = states.end()[-1], &before = states.end()[-2];
        return last.Time > before.Time && last.X == before.X && last.Y == before.Y;
    };
    EXPECT_TRUE(Testing::RunUntil(hasStopped, 0));
    App::SetInBackground(false);
}

TEST_F(Driving, SeesTheWheelsOfAllCarsRoll) {
    Hold({});
    Run(3);
    std::vector<PlayerCar::Object> cars = City.Traffic;
    // Two states that are 1 m and 100 ms apart let the car drive south at 10 m/s. Both calls
    // return the same car, so only one result goes into the list.
    PlaceOtherCar({251, 600, 0});
    cars.push_back(PlaceOtherCar({251, 599, 0}, 100));
    std::vector<Vec3> positions;
    std::vector<Quat> rotations;
    for (const auto& car : cars) {
        positions.push_back(car->Position());
        rotations.push_back(car->Child("wheel0")->LocalRotation());
    }
    City.RunFrame(frame);
    for (std::size_t i = 0; i < cars.size(); ++i) {
        constexpr float radius = 0.33f;  // metres
        const Quat rolled = Inverse(rotations[i]) * cars[i]->Child("wheel0")->LocalRotation();
        // For a rotation about the x axis, X is the sine of half the angle. A car that drives 0.33
        // m forward must turn its wheel by -1 radian.
        EXPECT_NEAR(2 * std::asin(rolled.X), -Length(cars[i]->Position() - positions[i]) / radius, 0.01f)
            << (i < City.Traffic.size() ? "traffic" : "another player's car");
    }
}

}  // namespace
}  // namespace Velmora::Main
