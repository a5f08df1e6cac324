// The city field: streets and sky around the player, and all who drive and walk there.
#pragma once

#include <memory>
#include <optional>

#include "OtherCars.h"
#include "PlayerCar.h"
#include "Traffic.h"
#include "platform/drawing/Camera.h"
#include "world/city/CityStreamer.h"
#include "world/city/FieldTriangles.h"

namespace Velmora::Main {

class Field final : public Platform::Component {
  public:
    explicit Field(GameClient& client) : _client(client) {}

    // With the name of the connection that it came by.
    void Take(const std::string& from, const Core::Packets::Packet& message);

    void Start() override { RunCoroutine(Enter()); }
    void LateUpdate() override;
    void OnDestroyed() override;

  private:
    Platform::Coroutine Enter();
    void BuildCity();
    Platform::Coroutine PassDays();
    Platform::Coroutine TellOfDrive();

    GameClient& _client;
    std::shared_ptr<World::FieldTriangles> _ground = std::make_shared<World::FieldTriangles>();
    std::shared_ptr<const World::RoadNetwork> _roads;
    Platform::Ref<World::CityStreamer> _city;
    Platform::Ref<Platform::Camera> _camera;

    std::optional<Exact::CarSpec> _spec;
    Platform::Ref<PlayerCar> _car;
    Platform::Ref<Traffic> _traffic;
    Platform::Ref<OtherCars> _others;
    Platform::Vec3 _view = -Platform::Vec3::Forward();  // of the camera, in the scene
    int _seconds = 0;                                   // since the car can drive
    double _driven = 0;                                 // metres
    float _fastest = 0;                                 // metres a second
    int _company = 0;                                   // most other players at a time
};

}  // namespace Velmora::Main
