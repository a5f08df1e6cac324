// Writes the C++ code of a message family.
#pragma once

#include <string>

#include "tools/schema/Schema.h"

namespace Velmora::Schema {

// Return the text of the .h and the .cpp file.
std::string HeaderOf(const Family& family);
std::string SourceOf(const Family& family);

}  // namespace Velmora::Schema
