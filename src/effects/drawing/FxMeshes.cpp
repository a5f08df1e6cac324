// The meshes of the renderer: the triangles of nodes, drawn as the node and its parents define.
#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <tuple>

#include "base/Log.h"
#include "data/StartWords.h"
#include "effects/drawing/DrawGroups.h"
#include "effects/drawing/FxRenderer.h"
#include "platform/core/Time.h"
#include "platform/device/Device.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

namespace {

// The start words are read once, when Get is first called, so they must be known before the first
// mesh is drawn.
struct Switches {
    bool AreMeshesDim = StartWords::Has("-fxmeshtf50");
    bool SpeedTintSetsAlpha = StartWords::Has("-speedalphaold");
    bool LogsDraws = StartWords::Has("-perfreport");
    bool UsesInstancing = Device::HasInstancing && !StartWords::Has("-nofxinst");

    static const Switches& Get() {
        static const Switches switches;
        return switches;
    }
};

// Returns the closest node that has a certain property, starting with the node itself and going up to the
// root, or null.
template <class T> const FxNode* Nearest(const FxNode& node, std::shared_ptr<const T> FxNodeDef::*property) {
    // Each property is searched for on its own, so one draw may take its blending from a parent
    // and its texture from the node itself.
    const FxNode* holder = &node;
    while (holder && !((*holder->Definition).*property)) holder = holder->Parent;
    return holder;
}

// The rows of the matrix that transforms texture coordinates.
struct UvRows {
    // The first two numbers of a row are factors for u and v, and the third is added. These
    // defaults keep u and turn v into 1 - v.
    Vec4 U{1, 0, 0, 0}, V{0, -1, 1, 0};
};
UvRows UvRowsOf(const FxNode& node) {
    // One slot without a value is enough to ignore all the others and use the default rows.
    if (!std::ranges::all_of(node.Uv, [](const auto& slot) { return slot.has_value(); })) return {};
    const auto value = [&](std::size_t i) { return node.Uv[i]->Value; };
    const float offsetU = value(0);
    const float offsetV = value(1);
    const float tilingU = value(2);
    const float tilingV = value(3);
    const float c = std::cos(value(4));
    const float s = std::sin(value(4));
    // Tiling and rotation work around the centre of the texture, hence the halves. With a tiling
    // of 2, no offset and no rotation, u becomes 2u - 0.5, which leaves 0.5 where it is.
    return {{tilingU * c, -(s * tilingV),
             (tilingU * ((-0.5f - offsetU) * c) + 0.5f) - tilingV * ((-0.5f - offsetV) * s), 0},
            {tilingU * s, tilingV * c,
             (tilingV * ((-0.5f - offsetV) * c) - (0.5f - tilingU * ((-0.5f - offsetU) * s))) + 1, 0}};
}

// Swaps the second and third axes of both the input and the result, so a shift by (1, 2, 3)
// becomes one by (1, 3, 2). The two swaps cancel out in the determinant, so its sign still tells
// whether the node is mirrored.
Mat4 ToEngine(const Mat34& m) {
    return {{m[0], m[8], m[4], 0, m[2], m[10], m[6], 0, m[1], m[9], m[5], 0, m[3], m[11], m[7], 1}};
}

// Later steps override earlier ones: a speed tint replaces the grey, and TestTf replaces the
// colour of both but keeps the alpha.
Vec4 TintOf(const FxNode& node, const FxNode* textureNode) {
    const bool hasAlpha = textureNode && textureNode->Alpha;
    const float alpha = hasAlpha ? std::clamp(textureNode->Alpha->Value, 0.0f, 1.0f) : 1;
    const float grey = Switches::Get().AreMeshesDim ? 80.0f / 255 : 1;
    Vec4 tint{grey, grey, grey, alpha};
    if (node.HasSpeedTint) {
        // Red is in bits 16 to 23, green in 8 to 15 and blue in 0 to 7, so 0xFF8000 gives about
        // (1, 0.5, 0).
        const auto part = [&](int bit) { return static_cast<float>(node.SpeedTint >> bit & 255) / 255; };
        const bool keepsAlpha = hasAlpha && !Switches::Get().SpeedTintSetsAlpha;
        tint = {part(16), part(8), part(0), keepsAlpha ? alpha : node.SpeedTintAlpha};
    }
    if (FxRenderer::TestTf >= 0) tint.X = tint.Y = tint.Z = FxRenderer::TestTf / 255;
    return tint;
}

// Returns whether FxRenderer::InstFilter allows to draw equal meshes of this size together.
bool MayBeDrawnTogether(int vertexCount) {
    switch (FxRenderer::InstFilter) {
        case -1: return true;
        case 1: return vertexCount <= 8;
        case 2: return vertexCount > 8 && vertexCount <= 100;
        case 3: return vertexCount > 100;
        default: return false;
    }
}

}  // namespace

