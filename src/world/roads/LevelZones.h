// The zones of an area that players of low levels must not leave. Tells whether a position is inside, and
// darkens the rest of the full map. Use it on the main thread only, except where noted.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "platform/assets/Texture.h"
#include "platform/canvas/Graphic.h"

namespace Velmora::World {

class LevelZones {
  public:
    using Triangle = std::array<Platform::Vec2, 3>;  // x and y in game space
    struct Zone {
        int Limit;  // the zone is for players below this level
        std::vector<Triangle> Triangles;
    };

    // Returns the zones of an area in the order of its file, or an empty list if there is no such file. Any
    // thread may call it. Call it on a worker thread first: the first call reads the file.
    static const std::vector<Zone>& Of(const std::string& area);
    // Returns the zone that the full map shows to a player: the first one for the player's level, or the last
    // zone if there is none for it. Returns nullptr if the area has no zones.
    static const Zone* ShownZone(const std::string& area, int level);

    // Whether a player may be at a position in game space. Always true if there is no zone for the player's
    // level, or if that zone has no triangles.
    static bool InsideAllowed(const std::string& area, int level, float x, float y);
    // Returns the level for FieldTriangles::SetPlayerLevel while the player is at this position. It is the
    // player's level, or, outside of the zone, one for which all walls are open, so that the player can
    // return.
    static int WallLevel(const std::string& area, int level, float x, float y);

    // Whether a point is in a triangle or on its edge.
    static bool InTri(const Platform::Vec2& point, const Triangle& triangle);

    // Returns a copy of the full map on which everything outside of the shown zone is darker. `map` shows the
    // square of game space from (x0, y0) to (x0 + span, y0 + span). Returns `map` itself if there is nothing
    // to darken, or if its pixels are not in main memory. The first result for a map and a zone is kept, even
    // if a later call gives another square. Of the results that nobody shows any more, only the last few are
    // kept, together with their maps.
    static Platform::Asset<Platform::Texture2D> Mask(const std::string& area, int level,
                                                     const Platform::Asset<Platform::Texture2D>& map,
                                                     float x0, float y0, float span);
    // Shows the result of Mask in an image. A worker thread computes it. Until Pump has received it, the
    // image is hidden.
    static void MaskInto(const Platform::Ref<Platform::Image>& image, const std::string& area, int level,
                         const Platform::Asset<Platform::Texture2D>& map, float x0, float y0, float span);
    // Shows a result that a worker has finished. Call it in every frame after MaskInto, until the image is
    // visible.
    static void Pump();
};

}  // namespace Velmora::World
