#include "world/city/TileBuild.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/Futures.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "formats/Mats.h"
#include "formats/MeshBuild.h"
#include "platform/core/Perf.h"
#include "platform/drawing/MeshRenderer.h"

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
    return IsReady(work);
}

// More than a line.
bool IsSolid(const Asset<Mesh>& mesh) {
    constexpr float flat = 0.0001f;
    const Vec3& half = mesh->Box.Half;
    return mesh->VertexCount() >= 3 && (half.X < flat) + (half.Y < flat) + (half.Z < flat) < 2;
}

// What cannot be read or built costs the tile that alone.
template <class F> void Try(const TileBuild::Key& tile, const std::string& what, F build) try {
    build();
} catch (const std::exception& error) {
    Log::Warning("city: tile " + TileBuild::Text(tile) + what + ": " + error.what());
}

std::optional<ByteBuffer> TextureFile(const std::string& texture) {
    const std::string path = "field/tex/" + texture + ".kqt";
    return GameData::Exists(path) ? std::optional(GameData::Bytes(path)) : std::nullopt;
}

ArrayBatch::Plan PlanBatches(const ZvtTile& tile, const SignList& signs, const std::string& name) try {
    return ArrayBatch::Make(tile, TextureFile, [&](std::size_t group) {
        return signs.Has(tile.Groups[group].Texture, tile.Groups[group].Light);
    });
} catch (const std::exception& error) {
    Log::Warning("city: tile " + name + " array batching: " + error.what());
    return {};
}

}  // namespace

// ---- Who hears of it

void ParsedNews::Tell(const std::string& name, const KqfTile* tile) {
    const std::shared_lock lock(_telling);
    Listeners.Tell(
        [&name](const std::exception& error) {
            Log::Warning("city: tile " + name + " parsed: " + error.what());
        },
        name, tile);
}

void ParsedNews::End() {
    Listeners.Clear();
    const std::unique_lock untilAllHaveHeard(_telling);
}

// ---- Reading

std::string TileBuild::Text(const Key& at) { return fmt::format("({}, {})", at.first, at.second); }

bool TileBuild::ReadsOldFiles() {
    static const bool isOn = StartWords::Has("-nozvt");
    return isOn;
}

static std::string PathOf(const std::string& area, const std::string& name) {
    return "field/" + area + "/" + name;
}

TileBuild::TileBuild(std::string area, const Key& at, const ObjectRef& city, TileMaterials& materials,
                     const std::shared_ptr<ParsedNews>& news)
    : At(at),
      _area(std::move(area)),
      _name(KqfTile::Name(_area, at.first, at.second)),
      _city(city),
      _materials(materials) {
    WorkerPool& workers = WorkerPool::Shared();
    const bool isBatched = ArrayBatch::Enabled();  // before a worker asks, who may not know the start words
    _readingExtras = workers.Run([area = _area, name = _name, at] {
        Extras extras;
        Try(at, " trees", [&] { extras.Plants = Trees::Prepare(area, name); });
        Try(at, " props", [&] { extras.Furniture = Props::Prepare(area, name); });
        return extras;
    });
    _reading = workers.Run([area = _area, at, isOld = ReadsOldFiles(), isBatched, news] {
        return Read(area, at, isOld, isBatched, *news);
    });
}

// Whoever has the ground or the walls from other files hears of the tile, too, when its surfaces cannot be
// read.
TileBuild::Surfaces TileBuild::Read(const std::string& area, const Key& at, bool isOld, bool isBatched,
                                    ParsedNews& news) {
    const std::string name = KqfTile::Name(area, at.first, at.second), path = PathOf(area, name);
    Surfaces read;
    read.Signs = SignList::Of(area, name);
    Try(at, " road ends", [&] { read.Markers = RoadEnds::Prepare(area, name); });
    read.IsZvt = !isOld && GameData::Exists(path + ".zvt") && GameData::Exists(path + ".col");
    const bool hasFile = read.IsZvt || GameData::Exists(path + ".kqf");
    if (hasFile)
        Try(at, "", [&] {
            if (read.IsZvt) {
                DataStream stream = GameData::Open(path + ".zvt");
                read.Zvt = ZvtTile::Read(stream, GameData::Path(path + ".zvt"));
            } else {
                read.Kqf = KqfTile::Load(GameData::Bytes(path + ".kqf"));
            }
        });
    read.IsTold = read.Kqf || read.Zvt || GameData::Exists(path + ".walls") ||
                  (hasFile && GameData::Exists(path + ".col"));
    if (read.IsTold) news.Tell(name, read.Kqf ? &*read.Kqf : nullptr);
    if (read.Zvt && isBatched) read.Plan = PlanBatches(*read.Zvt, read.Signs, name);
    return read;
}

