// A player's character, which is part of several login and character messages.
#pragma once

#include <utility>
#include <vector>

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// A character. This is not a message class, but like a message, it is sent as a class id and its fields.
struct CharacterInfo {
    static constexpr std::uint32_t ClassId = Core::Packets::HashName("CharacterInfo");

    // Reads the class id and the fields. Throws a PacketFormatException if the class id is a different one.
    static CharacterInfo Read(PacketReader& reader);
    // Reads a list of characters with its count. Each element of the result contains the bytes of one
    // character, as ToObjectBytes returns them.
    static std::vector<ByteBuffer> ReadList(PacketReader& reader);
    // Writes the count, and then the characters, in the form in which ReadList returns them.
    static void WriteList(PacketWriter& writer, const std::vector<ByteBuffer>& records);
    // Writes the class id and the fields.
    void Write(PacketWriter& writer) const;
    // Returns the bytes that Write writes.
    ByteBuffer ToObjectBytes() const;

    std::uint32_t CharacterId = 0;
    std::u16string Name;
    std::uint32_t GarageIdx = 0;
    std::u16string ResidentialDistrict;
    std::u16string SelfIntroduce;
    std::u16string PersonalHomeUrl;
    std::uint16_t Level = 0;
    std::uint32_t Exp = 0;
    std::uint32_t F50 = 0;
    std::uint32_t F54 = 0;
    std::uint32_t Money = 0;
    std::uint64_t Mileage = 0;
    std::uint16_t F30 = 100;
    std::uint16_t MaxCombo = 0;
    std::uint8_t CharacterType = 0;
    std::uint32_t RelaxGauge = 0;
    std::uint32_t LastUseCarIdx = 0;
    std::uint32_t FieldCode = 0;
    float X = 0, Y = 0, Z = 0;
    std::uint16_t TownCode = 0;
    Elements<std::pair<std::uint16_t, std::uint16_t>> Skills;
    // The ids of skills, each with seven values. Missing values are written as 1.
    std::vector<std::pair<std::uint16_t, std::vector<std::uint16_t>>> CarSkills;
    std::uint32_t CurrentRp = 0;
    std::uint32_t AccumulatedRp = 0;
    std::uint32_t F4C = 0;
    std::array<std::uint32_t, 6> FieldRace{};
    std::array<std::uint32_t, 6> Race{};
    std::uint16_t AcquirePoint = 0;
    std::uint16_t ImprovePoint = 0;
    std::uint16_t LegendAcquirePoint = 0;
    std::uint32_t FD8 = 0;

  private:
    template <class C> void Each(C& c);
};

}  // namespace Velmora::Protocol::GameServer
