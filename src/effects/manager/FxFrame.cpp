// What the manager does in each frame: LateUpdate runs after the game's own work, OnPreCullCam before the
// main camera draws.
#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "data/StartWords.h"
#include "effects/manager/FxManager.h"
#include "formats/effects/FxArchive.h"
#include "platform/core/Perf.h"
#include "platform/core/Time.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

void FxManager::LateUpdate() {
    static int id = -1;
    const Perf::Sample sample(id, "FxManager", Profiler::LateSuffix);
    EndOrContinueInstances(Now());
    ApplyEffectLevel();
    for (std::size_t i = _smokes.size(); i-- > 0;)
        Guarded([&] {
            if (ModelOf(_smokes[i]->Car)) return;
            _smokes[i]->Release();
            _smokes.erase(_smokes.begin() + static_cast<std::ptrdiff_t>(i));
        });
    for (std::size_t i = 0; i < _bubbles.Emitters.size(); ++i)
        // The lambda keeps the emitter alive: the car may call DropBubble when it is asked for its model. If
        // the car throws, the emitter stays off.
        Guarded([emitter = _bubbles.Emitters[i]] {
            emitter->IsOn = std::exchange(emitter->IsOn, false) && ModelOf(emitter->Car);
        });
}

// ---- Next steps, effect level and tints

void FxManager::EndOrContinueInstances(std::uint32_t now) {
    for (std::size_t i = 0; i < _instances.size(); ++i) {
        FxInstance& instance = *_instances[i];
        Guarded([&] {
            if (instance.Player && instance.Body()) return;
            // The player, the car or the anchor is gone, so the effect ends now.
            instance.Repeats = false;
            instance.NextStep = FxItem::End;
            instance.StartedAt = now - instance.Length;
        });
        if (!instance.IsOver(now) || ShowNextStep(instance, now)) continue;
        if (instance.Player) Destroy(instance.Player->Object());
        // Destroying the instance may destroy its car, which may then show other effects. So this happens
        // after the list has been changed.
        const auto ended = std::move(_instances[i]);
        _instances.erase(_instances.begin() + static_cast<std::ptrdiff_t>(i));
        break;  // at most one effect ends in each frame
    }
}

bool FxManager::ShowNextStep(FxInstance& instance, std::uint32_t now) {
    const auto& steps = instance.Item->Steps;
    if (!instance.HasSteps || instance.NextStep >= steps.size()) return false;
    const FxItem::Step& step = steps[instance.NextStep];
    const auto definition = FxArchive::Load(step.File);
    if (!definition) return false;
    auto root = std::make_unique<FxNode>(definition);
    const FxNode& previous = *instance.Root;
    root->Scale = previous.Scale;
    root->Position = previous.Position;
    root->Rotation = previous.Rotation;
    root->IsActive = previous.IsActive;
    if (step.Repeats) root->SetCycle(FxCycle::Repeat);
    root->Start(now);
    instance.Length = root->TotalLength();
    instance.Root = std::move(root);
    instance.StartedAt = now;
    instance.NextStep = step.Next;
    instance.Repeats = step.Repeats;
    return true;
}

void FxManager::ApplyEffectLevel() {
    constexpr int noEffects = 3;
    const int level = EffectLevel119094C;
    ForEachGuarded(_instances, [&](FxInstance& instance) {
        bool& isActive = instance.Root->IsActive;
        if (level == noEffects) {
            instance.IsHiddenByLevel |= isActive;
            isActive = false;
            return;
        }
        const bool hasBody = static_cast<bool>(instance.Body());
        isActive = (std::exchange(instance.IsHiddenByLevel, false) || isActive) && hasBody;
        if (!instance.Item->SpeedRows.empty()) TintBySpeed(instance);
    });
}

// Returns the colour at a speed. Like the PC game, this mixes each pair of rows the wrong way round and
// computes the alpha from the blue: the effects were made to look right with that. The start word
// "-speedfxold" switches to normal mixing.
static Colour TintAt(const std::vector<FxItem::SpeedRow>& rows, float kmh) {
    static const bool mixesNormally = StartWords::Has("-speedfxold");
    kmh = std::max(kmh, rows[0].Kmh);
    for (std::size_t i = 0; i + 1 < rows.size(); ++i) {
        const auto& [s0, c0] = rows[i];
        const auto& [s1, c1] = rows[i + 1];
        if (kmh == s0) return c0;
        if (kmh >= s1) continue;
        const float part = (s1 - kmh) / (s1 - s0);
        if (mixesNormally) return Mix(c0, c1, 1 - part);
        Colour mixed = Mix(c0, c1, part);
        mixed.A = c0.A + part * (c1.B - c0.B);
        return mixed;
    }
    return rows.back().Tint;
}

void FxManager::TintBySpeed(FxInstance& instance) {
    const auto car = instance.Car.lock();
    if (!car) return;
    const float kmh = SpeedTestKmh >= 0 ? SpeedTestKmh : car->SpeedKmh();
    const Colour tint = TintAt(instance.Item->SpeedRows, kmh);
    instance.Root->IsActive = tint.A != 0;
    if (tint.A == 0) return;
    std::uint32_t packed = 0;
    for (const float part : {tint.A, tint.R, tint.G, tint.B})
        packed = packed << 8 | (static_cast<std::uint32_t>(FxMath::RoundHalfToEven(part * 255)) & 255);
    // Only nodes with these names are tinted.
    static constexpr std::array<std::string_view, 13> names = {
        "regend_wind_obj00_Geom", "regend_wind_obj01_Geom", "regend_wind_obj02_Geom",
        "regend_wind_obj03_Geom", "regend_wind_obj04_Geom", "regend_wind_obj05_Geom",
        "regend_wind_obj06_Geom", "regend_wind_obj07_Geom", "regend_wind_obj08_Geom",
        "regend_wind_obj09_Geom", "regend_wind_obj10_Geom", "regend_wind_obj11_Geom",
        "regend_wind_obj12_Geom"};
    instance.Root->ForEach([&](FxNode& node) {
        if (std::ranges::find(names, node.Definition->Name) == names.end()) return;
        node.HasSpeedTint = true;
        node.SpeedTintAlpha = tint.A;
        node.SpeedTint = packed;
    });
}

