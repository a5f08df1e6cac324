// Textures for the effects in the made-up game data, calculated pixel by pixel.
#pragma once

#include <functional>
#include <string>

#include "platform/core/Math.h"

namespace Velmora::Demo {

// Saves a square texture of size x size pixels as an effect texture of the game data in the folder `root`.
// colour(u, v) returns the colour at a texture coordinate.
void SaveTexture(const std::string& root, const std::string& name, int size,
                 const std::function<Platform::Colour(float u, float v)>& colour);
// Returns the distance of a texture coordinate from the centre of the texture; it is 1 in the middle of each
// edge. If the texture is divided into columns and rows, this is the distance from the centre of the field
// that contains the coordinate.
float DistanceFromCentre(float u, float v, int columns = 1, int rows = 1);

// Saves the textures that the effects of cars need: smoke, flames, bubbles and the light of the headlights.
void SaveCarTextures(const std::string& root);

}  // namespace Velmora::Demo
