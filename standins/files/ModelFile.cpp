/*
 * Turns a model into the bytes of its file in one pass from front to back: parts grouped by slot,
 * mounts, submeshes, bounds, then the vertex arrays and indices. Nothing is patched afterwards, so
 * the order of the writes is the layout itself.
 */
#include "standins/files/ModelFile.h"

#include <map>

#include "standins/files/SceneWriter.h"

namespace Velmora::Demo {

using namespace Platform;
using Testing::StreamWriter;
using World::KqModel;

namespace {

// Keeps the low 16 bits: 65535 is the largest count or index that survives, and 65536 would become
// 0.
template <class T> auto Short(T value) { return static_cast<std::uint16_t>(value); }
template <class T> auto Byte(T value) { return static_cast<std::uint8_t>(value); }

// Writes the rotations of a moving part: a track of angles for each axis.
void WriteRotations(StreamWriter& w, const KqModel::Part& part) {
    w.Object("PRSTontroller", 2).Zeros(32)(false, true).Inline(7)(4u, 0u).Zeros(20);
    for (float Vec3::*axis : {&Vec3::X, &Vec3::Y, &Vec3::Z}) {
        w(1u, static_cast<std::uint32_t>(part.T.size()));
        // Times become whole thousandths, cut towards zero: 0.25 gives 250. Euler needs an entry
        // for each one in T.
        for (std::size_t i = 0; i < part.T.size(); ++i)
            w(static_cast<std::int32_t>(part.T[i] * 1000), part.Euler[i].*axis);
    }
    w(false).Zeros(24);
}

}  // namespace

ByteBuffer WriteModel(const KqModel& model) {
    constexpr std::uint8_t endOfList = 0xFF;
    StreamWriter w;
    w.Object("ReCarData", 1)(false);

    // The map puts the slots in ascending order, while the parts of a slot keep their order in the
    // model, which decides their numbers.
    std::map<int, std::vector<const KqModel::Part*>> slots;
    for (const KqModel::Part& part : model.Parts) slots[part.Slot].push_back(&part);
    for (const auto& [slot, parts] : slots) {
        w(Byte(slot), Byte(parts.size()));
        for (const KqModel::Part* part : parts) {
            w.Zeros(2 + 9 * 4);
            Testing::Put(w, part->Pivot).Zeros(3 * 4 + 96)(!part->T.empty());
            if (!part->T.empty()) WriteRotations(w, *part);
        }
    }
    // Ends the list in place of a slot number, so no slot may be 255.
    w(endOfList);
    for (std::size_t i = 0; i < model.Mounts.size(); ++i) {
        const auto& [kind, position] = model.Mounts[i];
        // Mounts beyond the end of MountScales keep their natural size.
        const Vec3 scale = i < model.MountScales.size() ? model.MountScales[i] : Vec3::One();
        w(Byte(kind), Byte(1));
        // Three rows of a matrix: the scale on the diagonal, the position in the last column.
        w(scale.X, 0.0f, 0.0f, position.X);
        w(0.0f, scale.Y, 0.0f, position.Y);
        w(0.0f, 0.0f, scale.Z, position.Z);
    }
    w(endOfList, Short(model.Submeshes.size()));
    // The material fills the low byte and the slot the high one: material 3 in slot 2 gives 3 +
    // 512 = 515. A material above 255 would alter the slot.
    for (const KqModel::Submesh& submesh : model.Submeshes)
        w(Short(submesh.Material | submesh.Slot << 8), Short(submesh.Part), Short(submesh.VertexCount),
          Short(submesh.IndexCount), Short(0), Short(submesh.FirstVertex))
            .Zeros(14)(Short(submesh.FirstIndex));
    Testing::Put(Testing::Put(w, model.BoundsMin), model.BoundsMax);

    w(Short(model.Positions.size()));
    for (const Vec3& position : model.Positions) Testing::Put(w, position);
    w(Short(model.Normals.size()));
    for (const Vec3& normal : model.Normals) Testing::Put(w, normal);
    w(Short(0), Short(model.Uvs.size()));
    for (const Vec2& uv : model.Uvs) w(uv.X, uv.Y);
    w(Short(model.Indices.size()));
    for (const int index : model.Indices) w(Short(index));
    return w.Bytes;
}

}  // namespace Velmora::Demo
