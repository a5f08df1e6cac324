#include "OtherCars.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "Evening.h"
#include "base/Log.h"
#include "base/Text.h"
#include "car/building/CarCatalog.h"
#include "data/GameData.h"
#include "net/catalogue/chat/chat.h"
#include "net/catalogue/field/field.h"
#include "net/messages/CarStates.h"
#include "platform/core/Time.h"

namespace Velmora::Main {

using namespace Platform;
using namespace Protocol::GameServer;
using World::GameData;

// What a player has written, on one line that is not too long.
static std::string Line(const std::u16string& written, std::size_t longest) {
    return Log::Printable(ToUtf8(written.substr(0, longest)));
}

OtherCars::OtherCars(std::uint64_t ownCarId)
    : _ownCarId(ownCarId), _looks(World::CarBuilder::Prepare(PlayerCar::Model, 0, {}, 0)) {}

void OtherCars::Take(const std::string& from, const Packet& message) {
    if (const auto* announced = dynamic_cast<const GopNewObject*>(&message)) {
        if (announced->V0 != _ownCarId) _cars.try_emplace(announced->V0);
    } else if (const auto* state = dynamic_cast<const GopCarStatus*>(&message)) {
        // Players say where cars are; which there are, the server alone. It may also pass on what they say.
        constexpr std::size_t most = 100;  // as many as the streets hold
        if (from != "udp" && _cars.size() < most && state->ObjectId != _ownCarId)
            _cars.try_emplace(state->ObjectId);
        Car* const car = Find(state->ObjectId);
        if (!car) return;
        const auto motion = CarMotion::Of(*state);
        const float yaw = motion ? motion->Yaw() : car->Yaw;
        if (!std::isfinite(state->X + state->Y + state->Z + yaw)) return;
        car->Place = {state->X, state->Y, state->Z};
        car->Yaw = yaw;
        car->IsPlaced = true;
    } else if (const auto* chat = dynamic_cast<const GopMovChat*>(&message)) {
        Car* const car = Find(chat->V0);
        const double now = Time::Unscaled();
        if (!car || car->ReadUntil > now + 5) return;  // nobody reads so fast
        car->ReadUntil = std::max(car->ReadUntil, now) + 0.5;
        car->Name = Line(chat->F20, 24);
        Tell(car->Name + " says: " + Line(chat->V2, 200));
    } else if (const auto* gone = dynamic_cast<const GopDelObject*>(&message)) {
        Remove(gone->ObjectId);
    } else if (const auto* several = dynamic_cast<const GopDelObjectVec*>(&message)) {
        for (const auto& one : several->L20) Remove(one.V0);
    }
}

OtherCars::Car* OtherCars::Find(std::uint64_t id) {
    const auto car = _cars.find(id);
    return car == _cars.end() ? nullptr : &car->second;
}

void OtherCars::Remove(std::uint64_t id) {
    const Car* const car = Find(id);
    if (car && car->Model) Destroy(car->Model);
    _cars.erase(id);
}

std::string OtherCars::Label(const Car& car, const Vec3& from) {
    return fmt::format("{} {:.0f} m", car.Name, Length(car.Place - from));
}

void OtherCars::Show(Car& car) {
    car.Model = World::CarCatalog::Clone(PlayerCar::Model, {0.1f, 0.65f, 0.45f, 1}, {});
    if (car.Model) car.Model->SetPosition(GameData::ToEngine(car.Place));
}

// States come ten times a second; in between a car glides to where it was last.
void OtherCars::Update() {
    if (_looks && !_looks->Done()) return;
    _looks.reset();
    constexpr float carried = 50;  // metres: nobody drives so far in between
    const float part = 1 - std::exp(-8 * Time::Delta());
    for (auto& [id, car] : _cars) {
        if (!car.Model && car.IsPlaced) Show(car);
        if (!car.Model) continue;
        const Vec3 now = car.Model->Position(), told = GameData::ToEngine(car.Place), way = told - now;
        car.Model->SetPosition(Length(way) < carried ? now + way * part : told);
        const Vec3 ahead{std::sin(car.Yaw), -std::cos(car.Yaw), 0};
        car.Model->SetRotation(Quat::Slerp(car.Model->Rotation(), PlayerCar::TurnedTo(ahead), part));
    }
}

void OtherCars::OnDestroyed() {
    for (auto& [id, car] : _cars)
        if (car.Model) Destroy(car.Model);
}

}  // namespace Velmora::Main
