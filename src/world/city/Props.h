// The small objects of a city tile, from its area's library: one mesh a texture, and pieces that break off.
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
    // Of a prop in game space: three rows of a rotation, a translation, and a scale.
    using Placement = std::array<float, 15>;
    using Node = std::shared_ptr<const EffectScene::Node>;

    struct Break {
        std::string Name;
        Props::Node Node;
        const EffectScene::XrefPart* Part;
        Placement Place;
    };
    struct Prepared {
        std::string Folder;
        // By the texture's name in lower case.
        std::vector<std::pair<std::string, std::shared_ptr<Platform::Mesh>>> ByTex;
        std::vector<Break> Breaks;
        std::size_t Built = 0;  // of all these, the breaks first
    };

    // ---- On any thread. Both throw for a damaged file

    // None for a tile without props.
    static std::optional<Prepared> Prepare(const std::string& area, const std::string& tile);
    // Adds what a car can bump into, in game space.
    static void Triangles(const std::string& area, const std::string& tile, TriangleList& list);
    static std::string Folder(const std::string& area);

    // ---- On the main thread

    // Until a time of Perf::T, or all; false when there is more to build.
    static bool Apply(const Platform::Ref<Platform::SceneObject>& root, std::optional<Prepared>& prepared,
                      double end = std::numeric_limits<double>::infinity());
    static void AddTo(const Platform::Ref<Platform::SceneObject>& root, const std::string& area,
                      const std::string& tile) {
        auto prepared = Prepare(area, tile);
        Apply(root, prepared);
    }
    static Platform::Asset<Platform::Material> Material(const std::string& folder, const std::string& tex);

    // From a vertex of the model to game space.
    static Platform::Vec3 Place(const EffectScene::Node& node, const Platform::Vec3& v, const Placement& f);
};

}  // namespace Velmora::World
