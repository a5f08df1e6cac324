// Messages about the cars of players: their data, upgrades and physics parameters.
#pragma once

#include "net/messages/Inventory.h"

namespace Velmora::Protocol::GameServer {

// A car that a player owns.
struct CarInfo : ValueRecordOf<CarInfo> {
    template <class C> void Each(C& c);

    std::uint32_t CarIdx = 0;
    std::uint16_t CarId = 0;
    std::u16string Name;
    std::uint8_t CarType = 0;
    std::uint32_t LastEquipInventoryIdx = 0;
    std::uint16_t Level = 1;
    std::uint32_t Exp = 0;
    std::uint32_t F3C = 0, F40 = 0;
    std::uint64_t Mileage = 0;
    float Fuel = 0;
    std::uint8_t F50 = 0;
    // The fields Rent... describe the rental of a car, but are sent for every car.
    std::uint32_t RentF54 = 0, RentF58 = 0xFFFFFFFF;
    std::uint8_t RentF5C = 0;
    std::uint32_t RentF60 = 0, RentF64 = 0, RentF68 = 0, RentF6C = 0;
    Fixed<28> Enchant;
};

// The upgrades of a car: a part of PrSelectCharacter and PrCarUpgrade.
struct CarUpgradeInfo : ValueRecordOf<CarUpgradeInfo> {
    template <class C> void Each(C& c);

    std::uint8_t F0C = 0, F0D = 0, F0E = 0;
    std::uint32_t F10 = 0;
    std::array<std::uint16_t, 16> Values{};
};

// Asks for a car of a character.
struct PqGetCarInfo : PacketOf<PqGetCarInfo> {
    PACKET(PqGetCarInfo)

    std::uint32_t CharacterId = 0;
    std::uint32_t CarIdx = 0;
    std::uint8_t F18 = 0;
};

// The reply to PqGetCarInfo. It can be written, but not read, so a received one arrives as a RawPacket.
struct PrGetCarInfo : NamedPacket<PrGetCarInfo> {
    PACKET_NAME(PrGetCarInfo)

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    CarInfo Car;
    InventoryInfo Inventory;
};

// An empty list of cars, which is sent as two zeros. A list that contains cars cannot be read and arrives as
// a RawPacket.
struct PrGetCarInfoList : NamedPacket<PrGetCarInfoList> {
    PACKET_NAME(PrGetCarInfoList)

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;
};

// The result of a car upgrade. It can be written, but not read: all fields of a received one have their
// initial values.
struct PrCarUpgrade : NamedPacket<PrCarUpgrade> {
    PACKET_NAME(PrCarUpgrade)

    std::string ToString() const override;
    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override { reader.Take(reader.Remaining()); }

    std::uint8_t Result = 3;
    std::uint8_t Grade = 0;
    std::uint8_t CarClass = 0;
    std::uint16_t RedRpm = 0, MaxRpm = 0, Torque = 0;
    float BtOverRpm = 0, BtPower = 0, StPower = 0, TiMu = 0, Special = 0;
    std::uint32_t F34 = 0;
    CarInfo Car;
    CarUpgradeInfo Next;
};

// The physics parameters of the player's car. Exact::CarSpec::FromBytes reads the data.
struct MobileCarSpec : PacketOf<MobileCarSpec> {
    PACKET(MobileCarSpec)

    CountedBytes Data;
};

// A notice that a player's car has moved.
struct PcPlayCarMove : PacketOf<PcPlayCarMove> {
    PACKET(PcPlayCarMove)
    std::string ToString() const override;

    std::uint64_t ObjectId = 0;
    std::uint32_t F1C = 0, F20 = 0, F24 = 0, F28 = 0;
    float X = 0, Y = 0, Z = 0;
};

}  // namespace Velmora::Protocol::GameServer
