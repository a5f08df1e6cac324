#include "Crowd.h"

#include "data/GameData.h"
#include "platform/core/Time.h"

namespace Velmora::Main {

using namespace Platform;
using World::GameData;

static constexpr int kinds = 3;

std::vector<std::future<void>> Crowd::Prepare() {
    std::vector<std::future<void>> coming;
    for (int kind = 1; kind <= kinds; ++kind)
        coming.push_back(World::Person::Prepare(kind, {"walk", "stand"}));
    return coming;
}

Crowd::Crowd(std::shared_ptr<const World::RoadNetwork> roads, const Ref<PlayerCar>& player)
    : _roads(std::move(roads)), _player(player) {
    constexpr int count = 14;
    for (int i = 0; i < count; ++i) {
        const bool walks = i % 4 != 0;
        const auto who = World::Person::Make(1 + i % kinds, {});
        if (!who) continue;
        who->Play(walks ? "walk" : "stand", true);
        _walkers.push_back({who, {}, walks});
    }
}

void Crowd::Update() {
    constexpr float inSight = 110, pace = 1.2f, pavement = 6.2f;  // to the right of the lane
    for (Walker& walker : _walkers) {
        if (!walker.At.Way || Length(walker.At.Place() - _player->Place()) > inSight) {
            const float far = 12 + 9 * static_cast<float>(_placed % 11);
            const Vec3 ahead = _player->Ahead() * (_placed++ % 2 ? -1.0f : 1.0f);
            walker.At = OnRoad::Nearest(*_roads, _player->Place() + _player->Ahead() * far, ahead);
        }
        if (walker.Walks) walker.At = walker.At.Further(pace * Time::Delta());
        const auto body = walker.Who->Object();
        body->SetPosition(GameData::ToEngine(walker.At.Place(pavement)));
        body->SetRotation(Quat::LookRotation(GameData::ToEngine(walker.At.Ahead())));
    }
}

}  // namespace Velmora::Main
