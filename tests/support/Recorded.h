// Compares what a test has produced with a recorded result that a person has reviewed. After a deliberate
// change, RECORD=1 ./test PATTERN records the results of these tests anew; review them with git diff.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

namespace Velmora::Testing {

// Whether tests write their results into the recorded files, instead of comparing them.
bool IsRecording();
// Returns the path of a recorded file. `name` is its path in the folder tests/.
std::string RecordPath(const std::string& name);

// Checks that the text is the same as the recorded one, in which numbers may differ by `tolerance`. Shows the
// lines that differ. `name` is the path of the recorded file in the folder tests/.
testing::AssertionResult IsAsRecorded(const std::string& name, std::string_view text, double tolerance = 0);

// Returns the lines in which two texts differ, with their numbers. Lines of `before` have a minus, those of
// `now` a plus. Numbers may differ by `tolerance`.
std::vector<std::string> Differences(std::string_view before, std::string_view now, double tolerance = 0);

}  // namespace Velmora::Testing
