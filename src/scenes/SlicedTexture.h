// The textures of particles and of the newer effects. Some consist of several slices side by side, which are
// the images of an animation. Their number is in a text file next to the PNG file, with the ending ".vol".
#pragma once

#include <string_view>

#include "platform/assets/Texture.h"

namespace Velmora::World {

struct SlicedTexture {
    Platform::Asset<Platform::Texture2D> Texture;  // empty if there is no such file
    int Depth = 1;                                 // the number of slices

    // Returns the texture with this name, which is case-insensitive. The result is kept, unless the disk
    // could not read a file; then the next call tries again. Main thread only.
    static const SlicedTexture& Load(std::string_view name);
    // Reads the files of a texture, so that Load need not. Call it on a worker thread.
    static void Fetch(std::string_view name);
};

}  // namespace Velmora::World
