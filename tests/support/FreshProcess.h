// For tests of what happens once in a process: each runs in one of its own.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

#include "standins/files/TempFolder.h"

namespace Velmora::Testing {

// Runs the test from its start in a new process, and only there what it is given.
template <class F> void InFreshProcess(F run) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto runAndEnd = [&run] {
        run();
        // Such a process keeps its failures to itself.
        const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
        for (int i = 0; i < result.total_part_count(); ++i) {
            const testing::TestPartResult& part = result.GetTestPartResult(i);
            std::fprintf(stderr, "%s:%d: %s\n", part.file_name(), part.line_number(), part.message());
        }
        std::_Exit(result.Failed() ? 1 : 0);
    };
    const TempFolder folders;
    setenv(TempFolder::Parent, folders.Path.c_str(), 1);
    EXPECT_EXIT(runAndEnd(), testing::ExitedWithCode(0), "");
    unsetenv(TempFolder::Parent);
}

}  // namespace Velmora::Testing
