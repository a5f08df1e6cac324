/*
 * Gives each relay message one field list for reading and writing, so its order is the wire order.
 */
#include "net/messages/Relay.h"

namespace Velmora::Protocol::GameServer {

template <class C> void MobileUdp::Each(C& c) { c(Port, Token); }
PACKET_CODE(MobileUdp)

template <class C> void PqUdpEcho::Each(C& c) { c(F10, F14); }
PACKET_CODE(PqUdpEcho)

template <class C> void PrUdpEcho::Each(C& c) { c(F10); }
PACKET_CODE(PrUdpEcho)

}  // namespace Velmora::Protocol::GameServer
