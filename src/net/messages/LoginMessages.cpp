/*
 * Converts the login messages of the game server and the center server. PqUserLogin exists in
 * three layouts without a field that names the layout, so Read tries them in turn, and the flags
 * Kr2013 and Th609 then tell Each which optional fields to handle. PrUserLogin is short or long
 * depending on Result, and carries its characters as a list from CharacterInfo.
 */
#include "net/messages/LoginMessages.h"

#include <fmt/format.h>

#include "base/Text.h"

namespace Velmora::Protocol::GameServer {

using Core::Serialization::PacketFormatException;

template <class C> void PqUserLogin::Each(C& c) {
    c(S10, F14, F38, F3C, S18, S1C, F20);
    if (Kr2013) c(KrA, KrB);
    if (Th609) c(Th21);
    c(F24, B28, F40, F41, F42, F44, F48, F4C, W50);
    if (Kr2013) c(KrW);
    c(F54, F55, F56, F57, F58, F5C);
}

void PqUserLogin::Write(PacketWriter& writer) const { FieldWriter{writer}(*this); }

void PqUserLogin::Read(PacketReader& reader) {
    const PacketReader start = reader;
    // Tries the layout without extra fields first, then the one with Th21. A layout counts only if
    // it uses up the body, because a wrong one may also be read without an exception and leave
    // bytes over.
    for (const bool th609 : {false, true}) {
        reader = start;
        try {
            ReadLayout(reader, false, th609);
            if (reader.Remaining() == 0) return;
        } catch (const PacketFormatException&) {
            // Try the next layout.
        }
    }
    // The Kr2013 layout is the last choice, so its exceptions go to the caller and leftover bytes
    // are not checked.
    reader = start;
    ReadLayout(reader, true, false);
}

void PqUserLogin::ReadLayout(PacketReader& reader, bool kr2013, bool th609) {
    // Both flags must be set before Each runs, because it tests them. They also make a later Write
    // use the same layout.
    Kr2013 = kr2013;
    Th609 = th609;
    FieldReader c(reader);
    Each(c);
}

std::string PqUserLogin::ToString() const {
    // S18 appears only as '***', so its content does not get into the text.
    std::string text = fmt::format("PqUserLogin{}(S10='{}' S18='***' S1C='{}' W50='{}'",
                                   Kr2013  ? "[KR2013]"
                                   : Th609 ? "[TH609]"
                                           : "",
                                   ToUtf8(S10), ToUtf8(S1C), ToUtf8(W50));
    if (Kr2013) text += fmt::format(" KrA='{}' KrB='{}' KrW='{}'", ToUtf8(KrA), ToUtf8(KrB), ToUtf8(KrW));
    return text + fmt::format(" F14={} F24={} F38={} F3C={})", F14, F24, F38, F3C);
}

void PrUserLogin::Write(PacketWriter& writer) const {
    FieldWriter c(writer);
    c(Result);
    // With Result 0, the message ends after the error code, and the other members are not sent.
    if (Result == 0) return c(ErrorCode);
    c(AccountId, AccountState, NetId, ServerId, F30, F31, F32, TimeDays, TimeTicks);
    CharacterInfo::WriteList(writer, Objects);
    c(F44, F45);
    if (Kr2013) c(Kr46);
}

void PrUserLogin::Read(PacketReader& reader) {
    FieldReader c(reader);
    c(Result);
    if (Result == 0) return c(ErrorCode);
    c(AccountId, AccountState, NetId, ServerId, F30, F31, F32, TimeDays, TimeTicks);
    Objects = CharacterInfo::ReadList(reader);
    c(F44, F45);
    // One byte left after F45 is the only sign of the longer form. The flag is kept so that Write
    // sends Kr46 again.
    Kr2013 = reader.Remaining() == 1;
    if (Kr2013) c(Kr46);
}

template <class C> void PrCenterUserLogin::Each(C& c) { c(Job, Result, F18); }
PACKET_CODE(PrCenterUserLogin)

std::string PrCenterUserLogin::ToString() const {
    return fmt::format("PrCenterUserLogin(job {}, result {}, {})", Job, Result, F18);
}

void PqCenterHello::Write(PacketWriter& writer) const { FieldWriter{writer}(0u, 0u, Values, 0u); }

void PqCenterHello::Read(PacketReader& reader) {
    std::uint32_t unused;
    FieldReader c(reader);
    c(unused, unused, Values);
    // The last value may be missing when reading, although Write sends it. The values read into
    // unused are not checked.
    if (reader.Remaining() >= 4) c(unused);
}

}  // namespace Velmora::Protocol::GameServer
