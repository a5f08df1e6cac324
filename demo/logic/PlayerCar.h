// The car of the player, who drives it with the keyboard; the autopilot drives while the player is away. The
// exact car physics decide how it moves. PlayerCar shows its model, headlights, smoke and flames, plays its
// sounds, and sends its state to the server.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "Autopilot.h"
#include "audio/GameSound.h"
#include "car/DrivenCar.h"
#include "effects/cars/PortFire.h"
#include "effects/manager/FxManager.h"
#include "net/client/GameClient.h"
#include "physics/car/CarMoves.h"
#include "world/city/FieldTriangles.h"
#include "world/roads/RoadNetwork.h"

namespace Velmora::Main {

using Protocol::GameServer::GameClient;

class PlayerCar final : public Platform::Component {
  public:
    using Object = Platform::Ref<Platform::SceneObject>;

    // The memory images that the car physics need.
    struct Files {
        ByteBuffer World, Pages, AiBody;
        // Reads the images, and loads the texture of the headlights. Call it on a worker thread.
        static Files Read();
    };
    // Places the car at the origin of physics space (see FieldTriangles::SetFrame).
    PlayerCar(GameClient& client, std::shared_ptr<World::FieldTriangles> ground,
              std::shared_ptr<const World::RoadNetwork> roads, const Exact::CarSpec& spec,
              const Files& files);

    // Set this to a function that returns the positions of all other cars in game space. The autopilot and
    // the traffic brake for them.
    std::function<std::vector<Platform::Vec3>()> OtherPositions = [] {
        return std::vector<Platform::Vec3>();
    };
    // Set this to a function that returns false while the ground at a position in game space is still being
    // loaded. The car stands still there until then, because it would fall.
    std::function<bool(const Platform::Vec3& position)> HasGround = [](const Platform::Vec3&) {
        return true;
    };
    // Set this to a function that must run before each tick of the car physics.
    std::function<void(Exact::CarPhysics& physics)> BeforeTick = [](Exact::CarPhysics&) {};

    const Object& Body() const { return _body; }               // the object of the car's model
    Platform::Vec3 Position() const;                           // the car's position in game space
    Platform::Vec3 Direction() const;                          // the direction of its nose in game space
    float Speed() const { return _speed; }                     // metres per second
    int Gear();                                                // 0 is neutral, negative gears are reverse
    double DrivenDistance() const { return _drivenDistance; }  // metres on the ground
    bool IsOnAutopilot() const { return _isOnAutopilot; }
    void SetHeadlights(bool isOn) { _headlights->SetActive(isOn); }

    void Start() override;
    void Update() override;
    void OnDestroyed() override;

  private:
    class EffectsCar;

    Object CreateHeadlights() const;
    void Steer();
    void HandleKeys();
    void UpdateEngineSound();
    void SendStateIfDue();
    void SendState();
    void SendStop();

    GameClient& _client;
    const std::shared_ptr<World::FieldTriangles> _ground;
    const std::shared_ptr<const World::RoadNetwork> _roads;
    Exact::CarPhysics _physics;
    Exact::CarMoves _moves{_physics};
    Autopilot _autopilot;

    Object _body, _headlights;
    std::optional<World::DrivenCar> _drivenCar;  // moves _body and its wheels
    std::shared_ptr<EffectsCar> _effectsCar;
    World::FxPcSys::FxManager::Handle _smoke;
    Platform::Ref<Drive::PortFire> _flames;
    std::shared_ptr<World::GameSound::Loop> _engineSound;  // null if the game data does not contain it

    double _timeToSimulate = 0;  // seconds that have passed but are not simulated yet, less than a tick
    double _drivenDistance = 0;
    double _sinceLastState = 0;  // seconds since the last state was sent to the server
    float _speed = 0;
    bool _isOnAutopilot = false;
    int _backgroundHandler = 0;  // the number of the handler of App::BackgroundChanged
};

}  // namespace Velmora::Main
