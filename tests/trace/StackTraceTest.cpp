#include "trace/StackTrace.h"

#include <gtest/gtest.h>

#include "base/Log.h"

namespace Velmora {

// Outside of the anonymous namespace, because only functions with external linkage have names in a stack
// trace.
struct Thrower {
    [[gnu::noinline]] static void Fail() { throw std::out_of_range("too far"); }
};

namespace {

TEST(StackTrace, ShowsWhereTheHandledExceptionWasThrown) {
    LogStackTraces();
    const auto loggedText = [] {
        testing::internal::CaptureStderr();
        Log::Error("bad");
        return testing::internal::GetCapturedStderr();
    };
    try {
        Thrower::Fail();
    } catch (const std::exception&) {
        EXPECT_NE(loggedText().find("Thrower::Fail"), std::string::npos) << loggedText();
    }
    EXPECT_EQ(loggedText().find("Thrower::Fail"), std::string::npos);
}

}  // namespace
}  // namespace Velmora
