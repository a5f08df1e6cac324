#include "OtherCars.h"

#include <fmt/format.h>

#include <cmath>

#include "Evening.h"
#include "base/Text.h"
#include "car/building/CarCatalog.h"
#include "data/GameData.h"
#include "net/catalogue/chat/chat.h"
#include "net/messages/CarStates.h"
#include "platform/core/Time.h"

namespace Velmora::Main {

using namespace Platform;
using namespace Protocol::GameServer;
using World::GameData;

void OtherCars::Take(const Packet& message) {
    if (const auto* state = dynamic_cast<const GopCarStatus*>(&message)) {
        Car& car = _cars[state->ObjectId];
        car.Place = {state->X, state->Y, state->Z};
        if (const auto motion = CarMotion::Of(*state))
            car.Yaw = 2 * std::atan2(motion->Rotation[3], motion->Rotation[0]);
        if (car.Model) return;
        car.Model = World::CarCatalog::Clone(PlayerCar::Model, {0.1f, 0.65f, 0.45f, 1}, {});
        car.Model->SetPosition(GameData::ToEngine(car.Place));
    } else if (const auto* chat = dynamic_cast<const GopMovChat*>(&message)) {
        Car& car = _cars[chat->V0];
        car.Name = ToUtf8(chat->F20);
        car.Says = ToUtf8(chat->V2);
        Tell(car.Name + " says: " + car.Says);
    } else if (const auto* gone = dynamic_cast<const GopDelObject*>(&message)) {
        if (const auto car = _cars.find(gone->ObjectId); car != _cars.end()) {
            if (car->second.Model) Destroy(car->second.Model);
            _cars.erase(car);
        }
    }
}

std::string OtherCars::Label(const Car& car, const Vec3& from) {
    return fmt::format("{} {:.0f} m", car.Name, Length(car.Place - from));
}

// States come ten times a second; in between a car glides to where it was last.
void OtherCars::Update() {
    const float part = 1 - std::exp(-8 * Time::Delta());
    for (auto& [id, car] : _cars) {
        if (!car.Model) continue;
        const Vec3 now = car.Model->Position();
        car.Model->SetPosition(now + (GameData::ToEngine(car.Place) - now) * part);
        const Vec3 ahead{std::sin(car.Yaw), -std::cos(car.Yaw), 0};
        car.Model->SetRotation(Quat::Slerp(car.Model->Rotation(), PlayerCar::TurnedTo(ahead), part));
    }
}

void OtherCars::Destroyed() {
    for (auto& [id, car] : _cars)
        if (car.Model) Destroy(car.Model);
}

}  // namespace Velmora::Main
