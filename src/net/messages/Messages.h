// All hand-written messages of the connection, for the registry.
#pragma once

#include <span>

#include "net/codec/Packet.h"

namespace Velmora::Protocol::GameServer {

std::span<const Core::Packets::PacketClass* const> ConnectionMessages();

}  // namespace Velmora::Protocol::GameServer
