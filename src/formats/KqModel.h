// Reads the file of a car model (".0m"): its moving parts, its mount points and its mesh, which consists of
// several sub-meshes. All vectors are in game space. Any thread may load a model. A loaded model does not
// change.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "formats/ObjectStream.h"
#include "platform/core/Math.h"

namespace Velmora::World {

class KqModel {
  public:
    // A part that can turn, such as a door.
    struct Part {
        int Slot = 0;          // the kind of part (see CarParts::Slot)
        int Index = 0;         // the index of the part among those of its kind
        Platform::Vec3 Pivot;  // the point about which the part turns
        // The keys of its movement: times in seconds, in ascending order, and the angles about x, y and z in
        // radians.
        std::vector<float> T;
        std::vector<Platform::Vec3> Euler;

        // Returns the angles at a time in seconds.
        Platform::Vec3 At(float t) const;
    };
    struct Submesh {
        int Material = 0;
        int Slot = 0, Part = 0;  // the part to which it belongs: Part::Slot and Part::Index
        int VertexCount = 0, IndexCount = 0, FirstVertex = 0, FirstIndex = 0;
    };

    // Throws if the file contains another kind of object or is damaged.
    static KqModel Load(std::span<const std::uint8_t> bytes);
    // Reads the next object of a file. Returns no value if the object is a reference or a controller instead
    // of a model.
    static std::optional<KqModel> ReadObject(ObjectStream& in);
    static constexpr std::uint32_t ClassId(std::string_view name) { return ObjectStream::ClassId(name); }

    std::string Path;  // its file in the game data; Load leaves this empty
    std::vector<Part> Parts;
    // The points at which wheels, lamps and other things are attached. The first number is the kind of thing.
    std::vector<std::pair<int, Platform::Vec3>> Mounts;
    std::vector<Platform::Vec3> MountScales;  // the scale of each mount
    std::vector<Submesh> Submeshes;
    std::vector<Platform::Vec3> Positions, Normals;
    std::vector<Platform::Vec2> Uvs;
    std::vector<std::uint32_t> Colors;
    std::vector<int> Indices;  // three indices into Positions for each triangle; they may be out of range
    Platform::Vec3 BoundsMin, BoundsMax;
};

}  // namespace Velmora::World
