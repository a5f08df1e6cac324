// How the city's streamer builds a tile on the main thread, in steps that fit into frames, and takes it down.
#include <fmt/format.h>

#include <algorithm>

#include "base/Log.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "formats/MeshBuild.h"
#include "platform/core/Perf.h"
#include "platform/drawing/MeshRenderer.h"
#include "world/city/CityStreamer.h"
#include "world/city/RoadEnds.h"
#include "world/city/SignList.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// Adds the time until the end of the block.
class Stopwatch {
  public:
    explicit Stopwatch(double& ms) : _ms(ms), _start(Perf::T()) {}
    ~Stopwatch() { _ms += Perf::T() - _start; }
    Stopwatch(const Stopwatch&) = delete;
    Stopwatch& operator=(const Stopwatch&) = delete;

  private:
    double& _ms;
    double _start;
};

// Whether it has ended; waits for that on request.
template <class T> bool HasEnded(std::future<T>& work, bool waits) {
    if (waits) work.wait();
    return work.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

// More than a line.
bool IsSolid(const Asset<Mesh>& mesh) {
    constexpr float flat = 0.0001f;
    const Vec3& half = mesh->Box.Half;
    return mesh->VertexCount() >= 3 && (half.X < flat) + (half.Y < flat) + (half.Z < flat) < 2;
}

// What cannot be built costs the tile that alone.
template <class F> void Try(const std::pair<int, int>& tile, const char* what, F build) try {
    build();
} catch (const std::exception& error) {
    Log::Warning(fmt::format("city: tile ({}, {}) {}: {}", tile.first, tile.second, what, error.what()));
}

}  // namespace

bool CityStreamer::Step(Pending& tile, float budgetMs) {
    const bool waits = budgetMs == noLimit;
    const double end = Perf::T() + budgetMs;
    if (!tile.HasFile && !TakeFile(tile, waits)) return false;
    if (!tile.Kqf && !tile.File.Tile) {
        FinishEmpty(tile);
        return true;
    }
    if (!tile.Root) tile.Root = SceneObject::Create(tile.Name, Object());
    {
        const Stopwatch groups(tile.GroupsMs);
        if (!BuildSurfaces(tile, end)) return false;
    }
    if (tile.File.Tile) tile.File.Tile->Release();

    // Each of the stages has a frame of its own.
    const auto next = [&](Pending::Stage stage) {
        tile.Now = stage;
        _didStage = !waits;
        return !waits;
    };
    if (tile.Now == Pending::Collide) {
        const Stopwatch colliders(tile.CollidersMs);
        for (; tile.NextCollider < tile.Colliders.size(); ++tile.NextCollider) {
            if (Perf::T() >= end) return false;
            const auto& [mesh, object] = tile.Colliders[tile.NextCollider];
            object->Add<MeshCollider>(mesh);
        }
        if (next(Pending::Render)) return false;
    }
    if (tile.Now == Pending::Render) {
        const Stopwatch renderers(tile.RenderersMs);
        for (const auto& shown : tile.Root->GetAll<MeshRenderer>()) shown->CastsShadow = false;
        if (next(Pending::Plant)) return false;
    }
    if (tile.Now == Pending::Plant) {
        if (!HasEnded(tile.ExtraWork, waits)) return false;
        TakeExtras(tile);
        if (next(Pending::Furnish)) return false;
    }
    if (tile.Now == Pending::Furnish) {
        {
            const Stopwatch roadEnds(tile.RoadEndsMs);
            Try(tile.At, "road ends", [&] { RoadEnds::AddTo(tile.Root, Area, tile.Name); });
        }
        const Stopwatch props(tile.PropsMs);
        Try(tile.At, "props", [&] { Props::Apply(tile.Root, tile.Furniture); });
        if (next(Pending::Done)) return false;
    }
    Hold(tile);
    Log::Info(fmt::format("city: tile ({}, {}) {} colliders", tile.At.first, tile.At.second,
                          tile.Colliders.size()));
    return true;
}

// Leaves the queue before anybody hears of it: a handler may fail, or switch the area.
void CityStreamer::Hold(Pending& tile) {
    _tiles[tile.At] = tile.Root;
    std::erase_if(_pending, [&tile](const auto& queued) { return queued.get() == &tile; });
    if (tile.Root) TileReady(tile.Root);
}

bool CityStreamer::TakeFile(Pending& tile, bool waits) {
    if (tile.IsZvt ? !HasEnded(tile.Zvt, waits) : !HasEnded(tile.Parse, waits)) return false;
    tile.HasFile = true;
    try {
        if (tile.IsZvt)
            tile.File = tile.Zvt.get();
        else
            tile.Kqf = tile.Parse.get();
    } catch (const std::exception& error) {
        Log::Warning(fmt::format("city: tile ({}, {}): {}", tile.At.first, tile.At.second, error.what()));
    }
    return true;
}

