// The traffic of the city. Its cars follow the roads near the player, who can hit them.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "PlayerCar.h"
#include "RoadPosition.h"

namespace Velmora::Main {

class Traffic final : public Platform::Component {
  public:
    static constexpr std::array<Platform::Colour, 4> Paints{
        {{0.8f, 0.8f, 0.78f, 1}, {0.15f, 0.2f, 0.3f, 1}, {0.6f, 0.12f, 0.1f, 1}, {0.9f, 0.7f, 0.1f, 1}}};

    Traffic(std::shared_ptr<const World::RoadNetwork> roads, std::shared_ptr<World::FieldTriangles> ground,
            const Platform::Ref<PlayerCar>& player);

    // The positions of the traffic in game space.
    std::vector<Platform::Vec3> Positions() const;
    // Lets the player's car collide with the traffic near it. Call this before each tick of its physics.
    void PrepareTick(Exact::CarPhysics& physics);

    void Update() override;
    void OnDestroyed() override;

  private:
    struct Car {
        PlayerCar::Object Model;
        RoadPosition Road;
        float Speed = 0;  // metres per second
        // The car's body in the physics of the player's car. It is 0 until the player first comes near.
        Exact::CarPhysics::Address Body = 0;
        float ShockTime = 0;     // seconds until the driver has recovered from a collision
        float StandingTime = 0;  // seconds for which the car has been standing
    };

    // The positions of the traffic and of all players' cars in game space.
    std::vector<Platform::Vec3> AllPositions() const;
    bool IsPlayerBehind(const Car& car) const;

    const std::shared_ptr<const World::RoadNetwork> _roads;
    const std::shared_ptr<World::FieldTriangles> _ground;
    const Platform::Ref<PlayerCar> _player;
    std::vector<Car> _cars;
};

}  // namespace Velmora::Main
