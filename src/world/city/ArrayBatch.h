// Surfaces of a tile that differ only in their picture are drawn as one mesh: their pictures become the
// layers of a texture array, and each vertex says which one it shows.
#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "formats/ZvtTile.h"
#include "platform/assets/Mesh.h"
#include "platform/assets/Texture.h"

namespace Velmora::World {

class ArrayBatch {
  public:
    struct Merged {
        std::string Light;  // none for cut-out surfaces
        bool Cut = false;
        Platform::Texture::Shape Picture;  // of one layer
        std::vector<std::string> Names;    // of the layers
        std::vector<ByteBuffer> Slices;    // their whole files
        ByteBuffer Vertices, Indices;
        int VertexCount = 0, IndexCount = 0;
        Platform::Bounds Bounds;

        bool U16() const { return VertexCount < 65536; }
    };
    struct Plan {
        std::vector<Merged> Groups;
        std::set<std::size_t> MergedGroups;  // those of the tile that are among them
    };

    static bool Enabled();  // decided once, on the main thread
    static void Prepare() { Enabled(); }

    // On any thread; empty when there is nothing to merge. The function gives the file of a texture, or
    // nothing.
    using TextureFile = std::function<std::optional<ByteBuffer>(const std::string& texture)>;
    static Plan Make(const ZvtTile& tile, const TextureFile& kqtBytes,
                     const std::function<bool(std::size_t)>& skip);

    // On the main thread; each takes what it needs out of the merged group.
    static Platform::Asset<Platform::Mesh> MakeMesh(Merged& m);
    static Platform::Asset<Platform::TextureArray> MakeArray(Merged& m);
};

}  // namespace Velmora::World
