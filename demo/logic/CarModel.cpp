/*
 * Places a car model at a position in game space and turns its wheels by the distance it has moved
 * since the last call.
 */
#include "CarModel.h"

#include <numbers>

#include "data/GameData.h"

namespace Velmora::Main {

using namespace Platform;
using World::GameData;

void CarModel::Move(const Ref<SceneObject>& model, const Vec3& position, const Vec3& direction) {
    constexpr float degreesPerRadian = 180 / std::numbers::pi_v<float>;
    const Vec3 ahead = GameData::ToEngine(direction);
    const Vec3 target = GameData::ToEngine(position);
    // Must be read before the model moves. The sign stays, so the wheels roll backwards when the
    // car does.
    const float distance = Dot(target - model->Position(), ahead);
    model->SetPosition(target);
    // Negated, because the nose of the model points along its negative z axis.
    model->SetRotation(Quat::LookRotation(-ahead));
    for (std::size_t i = 0; i < model->ChildCount(); ++i) {
        const auto part = model->Child(i);
        if (!part->Name.starts_with("wheel")) continue;
        const float radius = part->LocalPosition().Y;  // the height of the axle above the ground
        // Distance / radius is the angle in radians: 0.35 m with a radius of 0.35 m is 1 radian,
        // about 57 degrees.
        part->Rotate(Quat::AngleAxis(-distance / radius * degreesPerRadian, Vec3::Right()));
    }
}

}  // namespace Velmora::Main
