// The table of all message classes in this folder, which PacketRegistry needs.
//
// Field names such as F10 and V0 belong to the protocol. If the meaning of such a field is known, a comment
// says it. The client passes the other ones on to the game logic unchanged.
#pragma once

#include <span>

#include "net/codec/Packet.h"

namespace Velmora::Protocol::GameServer {

std::span<const Core::Packets::PacketClass* const> ConnectionMessages();

}  // namespace Velmora::Protocol::GameServer
