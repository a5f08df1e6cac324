// People on the pavements round the player.
#pragma once

#include <future>
#include <memory>
#include <vector>

#include "OnRoad.h"
#include "PlayerCar.h"
#include "world/people/Person.h"

namespace Velmora::Main {

class Crowd final : public Platform::Component {
  public:
    // Reads beside the frames who will walk there.
    static std::vector<std::future<void>> Prepare();
    Crowd(std::shared_ptr<const World::RoadNetwork> roads, const Platform::Ref<PlayerCar>& player);
    void Update() override;

  private:
    struct Walker {
        Platform::Ref<World::Person> Who;
        OnRoad At;
        bool Walks;
    };

    const std::shared_ptr<const World::RoadNetwork> _roads;
    const Platform::Ref<PlayerCar> _player;
    std::vector<Walker> _walkers;
    int _placed = 0;
};

}  // namespace Velmora::Main
