// Makes the small objects of a city tile, such as street lamps. All props with the same texture become one
// mesh. Only parts that can break off get objects of their own (see Breakables).
//
// A tile's ".props" file lists which props it has, and where. Their models are in the prop library of the
// area.
#pragma once

#include <array>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/assets/Material.h"
#include "platform/assets/Mesh.h"
#include "platform/scene/SceneObject.h"
#include "scenes/EffectScene.h"

namespace Velmora::World {

struct TriangleList;

class Props {
  public:
    // Where a prop is in game space: three rows of a rotation matrix, the position, and a scale for each
    // axis.
    using Placement = std::array<float, 15>;
    using Node = std::shared_ptr<const EffectScene::Node>;

    // A part of a prop that can break off.
    struct BreakablePart {
        std::string PropName;
        Props::Node Node;  // keeps Part alive
        const EffectScene::XrefPart* Part;
        Placement Place;
    };
    // The props of a tile: meshes that need no more than a scene object and a material.
    struct Prepared {
        std::string Folder;                                                          // where the textures are
        std::vector<std::pair<std::string, std::shared_ptr<Platform::Mesh>>> ByTex;  // texture name and mesh
        std::vector<BreakablePart> Breaks;
        std::size_t AppliedCount = 0;  // how many of Breaks, and then of ByTex, Apply has added to the scene
    };

    // ---- These functions read files, and any thread may call them. Prepare and Triangles throw if a file is
    // damaged.

    // Reads the props of a tile and makes their meshes. Returns no value for a tile without props.
    static std::optional<Prepared> Prepare(const std::string& area, const std::string& tile);
    // Adds the triangles of all props to a list, in game space, but not those of parts that can break off.
    static void Triangles(const std::string& area, const std::string& tile, TriangleList& list);
    // Returns the folder that contains the prop library of an area, and its textures.
    static std::string Folder(const std::string& area);

    // ---- For the main thread

    // Adds the props to the tile's root object. Stops at `end`, a time of the clock Perf::T, and returns
    // false if it has to be called again.
    static bool Apply(const Platform::Ref<Platform::SceneObject>& root, std::optional<Prepared>& prepared,
                      double end = std::numeric_limits<double>::infinity());
    // Reads and adds the props of a tile immediately, however long it takes.
    static void AddTo(const Platform::Ref<Platform::SceneObject>& root, const std::string& area,
                      const std::string& tile) {
        auto prepared = Prepare(area, tile);
        Apply(root, prepared);
    }
    // Returns the material that all props with this texture share.
    static Platform::Asset<Platform::Material> Material(const std::string& folder,
                                                        const std::string& texture);

    // Converts a vertex of a prop's model to game space.
    static Platform::Vec3 Place(const EffectScene::Node& node, const Platform::Vec3& vertex,
                                const Placement& placement);
};

}  // namespace Velmora::World
