/*
 * Reads the files of a city tile on two workers and builds its scene objects on the main thread, a
 * slice of time per call. The constructor starts both workers; one result goes into _files, the
 * other, with trees and props, into _extras. Each Step runs BuildUntil from its top, and the _next
 * counters make it continue where the last one stopped: first the surfaces, then the merged ones,
 * then four stages. AddObject collects the solid meshes in _solid, from which AddColliders works
 * later. Most parts are built inside Try, so that an error costs a part and not the tile.
 */
#include "world/city/TileBuild.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "base/Files.h"
#include "base/Futures.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "formats/Kqt.h"
#include "formats/Mats.h"
#include "formats/MeshBuild.h"
#include "platform/core/Perf.h"
#include "platform/drawing/Drawing.h"
#include "platform/drawing/MeshRenderer.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// Adds the milliseconds from its construction to its destruction to a sum.
class Stopwatch {
  public:
    // Keeps a reference to the sum, which must therefore outlive the stopwatch. Because the
    // destructor adds the time, returning early or throwing is measured, too.
    explicit Stopwatch(double& ms) : _ms(ms), _start(Perf::T()) {}
    ~Stopwatch() { _ms += Perf::T() - _start; }
    Stopwatch(const Stopwatch&) = delete;
    Stopwatch& operator=(const Stopwatch&) = delete;

  private:
    double& _ms;
    double _start;
};

// Whether a worker has finished. If `waits` is true, waits until it has, unless the disk does not answer:
// Android reports an app whose main thread is busy for 5 seconds.
template <class T> bool HasFinished(std::future<T>& work, bool waits) {
    constexpr int otherFiles = 5;  // few, because a failing disk can take long for each
    // Asks after every 3 seconds of waiting whether the disk still answers. If it does not,
    // `waits` becomes false, the loop ends, and the caller gets false although it wanted to wait.
    while (waits && work.wait_for(std::chrono::seconds(3)) != std::future_status::ready)
        waits = Files::DiskAnswers(GameData::Root(), otherFiles);
    return IsReady(work);
}

// Whether a mesh can be a collider: it needs three vertices, and a bounding box that extends along at least
// two axes.
bool HasArea(const Asset<Mesh>& mesh) {
    constexpr float flat = 0.0001f;
    const Vec3& half = mesh->Box.Half;
    // Adds up the axes that are flat. Level ground with half sizes 5, 0 and 5 has one flat axis
    // and passes; a line with 5, 0 and 0 has two and does not.
    return mesh->VertexCount() >= 3 && (half.X < flat) + (half.Y < flat) + (half.Z < flat) < 2;
}

// Reads or builds one part of a tile. If that fails, logs a warning, so that the tile appears without that
// part.
template <class F> void Try(const TileKey& tile, const std::string& part, F build) try {
    build();
} catch (const std::exception& error) {
    Log::Warning("city: tile " + TileBuild::Text(tile) + part + ": " + error.what());
}

std::optional<ByteBuffer> TextureFile(const std::string& texture) {
    const std::string path = "field/tex/" + texture + ".kqt";
    return GameData::Exists(path) ? std::optional(GameData::Bytes(path)) : std::nullopt;
}

// If planning fails, the empty plan makes BuildSurfaces build each surface separately, so the tile
// still appears complete.
ArrayBatch::Plan PlanBatches(const ZvtTile& tile, const SignList& signs, const std::string& name) try {
    // Signboards need a material of their own.
    return ArrayBatch::Make(tile, TextureFile, [&](std::size_t surface) {
        return signs.Has(tile.Groups[surface].Texture, tile.Groups[surface].Light);
    });
} catch (const std::exception& error) {
    Log::Warning("city: tile " + name + " array batching: " + error.what());
    return {};
}

}  // namespace

// ---- The event TileParsed

