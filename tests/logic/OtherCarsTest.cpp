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

GopCarStatus StateOf(std::uint64_t id, float x) {
    GopCarStatus state;
    state.ObjectId = id;
    state.X = x;
    return state;
}

GopNewObject Announced(std::uint64_t id) {
    GopNewObject object;
    object.V0 = id;
    return object;
}

TEST(OtherCars, BelievesPlayersOnlyWhereCarsAre) {
    const auto cars = Platform::SceneObject::Create("others")->Add<OtherCars>(ownCarId);
    cars->Take("udp", StateOf(7, 1));
    cars->Take("game", Announced(ownCarId));
    cars->Take("game", StateOf(ownCarId, 1));
    EXPECT_TRUE(cars->All().empty());

    cars->Take("game", Announced(7));
    cars->Take("game", StateOf(8, 1));  // where the relay does not get through
    for (const std::uint64_t id : {7, 8}) {
        cars->Take("udp", StateOf(id, 2));
        cars->Take("udp", StateOf(id, NAN));
        EXPECT_EQ(cars->All().at(id).Place.X, 2);
    }

    GopDelObject gone;
    gone.ObjectId = 7;
    cars->Take("game", gone);
    GopDelObjectVec several;
    for (const std::uint64_t id : {9, 8}) several.L20.emplace_back().V0 = id;
    cars->Take("game", several);
    for (const std::uint64_t id : {7, 8}) cars->Take("udp", StateOf(id, 3));  // were still on their way
    EXPECT_TRUE(cars->All().empty());
    Destroy(cars->Object());
}

TEST(OtherCars, NobodyCrowdsOrTalksTheOthersOut) {
    const Testing::CaughtLog log;
    const auto cars = Platform::SceneObject::Create("others")->Add<OtherCars>(ownCarId);
    cars->Take("game", StateOf(0, 1));
    GopMovChat chat;
    chat.F20 = u"Nok\x202E\x1B";
    for (int i = 0; i < 1000; ++i) cars->Take("game", chat);
    EXPECT_GT(log.Count("Nok   says: "), 5);
    EXPECT_LT(log.Count("Nok   says: "), 50);

    for (; chat.V0 < 1000; ++chat.V0) cars->Take("game", chat);  // in the names of some who are not here
    EXPECT_EQ(cars->All().size(), 1u);
    for (std::uint64_t id = 0; id < 1000; ++id) cars->Take("game", StateOf(id, 1));
    EXPECT_EQ(cars->All().size(), 100u);
    cars->Take("game", Announced(7777));
    EXPECT_TRUE(cars->All().contains(7777));
    Destroy(cars->Object());
}

}  // namespace
}  // namespace Velmora::Main
