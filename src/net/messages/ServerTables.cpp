/*
 * Lists the fields of the table and shop messages once for both directions.
 */
#include "net/messages/ServerTables.h"

namespace Velmora::Protocol::GameServer {

template <class C> void MobileSkills::Each(C& c) { c(Json); }
PACKET_CODE(MobileSkills)

template <class C> void MobileAreas::Each(C& c) { c(Json); }
PACKET_CODE(MobileAreas)

template <class C> void PrGetServerList::Each(C& c) { c(Data); }
PACKET_CODE(PrGetServerList)

template <class C> void PrGetAuctionEntry::Each(C& c) {
    c(F14, F18, F1C, F20, V4, F2, F28, F2C, F30);
    // F30 must be handled before this test, because reading sets it in the call above. If it is 0,
    // reading leaves the remaining fields unchanged.
    if (F30 != 0) c(F32, F34, F38, F3C, F40);
}
PACKET_CODE(PrGetAuctionEntry)

template <class C> void PrMoveInventory2PersonalShop::Each(C& c) { c(F14); }
PACKET_CODE(PrMoveInventory2PersonalShop)

template <class C> void PrMovePersonalShop2Inventory::Each(C& c) { c(F14); }
PACKET_CODE(PrMovePersonalShop2Inventory)

}  // namespace Velmora::Protocol::GameServer