bool TileBuild::TakeSurfaces(bool waits) {
    if (!_reading.valid()) return true;
    if (!HasEnded(_reading, waits)) return false;
    Try(At, "", [&] { _from = _reading.get(); });
    return true;
}

// ---- Building

TileBuild::Progress TileBuild::Step(double budgetMs) {
    const double start = Perf::T();
    const Progress progress = Build(start + budgetMs);
    const double took = Perf::T() - start;
    _ms.Main += took;
    _ms.Worst = std::max(_ms.Worst, took);
    return progress;
}

TileBuild::Progress TileBuild::Build(double end) {
    if (!TakeSurfaces(end == NoLimit)) return Progress::Unfinished;
    if (!_from.Kqf && !_from.Zvt) {
        FinishEmpty();
        return Progress::Finished;
    }
    if (!Tile) Tile = std::make_unique<CityTile>(_name, _city, _materials);
    {
        const Stopwatch groups(_ms.Groups);
        if (!BuildSurfaces(end)) return Progress::Unfinished;
    }
    if (_from.Zvt) _from.Zvt->Release();
    constexpr bool (TileBuild::*stages[])(double) = {&TileBuild::Collide, &TileBuild::Render,
                                                     &TileBuild::Plant, &TileBuild::Furnish};
    while (_stage < std::size(stages)) {
        const auto stage = stages[_stage];  // by itself, or g++ 12 checks a wrong index under sanitizers
        if (!(this->*stage)(end)) return Progress::Unfinished;
        ++_stage;
        if (end != NoLimit) return Progress::EndOfStage;
    }
    Log::Info(fmt::format("city: tile {} {} colliders", Text(At), _colliders.size()));
    return Progress::Finished;
}

// Nothing to see but road ends, if there are walls.
void TileBuild::FinishEmpty() {
    Log::Info("city: tile " + Text(At) + " none" + (_from.IsTold ? " (walls only)" : ""));
    if (!_from.IsTold) return;
    Tile = std::make_unique<CityTile>(_name, _city, _materials);
    Try(At, " road ends", [&] { RoadEnds::Apply(Tile->Root, _from.Markers); });
}

std::string TileBuild::Cost() const {
    const auto ms = [](double value) { return Fixed(value, 1); };
    return fmt::format("city: tile {} {}{} main thread {} ms, worst frame {} ms ", Text(At),
                       _from.IsZvt ? "zvt" : "kqf",
                       _from.Plan.MergedGroups.empty() ? ""
                                                       : fmt::format(" joined {} groups into {}",
                                                                     _from.Plan.MergedGroups.size(), _joined),
                       ms(_ms.Main), ms(_ms.Worst)) +
           fmt::format("(groups {} = mesh {} + objects {} + material {}, colliders {}, renderers {}, ",
                       ms(_ms.Groups), ms(_ms.Meshes), ms(_ms.Objects), ms(_ms.Materials), ms(_ms.Colliders),
                       ms(_ms.Renderers)) +
           fmt::format("trees {}, road ends {}, props {})", ms(_ms.Trees), ms(_ms.RoadEnds), ms(_ms.Props));
}

// ---- Surfaces

bool TileBuild::BuildSurfaces(double end) {
    const std::size_t groups = _from.Zvt ? _from.Zvt->Groups.size() : _from.Kqf->Groups.size();
    while (_group < groups) {
        if (Perf::T() >= end) return false;
        const std::size_t group = _group++;
        if (!_from.Plan.MergedGroups.contains(group)) BuildGroup(group);
    }
    while (_merged < _from.Plan.Groups.size()) {
        if (Perf::T() >= end) return false;
        BuildMerged(_from.Plan.Groups[_merged++]);
    }
    return true;
}