void ParsedNotifier::Notify(const std::string& name, const KqfTile* tile) {
    // Shared, so that several workers can raise the event at the same time, while Stop can wait
    // for all of them with its exclusive lock.
    const std::shared_lock lock(_notifying);
    Listeners.CallAll(
        [&name](const std::exception& error) {
            Log::Warning("city: tile " + name + " parsed: " + error.what());
        },
        name, tile);
}

// The order matters: the stop request releases handlers that wait for the disk, clearing the
// listeners keeps later events from reaching them, and only then does the lock wait for the
// running ones. A handler must not call this, because it would wait for itself.
void ParsedNotifier::Stop() {
    _stop.request_stop();
    Listeners.Clear();
    const std::unique_lock untilHandlersHaveReturned(_notifying);
}

// ---- Reading

std::string TileBuild::Text(const TileKey& key) { return fmt::format("({}, {})", key.first, key.second); }

bool TileBuild::ReadsOldFiles() {
    static const bool isOn = StartWords::Has("-nozvt");
    return isOn;
}

static std::string PathOf(const std::string& area, const std::string& name) {
    return "field/" + area + "/" + name;
}

// The tasks capture copies and a share of the notifier, but not `this`, so they do not touch this
// object if it is destroyed while they run.
TileBuild::TileBuild(std::string area, const TileKey& key, const ObjectRef& city, TileMaterials& materials,
                     const std::shared_ptr<ParsedNotifier>& notifier)
    : Key(key),
      _area(std::move(area)),
      _name(KqfTile::Name(_area, key.first, key.second)),
      _city(city),
      _materials(materials) {
    WorkerPool& workers = WorkerPool::Shared();
    const bool mergesSurfaces = ArrayBatch::Enabled();  // must be called on the main thread
    // Wait for the disk, because a tile is only read once, and the player would fall through missing ground.
    _readingExtras = workers.Run([area = _area, name = _name, key, notifier] {
        const Files::Patience patience(GameData::Root(), notifier->StopToken());
        Extras extras;
        // Trees and props are tried separately, so that damaged trees do not cost the tile its
        // props.
        Try(key, " trees", [&] { extras.TreeMesh = Trees::Prepare(area, name); });
        Try(key, " props", [&] { extras.PropMeshes = Props::Prepare(area, name); });
        return extras;
    });
    _readingFiles =
        workers.Run([area = _area, key, readsOldFiles = ReadsOldFiles(), mergesSurfaces, notifier] {
            const Files::Patience patience(GameData::Root(), notifier->StopToken());
            return Read(area, key, readsOldFiles, mergesSurfaces, *notifier);
        });
}

TileBuild::TileFiles TileBuild::Read(const std::string& area, const TileKey& key, bool readsOldFiles,
                                     bool mergesSurfaces, ParsedNotifier& notifier) {
    const std::string name = KqfTile::Name(area, key.first, key.second);
    const std::string path = PathOf(area, name);
    TileFiles files;
    files.Signs = SignList::Of(area, name);
    Try(key, " road ends", [&] { files.Ends = RoadEnds::Prepare(area, name); });
    // The new format counts only if both of its files exist; a tile with a ".zvt" but no ".col"
    // file is read from its ".kqf" file.
    files.IsZvt = !readsOldFiles && GameData::Exists(path + ".zvt") && GameData::Exists(path + ".col");
    const bool hasSurfaces = files.IsZvt || GameData::Exists(path + ".kqf");
    if (hasSurfaces)
        Try(key, "", [&] {
            if (files.IsZvt) {
                DataStream stream = GameData::Open(path + ".zvt");
                files.Zvt = ZvtTile::Read(stream, GameData::Path(path + ".zvt"));
            } else {
                files.Kqf = KqfTile::Load(GameData::Bytes(path + ".kqf"));
            }
        });
    // The event is also raised if the surfaces cannot be read, but the tile has a file with its ground or its
    // walls.
    files.IsParsed = files.Kqf || files.Zvt || GameData::Exists(path + ".walls") ||
                     (hasSurfaces && GameData::Exists(path + ".col"));
    // Handlers get nullptr if the surfaces come from a ".zvt" file or could not be read. The
    // pointer refers to a local variable, so it is valid only during the call.
    if (files.IsParsed) notifier.Notify(name, files.Kqf ? &*files.Kqf : nullptr);
    if (files.Zvt && mergesSurfaces) files.Plan = PlanBatches(*files.Zvt, files.Signs, name);
    return files;
}

