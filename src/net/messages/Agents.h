// Agent servers: each serves some classes of messages for the game server.
#pragma once

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

struct PcGameAgentList : PacketOf<PcGameAgentList> {
    PACKET(PcGameAgentList)

    struct Agent {
        template <class C> void Each(C& c);
        std::string ToString() const;
        bool operator==(const Agent&) const = default;

        std::u16string Name;
        std::uint32_t Id = 0;
        std::uint32_t Ip = 0;  // first octet lowest: 127.0.0.1 is 0x0100007F
        std::uint16_t Port = 0;
    };

    Elements<Agent> Agents;
};

struct PcCenterAgentList : PacketOf<PcCenterAgentList> {
    PACKET(PcCenterAgentList)

    Elements<PcGameAgentList::Agent> Agents;
};

struct PqLoginAgent : PacketOf<PqLoginAgent> {
    PACKET(PqLoginAgent)
    std::string ToString() const override;

    std::uint32_t F10 = 0;  // account id
    std::uint32_t F14 = 0;  // character id
    std::uint32_t F18 = 0;  // account id
    std::uint32_t Ip = 0;
    std::uint16_t Port = 0;
    std::u16string Name;
};

struct PrLoginAgent : PacketOf<PrLoginAgent> {
    PACKET(PrLoginAgent)

    std::uint8_t Result = 0;  // 0 is success
    std::uint32_t AgentId = 0;
    Elements<std::uint32_t> ClassIds;  // of the messages that this agent serves
};

}  // namespace Velmora::Protocol::GameServer
