/*
 * Checks that RunOffscreen returns and logs the reason once if a gate screen is showing that
 * nobody is there to answer.
 */
#include "app/Offscreen.h"

#include <gtest/gtest.h>

#include "boot/screens/GateScreen.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::App {
namespace {

TEST(Offscreen, EndsIfTheStartWaitsForAPlayer) {
    const Testing::CaughtLog log;
    UI::GateScreen::Show(UI::GateScreen::Kind::NoServer, "", "", {}, {}, "");
    RunOffscreen(30, false);
    EXPECT_EQ(log.Count("The start waits for a player"), 1) << log;
}

}  // namespace
}  // namespace Velmora::App