bool TileBuild::ReceiveFiles(bool waits) {
    // get() below leaves the future without a state, so later steps return here and keep the files
    // they have.
    if (!_readingFiles.valid()) return true;
    if (!HasFinished(_readingFiles, waits)) return false;
    // get() throws again what the worker threw. Then _files keeps its default values, and
    // BuildUntil treats the tile as one without surfaces.
    Try(Key, "", [&] { _files = _readingFiles.get(); });
    return true;
}

// ---- Building

TileBuild::Progress TileBuild::Step(double budgetMs) {
    const double start = Perf::T();
    // With NoLimit the sum is still infinity, so the functions below can recognize the unlimited
    // case by comparing `end` with NoLimit.
    const Progress progress = BuildUntil(start + budgetMs);
    const double duration = Perf::T() - start;
    _ms.Main += duration;
    _ms.Worst = std::max(_ms.Worst, duration);
    return progress;
}

TileBuild::Progress TileBuild::BuildUntil(double end) {
    if (!ReceiveFiles(end == NoLimit)) return Progress::Unfinished;
    if (!_files.Kqf && !_files.Zvt) {
        FinishWithoutSurfaces();
        return Progress::Finished;
    }
    if (!Tile) Tile = std::make_unique<CityTile>(_name, _city, _materials);
    {
        const Stopwatch groups(_ms.Groups);
        if (!BuildSurfaces(end)) return Progress::Unfinished;
    }
    // Later steps come through here again, but by then BuildSurfaces has no surface left to build
    // from this data.
    if (_files.Zvt) _files.Zvt->Release();
    // AddTrees must come before AddRoadEndsAndProps, because it fetches _extras, which holds the
    // props as well.
    constexpr bool (TileBuild::*stages[])(double) = {&TileBuild::AddColliders, &TileBuild::SwitchShadowsOff,
                                                     &TileBuild::AddTrees, &TileBuild::AddRoadEndsAndProps};
    while (_nextStage < std::size(stages)) {
        // This variable is necessary: without it, g++ 12 reports a wrong index if sanitizers are on.
        const auto stage = stages[_nextStage];
        if (!(this->*stage)(end)) return Progress::Unfinished;
        ++_nextStage;
        // With a limit, even the last stage ends the step, and only the next step reports
        // Finished. If every stage fits into its frame, a tile therefore takes five steps after
        // its files have arrived and its surfaces are built in the first: four end with
        // EndOfStage, the fifth with Finished.
        if (end != NoLimit) return Progress::EndOfStage;
    }
    Log::Info(fmt::format("city: tile {} {} colliders", Text(Key), _solid.size()));
    return Progress::Finished;
}

void TileBuild::FinishWithoutSurfaces() {
    Log::Info("city: tile " + Text(Key) + " none" + (_files.IsParsed ? " (walls only)" : ""));
    // Tile stays nullptr here, which tells the owner that there is nothing to show.
    if (!_files.IsParsed) return;
    Tile = std::make_unique<CityTile>(_name, _city, _materials);
    Try(Key, " road ends", [&] { RoadEnds::Apply(Tile->Root, _files.Ends); });
}

