// Writes the game data of made-up pedestrians.
#pragma once

#include <string>

namespace Velmora::Demo {

// Writes the persons 1 to 3 into the root folder of the game data. Each of them has the actions "stand" and
// "walk".
void WritePeople(const std::string& root);

}  // namespace Velmora::Demo
