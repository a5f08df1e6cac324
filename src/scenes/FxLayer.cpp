/*
 * Creates the particles of a node's emitters and draws them as quads whose corners are computed on
 * the CPU. OnFirstActive gives each emitter a mesh, a material and an object of its own. After
 * that, LateUpdate emits the bursts that are due, removes dead particles and rebuilds the meshes.
 * A particle keeps its state at birth, and AddQuad derives its place, size and colour from its
 * age, so the frame rate does not change its path. The lists of quads and vertices are shared by
 * the emitters, so UpdateMesh must clear them before it fills them.
 */
#include "scenes/FxLayer.h"

#include <fmt/format.h>

#include <climits>
#include <numbers>

#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Random.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "formats/effects/FxDefs.h"
#include "platform/core/Perf.h"
#include "platform/drawing/Camera.h"
#include "scenes/EffectFlags.h"
#include "scenes/SlicedTexture.h"

namespace Velmora::World {

using namespace Platform;

// ---- Emitters

Asset<Texture2D> FxLayer::Texture(const std::string& name, int& depth) {
    // The depth is passed on even if the white texture takes the place of a missing one.
    const SlicedTexture& sliced = SlicedTexture::Load(name);
    depth = sliced.Depth;
    return sliced.Texture ? sliced.Texture : Texture2D::White();
}

void FxLayer::OnFirstActive() {
    for (const FxEmitter& definition : _node->Emitters) {
        // The emitter points into the node's list of definitions, so that list must stay unchanged
        // while the layer exists.
        Emitter emitter{.Definition = &definition, .NextBurst = static_cast<float>(_node->LayerStart)};
        emitter.Mesh = Make<Mesh>("fx emitter");
        emitter.Mesh->IsDynamic = true;
        emitter.Mat = Mats::Fx(definition.Blend, definition.Src, definition.Dst);
        emitter.Mat->SetMainTexture(Texture(definition.Texture, emitter.Slices));
        emitter.Mat->Set("_TintColor", EffectPlayer::Rest);
        // Without blending, AddQuad picks a single slice through the texture coordinates instead.
        emitter.BlendsSlices =
            EffectFlags::Current().PcVolLerp && emitter.Slices > 1 && emitter.Mat->Has("_VolDepth");
        if (emitter.BlendsSlices) emitter.Mat->Set("_VolDepth", emitter.Slices);
        // The vertices are in world space, so the object gets no parent here. SetVisible and
        // OnDestroyed therefore have to pass on what happens to the layer.
        emitter.Object = SceneObject::Create("fx emitter");
        emitter.Object->Layer = EffectPlayer::Layer;
        const auto renderer = emitter.Object->Add<MeshRenderer>(emitter.Mesh, emitter.Mat);
        renderer->CastsShadow = renderer->ReceivesShadow = false;
        emitter.LogName = fmt::format("{}/{}#{}", Player ? Player->File : "", _node->Name, _emitters.size());
        emitter.IsLogged = EffectPlayer::FxLogMatch(emitter.LogName);
        if (emitter.IsLogged) Log::Info("FXEMIT " + Describe(emitter));
        _emitters.push_back(std::move(emitter));
    }
}

void FxLayer::SetVisible(bool isVisible) {
    for (const Emitter& emitter : _emitters)
        if (emitter.Object) emitter.Object->SetActive(isVisible);
}

void FxLayer::OnDestroyed() {
    for (const Emitter& emitter : _emitters) Destroy(emitter.Object);
}

// Brings the emitters back to their state before the first burst. Their meshes keep the old quads
// until UpdateMesh runs.
void FxLayer::Restart() {
    for (Emitter& emitter : _emitters) {
        emitter.Particles.clear();
        emitter.Bursts = 0;
        emitter.NextPoint = 0;
        emitter.NextLogTime = 0;
        emitter.NextBurst = static_cast<float>(_node->LayerStart);
    }
    _lastTime = -1;
}

// ---- Each frame

void FxLayer::LateUpdate() {
    static int id = -1;
    const Perf::Sample sample(id, "FxLayer", Profiler::LateSuffix);
    if (!Player) return;
    const float time = Player->TimeMs();
    // Time runs backwards when the player starts again. Without a restart, the old burst count and
    // the late NextBurst would hold back new particles.
    if (time < _lastTime) Restart();
    _lastTime = time;
    const auto camera = Camera::Main();
    if (!camera) return;
    const FrameView view = ViewAt(time, *camera->Object());
    const bool isEmitting =
        time >= static_cast<float>(_node->LayerStart) && time <= static_cast<float>(_node->LayerEnd);
    for (Emitter& emitter : _emitters) {
        if (isEmitting) Emit(emitter, time);
        // Emitting comes first and drawing last, so AddQuad sees new particles in their first
        // frame and no dead ones. After LayerEnd, particles that are still alive live on until
        // their death.
        std::erase_if(emitter.Particles, [time](const FxParticle& p) { return time >= p.Death; });
        if (emitter.IsLogged) LogState(emitter, view, isEmitting);
        UpdateMesh(emitter, view);
    }
}

// Makes up for all bursts since the last frame, each at its own time. With an Interval of 10 and
// no random part, a NextBurst of 100 and a time of 133 give bursts at 100, 110, 120 and 130.
void FxLayer::Emit(Emitter& emitter, float time) const {
    // An emitter may have no time between its bursts, or particles that die at once. It must not stop the
    // game, so there is a limit to the work in one frame, and the next frame continues. If this many
    // particles are alive, further bursts are counted, but create none.
    constexpr std::size_t most = 10'000;
    std::size_t work = 0;
    const FxEmitter& e = *emitter.Definition;
    const SceneObject& layer = *Object();
    const float longestLife = static_cast<float>(e.Life) + static_cast<float>(std::max(e.LifeRand, 0));
    for (; time >= emitter.NextBurst && emitter.Bursts < e.MaxEmits && work < most; ++emitter.Bursts) {
        // After a long gap, old bursts are counted without creating particles. With a Life of 500
        // and a LifeRand of 200, a burst at 1000 is skipped from 1700 on.
        const bool areAllDead = emitter.NextBurst + longestLife <= time;
        for (int i = 0; i < e.Count && !areAllDead && emitter.Particles.size() < most && work < most;
             ++i, ++work) {
            FxParticle p = FxParticle::Spawn(e, emitter.NextBurst, emitter.NextPoint);
            // Particles that are dead already still count as work, because `continue` runs the
            // loop's increments.
            if (p.Death <= time) continue;
            // These particles are moved to world space once, at birth, so they stay behind when
            // the layer moves. AddQuad tests the same condition to know in which space Start and
            // Velocity are.
            if (e.World && _node->LayerWorld) {
                p.Start = layer.PointToWorld(GameData::ToEngine(p.Start));
                p.Velocity = layer.VectorToWorld(GameData::ToEngine(p.Velocity));
            }
            emitter.Particles.push_back(p);
        }
        // The limit keeps the addition of 1 from overflowing.
        const int pause = e.IntervalRand < 1 ? 0 : Random::Below(std::min(e.IntervalRand, INT_MAX - 1) + 1);
        const float next = emitter.NextBurst + static_cast<float>(e.Interval) + static_cast<float>(pause);
        // Besides an interval of 0, this catches times so large that a float loses the addition:
        // 16777216 + 1 stays 16777216. Counting such bursts as work ensures that the loop ends.
        const bool isAtSameTime = !(next > emitter.NextBurst);
        work += isAtSameTime;
        emitter.NextBurst = next;
    }
}

FxLayer::FrameView FxLayer::ViewAt(float time, const SceneObject& camera) const {
    const auto start = static_cast<float>(_node->LayerStart);
    const float span = static_cast<float>(_node->LayerEnd) - start;
    // Progress is in thousandths of the layer's time: from 200 to 1200, a time of 700 gives 500.
    // Spans below 2 count as 1, which avoids a division by zero.
    const float progress = std::clamp((time - start) * 1000 / (span < 2 ? 1 : span), 0.0f, 1000.0f);
    FrameView view{
        .Time = time, .LayerColour = _node->LayerColor.At(progress), .LayerToWorld = Object()->ToWorld()};
    view.LayerColour.A = _node->LayerAlpha.At(progress);
    view.LayerRotation = Object()->Rotation();
    // Only the X axis counts, and its sign is dropped, so a mirrored layer does not turn the quads
    // over.
    view.LayerScale = std::abs(Object()->WorldScale().X);
    const Quat rotation = camera.Rotation();
    view.CameraPosition = camera.Position();
    view.CameraRight = rotation * Vec3::Right();
    view.CameraUp = rotation * Vec3::Up();
    view.CameraForward = rotation * Vec3::Forward();
    return view;
}

void FxLayer::UpdateMesh(Emitter& emitter, const FrameView& view) {
    _quads.clear();
    _order.clear();
    for (const FxParticle& particle : emitter.Particles) AddQuad(emitter, particle, view);
    // Keys are negative distances, so the farthest quad comes first: 9 before 5, as -9 < -5. Equal
    // distances keep the order of the particles.
    if (EffectFlags::Current().PcSort) std::sort(_order.begin(), _order.end());
    _positions.clear();
    _colours.clear();
    _uv.clear();
    _triangles.clear();
    for (const auto& [sortKey, index] : _order) {
        const Quad& quad = _quads[index];
        const auto first = static_cast<std::uint32_t>(_positions.size());
        _positions.insert(_positions.end(), std::begin(quad.Corners), std::end(quad.Corners));
        _colours.insert(_colours.end(), 4, quad.Colour);
        _uv.insert(_uv.end(), {{quad.Left, 0, quad.AnimationPosition},
                               {quad.Right, 0, quad.AnimationPosition},
                               {quad.Right, 1, quad.AnimationPosition},
                               {quad.Left, 1, quad.AnimationPosition}});
        // The indices rely on the order of the corners in AddQuad. The second quad starts at 4 and
        // gets 4, 6, 5 and 4, 7, 6.
        for (const std::uint32_t corner : {0, 2, 1, 0, 3, 2}) _triangles.push_back(first + corner);
    }
    // A mesh that still has vertices must go on to be cleared, or the last dead particles would
    // stay visible.
    if (_order.empty() && emitter.Mesh->VertexCount() == 0) return;
    emitter.Mesh->Clear();
    emitter.Mesh->SetPositions(_positions);
    emitter.Mesh->SetColours(_colours);
    emitter.Mesh->SetUv0(_uv);
    emitter.Mesh->SetTriangles(_triangles);
    emitter.Mesh->Box = {view.LayerToWorld.Translation(), {100, 100, 100}};
}

void FxLayer::AddQuad(const Emitter& emitter, const FxParticle& p, const FrameView& view) {
    const FxEmitter& e = *emitter.Definition;
    const EffectFlags& flags = EffectFlags::Current();
    const float age = view.Time - p.Birth;
    const float seconds = age * 0.001f;

    // The particle's position and velocity in world space.
    const auto engine = [](const Vec3& v) { return GameData::ToEngine(v); };
    Vec3 position, velocity;
    // Start and Velocity are in world space here, but Accel and Offset are still in game axes and
    // must be converted. The layer's rotation does not affect them.
    if (e.World && _node->LayerWorld) {
        position =
            p.Start + p.Velocity * seconds + engine(e.Accel * (0.5f * seconds * seconds)) + engine(e.Offset);
        velocity = p.Velocity + engine(e.Accel * seconds);
    } else {
        const Vec3 acceleration = e.Homing && flags.PcShapes && e.Accel.X <= 0 ? Vec3{} : e.Accel;
        // Here the whole sum is made in the layer's space and then transformed, so the particles
        // follow the layer. A speed of 4 with an acceleration of -2 moves a particle by 8 - 4 = 4
        // in two seconds.
        position = view.LayerToWorld.TransformPoint(
            engine(p.Start + p.Velocity * seconds + acceleration * (0.5f * seconds * seconds) + e.Offset));
        velocity = view.LayerRotation * engine(p.Velocity + acceleration * seconds);
    }
    const float distance = Dot(view.CameraForward, position - view.CameraPosition);
    constexpr float farthest = 1000;
    // The negated test also rejects NaN, which would break the ordering that std::sort needs.
    if (flags.PcSort && !(distance >= 0 && distance <= farthest)) return;

    // Its size, and the directions of its sides.
    const float life = std::clamp(age * 1000 / std::max(p.Death - p.Birth, 1.0f), 0.0f, 1000.0f);
    // Curves are read at thousandths of the particle's life: after 500 of 2000 ms, `life` is 250.
    const float halfSize = 0.5f * view.LayerScale * e.CurveS.At(life);
    float angle = p.Angle + p.Spin * seconds;
    using enum FxPcSys::FxEmitterDef::AlignmentMode;
    if (e.Align == AlongFlight || e.Align == AcrossFlight) {
        const float flightRight = Dot(view.CameraRight, velocity);
        const float flightUp = Dot(view.CameraUp, velocity);
        // A particle that hardly moves across the screen has no direction there and keeps its own
        // angle. Otherwise, flight straight up gives 90 degrees, or 180 with AcrossFlight.
        if (flightRight * flightRight + flightUp * flightUp > 1e-6f)
            angle = (e.Align == AcrossFlight ? std::numbers::pi_v<float> / 2 : 0) +
                    std::atan2(flightUp, flightRight) + (flags.PcAlignRot ? angle : 0);
    }
    Vec3 right = view.CameraRight;
    Vec3 up = view.CameraUp;
    const auto setSides = [&](const Vec3& layerRight, const Vec3& layerUp) {
        right = view.LayerRotation * layerRight;
        up = view.LayerRotation * layerUp;
    };
    // These three modes lie in a plane of the layer instead of facing the camera.
    if (e.Align == ForwardAndUp) setSides(Vec3::Forward(), Vec3::Up());
    if (e.Align == UpAndRight) setSides(Vec3::Up(), Vec3::Right());
    if (e.Align == RightAndForward) setSides(Vec3::Right(), Vec3::Forward());
    const Vec3 halfWidth =
        (right * std::cos(angle) + up * std::sin(angle)) * (halfSize * e.CurveW.At(life) * p.Width);
    const Vec3 halfHeight =
        (up * std::cos(angle) - right * std::sin(angle)) * (halfSize * e.CurveH.At(life) * p.Height);
    // Pivots number a grid of three by three, with 4 in the middle. For 5, the factors are 1 - 2 =
    // -1 and 1 - 1 = 0, so the quad moves back by half its width and the particle's position lies
    // on its right side.
    if (e.Pivot != 4)
        position = position + halfWidth * static_cast<float>(1 - e.Pivot % 3) +
                   halfHeight * static_cast<float>(1 - e.Pivot / 3);

    Quad quad{.Corners = {position - halfWidth - halfHeight, position + halfWidth - halfHeight,
                          position + halfWidth + halfHeight, position - halfWidth + halfHeight},
              .Left = 0,
              .Right = 1,
              .AnimationPosition = 0};
    quad.Colour = e.Color.At(life);
    // With PcStartColour, an alpha curve replaces the other alphas, and without a curve the start
    // alpha counts: 0.5 * 0.8 = 0.4. Without the flag, the start alpha has no effect.
    if (!flags.PcStartColour)
        quad.Colour.A *= e.Alpha.At(life);
    else
        quad.Colour.A = e.Alpha.Empty() ? quad.Colour.A * p.StartColour.A : e.Alpha.At(life);
    // The start colour's alpha was dealt with above, so its place carries the player's fade.
    quad.Colour = Colour{p.StartColour.R, p.StartColour.G, p.StartColour.B, Player->Fade} * view.LayerColour *
                  quad.Colour;
    if (emitter.Slices >= 2) {
        quad.AnimationPosition = p.AnimationStart + life * p.AnimationsInLife * 0.001f;
        if (!emitter.BlendsSlices) {
            const auto slices = static_cast<float>(emitter.Slices);
            // With 4 slices, a position of 1.25 has the fraction 0.25 and shows slice 1, from 0.25
            // to 0.5. Rounding can make the fraction exactly 1, so the slice is limited to the
            // last one.
            const float wholeAnimations = std::floor(quad.AnimationPosition);
            const float fraction = std::clamp(quad.AnimationPosition - wholeAnimations, 0.0f, 1.0f);
            const float slice = std::min(std::floor(fraction * slices), slices - 1);
            quad.Left = slice / slices;
            quad.Right = (slice + 1) / slices;
        }
    }
    // The index is the size before the quad is added, so this line must come first.
    _order.emplace_back(-distance, static_cast<std::uint32_t>(_quads.size()));
    _quads.push_back(quad);
}

}  // namespace Velmora::World
