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
    std::erase_if(All(), [](const Piece& piece) { return !piece.Go; });
}

// The part's triangles with the vertices that they need; none when it has no triangle.
static Asset<Mesh> MakeMesh(const EffectScene::Node& node, const EffectScene::XrefPart& part,
                            const Props::Placement& f) {
    std::map<int, std::uint32_t> numbers;  // of the mesh's vertices by the node's
    std::vector<Vec3> positions;
    std::vector<Vec2> uvs;
    const auto vertex = [&](int of) {
        const auto [known, isNew] = numbers.try_emplace(of, static_cast<std::uint32_t>(positions.size()));
        if (isNew) {
            const auto at = static_cast<std::size_t>(of);
            positions.push_back(GameData::ToEngine(Props::Place(node, node.Verts[at], f)));
            uvs.push_back(at < node.Uv.size() ? Vec2{node.Uv[at].X, 1 - node.Uv[at].Y} : Vec2{});
        }
        return known->second;
    };
    std::vector<std::uint32_t> indices;
    const auto end = std::min(static_cast<std::size_t>(std::max(part.End, 0)), node.Idx.size());
    for (auto i = static_cast<std::size_t>(std::max(part.First, 0)); i + 2 < end; i += 3) {
        const int a = node.Idx[i], b = node.Idx[i + 1], c = node.Idx[i + 2];
        const auto count = static_cast<int>(node.Verts.size());
        if (std::min({a, b, c}) < 0 || std::max({a, b, c}) >= count) continue;
        for (const int corner : {a, c, b}) indices.push_back(vertex(corner));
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
                     const EffectScene::XrefPart& part, const Props::Placement& f,
                     const Asset<Material>& mat) {
    const auto mesh = MakeMesh(node, part, f);
    if (!mesh) return;
    const auto turned = [](const auto& m, std::size_t stride, const Vec3& v) {
        const auto row = [&](std::size_t i) {
            return m[i * stride] * v.X + m[i * stride + 1] * v.Y + m[i * stride + 2] * v.Z;
        };
        return Vec3{row(0), row(1), row(2)};
    };
    const auto axis = [&](const Vec3& of) {
        const Vec3 way = turned(f, 3, turned(part.M, 4, of));
        constexpr float none = 0.00001f;
        return Length(way) > none ? way * (1 / Length(way)) : Vec3{};
    };
    Piece piece;
    piece.Name = name;
    piece.Placement = f;
    piece.Mass = part.Mass;
    piece.Bounce = part.Bounce;
    piece.Friction = part.Friction;
    piece.BounceUse = part.BounceUse;
    piece.FrictionUse = part.FrictionUse;
    piece.Origin = Props::Place(node, {part.M[3], part.M[7], part.M[11]}, f);
    piece.EngineAt = GameData::ToEngine(piece.Origin);
    piece.AxisX = axis({1, 0, 0});
    piece.AxisY = axis({0, 1, 0});
    piece.AxisZ = axis({0, 0, 1});
    for (const Vec3& point : part.Hull)
        piece.Hull.insert(piece.Hull.end(), {f[12] * point.X, f[13] * point.Y, f[14] * point.Z});
    for (std::size_t i = 0; i + 2 < part.HullTris.size(); i += 3) {
        const auto corners = std::span(part.HullTris).subspan(i, 3);
        const auto isThere = [&part](int corner) {
            return corner >= 0 && static_cast<std::size_t>(corner) < part.Hull.size();
        };
        if (std::ranges::all_of(corners, isThere))
            piece.Tris.insert(piece.Tris.end(), corners.begin(), corners.end());
    }
    piece.Go = SceneObject::Create("breakable " + name, tileRoot);
    piece.Go->Add<MeshRenderer>(mesh, mat);
    All().push_back(std::move(piece));
}

}  // namespace Velmora::World
