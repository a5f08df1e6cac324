// Messages about objects that move in the city field or disappear from it.
#pragma once

#include <optional>

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// The position and motion of a player's car. When the city is full, several hundred of these messages arrive
// each second.
struct GopCarStatus : PacketOf<GopCarStatus> {
    PACKET(GopCarStatus)
    std::string ToString() const override;

    std::uint64_t ObjectId = 0;
    std::uint32_t Time = 0;  // GameClient::ServerNow() of the sender
    float X = 0, Y = 0, Z = 0;
    GameServer::Rest Rest;  // the remaining bytes, usually a CarMotion: read them with CarMotion::Of
};

// The rotation and motion of a player's car, in game space.
struct CarMotion : ValueRecordOf<CarMotion> {
    static constexpr std::size_t Size = 48;

    template <class C> void Each(C& c);
    // Returns nothing if the state does not contain a CarMotion. Other players can send any bytes.
    static std::optional<CarMotion> Of(const GopCarStatus& state);
    // Returns the bytes for GopCarStatus::Rest.
    Rest ToRest() const;
    // The direction in which the car looks, in radians, as in GameClient::SendCarStatus: 0 is along -y, and a
    // quarter turn (pi/2) is along x.
    float Yaw() const;

    std::array<float, 4> Rotation{1};        // a quaternion, w first
    std::array<float, 3> Velocity{};         // metres per second
    std::array<float, 3> AngularVelocity{};  // radians per second, about each axis
    std::uint32_t Flags = 0, Unused = 0;
};

// How a traffic car moves. In modes 1 and 2 it follows a road, in modes 3 and 4 it moves freely.
struct TeMoveInfo {
    void Write(PacketWriter& writer) const;
    void WriteBody(PacketWriter& writer) const;  // without the class id
    // The mode and the flags decide which fields are sent. All other fields keep their values.
    void Read(PacketReader& reader);
    template <class C> void Each(C& c);

    std::uint64_t RoadKey = 0;
    std::uint16_t F18 = 0;
    std::uint8_t Mode = 3;
    // The fields from here to V44 are only sent in modes 1 and 2.
    std::uint32_t Time = 0;
    float Distance = 0;
    std::uint32_t Time1 = 0;
    float Distance1 = 0;
    std::int32_t WayId = -1, FromLane = -1, ToLane = -1, NextId = -1;
    float LaneChange = 0;  // only sent if the two lanes differ
    std::uint8_t Flags = 0;
    std::array<float, 3> V44{};  // only sent if bit 1 of Flags is set
    // The position and the direction are only sent in modes 3 and 4.
    std::array<float, 3> Pos{}, Dir{};

  private:
    // The field list without the class id.
    template <class C> void Body(C& c);
};

// The motion of a traffic car.
struct GopAICarMove : PacketOf<GopAICarMove> {
    PACKET(GopAICarMove)

    std::uint64_t CarId = 0;
    TeMoveInfo Move;
    std::uint16_t F20 = 0;  // may be missing in a received message
};

// An object disappears from the city field.
struct GopDelObject : PacketOf<GopDelObject> {
    PACKET(GopDelObject)

    std::uint64_t ObjectId = 0;
    std::uint16_t F = 0;
};

}  // namespace Velmora::Protocol::GameServer
