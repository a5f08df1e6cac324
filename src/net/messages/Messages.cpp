/*
 * Collects the descriptors of the message classes from the headers of this folder in one constant
 * table and hands out a view of it. ClassOf supplies the descriptor of a class, and the table
 * holds only its address, so no message object is created here. The entries are grouped by header,
 * in the order in which messages were declared for login, characters, cars, fields, peers and
 * quests. Records that are merely parts of a message, such as NpcInfo or PeerAddress, have no
 * entry.
 */
#include "net/messages/Messages.h"

#include "net/messages/Agents.h"
#include "net/messages/CarStates.h"
#include "net/messages/Cars.h"
#include "net/messages/Characters.h"
#include "net/messages/FieldEntry.h"
#include "net/messages/Handshake.h"
#include "net/messages/Inventory.h"
#include "net/messages/LoginMessages.h"
#include "net/messages/Npcs.h"
#include "net/messages/Peers.h"
#include "net/messages/Propagate.h"
#include "net/messages/Quests.h"
#include "net/messages/Relay.h"
#include "net/messages/ServerTables.h"

namespace Velmora::Protocol::GameServer {

// The span does not own the table. It stays valid after the return because the array has static
// storage, so callers may keep it. A new message class needs its own entry here to be part of the
// result.
std::span<const Core::Packets::PacketClass* const> ConnectionMessages() {
    using Core::Packets::ClassOf;
    // Being constexpr, the array is filled with addresses at compile time, so it does not depend
    // on the order in which global objects are initialized.
    static constexpr const Core::Packets::PacketClass* classes[] = {
        // Handshake.h
        &ClassOf<PcFirstAccept>,
        &ClassOf<PqFirstPacket>,
        &ClassOf<PrFirstPacket>,
        // LoginMessages.h
        &ClassOf<PqUserLogin>,
        &ClassOf<PrUserLogin>,
        &ClassOf<PrCenterUserLogin>,
        &ClassOf<PqCenterHello>,
        // Characters.h
        &ClassOf<PqNewCharacter>,
        &ClassOf<PrNewCharacter>,
        &ClassOf<PrCheckExistCharacter>,
        &ClassOf<PqChangeCharacterAddInfo>,
        &ClassOf<PqSelectCharacter>,
        &ClassOf<PrSelectCharacter>,
        &ClassOf<PrGetCidToGuildInfo>,
        // Inventory.h
        &ClassOf<Inventory>,
        &ClassOf<PcUpdateInventory>,
        // Cars.h
        &ClassOf<PqGetCarInfo>,
        &ClassOf<PrGetCarInfo>,
        &ClassOf<PrGetCarInfoList>,
        &ClassOf<PrCarUpgrade>,
        &ClassOf<MobileCarSpec>,
        &ClassOf<PcPlayCarMove>,
        // Agents.h
        &ClassOf<PcGameAgentList>,
        &ClassOf<PcCenterAgentList>,
        &ClassOf<PqLoginAgent>,
        &ClassOf<PrLoginAgent>,
        // FieldEntry.h
        &ClassOf<PqEnterField>,
        &ClassOf<PrEnterField>,
        &ClassOf<PqLeaveField>,
        &ClassOf<PqMoveField>,
        &ClassOf<PrEnterChannel>,
        &ClassOf<PqChangeStage>,
        &ClassOf<PqKeepAlive>,
        &ClassOf<PcTimeSync_GS>,
        // Relay.h
        &ClassOf<MobileUdp>,
        &ClassOf<PqUdpEcho>,
        &ClassOf<PrUdpEcho>,
        // CarStates.h
        &ClassOf<GopCarStatus>,
        &ClassOf<GopAICarMove>,
        &ClassOf<GopDelObject>,
        // Propagate.h
        &ClassOf<PcPropagate>,
        // Peers.h
        &ClassOf<PcAddPeer>,
        &ClassOf<PcDelPeer>,
        &ClassOf<PcUpdatePeer>,
        // Npcs.h
        &ClassOf<PcAddNpc>,
        &ClassOf<PcDelNpc>,
        // ServerTables.h
        &ClassOf<MobileSkills>,
        &ClassOf<MobileAreas>,
        &ClassOf<PrGetServerList>,
        &ClassOf<PrGetAuctionEntry>,
        &ClassOf<PrMoveInventory2PersonalShop>,
        &ClassOf<PrMovePersonalShop2Inventory>,
        // Quests.h
        &ClassOf<QuestInfo>,
        &ClassOf<QOjtParamBase>,
        &ClassOf<QOjtParamNpc>,
        &ClassOf<QOjtParamMile>,
        &ClassOf<DestinationItem>,
        &ClassOf<QOjtParamDest>,
        &ClassOf<DestinationList>,
        &ClassOf<QrReward>,
    };
    // The span takes its length from the array type, so no count has to be changed with the list.
    return classes;
}

}  // namespace Velmora::Protocol::GameServer
