/*
 * Defines the field order of the NPC messages, with one list per type for both reading and
 * writing. A PcAddNpc holds NpcInfo records, which in turn hold NpcQuest records, and the two
 * inner lists are checked against the packet size before they are read.
 */
#include "net/messages/Npcs.h"

#include <fmt/format.h>

#include "base/Numbers.h"
#include "base/Text.h"

namespace Velmora::Protocol::GameServer {

namespace {

// Throws an exception with this text if the count of the next list is larger than the number of remaining
// bytes.
template <class C> void CheckCount(C& c, const char* error) {
    if constexpr (C::Reading) {
        // Looks ahead on a copy, so the count is still unread when the caller reads the list
        // itself.
        PacketReader ahead = c.In;
        const std::uint32_t count = ahead.U32();
        // Each entry takes at least one byte, so a count of 9 with 8 bytes left cannot be right.
        if (count > static_cast<std::uint32_t>(ahead.Remaining()))
            throw Core::Serialization::PacketFormatException(error);
    }
}

}  // namespace

template <class C> void NpcQuest::Each(C& c) {
    c(QuestId, Flag, MinUserLevel, MinCarLevel, MaxUserLevel, MaxCarLevel);
    CheckCount(c, "NpcQuest: list exceeds packet");
    c(Prev);
}
PACKET_CODE(NpcQuest)

template <class C> void NpcInfo::Each(C& c) {
    c(Id, F08, F0C, X, Y, Z, LookX, LookY, LookZ, Name, F2C, F30, F32, F34A, F34B, F34C, F34D);
    CheckCount(c, "PcAddNpc: quest list exceeds packet");
    c(Quests, F48, F4C, F50);
}
PACKET_CODE(NpcInfo)

template <class C> void PcAddNpc::Each(C& c) { c(Npcs); }
PACKET_CODE(PcAddNpc)

std::string PcAddNpc::ToString() const {
    std::string text;
    for (const NpcInfo& npc : Npcs)
        text += fmt::format("{}{} '{}' @{},{},{}", text.empty() ? "" : ", ", npc.Id, ToUtf8(npc.Name),
                            ShortFixed(npc.X, 1), ShortFixed(npc.Y, 1), ShortFixed(npc.Z, 1));
    return "PcAddNpc(" + text + ")";
}

template <class C> void PcDelNpc::Each(C& c) { c(Ids); }
PACKET_CODE(PcDelNpc)

}  // namespace Velmora::Protocol::GameServer
