/*
 * Populates the pavements near the player with people who walk or stand. Each person follows a
 * position on the road network, and only the model is shifted to the pavement. Update moves people
 * who are too far away back into the player's surroundings, so a small fixed number is enough.
 */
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
    const auto start = RoadPosition::Nearest(*_roads, _player->Position(), _player->Direction());
    for (int i = 0; i < pedestrianCount; ++i) {
        // Numbers 0, 4, 8 and 12 stand, the others walk.
        const bool isWalking = i % 4 != 0;
        const auto model = World::Person::Make(1 + i % personCount, {});
        if (!model) continue;  // not in the game data
        model->Play(isWalking ? "walk" : "stand", true);
        // Spreads the people from 12 to 103 metres ahead, within the distance at which Update
        // would move them.
        const RoadPosition road = start.Ahead(12 + 7 * static_cast<float>(i));
        _pedestrians.push_back({model, isWalking, i % 2 == 0 ? road : road.OtherSide()});
    }
}

// These are points in the lane, not on the pavement where the models are.
std::vector<Vec3> Crowd::Positions() const {
    std::vector<Vec3> positions;
    for (const Pedestrian& pedestrian : _pedestrians) positions.push_back(pedestrian.Road.Point());
    return positions;
}

void Crowd::Update() {
    constexpr float farthest = 110;       // metres from the player; people who are farther away are moved
    constexpr float walkingSpeed = 1.2f;  // metres per second
    constexpr float toPavement = 6.2f;    // metres from the middle of the lane
    for (Pedestrian& pedestrian : _pedestrians) {
        RoadPosition& road = pedestrian.Road;
        if (Length(road.Point() - _player->Position()) > farthest) {
            const auto player = RoadPosition::Nearest(*_roads, _player->Position(), _player->Direction());
            // 10 metres inside the limit, so that the person is not moved again in the next frame.
            road.Reappear(player, farthest - 10, Positions());
        }
        if (pedestrian.IsWalking) road = road.Ahead(walkingSpeed * Time::Delta());
        const auto object = pedestrian.Model->Object();
        // The shift is applied to the model only. Road itself stays in the lane, so the shift does
        // not add up from frame to frame.
        object->SetPosition(GameData::ToEngine(road.Point(toPavement)));
        object->SetRotation(Quat::LookRotation(GameData::ToEngine(road.Direction())));
    }
}

// The models are objects of their own, so they have to be destroyed along with the crowd.
void Crowd::OnDestroyed() {
    for (const Pedestrian& pedestrian : _pedestrians)
        if (pedestrian.Model) Destroy(pedestrian.Model->Object());
}

}  // namespace Velmora::Main
