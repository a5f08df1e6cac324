// Agent servers. Each of them handles certain classes of messages in place of the game server. The client
// logs in to all of them.
#pragma once

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// The game server sends this list after a character was selected.
struct PcGameAgentList : PacketOf<PcGameAgentList> {
    PACKET(PcGameAgentList)

    struct Agent {
        template <class C> void Each(C& c);
        std::string ToString() const;
        bool operator==(const Agent&) const = default;

        std::u16string Name;
        std::uint32_t Id = 0;
        std::uint32_t Ip = 0;  // the first octet is the lowest byte: 127.0.0.1 is 0x0100007F
        std::uint16_t Port = 0;
    };

    Elements<Agent> Agents;
};

// The list of agent servers that the center server sends to game servers. The client does not use it.
struct PcCenterAgentList : PacketOf<PcCenterAgentList> {
    PACKET(PcCenterAgentList)

    Elements<PcGameAgentList::Agent> Agents;
};

// The first message to an agent server.
struct PqLoginAgent : PacketOf<PqLoginAgent> {
    PACKET(PqLoginAgent)
    std::string ToString() const override;

    std::uint32_t F10 = 0;  // account id
    std::uint32_t F14 = 0;  // character id
    std::uint32_t F18 = 0;  // account id again
    std::uint32_t Ip = 0;   // 127.0.0.1 is 0x0100007F
    std::uint16_t Port = 0;
    std::u16string Name;
};

// The reply of an agent server.
struct PrLoginAgent : PacketOf<PrLoginAgent> {
    PACKET(PrLoginAgent)

    std::uint8_t Result = 0;           // 0 if the login succeeded
    std::uint32_t AgentId = 0;         // the server's Id in PcGameAgentList
    Elements<std::uint32_t> ClassIds;  // the messages that this agent server handles from now on
};

}  // namespace Velmora::Protocol::GameServer
