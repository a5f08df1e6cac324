// A car model as its file holds it: movable parts, mount points, and one mesh in several pieces. All of it is
// in game space, with z up. Any thread may load one, and a finished one does not change.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "formats/ObjectStream.h"
#include "platform/core/Math.h"

namespace Velmora::World {

class KqModel {
  public:
    struct Part {
        int Slot = 0, Index = 0;  // its group, and its place there
        Platform::Vec3 Pivot;
        // Angles at times in seconds, which rise.
        std::vector<float> T;
        std::vector<Platform::Vec3> Euler;

        Platform::Vec3 At(float t) const;
    };
    struct Submesh {
        int Material = 0, Slot = 0, Part = 0;
        int VertexCount = 0, IndexCount = 0, FirstVertex = 0, FirstIndex = 0;
    };

    // Throws for what is no model, or a damaged one.
    static KqModel Load(std::span<const std::uint8_t> bytes);
    // The next object of a file: none for one that is no model, and stepped over.
    static std::optional<KqModel> ReadObject(ObjectStream& in);
    static constexpr std::uint32_t ClassId(std::string_view name) { return ObjectStream::ClassId(name); }

    std::vector<Part> Parts;
    std::vector<std::pair<int, Platform::Vec3>> Mounts;  // kind and position
    std::vector<Platform::Vec3> MountScales;
    std::vector<Submesh> Submeshes;
    std::vector<Platform::Vec3> Positions, Normals;
    std::vector<Platform::Vec2> Uvs;
    std::vector<std::uint32_t> Colors;
    std::vector<int> Indices;  // into all vertices; a damaged file may name missing ones
    Platform::Vec3 BoundsMin, BoundsMax;
};

}  // namespace Velmora::World
