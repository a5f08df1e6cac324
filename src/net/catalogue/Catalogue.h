// The table of all message classes that are generated from schemas, which PacketRegistry needs. The build
// generates the classes in net/catalogue/<family>/<family>.h from <family>.msg.
#pragma once

#include <vector>

#include "net/codec/Packet.h"

namespace Velmora::Protocol::GameServer {

std::vector<const Core::Packets::PacketClass*> CatalogueClasses();

}  // namespace Velmora::Protocol::GameServer
