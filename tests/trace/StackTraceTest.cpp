#include "trace/StackTrace.h"

#include <gtest/gtest.h>

#include "base/Log.h"

namespace Velmora {

struct Careless {
    [[gnu::noinline]] static void Fail() { throw std::out_of_range("too far"); }
};

namespace {

TEST(StackTrace, ShowsWhereAnErrorCameFrom) {
    LogStackTraces();
    const auto logged = [] {
        testing::internal::CaptureStderr();
        Log::Error("bad");
        return testing::internal::GetCapturedStderr();
    };
    try {
        Careless::Fail();
    } catch (const std::exception&) {
        EXPECT_NE(logged().find("Careless::Fail"), std::string::npos) << logged();
    }
    EXPECT_EQ(logged().find("Careless::Fail"), std::string::npos);
}

}  // namespace
}  // namespace Velmora
