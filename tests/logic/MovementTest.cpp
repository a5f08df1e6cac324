// Drives through the city with the real game logic, and measures how evenly everything moves from frame to
// frame.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

#include "net/catalogue/field/field.h"
#include "net/messages/CarStates.h"
#include "tests/support/City.h"

namespace Velmora::Main {
namespace {

using namespace Platform;
using World::GameData;

// Seconds of game time. The car needs the first part to get near its first bend.
constexpr double startTime = 20, driveTime = 50;

struct Pose {
    Vec3 Position, Direction;
};

// ---- Another player

// The car of another player, who drives at a constant speed on straight roads and through bends. Its states
// arrive late, twice, in the wrong order, or not at all. Everything repeats exactly in each run of the test.
class DistantCar {
  public:
    static constexpr std::uint64_t Id = 99;

    DistantCar() {
        constexpr double speed = 14, turnsPerSecond = 0.4;  // metres and radians per second
        constexpr int straightSteps = 400;                  // as many as in a bend
        double x = 500, y = 700, yaw = 0;
        for (int i = 0; i < (driveTime + 10) / step; ++i) {
            _path.push_back({{static_cast<float>(x), static_cast<float>(y), 0},
                             {static_cast<float>(std::sin(yaw)), static_cast<float>(-std::cos(yaw)), 0}});
            x += speed * step * std::sin(yaw);
            y -= speed * step * std::cos(yaw);
            if (i / straightSteps % 2 == 1) yaw += turnsPerSecond * step;
        }
        std::minstd_rand random(1);
        const auto part = [&random] { return static_cast<double>(random() % 1000) / 1000; };
        for (double sent = 0; sent < driveTime; sent += interval) {
            if (part() < lostPart) continue;
            const int copies = part() < doubledPart ? 2 : 1;
            for (int i = 0; i < copies; ++i)
                _datagrams.push_back({sent, sent + shortestDelay + (longestDelay - shortestDelay) * part()});
        }
        std::ranges::stable_sort(_datagrams, {}, &Datagram::Arrival);
    }

    // Returns where the car really is in game space, `seconds` after the start of the drive.
    Pose At(double seconds) const { return _path.at(static_cast<std::size_t>(std::llround(seconds / step))); }

    // Delivers the states that arrive until `seconds` after the start of the drive.
    void Deliver(Field& field, double seconds) {
        for (; _next < _datagrams.size() && _datagrams[_next].Arrival <= seconds; ++_next) {
            const double sent = _datagrams[_next].Sent;
            const Pose pose = At(sent);
            const float yaw = std::atan2(pose.Direction.X, -pose.Direction.Y);
            Protocol::GameServer::GopCarStatus state;
            state.ObjectId = Id;
            state.Time = 5'000'000 + static_cast<std::uint32_t>(std::llround(1000 * sent));
            state.X = pose.Position.X;
            state.Y = pose.Position.Y;
            Protocol::GameServer::CarMotion motion;
            motion.Rotation = {std::cos(yaw / 2), 0, 0, std::sin(yaw / 2)};
            state.Rest = motion.ToRest();
            field.HandleMessage("udp", state);
        }
    }

  private:
    static constexpr double step = 0.01;                            // seconds between two poses of _path
    static constexpr double interval = 0.1;                         // seconds between two states
    static constexpr double shortestDelay = 0, longestDelay = 0.2;  // seconds
    static constexpr double lostPart = 0.05, doubledPart = 0.05;

    struct Datagram {
        double Sent, Arrival;  // seconds after the start of the drive
    };
    std::vector<Pose> _path;
    std::vector<Datagram> _datagrams;  // in the order of their arrival
    std::size_t _next = 0;
};

// ---- The game

// The game, with the autopilot and with another player.
class MeasuredCity : public Testing::City {
  public:
    MeasuredCity() : City("-unattended 1000000") {
        const auto isInFront = [](const auto& wheel) { return wheel->LocalPosition().Z < 0; };
        for (const char* name : {"wheel0", "wheel1"})
            if (isInFront(Car->Body()->Child(name))) FrontWheel = Car->Body()->Child(name);

        Protocol::GameServer::GopNewObject announcement;
        announcement.V0 = DistantCar::Id;
        Logic->HandleMessage("game", announcement);
    }

    void RunFrame(double seconds) {
        LoadTiles();  // This may run other frames, in which no states must arrive.
        Frame::Post([this, now = Seconds + seconds] { Other.Deliver(*Logic, now); });
        City::RunFrame(seconds);

        const Vec3 tread = FrontWheel->LocalRotation() * Vec3::Up();
        const Vec3 axle = FrontWheel->LocalRotation() * Vec3::Right();
        const double angle = std::atan2(Dot(tread, Cross(axle, Vec3::Up())), tread.Y);
        constexpr double radius = 0.33;
        RolledDistance += std::remainder(angle - _treadAngle, 2 * std::numbers::pi) * radius;
        _treadAngle = angle;
    }

