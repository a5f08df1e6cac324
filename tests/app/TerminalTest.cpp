#include "app/Terminal.h"

#include <gtest/gtest.h>

#include "base/Log.h"

namespace Velmora::App {
namespace {

TEST(Terminal, KnowsThatTheGameHasFailedAlsoWhenTheDiskIsFull) {
    const Terminal terminal("/dev/full");
    Log::Info("game: Driving");
    Log::Error("game: No fuel.");
    EXPECT_TRUE(Terminal::HasGameFailed());
    EXPECT_EQ(Terminal::FailedStep(), "Driving");
}

}  // namespace
}  // namespace Velmora::App
