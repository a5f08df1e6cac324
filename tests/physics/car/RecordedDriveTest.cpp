// Compares long drives with recorded ones. The physics promises the same bits for every compiler,
// optimisation and processor. If a record changes without a deliberate change of the rules, the game has
// changed: correct the code, do not record anew.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <set>

#include "physics/car/CarTopSpeed.h"
#include "tests/physics/car/TestDrive.h"
#include "tests/support/Recorded.h"

namespace Velmora::Exact {
namespace {

// Writes a line about the car for each half second, and one for each skill move. The last number of a line is
// the hash of all states of the car so far.
class RecordedDrive : public TestDrive {
  public:
    RecordedDrive() {
        Moves.Performed.Add([this](const std::string& event) { Remark(event); });
    }

    void Drive(double seconds, const Inputs& inputs) {
        const int end = _ticks + static_cast<int>(std::lround(seconds * 100));
        while (_ticks < end) {
            BeforeTick();
            Run(1, inputs);
            if (++_ticks % 50 == 0) AddLine();
        }
    }

    // Adds a remark to the next line, unless it already has the same one.
    void Remark(const std::string& text) {
        if ((_remarks + " ").find(" " + text + " ") == std::string::npos) _remarks += " " + text;
    }
    // Logs what a skill move has done, or why it was not possible.
    void Note(bool isDone) {
        Text += fmt::format("{:6.2f}  {} {}{}\n", 0.01 * _ticks, isDone ? "*" : "-", Moves.Last,
                            std::exchange(_remarks, ""));
    }

    std::string Text = "  time         x          y       z  speed gear   rpm  steer   SP  hash\n";
    std::function<void()> BeforeTick = [] {};

    FieldPoint Place() { return Grid.ToGame({Car.Position(0), Car.Position(1), Car.Position(2)}); }

  private:
    // Returns the distance to the nearest wall in front of the car.
    float DistanceToWall() {
        std::array<float, 12> pose;
        Car.Pose(Car.Car, pose);
        return Grid.BoxQuery(Place(), Grid.DirToGame({-pose[1], -pose[5], -pose[9]}), 0.8f, 0.3f, 50, true);
    }

    void AddLine() {
        const FieldPoint place = Place();
        Text += fmt::format("{:6.2f} {:9.3f} {:10.3f} {:7.3f} {:6.2f} {:4} {:5} {:6.3f} {:4}  {:016X}",
                            0.01 * _ticks, place.X, place.Y, place.Z, Moves.Speed(), Gear(),
                            Get(X86::SimCar::EngineRpm), Car.SteerAngle(0), Moves.Sp, Hash.Value());
        if (!Car.OnGround()) Text += " in the air";
        if (const float distance = DistanceToWall(); distance < 100)
            Text += fmt::format(" wall in {:.3f} m", distance);
        Text += std::exchange(_remarks, "") + "\n";
    }

    int _ticks = 0;
    std::string _remarks;
};

TEST(RecordedDrive, SpendsSkillPointsOnMoves) {
    RecordedDrive drive;
    CarMoves& moves = drive.Moves;
    moves.Sp = moves.SpMax = 177;
    drive.Drive(1, {});
    drive.Note(moves.SuperStart());
    drive.Drive(1, {.Steer = 0.1f, .Throttle = 1});
    drive.Note(moves.SuperStart());
    drive.Note(moves.DriftStart(true));
    drive.Drive(0.8, {.Steer = 0.6f, .Throttle = 1});
    moves.DriftEnd();
    drive.Drive(0.2, {.Throttle = 1});
    drive.Note(moves.SuperStart());
    drive.Drive(1, {.Steer = 0.3f, .Throttle = 1});
    for (const bool left : {true, true, false, false, false, false, false}) {
        drive.Note(moves.Slide(left));
        drive.Drive(0.1, {.Throttle = 1});
    }
    drive.Note(moves.SuperStop());
    drive.Drive(3, {.Steer = 1, .Brake = 1});
    drive.Drive(1.5, {.Steer = -1, .Brake = 1});
    drive.Drive(2, {});

    moves.Sp = 177;
    for (const float steer : {-0.16f, 0.03f}) {
        drive.Drive(0.5, {.Throttle = 1});
        drive.Note(moves.Boost());
        drive.Drive(3.8, {.Steer = steer, .Throttle = 1});
    }
    drive.Note(moves.Boost());
    for (int i = 0; i < 4; ++i) {
        drive.Note(moves.Jump());
        drive.Drive(0.3, {.Throttle = 1});
    }
    for (const bool left : {true, true, true, false}) {
        drive.Note(moves.Slide(left));
        drive.Drive(0.2, {.Throttle = 1});
    }
    drive.Note(moves.DriftStart(false));
    drive.Drive(1.5, {.Steer = -0.5f});
    moves.DriftEnd();
    drive.Drive(2, {});
    EXPECT_TRUE(Testing::IsAsRecorded("physics/car/SkillMoves.txt", drive.Text));
}

// An endless city with bumpy ground and a house in each tile. It is 45 km from the origin of its map. Only
// the tiles around the car are active.
class City {
  public:
    explicit City(FieldGrid& grid) : _grid(grid) {}

