// The part of EffectScene that creates scene objects: an object for each node, with its mesh and its
// particles.
#include "base/Forever.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "scenes/EffectFlags.h"
#include "scenes/EffectScene.h"
#include "scenes/FxLayer.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// Creates the scene objects of an effect from its tree of nodes. Spawn makes the outer object with
// its player, and Build then descends from the root, adding an object and a player part for each
// node, and a mesh renderer or particles where the node has them. AddRenderer chooses the mesh and
// the material, and BuildMesh converts the node's geometry to the engine's space. Meshes can be
// shared between spawns through the node, and a list common to all effects remembers the texture
// names for MeshTextures.
constexpr int srcAlpha = 5, one = 2, invSrcAlpha = 6;  // blend factors

// A mesh and the names of its node's textures, for EffectScene::MeshTextures.
struct TexturedMesh {
    // BuildMesh removes entries in which this reference has become empty.
    Ref<Mesh> Shape;
    std::vector<std::string> Textures;
};
std::vector<TexturedMesh>& TexturedMeshes() {
    static auto& meshes = Forever<std::vector<TexturedMesh>>();
    return meshes;
}

// Converts texture coordinates: v is 0 at the top in files, and at the bottom in the engine.
std::vector<Vec2> UvToEngine(const std::vector<Vec2>& uv) {
    std::vector<Vec2> converted;
    for (const Vec2& point : uv) converted.push_back({point.X, 1 - point.Y});
    return converted;
}

}  // namespace

// The offset is in game space and relative to the parent. The scale is on the outer object, so it
// applies to the whole tree and leaves the scales of the nodes as they are.
Ref<EffectPlayer> EffectScene::Spawn(const Ref<SceneObject>& parent, const Vec3& offsetGame, float scale,
                                     bool loop) {
    const auto object = SceneObject::Create("effect", parent);
    object->Layer = EffectPlayer::Layer;
    object->SetLocalPosition(GameData::ToEngine(offsetGame));
    object->SetLocalScale({scale, scale, scale});
    const auto player = object->Add<EffectPlayer>();
    player->Loop = loop;
    player->Length = Length;
    player->File = Name;
    Build(Root, object, *player);
    return player;
}

// Works depth first, so a parent comes before its children in player.Parts. Transforms are local,
// because the object of a node becomes the parent of its children's objects.
void EffectScene::Build(const std::shared_ptr<const Node>& node, const Ref<SceneObject>& parent,
                        EffectPlayer& player) {
    const auto object = SceneObject::Create(node->Name, parent);
    object->Layer = EffectPlayer::Layer;
    const auto [rotation, isMirror] = Rot(node->X, node->Y, node->Z);
    EffectPlayer::Part part;
    part.T = object;
    part.Node = node;
    part.Pos = GameData::ToEngine(node->Pos);
    part.Rot = rotation;
    part.Scale = GameData::ToEngine(node->Scale);
    // A rotation cannot express a mirroring, so a negative X scale adds it: (2, 1, 1) becomes (-2,
    // 1, 1).
    if (isMirror) part.Scale.X = -part.Scale.X;
    object->SetLocalPosition(part.Pos);
    object->SetLocalRotation(part.Rot);
    object->SetLocalScale(part.Scale);
    // Fewer than three indices make no triangle. This must come before the part is moved into
    // player.Parts, because AddRenderer still fills in its fields.
    if (!node->Verts.empty() && node->Idx.size() > 2) AddRenderer(*node, part);
    // If several nodes have the same name, the values of the last one built remain.
    if (node->CamVals) Cameras[node->Name] = *node->CamVals;
    player.Parts.push_back(std::move(part));
    // The layer shares ownership of the node, so its emitter definitions live at least as long as
    // the layer.
    if (!node->Emitters.empty()) FxLayer::Attach(object, node, &player);
    for (const auto& child : node->Children) Build(child, object, player);
}

