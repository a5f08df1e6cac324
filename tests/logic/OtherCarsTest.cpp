/*
 * Sends messages to an OtherCars component and checks which cars it then holds. The channel
 * decides what a message may do: a state from "udp" only moves a car that is already there, while
 * one from "game" can also create it. The first test follows cars from their creation to their
 * removal, with early, invalid and late states in between. The second one sends floods of chat and
 * states, which must neither fill the log nor create cars without limit.
 */
#include "demo/logic/OtherCars.h"

#include <gtest/gtest.h>

#include <cmath>

#include "net/catalogue/chat/chat.h"
#include "net/catalogue/field/field.h"
#include "net/messages/CarStates.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::Main {
namespace {

using namespace Protocol::GameServer;

constexpr std::uint64_t ownCarId = 5000;

// The states are minutes apart, so each of them places the car immediately.
GopCarStatus StateOf(std::uint64_t id, int x) {
    GopCarStatus state;
    state.ObjectId = id;
    // A larger x is also a later state: 1 gives the time 100,000 and 2 gives 200,000.
    state.Time = 100'000 * static_cast<std::uint32_t>(x);
    state.X = static_cast<float>(x);
    return state;
}

GopNewObject Added(std::uint64_t id) {
    GopNewObject object;
    object.V0 = id;
    return object;
}

TEST(OtherCars, LetsPlayersMoveCarsButNotInventThem) {
    const auto cars = Platform::SceneObject::Create("others")->Add<OtherCars>(ownCarId);
    // Nothing has announced car 7 yet, so this state must be ignored.
    cars->HandleMessage("udp", StateOf(7, 1));
    // The player's own car is not one of the others, even if the server itself announces it or
    // sends its state.
    cars->HandleMessage("game", Added(ownCarId));
    cars->HandleMessage("game", StateOf(ownCarId, 1));
    EXPECT_TRUE(cars->All().empty());

    cars->HandleMessage("game", Added(7));
    cars->HandleMessage("game", StateOf(8, 1));  // sent by the server, because the relay does not respond
    for (const std::uint64_t id : {7, 8}) {
        cars->HandleMessage("udp", StateOf(id, 2));
        GopCarStatus invalid = StateOf(id, 3);
        // The state is newer than the last one and its X is valid, but one bad coordinate must
        // reject all of it. So X stays 2 and doesn't become 3.
        invalid.Z = NAN;
        cars->HandleMessage("udp", invalid);
        EXPECT_EQ(cars->All().at(id).Motion.Position().X, 2);
    }

    GopDelObject removed;
    removed.ObjectId = 7;
    cars->HandleMessage("game", removed);
    GopDelObjectVec removedList;
    // Car 9 never existed. Its entry comes first, and must not keep car 8 from being removed.
    for (const std::uint64_t id : {9, 8}) removedList.L20.emplace_back().V0 = id;
    cars->HandleMessage("game", removedList);
    // States that were delayed in the network must not bring the cars back.
    for (const std::uint64_t id : {7, 8}) cars->HandleMessage("udp", StateOf(id, 3));
    EXPECT_TRUE(cars->All().empty());
    Destroy(cars->Object());
}

TEST(OtherCars, LimitsChatAndTheNumberOfUnannouncedCars) {
    const Testing::CaughtLog log;
    const auto cars = Platform::SceneObject::Create("others")->Add<OtherCars>(ownCarId);
    cars->HandleMessage("game", StateOf(0, 1));
    GopMovChat chat;
    // U+202E reverses the direction of text and U+001B starts terminal commands. The log must show
    // a space for each, which makes three spaces before "says".
    chat.F20 = u"Nok\x202E\x1B";
    for (int i = 0; i < 1000; ++i) cars->HandleMessage("game", chat);
    EXPECT_GT(log.Count("Nok   says: "), 5);
    EXPECT_LT(log.Count("Nok   says: "), 50);

    for (; chat.V0 < 1000; ++chat.V0)
        cars->HandleMessage("game", chat);  // from players who are not in the city
    EXPECT_EQ(cars->All().size(), 1u);
    // Car 0 exists already and counts towards the limit, so only 99 of these states may create a
    // car.
    for (std::uint64_t id = 0; id < 1000; ++id) cars->HandleMessage("game", StateOf(id, 1));
    EXPECT_EQ(cars->All().size(), 100u);
    // The limit is for cars that only states have made known. An announced car must be accepted
    // even when it is reached.
    cars->HandleMessage("game", Added(7777));
    EXPECT_TRUE(cars->All().contains(7777));
    Destroy(cars->Object());
}

}  // namespace
}  // namespace Velmora::Main
