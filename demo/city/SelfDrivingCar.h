// A car that drives along a road of the city by itself. The car physics moves it on the ground of the city's
// tiles.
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
    // Adds handlers to the events of the city. Create the car before the city loads its first tiles.
    explicit SelfDrivingCar(const Platform::Ref<World::CityStreamer>& city);

    // Where the car starts, in game space: in the right lane of a road that leads south.
    static constexpr Platform::Vec3 Start{251, 1400, 0};

    void Update() override;

  private:
    void SetPedalsAndWheel();  // keeps the car in its lane, and at its speed

    const std::shared_ptr<World::FieldTriangles> _ground = std::make_shared<World::FieldTriangles>();
    const CarImages _images = MakeCarImages();
    Exact::CarPhysics _physics{_images.World, _images.Pages, _ground->Grid};
    std::optional<World::DrivenCar> _model;
    double _remainingTime = 0;  // seconds of game time that the physics has not simulated yet
    float _speed = 0;           // metres per second
};

}  // namespace Velmora::Demo
