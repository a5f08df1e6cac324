#include "demo/city/SelfDrivingCar.h"

#include <algorithm>
#include <cmath>

#include "data/GameData.h"
#include "platform/core/Time.h"
#include "world/light/PcLook.h"

namespace Velmora::Demo {

using namespace Platform;
using World::GameData;

SelfDrivingCar::SelfDrivingCar(const Ref<World::CityStreamer>& city) {
    // The field belongs to the handlers, too: they may still run on workers when the drive is over.
    city->TileParsed().Add([field = _field](const std::string& name, const World::KqfTile* tile) {
        field->Prepare(name, tile);
    });
    city->TileReady.Add([field = _field](const Ref<SceneObject>& root) { field->Activate(root->Name); });
    city->TileRemoved.Add([field = _field](const std::string& name) { field->Deactivate(name); });
    _field->SetFrame({}, Start, 0);
    _car.Apply(MakeCarSpec());
    const CarModel model = MakeCar({}, GameData::ToEngine(World::PcLook::SunDirGame));
    _shown.emplace(_car, *_field, model.Body, model.Wheels, World::DrivenCar::Nose::AtPlusZ);
}

void SelfDrivingCar::Update() {
    // It waits for the ground below it.
    const Vec3 at = _field->ToGame({_car.Position(0), _car.Position(1), _car.Position(2)});
    const auto [x, y] = World::KqfTile::TileOf(at.X, at.Y);
    if (!_field->IsActive(World::KqfTile::Name("kr", x, y))) return;
    for (_time += Time::Delta(); _time >= Exact::CarPhysics::TickSeconds;
         _time -= Exact::CarPhysics::TickSeconds) {
        const Vec3 before{_car.Position(0), _car.Position(1), _car.Position(2)};
        Steer();
        _car.Tick();
        const Vec3 way = Vec3{_car.Position(0), _car.Position(1), _car.Position(2)} - before;
        _speed = Length(way) / Exact::CarPhysics::TickSeconds;
    }
    // At the end of the city it begins anew.
    constexpr float end = -900;
    if (_field->ToGame({0, _car.Position(1), 0}).Y < end)
        _field->SetFrame({0, _car.Position(1), 0}, Start, 0);
    _shown->FollowPhysics();
}

// Back to its lane.
void SelfDrivingCar::Steer() {
    constexpr float cruising = 22, ahead = 25;
    float pose[12];
    _car.Pose(_car.Car, pose);
    const float forwardX = -pose[1], forwardY = -pose[5], toX = -pose[3], toY = -ahead;
    _car.SetSteer(2 * std::atan2(forwardX * toY - forwardY * toX, forwardX * toX + forwardY * toY));
    _car.SetThrottle(_speed < cruising ? 1 : 0);
}

}  // namespace Velmora::Demo