    // Returns the model of the other player's car.
    PlayerCar::Object OtherCar() const {
        return Logic->Object()->Get<OtherCars>()->All().at(DistantCar::Id).Model;
    }
    // Returns the speed on the display.
    std::string SpeedText() const {
        for (const auto& label : SceneObject::Find("Hud")->GetAll<Label>())
            if (label->Text.find_first_not_of("0123456789") == std::string::npos) return label->Text;
        throw Exception("the display shows no speed");
    }

    PlayerCar::Object FrontWheel;
    DistantCar Other;
    double RolledDistance = 0;  // metres that the front wheel has rolled

  private:
    double _treadAngle = 0;
};

// ---- Even movement

using Poses = std::vector<Pose>;

Poses PosesOf(const std::vector<PlayerCar::Object>& objects) {
    Poses poses;
    for (const auto& object : objects) poses.push_back({object->Position(), object->Forward()});
    return poses;
}

// The goals for one kind of thing. The error of a frame is the difference between its movement and the one
// that the average speed around this frame asks for.
struct Goal {
    const char* Thing;
    double Centimetres, Degrees;  // the largest error
    double WorseFrames;           // the part of the frames that may have a larger error
    // Returns the present poses of all things of this kind, always in the same order.
    Poses (*GetPoses)(const MeasuredCity& city);
};

constexpr Goal goals[] = {
    {"player's car", 1, 0.2, 0.01, [](const MeasuredCity& city) { return PosesOf({city.Car->Body()}); }},
    {"its front wheels", 3, 1, 0.01,
     [](const MeasuredCity& city) {
         const Vec3 rolled{static_cast<float>(city.RolledDistance), 0, 0};
         return Poses{{rolled, city.FrontWheel->LocalRotation() * Vec3::Right()}};
     }},
    {"camera", 1, 0.1, 0.01, [](const MeasuredCity& city) { return PosesOf({city.View->Object()}); }},
    {"another player's car", 10, 2, 0.01,
     [](const MeasuredCity& city) { return PosesOf({city.OtherCar()}); }},
    {"traffic", 8, 2, 0, [](const MeasuredCity& city) { return PosesOf(city.Traffic); }},
    {"people", 2, 0.5, 0, [](const MeasuredCity& city) { return PosesOf(city.People); }},
};

// Records how the things of one kind move.
class Movement {
  public:
    void Record(double seconds, Poses poses) {
        _times.push_back(seconds);
        _frames.push_back(std::move(poses));
    }

    struct Errors {
        double Centimetres, Degrees;
    };
    // Returns the errors that only this part of the frames exceeds.
    Errors Worst(double part) const {
        std::vector<double> metres, radians;
        for (std::size_t thing = 0; thing < _frames[0].size(); ++thing)
            for (std::size_t i = 1; i < _frames.size(); ++i) {
                const double middle = (_times[i - 1] + _times[i]) / 2;
                if (middle - around < _times.front() || middle + around > _times.back()) continue;
                if (Reappears(thing, middle)) continue;
                const double share = (_times[i] - _times[i - 1]) / (2 * around);
                const Pose before = At(thing, middle - around), after = At(thing, middle + around);
                const Pose &last = _frames[i - 1][thing], &now = _frames[i][thing];
                const auto error = [share](Vec3 movement, Vec3 movementAround) {
                    return Length(movement - movementAround * static_cast<float>(share));
                };
                metres.push_back(error(now.Position - last.Position, after.Position - before.Position));
                radians.push_back(error(now.Direction - last.Direction, after.Direction - before.Direction));
            }
        const auto worst = [part](std::vector<double>& errors) {
            std::ranges::sort(errors);
            return errors.at(static_cast<std::size_t>(static_cast<double>(errors.size() - 1) * (1 - part)));
        };
        return {worst(metres) * 100, worst(radians) * 180 / std::numbers::pi};
    }

  private:
    // Seconds before and after the middle of a frame that count for the average speed.
    static constexpr double around = 0.05;

    // Returns the index of the first frame that is not before this time.
    std::size_t FrameAt(double time) const {
        return static_cast<std::size_t>(std::ranges::lower_bound(_times, time) - _times.begin());
    }
    // Returns the pose at a time between two frames.
    Pose At(std::size_t thing, double time) const {
        const std::size_t i = std::max<std::size_t>(FrameAt(time), 1);
        const auto part = static_cast<float>((time - _times[i - 1]) / (_times[i] - _times[i - 1]));
        const Pose &a = _frames[i - 1][thing], &b = _frames[i][thing];
        return {a.Position + (b.Position - a.Position) * part,
                a.Direction + (b.Direction - a.Direction) * part};
    }
    // Whether the thing disappears around this time, and appears somewhere else.
    bool Reappears(std::size_t thing, double time) const {
        constexpr float farthest = 5;  // metres that a thing can move in one frame
        for (std::size_t i = FrameAt(time - around); i <= FrameAt(time + around); ++i)
            if (i > 0 && Length(_frames[i][thing].Position - _frames[i - 1][thing].Position) > farthest)
                return true;
        return false;
    }

