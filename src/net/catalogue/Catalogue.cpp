/*
 * Joins the message classes of the listed families into one flat list: it calls the function of
 * each family in turn and appends the result, so the list follows the order of the calls.
 */
#include "net/catalogue/Catalogue.h"

#include "net/catalogue/cars/cars.h"
#include "net/catalogue/characters/characters.h"
#include "net/catalogue/chat/chat.h"
#include "net/catalogue/client_data/client_data.h"
#include "net/catalogue/coupons/coupons.h"
#include "net/catalogue/event_modes/event_modes.h"
#include "net/catalogue/events/events.h"
#include "net/catalogue/field/field.h"
#include "net/catalogue/guilds/guilds.h"
#include "net/catalogue/items/items.h"
#include "net/catalogue/login/login.h"
#include "net/catalogue/matching/matching.h"
#include "net/catalogue/missions/missions.h"
#include "net/catalogue/motor_show/motor_show.h"
#include "net/catalogue/operator/operator.h"
#include "net/catalogue/party/party.h"
#include "net/catalogue/quests/quests.h"
#include "net/catalogue/race_rooms/race_rooms.h"
#include "net/catalogue/races/races.h"
#include "net/catalogue/relays/relays.h"
#include "net/catalogue/roads/roads.h"
#include "net/catalogue/skills/skills.h"
#include "net/catalogue/trade/trade.h"

namespace Velmora::Protocol::GameServer {

// Each call builds a new vector that the caller owns, but the elements are the same pointers that
// the family functions returned. Null pointers or duplicates would pass through unchanged.
std::vector<const Core::Packets::PacketClass*> CatalogueClasses() {
    std::vector<const Core::Packets::PacketClass*> all;
    // A new family needs its include above and its call in this list, or its classes stay out of
    // the table. The vectors live until the loop ends, so the reference to a family stays valid.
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
