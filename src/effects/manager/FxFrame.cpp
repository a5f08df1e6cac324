// What the effects do in every frame: one pass after the game's own work, one before the main camera looks.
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
    F5DF5D2(Now());
    for (std::size_t i = _smokes.size(); i-- > 0;)
        Ask([&] {
            if (ModelOf(_smokes[i]->Car)) return;
            _smokes[i]->Release();
            _smokes.erase(_smokes.begin() + static_cast<std::ptrdiff_t>(i));
        });
    for (std::size_t i = 0; i < _bubble.Gens40.size(); ++i)
        Ask([gen = _bubble.Gens40[i]] {  // its car may drop it
            gen->OnC = std::exchange(gen->OnC, false) && ModelOf(gen->Car);
        });
}

// ---- What follows, how bright

void FxManager::F5DF5D2(std::uint32_t now) {
    for (std::size_t i = 0; i < _20.size(); ++i) {
        FxInstance& instance = *_20[i];
        Ask([&] {
            if (instance.Stub && !instance.Gone()) return;
            instance.Loop11 = false;
            instance.Seq30 = FxItem::End;
            instance.Start34 = now - instance.Len38;
        });
        if (!instance.IsOver(now) || NextStep(instance, now)) continue;
        // One in a frame.
        if (instance.Stub) Destroy(instance.Stub->Object());
        const auto gone = std::move(_20[i]);  // its car may end with it, and show another one as it does
        _20.erase(_20.begin() + static_cast<std::ptrdiff_t>(i));
        break;
    }
    constexpr int none = 3;
    const int level = EffectLevel119094C;
    ForEachIn(_20, [&](FxInstance& instance) {
        bool &isActive = instance.Node4C->A0, &isTurnedOff = instance.IsTurnedOff;
        if (level == none) {
            isTurnedOff |= isActive;
            isActive = false;
            return;
        }
        const bool isGone = instance.Gone();
        isActive = (std::exchange(isTurnedOff, false) || isActive) && !isGone;
        if (!instance.ItemC->Speed14.empty()) SpeedSensitive(instance);
    });
}

bool FxManager::NextStep(FxInstance& instance, std::uint32_t now) {
    const auto& steps = instance.ItemC->Seq34;
    if (instance.NoSeq || instance.Seq30 >= steps.size()) return false;
    const FxItem::Step& step = steps[instance.Seq30];
    const auto definition = FxArchive::Load(step.File);
    if (!definition) return false;
    auto node = std::make_unique<FxNode>(definition);
    const FxNode& old = *instance.Node4C;
    node->S5C = old.S5C, node->T50 = old.T50, node->R2C = old.R2C, node->A0 = old.A0;
    if (step.Loop) node->SetCycleD9A82A(0);
    node->Start(now);
    instance.Len38 = node->DDCDAC();
    instance.Node4C = std::move(node);
    instance.Start34 = now;
    instance.Seq30 = step.Next;
    instance.Loop11 = step.Loop;
    return true;
}

// The colour at a speed, from rows by rising speed. The PC game mixes them from the wrong end, and the alpha
// by the blue; effects are made to look right with that.
static Colour TintAt(const std::vector<FxItem::SpeedRow>& rows, float kmh) {
    static const bool isPlain = StartWords::Has("-speedfxold");
    kmh = std::max(kmh, rows[0].Kmh);
    for (std::size_t i = 0; i + 1 < rows.size(); ++i) {
        const auto& [s0, c0] = rows[i];
        const auto& [s1, c1] = rows[i + 1];
        if (kmh == s0) return c0;
        if (kmh >= s1) continue;
        const float u = (s1 - kmh) / (s1 - s0);
        if (isPlain) return Mix(c0, c1, 1 - u);
        Colour mixed = Mix(c0, c1, u);
        mixed.A = c0.A + u * (c1.B - c0.B);
        return mixed;
    }
    return rows.back().Tint;
}

void FxManager::SpeedSensitive(FxInstance& instance) {
    const auto car = instance.Owner3C.lock();
    if (!car) return;
    const float kmh = SpeedTestKmh >= 0 ? SpeedTestKmh : car->SpeedKmh();
    const Colour tint = TintAt(instance.ItemC->Speed14, kmh);
    instance.Node4C->A0 = tint.A != 0;
    if (tint.A == 0) return;
    std::uint32_t packed = 0;
    for (const float part : {tint.A, tint.R, tint.G, tint.B})
        packed = packed << 8 | (static_cast<std::uint32_t>(FxMath::Ftol(part * 255)) & 255);
    static constexpr std::array<std::string_view, 13> names = {
        "regend_wind_obj00_Geom", "regend_wind_obj01_Geom", "regend_wind_obj02_Geom",
        "regend_wind_obj03_Geom", "regend_wind_obj04_Geom", "regend_wind_obj05_Geom",
        "regend_wind_obj06_Geom", "regend_wind_obj07_Geom", "regend_wind_obj08_Geom",
        "regend_wind_obj09_Geom", "regend_wind_obj10_Geom", "regend_wind_obj11_Geom",
        "regend_wind_obj12_Geom"};
    instance.Node4C->ForEach([&](FxNode& node) {
        if (std::ranges::find(names, node.D->Name) == names.end()) return;
        node.HasSpeedTint = true;
        node.Tint158 = tint.A;
        node.Tint17C = packed;
    });
}