    std::vector<double> _times;  // of the frames
    std::vector<Poses> _frames;
};

// ---- The drive

// Each frame takes a random time between these two, in seconds.
struct FrameLengths {
    const char* Name;
    double Shortest, Longest;
};
void PrintTo(const FrameLengths& frames, std::ostream* out) { *out << frames.Name; }

// Finds people and cars that appear out of nothing in view of the player.
class Appearances {
  public:
    int Count = 0;
    double Nearest = 1000;  // metres from the player

    void Look(const MeasuredCity& city) {
        Poses poses = PosesOf(city.People);
        std::ranges::copy(PosesOf(city.Traffic), std::back_inserter(poses));
        for (std::size_t i = 0; i < _last.size(); ++i) {
            constexpr float longestStep = 2;  // metres that a person or a car can move in one frame
            const Vec3 position = poses[i].Position;
            if (Length(position - _last[i].Position) < longestStep ||
                !IsInFront(city.View->FrustumPlanes(), {position, {}}))
                continue;
            ++Count;
            Nearest = std::min<double>(Nearest, Length(position - city.Car->Body()->Position()));
        }
        _last = poses;
    }

  private:
    Poses _last;
};

// Counts how often the display changes from one speed to another and back within a quarter of a second.
class SpeedChanges {
  public:
    int CountBack = 0;

    void Look(const MeasuredCity& city) {
        const std::string text = city.SpeedText();
        if (text == _text) return;
        CountBack += text == _textBefore && city.Seconds - _changedAt < 0.25;
        _textBefore = std::exchange(_text, text);
        _changedAt = city.Seconds;
    }

  private:
    std::string _text, _textBefore;
    double _changedAt = 0;
};

class MovementTest : public testing::TestWithParam<FrameLengths> {};

TEST_P(MovementTest, IsEven) {
    constexpr double nearestAppearance = 50;   // metres from the player
    constexpr double farthestFromTruth = 1.5;  // metres between another player's car and its true position
    constexpr double farthestFromLane = 1.5;   // metres between the player's car and the middle of its lane
    MeasuredCity city;
    const World::RoadNetwork roads(GameData::Bytes("field/kr/traffic.0m"));
    while (city.Seconds < startTime) city.RunFrame(0.05);

    std::vector<Movement> movements(std::size(goals));
    Appearances appearances;
    SpeedChanges speedChanges;
    double farthest = 0, fromLane = 0;
    std::minstd_rand random(1);
    while (city.Seconds < driveTime) {
        const double part = static_cast<double>(random() % 1000) / 1000;
        city.RunFrame(std::lerp(GetParam().Shortest, GetParam().Longest, part));
        for (std::size_t i = 0; i < movements.size(); ++i)
            movements[i].Record(city.Seconds, goals[i].GetPoses(city));
        appearances.Look(city);
        speedChanges.Look(city);
        const Vec3 shown = GameData::ToGame(city.OtherCar()->Position());
        farthest = std::max<double>(farthest, Length(shown - city.Other.At(city.Seconds).Position));
        const Vec3 position = city.Car->Position();
        const auto lane = RoadPosition::Nearest(roads, position, city.Car->Direction());
        fromLane = std::max<double>(fromLane, Length(lane.Way->At(lane.Distance).first - position));
    }

    for (std::size_t i = 0; i < movements.size(); ++i) {
        const Goal& goal = goals[i];
        const auto [centimetres, degrees] = movements[i].Worst(goal.WorseFrames);
        fmt::print("{:30}{:7.1f} cm {:7.2f}°\n", goal.Thing, centimetres, degrees);
        EXPECT_LE(centimetres, goal.Centimetres) << goal.Thing;
        EXPECT_LE(degrees, goal.Degrees) << goal.Thing;
    }
    fmt::print("{:30}{:7.1f} m\n", "another player's car, distance", farthest);
    EXPECT_LE(farthest, farthestFromTruth) << "from the true position of another player's car";
    fmt::print("{:30}{:7.1f} m\n", "autopilot, beside its lane", fromLane);
    EXPECT_LE(fromLane, farthestFromLane) << "between the player's car and the middle of its lane";
    fmt::print("{:30}{:7} times, nearest {:.0f} m\n", "people and cars that appear", appearances.Count,
               appearances.Nearest);
    EXPECT_GE(appearances.Nearest, nearestAppearance)
        << "from people and cars that appear in view of the player";
    fmt::print("{:30}{:7} times\n", "speed on display jumps back", speedChanges.CountBack);
    EXPECT_EQ(speedChanges.CountBack, 0) << "jumps of the speed on the display";
}

INSTANTIATE_TEST_SUITE_P(Frames, MovementTest,
                         testing::Values(FrameLengths{"At30", 1 / 30.0, 1 / 30.0},
                                         FrameLengths{"At60", 1 / 60.0, 1 / 60.0},
                                         FrameLengths{"At90", 1 / 90.0, 1 / 90.0},
                                         FrameLengths{"At120", 1 / 120.0, 1 / 120.0},
                                         FrameLengths{"Uneven", 0.008, 0.033}),
                         [](const auto& frames) { return std::string(frames.param.Name); });

}  // namespace
}  // namespace Velmora::Main
