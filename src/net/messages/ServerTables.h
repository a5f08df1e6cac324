// Tables that the server sends as a single text or block, and its replies about shops and auctions.
#pragma once

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// The table of skills.
struct MobileSkills : PacketOf<MobileSkills> {
    PACKET(MobileSkills)

    Utf8Text Json;
};

// The table of areas.
struct MobileAreas : PacketOf<MobileAreas> {
    PACKET(MobileAreas)

    Utf8Text Json;
};

struct PrGetServerList : PacketOf<PrGetServerList> {
    PACKET(PrGetServerList)

    Blob Data;
};

struct PrGetAuctionEntry : PacketOf<PrGetAuctionEntry> {
    PACKET(PrGetAuctionEntry)

    std::uint32_t F14 = 0, F18 = 0;
    std::u16string F1C;
    std::uint32_t F20 = 0;
    std::uint16_t V4 = 0, F2 = 0;
    std::uint32_t F28 = 0, F2C = 0;
    std::uint8_t F30 = 0;  // if this is 0, the fields below are not sent
    std::uint16_t F32 = 0, F34 = 0;
    std::uint32_t F38 = 0, F3C = 0, F40 = 0;
};

struct PrMoveInventory2PersonalShop : PacketOf<PrMoveInventory2PersonalShop> {
    PACKET(PrMoveInventory2PersonalShop)

    std::uint8_t F14 = 0;
};

struct PrMovePersonalShop2Inventory : PacketOf<PrMovePersonalShop2Inventory> {
    PACKET(PrMovePersonalShop2Inventory)

    std::uint8_t F14 = 0;
};

}  // namespace Velmora::Protocol::GameServer