// Collects all that one mesh needs to be drawn, or returns nothing if there is no material for its
// state. Without an alpha property, the mesh is blended by its source alpha and not alpha tested.
std::optional<FxRenderer::MeshDraw> FxRenderer::DrawFor(const FxNode& node, const MeshAsset& mesh) const {
    const FxNode* alphaNode = Nearest(node, &FxNodeDef::Alpha);
    const FxNode* backNode = Nearest(node, &FxNodeDef::BackFaces);
    const FxNode* depthNode = Nearest(node, &FxNodeDef::Depth);
    const FxNode* textureNode = Nearest(node, &FxNodeDef::Texture);

    const FxAlphaDef* alpha = alphaNode ? alphaNode->Definition->Alpha.get() : nullptr;
    const bool blends = !alpha || alpha->Blends;
    const int source = alpha ? static_cast<int>(alpha->SourceFactor) : SourceAlpha;
    const int destination = alpha ? static_cast<int>(alpha->DestinationFactor) : InverseSourceAlpha;
    constexpr std::uint32_t cullsBackFaces = 3;
    const Cull cull =
        backNode && backNode->Definition->BackFaces->Mode == cullsBackFaces ? Cull::Back : Cull::Off;
    // On the root of an effect, the property is ignored.
    const bool writesDepth = depthNode && depthNode->Parent && depthNode->Definition->Depth->WritesDepth;
    const MaterialAsset state = StateMaterial(blends, source, destination, 1, cull, writesDepth);
    if (!state) return std::nullopt;

    const auto texture = textureNode ? Texture(textureNode->Definition->Texture->File).Texture : nullptr;
    const UvRows uv = UvRowsOf(textureNode ? *textureNode : node);
    // -1 stands for no alpha test.
    const float alphaReference =
        alpha && alpha->TestsAlpha ? static_cast<float>(alpha->AlphaReference) / 255 : -1;
    // Order matters as soon as a draw weakens what is behind it or writes depth. The condition on
    // alphaReference also ensures that all draws of a larger group have -1 there, which
    // DrawTogether needs because it passes on only the first one's value.
    const bool isAdditive = blends && destination == One && (source == SourceAlpha || source == One) &&
                            cull == Cull::Off && alphaReference < 0 && !writesDepth;
    // Without a texture, plain white leaves the colour to the tint.
    return MeshDraw{.Mesh = mesh,
                    .ToWorld = ToEngine(node.ToWorld),
                    .Material = TexturedMaterial(state, texture ? texture : Texture2D::White()),
                    .Tint = TintOf(node, textureNode),
                    .AlphaReference = alphaReference,
                    .UvRowU = uv.U,
                    .UvRowV = uv.V,
                    .IsAdditive = isAdditive};
}

void FxRenderer::DrawMeshes() {
    for (const ShownMesh& shown : Meshes) {
        if (IsSkipped(shown.Node->Definition->Name) || IsSkipped("#mesh")) continue;
        if (auto draw = DrawFor(*shown.Node, shown.Mesh)) _meshDraws.push_back(std::move(*draw));
    }
    // Counts the draws before the tiny meshes are removed and before grouping, so the number can
    // be higher than that of the draws made.
    if (Switches::Get().LogsDraws && Time::FrameNumber() % 300 == 0)
        Log::Info(fmt::format("fxpc draws: meshes {} particles {} list54 {}", _meshDraws.size(), _quadCount,
                              ParticleLayers.size()));
    // Removes meshes that are scaled to nothing.
    std::erase_if(_meshDraws,
                  [](const MeshDraw& draw) { return std::abs(draw.ToWorld.Determinant()) < 1e-7f; });
    // Also empties _meshDraws, so that the next call starts with none.
    ForEachGroup(
        _meshDraws,
        [](const MeshDraw& draw) {
            // Mirroring reverses the winding of the triangles, so mirrored and plain meshes do not
            // share a group.
            const bool isMirrored = draw.ToWorld.Determinant() < 0;
            return std::tuple(draw.Material.Id(), draw.Mesh.Id(), isMirrored);
        },
        [this](std::span<const MeshDraw> group) { DrawGroup(group); });
}

// Splits a group into portions: 1200 equal meshes become draws of 500, 500 and 200, or 1200 single
// ones if they may not be drawn together. A group is never empty and has one mesh throughout, so
// its first draw can speak for all.
void FxRenderer::DrawGroup(std::span<const MeshDraw> group) {
    constexpr std::size_t mostTogether = 500;
    const bool together = Switches::Get().UsesInstancing && MayBeDrawnTogether(group[0].Mesh->VertexCount());
    while (!group.empty()) {
        const std::size_t count = std::min(together ? mostTogether : 1, group.size());
        DrawTogether(group.first(count));
        group = group.subspan(count);
    }
}

// Entry i of all four lists belongs to the same draw. Mesh, material and alpha reference come from
// the first draw, so they must be equal in all of them. The lists are members so that their memory
// is used again.
void FxRenderer::DrawTogether(std::span<const MeshDraw> draws) {
    _matrices.clear();
    _tints.clear();
    _uvRowsU.clear();
    _uvRowsV.clear();
    for (const MeshDraw& draw : draws) {
        _matrices.push_back(draw.ToWorld);
        _tints.push_back(draw.Tint);
        _uvRowsU.push_back(draw.UvRowU);
        _uvRowsV.push_back(draw.UvRowV);
    }
    _inputs.Set(Input::Tint, std::span<const Vec4>(_tints));
    _inputs.Set(Input::UvRowU, std::span<const Vec4>(_uvRowsU));
    _inputs.Set(Input::UvRowV, std::span<const Vec4>(_uvRowsV));
    Record(draws[0].Mesh, 0, draws[0].Material, _matrices, 0, draws[0].AlphaReference);
}

}  // namespace Velmora::World::FxPcSys
