#include "demo/logic/OtherCars.h"

#include <gtest/gtest.h>

#include <cmath>

#include "net/messages/CarStates.h"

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

}  // namespace
}  // namespace Velmora::Main