void EffectScene::AddRenderer(const Node& node, EffectPlayer::Part& part) const {
    Asset<Mesh> shape;
    // A node with UvKeys gets a new mesh at each spawn, so that changes to its texture coordinates
    // do not reach other spawns. Other nodes build their mesh once and keep it for later spawns.
    if (node.UvKeys && !node.Uv.empty()) {
        shape = part.Mesh = BuildMesh(node);
        part.UvBuf.resize(node.Uv.size());
    } else {
        if (!node.SharedMesh) node.SharedMesh = BuildMesh(node);
        shape = node.SharedMesh;
    }
    const EffectFlags& flags = EffectFlags::Current();
    // The usual pairs are 5/2, which adds, and 5/6, which blends by alpha. A pair such as 2/2 is
    // custom if PcMeshBlend is set.
    const bool isUsual = node.Src == srcAlpha && (node.Dst == one || node.Dst == invSrcAlpha);
    const bool isCustom = flags.PcMeshBlend && node.Src != 0 && !isUsual;
    const bool culls = flags.PcBackFace && node.BackMode == 3;
    int src = srcAlpha;
    int dst = node.Additive ? one : invSrcAlpha;
    // A source factor of 0 means that the node names no blending, so the pair chosen by Additive
    // stays, even if back faces are culled.
    if ((isCustom || culls) && node.Src != 0) {
        src = node.Src;
        dst = node.Dst;
    }
    const auto texture = TextureIn(node.Texture, _texDir);
    part.Mat = Mats::FxMesh(src, dst, culls, !(isCustom || culls), texture);
    // FxMesh can return no material. SharedMat records which case applies: a material from FxMesh
    // is left unchanged here, while the fallback below is given its texture and tint.
    part.SharedMat = bool(part.Mat);
    if (!part.Mat) {
        constexpr int ownBlending = 129;
        part.Mat = isCustom || culls ? Mats::Fx(ownBlending, src, dst)
                   : node.Additive   ? Mats::FxAdd()
                                     : Mats::FxAlpha();
        if (culls) part.Mat->Set("_Cull", 2);
        part.Mat->SetMainTexture(texture);
        part.Mat->Set("_TintColor", EffectPlayer::Rest);
    }
    part.R = part.T->Add<MeshRenderer>(shape, part.Mat);
    part.R->CastsShadow = part.R->ReceivesShadow = false;
}

Asset<Mesh> EffectScene::BuildMesh(const Node& node) {
    const auto mesh = Make<Mesh>(node.Name);
    std::vector<Vec3> positions;
    for (const Vec3& vertex : node.Verts) positions.push_back(GameData::ToEngine(vertex));
    mesh->SetPositions(positions);
    if (!node.Uv.empty()) mesh->SetUv0(UvToEngine(node.Uv));
    if (!node.Uv2.empty()) mesh->SetUv1(UvToEngine(node.Uv2));
    if (!node.Textures.empty()) {
        // Clearing out dead entries before adding one keeps the list from growing with each effect
        // that is loaded and released.
        std::erase_if(TexturedMeshes(), [](const TexturedMesh& entry) { return !entry.Shape; });
        TexturedMeshes().push_back({mesh, node.Textures});
    }
    if (!node.Colors.empty()) {
        std::vector<Colour32> colours;
        for (const std::uint32_t c : node.Colors) {
            // The file packs a colour with alpha in the top byte: 0x80FF4020 has red FF, green 40,
            // blue 20 and alpha 80.
            const auto part = [c](int shift) { return static_cast<std::uint8_t>(c >> shift); };
            colours.push_back({part(16), part(8), part(0), part(24)});
        }
        mesh->SetColours(colours);
    }
    const bool hasBothSides = node.TwoSided && !EffectFlags::Current().PcBackFace;
    std::vector<std::uint32_t> triangles;
    // One or two leftover indices are ignored: 7 indices give 2 triangles. Adding 2 to i, rather
    // than subtracting it from the unsigned size, avoids a wrap below zero.
    for (std::size_t i = 0; i + 2 < node.Idx.size(); i += 3) {
        const auto corner = [&](std::size_t n) { return static_cast<std::uint32_t>(node.Idx[i + n]); };
        // Swaps two corners, which reverses the winding of the file. For a two-sided node, the
        // second triangle keeps the file's winding and so faces the other way.
        triangles.insert(triangles.end(), {corner(0), corner(2), corner(1)});
        if (hasBothSides) triangles.insert(triangles.end(), {corner(0), corner(1), corner(2)});
    }
    mesh->SetTriangles(triangles);
    mesh->ComputeBounds();
    return mesh;
}

// Returns an empty list for a mesh whose node named no textures, since BuildMesh does not enter
// such a mesh.
std::vector<std::string> EffectScene::MeshTextures(const Asset<Mesh>& mesh) {
    const auto found = std::ranges::find(TexturedMeshes(), Ref<Mesh>(mesh), &TexturedMesh::Shape);
    return found == TexturedMeshes().end() ? std::vector<std::string>() : found->Textures;
}

}  // namespace Velmora::World
