/*
 * Turns one part of a prop into a scene object with its own mesh, and records the data that a
 * simulation of the part needs. Add first builds the mesh from the part's range of node indices,
 * then fills a Piece with pose, hull and material values, and finally appends it to the list that
 * All returns. The mesh contains final engine positions, while the pose and the axes stay in game
 * space. The list is shared by all callers and is not locked here.
 */
#include "world/city/Breakables.h"

#include <algorithm>
#include <map>
#include <span>

#include "base/Forever.h"
#include "data/GameData.h"
#include "platform/drawing/MeshRenderer.h"

namespace Velmora::World {

using namespace Platform;

std::vector<Breakables::Piece>& Breakables::All() {
    static auto& pieces = Forever<std::vector<Piece>>();
    return pieces;
}

void Breakables::Prune() {
    // Erasing moves later pieces forward, so indices, pointers and references into the list do not
    // survive this call.
    std::erase_if(All(), [](const Piece& piece) { return !piece.Go; });
}

// Makes a mesh of the triangles of one part of a prop. Returns nullptr if the part has no triangles.
static Asset<Mesh> MakeMesh(const EffectScene::Node& node, const EffectScene::XrefPart& part,
                            const Props::Placement& placement) {
    std::map<int, std::uint32_t> newIndices;  // by index of a vertex in the node: its index in the mesh
    std::vector<Vec3> positions;
    std::vector<Vec2> uvs;
    const auto addVertex = [&](int nodeIndex) {
        // The size before the insertion is the index that a new vertex gets. For a known vertex,
        // try_emplace keeps the old index, so triangles share their corners.
        const auto [entry, isNew] =
            newIndices.try_emplace(nodeIndex, static_cast<std::uint32_t>(positions.size()));
        if (isNew) {
            const auto i = static_cast<std::size_t>(nodeIndex);
            positions.push_back(GameData::ToEngine(Props::Place(node, node.Verts[i], placement)));
            // V is flipped, so 0.25 becomes 0.75. A vertex without texture coordinates gets zeros,
            // which keeps both lists equally long.
            uvs.push_back(i < node.Uv.size() ? Vec2{node.Uv[i].X, 1 - node.Uv[i].Y} : Vec2{});
        }
        return entry->second;
    };
    std::vector<std::uint32_t> indices;
    // The range is clamped to the index list, and an incomplete triangle at its end is ignored:
    // First 3 and End 10 give the triangles at 3 and 6.
    const auto end = std::min(static_cast<std::size_t>(std::max(part.End, 0)), node.Idx.size());
    for (auto i = static_cast<std::size_t>(std::max(part.First, 0)); i + 2 < end; i += 3) {
        const int a = node.Idx[i], b = node.Idx[i + 1], c = node.Idx[i + 2];
        const auto count = static_cast<int>(node.Verts.size());
        if (std::min({a, b, c}) < 0 || std::max({a, b, c}) >= count) continue;
        // Swapping b and c reverses the winding of the triangle.
        for (const int corner : {a, c, b}) indices.push_back(addVertex(corner));
    }
    if (indices.empty()) return nullptr;
    const auto mesh = Make<Mesh>("breakable");
    mesh->SetPositions(positions);
    mesh->SetUv0(uvs);
    mesh->SetTriangles(indices);
    mesh->ComputeNormals();
    mesh->ComputeBounds();
    return mesh;
}

void Breakables::Add(const Ref<SceneObject>& tileRoot, const std::string& name, const EffectScene::Node& node,
                     const EffectScene::XrefPart& part, const Props::Placement& placement,
                     const Asset<Material>& material) {
    const auto mesh = MakeMesh(node, part, placement);
    if (!mesh) return;
    // Multiplies a vector by a rotation matrix. The array contains the matrix row by row, with `rowSize`
    // numbers from one row to the next.
    const auto rotated = [](const auto& matrix, std::size_t rowSize, const Vec3& v) {
        const auto row = [&](std::size_t i) {
            return matrix[i * rowSize] * v.X + matrix[i * rowSize + 1] * v.Y + matrix[i * rowSize + 2] * v.Z;
        };
        return Vec3{row(0), row(1), row(2)};
    };
    const auto toGameAxis = [&](const Vec3& partAxis) {
        // The part's own rotation applies first, then that of the prop. Scaling the result to
        // length 1 removes any scale in the matrices.
        const Vec3 axis = rotated(placement, 3, rotated(part.M, 4, partAxis));
        constexpr float shortest = 0.00001f;
        return Length(axis) > shortest ? axis * (1 / Length(axis)) : Vec3{};
    };
    Piece piece;
    piece.Name = name;
    piece.Placement = placement;
    piece.Mass = part.Mass;
    piece.Bounce = part.Bounce;
    piece.Friction = part.Friction;
    piece.BounceUse = part.BounceUse;
    piece.FrictionUse = part.FrictionUse;
    piece.Origin = Props::Place(node, {part.M[3], part.M[7], part.M[11]}, placement);
    piece.EngineAt = GameData::ToEngine(piece.Origin);
    piece.AxisX = toGameAxis({1, 0, 0});
    piece.AxisY = toGameAxis({0, 1, 0});
    piece.AxisZ = toGameAxis({0, 0, 1});
    // The axes have length 1 and so contain no scale. The hull takes it over instead: with a scale
    // of 1.5, a coordinate of 2 becomes 3.
    const Vec3 scale{placement[12], placement[13], placement[14]};
    for (const Vec3& point : part.Hull)
        piece.Hull.insert(piece.Hull.end(), {scale.X * point.X, scale.Y * point.Y, scale.Z * point.Z});
    for (std::size_t i = 0; i + 2 < part.HullTris.size(); i += 3) {
        const auto corners = std::span(part.HullTris).subspan(i, 3);
        const auto isValid = [&part](int corner) {
            return corner >= 0 && static_cast<std::size_t>(corner) < part.Hull.size();
        };
        // One bad corner drops the whole triangle, but hull points are never dropped, so the
        // remaining indices stay correct.
        if (std::ranges::all_of(corners, isValid))
            piece.Tris.insert(piece.Tris.end(), corners.begin(), corners.end());
    }
    piece.Go = SceneObject::Create("breakable " + name, tileRoot);
    piece.Go->Add<MeshRenderer>(mesh, material);
    All().push_back(std::move(piece));
}

}  // namespace Velmora::World
