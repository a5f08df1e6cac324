// The particles of the renderer: squares in one mesh, with as few draws as their order allows.
#include <algorithm>
#include <cmath>
#include <utility>

#include "effects/drawing/DrawGroups.h"
#include "effects/drawing/FxRenderer.h"
#include "formats/Mats.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

namespace {

// Multiplies two colours byte by byte; 255 stands for 1.
std::uint32_t Modulate(std::uint32_t a, std::uint32_t b) {
    // Each product is at most 255 after the division, so it cannot spill into the next byte. 200
    // and 128 give 100, as fractions are cut off.
    std::uint32_t product = 0;
    for (int shift = 0; shift < 32; shift += 8)
        product |= (a >> shift & 255) * (b >> shift & 255) / 255 << shift;
    return product;
}

// Interpolates between the two keys around a time in thousandths of the life. The keys must be
// sorted by time. With U of 0 at 200 and 1 at 600, a time of 300 gives 0.25.
Vec2 UvAt(const std::vector<FxEmitterDef::UvKey>& keys, std::uint32_t partOfLife) {
    const auto time = static_cast<float>(partOfLife);
    if (keys.empty()) return {};
    if (time <= keys.front().Time) return {keys.front().U, keys.front().V};
    if (time >= keys.back().Time) return {keys.back().U, keys.back().V};
    // The checks above ensure that there is a key on either side. The next key is strictly later
    // than the time, so the division below is never by zero, even if two keys have the same time.
    const auto next = std::ranges::upper_bound(keys, time, {}, &FxEmitterDef::UvKey::Time);
    const auto key = next - 1;
    const float e = (time - key->Time) / (next->Time - key->Time);
    return {key->U + e * (next->U - key->U), key->V + e * (next->V - key->V)};
}

}  // namespace

// Builds the squares of all layers in order, then joins their draws and uploads the result. A
// layer must be updated before its drawn particles are read, and the draws must be joined before
// the upload, which needs their indices.
void FxRenderer::FillParticles() {
    _vertices.clear();
    _quadCount = 0;
    for (FxNode* layer : ParticleLayers) {
        layer->UpdateParticles(Cam.View);
        for (const FxEmitter& emitter : layer->Emitters) {
            const FxEmitterDef& definition = *emitter.Definition;
            if (definition.HasObject || emitter.Drawn().empty()) continue;
            if (IsSkipped(definition.Name) || IsSkipped(layer->Definition->Name) || IsSkipped("#part"))
                continue;
            // Must come before AddQuad, as it stores the current _quadCount as the first square of
            // this emitter.
            ParticleDraw draw = DrawFor(definition);
            if (!draw.Material) continue;
            for (const FxEmitter::Particle* particle : emitter.Drawn())
                if (_quadCount < MostParticles) AddQuad(*particle, definition, layer->LayerTime);
            // MostParticles limits all emitters together, so a late one may get fewer squares than
            // it has particles, or none and then no draw.
            draw.QuadCount = _quadCount - draw.FirstQuad;
            if (draw.QuadCount > 0) _emitterDraws.push_back(std::move(draw));
        }
    }
    JoinParticleDraws();
    UploadParticles();
}

// The highest bit of a Blend byte switches blending on and the lowest four select the operation:
// 0x81 means blending with operation 1. The material of the result is null if there is none for
// this state.
FxRenderer::ParticleDraw FxRenderer::DrawFor(const FxEmitterDef& d) const {
    const bool blends = d.Blend >> 7;
    const int operation = d.Blend & 15;
    const MaterialAsset state =
        StateMaterial(blends, d.SourceFactor, d.DestinationFactor, operation, Cull::Off, false);
    if (!state) return {};
    const SlicedTexture& texture = Texture(d.Texture());
    return {.Material = TexturedMaterial(state, texture.Texture ? texture.Texture : Texture2D::White()),
            .Slices = texture.Depth,
            .IsAdditive = blends && d.DestinationFactor == One &&
                          (d.SourceFactor == SourceAlpha || d.SourceFactor == One) && operation <= 1,
            .FirstQuad = _quadCount,
            .QuadCount = 0,
            .SubMesh = 0};
}

