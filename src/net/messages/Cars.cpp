/*
 * Defines the order in which car records and car messages put their fields on the wire. Where a
 * type has an Each template, that one list serves both reading and writing, so a change of its
 * order changes both directions. CarInfo and CarUpgradeInfo begin with a class id, also when they
 * are part of a larger message such as PrCarUpgrade. The replies with a Write of their own do not
 * share their field list with Read.
 */
#include "net/messages/Cars.h"

#include <fmt/format.h>

#include "base/Numbers.h"
#include "net/messages/WorldObjects.h"

namespace Velmora::Protocol::GameServer {

using Core::Serialization::PacketFormatException;

template <class C> void CarInfo::Each(C& c) {
    WorldObjects::ReadOrWriteClassId(c, "CarInfo");
    c(CarIdx, CarId, Name, CarType, LastEquipInventoryIdx, Level, Exp, F3C, F40, Mileage, Fuel, F50, RentF54,
      RentF58, RentF5C, RentF60, RentF64, RentF68, RentF6C, Enchant);
}
PACKET_CODE(CarInfo)

template <class C> void CarUpgradeInfo::Each(C& c) {
    WorldObjects::ReadOrWriteClassId(c, "CarUpgradeInfo");
    c(F0C, F0D, F0E, F10, Values);
}
PACKET_CODE(CarUpgradeInfo)

template <class C> void PqGetCarInfo::Each(C& c) { c(CharacterId, CarIdx, F18); }
PACKET_CODE(PqGetCarInfo)

void PrGetCarInfo::Write(PacketWriter& writer) const { FieldWriter{writer}(Car, Inventory); }

void PrGetCarInfo::Read(PacketReader&) {
    throw PacketFormatException("PrGetCarInfo decoding not implemented");
}

// The type of an argument decides its width, so each 0u becomes the four bytes that Read takes
// back with U32.
void PrGetCarInfoList::Write(PacketWriter& writer) const { FieldWriter{writer}(0u, 0u); }

void PrGetCarInfoList::Read(PacketReader& reader) {
    // Both values must be zero. The first other value throws, because the car objects that it
    // announces are not decoded here.
    for (int i = 0; i < 2; ++i)
        if (reader.U32() != 0) throw PacketFormatException("car object decoding not implemented");
}

std::string PrCarUpgrade::ToString() const {
    return fmt::format("PrCarUpgrade(result {}, grade {})", Result, Grade);
}

void PrCarUpgrade::Write(PacketWriter& writer) const {
    // The constant 0u is a value without a member, between F34 and Car. Car and Next each write
    // their class id before their fields.
    FieldWriter{writer}(Result, Grade, CarClass, RedRpm, MaxRpm, Torque, BtOverRpm, BtPower, StPower, TiMu,
                        Special, F34, 0u, Car, Next);
}

template <class C> void MobileCarSpec::Each(C& c) { c(Data); }
PACKET_CODE(MobileCarSpec)

template <class C> void PcPlayCarMove::Each(C& c) { c(ObjectId, F1C, F20, F24, F28, X, Y, Z); }
PACKET_CODE(PcPlayCarMove)

std::string PcPlayCarMove::ToString() const {
    return fmt::format("PcPlayCarMove({},{},{})", ShortFixed(X, 1), ShortFixed(Y, 1), ShortFixed(Z, 1));
}

}  // namespace Velmora::Protocol::GameServer
