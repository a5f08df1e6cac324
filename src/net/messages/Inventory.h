// Inventories and their items.
#pragma once

#include <memory>

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

struct PcUpdateInventory;

// An item with its position in an inventory.
struct InventoryItem : ValueRecordOf<InventoryItem> {
    template <class C> void Each(C& c);

    std::uint64_t Idx = 0;
    std::uint8_t Cell = 0;  // the position in the inventory
    std::uint64_t ItemIdx = 0;
    std::uint32_t ItemId = 0;
    std::uint8_t Bonding = 0;
    std::uint8_t Kind = 0;  // decides which of the fields after F20 are sent
    std::uint32_t F20 = 0;
    std::uint32_t Opt1 = 0, Opt2 = 0, Opt3 = 0;
    std::uint16_t CurEndurance = 0, MaxEndurance = 0;
    std::uint32_t Count = 1;
};

// An inventory with its items. It is sent with a class id in front.
struct InventoryInfo {
    // Reads the fields, and first the class id if `withClassId` is true.
    static InventoryInfo Read(PacketReader& reader, bool withClassId);
    // Writes the class id and the fields.
    void Write(PacketWriter& writer) const;
    // The field list, which begins with the class id.
    template <class C> void Each(C& c);
    // Returns a message that tells a client about this inventory.
    std::shared_ptr<PcUpdateInventory> ToUpdate() const;

    std::uint32_t Id = 0;
    std::uint8_t Type = 1;
    std::uint8_t Size = 30;  // number of cells
    Elements<InventoryItem> Items;
    std::uint32_t F20 = 0;

  private:
    // The field list without the class id.
    template <class C> void Fields(C& c);
};

// An inventory as an embedded message, with its fields as plain bytes. InventoryInfo::Read(reader, false)
// reads them.
struct Inventory : PacketOf<Inventory> {
    PACKET(Inventory)

    Rest Raw;
};

// Tells the client the new content of an inventory.
struct PcUpdateInventory : PacketOf<PcUpdateInventory> {
    PACKET(PcUpdateInventory)

    Object V0;  // an Inventory
};

}  // namespace Velmora::Protocol::GameServer