void FxRenderer::AddQuad(const FxEmitter::Particle& p, const FxEmitterDef& d, std::uint32_t layerTime) {
    const std::uint32_t life = p.DiesAt - p.BornAt;
    const std::uint32_t age = layerTime - p.BornAt;
    // From 0 at birth to 1000 at death: a particle born at 1000 that dies at 3000 has 250 at time
    // 1500. The times are unsigned, so layerTime must not be before BornAt.
    const std::uint32_t partOfLife = life ? age * 1000 / life : 0;
    std::uint32_t colour = p.Colour;
    // Colour keys multiply the particle's own colour, including its alpha, whereas alpha keys then
    // replace the alpha altogether.
    if (d.ColourKeys.Count()) colour = Modulate(FxKeysEval::ColourAt(d.ColourKeys, partOfLife, 0), colour);
    if (d.AlphaKeys.Count()) {
        const float alpha = FxKeysEval::FloatAt(d.AlphaKeys, partOfLife) * 255.0f;
        // The keys should give 0 to 1, as only eight bits are left above the shift. 0.5 gives
        // 127.5, which is rounded to 128.
        colour = (colour & 0xFFFFFF) | static_cast<std::uint32_t>(FxMath::RoundHalfToEven(alpha)) << 24;
    }
    // SliceSpeed is the change over the whole life, not per second: from a start of 2 with a speed
    // of 8, half a life leads to slice 6.
    const float slice =
        d.HasSliceAnimation && life
            ? p.SliceSpeed * static_cast<float>(static_cast<double>(age) / life) + p.SliceStart
            : 0;
    const Vec2 shift = UvAt(d.UvKeys, partOfLife);

    Vec3 right = Cam.Right, up = Cam.Up;
    // By default the square faces the camera. The first two cases shorten one of its edges the
    // less it points along X or Z, and the next three use the particle's own axes, so that the
    // square does not turn with the camera.
    switch (d.Alignment) {
        case FxEmitterDef::ScalesWidth: right = right * std::abs(right.X); break;
        case FxEmitterDef::ScalesHeight: up = up * std::abs(up.Z); break;
        case FxEmitterDef::ForwardAndUp:
            right = p.AxisY;
            up = p.AxisZ;
            break;
        case FxEmitterDef::UpAndRight:
            right = p.AxisZ;
            up = p.AxisX;
            break;
        case FxEmitterDef::RightAndForward:
            right = p.AxisX;
            up = p.AxisY;
            break;
        default: break;
    }
    // The factor 0.5 makes x and y half edges, so that corners lie one step to either side of the
    // centre.
    const float c = std::cos(p.Angle) * 0.5f;
    const float s = std::sin(p.Angle) * 0.5f;
    const Vec3 x = (right * c + up * s) * p.Width;
    const Vec3 y = (up * c - right * s) * p.Height;
    // Pivot numbers the points of a 3 by 3 grid on the square. 4 gives (0, 0), which puts the
    // particle's position at the centre, and 0 gives (1, 1), which puts it at a corner.
    const auto pivotX = static_cast<float>(1 - d.Pivot % 3);
    const auto pivotY = static_cast<float>(1 - d.Pivot / 3);
    const float uvLeft = d.UvLeft + shift.X;
    const float uvRight = d.UvRight + shift.X;
    const float uvTop = 1 - (d.UvTop + shift.Y);
    const float uvBottom = 1 - (d.UvBottom + shift.Y);
    const auto byte = [colour](int bit) { return static_cast<std::uint8_t>(colour >> bit); };
    const Colour32 rgba{byte(16), byte(8), byte(0), byte(24)};
    const auto addCorner = [&](float alongX, float alongY, float u, float v) {
        _vertices.push_back({FxCam::ToEngine(p.Position + x * alongX + y * alongY), rgba, {u, v, slice}});
    };
    // The corners go around the square in turn, which AddParticleDraw relies on when it splits the
    // square along the line from corner 0 to corner 2.
    addCorner(pivotX + 1, pivotY + 1, uvLeft, uvTop);
    addCorner(pivotX - 1, pivotY + 1, uvRight, uvTop);
    addCorner(pivotX - 1, pivotY - 1, uvRight, uvBottom);
    addCorner(pivotX + 1, pivotY - 1, uvLeft, uvBottom);
    ++_quadCount;
}

