// The city field, in which all players drive. Field enters the city, loads it around the player, and creates
// everything that drives and walks there. It also moves the camera and changes the time of day.
#pragma once

#include <memory>
#include <optional>
#include <stop_token>

#include "OtherCars.h"
#include "PlayerCar.h"
#include "Traffic.h"
#include "platform/drawing/Camera.h"
#include "platform/drawing/SceneEnvironment.h"
#include "world/city/CityStreamer.h"
#include "world/city/FieldTriangles.h"

namespace Velmora::Main {

class Field final : public Platform::Component {
  public:
    explicit Field(GameClient& client) : _client(client) {}

    // Tells the player why he has to log in again. Empty as long as he can stay in the city.
    const std::string& Error() const { return _error; }
    // Handles a message. `from` is "game" for the game server, "udp" if another player sent it, or else the
    // name of an agent server.
    void HandleMessage(const std::string& from, const Core::Packets::Packet& message);

    void Start() override { RunCoroutine(Enter()); }
    void LateUpdate() override;
    void OnDestroyed() override;

  private:
    Platform::Coroutine Enter();
    void CreateCity(const Platform::Vec3& start);
    void CreateCars(const PlayerCar::Files& files);
    Platform::Coroutine ChangeTimeOfDay();
    Platform::Coroutine ReportEachSecond();
    void CheckUnattendedDrive() const;

    GameClient& _client;
    std::stop_source _stop;  // ends the wait for a silent disk when the player leaves the city
    const std::shared_ptr<World::FieldTriangles> _ground = std::make_shared<World::FieldTriangles>();
    std::shared_ptr<const World::RoadNetwork> _roads;
    Platform::Ref<World::CityStreamer> _city;
    Platform::Ref<Platform::Sun> _sun;
    Platform::Ref<Platform::Camera> _camera;
    // The direction in which the camera follows the car, in engine space. It changes more slowly than the
    // car's.
    Platform::Vec3 _followDirection = -Platform::Vec3::Forward();

    std::string _error;
    std::optional<Exact::CarSpec> _carSpec;  // how the player's car drives; sent by the server
    Platform::Ref<PlayerCar> _car;           // null until the city is loaded
    Platform::Ref<Traffic> _traffic;
    Platform::Ref<OtherCars> _others;

    // Totals for the report at the end.
    int _seconds = 0;            // seconds since the car could first drive
    double _drivenDistance = 0;  // metres
    float _highestSpeed = 0;     // metres per second
    int _mostOthers = 0;         // the largest number of other players at the same time
};

}  // namespace Velmora::Main
