#include "app/Terminal.h"

#include <gtest/gtest.h>

#include "base/Log.h"

namespace Velmora::App {
namespace {

TEST(Terminal, ReportsAFailedGameEvenIfTheDiskIsFull) {
    const Terminal terminal("/dev/full");
    Log::Info("game: Driving\x1B[2J");  // this escape sequence would clear the terminal
    Log::Error("game: No fuel.");
    EXPECT_TRUE(Terminal::HasGameFailed());
    EXPECT_EQ(Terminal::FailedStep(), "Driving [2J");
}

}  // namespace
}  // namespace Velmora::App
