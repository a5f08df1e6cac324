// The small objects of a city tile, from its area's library: one mesh a texture, and pieces that break off.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/assets/Material.h"
#include "platform/scene/SceneObject.h"
#include "scenes/EffectScene.h"

namespace Velmora::World {

struct TriangleList;

class Props {
  public:
    // Of a prop in game space: three rows of a rotation, a translation, and a scale.
    using Placement = std::array<float, 15>;
    using Node = std::shared_ptr<const EffectScene::Node>;

    // Vertices and triangles of all that show the same texture, in the engine's space.
    struct Surface {
        std::vector<Platform::Vec3> Positions;
        std::vector<Platform::Vec2> Uvs;
        std::vector<std::uint32_t> Indices;
    };
    struct Break {
        std::string Name;
        Props::Node Node;
        const EffectScene::XrefPart* Part;
        Placement Place;
    };
    struct Prepared {
        std::string Folder;
        std::vector<std::pair<std::string, Surface>> ByTex;  // by the texture's name in lower case
        std::vector<Break> Breaks;
    };

    // ---- On any thread. Both throw for a damaged file

    // None for a tile without props.
    static std::optional<Prepared> Prepare(const std::string& area, const std::string& tile);
    // Adds what a car can bump into, in game space.
    static void Triangles(const std::string& area, const std::string& tile, TriangleList& list);
    static std::string Folder(const std::string& area);

    // ---- On the main thread

    static void Apply(const Platform::Ref<Platform::SceneObject>& root,
                      const std::optional<Prepared>& prepared);
    static void AddTo(const Platform::Ref<Platform::SceneObject>& root, const std::string& area,
                      const std::string& tile) {
        Apply(root, Prepare(area, tile));
    }
    static Platform::Asset<Platform::Material> Material(const std::string& folder, const std::string& tex);

    // From a vertex of the model to game space.
    static Platform::Vec3 Place(const EffectScene::Node& node, const Platform::Vec3& v, const Placement& f);
};

}  // namespace Velmora::World
