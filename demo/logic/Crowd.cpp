#include "Crowd.h"

#include "data/GameData.h"
#include "platform/core/Time.h"

namespace Velmora::Main {

using namespace Platform;
using World::GameData;

static constexpr int personCount = 3;  // different people in the game data, with the ids 1 to 3

std::vector<std::future<void>> Crowd::Prepare() {
    std::vector<std::future<void>> files;
    for (int id = 1; id <= personCount; ++id) files.push_back(World::Person::Prepare(id, {"walk", "stand"}));
    return files;
}

Crowd::Crowd(std::shared_ptr<const World::RoadNetwork> roads, const Ref<PlayerCar>& player)
    : _roads(std::move(roads)), _player(player) {
    constexpr int pedestrianCount = 14;
    for (int i = 0; i < pedestrianCount; ++i) {
        const bool isWalking = i % 4 != 0;
        const auto model = World::Person::Make(1 + i % personCount, {});
        if (!model) continue;  // not in the game data
        model->Play(isWalking ? "walk" : "stand", true);
        _pedestrians.push_back({model, {}, isWalking});
    }
}

// Moves the pedestrian to a road up to 102 m ahead of the player, in turn on its right and on its left side.
void Crowd::MoveNearPlayer(Pedestrian& pedestrian) {
    const float distance = 12 + 9 * static_cast<float>(_moveCount % 11);
    const bool isOnLeft = _moveCount % 2 == 1;
    ++_moveCount;
    const Vec3 ahead = _player->Direction();
    pedestrian.Road = RoadPosition::Nearest(*_roads, _player->Position() + ahead * distance,
                                            ahead * (isOnLeft ? -1.0f : 1.0f));
}

void Crowd::Update() {
    constexpr float farthest = 110;       // metres from the player; people who are farther away are moved
    constexpr float walkingSpeed = 1.2f;  // metres per second
    constexpr float toPavement = 6.2f;    // metres from the middle of the lane
    for (Pedestrian& pedestrian : _pedestrians) {
        RoadPosition& road = pedestrian.Road;
        if (!road.Way || Length(road.Point() - _player->Position()) > farthest) MoveNearPlayer(pedestrian);
        if (pedestrian.IsWalking) road = road.Ahead(walkingSpeed * Time::Delta());
        const auto object = pedestrian.Model->Object();
        object->SetPosition(GameData::ToEngine(road.Point(toPavement)));
        object->SetRotation(Quat::LookRotation(GameData::ToEngine(road.Direction())));
    }
}

}  // namespace Velmora::Main
