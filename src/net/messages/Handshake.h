// The first messages of a connection: key material, then versions.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// The server's first message, sent before any key exists.
struct PcFirstAccept : PacketOf<PcFirstAccept> {
    PACKET(PcFirstAccept)

    std::uint64_t V1 = 0;
    std::uint64_t V2 = 0;
    std::uint8_t Shift = 0;
};

// The client's answer and its first keyed frame.
struct PqFirstPacket : NamedPacket<PqFirstPacket> {
    PACKET(PqFirstPacket)

    static constexpr int MaxHashes = 22;

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    // How many DataHashes the last read found; writing always writes all.
    std::int32_t HashCount() const { return _hashCount; }
    void SetHashCount(std::int32_t count) { _hashCount = count; }

    std::uint32_t Version = 0;
    std::uint8_t F14 = 0;  // country
    std::u16string F18;
    std::u16string MachineName;
    std::optional<Blob> MachineInfo;
    std::uint32_t CodeDataHashA = 0;
    std::uint32_t CodeDataHashB = 0;
    std::uint32_t F84 = 0;
    std::uint32_t F9C = 0;
    std::uint32_t FA0 = 0;
    std::array<std::uint32_t, MaxHashes> DataHashes{};
    std::optional<Blob> CrashDump;
    std::uint32_t CrashA = 0;
    std::uint32_t CrashB = 0;
    std::uint8_t CrashFlag = 0;

  private:
    template <class C> void CrashTail(C& c);
    static bool TailFits(PacketReader probe, int hashes);

    std::int32_t _hashCount = MaxHashes;
};

struct PrFirstPacket : NamedPacket<PrFirstPacket> {
    PACKET_NAME(PrFirstPacket)

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    std::uint8_t Result = 0;  // 0 when the server accepts the client
    std::uint16_t Days = 0;
    std::uint16_t TimeTicks = 0;
    // In the order of arrival; a key stands once.
    std::vector<std::pair<std::u16string, std::u16string>> Settings;
};

}  // namespace Velmora::Protocol::GameServer