// Nothing to see but road ends, if there are walls.
void CityStreamer::FinishEmpty(Pending& tile) {
    Log::Info(fmt::format("city: tile ({}, {}) none{}", tile.At.first, tile.At.second,
                          tile.WallsOnly ? " (walls only)" : ""));
    if (tile.WallsOnly) {
        tile.Root = SceneObject::Create(tile.Name, Object());
        Try(tile.At, "road ends", [&] { RoadEnds::AddTo(tile.Root, Area, tile.Name); });
    }
    Hold(tile);
}

// ---- Surfaces

bool CityStreamer::BuildSurfaces(Pending& tile, double end) {
    const std::size_t groups = tile.File.Tile ? tile.File.Tile->Groups.size() : tile.Kqf->Groups.size();
    while (tile.Next < groups) {
        if (Perf::T() >= end) return false;
        const std::size_t group = tile.Next++;
        if (!tile.File.Plan.MergedGroups.contains(group)) BuildGroup(tile, group);
    }
    while (tile.NextMerged < tile.File.Plan.Groups.size()) {
        if (Perf::T() >= end) return false;
        BuildMerged(tile, tile.File.Plan.Groups[tile.NextMerged++]);
    }
    return true;
}

void CityStreamer::BuildGroup(Pending& tile, std::size_t group) {
    Resources& owned = _resources[tile.Root.Id()];
    Asset<Mesh> mesh;
    TileMaterials::Look look;
    const auto take = [&](const auto& from) {
        look = {from.Texture, from.Light, from.Alpha || from.Texture.ends_with('@'),
                IsSign(tile.Name, from.Texture, from.Light)};
    };
    {
        const Stopwatch meshes(tile.MeshMs);
        if (tile.File.Tile) {
            take(tile.File.Tile->Groups[group]);
            mesh = tile.File.Tile->MakeMesh(tile.File.Tile->Groups[group]);
        } else {
            take(tile.Kqf->Groups[group]);
            mesh = MeshBuild::FromTileGroup(tile.Kqf->Groups[group]);
        }
        owned.Meshes.push_back(mesh);
    }
    Asset<Material> material;
    {
        const Stopwatch materials(tile.MatMs);
        material = _materials.Use(look);
        owned.Looks.push_back(look);
    }
    const Stopwatch objects(tile.ObjMs);
    const auto object = SceneObject::Create(look.Texture, tile.Root);
    object->Add<MeshRenderer>(mesh, material);
    if (!look.Cut && IsSolid(mesh)) tile.Colliders.emplace_back(mesh, object);
}

void CityStreamer::BuildMerged(Pending& tile, ArrayBatch::Merged& merged) {
    Resources& owned = _resources[tile.Root.Id()];
    const std::string first = merged.Names[0];
    Asset<Mesh> mesh;
    Asset<TextureArray> array;
    try {
        mesh = ArrayBatch::MakeMesh(merged);
        owned.Meshes.push_back(mesh);
        array = ArrayBatch::MakeArray(merged);
    } catch (const std::exception& error) {
        Log::Warning(fmt::format("city: tile ({}, {}) joined group {}: {} - the array way off", tile.At.first,
                                 tile.At.second, first, error.what()));
        return;
    }
    const auto material = merged.Cut ? Mats::FieldCutout() : Mats::Field();
    material->SetKeyword("_KQ_ARRAY", true);
    material->Set("_MainArr", Asset<Texture>(array));
    owned.Own.emplace_back(material);
    owned.Own.emplace_back(array);
    if (!merged.Cut && !merged.Light.empty()) {
        _materials.UseTexture(merged.Light, material, "_LightMap");
        owned.Lights.push_back(merged.Light);
    }
    const auto object = SceneObject::Create("joined " + first, tile.Root);
    object->Add<MeshRenderer>(mesh, material);
    ++tile.Joined;
    if (!merged.Cut && IsSolid(mesh)) tile.Colliders.emplace_back(mesh, object);
}

bool CityStreamer::IsSign(const std::string& tile, const std::string& texture,
                          const std::string& light) const {
    const auto signs = SignList::Of(Area, tile);
    return signs && signs->contains({texture, light});
}

// ---- Trees, and the props for the next stage

void CityStreamer::TakeExtras(Pending& tile) {
    const Stopwatch trees(tile.TreesMs);
    Try(tile.At, "trees / props", [&] {
        Extras extras = tile.ExtraWork.get();
        tile.Furniture = std::move(extras.Furniture);
        Trees::Apply(tile.Root, extras.Plants);
    });
}

void CityStreamer::Unload(const Ref<SceneObject>& root) {
    if (!root) return;
    for (const auto& shown : root->GetAll<MeshRenderer>()) Destroy(shown->Shape);
    for (const auto& solid : root->GetAll<MeshCollider>()) Destroy(solid->Shape);
    if (const auto owned = _resources.extract(root.Id())) {
        for (const auto& mesh : owned.mapped().Meshes) Destroy(mesh);
        for (const auto& look : owned.mapped().Looks) _materials.Release(look);
        for (const auto& thing : owned.mapped().Own) Destroy(thing);
        for (const auto& light : owned.mapped().Lights) _materials.ReleaseTexture(light);
    }
    Destroy(root);
}

}  // namespace Velmora::World