    // Activates the tiles around a point in game space, and deactivates those that were left behind.
    void Follow(const FieldPoint& place) {
        const int x = IndexOf(place.X);
        const int y = IndexOf(place.Y);
        std::set<std::pair<int, int>> near;
        for (int i = x - 1; i <= x + 1; ++i)
            for (int j = y - 1; j <= y + 1; ++j) near.emplace(i, j);
        for (const auto& tile : near)
            if (!_active.contains(tile)) {
                if (!_grid.Prepare(NameOf(tile))) AddTile(tile);
                _grid.Activate(NameOf(tile));
            }
        for (const auto& tile : _active)
            if (!near.contains(tile)) _grid.Deactivate(NameOf(tile));
        _active = near;
    }

  private:
    static constexpr int Side = 40, Cell = 10;  // in metres

    static int IndexOf(float coordinate) { return static_cast<int>(std::floor(coordinate / Side)); }
    static std::string NameOf(const std::pair<int, int>& tile) {
        return fmt::format("{} {}", tile.first, tile.second);
    }
    static FieldPoint GroundAt(int x, int y) {
        const int bump = ((x / Cell * 7 + y / Cell * 3) % 4 + 4) % 4;
        return {static_cast<float>(x), static_cast<float>(y), 50 + 0.125f * static_cast<float>(bump)};
    }

    void AddTile(const std::pair<int, int>& tile) {
        std::vector<float> corners;
        std::vector<bool> ground;
        const auto addSquare = [&](bool isGround, const FieldPoint& a, const FieldPoint& b,
                                   const FieldPoint& c, const FieldPoint& d) {
            for (const FieldPoint& p : {a, b, c, a, c, d}) corners.insert(corners.end(), {p.X, p.Y, p.Z});
            ground.insert(ground.end(), 2, isGround);
        };
        const int left = tile.first * Side;
        const int low = tile.second * Side;
        for (int x = left; x < left + Side; x += Cell)
            for (int y = low; y < low + Side; y += Cell)
                addSquare(true, GroundAt(x, y), GroundAt(x + Cell, y), GroundAt(x + Cell, y + Cell),
                          GroundAt(x, y + Cell));
        const FieldPoint house[] = {GroundAt(left, low), GroundAt(left + 8, low), GroundAt(left + 8, low + 8),
                                    GroundAt(left, low + 8)};
        for (std::size_t i = 0; i < 4; ++i) {
            const FieldPoint& a = house[i];
            const FieldPoint& b = house[(i + 1) % 4];
            addSquare(false, {a.X, a.Y, 49}, {b.X, b.Y, 49}, {b.X, b.Y, 60}, {a.X, a.Y, 60});
        }
        _grid.Add(NameOf(tile), std::move(corners), std::move(ground));
    }

