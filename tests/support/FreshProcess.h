// Runs a test in a process of its own, because some things happen only once in each process.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

#include "standins/files/TempFolder.h"

namespace Velmora::Testing {

// Starts the current test again in a new process, and calls run() only there. If run() causes a failure, this
// test fails.
template <class F> void InFreshProcess(F run) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto runAndExit = [&run] {
        run();
        // GoogleTest does not show failures in the new process, so print them.
        const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
        for (int i = 0; i < result.total_part_count(); ++i) {
            const testing::TestPartResult& part = result.GetTestPartResult(i);
            std::fprintf(stderr, "%s:%d: %s\n", part.file_name(), part.line_number(), part.message());
        }
        std::_Exit(result.Failed() ? 1 : 0);
    };
    const TempFolder folders;
    setenv(TempFolder::Parent, folders.Path.c_str(), 1);
    EXPECT_EXIT(runAndExit(), testing::ExitedWithCode(0), "");
    // A test may call this function several times. The new process of a later call also gets here, and must
    // keep its temporary folders in the one that the first process deletes.
    setenv(TempFolder::Parent, Files::Parent(folders.Path).c_str(), 1);
}

}  // namespace Velmora::Testing
