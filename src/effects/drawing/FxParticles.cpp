// The renderer's particles: quads of one mesh, in as few draws as their order allows.
#include <algorithm>
#include <cmath>
#include <utility>

#include "effects/drawing/DrawGroups.h"
#include "effects/drawing/FxRenderer.h"
#include "formats/Mats.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

namespace {

constexpr int one = 2, srcAlpha = 5;  // blend factors

// Byte by byte, where 255 is 1.
std::uint32_t Modulate(std::uint32_t a, std::uint32_t b) {
    std::uint32_t product = 0;
    for (int shift = 0; shift < 32; shift += 8)
        product |= (a >> shift & 255) * (b >> shift & 255) / 255 << shift;
    return product;
}

Vec2 UvAt(const std::vector<FxEmitterDef::UvKey>& keys, std::uint32_t time) {
    const auto t = static_cast<float>(time);
    if (keys.empty()) return {};
    if (t <= keys.front().T) return {keys.front().U, keys.front().V};
    if (t >= keys.back().T) return {keys.back().U, keys.back().V};
    const auto next = std::ranges::upper_bound(keys, t, {}, &FxEmitterDef::UvKey::T), k = next - 1;
    const float e = (t - k->T) / (next->T - k->T);
    return {k->U + e * (next->U - k->U), k->V + e * (next->V - k->V)};
}

}  // namespace

void FxRenderer::FillDED75B() {
    _v.clear();
    _quads = 0;
    for (FxNode* layer : List54) {
        layer->DE0171(Cam.View);
        for (const FxEmitter& emitter : layer->Emitters) {
            const FxEmitterDef& definition = *emitter.D;
            if (definition.HasObj128 || emitter.Drawn().empty()) continue;
            if (Skipped(definition.Name) || Skipped(layer->D->Name) || Skipped("#part")) continue;
            PDraw range = MakeDraw(definition);
            if (!range.Mat) continue;
            for (const FxP* particle : emitter.Drawn())
                if (_quads < Ring) AddQuad(*particle, definition, layer->T194);
            range.Quads = _quads - range.Quad0;
            if (range.Quads > 0) _ranges.push_back(std::move(range));
        }
    }
    MergeRanges();
    Upload();
}

FxRenderer::PDraw FxRenderer::MakeDraw(const FxEmitterDef& d) const {
    const bool blends = d.BlendEC >> 7;
    const int operation = d.BlendEC & 15;
    const MaterialAsset state = Mat(blends, d.SrcED, d.DstEE, operation, Cull::Off, false);
    if (!state) return {};
    const SlicedTexture& texture = Texture(d.Texture());
    return {.Mat = MatTex(state, texture.Texture ? texture.Texture : Texture2D::White()),
            .Depth = texture.Depth,
            .Add = blends && d.DstEE == one && (d.SrcED == srcAlpha || d.SrcED == one) && operation <= 1,
            .Quad0 = _quads,
            .Quads = 0,
            .SubMesh = 0};
}

