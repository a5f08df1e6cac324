/*
 * Checks that the size of the screen follows the window and not the display: rendering at 1600 x
 * 1200 is requested, yet a window of 1280 x 720 keeps its own size.
 */
#include "app/WindowedPhone.h"

#include <gtest/gtest.h>

namespace Velmora::App {
namespace {

using namespace Platform;

TEST(WindowedPhone, DrawsImagesInTheShapeOfTheWindow) {
    constexpr PixelSize display{1600, 1200};
    Host::Set(std::make_unique<WindowedPhone>());
    Screen::SetDisplay({1280, 720}, {}, display);
    Screen::SetRenderSize(display, true);
    EXPECT_EQ(Screen::Size(), (PixelSize{1280, 720}));
    Screen::SetDisplay({700, 900}, {}, display);  // the user changes the window's shape
    EXPECT_EQ(Screen::Size(), (PixelSize{700, 900}));
}

}  // namespace
}  // namespace Velmora::App