// The time for groups includes those for mesh, objects and material. It can exceed their sum,
// because BuildMerged measures only its objects separately.
std::string TileBuild::TimesForLog() const {
    const auto ms = [](double value) { return Fixed(value, 1); };
    const std::size_t merged = _files.Plan.MergedGroups.size();
    return fmt::format("city: tile {} {}{} main thread {} ms, worst frame {} ms ", Text(Key),
                       _files.IsZvt ? "zvt" : "kqf",
                       merged == 0 ? "" : fmt::format(" joined {} groups into {}", merged, _mergedMeshes),
                       ms(_ms.Main), ms(_ms.Worst)) +
           fmt::format("(groups {} = mesh {} + objects {} + material {}, colliders {}, renderers {}, ",
                       ms(_ms.Groups), ms(_ms.Meshes), ms(_ms.Objects), ms(_ms.Materials), ms(_ms.Colliders),
                       ms(_ms.Renderers)) +
           fmt::format("trees {}, road ends {}, props {})", ms(_ms.Trees), ms(_ms.RoadEnds), ms(_ms.Props));
}

// ---- Surfaces

// Builds first the surfaces that are not merged, and then the merged ones.
bool TileBuild::BuildSurfaces(double end) {
    const std::size_t count = _files.Zvt ? _files.Zvt->Groups.size() : _files.Kqf->Groups.size();
    while (_nextSurface < count) {
        // The time is checked before a surface and not during it, so a step can exceed its budget
        // by the duration of one surface.
        if (Perf::T() >= end) return false;
        const std::size_t surface = _nextSurface++;
        // Merged surfaces are left to the second loop. Tiles from ".kqf" files have an empty plan,
        // so all their surfaces are built here.
        if (!_files.Plan.MergedGroups.contains(surface)) BuildSurface(surface);
    }
    while (_nextMerged < _files.Plan.Groups.size()) {
        if (Perf::T() >= end) return false;
        BuildMerged(_files.Plan.Groups[_nextMerged++]);
    }
    return true;
}

void TileBuild::BuildSurface(std::size_t surface) {
    // A surface is cut out if its group says so or if the name of its texture ends with '@'. The
    // lambda is generic because the two file formats have different group types.
    const auto keyOf = [this](const auto& group) {
        return TileMaterials::MaterialKey{group.Texture, group.Light,
                                          group.Alpha || group.Texture.ends_with('@'),
                                          _files.Signs.Has(group.Texture, group.Light)};
    };
    Asset<Mesh> mesh;
    TileMaterials::MaterialKey key;
    {
        const Stopwatch meshes(_ms.Meshes);
        if (_files.Zvt) {
            key = keyOf(_files.Zvt->Groups[surface]);
            mesh = _files.Zvt->MakeMesh(_files.Zvt->Groups[surface]);
        } else {
            key = keyOf(_files.Kqf->Groups[surface]);
            mesh = MeshBuild::FromTileGroup(_files.Kqf->Groups[surface]);
        }
    }
    Asset<Material> material;
    {
        const Stopwatch materials(_ms.Materials);
        material = _materials.UseMaterial(key);
        // Adds one entry per use, even if surfaces share a material, because TileMaterials counts
        // uses and needs one release for each.
        Tile->UsedMaterials.push_back(key);
    }
    AddObject(key.Texture, mesh, material, key.IsCutOut);
}

