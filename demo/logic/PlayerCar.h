// The player's own car: driven by keys or by the autopilot, moved by the exact physics, with its looks,
// sounds and smoke, and told to the server.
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

    static constexpr const char* Model = "roadster";
    // Of a car's model that looks there, in game space.
    static Platform::Quat TurnedTo(const Platform::Vec3& ahead);

    // What the physics start from; Read is for a worker, and fetches the picture of the headlights, too.
    struct Files {
        ByteBuffer World, Pages, AiBody;
        static Files Read();
    };
    // Stands where the physics frame of the ground has its origin.
    PlayerCar(GameClient& client, std::shared_ptr<World::FieldTriangles> ground,
              std::shared_ptr<const World::RoadNetwork> roads, const Exact::CarSpec& spec,
              const Files& files);

    // Whom the car may meet: asked for their places in game space, and called before each tick of the
    // physics.
    std::function<std::vector<Platform::Vec3>()> Others = [] { return std::vector<Platform::Vec3>(); };
    std::function<void(Exact::CarPhysics& physics)> BeforeTick = [](Exact::CarPhysics&) {};

    const Object& Body() const { return _body; }
    Platform::Vec3 Place() const;  // in game space, as the direction
    Platform::Vec3 Ahead() const;
    float Speed() const { return _speed; }  // metres a second
    int Gear();
    double Driven() const { return _driven; }  // metres
    bool IsOnAutopilot() const { return _isOnAutopilot; }
    void SetLights(bool on) { _lights->SetActive(on); }

    void Update() override;
    void OnDestroyed() override;

  private:
    class ForEffects;

    Object MakeLights() const;
    void Steer();
    void TakeKeys();
    void Sound();
    void Report();

    GameClient& _client;
    const std::shared_ptr<World::FieldTriangles> _ground;
    const std::shared_ptr<const World::RoadNetwork> _roads;
    Exact::CarPhysics _physics;
    Exact::CarMoves _moves{_physics};
    Object _body, _lights;
    std::optional<World::DrivenCar> _shown;

    std::shared_ptr<ForEffects> _forEffects;
    World::FxPcSys::FxManager::Handle _smoke;
    Platform::Ref<Drive::PortFire> _flames;
    std::shared_ptr<World::GameSound::Loop> _engine;

    double _time = 0, _driven = 0;  // seconds that were not yet driven, and metres that were
    double _unreported = 0;
    float _speed = 0;
    bool _isOnAutopilot = false;
    Autopilot _autopilot;
};

}  // namespace Velmora::Main
