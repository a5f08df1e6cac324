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

std::span<const Core::Packets::PacketClass* const> ConnectionMessages() {
    using Core::Packets::ClassOf;
    static constexpr const Core::Packets::PacketClass* classes[] = {
        // Handshake
        &ClassOf<PcFirstAccept>,
        &ClassOf<PqFirstPacket>,
        &ClassOf<PrFirstPacket>,
        // Login
        &ClassOf<PqUserLogin>,
        &ClassOf<PrUserLogin>,
        &ClassOf<PrCenterUserLogin>,
        &ClassOf<PqCenterHello>,
        // Characters
        &ClassOf<PqNewCharacter>,
        &ClassOf<PrNewCharacter>,
        &ClassOf<PrCheckExistCharacter>,
        &ClassOf<PqChangeCharacterAddInfo>,
        &ClassOf<PqSelectCharacter>,
        &ClassOf<PrSelectCharacter>,
        &ClassOf<PrGetCidToGuildInfo>,
        // Inventory
        &ClassOf<Inventory>,
        &ClassOf<PcUpdateInventory>,
        // Cars
        &ClassOf<PqGetCarInfo>,
        &ClassOf<PrGetCarInfo>,
        &ClassOf<PrGetCarInfoList>,
        &ClassOf<PrCarUpgrade>,
        &ClassOf<MobileCarSpec>,
        &ClassOf<PcPlayCarMove>,
        // Agents
        &ClassOf<PcGameAgentList>,
        &ClassOf<PcCenterAgentList>,
        &ClassOf<PqLoginAgent>,
        &ClassOf<PrLoginAgent>,
        // FieldEntry
        &ClassOf<PqEnterField>,
        &ClassOf<PrEnterField>,
        &ClassOf<PqLeaveField>,
        &ClassOf<PqMoveField>,
        &ClassOf<PrEnterChannel>,
        &ClassOf<PqChangeStage>,
        &ClassOf<PqKeepAlive>,
        &ClassOf<PcTimeSync_GS>,
        // Relay
        &ClassOf<MobileUdp>,
        &ClassOf<PqUdpEcho>,
        &ClassOf<PrUdpEcho>,
        // CarStates
        &ClassOf<GopCarStatus>,
        &ClassOf<GopAICarMove>,
        &ClassOf<GopDelObject>,
        // Propagate
        &ClassOf<PcPropagate>,
        // Peers
        &ClassOf<PcAddPeer>,
        &ClassOf<PcDelPeer>,
        &ClassOf<PcUpdatePeer>,
        // Npcs
        &ClassOf<PcAddNpc>,
        &ClassOf<PcDelNpc>,
        // ServerTables
        &ClassOf<MobileSkills>,
        &ClassOf<MobileAreas>,
        &ClassOf<PrGetServerList>,
        &ClassOf<PrGetAuctionEntry>,
        &ClassOf<PrMoveInventory2PersonalShop>,
        &ClassOf<PrMovePersonalShop2Inventory>,
        // Quests
        &ClassOf<QuestInfo>,
        &ClassOf<QOjtParamBase>,
        &ClassOf<QOjtParamNpc>,
        &ClassOf<QOjtParamMile>,
        &ClassOf<DestinationItem>,
        &ClassOf<QOjtParamDest>,
        &ClassOf<DestinationList>,
        &ClassOf<QrReward>,
    };
    return classes;
}

}  // namespace Velmora::Protocol::GameServer
