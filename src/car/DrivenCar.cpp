#include "car/DrivenCar.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "data/GameData.h"
#include "physics/runtime/layout/SimWheel.h"

namespace Velmora::World {

using namespace Platform;
using Exact::X86::Ptr;
using Exact::X86::SimWheel;

namespace {

constexpr float DegreesPerRadian = 180 / std::numbers::pi_v<float>;

}  // namespace

DrivenCar::DrivenCar(Exact::CarPhysics& physics, const FieldTriangles& field, const Object& body,
                     const std::vector<Object>& wheels, Nose nose)
    : _physics(physics), _field(field), _body(body), _ahead(nose == Nose::AtPlusZ ? 1.0f : -1.0f) {
    const Exact::WheelPoints mounts = physics.WheelMounts();
    // A mount in the model's axes; the physics has its nose at -y, and its left at +x.
    const auto mount = [&](std::size_t i) {
        return Vec3{-_ahead * mounts[3 * i], mounts[3 * i + 2], -_ahead * mounts[3 * i + 1]};
    };
    for (const Object& wheel : wheels) {
        const Vec3 rest = wheel->LocalPosition();
        std::size_t nearest = 0;
        for (std::size_t i = 1; i < physics.Wheels.size(); ++i)
            if (Length(mount(i) - rest) < Length(mount(nearest) - rest)) nearest = i;
        const Ptr<SimWheel> simulated(physics.Wheels[nearest]);
        _wheels.push_back({wheel, nearest,
                           static_cast<float>(physics.Machine().Get(simulated->*SimWheel::Radius)),
                           PlacingOf(simulated.Address).Place});
        _lift += (mount(nearest).Y - rest.Y) / static_cast<float>(wheels.size());
    }
    Show();
}

DrivenCar::Placing DrivenCar::PlacingOf(Exact::CarPhysics::Address body) const {
    float m[12];
    _physics.Pose(body, m);
    return {{m[3], m[7], m[11]}, {-m[1], -m[5], -m[9]}, {m[2], m[6], m[10]}};
}

void DrivenCar::Show() {
    if (!_body) return;
    const Placing car = PlacingOf(_physics.Car);
    const auto direction = [this](const Vec3& d) { return GameData::ToEngine(_field.DirToGame(d)); };
    _body->SetPosition(GameData::ToEngine(_field.ToGame(car.Place + car.Up * _lift)));
    _body->SetRotation(Quat::LookRotation(direction(car.Forward) * _ahead, direction(car.Up)));
    for (Wheel& wheel : _wheels)
        if (wheel.Shown) ShowWheel(wheel, car);
}

// The physics' wheels neither roll nor steer, and stand under its own mounts: only their height counts here.
void DrivenCar::ShowWheel(Wheel& wheel, const Placing& car) const {
    const Vec3 place = PlacingOf(_physics.Wheels[wheel.Number]).Place;
    const float way = Dot(place - wheel.Last, car.Forward);
    wheel.Last = place;
    wheel.Rolled = std::fmod(wheel.Rolled + _ahead * way / wheel.Radius * DegreesPerRadian, 360.0f);
    const float left = wheel.Number < 2 ? _physics.SteerAngle(0) * DegreesPerRadian : 0;

    Vec3 local = wheel.Shown->LocalPosition();
    local.Y = Dot(place - car.Place, car.Up) - _lift;
    wheel.Shown->SetLocalPosition(local);
    wheel.Shown->SetLocalRotation(Quat::AngleAxis(-left, Vec3::Up()) *
                                  Quat::AngleAxis(wheel.Rolled, Vec3::Right()));
}

}  // namespace Velmora::World
