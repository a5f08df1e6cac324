// Painted textures for made-up effects.
#pragma once

#include <functional>
#include <string>

#include "platform/core/Math.h"

namespace Velmora::Demo {

// Into the game data.
void SaveTexture(const std::string& name, int edge,
                 const std::function<Platform::Colour(float u, float v)>& colour);
// Distance from the middle of the texture, or of one of its columns and rows, 1 at the edges.
float Far(float u, float v, int columns = 1, int rows = 1);

}  // namespace Velmora::Demo
