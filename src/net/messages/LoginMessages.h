// Messages for the login to the game server, and some that game servers exchange with the center server.
// The client does not use the latter.
#pragma once

#include "net/messages/CharacterInfo.h"

namespace Velmora::Protocol::GameServer {

// The request to log in. The client versions KR2013 and TH609 have layouts of their own. A received message
// does not say which layout it uses, so Read takes the usual one or that of TH609 if its length fits exactly,
// or else that of KR2013.
struct PqUserLogin : NamedPacket<PqUserLogin> {
    PACKET(PqUserLogin)

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;
    // Reads the layout of the client version KR2013 or TH609, or the usual layout if both flags are false.
    void ReadLayout(PacketReader& reader, bool kr2013, bool th609);
    // The text does not contain the password.
    std::string ToString() const override;

    // These flags choose the layout. The fields Kr... and Th... are only sent in the layout of that name.
    bool Kr2013 = false;
    bool Th609 = false;

    AStr S10;  // user name
    std::uint32_t F14 = 0;
    std::uint32_t F38 = 0;
    std::uint32_t F3C = 0;
    AStr S18;  // password
    AStr S1C;
    std::uint8_t F20 = 0;
    AStr KrA;
    AStr KrB;
    std::uint8_t Th21 = 0;
    std::uint32_t F24 = 0;
    Fixed<16> B28;
    std::uint8_t F40 = 0, F41 = 0, F42 = 0;
    std::uint16_t F44 = 0;
    std::uint32_t F48 = 0;
    std::uint16_t F4C = 0;
    std::u16string W50;  // user name again
    std::u16string KrW;
    std::uint8_t F54 = 0, F55 = 0, F56 = 0, F57 = 0;
    std::uint32_t F58 = 0;
    std::uint32_t F5C = 0;
};

// The reply to PqUserLogin.
struct PrUserLogin : NamedPacket<PrUserLogin> {
    PACKET_NAME(PrUserLogin)

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    std::uint8_t Result = 0;  // 1 if the login succeeded
    // 4: wrong user name or password. Only sent if Result is 0, and then instead of all fields below.
    std::uint32_t ErrorCode = 0;
    std::uint32_t AccountId = 0;
    std::uint16_t AccountState = 0;
    std::uint32_t NetId = 0;
    std::uint32_t ServerId = 0;
    std::uint8_t F30 = 0, F31 = 0, F32 = 0;
    std::uint16_t TimeDays = 0;
    std::uint16_t TimeTicks = 0;
    std::vector<ByteBuffer> Objects;  // the characters of the account; CharacterInfo::Read reads each of them
    std::uint8_t F44 = 0, F45 = 0;
    bool Kr2013 = false;  // whether Kr46 is sent
    std::uint8_t Kr46 = 0;
};

// The reply of the center server to a login.
struct PrCenterUserLogin : PacketOf<PrCenterUserLogin> {
    PACKET(PrCenterUserLogin)
    std::string ToString() const override;

    std::uint32_t Job = 0;
    std::uint32_t Result = 0;
    std::uint8_t F18 = 0;
};

// The first message to the center server.
struct PqCenterHello : NamedPacket<PqCenterHello> {
    PACKET_NAME(PqCenterHello)

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    Elements<std::pair<std::u16string, std::u16string>> Values;
};

}  // namespace Velmora::Protocol::GameServer
