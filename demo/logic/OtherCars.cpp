#include "OtherCars.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "Reporting.h"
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

OtherCars::OtherCars(std::uint64_t ownCarId)
    : _ownCarId(ownCarId), _modelFiles(World::CarBuilder::Prepare(PlayerCar::Model, 0, {}, 0)) {}

// ---- Messages. Not all of their fields have names. V0 is the id of the object. In GopMovChat, F20 is the
// name of the driver and V2 the text.

void OtherCars::HandleMessage(const std::string& from, const Packet& message) {
    if (const auto* added = dynamic_cast<const GopNewObject*>(&message)) {
        if (added->V0 != _ownCarId) _cars.try_emplace(added->V0);
    } else if (const auto* state = dynamic_cast<const GopCarStatus*>(&message)) {
        HandleState(from, *state);
    } else if (const auto* chat = dynamic_cast<const GopMovChat*>(&message)) {
        HandleChat(*chat);
    } else if (const auto* removed = dynamic_cast<const GopDelObject*>(&message)) {
        Remove(removed->ObjectId);
    } else if (const auto* removedList = dynamic_cast<const GopDelObjectVec*>(&message)) {
        for (const auto& object : removedList->L20) Remove(object.V0);
    }
}

void OtherCars::HandleState(const std::string& from, const GopCarStatus& state) {
    // A state from the server adds the car if it was not announced. A state from the relay ("udp") does not,
    // because other players could invent cars. The server may pass on invented states, too, so the
    // number of cars is limited.
    constexpr std::size_t mostCars = 100;
    if (from != "udp" && _cars.size() < mostCars && state.ObjectId != _ownCarId)
        _cars.try_emplace(state.ObjectId);
    Car* const car = Find(state.ObjectId);
    if (!car) return;
    const auto motion = CarMotion::Of(state);
    const float yaw = motion ? motion->Yaw() : car->Yaw;
    // Players can send any numbers, even infinity and NaN.
    if (!std::isfinite(state.X + state.Y + state.Z + yaw)) return;
    car->Position = {state.X, state.Y, state.Z};
    car->Yaw = yaw;
    car->HasPosition = true;
}

// Makes a player's text safe to show: one line, and not too long.
static std::string ShortLine(const std::u16string& text, std::size_t longest) {
    return Log::Printable(ToUtf8(text.substr(0, longest)));
}

void OtherCars::HandleChat(const GopMovChat& chat) {
    // A player may send a few messages at once, but on average only two per second. Others are not shown.
    constexpr double readingTime = 0.5, longestBacklog = 5;  // seconds
    Car* const car = Find(chat.V0);
    const double now = Time::Unscaled();
    if (!car || car->ChatReadAt > now + longestBacklog) return;
    car->ChatReadAt = std::max(car->ChatReadAt, now) + readingTime;
    car->DriverName = ShortLine(chat.F20, 24);
    ReportStep(car->DriverName + " says: " + ShortLine(chat.V2, 200));
}

// ---- Cars

OtherCars::Car* OtherCars::Find(std::uint64_t id) {
    const auto car = _cars.find(id);
    return car == _cars.end() ? nullptr : &car->second;
}

void OtherCars::Remove(std::uint64_t id) {
    const Car* const car = Find(id);
    if (car && car->Model) Destroy(car->Model);
    _cars.erase(id);
}

std::string OtherCars::Label(const Car& car, const Vec3& point) {
    return fmt::format("{} {:.0f} m", car.DriverName, Length(car.Position - point));
}

void OtherCars::CreateModel(Car& car) {
    constexpr Colour paint{0.1f, 0.65f, 0.45f, 1};
    car.Model = World::CarCatalog::Clone(PlayerCar::Model, paint, {});
    if (car.Model) car.Model->SetPosition(GameData::ToEngine(car.Position));
}

void OtherCars::Update() {
    if (_modelFiles && !_modelFiles->Done()) return;
    _modelFiles.reset();

    // States arrive ten times per second. In between, each car glides towards its last known position. If
    // that is far away, the car has not driven there, and jumps.
    constexpr float longestGlide = 50;  // metres
    const float part = 1 - std::exp(-8 * Time::Delta());
    for (auto& [id, car] : _cars) {
        if (!car.Model && car.HasPosition) CreateModel(car);
        if (!car.Model) continue;
        const Vec3 shown = car.Model->Position();
        const Vec3 received = GameData::ToEngine(car.Position);
        const Vec3 offset = received - shown;
        car.Model->SetPosition(Length(offset) < longestGlide ? shown + offset * part : received);
        const Vec3 direction{std::sin(car.Yaw), -std::cos(car.Yaw), 0};
        const Quat rotation = PlayerCar::RotationTowards(direction);
        car.Model->SetRotation(Quat::Slerp(car.Model->Rotation(), rotation, part));
    }
}

void OtherCars::OnDestroyed() {
    for (auto& [id, car] : _cars)
        if (car.Model) Destroy(car.Model);
}

}  // namespace Velmora::Main