    FieldGrid& _grid;
    std::set<std::pair<int, int>> _active;
};

// A car that differs from the stand-in car in everything.
CarSpec OtherSpec() {
    CarSpec spec = Demo::MakeCarSpec();
    spec.Mass = 1500;
    spec.Traction = 2;
    spec.MaxGear = 5;
    spec.TireOveract = 0.5f;
    spec.C7C = 0.1f;
    spec.SuStable = 0.4f;
    spec.SuHeight = 0.1f;
    spec.SetTorque(90);
    spec.SetRatios(std::array{3.1f, 2.0f, 1.5f, 1.2f, 0.9f});
    return CarSpec::FromBytes(spec.ToBytes());
}

TEST(RecordedDrive, CrossesACityFarFromTheOriginOfItsMap) {
    RecordedDrive drive;
    City city(drive.Grid);
    drive.Grid.Deactivate("ground");
    drive.Grid.SetFrame({0, 0, 0}, {45'020, -31'980, 50.5f}, 0.5f);
    drive.BeforeTick = [&] { city.Follow(drive.Place()); };
    Demo::Hull hull = Demo::MakeCarHull();
    for (std::size_t y = 1; y < hull.Vertices.size(); y += 3) hull.Vertices[y] += 0.2f;
    drive.Car.SetHull(hull.Vertices, hull.Triangles);
    drive.Car.Apply(OtherSpec(), {}, WheelSizes{0.3f, 0.3f, 0.34f, 0.34f},
                    WheelSizes{0.1f, 0.1f, 0.12f, 0.12f});
    drive.Drive(1, {});
    drive.Drive(5, {.Throttle = 1});
    drive.Drive(1, {.Steer = 0.5f, .Throttle = 1});
    drive.Drive(3, {.Throttle = 1});
    // The game moves physics space after long drives, because its numbers would become too large.
    drive.Grid.SetFrame({drive.Car.Position(0), drive.Car.Position(1), 0}, drive.Place(), 0.5f);
    drive.Car.SetWallMaterial(513 | 16);
    drive.Drive(3, {.Steer = -0.2f, .Throttle = 0.7f});
    drive.Drive(3, {.Steer = -0.4f, .Throttle = 0.2f});
    drive.Car.SetParams(Demo::MakeCarSpec());
    drive.Drive(3, {.Brake = 0.5f});
    drive.Drive(3, {.Steer = -0.4f, .Throttle = 0.8f});
    drive.Text += fmt::format("{} triangles\n", drive.Grid.TriangleCount());
    EXPECT_TRUE(Testing::IsAsRecorded("physics/car/City.txt", drive.Text));
}

// Another car, which moves steadily through physics space.
struct OtherCar {
    const char* Name;
    std::array<float, 3> Place, Velocity;
    std::array<float, 9> Rotation;
    CarPhysics::Address Body = 0;
};

TEST(RecordedDrive, PushesThroughTraffic) {
    RecordedDrive drive;
    CarPhysics& car = drive.Car;
    car.LoadAiTemplate(Images().AiBody);
    constexpr std::array<float, 9> ahead{1, 0, 0, 0, 1, 0, 0, 0, 1}, back{-1, 0, 0, 0, -1, 0, 0, 0, 1},
        left{0, -1, 0, 1, 0, 0, 0, 0, 1};
    std::vector<OtherCar> others = {{"parked", {0.9f, -20, 0}, {}, ahead},
                                    {"oncoming", {-1, -110, 0}, {0, 8, 0}, back},
                                    {"crossing", {-68, -60, 0}, {5, 0, 0}, left}};
    const Demo::Hull hull = Demo::MakeCarHull();
    for (OtherCar& other : others) {
        const bool lift = &other != &others[0];
        other.Body = car.AddAiBody(1100, hull.Vertices, hull.Triangles, other.Place, other.Rotation,
                                   other.Velocity, lift);
    }
    drive.BeforeTick = [&] {
        car.BeginPairs();
        for (OtherCar& other : others) {
            if (car.AiTouched(other.Body)) {
                drive.Remark(fmt::format("touches the {} car", other.Name));
                car.ClearAiTouch(other.Body);
            }
            for (std::size_t axis = 0; axis < 3; ++axis)
                other.Place[axis] += other.Velocity[axis] * CarPhysics::TickSeconds;
            car.SetAiPose(other.Body, other.Place, other.Rotation, other.Velocity);
            if (std::abs(other.Place[1] - car.Position(1)) < 10) car.PairAi(other.Body);
        }
    };
    drive.Drive(0.5, {});
    drive.Drive(3.5, {.Throttle = 1});
    drive.Drive(1.5, {.Brake = 1});
    car.RemoveAiBody(others[0].Body);
    others.erase(others.begin());
    drive.Drive(9, {.Throttle = 1});
    EXPECT_TRUE(Testing::IsAsRecorded("physics/car/Traffic.txt", drive.Text));
}

TEST(CarTopSpeed, MeasuresTheRecordedSpeed) {
    CarSpec spec = OtherSpec();
    spec.BoostSpentSp = 150;  // The measurement must not run out of skill points.
    std::string text = spec.ToString() + "\nseconds  speed       height\n";
    const auto measure = [&](int seconds) {
        return CarTopSpeed::Measure(
            Images().World, Images().Pages, spec, seconds, [&](int tick, float speed, float height) {
                text += fmt::format("{:7}  {:<10.9g}  {:.9g}\n", tick / 100, speed, height);
            });
    };
    text += fmt::format("best     {:.9g}\n", measure(15));
    EXPECT_TRUE(Testing::IsAsRecorded("physics/car/TopSpeed.txt", text));

    EXPECT_EQ(measure(0), 0);
    // These springs throw the car into the air, which ends the measurement.
    spec.SuHeight = 0.5f;
    spec.CA0 = 1e5f;
    text.clear();
    measure(15);
    EXPECT_EQ(std::ranges::count(text, '\n'), 1);
}

}  // namespace
}  // namespace Velmora::Exact
