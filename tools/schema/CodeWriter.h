// Writes a family of messages as C++.
#pragma once

#include <string>

#include "tools/schema/Schema.h"

namespace Velmora::Schema {

std::string HeaderOf(const Family& family);
std::string SourceOf(const Family& family);

}  // namespace Velmora::Schema
