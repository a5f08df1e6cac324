// Reads the file of a baked traffic car (".aib"; see AiBakedCars).
#pragma once

#include <array>
#include <span>
#include <vector>

#include "base/Bytes.h"
#include "platform/assets/Texture.h"
#include "platform/core/Math.h"

namespace Velmora::World {

struct AibFile {
    struct MeshHeader {
        int Vertices = 0, Indices = 0;
        bool HasShortIndices = false;  // indices have 16 bits, otherwise 32
        Platform::Bounds Box;
    };

    float Lift = 0;
    std::array<Platform::Vec4, 4> Pivots{};  // the positions of the wheels
    std::vector<float> Bottoms;              // has one entry for each wheel
    bool HasFar = false;
    std::array<MeshHeader, 4> Meshes;  // near body, near glass, far body, far glass
    Platform::Texture::Shape Atlas, Part;
    ByteBuffer Data;  // the vertices and indices of each mesh, then the pixels of both textures

    // Throws if the file is damaged, but does not check whether Data is long enough for the meshes and
    // textures. Any thread may call this.
    static AibFile Parse(std::span<const std::uint8_t> file);
};

}  // namespace Velmora::World