// ---- Before the main camera looks

void FxManager::OnPreCullCam(Camera& camera) {
    if (Camera::Main() != Ref<Camera>(&camera)) return;
    const std::uint32_t now = Now();
    _r.BeginFrame(camera);
    const float dt = Time::Delta();
    const Planes planes = camera.FrustumPlanes();
    ForEachIn(_20, [&](FxInstance& instance) {
        if (instance.UpdatePrs2C) instance.UpdateAttach(dt);
        instance.Node4C->UpdateD97CF6(now, _r.Cam);
        D98807(*instance.Node4C, now, planes);
    });
    ForEachIn(_smokes, [&](FxSmoke& smoke) { smoke.F5C86F2(now, _r.Cam); });
    _bubble.F5C2DD0(now, _r.Cam);
    _r.FillDED75B();
    _r.DrawMeshes();
    for (const auto& smoke : _smokes) smoke->Draw(_r);
    _bubble.Draw(_r);
    _r.PassDEF8C2();
    static const bool isTraced = StartWords::Has("-fxlog");
    if (isTraced) LogMarks(now);
}

// Shared by all that show the same triangles.
static const Asset<Mesh>& MeshOf(const FxTriData& data) {
    if (data.Mesh || data.Pos.empty() || data.Idx.empty()) return data.Mesh;
    data.Mesh = Make<Mesh>("FxPc tri");
    std::vector<Vec3> positions;
    for (const Vec3& p : data.Pos) positions.push_back(FxCam::U(p));
    std::vector<std::uint32_t> triangles;
    for (std::size_t i = 0; i + 3 <= data.Idx.size(); i += 3)
        triangles.insert(triangles.end(), {data.Idx[i], data.Idx[i + 2], data.Idx[i + 1]});
    data.Mesh->SetPositions(positions);
    if (!data.Uv.empty()) data.Mesh->SetUv0(data.Uv);
    data.Mesh->SetTriangles(triangles);
    data.Mesh->Box = FxRenderer::Everywhere;
    return data.Mesh;
}

void FxManager::D98807(FxNode& node, std::uint32_t now, const Planes& planes) {
    if (!node.A0 || !node.VisOn) return;
    if (node.IsFx) DE0F5D(node, now, planes);
    if (const FxTriData* triangles = node.Triangles())
        if (const auto& mesh = MeshOf(*triangles)) _r.Meshes.push_back({&node, mesh});
    for (const auto& child : node.Children)
        if (!node.IsFx || !child->LayerD) D98807(*child, now, planes);
}

// The box of a node in the world; none where the file has none.
static std::optional<Bounds> D78014(const Mat34& m, const Vec3& low, const Vec3& high) {
    if (low.X == 1e-38f || low.X == 1e38f) return std::nullopt;
    if (Dot(low, low) < 1e-10f && Dot(high, high) < 1e-10f) return std::nullopt;
    constexpr float far = std::numeric_limits<float>::infinity();
    Vec3 least{far, far, far}, most = -least;
    for (int corner = 0; corner < 8; ++corner) {
        const Vec3 p = FxMath::F5C1F44(
            m, {corner & 4 ? high.X : low.X, corner & 2 ? high.Y : low.Y, corner & 1 ? high.Z : low.Z});
        least = {std::min(least.X, p.X), std::min(least.Y, p.Y), std::min(least.Z, p.Z)};
        most = {std::max(most.X, p.X), std::max(most.Y, p.Y), std::max(most.Z, p.Z)};
    }
    return BoundsOf(FxCam::U(least), FxCam::U(most));
}

// An effect with layers of particles, whose time goes on also where nobody sees them.
void FxManager::DE0F5D(FxNode& node, std::uint32_t now, const Planes& planes) {
    if (!node.DE0E10(now)) return;
    for (const auto& child : node.Children)
        if (child->LayerD) child->E0DAF3(node.T1C0);
    const auto box = D78014(node.W108, node.D->Box68, node.D->Box74);
    if (box && !IsInFront(planes, *box)) return;
    constexpr int farthest = 300;
    const Vec3 position{node.W108[3], node.W108[7], node.W108[11]};
    if (FxMath::Ftol(Dot(position - _r.Cam.Eye, _r.Cam.Fwd)) > farthest) return;
    for (const auto& child : node.Children)
        if (child->LayerD && child->B191) _r.List54.push_back(child.get());
}

}  // namespace Velmora::World::FxPcSys
