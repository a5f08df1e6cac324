// The whole message catalogue, for the registry. Each family's classes stand in net/catalogue/<family>/<family>.h,
// which the build makes from <family>.msg.
#pragma once

#include <vector>

#include "net/codec/Packet.h"

namespace Velmora::Protocol::GameServer {

std::vector<const Core::Packets::PacketClass*> CatalogueClasses();

}  // namespace Velmora::Protocol::GameServer
