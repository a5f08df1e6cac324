// The city around a moving place: square tiles that are read beside the frame, built a little in each, those
// ahead first, and taken down when they are left behind.
//
//     auto city = SceneObject::Create("city")->Add<CityStreamer>();
//     city->SwitchArea("kr", GameData::ToEngine(x, y, z));
//     city->Target = car;
//
// For the main thread, but for the event TileParsed.
#pragma once

#include <climits>
#include <functional>
#include <future>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/Event.h"
#include "formats/KqfTile.h"
#include "formats/ZvtTile.h"
#include "platform/scene/SceneObject.h"
#include "world/city/ArrayBatch.h"
#include "world/city/Props.h"
#include "world/city/TileMaterials.h"
#include "world/city/Trees.h"

namespace Velmora::World {

class CityStreamer final : public Platform::Component {
  public:
    std::string Area = "kr";
    int Radius = 1;  // tiles to each side of the one that the target is in
    Platform::Ref<Platform::SceneObject> Target;
    float BuildBudgetMs = 4, TexBudgetMs = 2;  // in each frame

    // On a worker, several at a time: a tile's files have been read. None for one whose surfaces come
    // otherwise.
    using ParsedEvent = Event<const std::string&, const KqfTile*>;
    ParsedEvent& TileParsed() { return *_parsed; }
    Event<const Platform::Ref<Platform::SceneObject>&> TileReady;
    Event<const std::string&> TileRemoved;

    // Leaves the area, and builds the new one around a place before it returns.
    void SwitchArea(const std::string& area, const Platform::Vec3& position);
    void LoadAround(const Platform::Vec3& position, bool now);

    bool Loading() const { return !_pending.empty() || _materials.IsLoading(); }
    std::string Held() const;  // materials/textures

    void Update() override;

  private:
    using Key = std::pair<int, int>;
    using ObjectRef = Platform::Ref<Platform::SceneObject>;
    static constexpr float noLimit = std::numeric_limits<float>::max();
    static constexpr Key nowhere{INT_MIN, 0};

    // What belongs to one tile alone, and what it shares.
    struct Resources {
        std::vector<Platform::Asset<Platform::Mesh>> Meshes;
        std::vector<TileMaterials::Look> Looks;
        std::vector<Platform::Asset<Platform::AssetThing>> Own;
        std::vector<std::string> Lights;
    };

    struct ZvtFile {
        std::optional<ZvtTile> Tile;
        ArrayBatch::Plan Plan;
    };
    struct Extras {
        std::optional<Trees::Prepared> Plants;
        std::optional<Props::Prepared> Furniture;
    };

    struct Pending {
        Key At;
        std::string Name;
        bool IsZvt = false, WallsOnly = false;
        std::future<std::optional<KqfTile>> Parse;
        std::future<ZvtFile> Zvt;
        std::future<Extras> ExtraWork;

        // ---- Once the file is there
        bool HasFile = false;
        std::optional<KqfTile> Kqf;
        ZvtFile File;

        // ---- How far it is built
        ObjectRef Root;
        std::size_t Next = 0, NextMerged = 0, NextCollider = 0;
        std::vector<std::pair<Platform::Asset<Platform::Mesh>, ObjectRef>> Colliders;
        enum Stage { Collide, Render, Plant, Furnish, Done } Now = Collide;
        std::optional<Props::Prepared> Furniture;
        int Joined = 0;

        // ---- Milliseconds
        double MainMs = 0, WorstMs = 0, MeshMs = 0, ObjMs = 0, MatMs = 0;
        double GroupsMs = 0, CollidersMs = 0, RenderersMs = 0, TreesMs = 0, RoadEndsMs = 0, PropsMs = 0;
    };

    // ---- Which tiles

    std::shared_ptr<Pending> Queue(const Key& key);
    float Distance(const Key& key) const;
    void SortPending();
    void BuildSome();

    // ---- Building one; true when it is finished, or has come to nothing, and has left the queue

    bool Step(Pending& tile, float budgetMs);
    bool TakeFile(Pending& tile, bool waits);
    void FinishEmpty(Pending& tile);
    void Hold(Pending& tile);
    bool BuildSurfaces(Pending& tile, double end);
    void BuildGroup(Pending& tile, std::size_t group);
    void BuildMerged(Pending& tile, ArrayBatch::Merged& merged);
    void TakeExtras(Pending& tile);
    void Unload(const ObjectRef& root);
    bool IsSign(const std::string& tile, const std::string& texture, const std::string& light) const;

    const std::shared_ptr<ParsedEvent> _parsed = std::make_shared<ParsedEvent>();
    std::map<Key, ObjectRef> _tiles;                 // without an object where there is nothing to show
    std::vector<std::shared_ptr<Pending>> _pending;  // shared with the step that builds one
    std::map<std::uint64_t, Resources> _resources;   // by the id of a tile's object
    TileMaterials _materials;
    Key _centre = nowhere;
    Platform::Vec2 _heading;
    Platform::Vec3 _lastTarget;
    bool _didStage = false;  // one a frame
};

}  // namespace Velmora::World
