/*
 * Draws the flames at a car's exhaust pipes as squares that face the camera, all in one mesh on a
 * scene object of its own. LateUpdate looks up the pipes if the model changed, drops flames that
 * are over, lets Emit add new ones and has BuildMesh rebuild the mesh. A flame keeps its birth
 * time and its velocity in the space of its pipe, so that its place and image follow from its age.
 * Flames refer to pipes by index, so FindPorts empties both lists together.
 */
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

constexpr double FlameLife = 200;  // milliseconds
constexpr std::size_t MostFlames = 2048;
constexpr int Images = 64, ImagesPerRow = 8;  // the images in the texture
constexpr float SpeedSpread = 0.3f, SizeSpread = 0.3f;
constexpr float Cone = 0.2f;  // radians from the axis of the pipe to the edge of the cone
// Flames of all types but 0 start with a short pulse, in which they are larger and slower.
constexpr double PulseTime = 100;  // milliseconds
constexpr float PulseSize = 0.75f, SizeAfterPulse = 0.3f, SpeedFactorAfterPulse = 2.5f;
constexpr float Type3Shift = 0.5f;  // distance of flames of type 3 from the pipe

constexpr int noFlames = 7;  // the boost type without flames

// Returns a random factor from 1 - spread to almost 1 + spread.
float RandomFactor(float spread) {
    // With a spread of 0.3, the factors go from 0.7 to 1.297.
    return static_cast<float>(Random::Below(200)) / 100 * spread + 1 - spread;
}
// Returns a random number from 0 to 0.999.
float RandomPart() { return static_cast<float>(Random::Below(1000)) / 1000; }

// Both sizes of the pulsing types are large enough for the upper limit, so those flames leave at 6
// during the pulse and at 15 after it, before random changes.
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
    // The type is captured by value, as the job may run after this function has returned.
    return WorkerPool::Shared().Run([boostType] {
        for (const char* sheet : {Sheet(0), Sheet(boostType)})  // Attach always needs the first one
            if (sheet) EffectScene::FetchTexture(sheet);
    });
}

Ref<PortFire> PortFire::Attach(const KnownCar& car) {
    const auto object = SceneObject::Create("PortFire");
    object->Layer = EffectPlayer::Layer;
    const auto fire = object->Add<PortFire>(car);
    const auto renderer = object->Add<MeshRenderer>(fire->_mesh, fire->_material);
    renderer->CastsShadow = renderer->ReceivesShadow = false;
    return fire;
}

// Sets the texture of type 0 because _type starts at 0, so that SetBoostType(0) returns before it
// sets one.
PortFire::PortFire(KnownCar car)
    : _car(std::move(car)), _mesh(Make<Mesh>("port fire")), _material(World::Mats::FxAdd()) {
    _mesh->IsDynamic = true;
    _material->SetMainTexture(EffectScene::TextureIn(Sheet(0)));
    _material->Set("_TintColor", EffectPlayer::Rest);
}

// All flames share one material, so those already burning change their look at once. A type
// without a sheet keeps the old texture, with which the remaining flames burn out while Emit adds
// no more.
void PortFire::SetBoostType(int type) {
    if (type == _type) return;
    _type = type;
    if (const char* sheet = Sheet(type)) _material->SetMainTexture(EffectScene::TextureIn(sheet));
}

void PortFire::FindPorts() {
    _model = ModelOf(_car);
    _pipes.clear();
    // The PipeIndex of old flames would point into the new list of pipes.
    _flames.clear();
    if (!_model) return;
    for (const auto& point : _model->GetAll<World::PortPoint>())
        _pipes.push_back({point->Object(), point->Scale, -1});
    std::string text = fmt::format("port fire: {} pipes", _pipes.size());
    if (!_pipes.empty())
        text += fmt::format(", first at {} size {}", Text(_model->PointToLocal(_pipes[0].Object->Position())),
                            Fixed(_pipes[0].Scale, 2));
    Log::Info(text);
}

void PortFire::LateUpdate() {
    static int id = -1;
    const World::Perf::Sample sample(id, "PortFire", Profiler::LateSuffix);
    const auto car = _car.lock();
    if (car && !car->Ready()) return;
    // A car that is gone counts as having no model. Resetting _isIdle makes the code below rebuild
    // the mesh even if nothing burns.
    if (_model != (car ? car->Model() : nullptr)) {
        FindPorts();
        _isIdle = false;
    }
    if (!On) _onSince = -1;
    // Once the last flame is over, the mesh is emptied a single time and later frames return
    // early. The time 0 does not matter, as there are no flames to place.
    if (!On && _flames.empty()) {
        if (_isIdle) return;
        _isIdle = true;
        for (Pipe& pipe : _pipes) pipe.EmittedUntil = -1;
        return BuildMesh(0);
    }
    _isIdle = false;
    const double now = Time::Now() * 1000;
    // Must come before Emit, which measures the pulse from this time.
    if (On && _onSince < 0) _onSince = now;
    std::erase_if(_flames, [now](const Flame& flame) { return now - flame.BornAt >= FlameLife; });
    Emit(now);
    BuildMesh(now);
    if (EffectPlayer::FxLog() && Time::FrameNumber() % 30 == 0) Trace();
}

