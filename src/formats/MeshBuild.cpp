/*
 * Converts positions, normals, texture coordinates and triangles from the conventions of the game
 * to those of the engine. The model overload with `withParts` and `part` turns its arguments into
 * a filter and a pivot, and the overload with `keep` builds the mesh from them. City tiles take a
 * shorter path with one list of triangles and two sets of texture coordinates. Positions are
 * mirrored on the way, so the corner order of triangles must change together with them.
 */
#include "formats/MeshBuild.h"

#include <algorithm>

#include "data/GameData.h"

namespace Velmora::World {

using namespace Platform;

namespace {

constexpr int doorSlot = 1;  // the value of KqModel::Part::Slot for doors

// Converts texture coordinates: v is 0 at the top in files, and at the bottom in the engine.
std::vector<Vec2> UvToEngine(const std::vector<Vec2>& uv) {
    // For example, v = 0.25 in a file becomes 0.75.
    std::vector<Vec2> converted(uv.size());
    std::ranges::transform(uv, converted.begin(), [](const Vec2& point) {
        return Vec2{point.X, 1 - point.Y};
    });
    return converted;
}

// Swaps two corners of each triangle, because ToEngine mirrors all positions. Ignores an incomplete triangle
// at the end.
std::vector<std::uint32_t> TrianglesToEngine(std::span<const std::int32_t> indices) {
    // The division rounds down, so 8 indices give 6. A triangle 0, 1, 2 becomes 0, 2, 1.
    std::vector<std::uint32_t> converted(indices.size() / 3 * 3);
    for (std::size_t i = 0; i < converted.size(); i += 3) {
        converted[i] = static_cast<std::uint32_t>(indices[i]);
        converted[i + 1] = static_cast<std::uint32_t>(indices[i + 2]);
        converted[i + 2] = static_cast<std::uint32_t>(indices[i + 1]);
    }
    return converted;
}

// Whether all texture coordinates are inside the texture, so that it does not repeat.
bool AreInsideTexture(const std::vector<Vec2>& uv) {
    // The margin of 0.01 accepts coordinates that are slightly outside, such as 1.005.
    const auto isInside = [](float value) { return value >= -0.01f && value <= 1.01f; };
    return !uv.empty() &&
           std::ranges::all_of(uv, [&](const Vec2& point) { return isInside(point.X) && isInside(point.Y); });
}

}  // namespace

MeshBuild::MeshAsset MeshBuild::FromModel(const KqModel& m, bool withParts, int part) {
    // Stays at its initial value if the whole model is wanted or no door has this number. If
    // several parts match, the last one counts.
    Vec3 pivot;
    if (part >= 0)
        for (const KqModel::Part& candidate : m.Parts)
            if (candidate.Slot == doorSlot && candidate.Index == part) pivot = candidate.Pivot;
    // Both the slot and the number must match, because parts in other slots can have the same
    // number as a door.
    const auto keep = [=](const KqModel::Submesh& submesh) {
        const bool isDoor = submesh.Slot == doorSlot;
        return part < 0 ? withParts || !isDoor : isDoor && submesh.Part == part;
    };
    return FromModel(m, keep, pivot);
}

MeshBuild::MeshAsset MeshBuild::FromModel(const KqModel& m,
                                          const std::function<bool(const KqModel::Submesh&)>& keep,
                                          const Vec3& pivot) {
    const auto mesh = Make<Mesh>();
    // Converts the vertices of skipped sub-meshes too. The indices can then stay unchanged, as
    // they refer to the full list.
    std::vector<Vec3> converted(m.Positions.size());
    // The pivot is in game space, so it must be subtracted before the conversion.
    std::ranges::transform(m.Positions, converted.begin(),
                           [&](const Vec3& p) { return GameData::ToEngine(p - pivot); });
    mesh->SetPositions(converted);
    const bool hasNormals = m.Normals.size() == m.Positions.size();
    if (hasNormals) {
        // Reuses the buffer, which has the right size because the counts are equal. Normals are
        // directions, so the pivot does not apply to them.
        std::ranges::transform(m.Normals, converted.begin(),
                               [](const Vec3& n) { return GameData::ToEngine(n); });
        mesh->SetNormals(converted);
    }
    if (m.Uvs.size() == m.Positions.size()) mesh->SetUv0(UvToEngine(m.Uvs));

    const std::span<const std::int32_t> indices(m.Indices);
    // Without sub-meshes there is nothing to filter, so `keep` is not called and the mesh gets all
    // triangles.
    if (m.Submeshes.empty()) mesh->SetTriangles(TrianglesToEngine(indices));
    for (std::size_t i = 0; i < m.Submeshes.size(); ++i) {
        const KqModel::Submesh& submesh = m.Submeshes[i];
        // Limits the range to the indices that exist. With 10 indices, a sub-mesh that starts at 6
        // and claims 9 gets 4, of which TrianglesToEngine uses 3. Limiting `first` before `count`
        // keeps the subtraction from going below zero.
        const auto first = std::min(static_cast<std::size_t>(submesh.FirstIndex), indices.size());
        const auto count = std::min(static_cast<std::size_t>(submesh.IndexCount), indices.size() - first);
        std::vector<std::uint32_t> triangles;
        if (keep(submesh)) triangles = TrianglesToEngine(indices.subspan(first, count));
        mesh->SetTriangles(triangles, i);
    }
    // Must come after the triangles are set, because the normals are computed from them.
    if (!hasNormals) mesh->ComputeNormals();
    mesh->ComputeBounds();
    return mesh;
}

MeshBuild::MeshAsset MeshBuild::FromTileGroup(const KqfTile::Group& g) {
    const auto mesh = Make<Mesh>();
    std::vector<Vec3> positions(g.Positions.size());
    std::ranges::transform(g.Positions, positions.begin(),
                           [](const Vec3& p) { return GameData::ToEngine(p); });
    mesh->SetPositions(positions);
    std::vector<Vec2> uv0 = UvToEngine(g.Uv);
    std::vector<Vec2> uv1 = UvToEngine(g.Uv2);
    // Some files contain the coordinates of the light map first. Those never leave the texture, others often
    // do.
    if (AreInsideTexture(uv0) && !AreInsideTexture(uv1)) std::swap(uv0, uv1);
    mesh->SetUv0(uv0);
    mesh->SetUv1(uv1);
    mesh->SetTriangles(TrianglesToEngine(g.Indices));
    mesh->ComputeNormals();
    mesh->ComputeBounds();
    return mesh;
}

}  // namespace Velmora::World
