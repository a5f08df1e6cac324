#include "formats/MeshBuild.h"

#include <algorithm>

#include "data/GameData.h"

namespace Velmora::World {

using namespace Platform;

namespace {

constexpr int movable = 1;  // the slot of parts that move

std::vector<Vec2> Upright(const std::vector<Vec2>& uv) {
    std::vector<Vec2> turned(uv.size());
    std::ranges::transform(uv, turned.begin(), [](const Vec2& at) { return Vec2{at.X, 1 - at.Y}; });
    return turned;
}

// Whole triangles, wound the other way for the engine's space.
std::vector<std::uint32_t> Triangles(std::span<const std::int32_t> indices) {
    std::vector<std::uint32_t> turned(indices.size() / 3 * 3);
    for (std::size_t i = 0; i < turned.size(); i += 3) {
        turned[i] = static_cast<std::uint32_t>(indices[i]);
        turned[i + 1] = static_cast<std::uint32_t>(indices[i + 2]);
        turned[i + 2] = static_cast<std::uint32_t>(indices[i + 1]);
    }
    return turned;
}

// All of them within the picture.
bool Inside(const std::vector<Vec2>& uv) {
    const auto isInside = [](float value) { return value >= -0.01f && value <= 1.01f; };
    return !uv.empty() &&
           std::ranges::all_of(uv, [&](const Vec2& at) { return isInside(at.X) && isInside(at.Y); });
}

}  // namespace

MeshBuild::MeshAsset MeshBuild::FromModel(const KqModel& m, bool withParts, int part) {
    Vec3 pivot;
    if (part >= 0)
        for (const KqModel::Part& one : m.Parts)
            if (one.Slot == movable && one.Index == part) pivot = one.Pivot;
    return FromModel(
        m,
        [=](const KqModel::Submesh& piece) {
            return part < 0 ? withParts || piece.Slot != movable
                            : piece.Slot == movable && piece.Part == part;
        },
        pivot);
}

MeshBuild::MeshAsset MeshBuild::FromModel(const KqModel& m,
                                          const std::function<bool(const KqModel::Submesh&)>& keep,
                                          const Vec3& pivot) {
    const auto mesh = Make<Mesh>();
    std::vector<Vec3> turned(m.Positions.size());
    std::ranges::transform(m.Positions, turned.begin(),
                           [&](const Vec3& p) { return GameData::ToEngine(p - pivot); });
    mesh->SetPositions(turned);
    const bool hasNormals = m.Normals.size() == m.Positions.size();
    if (hasNormals) {
        std::ranges::transform(m.Normals, turned.begin(),
                               [](const Vec3& n) { return GameData::ToEngine(n); });
        mesh->SetNormals(turned);
    }
    if (m.Uvs.size() == m.Positions.size()) mesh->SetUv0(Upright(m.Uvs));

    const std::span<const std::int32_t> indices(m.Indices);
    if (m.Submeshes.empty()) mesh->SetTriangles(Triangles(indices));
    for (std::size_t i = 0; i < m.Submeshes.size(); ++i) {
        const KqModel::Submesh& piece = m.Submeshes[i];
        const auto first = std::min(static_cast<std::size_t>(piece.FirstIndex), indices.size());
        const auto count = std::min(static_cast<std::size_t>(piece.IndexCount), indices.size() - first);
        mesh->SetTriangles(
            keep(piece) ? Triangles(indices.subspan(first, count)) : std::vector<std::uint32_t>{}, i);
    }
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
    std::vector<Vec2> uv0 = Upright(g.Uv), uv1 = Upright(g.Uv2);
    if (Inside(uv0) && !Inside(uv1)) std::swap(uv0, uv1);  // some files have the light map first
    mesh->SetUv0(uv0);
    mesh->SetUv1(uv1);
    mesh->SetTriangles(Triangles(g.Indices));
    mesh->ComputeNormals();
    mesh->ComputeBounds();
    return mesh;
}

}  // namespace Velmora::World
