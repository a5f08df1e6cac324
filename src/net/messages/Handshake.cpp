/*
 * Converts the messages that open a connection to the game server. PqFirstPacket is read in three
 * parts: the fields before the hashes, the hashes, and the crash report. Since no field gives the
 * number of hashes, Read tries the possible layouts on a copy of the reader before it fills the
 * object. PrFirstPacket carries a counted list of settings, in which a repeated key is merged into
 * its first entry.
 */
#include "net/messages/Handshake.h"

#include <unordered_map>

namespace Velmora::Protocol::GameServer {

using Core::Serialization::PacketFormatException;

namespace {

// Reads or writes a flag that says whether the block exists, and then the block itself.
template <class C> void OptionalBlob(C& c, std::optional<Blob>& block) {
    bool present = block.has_value();
    c(present);
    // Reading replaces an earlier block, so nothing of it remains. The block must exist before the
    // next line may dereference it.
    if constexpr (C::Reading) block = present ? std::optional<Blob>(Blob()) : std::nullopt;
    if (present) c(*block);
}

}  // namespace

template <class C> void PcFirstAccept::Each(C& c) { c(V1, V2, Shift); }
PACKET_CODE(PcFirstAccept)

// The fields before the hashes. The number of hashes depends on the length of the body, so Read and Write
// handle the hashes and everything after them.
template <class C> void PqFirstPacket::Each(C& c) {
    c(Version, F14, F18, MachineName);
    OptionalBlob(c, MachineInfo);
    c(CodeDataHashA, CodeDataHashB, F84, F9C, FA0);
}

template <class C> void PqFirstPacket::CrashTail(C& c) {
    OptionalBlob(c, CrashDump);
    // The three fields depend on the dump: without one, the message ends after its flag.
    if (CrashDump) c(CrashA, CrashB, CrashFlag);
}

void PqFirstPacket::Write(PacketWriter& writer) const {
    FieldWriter c(writer);
    c(*this, DataHashes);
    c.WriteFields(*this, &PqFirstPacket::CrashTail<FieldWriter>);
}

void PqFirstPacket::Read(PacketReader& reader) {
    FieldReader c(reader);
    Each(c);
    // The hashes take 88 or 80 bytes. 20 is chosen only if 22 does not fit exactly and 20 does; if
    // neither fits, the reads below go on with 22.
    _hashCount = !TailFits(reader, 22) && TailFits(reader, 20) ? 20 : 22;
    // With 20 received hashes, the last two entries stay zero.
    DataHashes = {};
    for (std::int32_t i = 0; i < _hashCount; ++i) DataHashes[static_cast<std::size_t>(i)] = reader.U32();
    CrashTail(c);
}

bool PqFirstPacket::TailFits(PacketReader probe, int hashes) {
    try {
        // The reader is a copy, so the caller's position does not move, and the scratch object
        // keeps trial data out of the real message.
        for (int i = 0; i < hashes; ++i) probe.U32();
        PqFirstPacket scratch;
        FieldReader c(probe);
        scratch.CrashTail(c);
        return probe.Remaining() == 0;
    } catch (const PacketFormatException&) {
        return false;
    }
}

void PrFirstPacket::Write(PacketWriter& writer) const {
    FieldWriter c(writer);
    c(Result, Days, TimeTicks, static_cast<std::uint32_t>(Settings.size()));
    for (const auto& setting : Settings) c(setting);
}

void PrFirstPacket::Read(PacketReader& reader) {
    FieldReader c(reader);
    std::uint32_t count;
    c(Result, Days, TimeTicks, count);
    Settings.clear();
    // Stores positions in Settings, which stay valid when the vector grows.
    std::unordered_map<std::u16string, std::size_t> indexOfKey;
    for (std::uint32_t i = 0; i < count; ++i) {
        std::pair<std::u16string, std::u16string> setting;
        c(setting);
        // An existing key keeps its old position. The settings a=1, b=2, a=3 therefore become a=3,
        // b=2.
        const auto [known, isNew] = indexOfKey.emplace(setting.first, Settings.size());
        if (isNew)
            Settings.push_back(std::move(setting));
        else
            Settings[known->second].second = std::move(setting.second);
    }
}

}  // namespace Velmora::Protocol::GameServer
