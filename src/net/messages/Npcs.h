// Non-player characters (NPCs) that appear and disappear, and the quests that they offer.
#pragma once

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// A quest that an NPC offers, and the levels that the player and the car need for it.
struct NpcQuest : ValueRecordOf<NpcQuest> {
    template <class C> void Each(C& c);

    std::uint32_t QuestId = 0;
    std::uint8_t Flag = 0;
    std::uint16_t MinUserLevel = 0, MinCarLevel = 0;
    std::uint16_t MaxUserLevel = 0xFFFF, MaxCarLevel = 0xFFFF;
    Elements<std::uint32_t> Prev;  // quests that the player must have finished before
};

struct NpcInfo : ValueRecordOf<NpcInfo> {
    template <class C> void Each(C& c);

    std::uint64_t Id = 0;  // object id
    std::uint32_t F08 = 0;
    std::uint16_t F0C = 0;
    float X = 0, Y = 0, Z = 0;
    float LookX = 0, LookY = 0, LookZ = 0;  // the direction in which the NPC looks
    std::u16string Name;
    std::uint32_t F2C = 0;
    std::uint8_t F30 = 0;
    std::uint16_t F32 = 0;
    std::uint8_t F34A = 0, F34B = 0;
    std::uint16_t F34C = 0, F34D = 0;
    Elements<NpcQuest> Quests;
    std::uint8_t F48 = 0;
    std::uint32_t F4C = 0;
    std::uint64_t F50 = 0;
};

struct PcAddNpc : PacketOf<PcAddNpc> {
    PACKET(PcAddNpc)
    std::string ToString() const override;

    Elements<NpcInfo> Npcs;
};

struct PcDelNpc : PacketOf<PcDelNpc> {
    PACKET(PcDelNpc)

    Elements<std::uint64_t> Ids;
};

}  // namespace Velmora::Protocol::GameServer
