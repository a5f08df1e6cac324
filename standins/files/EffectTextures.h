// Painted textures for made-up effects.
#pragma once

#include <functional>
#include <string>

#include "platform/core/Math.h"

namespace Velmora::Demo {

// Into the game data below the root.
void SaveTexture(const std::string& root, const std::string& name, int edge,
                 const std::function<Platform::Colour(float u, float v)>& colour);
// Distance from the middle of the texture, or of one of its columns and rows, 1 at the edges.
float DistanceFromCentre(float u, float v, int columns = 1, int rows = 1);

// What cars blow: smoke of tyres and exhausts, flames of a boost, bubbles.
void SaveCarTextures(const std::string& root);

}  // namespace Velmora::Demo
