/*
 * Converts the messages that create, check, change and select characters. The simple ones use one
 * field list for both directions. The others contain a fixed block, a list of characters or
 * optional inventories, and have a separate Write and Read, which must be changed together to keep
 * the same order.
 */
#include "net/messages/Characters.h"

namespace Velmora::Protocol::GameServer {

void PqNewCharacter::Write(PacketWriter& writer) const {
    FieldWriter{writer}(Name, F14, F18, F1A, F1C, F20, F24);
    writer.Fixed(F28, 192);
}

void PqNewCharacter::Read(PacketReader& reader) {
    FieldReader{reader}(Name, F14, F18, F1A, F1C, F20, F24);
    // Accepts a body that ends early: with 50 bytes left, F28 gets 50 bytes. With more than 192
    // left, the excess stays unread.
    F28 = reader.Bytes(std::min(reader.Remaining(), 192));
}

void PrNewCharacter::Write(PacketWriter& writer) const {
    FieldWriter{writer}(Result, F11);
    CharacterInfo::WriteList(writer, Characters);
}

void PrNewCharacter::Read(PacketReader& reader) {
    FieldReader{reader}(Result, F11);
    Characters = CharacterInfo::ReadList(reader);
}

template <class C> void PrCheckExistCharacter::Each(C& c) { c(F10, F11); }
PACKET_CODE(PrCheckExistCharacter)

template <class C> void PqChangeCharacterAddInfo::Each(C& c) { c(District, Intro, HomeUrl); }
PACKET_CODE(PqChangeCharacterAddInfo)

template <class C> void PqSelectCharacter::Each(C& c) { c(F10); }
PACKET_CODE(PqSelectCharacter)

void PrSelectCharacter::Write(PacketWriter& writer) const {
    FieldWriter c(writer);
    Character.Write(writer);
    c(Inv14, Inv18, Car, Inv38, Trunk, Upgrade, F44, F45, F46);
    for (const auto& inventory : Optional) {
        // The flag is sent for an empty slot too, because only the position tells which inventory
        // follows.
        c(inventory.has_value());
        if (inventory) c(*inventory);
    }
}

void PrSelectCharacter::Read(PacketReader& reader) {
    FieldReader c(reader);
    Character = CharacterInfo::Read(reader);
    c(Inv14, Inv18, Car, Inv38, Trunk, Upgrade, F44, F45, F46);
    for (auto& inventory : Optional) {
        // The message may end between two slots. The loop then stops before the reset, so the
        // remaining slots keep their values, which are empty in a new object.
        if (reader.Remaining() == 0) break;
        inventory.reset();
        if (reader.Bool()) inventory = InventoryInfo::Read(reader, true);
    }
}

template <class C> void PrGetCidToGuildInfo::Each(C& c) { c(Result, CharacterId, GuildId, F1C, F1E, F20); }
PACKET_CODE(PrGetCidToGuildInfo)

}  // namespace Velmora::Protocol::GameServer