// Sorting moves only the draws. The vertices stay where AddQuad put them, and the indices are
// written in the new order.
void FxRenderer::JoinParticleDraws() {
    _particleDraws.clear();
    _indices.clear();
    ForEachGroup(
        _emitterDraws, [](const ParticleDraw& draw) { return std::pair(draw.Material.Id(), draw.Slices); },
        [this](std::span<const ParticleDraw> group) { AddParticleDraw(group); });
}

// Writes two triangles per square: square 5 has the vertices 20 to 23 and gets the indices 20, 21,
// 22, 20, 22, 23. Squares of one group need not be neighbours among the vertices, as the indices
// bring them together.
void FxRenderer::AddParticleDraw(std::span<const ParticleDraw> group) {
    const std::size_t start = _indices.size();
    for (const ParticleDraw& draw : group)
        for (int quad = draw.FirstQuad; quad < draw.FirstQuad + draw.QuadCount; ++quad)
            for (const std::uint32_t corner : {0u, 1u, 2u, 0u, 2u, 3u})
                _indices.push_back(4 * static_cast<std::uint32_t>(quad) + corner);
    _particleDraws.push_back(group[0]);
    _particleDraws.back().SubMesh = _subMeshes.size();
    _subMeshes.push_back({.IndexStart = static_cast<int>(start),
                          .IndexCount = static_cast<int>(_indices.size() - start),
                          .VertexCount = static_cast<int>(_vertices.size())});
}

// The span points into the vector, so it is valid only until the vector changes.
template <class T> static std::span<const std::uint8_t> BytesOf(const std::vector<T>& values) {
    return {reinterpret_cast<const std::uint8_t*>(values.data()), values.size() * sizeof(T)};
}

void FxRenderer::UploadParticles() {
    // The mesh keeps its old content here, but it is not drawn, because _particleDraws is empty as
    // well.
    if (_quadCount == 0) return;
    if (!_particleMesh) {
        _particleMesh = Make<Mesh>("FxPc quads");
        _particleMesh->IsDynamic = true;
        _particleMesh->Box = NeverCulled;
    }
    // Must match the order and sizes of the fields that AddQuad pushes, as the vertices are copied
    // as raw bytes.
    static constexpr VertexPart layout[] = {
        {VertexField::Position, 3}, {VertexField::Colour, 4, true}, {VertexField::Uv0, 3}};
    _particleMesh->SetVertexLayout(static_cast<int>(_vertices.size()), layout);
    _particleMesh->WriteVertices(0, BytesOf(_vertices));
    _particleMesh->SetIndexLayout(static_cast<int>(_indices.size()), 4);
    _particleMesh->WriteIndices(0, BytesOf(_indices));
    _particleMesh->SetSubMeshes(_subMeshes);
}

void FxRenderer::DrawParticles() {
    // AddQuad has already converted the corners to the engine's space, so no further transform is
    // needed.
    const Mat4 identity;
    constexpr float alphaReference = 2.0f / 255;
    for (const ParticleDraw& draw : _particleDraws)
        Record(_particleMesh, draw.SubMesh, draw.Material, {&identity, 1}, draw.Slices, alphaReference);
}

}  // namespace Velmora::World::FxPcSys
