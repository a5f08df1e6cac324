// Messages that create, select and describe characters.
#pragma once

#include <optional>

#include "net/messages/Cars.h"
#include "net/messages/CharacterInfo.h"

namespace Velmora::Protocol::GameServer {

// Creates a character.
struct PqNewCharacter : NamedPacket<PqNewCharacter> {
    PACKET_NAME(PqNewCharacter)

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    std::u16string Name;
    std::u16string F14;
    std::uint8_t F18 = 0;  // the CharacterInfo::CharacterType of the new character
    std::uint16_t F1A = 0;
    std::u16string F1C;
    std::uint8_t F20 = 0;
    std::uint32_t F24 = 0;
    ByteBuffer F28 = ByteBuffer(192);  // always sent as 192 bytes
};

// The reply to PqNewCharacter.
struct PrNewCharacter : NamedPacket<PrNewCharacter> {
    PACKET_NAME(PrNewCharacter)

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    std::uint8_t Result = 0;  // 0 if the character was created
    std::uint8_t F11 = 0;
    // All characters of the account. CharacterInfo::Read reads each of them.
    std::vector<ByteBuffer> Characters;
};

struct PrCheckExistCharacter : PacketOf<PrCheckExistCharacter> {
    PACKET(PrCheckExistCharacter)

    std::uint8_t F10 = 0;
    std::uint8_t F11 = 0;
};

// Changes the texts of the player's profile.
struct PqChangeCharacterAddInfo : PacketOf<PqChangeCharacterAddInfo> {
    PACKET(PqChangeCharacterAddInfo)

    std::u16string District;
    std::u16string Intro;
    std::u16string HomeUrl;
};

// Selects the character with which the player wants to play.
struct PqSelectCharacter : PacketOf<PqSelectCharacter> {
    PACKET(PqSelectCharacter)

    std::uint32_t F10 = 0;  // character id
};

// The reply to PqSelectCharacter: the character with its car and its inventories.
struct PrSelectCharacter : NamedPacket<PrSelectCharacter> {
    PACKET_NAME(PrSelectCharacter)

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    CharacterInfo Character;
    InventoryInfo Inv14;
    InventoryInfo Inv18;
    CarInfo Car;
    InventoryInfo Inv38;
    InventoryInfo Trunk;
    CarUpgradeInfo Upgrade;
    std::uint8_t F44 = 0, F45 = 0, F46 = 0;
    // Further inventories. A received message may end before the last ones.
    std::array<std::optional<InventoryInfo>, 6> Optional;
};

// Tells to which guild a character belongs.
struct PrGetCidToGuildInfo : PacketOf<PrGetCidToGuildInfo> {
    PACKET(PrGetCidToGuildInfo)

    std::uint32_t Result = 0;
    std::uint32_t CharacterId = 0;
    std::uint32_t GuildId = 0;
    std::uint8_t F1C = 0;
    std::uint16_t F1E = 0;
    std::uint32_t F20 = 0;
};

}  // namespace Velmora::Protocol::GameServer
