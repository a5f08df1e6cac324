// Writes the C++ code of a message family.
#pragma once

#include <string>

#include "tools/schema/Schema.h"

namespace Velmora::Schema {

// The texts of the generated .h and .cpp files.
std::string HeaderOf(const Family& family);
std::string SourceOf(const Family& family);

}  // namespace Velmora::Schema
