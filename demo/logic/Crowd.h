// People who walk or stand on the pavements near the player.
#pragma once

#include <future>
#include <memory>
#include <vector>

#include "PlayerCar.h"
#include "RoadPosition.h"
#include "world/people/Person.h"

namespace Velmora::Main {

class Crowd final : public Platform::Component {
  public:
    // Loads the files of all people in the background. Without this, the constructor waits for the disk.
    static std::vector<std::future<void>> Prepare();
    Crowd(std::shared_ptr<const World::RoadNetwork> roads, const Platform::Ref<PlayerCar>& player);
    void Update() override;
    void OnDestroyed() override;

  private:
    struct Pedestrian {
        Platform::Ref<World::Person> Model;
        bool IsWalking;
        RoadPosition Road;  // the position on the road beside the pedestrian
    };
    std::vector<Platform::Vec3> Positions() const;  // of all people, on the roads beside them

    const std::shared_ptr<const World::RoadNetwork> _roads;
    const Platform::Ref<PlayerCar> _player;
    std::vector<Pedestrian> _pedestrians;
};

}  // namespace Velmora::Main
