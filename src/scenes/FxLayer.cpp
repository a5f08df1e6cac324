#include "scenes/FxLayer.h"

#include <fmt/format.h>

#include <climits>
#include <numbers>

#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Random.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "platform/core/Perf.h"
#include "platform/drawing/Camera.h"
#include "scenes/EffectFlags.h"
#include "scenes/SlicedTexture.h"

namespace Velmora::World {

using namespace Platform;

// ---- Its emitters

Asset<Texture2D> FxLayer::Texture(const std::string& name, int& depth) {
    const SlicedTexture& known = SlicedTexture::Load(name);
    depth = known.Depth;
    return known.Texture ? known.Texture : Texture2D::White();
}

void FxLayer::OnFirstActive() {
    for (const FxEmitter& e : _node->Emitters) {
        Em em{.E = &e, .Next = static_cast<float>(_node->LayerStart)};
        em.Mesh = Make<Mesh>("fx emitter");
        em.Mesh->IsDynamic = true;
        em.Mat = Mats::Fx(e.Blend, e.Src, e.Dst);
        em.Mat->SetMainTexture(Texture(e.Texture, em.Depth));
        em.Mat->Set("_TintColor", EffectPlayer::Rest);
        em.VolLerp = EffectFlags::Current().PcVolLerp && em.Depth > 1 && em.Mat->Has("_VolDepth");
        if (em.VolLerp) em.Mat->Set("_VolDepth", em.Depth);
        em.Shown = SceneObject::Create("fx emitter");
        em.Shown->Layer = EffectPlayer::Layer;
        const auto renderer = em.Shown->Add<MeshRenderer>(em.Mesh, em.Mat);
        renderer->CastsShadow = renderer->ReceivesShadow = false;
        em.Tag = fmt::format("{}/{}#{}", Player ? Player->File : "", _node->Name, _ems.size());
        em.Log = EffectPlayer::FxLogMatch(em.Tag);
        if (em.Log) Log::Info("FXEMIT " + Describe(em));
        _ems.push_back(std::move(em));
    }
}

void FxLayer::SetShown(bool shown) {
    for (const Em& em : _ems)
        if (em.Shown) em.Shown->SetActive(shown);
}

void FxLayer::OnDestroyed() {
    for (const Em& em : _ems) Destroy(em.Shown);
}

void FxLayer::Restart() {
    for (Em& em : _ems) {
        em.Live.clear();
        em.Emits = em.Counter = 0;
        em.LogMark = 0;
        em.Next = static_cast<float>(_node->LayerStart);
    }
    _lastT = -1;
}

// ---- A frame

void FxLayer::LateUpdate() {
    static int id = -1;
    const Perf::Sample sample(id, "FxLayer", Profiler::LateSuffix);
    if (!Player) return;
    const float t = Player->TimeMs();
    if (t < _lastT) Restart();
    _lastT = t;
    const auto camera = Camera::Main();
    if (!camera) return;
    const View view = ViewOf(*camera->Object(), t);
    const bool isEmitting =
        t >= static_cast<float>(_node->LayerStart) && t <= static_cast<float>(_node->LayerEnd);
    for (Em& em : _ems) {
        if (isEmitting) Emit(em, t);
        std::erase_if(em.Live, [t](const FxParticle& p) { return t >= p.Death; });
        if (em.Log) Trace(em, view, isEmitting);
        Draw(em, view);
    }
}

void FxLayer::Emit(Em& em, float t) const {
    // Emitters without pauses, or whose particles end as they are born, must not stop the game: the rest
    // comes in later frames. Particles that are too many only count.
    constexpr std::size_t most = 10'000;
    std::size_t work = 0;
    const FxEmitter& e = *em.E;
    const SceneObject& layer = *Object();
    const float longest = static_cast<float>(e.Life) + static_cast<float>(std::max(e.LifeRand, 0));
    for (; t >= em.Next && em.Emits < e.MaxEmits && work < most; ++em.Emits) {
        const bool areGone = em.Next + longest <= t;  // while nobody looked
        for (int i = 0; i < e.Count && !areGone && em.Live.size() < most && work < most; ++i, ++work) {
            FxParticle p = FxParticle::Spawn(e, em.Next, em.Counter);
            if (p.Death <= t) continue;
            if (e.World && _node->LayerWorld) {
                p.Start = layer.PointToWorld(GameData::ToEngine(p.Start));
                p.Vel = layer.VectorToWorld(GameData::ToEngine(p.Vel));
            }
            em.Live.push_back(p);
        }
        const int pause = e.IntervalRand < 1 ? 0 : Random::Below(std::min(e.IntervalRand, INT_MAX - 1) + 1);
        const float next = em.Next + static_cast<float>(e.Interval) + static_cast<float>(pause);
        work += !(next > em.Next);
        em.Next = next;
    }
}

FxLayer::View FxLayer::ViewOf(const SceneObject& camera, float t) const {
    const auto start = static_cast<float>(_node->LayerStart);
    const float span = static_cast<float>(_node->LayerEnd) - start;
    const float done = std::clamp((t - start) * 1000 / (span < 2 ? 1 : span), 0.0f, 1000.0f);
    View view{.T = t, .Tint = _node->LayerColor.At(done), .ToWorld = Object()->ToWorld()};
    view.Tint.A = _node->LayerAlpha.At(done);
    view.Rotation = Object()->Rotation();
    view.Scale = std::abs(Object()->WorldScale().X);
    const Quat turn = camera.Rotation();
    view.Eye = camera.Position();
    view.Right = turn * Vec3::Right();
    view.Up = turn * Vec3::Up();
    view.Forward = turn * Vec3::Forward();
    return view;
}

void FxLayer::Draw(Em& em, const View& view) {
    _quads.clear(), _order.clear();
    for (const FxParticle& p : em.Live) AddQuad(em, p, view);
    if (EffectFlags::Current().PcSort) std::sort(_order.begin(), _order.end());
    _positions.clear(), _colours.clear(), _uv.clear(), _triangles.clear();
    for (const auto& [key, i] : _order) {
        const Quad& q = _quads[i];
        const auto first = static_cast<std::uint32_t>(_positions.size());
        _positions.insert(_positions.end(), std::begin(q.Corners), std::end(q.Corners));
        _colours.insert(_colours.end(), 4, q.Col);
        _uv.insert(_uv.end(), {{q.U0, 0, q.W}, {q.U1, 0, q.W}, {q.U1, 1, q.W}, {q.U0, 1, q.W}});
        for (const std::uint32_t corner : {0, 2, 1, 0, 3, 2}) _triangles.push_back(first + corner);
    }
    if (_order.empty() && em.Mesh->VertexCount() == 0) return;
    em.Mesh->Clear();
    em.Mesh->SetPositions(_positions);
    em.Mesh->SetColours(_colours);
    em.Mesh->SetUv0(_uv);
    em.Mesh->SetTriangles(_triangles);
    em.Mesh->Box = {view.ToWorld.Translation(), {100, 100, 100}};
}

void FxLayer::AddQuad(const Em& em, const FxParticle& p, const View& view) {
    const FxEmitter& e = *em.E;
    const EffectFlags& flags = EffectFlags::Current();
    const float age = view.T - p.Birth, s = age * 0.001f;

    // Where it is, and where it goes.
    const auto engine = [](const Vec3& v) { return GameData::ToEngine(v); };
    Vec3 at, way;
    if (e.World && _node->LayerWorld) {
        at = p.Start + p.Vel * s + engine(e.Accel * (0.5f * s * s)) + engine(e.Offset);
        way = p.Vel + engine(e.Accel * s);
    } else {
        const Vec3 accel = e.Homing && flags.PcShapes && e.Accel.X <= 0 ? Vec3{} : e.Accel;
        at = view.ToWorld.TransformPoint(engine(p.Start + p.Vel * s + accel * (0.5f * s * s) + e.Offset));
        way = view.Rotation * engine(p.Vel + accel * s);
    }
    const float depth = Dot(view.Forward, at - view.Eye);
    constexpr float farthest = 1000;
    if (flags.PcSort && !(depth >= 0 && depth <= farthest)) return;

    // How large it is, and how it is turned.
    const float life = std::clamp(age * 1000 / std::max(p.Death - p.Birth, 1.0f), 0.0f, 1000.0f);
    const float size = 0.5f * view.Scale * e.CurveS.At(life);
    float turn = p.Rot + p.RotSpd * s;
    enum { ForwardAndUp = 3, UpAndRight, RightAndForward, Ahead, Across };
    if (e.Align == Ahead || e.Align == Across) {
        const float a = Dot(view.Right, way), b = Dot(view.Up, way);
        if (a * a + b * b > 1e-6f)
            turn = (e.Align == Across ? std::numbers::pi_v<float> / 2 : 0) + std::atan2(b, a) +
                   (flags.PcAlignRot ? turn : 0);
    }
    Vec3 right = view.Right, up = view.Up;
    const auto axis = [&](const Vec3& of) { return view.Rotation * of; };
    if (e.Align == ForwardAndUp) right = axis(Vec3::Forward()), up = axis(Vec3::Up());
    if (e.Align == UpAndRight) right = axis(Vec3::Up()), up = axis(Vec3::Right());
    if (e.Align == RightAndForward) right = axis(Vec3::Right()), up = axis(Vec3::Forward());
    const Vec3 x = (right * std::cos(turn) + up * std::sin(turn)) * (size * e.CurveW.At(life) * p.W);
    const Vec3 y = (up * std::cos(turn) - right * std::sin(turn)) * (size * e.CurveH.At(life) * p.H);
    if (e.Pivot != 4)
        at = at + x * static_cast<float>(1 - e.Pivot % 3) + y * static_cast<float>(1 - e.Pivot / 3);

    Quad q{.Corners = {at - x - y, at + x - y, at + x + y, at - x + y}, .U0 = 0, .U1 = 1, .W = 0};
    q.Col = e.Color.At(life);
    if (!flags.PcStartColour)
        q.Col.A *= e.Alpha.At(life);
    else
        q.Col.A = e.Alpha.Empty() ? q.Col.A * p.Col0.A : e.Alpha.At(life);
    q.Col = Colour{p.Col0.R, p.Col0.G, p.Col0.B, Player->Fade} * view.Tint * q.Col;
    if (em.Depth >= 2) {
        q.W = p.Ani + life * p.AniSpd * 0.001f;
        if (!em.VolLerp) {
            const auto frames = static_cast<float>(em.Depth);
            const float part = std::clamp(q.W - std::floor(q.W), 0.0f, 1.0f);
            const float frame = std::min(std::floor(part * frames), frames - 1);
            q.U0 = frame / frames;
            q.U1 = (frame + 1) / frames;
        }
    }
    _order.emplace_back(-depth, static_cast<std::uint32_t>(_quads.size()));
    _quads.push_back(q);
}

}  // namespace Velmora::World
