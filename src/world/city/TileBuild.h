// Turns the files of one city tile into scene objects. Worker threads read the files. The main thread then
// builds the objects in small steps, so that no frame takes too long.
#pragma once

#include <future>
#include <limits>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "base/Event.h"
#include "formats/KqfTile.h"
#include "formats/ZvtTile.h"
#include "world/city/ArrayBatch.h"
#include "world/city/CityTile.h"
#include "world/city/Props.h"
#include "world/city/RoadEnds.h"
#include "world/city/SignList.h"
#include "world/city/Trees.h"

namespace Velmora::World {

// The column and row of a tile in its area, as KqfTile::TileOf returns them.
using TileKey = std::pair<int, int>;

// Raises the event CityStreamer::TileParsed on worker threads, and tells them when the streamer is destroyed.
// The workers share ownership of it, because they may still run then.
class ParsedNotifier {
  public:
    using Event = Velmora::Event<const std::string&, const KqfTile*>;
    Event Listeners;

    void Notify(const std::string& name, const KqfTile* tile);  // calls the handlers
    // Removes all handlers, and waits until those that are running have returned. Neither they nor the
    // workers wait for a silent disk any more.
    void Stop();
    std::stop_token StopToken() const { return _stop.get_token(); }

  private:
    std::stop_source _stop;
    std::shared_mutex _notifying;  // shared by all threads that are inside Notify
};

class TileBuild {
  public:
    static std::string Text(const TileKey& key);  // such as "(1000, 1000)", for the log
    // True if the start word "-nozvt" makes all tiles come from their ".kqf" files.
    static bool ReadsOldFiles();

    // Starts to read the files. `materials` must outlive this object.
    TileBuild(std::string area, const TileKey& key, const Platform::Ref<Platform::SceneObject>& city,
              TileMaterials& materials, const std::shared_ptr<ParsedNotifier>& notifier);

    // Finished: nothing is left to do. EndOfStage: build nothing else in this frame. Unfinished: the time is
    // up, or a worker is still reading.
    enum class Progress { Unfinished, EndOfStage, Finished };
    // Continues to build for about `budgetMs` milliseconds. With NoLimit it waits for the workers and
    // finishes the tile, unless the disk does not answer for 3 seconds.
    Progress Step(double budgetMs);
    static constexpr double NoLimit = std::numeric_limits<double>::infinity();

    const TileKey Key;
    std::unique_ptr<CityTile> Tile;   // the result; nullptr if there is nothing to show
    std::string TimesForLog() const;  // tells how long the main thread was busy with the tile

  private:
    struct TileFiles {
        // The surfaces, from one of the two kinds of files. Neither has a value if the tile has no surfaces,
        // or if they could not be read.
        std::optional<KqfTile> Kqf;
        std::optional<ZvtTile> Zvt;
        ArrayBatch::Plan Plan;  // how to merge the surfaces of Zvt
        SignList Signs;
        RoadEnds::Prepared Ends;
        bool IsZvt = false;     // whether the surfaces come from the ".zvt" file, even if it is damaged
        bool IsParsed = false;  // whether TileParsed was raised, because the tile has surfaces or walls
    };
    struct Extras {
        Trees::Prepared TreeMesh;
        std::optional<Props::Prepared> PropMeshes;
    };
    using ObjectRef = Platform::Ref<Platform::SceneObject>;
    using MeshAsset = Platform::Asset<Platform::Mesh>;

    // Reads the surfaces, signboards and road ends of a tile on a worker thread, and raises TileParsed.
    static TileFiles Read(const std::string& area, const TileKey& key, bool readsOldFiles,
                          bool mergesSurfaces, ParsedNotifier& notifier);

    // ---- Building. `end` is a time of the clock Perf::T. Functions that return a bool return false if they
    // were not ready by then, and have to be called again in the next frame.

    Progress BuildUntil(double end);
    // Moves the result of Read to _files. Returns false if the worker is still reading. If `waits` is true,
    // that only happens if the disk does not answer.
    bool ReceiveFiles(bool waits);
    // Finishes a tile that has no visible surfaces, or whose surfaces cannot be read. If cars can still
    // collide with its ground or walls, adds its road ends.
    void FinishWithoutSurfaces();
    bool BuildSurfaces(double end);
    void BuildSurface(std::size_t surface);        // builds the surface with this index in the file
    void BuildMerged(ArrayBatch::Merged& merged);  // builds several surfaces as one mesh
    // Adds an object with a mesh to the scene.
    void AddObject(const std::string& name, const MeshAsset& mesh,
                   const Platform::Asset<Platform::Material>& material, bool isCutOut);

    // ---- The stages after the surfaces, in this order. Except with NoLimit, each frame completes one of
    // them at most.

    bool AddColliders(double end);
    bool SwitchShadowsOff(double end);  // for the surfaces only: props are added later, and cast shadows
    bool AddTrees(double end);
    bool AddRoadEndsAndProps(double end);

    const std::string _area, _name;
    const ObjectRef _city;
    TileMaterials& _materials;
    std::future<TileFiles> _readingFiles;
    std::future<Extras> _readingExtras;

    TileFiles _files;
    Extras _extras;
    std::size_t _nextSurface = 0, _nextMerged = 0, _nextCollider = 0, _nextStage = 0;
    std::vector<std::pair<MeshAsset, ObjectRef>> _solid;  // meshes that get a collider, and their objects
    bool _hasRoadEnds = false;                            // whether the road ends have been added
    int _mergedMeshes = 0;

    // Milliseconds that the main thread has spent on the tile: in total, in the slowest frame, and on each
    // part.
    struct {
        double Main = 0, Worst = 0, Meshes = 0, Objects = 0, Materials = 0;
        double Groups = 0, Colliders = 0, Renderers = 0, Trees = 0, RoadEnds = 0, Props = 0;
    } _ms;
};

}  // namespace Velmora::World
