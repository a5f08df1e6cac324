// The other players, as the server tells of them.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "PlayerCar.h"
#include "car/building/CarBuilder.h"
#include "net/codec/Packet.h"

namespace Velmora::Main {

class OtherCars final : public Platform::Component {
  public:
    // Their model is read while the city loads; until then nobody is shown. Servers may also tell of the
    // player's own car, which is ignored here.
    explicit OtherCars(std::uint64_t ownCarId);
    // With the name of the connection that it came by.
    void Take(const std::string& from, const Core::Packets::Packet& message);

    struct Car {
        PlayerCar::Object Model;
        std::string Name;
        bool IsPlaced = false;
        Platform::Vec3 Place;  // in game space, as the server told last
        float Yaw = 0;         // radians; without a turn it looks along -y
        double ReadUntil = 0;  // when one has read what its driver said
    };
    const std::map<std::uint64_t, Car>& All() const { return _cars; }
    // Who that is, and how far from there.
    static std::string Label(const Car& car, const Platform::Vec3& from);

    void Update() override;
    void OnDestroyed() override;

  private:
    Car* Find(std::uint64_t id);  // or none
    void Remove(std::uint64_t id);
    void Show(Car& car);

    const std::uint64_t _ownCarId;
    std::map<std::uint64_t, Car> _cars;
    std::unique_ptr<World::CarBuilder::Prep> _looks;  // until they are ready
};

}  // namespace Velmora::Main
