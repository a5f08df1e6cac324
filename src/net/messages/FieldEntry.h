// Messages for entering, leaving and moving in the city field (the city in which all players drive), and the
// clock of the server.
#pragma once

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// The request to enter the city field at a position.
struct PqEnterField : PacketOf<PqEnterField> {
    PACKET(PqEnterField)
    std::string ToString() const override;

    std::uint32_t Region = 0;  // GameClient::CityRegion of the position
    float X = 0, Y = 0, Z = 0;
    std::uint32_t CodeA = 0, CodeB = 0;
    std::uint32_t Channel = 0;  // the client sends -1 (0xFFFFFFFF)
};

// The reply to PqEnterField.
struct PrEnterField : PacketOf<PrEnterField> {
    PACKET(PrEnterField)

    std::uint32_t F10 = 0, F14 = 0, F18 = 0;
};

struct PqLeaveField : PacketOf<PqLeaveField> {
    PACKET(PqLeaveField)

    std::uint8_t F14 = 0;
};

// Tells the server into which region the player has moved.
struct PqMoveField : PacketOf<PqMoveField> {
    PACKET(PqMoveField)

    std::uint32_t F14 = 0;                 // region
    std::uint32_t V1 = 0, F4 = 0, F8 = 0;  // x, y and z: the bits of their float values
    std::uint8_t F24 = 0;
    std::uint32_t F28 = 0;
    std::uint8_t F2C = 0;
    std::uint32_t F30 = 0, F34 = 0, V9 = 0, F4_10 = 0;
    std::uint8_t F8_11 = 0;
    std::uint32_t FC = 0, F10 = 0, F14_14 = 0;
};

struct PrEnterChannel : PacketOf<PrEnterChannel> {
    PACKET(PrEnterChannel)

    std::uint8_t Result = 0;
    std::uint32_t Value = 0;
};

struct PqChangeStage : PacketOf<PqChangeStage> {
    PACKET(PqChangeStage)
    std::string ToString() const override;

    std::u16string Stage;
    std::u16string F14;
    Rest Extra;
};

// Tells a server that the client is still there. It has no fields.
struct PqKeepAlive : PacketOf<PqKeepAlive> {
    PACKET(PqKeepAlive)
};

// Sets the clock that GameClient::ServerNow returns.
struct PcTimeSync_GS : PacketOf<PcTimeSync_GS> {
    PACKET(PcTimeSync_GS)

    std::uint32_t F10 = 0;  // the time of the server in milliseconds
};

}  // namespace Velmora::Protocol::GameServer