void TileBuild::BuildMerged(ArrayBatch::Merged& merged) {
    const std::string first = merged.Names[0];
    Asset<Mesh> mesh;
    Asset<TextureArray> array;
    try {
        mesh = ArrayBatch::MakeMesh(merged);
        array = ArrayBatch::MakeArray(merged);
        // If the graphics memory is lost, the array is made again from its files.
        array->Recreate = [shape = merged.LayerShape, names = merged.Names] {
            // Only the shape and the names are captured, so the texture data need not stay in
            // memory. A file whose header no longer has the same shape is rejected, since all
            // layers of an array must match.
            ArrayBatch::Merged layers{.LayerShape = shape, .Names = names};
            for (const std::string& name : names) {
                auto file = std::make_shared<const ByteBuffer>(TextureFile(name).value());
                if (Kqt::ReadHeader(*file) != shape) throw InvalidDataException("damaged texture " + name);
                layers.Slices.push_back(std::move(file));
            }
            return ArrayBatch::MakeArray(layers);
        };
        array->IsRecreateThreadSafe = true;
        Drawing::Current().Prepare(array);
    } catch (const std::exception& error) {
        Log::Warning(fmt::format("city: tile {} joined group {}: {} - the array way off", Text(Key), first,
                                 error.what()));
        return;
    }
    const auto material = merged.IsCutOut ? Mats::FieldCutout() : Mats::Field();
    material->SetKeyword("_KQ_ARRAY", true);
    material->Set("_MainArr", Asset<Texture>(array));
    // Unlike the materials in BuildSurface, this one is not shared through TileMaterials, so the
    // tile itself owns it and the array.
    Tile->OwnAssets.emplace_back(material);
    Tile->OwnAssets.emplace_back(array);
    // Cut-out surfaces have no light map, just as UseMaterial drops it from their key. The light
    // map is shared with other tiles, so its use is recorded for the release.
    if (!merged.IsCutOut && !merged.Light.empty()) {
        _materials.UseTexture(merged.Light, material, "_LightMap");
        Tile->UsedTextures.push_back(merged.Light);
    }
    ++_mergedMeshes;
    AddObject("joined " + first, mesh, material, merged.IsCutOut);
}

void TileBuild::AddObject(const std::string& name, const MeshAsset& mesh, const Asset<Material>& material,
                          bool isCutOut) {
    const Stopwatch objects(_ms.Objects);
    Tile->OwnAssets.emplace_back(mesh);
    const auto object = SceneObject::Create(name, Tile->Root);
    object->Add<MeshRenderer>(mesh, material);
    // Cut-out surfaces get no collider, so cars pass through them.
    if (!isCutOut && HasArea(mesh)) _solid.emplace_back(mesh, object);
}

// ---- The stages after the surfaces

bool TileBuild::AddColliders(double end) {
    const Stopwatch colliders(_ms.Colliders);
    // The counter only moves on after a collider has been added, so the next call begins with the
    // one that the time did not allow.
    for (; _nextCollider < _solid.size(); ++_nextCollider) {
        if (Perf::T() >= end) return false;
        const auto& [mesh, object] = _solid[_nextCollider];
        object->Add<MeshCollider>(mesh);
    }
    return true;
}

// Ignores the time limit and completes in one call.
bool TileBuild::SwitchShadowsOff(double) {
    const Stopwatch renderers(_ms.Renderers);
    for (const auto& renderer : Tile->Root->GetAll<MeshRenderer>()) renderer->CastsShadow = false;
    return true;
}

bool TileBuild::AddTrees(double end) {
    // Waiting for the worker is not part of the time for trees, because the stopwatch starts
    // afterwards.
    if (!HasFinished(_readingExtras, end == NoLimit)) return false;
    const Stopwatch trees(_ms.Trees);
    Try(Key, " trees / props", [&] {
        // The result is stored before the trees are added, so the props are kept if Trees::Apply
        // throws. The stage then still counts as done, which matters because get() works only
        // once.
        _extras = _readingExtras.get();
        Trees::Apply(Tile->Root, _extras.TreeMesh);
    });
    return true;
}

bool TileBuild::AddRoadEndsAndProps(double end) {
    // The props can take several calls. The flag keeps the road ends from being added again in
    // each of them.
    if (!std::exchange(_hasRoadEnds, true)) {
        const Stopwatch roadEnds(_ms.RoadEnds);
        Try(Key, " road ends", [&] { RoadEnds::Apply(Tile->Root, _files.Ends); });
    }
    const Stopwatch props(_ms.Props);
    // Stays true if Props::Apply throws, so that a failure ends the stage instead of being
    // repeated in every frame.
    bool isDone = true;
    Try(Key, " props", [&] { isDone = Props::Apply(Tile->Root, _extras.PropMeshes, end); });
    return isDone;
}

}  // namespace Velmora::World
