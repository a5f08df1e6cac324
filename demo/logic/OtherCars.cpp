#include "OtherCars.h"

#include <fmt/format.h>

#include <algorithm>

#include "CarModel.h"
#include "Reporting.h"
#include "base/Log.h"
#include "base/Text.h"
#include "car/building/CarCatalog.h"
#include "net/catalogue/chat/chat.h"
#include "net/catalogue/field/field.h"
#include "net/messages/CarStates.h"
#include "platform/core/Time.h"

namespace Velmora::Main {

using namespace Platform;
using namespace Protocol::GameServer;

OtherCars::OtherCars(std::uint64_t ownCarId)
    : _ownCarId(ownCarId), _modelFiles(World::CarBuilder::Prepare(CarModel::Folder, 0, {}, 0)) {}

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
    if (Car* const car = Find(state.ObjectId)) car->Motion.Add(state);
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

std::string OtherCars::Label(const Car& car, const Vec3& point, char separator) {
    return fmt::format("{}{}{:.0f} m", car.DriverName, separator, Length(car.Motion.Position() - point));
}

void OtherCars::Update() {
    if (_modelFiles && _modelFiles->Done()) _modelFiles.reset();
    constexpr Colour paint{0.1f, 0.65f, 0.45f, 1};
    for (auto& [id, car] : _cars) {
        car.Motion.Update();
        if (!_modelFiles && !car.Model && car.Motion.HasState())
            car.Model = World::CarCatalog::Clone(CarModel::Folder, paint, {});
        if (car.Model) CarModel::Move(car.Model, car.Motion.Position(), car.Motion.Direction());
    }
}

void OtherCars::OnDestroyed() {
    for (auto& [id, car] : _cars)
        if (car.Model) Destroy(car.Model);
}

}  // namespace Velmora::Main
