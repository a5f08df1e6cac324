// What the paint of cars mirrors, and the material that shows it. For the main thread.
#pragma once

#include <string>

#include "platform/assets/Material.h"

namespace Velmora::World {

class CarCubes {
  public:
    using Cube = Platform::Asset<Platform::Cubemap>;  // none without its pictures

    static void Fetch();  // on a worker, ahead of the others: reads their pictures
    static Cube Env();
    static Cube Sun();
    static Platform::Mat4 SunRotation();

    // A new one, the caller's own.
    static Platform::Asset<Platform::Material> Paint(const Platform::Asset<Platform::Texture>& tex,
                                                     float cutoff);
    // Sun, surroundings and what they mirror, for any of the cars' materials.
    static void Light(Platform::Material& material, float envFactor, const Platform::Colour& sunColour);

  private:
    static Cube Load(const std::string& name);
    static Cube Known(const std::string& name);
};

}  // namespace Velmora::World
