#include "car/DrivenCar.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "data/GameData.h"
#include "physics/runtime/layout/SimWheel.h"
#include "platform/core/Time.h"

namespace Velmora::World {

using namespace Platform;
using Exact::X86::Ptr;
using Exact::X86::SimWheel;

namespace {

constexpr float DegreesPerRadian = 180 / std::numbers::pi_v<float>;

}  // namespace

DrivenCar::DrivenCar(Exact::CarPhysics& physics, const FieldTriangles& field, const Object& body,
                     const std::vector<Object>& wheels, Nose nose)
    : _physics(physics),
      _field(field),
      _body(body),
      _noseZ(nose == Nose::AtPlusZ ? 1.0f : -1.0f),
      _shownTick(static_cast<double>(physics.TickCount())) {
    const Exact::WheelPoints mounts = physics.WheelMounts();
    // Returns the position of a physics wheel on the car, in the model's space. The physics has the car's
    // nose at -y and its left side at +x.
    const auto mountInModel = [&](std::size_t i) {
        return Vec3{-_noseZ * mounts[3 * i], mounts[3 * i + 2], -_noseZ * mounts[3 * i + 1]};
    };
    for (const Object& wheel : wheels) {
        const Vec3 parked = wheel->LocalPosition();
        std::size_t nearest = 0;
        for (std::size_t i = 1; i < physics.Wheels.size(); ++i)
            if (Length(mountInModel(i) - parked) < Length(mountInModel(nearest) - parked)) nearest = i;
        const Ptr<SimWheel> simulated(physics.Wheels[nearest]);
        _wheels.push_back({wheel, nearest,
                           static_cast<float>(physics.Machine().Get(simulated->*SimWheel::Radius)),
                           PoseOf(simulated.Address).Position});
        _originHeight += (mountInModel(nearest).Y - parked.Y) / static_cast<float>(wheels.size());
    }
    FollowPhysics();
}

DrivenCar::Pose DrivenCar::PoseOf(Exact::CarPhysics::Address body) const {
    const auto [before, after] = _physics.LastMovement(body);
    const auto part = static_cast<float>(_shownTick + 1 - static_cast<double>(_physics.TickCount()));
    float m[12];
    for (std::size_t i = 0; i < std::size(m); ++i) m[i] = std::lerp(before[i], after[i], part);
    return {{m[3], m[7], m[11]}, {-m[1], -m[5], -m[9]}, {m[2], m[6], m[10]}};
}

// Adds the time of this frame to _shownTick, and returns by how many seconds it has advanced. It always stays
// between the last two ticks, even if the caller skips time, or if its ticks do not follow the game time.
float DrivenCar::AdvanceShownTick() {
    constexpr float tickSeconds = Exact::CarPhysics::TickSeconds;
    const auto lastTick = static_cast<double>(_physics.TickCount());
    const double before = _shownTick;
    _shownTick = std::clamp(before + Time::Delta() / tickSeconds, lastTick - 1, lastTick);
    return static_cast<float>(_shownTick - before) * tickSeconds;
}

void DrivenCar::FollowPhysics() {
    if (!_body) return;
    // When the player presses or releases a key, the steering angle of the physics jumps by several degrees.
    // The shown wheels need this time, in seconds, for most of the change.
    constexpr float steeringTime = 0.06f;
    const float part = 1 - std::exp(-AdvanceShownTick() / steeringTime);
    _steeredLeft += (_physics.SteerAngle(0) - _steeredLeft) * part;

    const Pose car = PoseOf(_physics.Car);
    const auto toEngine = [this](const Vec3& direction) {
        return GameData::ToEngine(_field.DirToGame(direction));
    };
    _body->SetPosition(GameData::ToEngine(_field.ToGame(car.Position + car.Up * _originHeight)));
    _body->SetRotation(Quat::LookRotation(toEngine(car.Forward) * _noseZ, toEngine(car.Up)));
    for (Wheel& wheel : _wheels)
        if (wheel.Model) MoveWheel(wheel, car);
}

// Moves the wheel up or down with its suspension, and rotates it. Because the physics' own wheels neither
// roll nor steer, the rotation is computed from the distance that the wheel has moved and from the steering
// angle.
void DrivenCar::MoveWheel(Wheel& wheel, const Pose& car) const {
    const Vec3 position = PoseOf(_physics.Wheels[wheel.Index]).Position;
    const float distance = Dot(position - wheel.LastPosition, car.Forward);
    wheel.LastPosition = position;
    const float turnedDegrees = _noseZ * distance / wheel.Radius * DegreesPerRadian;
    wheel.RolledDegrees = std::fmod(wheel.RolledDegrees + turnedDegrees, 360.0f);
    const bool isFront = wheel.Index < 2;
    const float steeredLeft = isFront ? _steeredLeft * DegreesPerRadian : 0;

    Vec3 local = wheel.Model->LocalPosition();
    local.Y = Dot(position - car.Position, car.Up) - _originHeight;
    wheel.Model->SetLocalPosition(local);
    wheel.Model->SetLocalRotation(Quat::AngleAxis(-steeredLeft, Vec3::Up()) *
                                  Quat::AngleAxis(wheel.RolledDegrees, Vec3::Right()));
}

}  // namespace Velmora::World
