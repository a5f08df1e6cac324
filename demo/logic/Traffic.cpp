#include "Traffic.h"

#include <algorithm>

#include "audio/GameSound.h"
#include "car/building/CarCatalog.h"
#include "data/GameData.h"
#include "platform/core/Time.h"

namespace Velmora::Main {

using namespace Platform;
using Exact::CarPhysics;
using World::GameData;

static constexpr int count = 10;
static constexpr float inSight = 260;  // metres

Traffic::Traffic(std::shared_ptr<const World::RoadNetwork> roads,
                 std::shared_ptr<World::FieldTriangles> ground, const Ref<PlayerCar>& player)
    : _roads(std::move(roads)), _ground(std::move(ground)), _player(player) {
    for (std::size_t i = 0; i < count; ++i) {
        Car car{World::CarCatalog::Clone(PlayerCar::Model, Paints[i % Paints.size()], {}), {}};
        Renew(car);
        _cars.push_back(std::move(car));
    }
}

// To another place in sight: by turns ahead on the player's own side of the road, and on the other one.
void Traffic::Renew(Car& car) {
    const bool isOncoming = _renewed % 2 == 1;
    const Vec3 ahead = _player->Ahead() * (isOncoming ? -1.0f : 1.0f);
    const float far = 50 + 40 * static_cast<float>(_renewed++ % 5);
    car.At = OnRoad::Nearest(*_roads, _player->Place() + _player->Ahead() * far, ahead);
    car.Stands = 0;
}

std::vector<Vec3> Traffic::Places() const {
    std::vector<Vec3> places;
    for (const Car& car : _cars) places.push_back(car.At.Place());
    return places;
}

void Traffic::Update() {
    constexpr float gap = 9, gain = 3;  // metres, and metres a second in a second
    constexpr float standing = 0.5f, patience = 5;
    const float dt = Time::Delta();
    std::vector<Vec3> others = Places();
    others.push_back(_player->Place());
    for (Car& car : _cars) {
        car.Stands = car.Speed < standing ? car.Stands + dt : 0;
        if (car.Stands > patience || Length(car.At.Place() - _player->Place()) > inSight) Renew(car);
        const float free = FreeWay(car.At.Place(), car.At.Ahead(), others) - gap;
        const float limit = car.At.Way->SpeedLimit / 3.6f * 0.8f;
        car.Shocked = std::max(0.0f, car.Shocked - dt);
        const float wanted = car.Shocked > 0 ? 0 : std::clamp(free, 0.0f, limit);
        car.Speed = std::min(car.Speed + gain * dt, wanted);
        car.At = car.At.Further(car.Speed * dt);
        car.Model->SetPosition(GameData::ToEngine(car.At.Place()));
        car.Model->SetRotation(PlayerCar::TurnedTo(car.At.Ahead()));
    }
}

// ---- As the physics sees them

namespace {

struct Box {
    std::vector<float> Vertices;
    std::vector<std::uint16_t> Triangles{0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                                         2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5};
};
Box CarBox() {
    constexpr float halfWidth = 0.85f, halfLength = 2.1f, low = 0.3f, high = 1.2f;
    Box box;
    for (const float z : {low, high})
        for (const float y : {-halfLength, halfLength})
            for (const float x : {-halfWidth, halfWidth}) box.Vertices.insert(box.Vertices.end(), {x, y, z});
    return box;
}

}  // namespace

void Traffic::Meet(CarPhysics& physics) {
    constexpr float near = 20, mass = 1300, shock = 3;
    physics.BeginPairs();
    for (Car& car : _cars) {
        const Vec3 at = car.At.Place(), ahead = car.At.Ahead();
        if (Length(at - _player->Place()) > near) continue;
        const Vec3 p = _ground->ToPhysics(at);
        const float place[] = {p.X, p.Y, p.Z}, velocity[] = {ahead.X * car.Speed, ahead.Y * car.Speed, 0};
        // Left, backward and up as columns.
        const float turn[] = {-ahead.Y, -ahead.X, 0, ahead.X, -ahead.Y, 0, 0, 0, 1};
        if (car.Body == 0) {
            static const Box box = CarBox();
            car.Body = physics.AddAiBody(mass, box.Vertices, box.Triangles, place, turn, velocity, false);
        }
        physics.SetAiPose(car.Body, place, turn, velocity);
        physics.PairAi(car.Body);
        if (!physics.AiTouched(car.Body)) continue;
        physics.ClearAiTouch(car.Body);
        if (car.Shocked <= 0) World::GameSound::Fx("horn", car.Model->Position(), 1);
        car.Shocked = shock;
    }
}

}  // namespace Velmora::Main
