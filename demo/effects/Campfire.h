// A made-up scene of the older effects: a fire with flames, sparks and smoke, and the light around it. Next
// to it two exhaust pipes burn.
#pragma once

#include <string>

namespace Velmora::Demo {

// Writes the scene's files below the folder, takes that as the game data, and shows them to a camera.
void BuildCampfire(const std::string& folder);

}  // namespace Velmora::Demo
