// Game data of made-up people who stand and walk.
#pragma once

#include <string>

namespace Velmora::Demo {

// People 1 to 3, whose actions are "stand" and "walk", into the root of the game data.
void WritePeople(const std::string& root);

}  // namespace Velmora::Demo
