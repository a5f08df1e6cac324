// A car that drives by the exact physics along the streets of the city, whose ground and walls it feels.
#pragma once

#include <memory>
#include <optional>

#include "car/DrivenCar.h"
#include "physics/car/CarPhysics.h"
#include "platform/scene/SceneObject.h"
#include "standins/files/CarImages.h"
#include "standins/showcase/Car.h"
#include "world/city/CityStreamer.h"
#include "world/city/FieldTriangles.h"

namespace Velmora::Demo {

class SelfDrivingCar final : public Platform::Component {
  public:
    // Listens to the tiles of the city, so it comes before the first of them.
    explicit SelfDrivingCar(const Platform::Ref<World::CityStreamer>& city);

    // In game space: on the right side of the road to the south.
    static constexpr Platform::Vec3 Start{251, 1400, 0};

    void Update() override;
    float Speed() const { return _speed; }  // metres a second

  private:
    void Steer();

    const std::shared_ptr<World::FieldTriangles> _field = std::make_shared<World::FieldTriangles>();
    const CarImages _images = MakeCarImages();
    Exact::CarPhysics _car{_images.World, _images.Pages, _field->Grid};
    std::optional<World::DrivenCar> _shown;
    double _time = 0;  // not yet driven
    float _speed = 0;
};

}  // namespace Velmora::Demo
