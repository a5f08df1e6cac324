// Merges surfaces of a city tile that differ only in their textures into one mesh, so that the renderer has
// fewer objects to draw. Their textures become the layers of a texture array, and each vertex contains the
// number of its layer.
#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "formats/ZvtTile.h"
#include "platform/assets/Mesh.h"
#include "platform/assets/Texture.h"

namespace Velmora::World {

class ArrayBatch {
  public:
    // The data of one merged mesh and of its texture array.
    struct Merged {
        std::string Light;      // name of the light map; empty if IsCutOut
        bool IsCutOut = false;  // the textures have fully transparent parts, like those of fences
        Platform::Texture::Shape LayerShape;  // size and format that all layers share
        std::vector<std::string> Names;       // texture name of each layer
        // The complete ".kqt" file of each layer. Merged meshes with the same texture share its file.
        std::vector<std::shared_ptr<const ByteBuffer>> Slices;
        ByteBuffer Vertices, Indices;
        int VertexCount = 0, IndexCount = 0;
        Platform::Bounds Bounds;

        bool U16() const { return VertexCount < 65536; }  // whether the indices have 16 bits instead of 32
    };
    struct Plan {
        std::vector<Merged> Groups;          // the merged meshes
        std::set<std::size_t> MergedGroups;  // indices of the tile's surfaces that are part of a merged mesh
    };

    // Whether surfaces are merged at all. This depends on the device, the start words and a file of the game
    // data. The first call decides it, and must come from the main thread.
    static bool Enabled();
    static void Prepare() { Enabled(); }  // decides ahead of time whether surfaces are merged

    // Returns the content of a texture's ".kqt" file, or no value if there is no such file.
    using TextureFile = std::function<std::optional<ByteBuffer>(const std::string& texture)>;
    // Finds the surfaces that can be merged, and merges their vertices and indices. Damaged surfaces, and
    // those for which skip() returns true, stay separate. Any thread may call it.
    static Plan Make(const ZvtTile& tile, const TextureFile& textureFile,
                     const std::function<bool(std::size_t surface)>& skip);

    // Creates the mesh, on the main thread. Call it only once, because it moves the vertices out of `merged`.
    static Platform::Asset<Platform::Mesh> MakeMesh(Merged& merged);
    // Creates the texture array, which takes the files over from `merged` without copying them. So call it
    // only once. Any thread may call it.
    static Platform::Asset<Platform::TextureArray> MakeArray(Merged& merged);
};

}  // namespace Velmora::World
