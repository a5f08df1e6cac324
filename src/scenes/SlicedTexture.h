// The textures of particles, of which some hold several slices side by side, and of all that the newer
// effects show.
#pragma once

#include <string_view>

#include "platform/assets/Texture.h"

namespace Velmora::World {

struct SlicedTexture {
    Platform::Asset<Platform::Texture2D> Texture;  // none where there is no such file
    int Depth = 1;                                 // slices

    // By the texture's name, without regard to case. Kept as ReadOnce does it. For the main thread.
    static const SlicedTexture& Load(std::string_view name);
    // On a worker, ahead of Load: reads its files.
    static void Fetch(std::string_view name);
};

}  // namespace Velmora::World
