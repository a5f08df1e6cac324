// Inventories and what lies in them.
#pragma once

#include <memory>

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

struct PcUpdateInventory;

struct InventoryItem : ValueRecordOf<InventoryItem> {
    template <class C> void Each(C& c);

    std::uint64_t Idx = 0;
    std::uint8_t Cell = 0;
    std::uint64_t ItemIdx = 0;
    std::uint32_t ItemId = 0;
    std::uint8_t Bonding = 0;
    std::uint8_t Kind = 0;  // says which of the fields below F20 travel
    std::uint32_t F20 = 0;
    std::uint32_t Opt1 = 0, Opt2 = 0, Opt3 = 0;
    std::uint16_t CurEndurance = 0, MaxEndurance = 0;
    std::uint32_t Count = 1;
};

struct InventoryInfo {
    static InventoryInfo Read(PacketReader& reader, bool withClassId);
    void Write(PacketWriter& writer) const;
    // With its class id.
    template <class C> void Each(C& c);
    // The notice that brings this inventory.
    std::shared_ptr<PcUpdateInventory> ToUpdate() const;

    std::uint32_t Id = 0;
    std::uint8_t Type = 1;
    std::uint8_t Size = 30;
    Elements<InventoryItem> Items;
    std::uint32_t F20 = 0;

  private:
    template <class C> void Fields(C& c);
};

// An inventory as an embedded object, not looked into.
struct Inventory : PacketOf<Inventory> {
    PACKET(Inventory)

    Rest Raw;
};

struct PcUpdateInventory : PacketOf<PcUpdateInventory> {
    PACKET(PcUpdateInventory)

    Object V0;
};

}  // namespace Velmora::Protocol::GameServer