void PortFire::Emit(double now) {
    static const bool allLikeType0 = StartWords::Has("-portfireold");
    const int level = World::GraphicsQuality::Level();
    const bool burns = On && level >= 1 && _type != noFlames;
    // Per pipe, one flame every 8 ms at level 3 or above, every 13 ms at level 2 and every 18 ms
    // at level 1.
    const double interval = 8 + 5 * (3 - std::min(level, 3));
    const bool isLikeType0 = _type == 0 || allLikeType0;
    const bool isPulse = now - _onSince < PulseTime;
    const float typedSize = isPulse ? PulseSize : SizeAfterPulse;
    const float typedSpeed = (isPulse ? 1 : SpeedFactorAfterPulse) * SpeedFor(typedSize);

    std::size_t mostNew = MostFlames - _flames.size();
    for (std::size_t n = 0; n < _pipes.size(); ++n) {
        Pipe& pipe = _pipes[n];
        if (!burns || !pipe.Object) {
            pipe.EmittedUntil = -1;
            continue;
        }
        if (pipe.EmittedUntil < 0) pipe.EmittedUntil = now;
        const double passed = now - pipe.EmittedUntil;
        // If no whole interval has passed, EmittedUntil stays as it is and the time adds up: at 8
        // ms, frames of 5 ms give one flame in every second frame.
        const auto count = std::min(static_cast<std::size_t>(passed / interval), mostNew);
        if (count == 0) continue;
        mostNew -= count;
        const float size = isLikeType0 ? pipe.Scale : typedSize;
        const float speed = isLikeType0 ? SpeedFor(pipe.Scale) : typedSpeed;
        for (std::size_t i = 0; i < count; ++i) {
            // Spreads the births over the time passed, so that the flames do not leave in clumps.
            // With 20 ms and 2 flames, they are 0 and 10 ms old.
            const double bornAt = now - passed / static_cast<double>(count) * static_cast<double>(i);
            if (now - bornAt >= FlameLife)
                break;  // after a long frame, this flame and all further ones would already be over
            const float length = RandomFactor(SpeedSpread);
            // Tilts the pipe's z axis by up to 0.2 radians, about 11.5 degrees, around a random
            // axis at right angles to it.
            const Vec3 axis = Quat::AngleAxis(RandomPart() * 360, Vec3::Forward()) * Vec3::Right();
            const Vec3 direction =
                Quat::AngleAxis(RandomPart() * Cone / Radians(1), axis) * Vec3{0, 0, length};
            _flames.push_back({n, bornAt, direction * speed, size * RandomFactor(SizeSpread)});
        }
        pipe.EmittedUntil = now;
    }
}

void PortFire::BuildMesh(double now) {
    static const bool isType3Unshifted = StartWords::Has("-portfire3old");
    const auto camera = Camera::Main();
    const Quat rotation = camera ? camera->Object()->Rotation() : Quat();
    _quads.Begin(rotation * Vec3::Right(), rotation * Vec3::Up());
    const Vec3 shift{0, 0, _type == 3 && !isType3Unshifted ? Type3Shift : 0};
    for (const Flame& flame : _flames) {
        const auto& pipe = _pipes[flame.PipeIndex].Object;
        if (!pipe || !camera) continue;
        const double age = now - flame.BornAt;
        // At an age of 60 ms, 60 * 64 / 200 gives image 19, in column 3 of row 2. Rows count from
        // the top but v from the bottom, so u is 0.375 and v is 1 - 3 / 8 = 0.625.
        const int image = std::clamp(static_cast<int>(age * Images / FlameLife), 0, Images - 1);
        constexpr float edge = 1.0f / ImagesPerRow;
        _quads.Add(pipe->PointToWorld(flame.Velocity * static_cast<float>(age * 0.001) + shift),
                   flame.HalfSize,
                   {static_cast<float>(image % ImagesPerRow) * edge,
                    1 - static_cast<float>(image / ImagesPerRow + 1) * edge, edge, edge});
    }
    _quads.End(*_mesh);
    // The quads are placed in world space, so the corner is converted to this object's space to
    // centre the box on the flames.
    if (const auto corners = _quads.Corners(); !corners.empty())
        _mesh->Box = {Object()->PointToLocal(corners[0]), {25, 25, 25}};
}

void PortFire::Trace() const {
    const auto camera = Camera::Main();
    const auto object = Object();
    const auto pipe = _pipes.empty() ? nullptr : _pipes[0].Object;
    // The logged q runs against the level: 0 for level 3 or above, and 3 below level 1.
    const int level = World::GraphicsQuality::Level();
    const auto corners = _quads.Corners();
    Log::Info(fmt::format(
        "FXLOG port fire on={} q={} live={} verts={} v0={} pipe={} cam={} goPos={} layer={} "
        "active={} rend={}",
        Text(On), level < 1 ? 3 : 3 - std::min(level, 3), _flames.size(), corners.size(),
        corners.empty() ? "-" : Text(corners[0]), pipe ? Text(pipe->Position()) : "-",
        camera ? Text(camera->Object()->Position()) : "-", Text(object->Position()), object->Layer,
        Text(object->IsActiveInTree()), Text(object->Get<MeshRenderer>()->WasVisible())));
}

}  // namespace Velmora::Drive
