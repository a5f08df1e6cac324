// The renderer's meshes: each node's triangles with what it and its parents say about how they are drawn.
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

struct Words {
    bool IsDim = StartWords::Has("-fxmeshtf50");
    bool TintSetsAlpha = StartWords::Has("-speedalphaold");
    bool Reports = StartWords::Has("-perfreport");
    bool Instances = Device::HasInstancing && !StartWords::Has("-nofxinst");
};
const Words& TheWords() {
    static const Words words;
    return words;
}

constexpr std::size_t MaxInst = 500;
constexpr int one = 2, srcAlpha = 5, invSrcAlpha = 6;  // blend factors

// The node itself or the nearest one above it that has such a definition.
template <class T>
const FxNode* Nearest(const FxNode& node, std::shared_ptr<const T> FxNodeDef::*definition) {
    const FxNode* holder = &node;
    while (holder && !((*holder->D).*definition)) holder = holder->Parent;
    return holder;
}

struct UvRows {
    Vec4 U{1, 0, 0, 0}, V{0, -1, 1, 0};
};
UvRows UvMatrixV(const FxNode& node) {
    if (!std::ranges::all_of(node.Uv40, [](const auto& slot) { return slot.has_value(); })) return {};
    const auto value = [&](std::size_t i) { return node.Uv40[i]->V48; };
    const float uo = value(0), vo = value(1), su = value(2), sv = value(3);
    const float c = std::cos(value(4)), s = std::sin(value(4));
    return {{su * c, -(s * sv), (su * ((-0.5f - uo) * c) + 0.5f) - sv * ((-0.5f - vo) * s), 0},
            {su * s, sv * c, (sv * ((-0.5f - vo) * c) - (0.5f - su * ((-0.5f - uo) * s))) + 1, 0}};
}

Mat4 ToEngine(const Mat34& m) {
    return {{m[0], m[8], m[4], 0, m[2], m[10], m[6], 0, m[1], m[9], m[5], 0, m[3], m[11], m[7], 1}};
}

Vec4 TintOf(const FxNode& node, const FxNode* textureNode) {
    const bool hasAlpha = textureNode && textureNode->Alpha15C;
    const float alpha = hasAlpha ? std::clamp(textureNode->Alpha15C->V48, 0.0f, 1.0f) : 1;
    const float grey = TheWords().IsDim ? 80.0f / 255 : 1;
    Vec4 tint{grey, grey, grey, alpha};
    if (node.HasSpeedTint) {
        const auto part = [&](int bit) { return static_cast<float>(node.Tint17C >> bit & 255) / 255; };
        tint = {part(16), part(8), part(0), hasAlpha && !TheWords().TintSetsAlpha ? alpha : node.Tint158};
    }
    if (FxRenderer::TestTf >= 0) tint.X = tint.Y = tint.Z = FxRenderer::TestTf / 255;
    return tint;
}

}  // namespace

std::optional<FxRenderer::MeshDraw> FxRenderer::DrawOf(const FxNode& node, const MeshAsset& mesh) const {
    const FxNode *alphaNode = Nearest(node, &FxNodeDef::Alpha), *backNode = Nearest(node, &FxNodeDef::Back),
                 *depthNode = Nearest(node, &FxNodeDef::ZBuf),
                 *textureNode = Nearest(node, &FxNodeDef::TexC0);
    const FxAlphaDef* alpha = alphaNode ? alphaNode->D->Alpha.get() : nullptr;
    const bool blends = !alpha || alpha->Blend0C;
    const int src = alpha ? static_cast<int>(alpha->Src10) : srcAlpha,
              dst = alpha ? static_cast<int>(alpha->Dst14) : invSrcAlpha;
    constexpr std::uint32_t frontOnly = 3;
    const Cull cull = backNode && backNode->D->Back->Mode0C == frontOnly ? Cull::Back : Cull::Off;
    const bool writesDepth = depthNode && depthNode->Parent && depthNode->D->ZBuf->Write10;
    const MaterialAsset state = Mat(blends, src, dst, 1, cull, writesDepth);
    if (!state) return std::nullopt;

    const auto texture = textureNode ? Texture(textureNode->D->TexC0->File).Texture : nullptr;
    const UvRows uv = UvMatrixV(textureNode ? *textureNode : node);
    const float reference = alpha && alpha->Test18 ? static_cast<float>(alpha->Ref20) / 255 : -1;
    return MeshDraw{.M = mesh,
                    .W = ToEngine(node.W108),
                    .Mat = MatTex(state, texture ? texture : Texture2D::White()),
                    .Tint = TintOf(node, textureNode),
                    .AlphaReference = reference,
                    .U = uv.U,
                    .V = uv.V,
                    .Add = blends && dst == one && (src == srcAlpha || src == one) && cull == Cull::Off &&
                           reference < 0 && !writesDepth};
}

void FxRenderer::DrawMeshes() {
    for (const ShownMesh& shown : Meshes) {
        if (Skipped(shown.Node->D->Name) || Skipped("#mesh")) continue;
        if (auto draw = DrawOf(*shown.Node, shown.Mesh)) _draw.push_back(std::move(*draw));
    }
    DrawCollected();
}

void FxRenderer::DrawCollected() {
    if (TheWords().Reports && Time::FrameNumber() % 300 == 0)
        Log::Info(
            fmt::format("fxpc draws: meshes {} particles {} list54 {}", _draw.size(), _quads, List54.size()));
    // What is scaled to nothing.
    std::erase_if(_draw, [](const MeshDraw& draw) { return std::abs(draw.W.Determinant()) < 1e-7f; });
    ForEachGroup(
        _draw,
        [](const MeshDraw& draw) { return std::tuple(draw.Mat.Id(), draw.M.Id(), draw.W.Determinant() < 0); },
        [this](std::span<const MeshDraw> group) { DrawGroup(group); });
}

bool FxRenderer::InstOk(int vertices) {
    switch (InstFilter) {
        case -1: return true;
        case 1: return vertices <= 8;
        case 2: return vertices > 8 && vertices <= 100;
        case 3: return vertices > 100;
        default: return false;
    }
}

// All of one material and mesh.
void FxRenderer::DrawGroup(std::span<const MeshDraw> group) {
    const bool together = TheWords().Instances && InstOk(group[0].M->VertexCount());
    const std::size_t atOnce = together ? MaxInst : 1;
    for (; !group.empty(); group = group.subspan(std::min(atOnce, group.size())))
        Inst(group.first(std::min(atOnce, group.size())));
}

void FxRenderer::Inst(std::span<const MeshDraw> group) {
    _im.clear(), _itf.clear(), _iu.clear(), _iv.clear();
    for (const MeshDraw& draw : group) {
        _im.push_back(draw.W);
        _itf.push_back(draw.Tint);
        _iu.push_back(draw.U), _iv.push_back(draw.V);
    }
    _mpb.Set(TF, std::span<const Vec4>(_itf));
    _mpb.Set(UvU, std::span<const Vec4>(_iu));
    _mpb.Set(UvV, std::span<const Vec4>(_iv));
    Record(group[0].M, 0, group[0].Mat, _im, 0, group[0].AlphaReference);
}

}  // namespace Velmora::World::FxPcSys
