// The messages with which a connection to the game server begins: first the encryption key, then the
// versions.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// The first message of the server. It is not encrypted. PacketCipher::KeyFromFirstAccept makes the key of the
// connection from its fields.
struct PcFirstAccept : PacketOf<PcFirstAccept> {
    PACKET(PcFirstAccept)

    std::uint64_t V1 = 0;
    std::uint64_t V2 = 0;
    std::uint8_t Shift = 0;
};

// The client's reply to PcFirstAccept, and the first message that it encrypts. Some clients send 20 data
// hashes instead of 22. Only the length of the body shows how many there are.
struct PqFirstPacket : NamedPacket<PqFirstPacket> {
    PACKET(PqFirstPacket)

    static constexpr int MaxHashes = 22;

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    // The number of DataHashes that were received, 20 or 22. Write always writes all 22.
    std::int32_t HashCount() const { return _hashCount; }
    void SetHashCount(std::int32_t count) { _hashCount = count; }

    std::uint32_t Version = 0;
    std::uint8_t F14 = 0;  // country code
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
    // The field list of the crash report at the end of the message.
    template <class C> void CrashTail(C& c);
    // Whether this number of hashes and the crash report fill exactly the rest of the body.
    static bool TailFits(PacketReader probe, int hashes);

    std::int32_t _hashCount = MaxHashes;
};

// The reply to PqFirstPacket.
struct PrFirstPacket : NamedPacket<PrFirstPacket> {
    PACKET_NAME(PrFirstPacket)

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    std::uint8_t Result = 0;  // 0 if the server accepts the client
    std::uint16_t Days = 0;
    std::uint16_t TimeTicks = 0;
    // Keys and values in the order of arrival. If a key arrives twice, the first entry gets the last value.
    std::vector<std::pair<std::u16string, std::u16string>> Settings;
};

}  // namespace Velmora::Protocol::GameServer
