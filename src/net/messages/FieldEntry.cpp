/*
 * Holds the field lists of the messages for the city field, channels, stages and the server clock.
 * Each list is used for both reading and writing, and its order is the order on the wire.
 * PqKeepAlive has an empty list.
 */
#include "net/messages/FieldEntry.h"

#include <fmt/format.h>

#include "base/Numbers.h"
#include "base/Text.h"

namespace Velmora::Protocol::GameServer {

template <class C> void PqEnterField::Each(C& c) { c(Region, X, Y, Z, CodeA, CodeB, Channel); }
PACKET_CODE(PqEnterField)

std::string PqEnterField::ToString() const {
    // The cast shows the channel 0xFFFFFFFF as -1 instead of 4294967295.
    return fmt::format("PqEnterField(region 0x{:x}, {},{},{}, channel {})", Region, ShortFixed(X, 1),
                       ShortFixed(Y, 1), ShortFixed(Z, 1), static_cast<std::int32_t>(Channel));
}

template <class C> void PrEnterField::Each(C& c) { c(F10, F14, F18); }
PACKET_CODE(PrEnterField)

template <class C> void PqLeaveField::Each(C& c) { c(F14); }
PACKET_CODE(PqLeaveField)

template <class C> void PqMoveField::Each(C& c) {
    // V1, F4 and F8 are sent as integers, so a coordinate must be stored as its bits and not
    // converted: 1.0f is 0x3F800000, not 1. F4_10 and F8_11 are separate fields from F4 and F8.
    c(F14, V1, F4, F8, F24, F28, F2C, F30, F34, V9, F4_10, F8_11, FC, F10, F14_14);
}
PACKET_CODE(PqMoveField)

template <class C> void PrEnterChannel::Each(C& c) { c(Result, Value); }
PACKET_CODE(PrEnterChannel)

template <class C> void PqChangeStage::Each(C& c) { c(Stage, F14, Extra); }
PACKET_CODE(PqChangeStage)

std::string PqChangeStage::ToString() const {
    return fmt::format("PqChangeStage('{}', '{}')", ToUtf8(Stage), ToUtf8(F14));
}

template <class C> void PqKeepAlive::Each(C&) {}
PACKET_CODE(PqKeepAlive)

template <class C> void PcTimeSync_GS::Each(C& c) { c(F10); }
PACKET_CODE(PcTimeSync_GS)

}  // namespace Velmora::Protocol::GameServer
