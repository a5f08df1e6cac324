#include "demo/logic/OtherCars.h"

#include <gtest/gtest.h>

#include <cmath>

#include "net/catalogue/chat/chat.h"
#include "net/messages/CarStates.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::Main {
namespace {

using namespace Protocol::GameServer;

GopCarStatus StateOf(std::uint64_t id, float x) {
    GopCarStatus state;
    state.ObjectId = id;
    state.X = x;
    return state;
}

TEST(OtherCars, BelievesPlayersOnlyWhereCarsAre) {
    const auto cars = Platform::SceneObject::Create("others")->Add<OtherCars>();
    cars->Take("udp", StateOf(7, 1));
    EXPECT_TRUE(cars->All().empty());

    cars->Take("game", StateOf(7, 1));
    cars->Take("udp", StateOf(7, 2));
    cars->Take("udp", StateOf(7, NAN));
    ASSERT_EQ(cars->All().size(), 1u);
    EXPECT_EQ(cars->All().at(7).Place.X, 2);

    GopDelObject gone;
    gone.ObjectId = 7;
    cars->Take("game", gone);
    cars->Take("udp", StateOf(7, 3));  // was still on its way
    EXPECT_TRUE(cars->All().empty());
    Destroy(cars->Object());
}

TEST(OtherCars, NobodyCrowdsOrTalksTheOthersOut) {
    const Testing::CaughtLog log;
    const auto cars = Platform::SceneObject::Create("others")->Add<OtherCars>();
    GopMovChat chat;
    chat.F20 = u"Nok\x202E\x1B";
    for (int i = 0; i < 1000; ++i) cars->Take("game", chat);
    EXPECT_GT(log.Count("Nok   says: "), 5);
    EXPECT_LT(log.Count("Nok   says: "), 50);

    for (; chat.V0 < 1000; ++chat.V0) cars->Take("game", chat);
    cars->Take("game", StateOf(7777, 1));
    EXPECT_TRUE(cars->All().contains(7777));
    EXPECT_LE(cars->All().size(), 100u);
    Destroy(cars->Object());
}

}  // namespace
}  // namespace Velmora::Main
