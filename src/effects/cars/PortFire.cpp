#include "effects/cars/PortFire.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Random.h"
#include "base/WorkerPool.h"
#include "data/StartWords.h"
#include "effects/PortPoint.h"
#include "formats/Mats.h"
#include "platform/core/Perf.h"
#include "platform/core/Time.h"
#include "platform/drawing/Camera.h"
#include "scenes/EffectScene.h"
#include "world/light/GraphicsQuality.h"

namespace Velmora::Drive {

using namespace Platform;
using World::EffectPlayer, World::EffectScene, World::StartWords;

namespace {

constexpr double LifeMs = 200;  // of a sprite
constexpr std::size_t MaxParticles = 2048;
constexpr int Frames = 64, PerRow = 8;  // of the texture
constexpr float SpeedRand = 0.3f, SizeRand = 0.3f;
constexpr float Cone = 0.2f;  // radians to each side of the pipe's axis
// All but the first type begin with a moment of larger and slower flames.
constexpr double TypedPulseMs = 100;
constexpr float TypedSize = 0.3f, PulseSize = 0.75f, TypedPulse = 2.5f;
constexpr float Type3Shift = 0.5f;  // along the pipe

constexpr int noFlames = 7;

// 1, more or less.
float Rand(float spread) { return static_cast<float>(Random::Below(200)) / 100 * spread + 1 - spread; }

float SpeedFor(float size) { return std::clamp(size * 35, 3.0f, 6.0f); }

std::string_view Text(bool value) { return value ? "True" : "False"; }
std::string Text(const Vec3& v) {
    return fmt::format("({}, {}, {})", Fixed(v.X, 2), Fixed(v.Y, 2), Fixed(v.Z, 2));
}

}  // namespace

const char* PortFire::Sheet(int boostType) {
    switch (boostType) {
        case 0: return "boostfire";
        case 3: return "boostfireflame2";
        case 4: return "boostfire_red";
        case 5: return "boostfire_blue";
        case 6: return "boostfire_green";
        case noFlames: return nullptr;
        default: return "boostfireflame";
    }
}

std::future<void> PortFire::Prepare(int boostType) {
    return WorkerPool::Shared().Run([boostType] {
        for (const char* sheet : {Sheet(0), Sheet(boostType)})  // each fire begins with the usual ones
            if (sheet) EffectScene::FetchTexture(sheet);
    });
}

Ref<PortFire> PortFire::Attach(const KnownCar& car) {
    const auto object = SceneObject::Create("PortFire");
    object->Layer = EffectPlayer::Layer;
    const auto fire = object->Add<PortFire>(car);
    const auto renderer = object->Add<MeshRenderer>(fire->_mesh, fire->_mat);
    renderer->CastsShadow = renderer->ReceivesShadow = false;
    return fire;
}

PortFire::PortFire(KnownCar car)
    : _car(std::move(car)), _mesh(Make<Mesh>("port fire")), _mat(World::Mats::FxAdd()) {
    _mesh->IsDynamic = true;
    _mat->SetMainTexture(EffectScene::TextureIn(Sheet(0)));
    _mat->Set("_TintColor", EffectPlayer::Rest);
}

void PortFire::SetBoostType(int type) {
    if (type == _type) return;
    _type = type;
    if (const char* sheet = Sheet(type)) _mat->SetMainTexture(EffectScene::TextureIn(sheet));
}

void PortFire::FindPorts() {
    _model = ModelOf(_car);
    _ports.clear();
    _live.clear();
    if (!_model) return;
    for (const auto& point : _model->GetAll<World::PortPoint>())
        _ports.push_back({point->Object(), point->Scale, -1});
    std::string text = fmt::format("port fire: {} pipes", _ports.size());
    if (!_ports.empty())
        text += fmt::format(", first at {} size {}", Text(_model->PointToLocal(_ports[0].Pipe->Position())),
                            Fixed(_ports[0].Scale, 2));
    Log::Info(text);
}

void PortFire::LateUpdate() {
    static int id = -1;
    const World::Perf::Sample sample(id, "PortFire", Profiler::LateSuffix);
    const auto car = _car.lock();
    if (car && !car->Ready()) return;
    if (_model != (car ? car->Model() : nullptr)) {
        FindPorts();
        _idle = false;
    }
    if (!On) _onSince = -1;
    if (!On && _live.empty()) {
        if (_idle) return;
        _idle = true;
        for (Port& port : _ports) port.Last = -1;
        return Draw(0);
    }
    _idle = false;
    const double now = Time::Now() * 1000;
    if (On && _onSince < 0) _onSince = now;
    std::erase_if(_live, [now](const P& p) { return now - p.Born >= LifeMs; });
    Emit(now);
    Draw(now);
    if (EffectPlayer::FxLog() && Time::FrameNumber() % 30 == 0) Trace();
}

void PortFire::Emit(double now) {
    static const bool typedOld = StartWords::Has("-portfireold");
    const int level = World::GraphicsQuality::Level();
    const bool burns = On && level >= 1 && _type != noFlames;
    const double interval = 8 + 5 * (3 - std::min(level, 3));
    const bool isOld = _type == 0 || typedOld, isPulse = now - _onSince < TypedPulseMs;
    const float typedSize = isPulse ? PulseSize : TypedSize;
    const float typedSpeed = (isPulse ? 1 : TypedPulse) * SpeedFor(typedSize);

    std::size_t budget = MaxParticles - _live.size();
    for (std::size_t n = 0; n < _ports.size(); ++n) {
        Port& port = _ports[n];
        if (!burns || !port.Pipe) {
            port.Last = -1;
            continue;
        }
        if (port.Last < 0) port.Last = now;
        const double passed = now - port.Last;
        const auto count = std::min(static_cast<std::size_t>(passed / interval), budget);
        if (count == 0) continue;
        budget -= count;
        const float size = isOld ? port.Scale : typedSize, speed = isOld ? SpeedFor(port.Scale) : typedSpeed;
        for (std::size_t i = 0; i < count; ++i) {
            const double born = now - passed / static_cast<double>(count) * static_cast<double>(i);
            if (now - born >= LifeMs) break;  // after a long frame
            const float length = Rand(SpeedRand);
            const auto part = [] { return static_cast<float>(Random::Below(1000)) / 1000; };
            const Vec3 axis = Quat::AngleAxis(part() * 360, Vec3::Forward()) * Vec3::Right();
            const Vec3 way = Quat::AngleAxis(part() * Cone / Radians(1), axis) * Vec3{0, 0, length};
            _live.push_back({n, born, way * speed, size * Rand(SizeRand)});
        }
        port.Last = now;
    }
}

void PortFire::Draw(double now) {
    static const bool type3Old = StartWords::Has("-portfire3old");
    const auto camera = Camera::Main();
    const Quat turn = camera ? camera->Object()->Rotation() : Quat();
    _quads.Begin(turn * Vec3::Right(), turn * Vec3::Up());
    const Vec3 shift{0, 0, _type == 3 && !type3Old ? Type3Shift : 0};
    for (const P& p : _live) {
        const auto& pipe = _ports[p.Port].Pipe;
        if (!pipe || !camera) continue;
        const double age = now - p.Born;
        const int frame = std::clamp(static_cast<int>(age * Frames / LifeMs), 0, Frames - 1);
        constexpr float step = 1.0f / PerRow;
        // The first row is the top one.
        _quads.Add(pipe->PointToWorld(p.Vel * static_cast<float>(age * 0.001) + shift), p.Size,
                   {static_cast<float>(frame % PerRow) * step,
                    1 - static_cast<float>(frame / PerRow + 1) * step, step, step});
    }
    _quads.End(*_mesh);
    if (const auto corners = _quads.Corners(); !corners.empty())
        _mesh->Box = {Object()->PointToLocal(corners[0]), {25, 25, 25}};
}

void PortFire::Trace() const {
    const auto camera = Camera::Main();
    const auto object = Object();
    const auto pipe = _ports.empty() ? nullptr : _ports[0].Pipe;
    const int level = World::GraphicsQuality::Level();
    const auto corners = _quads.Corners();
    Log::Info(fmt::format(
        "FXLOG port fire on={} q={} live={} verts={} v0={} pipe={} cam={} goPos={} layer={} "
        "active={} rend={}",
        Text(On), level < 1 ? 3 : 3 - std::min(level, 3), _live.size(), corners.size(),
        corners.empty() ? "-" : Text(corners[0]), pipe ? Text(pipe->Position()) : "-",
        camera ? Text(camera->Object()->Position()) : "-", Text(object->Position()), object->Layer,
        Text(object->IsActiveInTree()), Text(object->Get<MeshRenderer>()->WasVisible())));
}

}  // namespace Velmora::Drive
