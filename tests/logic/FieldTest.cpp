#include "tests/support/City.h"

namespace Velmora::Main {
namespace {

using namespace Platform;

// The first city also creates objects that all later ones share, such as the model of the traffic.
TEST(Field, LeavesNothingInTheScene) {
    const auto visitCity = [] {
        { const Testing::City city("-ownserver"); }
        return Thing::Count<SceneObject>();
    };
    const auto objects = visitCity();
    EXPECT_EQ(visitCity(), objects);
}

}  // namespace
}  // namespace Velmora::Main
