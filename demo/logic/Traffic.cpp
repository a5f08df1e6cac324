#include "Traffic.h"

#include <algorithm>

#include "CarModel.h"
#include "audio/GameSound.h"
#include "car/building/CarCatalog.h"
#include "platform/core/Time.h"
#include "platform/drawing/Camera.h"

namespace Velmora::Main {

using namespace Platform;
using Exact::CarPhysics;

Traffic::Traffic(std::shared_ptr<const World::RoadNetwork> roads,
                 std::shared_ptr<World::FieldTriangles> ground, const Ref<PlayerCar>& player)
    : _roads(std::move(roads)), _ground(std::move(ground)), _player(player) {
    // Every second car comes towards the player.
    constexpr std::size_t carCount = 10;
    const auto start = RoadPosition::Nearest(*_roads, _player->Position(), _player->Direction());
    for (std::size_t i = 0; i < carCount; ++i) {
        const auto model = World::CarCatalog::Clone(CarModel::Folder, Paints[i % Paints.size()], {});
        if (!model) continue;  // the disk could not read the car
        const RoadPosition road = start.Ahead(50 + 20 * static_cast<float>(i));
        _cars.push_back({model, i % 2 == 0 ? road : road.OtherSide()});
    }
}

std::vector<Vec3> Traffic::Positions() const {
    std::vector<Vec3> positions;
    for (const Car& car : _cars) positions.push_back(car.Road.Point());
    return positions;
}

std::vector<Vec3> Traffic::AllPositions() const {
    std::vector<Vec3> positions = _player->OtherPositions();  // contains the traffic, too
    positions.push_back(_player->Position());
    return positions;
}

bool Traffic::IsPlayerBehind(const Car& car) const {
    return Dot(car.Road.Direction(), _player->Position() - car.Road.Point()) < 0;
}

// Whether the player can see the car.
static bool IsInView(const SceneObject& car) {
    constexpr Vec3 halfSize{2.5f, 2.5f, 2.5f};  // metres
    return Camera::Main() && IsInFront(Camera::Main()->FrustumPlanes(), {car.Position(), halfSize});
}

void Traffic::Update() {
    constexpr float farthest = 260;  // metres from the player; cars that are farther away are moved
    // Seconds after which a standing car is moved, because it may block the road. If the player can see the
    // car, it takes longer.
    constexpr float longestStanding = 5, longestStandingInView = 30;
    constexpr float standingSpeed = 0.5f;                 // metres per second; slower cars count as standing
    constexpr float acceleration = 3, deceleration = 10;  // metres per second, each second
    const float seconds = Time::Delta();
    const std::vector<Vec3> others = AllPositions();
    for (Car& car : _cars) {
        car.StandingTime = car.Speed < standingSpeed ? car.StandingTime + seconds : 0;
        const float distance = Length(car.Road.Point() - _player->Position());
        const bool standsTooLong = car.StandingTime > longestStandingInView ||
                                   (car.StandingTime > longestStanding && !IsInView(*car.Model));
        if (standsTooLong || distance > farthest) {
            const auto player = RoadPosition::Nearest(*_roads, _player->Position(), _player->Direction());
            // `others` may be out of date, because another car may have reappeared in this frame.
            car.Road.Reappear(player, farthest - 10, AllPositions());
            car.StandingTime = 0;
        }

        // After a collision, the driver stops for a moment, but never in the way of a player behind the car.
        car.ShockTime = std::max(0.0f, car.ShockTime - seconds);
        const bool mustStop = car.ShockTime > 0 && !IsPlayerBehind(car);
        const float highestSpeed = car.Road.Way->SpeedLimit / 3.6f * 0.8f;
        const float wantedSpeed = mustStop ? 0 : std::min(car.Road.SafeSpeed(others), highestSpeed);
        car.Speed =
            std::clamp(wantedSpeed, car.Speed - deceleration * seconds, car.Speed + acceleration * seconds);

        car.Road = car.Road.Ahead(car.Speed * seconds);
        if (car.Road.Distance > car.Road.Way->Length) car.Speed = 0;  // The road ends here.
        CarModel::Move(car.Model, car.Road.Point(), car.Road.Direction());
    }
}

void Traffic::OnDestroyed() {
    for (const Car& car : _cars)
        if (car.Model) Destroy(car.Model);
}

// ---- Collisions

namespace {

// The shape that the physics use for each car: a box above the model's origin.
struct Hull {
    std::vector<float> Vertices;
    std::vector<std::uint16_t> Triangles{0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                                         2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5};
};

Hull MakeHull() {
    constexpr float halfWidth = 0.85f, halfLength = 2.1f, bottom = 0.3f, top = 1.2f;
    Hull hull;
    for (const float z : {bottom, top})
        for (const float y : {-halfLength, halfLength})
            for (const float x : {-halfWidth, halfWidth})
                hull.Vertices.insert(hull.Vertices.end(), {x, y, z});
    return hull;
}

}  // namespace

void Traffic::PrepareTick(CarPhysics& physics) {
    constexpr float near = 20;  // metres from the player within which cars can be hit
    constexpr float mass = 1300;
    constexpr float shockTime = 3;  // seconds
    physics.BeginPairs();
    for (Car& car : _cars) {
        const Vec3 point = car.Road.Point();
        if (Length(point - _player->Position()) > near) continue;

        // Directions need no conversion, because Field does not turn physics space.
        const Vec3 ahead = car.Road.Direction();
        const Vec3 inPhysics = _ground->ToPhysics(point);
        const float position[] = {inPhysics.X, inPhysics.Y, inPhysics.Z};
        const float velocity[] = {ahead.X * car.Speed, ahead.Y * car.Speed, 0};
        // The columns of this matrix are the car's left, backward and up axes.
        const float rotation[] = {-ahead.Y, -ahead.X, 0,  //
                                  ahead.X,  -ahead.Y, 0,  //
                                  0,        0,        1};
        if (car.Body == 0) {
            static const Hull hull = MakeHull();
            car.Body = physics.AddAiBody(mass, hull.Vertices, hull.Triangles, position, rotation, velocity,
                                         /*lift*/ false);
        }
        physics.SetAiPose(car.Body, position, rotation, velocity);
        physics.PairAi(car.Body);

        if (!physics.AiTouched(car.Body)) continue;
        physics.ClearAiTouch(car.Body);
        if (car.ShockTime <= 0) World::GameSound::Fx("horn", car.Model->Position(), 1);
        car.ShockTime = shockTime;
        if (!IsPlayerBehind(car)) car.Speed = 0;
    }
}

}  // namespace Velmora::Main
