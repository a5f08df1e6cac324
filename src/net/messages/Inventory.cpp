/*
 * Converts inventories and their items, with a field list that depends on the kind of each item.
 * InventoryInfo can be read with or without its class id, but is written with it. ToUpdate turns
 * an inventory into a message for the client by way of those written bytes.
 */
#include "net/messages/Inventory.h"

#include "net/messages/WorldObjects.h"

namespace Velmora::Protocol::GameServer {

template <class C> void InventoryItem::Each(C& c) {
    c(Idx, Cell, ItemIdx, ItemId, Bonding, Kind, F20);
    // Kind must be sent before these tests, because a reader needs it to choose the fields. Kind 1
    // has the three options and both endurance values, kind 5 only Opt1 and Opt2, and kind 2 only
    // Count. Members that are not sent keep their values.
    if (Kind == 1 || Kind == 5 || Kind == 6) c(Opt1, Opt2);
    if (Kind == 1 || Kind == 6) c(Opt3);
    if (Kind == 1 || Kind == 4) c(CurEndurance, MaxEndurance);
    if (Kind == 2 || Kind == 3) c(Count);
}
PACKET_CODE(InventoryItem)

template <class C> void InventoryInfo::Fields(C& c) { c(Id, Type, Size, Items, F20); }

template <class C> void InventoryInfo::Each(C& c) {
    WorldObjects::ReadOrWriteClassId(c, "Inventory");
    Fields(c);
}
PACKET_CODE(InventoryInfo)

InventoryInfo InventoryInfo::Read(PacketReader& reader, bool withClassId) {
    InventoryInfo inventory;
    FieldReader c(reader);
    if (withClassId)
        inventory.Each(c);
    else
        inventory.Fields(c);
    return inventory;
}

void InventoryInfo::Write(PacketWriter& writer) const { FieldWriter{writer}(*this); }

std::shared_ptr<PcUpdateInventory> InventoryInfo::ToUpdate() const {
    PacketWriter writer(256);
    Write(writer);
    // The class id takes the first four bytes and is cut off, because Raw holds only the fields.
    const auto fields = writer.Written().subspan(4);  // without the class id
    auto inventory = std::make_shared<Inventory>();
    inventory->Raw.assign(fields.begin(), fields.end());
    auto update = std::make_shared<PcUpdateInventory>();
    update->V0 = inventory;
    return update;
}

template <class C> void Inventory::Each(C& c) { c(Raw); }
PACKET_CODE(Inventory)

template <class C> void PcUpdateInventory::Each(C& c) { c.Object(V0, "PcUpdateInventory.V0"); }
PACKET_CODE(PcUpdateInventory)

}  // namespace Velmora::Protocol::GameServer
