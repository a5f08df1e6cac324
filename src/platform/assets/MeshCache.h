// Lets equal meshes use the same memory. Main thread only.
#pragma once

#include <string>
#include <unordered_map>

#include "platform/assets/Mesh.h"

namespace Velmora::Platform {

// Does not keep any mesh in memory itself.
class MeshCache {
  public:
    // Returns a mesh with the vertices, triangles and Box that make() returned for the same key, as long as
    // another mesh has them. Otherwise calls make(). The caller can change the mesh like any other.
    Asset<Mesh> Get(const std::string& key, const std::function<Asset<Mesh>()>& make);

  private:
    struct Known {
        std::weak_ptr<Mesh::Content> Content;
        int Changes = 0;  // Mesh::Changes() of the new mesh
        Bounds Box;
    };
    std::unordered_map<std::string, Known> _known;
    std::size_t _mostKnown = 0;  // if there are more, Get first removes those that no longer exist
};

}  // namespace Velmora::Platform