void FxRenderer::AddQuad(const FxP& p, const FxEmitterDef& d, std::uint32_t layerTime) {
    const std::uint32_t life = p.p1 - p.p0, age = layerTime - p.p0;
    const std::uint32_t tn = life ? age * 1000 / life : 0;
    std::uint32_t colour = p.p17;
    if (d.ColD4.N()) colour = Modulate(FxKeysEval::DE0AA0(d.ColD4, tn, 0), colour);
    if (d.AlphaE0.N()) {
        const std::int64_t alpha = FxMath::Ftol(FxKeysEval::DE0B6B(d.AlphaE0, tn) * 255.0f);
        colour = (colour & 0xFFFFFF) | static_cast<std::uint32_t>(alpha) << 24;
    }
    const float slice =
        d.HasAni118 && life ? p.p1B * static_cast<float>(static_cast<double>(age) / life) + p.p1A : 0;
    const Vec2 shift = UvAt(d.Uv108, tn);

    Vec3 a0 = Cam.Right, a1 = Cam.Up;
    switch (d.Align11C) {
        case 1: a0 = a0 * std::abs(a0.X); break;
        case 2: a1 = a1 * std::abs(a1.Z); break;
        case 3: a0 = p.p1F, a1 = p.p22; break;
        case 4: a0 = p.p22, a1 = p.p1C; break;
        case 5: a0 = p.p1C, a1 = p.p1F; break;
        default: break;
    }
    const float c = std::cos(p.p14) * 0.5f, s = std::sin(p.p14) * 0.5f;
    const Vec3 x = (a0 * c + a1 * s) * p.pA, y = (a1 * c - a0 * s) * p.pB;
    const auto cx = static_cast<float>(1 - d.Pivot11D % 3), cy = static_cast<float>(1 - d.Pivot11D / 3);
    const float left = d.U0F8 + shift.X, right = d.U1100 + shift.X;
    const float top = 1 - (d.V0FC + shift.Y), bottom = 1 - (d.V1104 + shift.Y);
    const auto byte = [colour](int bit) { return static_cast<std::uint8_t>(colour >> bit); };
    const Colour32 rgba{byte(16), byte(8), byte(0), byte(24)};
    const auto corner = [&](float atX, float atY, float u, float v) {
        _v.push_back({FxCam::U(p.p4 + x * atX + y * atY), rgba, {u, v, slice}});
    };
    corner(cx + 1, cy + 1, left, top);
    corner(cx - 1, cy + 1, right, top);
    corner(cx - 1, cy - 1, right, bottom);
    corner(cx + 1, cy - 1, left, bottom);
    ++_quads;
}

void FxRenderer::MergeRanges() {
    _pdraw.clear();
    _idx.clear();
    ForEachGroup(
        _ranges, [](const PDraw& draw) { return std::pair(draw.Mat.Id(), draw.Depth); },
        [this](std::span<const PDraw> group) { Output(group); });
}

void FxRenderer::Output(std::span<const PDraw> ranges) {
    const std::size_t start = _idx.size();
    for (const PDraw& range : ranges)
        for (int quad = range.Quad0; quad < range.Quad0 + range.Quads; ++quad)
            for (const std::uint32_t corner : {0u, 1u, 2u, 0u, 2u, 3u})
                _idx.push_back(4 * static_cast<std::uint32_t>(quad) + corner);
    _pdraw.push_back(ranges[0]);
    _pdraw.back().SubMesh = _subs.size();
    _subs.push_back({.IndexStart = static_cast<int>(start),
                     .IndexCount = static_cast<int>(_idx.size() - start),
                     .VertexCount = static_cast<int>(_v.size())});
}

template <class T> static std::span<const std::uint8_t> BytesOf(const std::vector<T>& values) {
    return {reinterpret_cast<const std::uint8_t*>(values.data()), values.size() * sizeof(T)};
}

void FxRenderer::Upload() {
    if (_quads == 0) return;
    if (!_mesh) {
        _mesh = Make<Mesh>("FxPc quads");
        _mesh->IsDynamic = true;
        _mesh->Box = Everywhere;
    }
    static constexpr VertexPart layout[] = {
        {VertexField::Position, 3}, {VertexField::Colour, 4, true}, {VertexField::Uv0, 3}};
    _mesh->SetVertexLayout(static_cast<int>(_v.size()), layout);
    _mesh->WriteVertices(0, BytesOf(_v));
    _mesh->SetIndexLayout(static_cast<int>(_idx.size()), 4);
    _mesh->WriteIndices(0, BytesOf(_idx));
    _mesh->SetSubMeshes(_subs);
}

void FxRenderer::PassDEF8C2() {
    const Mat4 place;
    constexpr float alphaReference = 2.0f / 255;
    for (const PDraw& draw : _pdraw)
        Record(_mesh, draw.SubMesh, draw.Mat, {&place, 1}, draw.Depth, alphaReference);
}

}  // namespace Velmora::World::FxPcSys
