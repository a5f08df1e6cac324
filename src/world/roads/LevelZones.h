// Where players below a level may go: areas of triangles, asked by position, and shown on the full map, whose
// rest is dimmed. For the main thread.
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
    using Triangle = std::array<Platform::Vec2, 3>;  // in game x and y
    struct Zone {
        int Limit;  // for players below it
        std::vector<Triangle> Triangles;
    };

    // In the order of the area's file; none without one. Any thread may ask, best before the first frame
    // does.
    static const std::vector<Zone>& Of(const std::string& area);
    // The one that the full map shows for a level: the last one for a level above all limits.
    static const Zone* ShownZone(const std::string& area, int level);

    static bool InsideAllowed(const std::string& area, int level, float x, float y);
    // The level that the walls are to follow there.
    static int WallLevel(const std::string& area, int level, float x, float y);

    static bool InTri(const Platform::Vec2& p, const Triangle& t);

    // The map of an area, which shows a square of game units from (x0, y0), with all but the level's zone
    // dimmed.
    static Platform::Asset<Platform::Texture2D> Mask(const std::string& area, int level,
                                                     const Platform::Asset<Platform::Texture2D>& tex,
                                                     float x0, float y0, float span);
    // The same beside the frame: the image is hidden until Pump brings the result.
    static void MaskInto(const Platform::Ref<Platform::Image>& image, const std::string& area, int level,
                         const Platform::Asset<Platform::Texture2D>& tex, float x0, float y0, float span);
    // Once a frame while masks may be on their way.
    static void Pump();
};

}  // namespace Velmora::World