// ---- Placing, updating and drawing

void FxManager::OnPreCullCam(Camera& camera) {
    if (Camera::Main() != Ref<Camera>(&camera)) return;
    const std::uint32_t now = Now();
    _renderer.BeginFrame(camera);
    const float seconds = Time::Delta();
    const Planes planes = camera.FrustumPlanes();
    ForEachGuarded(_instances, [&](FxInstance& instance) {
        if (instance.IsPlacedEachFrame) instance.UpdatePlacement(seconds);
        instance.Root->Update(now, _renderer.Cam);
        CollectNode(*instance.Root, now, planes);
    });
    ForEachGuarded(_smokes, [&](FxSmoke& smoke) { smoke.Update(now, _renderer.Cam); });
    _bubbles.Update(now, _renderer.Cam);
    _renderer.FillParticles();
    _renderer.DrawMeshes();
    for (const auto& smoke : _smokes) smoke->Draw(_renderer);
    _bubbles.Draw(_renderer);
    _renderer.DrawParticles();
    static const bool isTraced = StartWords::Has("-fxlog");
    if (isTraced) TraceInstances(now);
}

// Returns the mesh of these triangles, which all nodes that show them share, or null if there are none.
static const Asset<Mesh>& MeshOf(const FxTriData& data) {
    if (data.Mesh || data.Positions.empty() || data.Indices.empty()) return data.Mesh;
    data.Mesh = Make<Mesh>("FxPc tri");
    std::vector<Vec3> positions;
    for (const Vec3& p : data.Positions) positions.push_back(FxCam::ToEngine(p));
    std::vector<std::uint32_t> triangles;
    for (std::size_t i = 0; i + 3 <= data.Indices.size(); i += 3)
        triangles.insert(triangles.end(), {data.Indices[i], data.Indices[i + 2], data.Indices[i + 1]});
    data.Mesh->SetPositions(positions);
    if (!data.Uv.empty()) data.Mesh->SetUv0(data.Uv);
    data.Mesh->SetTriangles(triangles);
    data.Mesh->Box = FxRenderer::NeverCulled;
    return data.Mesh;
}

void FxManager::CollectNode(FxNode& node, std::uint32_t now, const Planes& planes) {
    if (!node.IsActive || !node.IsVisible) return;
    if (node.EffectDefinition) CollectParticleLayers(node, now, planes);
    if (const FxTriData* triangles = node.Triangles())
        if (const auto& mesh = MeshOf(*triangles)) _renderer.Meshes.push_back({&node, mesh});
    for (const auto& child : node.Children)
        if (!node.EffectDefinition || !child->LayerDefinition) CollectNode(*child, now, planes);
}

// Returns a node's bounding box in the world, given its corners in the node's space, or no value if the file
// has none (PC game: D78014).
static std::optional<Bounds> WorldBox(const Mat34& toWorld, const Vec3& low, const Vec3& high) {
    if (low.X == 1e-38f || low.X == 1e38f) return std::nullopt;
    if (Dot(low, low) < 1e-10f && Dot(high, high) < 1e-10f) return std::nullopt;
    constexpr float infinity = std::numeric_limits<float>::infinity();
    Vec3 least{infinity, infinity, infinity}, most = -least;
    for (int corner = 0; corner < 8; ++corner) {
        const Vec3 p = FxMath::TransformPoint(
            toWorld, {corner & 4 ? high.X : low.X, corner & 2 ? high.Y : low.Y, corner & 1 ? high.Z : low.Z});
        least = {std::min(least.X, p.X), std::min(least.Y, p.Y), std::min(least.Z, p.Z)};
        most = {std::max(most.X, p.X), std::max(most.Y, p.Y), std::max(most.Z, p.Z)};
    }
    return BoundsOf(FxCam::ToEngine(least), FxCam::ToEngine(most));
}

void FxManager::CollectParticleLayers(FxNode& effect, std::uint32_t now, const Planes& planes) {
    // The time of the effect also advances while the camera does not see it.
    if (!effect.AdvanceEffect(now)) return;
    for (const auto& child : effect.Children)
        if (child->LayerDefinition) child->SetEffectTime(effect.EffectTime);
    const auto box = WorldBox(effect.ToWorld, effect.Definition->BoxLow, effect.Definition->BoxHigh);
    if (box && !IsInFront(planes, *box)) return;
    constexpr int farthest = 300;
    const Vec3 position{effect.ToWorld[3], effect.ToWorld[7], effect.ToWorld[11]};
    const float depth = Dot(position - _renderer.Cam.Eye, _renderer.Cam.Forward);
    if (FxMath::RoundHalfToEven(depth) > farthest) return;
    for (const auto& child : effect.Children)
        if (child->LayerDefinition && child->ShowsParticles) _renderer.ParticleLayers.push_back(child.get());
}

}  // namespace Velmora::World::FxPcSys
