/*
 * Gathers the packet classes of the protocol's families into a single list. Each family has a
 * function that returns its own classes, and CatalogueClasses puts the results one after another.
 * A new family is missing from the list until its header is included here and its function is
 * named in the loop.
 */
#include "protocol/Catalogue.h"

#include "protocol/cars/cars.h"
#include "protocol/characters/characters.h"
#include "protocol/chat/chat.h"
#include "protocol/client_data/client_data.h"
#include "protocol/coupons/coupons.h"
#include "protocol/event_modes/event_modes.h"
#include "protocol/events/events.h"
#include "protocol/field/field.h"
#include "protocol/guilds/guilds.h"
#include "protocol/items/items.h"
#include "protocol/login/login.h"
#include "protocol/matching/matching.h"
#include "protocol/missions/missions.h"
#include "protocol/motor_show/motor_show.h"
#include "protocol/operator/operator.h"
#include "protocol/party/party.h"
#include "protocol/quests/quests.h"
#include "protocol/race_rooms/race_rooms.h"
#include "protocol/races/races.h"
#include "protocol/relays/relays.h"
#include "protocol/roads/roads.h"
#include "protocol/skills/skills.h"
#include "protocol/trade/trade.h"

namespace Velmora::Protocol::GameServer {

std::vector<const Core::Packets::PacketClass*> CatalogueClasses() {
    std::vector<const Core::Packets::PacketClass*> all;
    // The braces make a temporary list that lives until the loop ends. All functions in it must
    // return the same type, or the loop does not compile. Their order here is the order of the
    // result.
    for (const auto& family : {CarsClasses(),     CharactersClasses(), ChatClasses(),     ClientDataClasses(),
                               CouponsClasses(),  EventModesClasses(), EventsClasses(),   FieldClasses(),
                               GuildsClasses(),   ItemsClasses(),      LoginClasses(),    MatchingClasses(),
                               MissionsClasses(), MotorShowClasses(),  OperatorClasses(), PartyClasses(),
                               QuestsClasses(),   RaceRoomsClasses(),  RacesClasses(),    RelaysClasses(),
                               RoadsClasses(),    SkillsClasses(),     TradeClasses()})
        all.insert(all.end(), family.begin(), family.end());
    return all;
}

}  // namespace Velmora::Protocol::GameServer
