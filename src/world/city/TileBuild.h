// One tile of the city on its way from files to scene objects: read beside the frame, and built on the main
// thread in steps that fit into frames.
#pragma once

#include <future>
#include <limits>
#include <memory>
#include <optional>
#include <shared_mutex>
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

// Tells of tiles whose files have been read, on the workers that have read them.
class ParsedNews {
  public:
    using Event = Velmora::Event<const std::string&, const KqfTile*>;
    Event Listeners;

    void Tell(const std::string& name, const KqfTile* tile);
    // Nobody is told anything once it has returned.
    void End();

  private:
    std::shared_mutex _telling;
};

class TileBuild {
  public:
    using Key = std::pair<int, int>;
    static std::string Text(const Key& at);
    // Tiles whose surfaces were prepared for meshes are read from their older files.
    static bool ReadsOldFiles();

    // Starts to read the files.
    TileBuild(std::string area, const Key& at, const Platform::Ref<Platform::SceneObject>& city,
              TileMaterials& materials, const std::shared_ptr<ParsedNews>& news);

    // Without a limit it waits for what runs beside the frame, and finishes.
    static constexpr double NoLimit = std::numeric_limits<double>::infinity();
    enum class Progress { Unfinished, EndOfStage, Finished };
    Progress Step(double budgetMs);

    const Key At;
    std::unique_ptr<CityTile> Tile;  // none for one of which there is nothing to show
    std::string Cost() const;        // for developers

  private:
    struct Surfaces {
        std::optional<KqfTile> Kqf;
        std::optional<ZvtTile> Zvt;
        ArrayBatch::Plan Plan;  // of the latter
        SignList Signs;
        RoadEnds::Prepared Markers;  // at road ends
        bool IsZvt = false;
        bool IsTold = false;  // somebody may have its ground or its walls
    };
    struct Extras {
        Trees::Prepared Plants;
        std::optional<Props::Prepared> Furniture;
    };
    using ObjectRef = Platform::Ref<Platform::SceneObject>;
    using MeshAsset = Platform::Asset<Platform::Mesh>;

    static Surfaces Read(const std::string& area, const Key& at, bool isOld, bool isBatched,
                         ParsedNews& news);

    Progress Build(double end);
    bool TakeSurfaces(bool waits);
    void FinishEmpty();
    bool BuildSurfaces(double end);
    void BuildGroup(std::size_t group);
    void BuildMerged(ArrayBatch::Merged& merged);
    void Show(const std::string& name, const MeshAsset& mesh,
              const Platform::Asset<Platform::Material>& material, bool isCut);

    // ---- Stages, each in a frame of its own; true when it is done
    bool Collide(double end);
    bool Render(double end);
    bool Plant(double end);
    bool Furnish(double end);

    const std::string _area, _name;
    const ObjectRef _city;
    TileMaterials& _materials;
    std::future<Surfaces> _reading;
    std::future<Extras> _readingExtras;

    Surfaces _from;
    Extras _extras;
    std::size_t _group = 0, _merged = 0, _collider = 0, _stage = 0;  // the next ones
    std::vector<std::pair<MeshAsset, ObjectRef>> _colliders;
    bool _hasRoadEnds = false;
    int _joined = 0;

    struct {
        double Main = 0, Worst = 0, Meshes = 0, Objects = 0, Materials = 0;
        double Groups = 0, Colliders = 0, Renderers = 0, Trees = 0, RoadEnds = 0, Props = 0;
    } _ms;
};

}  // namespace Velmora::World
