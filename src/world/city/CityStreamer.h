// The city around a moving place: square tiles that are read beside the frame, built a little in each, those
// ahead first, and taken down when they are left behind.
//
//     auto city = SceneObject::Create("city")->Add<CityStreamer>();
//     city->SwitchArea("kr", GameData::ToEngine(x, y, z));
//     city->Target = car;
//
// For the main thread, but for the event TileParsed. A handler may do what it likes, even switch the area;
// what it throws is logged, and the others hear of the tile all the same.
#pragma once

#include <climits>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/Event.h"
#include "platform/scene/SceneObject.h"
#include "world/city/TileBuild.h"
#include "world/city/TileMaterials.h"

namespace Velmora::World {

class CityStreamer final : public Platform::Component {
  public:
    ~CityStreamer() override { _parsed->End(); }

    std::string Area = "kr";
    int Radius = 1;  // tiles to each side of the one that the target is in
    Platform::Ref<Platform::SceneObject> Target;
    float BuildBudgetMs = 4, TexBudgetMs = 2;  // in each frame

    // On a worker, several at a time: a tile's files have been read. None for one whose surfaces come
    // otherwise. Handlers run until the streamer is gone, which waits for them; whoever may go before it lets
    // them own what they use.
    using ParsedEvent = ParsedNews::Event;
    ParsedEvent& TileParsed() { return _parsed->Listeners; }
    Event<const Platform::Ref<Platform::SceneObject>&> TileReady;
    // Left behind. Tiles that go with the streamer itself are not told.
    Event<const std::string&> TileRemoved;

    // Leaves the area, and builds the new one around a place before it returns.
    void SwitchArea(const std::string& area, const Platform::Vec3& position);
    void LoadAround(const Platform::Vec3& position, bool now);

    bool Loading() const { return !_pending.empty() || _materials.IsLoading(); }
    std::string Held() const;  // materials/textures
    // All tiles come from their ".kqf" files.
    static bool NoZvt() { return TileBuild::ReadsOldFiles(); }

    void Update() override;
    // Before anything that goes in the same frame is freed.
    void OnDestroyed() override { _parsed->End(); }

  private:
    using Key = TileBuild::Key;
    static constexpr Key nowhere{INT_MIN, 0};

    bool IsWanted(const Key& key) const;
    float Distance(const Key& key) const;
    void SortPending();
    void BuildSome();
    void Hold(std::size_t pending);
    void Remove(const Key& key);

    const std::shared_ptr<ParsedNews> _parsed = std::make_shared<ParsedNews>();
    TileMaterials _materials;
    std::map<Key, std::unique_ptr<CityTile>> _tiles;  // none where there is nothing to show
    std::vector<std::unique_ptr<TileBuild>> _pending;
    int _switches = 0;  // of the area
    Key _centre = nowhere;
    Platform::Vec2 _heading;
    Platform::Vec3 _lastTarget;
};

}  // namespace Velmora::World
