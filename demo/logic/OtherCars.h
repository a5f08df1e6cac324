// The cars of the other players, whose positions the server and the relay send.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "DeadReckoning.h"
#include "car/building/CarBuilder.h"
#include "net/codec/Packet.h"

namespace Velmora::Protocol::GameServer {
struct GopMovChat;
}  // namespace Velmora::Protocol::GameServer

namespace Velmora::Main {

class OtherCars final : public Platform::Component {
  public:
    // Starts to load the model of the cars, which appear as soon as it is ready. Messages about the car
    // `ownCarId` are ignored, because it is the player's own.
    explicit OtherCars(std::uint64_t ownCarId);
    // Handles a message about another player. `from` is "udp" if a player sent it, or else names the server.
    void HandleMessage(const std::string& from, const Core::Packets::Packet& message);

    struct Car {
        Platform::Ref<Platform::SceneObject> Model;  // null until a state has arrived and the model is loaded
        DeadReckoning Motion;                        // where the model is
        std::string DriverName;                      // empty until the driver says something
        double ChatReadAt = 0;  // Time::Unscaled() at which a reader has read all messages of the driver
    };
    const std::map<std::uint64_t, Car>& All() const { return _cars; }  // by object id
    // Returns the driver's name, the separator, and the distance of the car from a point in game space.
    static std::string Label(const Car& car, const Platform::Vec3& point, char separator = ' ');

    void Update() override;
    void OnDestroyed() override;

  private:
    void HandleState(const std::string& from, const Protocol::GameServer::GopCarStatus& state);
    void HandleChat(const Protocol::GameServer::GopMovChat& chat);
    Car* Find(std::uint64_t id);  // returns null if the car is unknown
    void Remove(std::uint64_t id);

    const std::uint64_t _ownCarId;
    std::map<std::uint64_t, Car> _cars;
    std::unique_ptr<World::CarBuilder::Prep> _modelFiles;  // null when the model is ready
};

}  // namespace Velmora::Main
