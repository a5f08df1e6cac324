/*
 * Fixes the order in which the fields of the agent messages are sent, and formats log texts.
 */
#include "net/messages/Agents.h"

#include <fmt/format.h>

#include "base/Text.h"

namespace Velmora::Protocol::GameServer {

// Agent has no class id of its own. Both agent lists use it, so a change here alters both
// messages.
template <class C> void PcGameAgentList::Agent::Each(C& c) { c(Name, Id, Ip, Port); }
PACKET_CODE(PcGameAgentList::Agent)

std::string PcGameAgentList::Agent::ToString() const {
    return fmt::format("Agent {{ Name = {}, Id = {}, Ip = {}, Port = {} }}", ToUtf8(Name), Id, Ip, Port);
}

template <class C> void PcGameAgentList::Each(C& c) { c(Agents); }
PACKET_CODE(PcGameAgentList)

template <class C> void PcCenterAgentList::Each(C& c) { c(Agents); }
PACKET_CODE(PcCenterAgentList)

template <class C> void PqLoginAgent::Each(C& c) { c(F10, F14, F18, Ip, Port, Name); }
PACKET_CODE(PqLoginAgent)

std::string PqLoginAgent::ToString() const {
    return fmt::format("PqLoginAgent(0x{:x}, 0x{:x}, 0x{:x}, {:08x}:{}, '{}')", F10, F14, F18, Ip, Port,
                       ToUtf8(Name));
}

template <class C> void PrLoginAgent::Each(C& c) { c(Result, AgentId, ClassIds); }
PACKET_CODE(PrLoginAgent)

}  // namespace Velmora::Protocol::GameServer
