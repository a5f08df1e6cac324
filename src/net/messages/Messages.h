// The table of all message classes in this folder, which PacketRegistry needs.
//
// Many fields are called F10 or V0. These are their names in the protocol. If their meaning is known, a
// comment says it. The client does not use the others, and passes them on unchanged.
#pragma once

#include <span>

#include "net/codec/Packet.h"

namespace Velmora::Protocol::GameServer {

std::span<const Core::Packets::PacketClass* const> ConnectionMessages();

}  // namespace Velmora::Protocol::GameServer
