/*
 * Checks what Terminal makes of log messages: the state of the game that it remembers, the short
 * text on the console and the full line in the file.
 */
#include "app/Terminal.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "base/Log.h"
#include "standins/files/TempFolder.h"

namespace Velmora::App {
namespace {

TEST(Terminal, ReportsAFailedGameEvenIfTheDiskIsFull) {
    // On Linux, each write to this device fails because no space is left.
    const Terminal terminal("/dev/full");
    Log::Info("game: Driving\x1B[2J");  // this escape sequence would clear the terminal
    Log::Error("game: No fuel.");
    EXPECT_TRUE(Terminal::HasGameFailed());
    // The escape character has become a space, which leaves the rest as harmless text.
    EXPECT_EQ(Terminal::FailedStep(), "Driving [2J");
}

TEST(Terminal, WritesTheTimeInUtcToTheFileOnly) {
    const Testing::TempFolder folder;
    setenv("TZ", "XST-5", 1);  // five hours ahead of UTC
    tzset();
    const std::time_t start = std::time(nullptr);
    testing::internal::CaptureStdout();
    {
        // The inner block ends the terminal before the output and the file are examined.
        const Terminal terminal(folder / "log.txt");
        Log::Info("game: Driving");
    }
    unsetenv("TZ");
    tzset();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Driving\n");
    const std::string line = Files::ReadText(folder / "log.txt");
    std::tm time{};
    const char* end = strptime(line.c_str(), "%Y-%m-%dT%H:%M:%S", &time);
    ASSERT_TRUE(end) << line;
    EXPECT_NEAR(std::difftime(timegm(&time), start), 0, 60);
    // Skips the fraction of the second, a point and three digits.
    EXPECT_EQ(std::string(end).substr(4), "Z game: Driving\n");
}

}  // namespace
}  // namespace Velmora::App
