/*
 * Checks the keyboard state that IosKeys keeps: presses set by TestSet count only if the start
 * word is given, and Poll copies a summary into State.
 */
#include "boot/DeviceBridges.h"

#include <gtest/gtest.h>

#include "data/GameData.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/core/Time.h"
#include "tests/support/FreshProcess.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::InFreshProcess;

TEST(IosKeysTest, HasAKeyboardOnlyWithTheStartWordForTests) {
    InFreshProcess([] {
        IosKeys::TestSet(4, true);
        EXPECT_FALSE(IosKeys::Available() || IosKeys::Connected() || IosKeys::IsDown(4));
    });
    InFreshProcess([] {
        Resources::Put("config", "-ioskbtest");
        GameData::ReloadArgs();
        IosKeys::TestSet(4, true);
        // A key that is already down is not counted as pressed again.
        IosKeys::TestSet(4, true);
        IosKeys::TestSet(255, true);
        // Codes end at 255, so 256 is ignored rather than mapped to key 0.
        IosKeys::TestSet(256, true);
        EXPECT_TRUE(IosKeys::IsDown(4) && IosKeys::IsDown(255));
        EXPECT_FALSE(IosKeys::IsDown(0) || IosKeys::IsDown(256));
        EXPECT_EQ(IosKeys::Downs[4], 1);
        Frame::Run(0.1);
        EXPECT_TRUE(IosKeys::Connected());
        IosKeys::Poll();
        const auto frame = static_cast<std::int32_t>(Time::FrameNumber());
        // The fourth element is the number of the current frame. The last three, not listed here,
        // must be 0.
        EXPECT_EQ(IosKeys::State, (std::array<std::int32_t, 8>{1, 1, 1, frame, 1}));
        IosKeys::TestSet(4, false);
        EXPECT_EQ(IosKeys::Ups[4], 1);
    });
}

}  // namespace
}  // namespace Velmora::World
