/*
 * Converts characters between bytes and CharacterInfo, as a class id followed by the fields. The
 * private Each holds the field order for both directions, and handles CarSkills with a loop. In
 * lists, each character is a separate byte buffer: ReadList decodes a record and encodes it again,
 * and WriteList puts such buffers behind a count without looking into them.
 */
#include "net/messages/CharacterInfo.h"

#include <fmt/format.h>

namespace Velmora::Protocol::GameServer {

using Core::Serialization::PacketFormatException;

template <class C> void CharacterInfo::Each(C& c) {
    c(CharacterId, Name, GarageIdx, ResidentialDistrict, SelfIntroduce, PersonalHomeUrl, Level, Exp, F50, F54,
      Money, Mileage, F30, MaxCombo, CharacterType, RelaxGauge, LastUseCarIdx, FieldCode, X, Y, Z, TownCode,
      Skills);

    auto count = static_cast<std::uint32_t>(CarSkills.size());
    c(count);
    // Old entries must go first when reading, because the loop appends one new entry per step and
    // then addresses it by index.
    if constexpr (C::Reading) CarSkills.clear();
    for (std::uint32_t i = 0; i < count; ++i) {
        if constexpr (C::Reading) CarSkills.emplace_back();
        auto& [skill, storedValues] = CarSkills[i];
        std::array<std::uint16_t, 7> values;
        // Exactly seven values are sent. Stored values 5 and 9 go out as 5, 9, 1, 1, 1, 1, 1, and
        // an eighth stored value is left out. When reading, the new entry is still empty, and the
        // received values replace the ones.
        values.fill(1);
        std::copy_n(storedValues.begin(), std::min(storedValues.size(), values.size()), values.begin());
        c(skill, values);
        if constexpr (C::Reading) storedValues.assign(values.begin(), values.end());
    }

    c(CurrentRp, AccumulatedRp, F4C, FieldRace, Race, AcquirePoint, ImprovePoint, LegendAcquirePoint, FD8);
}

CharacterInfo CharacterInfo::Read(PacketReader& reader) {
    if (const std::uint32_t id = reader.U32(); id != ClassId)
        throw PacketFormatException(fmt::format("expected CharacterInfo, got class 0x{:08x}", id));
    CharacterInfo character;
    FieldReader c(reader);
    character.Each(c);
    return character;
}

std::vector<ByteBuffer> CharacterInfo::ReadList(PacketReader& reader) {
    const std::uint32_t count = reader.U32();
    std::vector<ByteBuffer> records;
    // A received count reserves room for at most 64 records. Longer lists still work, because the
    // vector grows as records arrive.
    records.reserve(std::min(count, 64u));
    // The records carry no length, so each one has to be decoded to find the start of the next.
    for (std::uint32_t i = 0; i < count; ++i) records.push_back(Read(reader).ToObjectBytes());
    return records;
}

void CharacterInfo::WriteList(PacketWriter& writer, const std::vector<ByteBuffer>& records) {
    writer.U32(static_cast<std::uint32_t>(records.size()));
    for (const ByteBuffer& record : records) writer.Bytes(record);
}

void CharacterInfo::Write(PacketWriter& writer) const {
    FieldWriter c(writer);
    c(ClassId);
    c.WriteFields(*this, &CharacterInfo::Each<FieldWriter>);
}

ByteBuffer CharacterInfo::ToObjectBytes() const {
    PacketWriter writer(256);
    Write(writer);
    return writer.ToArray();
}

}  // namespace Velmora::Protocol::GameServer
