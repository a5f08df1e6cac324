// Shows the part of a city that surrounds the player. The city consists of square tiles. This component loads
// and builds the tiles near its target, a little in each frame, and removes those that the target has left
// behind.
//
//     auto city = SceneObject::Create("city")->Add<CityStreamer>();
//     city->SwitchArea("kr", GameData::ToEngine(x, y, z));
//     city->Target = car;
//
// Use it on the main thread only. The event TileParsed is raised on worker threads, so its handlers must not
// use the streamer. Handlers of the other events may call any function of it, even SwitchArea. If a handler
// throws, the error is logged and the other handlers are still called.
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
    ~CityStreamer() override { _parsed->Stop(); }

    std::string Area = "kr";
    int Radius = 1;  // number of tiles on each side of the target's tile: 1 means 3 x 3 tiles
    // The tiles follow this object. After SwitchArea or LoadAround, it may still be at its old place, because
    // a car can need the ground of the new place before it arrives there. So the tiles stay at the new place
    // until the object leaves its old tile. If it is still there after four updates in which Loading was
    // false, the tiles return to it.
    Platform::Ref<Platform::SceneObject> Target;
    // Time in milliseconds that each frame may spend on building tiles, and on textures that have been
    // loaded.
    float BuildBudgetMs = 4, TexBudgetMs = 2;

    // Raised when the files of a tile have been read, with the name of the tile and its surfaces. These are
    // nullptr if they could not be read or come from a ".zvt" file, and if the tile only has walls. Tiles
    // without surfaces and walls are not reported, and neither are those with damaged surfaces and no ".col"
    // or ".walls" file. Worker threads raise the event, for several tiles at the same time. The destructor of
    // the streamer waits for handlers that are running. A handler must share ownership of any object that
    // could be destroyed before the streamer.
    using ParsedEvent = ParsedNotifier::Event;
    ParsedEvent& TileParsed() { return _parsed->Listeners; }
    // Raised when a tile that TileParsed has reported is complete, with its root object, whose name is the
    // name of the tile.
    Event<const Platform::Ref<Platform::SceneObject>&> TileReady;
    // Raised just before a tile is destroyed, with its name. It is not raised for the tiles that are
    // destroyed together with the streamer.
    Event<const std::string&> TileRemoved;

    // Removes all tiles, and builds those of the new area around a position in engine space. Returns when
    // they are complete, which can take seconds. Only their textures may appear later. But if the disk does
    // not answer for 3 seconds, this returns, and later frames build the rest: wait until Loading is false.
    void SwitchArea(const std::string& area, const Platform::Vec3& position);
    // Removes the tiles that are too far from a position in engine space, and starts to load those that are
    // missing around it. If `now` is true, it also builds them, like SwitchArea. Otherwise it does nothing
    // while the position stays in the same tile.
    void LoadAround(const Platform::Vec3& position, bool now);

    // Whether tiles are missing, or textures that they need. Textures that the disk could not read do not
    // count, because they may be damaged.
    bool Loading() const { return !_pending.empty() || _materials.IsLoading(); }
    std::string Held() const;  // for logs: the number of materials in use, "/", and that of textures
    // True if the start word "-nozvt" makes all tiles come from their ".kqf" files.
    static bool NoZvt() { return TileBuild::ReadsOldFiles(); }

    void Update() override;
    // Removes the handlers of TileParsed, and waits for those that are running. They may use objects that
    // were destroyed in the same frame and are freed after this call.
    void OnDestroyed() override { _parsed->Stop(); }

  private:
    static constexpr TileKey nowhere{INT_MIN, 0};

    // Does the work of LoadAround, which Update also needs for the target.
    void ChooseTiles(const Platform::Vec3& position, bool now);
    bool IsWanted(const TileKey& key) const;  // whether a tile is near enough to the target
    // Returns a number by which the tiles are sorted before they are built. It is the distance from the
    // target, in tiles, and a little less for tiles that are ahead of the target.
    float BuildOrder(const TileKey& key) const;
    void SortPending();
    void BuildForOneFrame();  // builds tiles until this frame's time for it is up
    // Moves a finished tile from _pending to _tiles, and then raises TileReady.
    void MoveToTiles(std::size_t pendingIndex);
    // Raises TileRemoved, and then destroys the tile.
    void RemoveTile(const TileKey& key);

    const std::shared_ptr<ParsedNotifier> _parsed = std::make_shared<ParsedNotifier>();
    TileMaterials _materials;
    std::map<TileKey, std::unique_ptr<CityTile>> _tiles;  // complete tiles; nullptr for an empty one
    std::vector<std::unique_ptr<TileBuild>> _pending;     // tiles that are being loaded or built
    int _areaSwitches = 0;                                // number of calls of SwitchArea
    TileKey _centre = nowhere;
    Platform::Vec2 _heading;  // smoothed direction in which the target moves: engine x and z
    Platform::Vec3 _lastTarget;
    // The tile in which the target was when a game chose other tiles, until it leaves that tile.
    TileKey _oldPlace = nowhere;
    int _updatesToWait = 0;  // how many more updates the tiles wait for the target to leave _oldPlace
};

}  // namespace Velmora::World
