// The city's own cars: they keep to their ways and their distance round the player, who can bump into them.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "OnRoad.h"
#include "PlayerCar.h"

namespace Velmora::Main {

class Traffic final : public Platform::Component {
  public:
    static constexpr std::array<Platform::Colour, 4> Paints{
        {{0.8f, 0.8f, 0.78f, 1}, {0.15f, 0.2f, 0.3f, 1}, {0.6f, 0.12f, 0.1f, 1}, {0.9f, 0.7f, 0.1f, 1}}};

    Traffic(std::shared_ptr<const World::RoadNetwork> roads, std::shared_ptr<World::FieldTriangles> ground,
            const Platform::Ref<PlayerCar>& player);

    std::vector<Platform::Vec3> Places() const;
    // Before each tick of the player's physics: puts those near by where they are.
    void Meet(Exact::CarPhysics& physics);

    void Update() override;

  private:
    struct Car {
        PlayerCar::Object Model;
        OnRoad At;
        float Speed = 0;
        Exact::CarPhysics::Address Body = 0;
        float Shocked = 0;  // seconds for which it stands still after a touch
        float Stands = 0;   // for how many seconds already
    };
    void Renew(Car& car);

    const std::shared_ptr<const World::RoadNetwork> _roads;
    const std::shared_ptr<World::FieldTriangles> _ground;
    const Platform::Ref<PlayerCar> _player;
    std::vector<Car> _cars;
    int _renewed = 0;
};

}  // namespace Velmora::Main
