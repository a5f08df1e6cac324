// A ready-made traffic car as its file holds it.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "base/Bytes.h"
#include "platform/assets/Texture.h"
#include "platform/core/Math.h"

namespace Velmora::World {

struct AibFile {
    struct MeshHead {
        int Vertices = 0, Indices = 0;
        bool HasShortIndices = false;
        Platform::Bounds Box;
    };

    float Lift = 0;
    std::array<Platform::Vec4, 4> Pivots{};  // of as many wheels as there are bottoms
    std::vector<float> Bottoms;
    bool HasFar = false;
    std::array<MeshHead, 4> Meshes;  // near body and glass, far body and glass
    Platform::Texture::Shape Atlas, Part;
    ByteBuffer Data;  // of the meshes, then of both textures

    // On any thread. Throws for a damaged one; what the data must hold is checked by whoever takes it.
    static AibFile Parse(std::span<const std::uint8_t> file);
};

}  // namespace Velmora::World
