// Quests with their objectives, destinations and rewards. Servers write these messages. Except for
// DestinationItem, this client cannot read them.
#pragma once

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// The base of a message that can only be written. Reading skips the body, and all fields keep their initial
// values.
template <class T> struct WriteOnlyPacket : NamedPacket<T> {
    void Read(PacketReader& reader) override { reader.Take(reader.Remaining()); }
};

// A quest with its conditions and objectives.
struct QuestInfo : WriteOnlyPacket<QuestInfo> {
    PACKET_NAME(QuestInfo)

    // A condition of the quest. `Second` is only sent if Kind is 8.
    struct Condition {
        std::uint8_t Kind = 0;
        std::uint32_t Value = 0;
        std::uint32_t Second = 0;
    };
    // Writes a list of conditions.
    static void Cond(PacketWriter& writer, const std::vector<Condition>& conditions);

    void Write(PacketWriter& writer) const override;

    std::uint32_t QuestId = 0;
    std::u16string Name;
    std::uint8_t Type = 1;
    std::uint8_t Flag = 1;
    std::u16string Text1, Text2, Text3;
    std::uint16_t UserLevel = 0, CarLevel = 0;
    std::vector<Condition> Conditions1, Conditions2;
    std::vector<Object> Objectives;  // QOjtParam... messages
    std::uint8_t Stage = 0;
    Elements<std::uint32_t> L50;
    Elements<Elements<std::uint32_t>> L5C;
    std::uint8_t F68 = 0;
    std::uint16_t F6A = 0;
};

// The fields with which all objectives begin.
struct ObjectiveHeader {
    std::uint8_t Index = 0;
    std::uint8_t Kind = 0;
    std::uint8_t Stage = 0;
    std::uint16_t Done = 0;
    std::uint16_t Needed = 1;

    template <class C> void Each(C& c) { c(Index, Kind, Stage, Done, Needed); }
};

// An objective without further fields.
struct QOjtParamBase : WriteOnlyPacket<QOjtParamBase>, ObjectiveHeader {
    PACKET_NAME(QOjtParamBase)

    void Write(PacketWriter& writer) const override;
};

// An objective with an NPC.
struct QOjtParamNpc : WriteOnlyPacket<QOjtParamNpc>, ObjectiveHeader {
    PACKET_NAME(QOjtParamNpc)

    QOjtParamNpc() { Kind = 5; }
    void Write(PacketWriter& writer) const override;

    std::uint32_t NpcId = 0;
    std::u16string NpcName;
};

// An objective with a distance.
struct QOjtParamMile : WriteOnlyPacket<QOjtParamMile>, ObjectiveHeader {
    PACKET_NAME(QOjtParamMile)

    QOjtParamMile() { Kind = 4; }
    void Write(PacketWriter& writer) const override;

    std::uint32_t Distance = 0;
};

// A destination: an area of the city field.
struct DestinationItem : PacketOf<DestinationItem> {
    PACKET(DestinationItem)

    // Returns a square destination with its centre at (x, y, z). Its sides are 2 * half long.
    static DestinationItem Square(std::uint32_t id, std::u16string name, float x, float y, float z,
                                  float half);

    std::uint32_t DestId = 0;
    float CX = 0, CY = 0, CZ = 0;  // the centre of the area
    float NX = -1, NY = 0, NZ = 0;
    std::u16string Name;
    std::uint8_t F2C = 0;
    std::uint16_t F2E = 0;
    std::vector<std::array<float, 3>> Shape;  // corners of the outline, at most 255
    std::uint32_t F38 = 0;
    Elements<std::uint32_t> L3C;
    std::uint16_t F48 = 0;
};

// An objective with a destination.
struct QOjtParamDest : WriteOnlyPacket<QOjtParamDest>, ObjectiveHeader {
    PACKET_NAME(QOjtParamDest)

    QOjtParamDest() { Kind = 6; }
    void Write(PacketWriter& writer) const override;

    std::shared_ptr<DestinationItem> Dest = std::make_shared<DestinationItem>();
    float F18 = 0;
};

struct DestinationList : WriteOnlyPacket<DestinationList> {
    PACKET_NAME(DestinationList)

    void Write(PacketWriter& writer) const override;

    std::uint16_t F0E = 0;
    std::vector<DestinationItem> Items;  // at most 65535
};

// The reward for a quest, with the next quest if there is one.
struct QrReward : WriteOnlyPacket<QrReward> {
    PACKET_NAME(QrReward)

    void Write(PacketWriter& writer) const override;

    std::uint32_t QuestId = 0;
    std::uint8_t Result = 0;          // sent as 1 if there is a next quest
    std::shared_ptr<QuestInfo> Next;  // the next quest, or null
};

}  // namespace Velmora::Protocol::GameServer
