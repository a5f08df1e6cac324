// The two cubemaps that cars reflect, one of their surroundings and one with only the sun, and the paint
// material that reflects them. Main thread only, except for FetchImages.
#pragma once

#include <string>

#include "platform/assets/Material.h"

namespace Velmora::World {

class CarCubes {
  public:
    using Cube = Platform::Asset<Platform::Cubemap>;

    // Reads and decodes the images of both cubemaps. Call this on a worker thread, so that no frame waits for
    // the disk.
    static void FetchImages();
    // Env returns the cubemap of the surroundings, Sun that of the sun, or null if the game data has no
    // images for it.
    static Cube Env();
    static Cube Sun();
    // Returns the rotation that turns the direction to the sun, in game space, to +y. There the cubemap of
    // the sun has its bright spot.
    static Platform::Mat4 SunRotation();

    // Returns a new car paint with this texture. Pixels with an alpha below `cutoff` are not drawn.
    static Platform::Asset<Platform::Material> Paint(const Platform::Asset<Platform::Texture>& texture,
                                                     float cutoff);
    // Sets the light and the cubemaps of any car material. `envFactor` is the strength of the reflected
    // surroundings.
    static void SetLight(Platform::Material& material, float envFactor, const Platform::Colour& sunColour);

  private:
    static Cube Load(const std::string& name);      // makes a cubemap from six images
    static Cube LoadOnce(const std::string& name);  // keeps the cubemap for later calls
};

}  // namespace Velmora::World
