// Compares images with recorded ones that a person has reviewed, as Recorded.h does with text. To record an
// image anew after a deliberate change, run its test with RECORD=1. Images that still look the same keep
// their files.
#pragma once

#include <gtest/gtest.h>

#include <string>

namespace Velmora::Testing {

// Checks that the PNG file `drawn` looks like the recorded image, apart from small differences between
// graphics drivers. The recorded image is small, because each of its pixels is the mean of a square of the
// drawn one. `name` is its path in the folder tests/.
testing::AssertionResult IsImageAsRecorded(const std::string& name, const std::string& drawn);

}  // namespace Velmora::Testing
