#include "trace/StackTrace.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

#include "base/Log.h"

namespace Velmora {

// Outside of the anonymous namespace, because only functions with external linkage have names in a stack
// trace.
struct Thrower {
    [[gnu::noinline]] static void Fail() { throw std::out_of_range("too far"); }
    [[gnu::noinline]] static void Call() {
        Fail();
        HasReturned = true;  // otherwise, the compiler could replace the call by a jump
    }
    [[gnu::noinline]] static std::string Trace() {
        std::string trace = TraceOfThrowOrHere();
        HasReturned = true;
        return trace;
    }
    static inline volatile bool HasReturned = false;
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

TEST(StackTrace, ListsTheInnermostFunctionFirst) {
    try {
        Thrower::Call();
    } catch (const std::exception&) {
        const std::string trace = Thrower::Trace();
        const std::size_t inner = trace.find("    Velmora::Thrower::Fail() (test_trace +0x");
        const std::size_t outer = trace.find("\n    Velmora::Thrower::Call() (test_trace +0x");
        EXPECT_LT(inner, outer) << trace;
        EXPECT_NE(outer, trace.npos) << trace;
        // This test has called them. It is in the anonymous namespace, so only its place in the file is
        // known.
        EXPECT_NE(trace.find("\n    test_trace +0x", outer), trace.npos) << trace;
        EXPECT_EQ(trace.find("Thrower::Trace"), trace.npos) << trace;
        try {
            throw std::runtime_error("another one");
        } catch (const std::exception&) {
        }
        // The handled exception is not the last one any more, so this is the trace of the call.
        EXPECT_NE(Thrower::Trace().find("Thrower::Trace"), trace.npos);
        EXPECT_EQ(Thrower::Trace().find("Thrower::Call"), trace.npos);
    }
}

}  // namespace
}  // namespace Velmora
