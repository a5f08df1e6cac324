// States of moving and vanishing objects in the city field.
#pragma once

#include <optional>

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// Where a player's car is; some hundred a second arrive in a full field.
struct GopCarStatus : PacketOf<GopCarStatus> {
    PACKET(GopCarStatus)
    std::string ToString() const override;

    std::uint64_t ObjectId = 0;
    std::uint32_t Time = 0;
    float X = 0, Y = 0, Z = 0;
    GameServer::Rest Rest;  // a CarMotion
};

// How a player's car stands and moves, in the game's frame.
struct CarMotion : ValueRecordOf<CarMotion> {
    static constexpr std::size_t Size = 48;

    template <class C> void Each(C& c);
    // None where another player has sent something else.
    static std::optional<CarMotion> Of(const GopCarStatus& state);
    Rest ToRest() const;
    // The direction in which the car looks on the map, as in GameClient::SendCarStatus: radians, 0 along -y,
    // a quarter turn along x.
    float Yaw() const;

    std::array<float, 4> Rotation{1};  // a quaternion, w first
    std::array<float, 3> Velocity{};   // metres a second
    std::array<float, 3> Turning{};    // radians a second about each axis
    std::uint32_t Flags = 0, Unused = 0;
};

// How a traffic car moves: along a road in modes 1 and 2, freely in modes 3 and 4.
struct TeMoveInfo {
    void Write(PacketWriter& writer) const;
    void WriteBody(PacketWriter& writer) const;  // without the class id
    // Fields that the record does not carry keep what they held.
    void Read(PacketReader& reader);
    template <class C> void Each(C& c);

    std::uint64_t RoadKey = 0;
    std::uint16_t F18 = 0;
    std::uint8_t Mode = 3;
    std::uint32_t Time = 0;
    float Distance = 0;
    std::uint32_t Time1 = 0;
    float Distance1 = 0;
    std::int32_t WayId = -1, FromLane = -1, ToLane = -1, NextId = -1;
    float LaneChange = 0;
    std::uint8_t Flags = 0;
    std::array<float, 3> V44{}, Pos{}, Dir{};

  private:
    template <class C> void Body(C& c);
};

struct GopAICarMove : PacketOf<GopAICarMove> {
    PACKET(GopAICarMove)

    std::uint64_t CarId = 0;
    TeMoveInfo Move;
    std::uint16_t F20 = 0;  // may be missing at the end of a body
};

struct GopDelObject : PacketOf<GopDelObject> {
    PACKET(GopDelObject)

    std::uint64_t ObjectId = 0;
    std::uint16_t F = 0;
};

}  // namespace Velmora::Protocol::GameServer
