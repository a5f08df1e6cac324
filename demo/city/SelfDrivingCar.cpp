#include "demo/city/SelfDrivingCar.h"

#include <algorithm>
#include <cmath>

#include "data/GameData.h"
#include "platform/core/Time.h"
#include "world/city/Breakables.h"
#include "world/light/PcLook.h"

namespace Velmora::Demo {

using namespace Platform;
using World::GameData;

SelfDrivingCar::SelfDrivingCar(const Ref<World::CityStreamer>& city) {
    // The handlers share ownership of the ground, because worker threads may still call the first one when
    // the car has been destroyed.
    city->TileParsed().Add([ground = _ground](const std::string& name, const World::KqfTile* tile) {
        ground->Prepare(name, tile);
    });
    city->TileReady.Add([ground = _ground](const Ref<SceneObject>& root) {
        ground->Activate(root->Name);
        World::Breakables::Prune();  // forgets the pieces of tiles that were removed
    });
    city->TileRemoved.Add([ground = _ground](const std::string& name) { ground->Deactivate(name); });
    _ground->SetFrame({}, Start, 0);
    _physics.Apply(MakeCarSpec());
    const CarModel model = MakeCar({}, GameData::ToEngine(World::PcLook::SunDirGame));
    _model.emplace(_physics, *_ground, model.Body, model.Wheels, World::DrivenCar::Nose::AtPlusZ);
}

void SelfDrivingCar::Update() {
    const auto position = [this] {
        return Vec3{_physics.Position(0), _physics.Position(1), _physics.Position(2)};
    };
    // Wait until the tile below the car has been loaded.
    const Vec3 inGame = _ground->ToGame(position());
    const auto [column, row] = World::KqfTile::TileOf(inGame.X, inGame.Y);
    if (!_ground->IsActive(World::KqfTile::Name("kr", column, row))) return;
    constexpr float tick = Exact::CarPhysics::TickSeconds;
    for (_remainingTime += Time::Delta(); _remainingTime >= tick; _remainingTime -= tick) {
        const Vec3 before = position();
        SetPedalsAndWheel();
        _physics.Tick();
        _speed = Length(position() - before) / tick;
    }
    // At the end of the city, continue at the start: the car stays where it is in physics space, and the city
    // moves.
    constexpr float endOfCity = -900;
    if (_ground->ToGame({0, _physics.Position(1), 0}).Y < endOfCity)
        _ground->SetFrame({0, _physics.Position(1), 0}, Start, 0);
    _model->FollowPhysics();
}

// Steers towards a point of the lane that is 25 m ahead. In physics space, the lane is the line x = 0, and
// the car drives along -y.
void SelfDrivingCar::SetPedalsAndWheel() {
    constexpr float cruisingSpeed = 22, distanceAhead = 25;
    float pose[12];
    _physics.Pose(_physics.Car, pose);
    const Vec2 forward{-pose[1], -pose[5]};
    const Vec2 toLane{-pose[3], -distanceAhead};
    // For a small angle, this is close to std::atan2, whose last digits depend on the C library. The car must
    // drive the same way everywhere, because its images are compared.
    const float angle = (forward.X * toLane.Y - forward.Y * toLane.X) / distanceAhead;
    _physics.SetSteer(2 * angle);
    _physics.SetThrottle(_speed < cruisingSpeed ? 1 : 0);
}

}  // namespace Velmora::Demo