void TileBuild::BuildGroup(std::size_t group) {
    Asset<Mesh> mesh;
    TileMaterials::Look look;
    const auto take = [&](const auto& from) {
        look = {from.Texture, from.Light, from.Alpha || from.Texture.ends_with('@'),
                _from.Signs.Has(from.Texture, from.Light)};
    };
    {
        const Stopwatch meshes(_ms.Meshes);
        if (_from.Zvt) {
            take(_from.Zvt->Groups[group]);
            mesh = _from.Zvt->MakeMesh(_from.Zvt->Groups[group]);
        } else {
            take(_from.Kqf->Groups[group]);
            mesh = MeshBuild::FromTileGroup(_from.Kqf->Groups[group]);
        }
    }
    Asset<Material> material;
    {
        const Stopwatch materials(_ms.Materials);
        material = _materials.Use(look);
        Tile->Looks.push_back(look);
    }
    Show(look.Texture, mesh, material, look.Cut);
}

void TileBuild::BuildMerged(ArrayBatch::Merged& merged) {
    const std::string first = merged.Names[0];
    Asset<Mesh> mesh;
    Asset<TextureArray> array;
    try {
        mesh = ArrayBatch::MakeMesh(merged);
        array = ArrayBatch::MakeArray(merged);
        array->Recreate =
            [layers = ArrayBatch::Merged{.Picture = merged.Picture, .Names = merged.Names}]() mutable {
                for (const std::string& name : layers.Names)
                    layers.Slices.push_back(TextureFile(name).value());
                return ArrayBatch::MakeArray(layers);
            };
    } catch (const std::exception& error) {
        Log::Warning(fmt::format("city: tile {} joined group {}: {} - the array way off", Text(At), first,
                                 error.what()));
        return;
    }
    const auto material = merged.Cut ? Mats::FieldCutout() : Mats::Field();
    material->SetKeyword("_KQ_ARRAY", true);
    material->Set("_MainArr", Asset<Texture>(array));
    Tile->Own.emplace_back(material);
    Tile->Own.emplace_back(array);
    if (!merged.Cut && !merged.Light.empty()) {
        _materials.UseTexture(merged.Light, material, "_LightMap");
        Tile->Lights.push_back(merged.Light);
    }
    ++_joined;
    Show("joined " + first, mesh, material, merged.Cut);
}

void TileBuild::Show(const std::string& name, const MeshAsset& mesh, const Asset<Material>& material,
                     bool isCut) {
    const Stopwatch objects(_ms.Objects);
    Tile->Own.emplace_back(mesh);
    const auto object = SceneObject::Create(name, Tile->Root);
    object->Add<MeshRenderer>(mesh, material);
    if (!isCut && IsSolid(mesh)) _colliders.emplace_back(mesh, object);
}

// ---- Stages

bool TileBuild::Collide(double end) {
    const Stopwatch colliders(_ms.Colliders);
    for (; _collider < _colliders.size(); ++_collider) {
        if (Perf::T() >= end) return false;
        const auto& [mesh, object] = _colliders[_collider];
        object->Add<MeshCollider>(mesh);
    }
    return true;
}

bool TileBuild::Render(double) {
    const Stopwatch renderers(_ms.Renderers);
    for (const auto& shown : Tile->Root->GetAll<MeshRenderer>()) shown->CastsShadow = false;
    return true;
}

bool TileBuild::Plant(double end) {
    if (!HasEnded(_readingExtras, end == NoLimit)) return false;
    const Stopwatch trees(_ms.Trees);
    Try(At, " trees / props", [&] {
        _extras = _readingExtras.get();
        Trees::Apply(Tile->Root, _extras.Plants);
    });
    return true;
}

bool TileBuild::Furnish(double end) {
    if (!std::exchange(_hasRoadEnds, true)) {
        const Stopwatch roadEnds(_ms.RoadEnds);
        Try(At, " road ends", [&] { RoadEnds::Apply(Tile->Root, _from.Markers); });
    }
    const Stopwatch props(_ms.Props);
    bool isDone = true;
    Try(At, " props", [&] { isDone = Props::Apply(Tile->Root, _extras.Furniture, end); });
    return isDone;
}

}  // namespace Velmora::World
