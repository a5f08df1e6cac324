#include "standins/files/CityFiles.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numbers>

#include "base/Files.h"
#include "standins/files/CityPlan.h"
#include "standins/files/CityTextures.h"
#include "standins/files/KqtFile.h"
#include "standins/files/RoadWriter.h"
#include "standins/files/SceneWriter.h"

namespace Velmora::Demo {

using namespace Testing;
using World::KqfTile;

namespace {

constexpr float size = CityPlan::Size, middle = CityPlan::Middle, row = CityPlan::Row;

// ---- The ground and the houses of a tile. Coordinates start at the south-west corner of the tile.

// A mesh that is made of rectangles.
struct Shape {
    std::vector<Vec3> Corners;
    std::vector<Vec2> Uv, LightUv;  // in the texture and in the light map; (0, 0) is the upper left
    std::vector<int> Indices;

    // Adds a rectangle. It is visible from the side on which its corners are in counter-clockwise order. The
    // texture is repeated `across` x `up` times, and starts at the texture coordinates `origin`.
    void AddRectangle(const std::array<Vec3, 4>& corners, float across, float up, Vec2 origin = {}) {
        const int first = static_cast<int>(Corners.size());
        for (const Vec3& corner : corners) LightUv.push_back({corner.X / size, 1 - corner.Y / size});
        Corners.insert(Corners.end(), corners.begin(), corners.end());
        for (const Vec2 uv : {Vec2{0, up}, Vec2{across, up}, Vec2{across, 0}, Vec2{0, 0}})
            Uv.push_back(uv + origin);
        for (const int corner : {0, 1, 2, 0, 2, 3}) Indices.push_back(first + corner);
    }
    // Adds a horizontal rectangle that is visible from above.
    void AddFloor(float x0, float y0, float x1, float y1, float z, float across, float up) {
        AddRectangle({{{x0, y0, z}, {x1, y0, z}, {x1, y1, z}, {x0, y1, z}}}, across, up);
    }
    // Adds the four outer walls of a square building that is 2 * `half` wide. `textureSize` is the size of
    // the texture in metres; its lower edge is at the bottom of the walls.
    void AddWalls(const Vec2& centre, float half, float bottom, float height, Vec2 textureSize,
                  Vec2 origin = {}) {
        const Vec2 corners[] = {{centre.X - half, centre.Y - half},
                                {centre.X + half, centre.Y - half},
                                {centre.X + half, centre.Y + half},
                                {centre.X - half, centre.Y + half}};
        const float top = bottom + height;
        for (int i = 0; i < 4; ++i) {
            const Vec2 &a = corners[i], &b = corners[(i + 1) % 4];
            AddRectangle({{{a.X, a.Y, bottom}, {b.X, b.Y, bottom}, {b.X, b.Y, top}, {a.X, a.Y, top}}},
                         2 * half / textureSize.X, height / textureSize.Y,
                         {origin.X, origin.Y - height / textureSize.Y});
            // The light map of walls has one column for each direction.
            const float column = (static_cast<float>(i) + 0.5f) / 4;
            for (std::size_t k = 0; k < 4; ++k)
                LightUv[LightUv.size() - 4 + k] = {column, k < 2 ? 1.0f : 0.0f};
        }
    }
};

struct Surface {
    std::string Texture, LightMap;
    bool IsCutOut = false;
    Shape Mesh = {};
};

// Adds the ground to the shapes of its textures: two roads with pavements that cross in the middle of the
// tile, and grass.
void AddGround(std::map<std::string, Shape>& ground) {
    constexpr float kerb = CityPlan::Kerb, paved = CityPlan::Paved;
    // The tile consists of 5 x 5 rectangles: in each direction grass, pavement, road, pavement and grass.
    constexpr float borders[] = {0, middle - paved, middle - kerb, middle + kerb, middle + paved, size};
    for (int i = 0; i < 5; ++i)
        for (int k = 0; k < 5; ++k) {
            const float x0 = borders[i], x1 = borders[i + 1], y0 = borders[k], y1 = borders[k + 1];
            // Where a pavement crosses a road, there is a zebra crossing.
            const bool isPaved = i % 2 == 1 || k % 2 == 1;
            const float repeats = std::max(x1 - x0, y1 - y0) / 20;
            if (i == 2 && k == 2)
                ground["asphalt"].AddFloor(x0, y0, x1, y1, 0, 1, 1);
            else if (i == 2)
                ground[isPaved ? "zebra" : "road"].AddFloor(x0, y0, x1, y1, 0, 1, isPaved ? 1 : repeats);
            else if (k == 2)
                ground[isPaved ? "zebra" : "road"].AddRectangle(
                    {{{x0, y1, 0}, {x0, y0, 0}, {x1, y0, 0}, {x1, y1, 0}}}, 1, isPaved ? 1 : repeats);
            else
                ground[isPaved ? "pavement" : "grass"].AddFloor(
                    x0, y0, x1, y1, 0, (x1 - x0) / (isPaved ? 4 : 16), (y1 - y0) / (isPaved ? 4 : 16));
        }
}

std::vector<Surface> MakeTile() {
    std::vector<Surface> surfaces;
    std::map<std::string, Shape> ground;
    AddGround(ground);
    for (auto& [texture, shape] : ground) surfaces.push_back({texture, "light", false, std::move(shape)});
    Surface houses[] = {{"house0", "walls"}, {"house1", "walls"}, {"house2", "walls"}};
    Surface roof{"roof", "light"};
    Surface fence{"fence@", "light", true};
    Surface litWindows{"lit@", "", true};
    Surface lamp{"lamp", "", true};
    for (float x = CityPlan::Block / 2; x < size; x += CityPlan::Block)
        for (float y = CityPlan::Block / 2; y < size; y += CityPlan::Block) {
            const CityPlan::House house = CityPlan::HouseAt(x, y);
            if (house.Height == 0) continue;
            constexpr float facade = 4 * CityPlan::Floor;  // the size of a texture with 4 x 4 windows
            const float half = house.Half;
            houses[house.Kind].Mesh.AddWalls(house.Middle, half, 0, house.Height, {facade, facade});
            // The texture starts at another point for each house, so that they have light in different
            // windows.
            const Vec2 origin{std::floor(x / CityPlan::Block) / 8, std::floor(y / CityPlan::Block) * 3 / 8};
            litWindows.Mesh.AddWalls(house.Middle, half + 0.05f, 0, house.Height, {2 * facade, 2 * facade},
                                     origin);
            roof.Mesh.AddFloor(x - half, y - half, x + half, y + half, house.Height, 2, 2);
            fence.Mesh.AddWalls(house.Middle, half + 1.5f, 0, 1.1f, {3, 1.1f});
        }
    // The bulbs of the street lamps, at the ends of their arms. PropsFile adds the lamps themselves.
    CityPlan::AlongRoads(CityPlan::Block / 2, CityPlan::Block, [&](float along, bool isNorthward) {
        constexpr float endOfArm = middle - row + 2.7f;
        lamp.Mesh.AddWalls(isNorthward ? Vec2{endOfArm, along} : Vec2{along, size - endOfArm}, 0.25f, 6.8f,
                           0.2f, {1, 1});
    });
    for (Surface& surface : houses) surfaces.push_back(std::move(surface));
    for (Surface* surface : {&roof, &fence, &litWindows, &lamp}) surfaces.push_back(std::move(*surface));
    return surfaces;
}

// Calls use(from, to) for each side of a tile where the city ends. `from` is the left corner and `to` the
// right one, as seen from inside the city.
template <class F> void ForEachEnd(int x, int y, int radius, F use) {
    constexpr Vec2 corners[] = {{0, 0}, {0, size}, {size, size}, {size, 0}};
    const bool isEnd[] = {x == -radius, y == radius, x == radius, y == -radius};
    for (std::size_t i = 0; i < 4; ++i)
        if (isEnd[i]) use(corners[i], corners[(i + 1) % 4]);
}

// Makes the wall around the city, so that no car falls off its edge.
Surface MakeEndWall(int x, int y, int radius) {
    constexpr float height = 6, textureSize = 4;
    Surface wall{"pavement", "light"};
    ForEachEnd(x, y, radius, [&wall](const Vec2& a, const Vec2& b) {
        wall.Mesh.AddRectangle({{{a.X, a.Y, 0}, {b.X, b.Y, 0}, {b.X, b.Y, height}, {a.X, a.Y, height}}},
                               size / textureSize, height / textureSize);
    });
    return wall;
}

// ---- The files of a tile. `tileCorner` is its south-west corner in game space.

// The surfaces in the older format (.kqf), in game space.
ByteBuffer KqfFile(const std::vector<Surface>& surfaces, Vec2 tileCorner) {
    StreamWriter w;
    w('K', 'Q', 'F', '1', static_cast<int>(surfaces.size()));
    for (const auto& [texture, lightMap, isCutOut, shape] : surfaces) {
        w.ShortText(texture).ShortText(lightMap)(isCutOut, static_cast<int>(shape.Corners.size()));
        for (std::size_t i = 0; i < shape.Corners.size(); ++i) {
            const Vec3& corner = shape.Corners[i];
            w(tileCorner.X + corner.X, tileCorner.Y + corner.Y, corner.Z, shape.Uv[i].X, shape.Uv[i].Y,
              shape.LightUv[i].X, shape.LightUv[i].Y);
        }
        w(static_cast<int>(shape.Indices.size()));
        for (const int index : shape.Indices) w(index);
    }
    return w.Bytes;
}

// The newer file of the surfaces, in engine space: meshes can use its bytes as they are.
ByteBuffer ZvtFile(const std::vector<Surface>& surfaces, Vec2 tileCorner) {
    StreamWriter w;
    w('Z', 'V', 'T', '2', static_cast<int>(surfaces.size()));
    for (const auto& [texture, lightMap, isCutOut, shape] : surfaces) {
        constexpr std::uint8_t indexSize = 2;
        w.ShortText(texture).ShortText(lightMap)(isCutOut, static_cast<int>(shape.Corners.size()),
                                                 static_cast<int>(shape.Indices.size()), indexSize);
        constexpr float highest = 100;
        w(tileCorner.X, 0.0f, tileCorner.Y, tileCorner.X + size, highest, tileCorner.Y + size);
        for (std::size_t i = 0; i < shape.Corners.size(); ++i) {
            const Vec3& corner = shape.Corners[i];
            w(tileCorner.X + corner.X, corner.Z, tileCorner.Y + corner.Y, shape.Uv[i].X, 1 - shape.Uv[i].Y,
              shape.LightUv[i].X, 1 - shape.LightUv[i].Y);
        }
        for (std::size_t i = 0; i < shape.Indices.size(); i += 3)
            for (const std::size_t k : {i, i + 2, i + 1}) w(static_cast<std::uint16_t>(shape.Indices[k]));
    }
    return w.Bytes;
}

// The triangles that cars can collide with. Surfaces that are cut out have none.
ByteBuffer ColFile(const std::vector<Surface>& surfaces, Vec2 tileCorner) {
    StreamWriter vertices, triangles;
    int vertexCount = 0, indexCount = 0;
    for (const Surface& surface : surfaces) {
        if (surface.IsCutOut) continue;
        for (const Vec3& corner : surface.Mesh.Corners)
            vertices(tileCorner.X + corner.X, tileCorner.Y + corner.Y, corner.Z);
        for (const int index : surface.Mesh.Indices) triangles(vertexCount + index);
        vertexCount += static_cast<int>(surface.Mesh.Corners.size());
        indexCount += static_cast<int>(surface.Mesh.Indices.size());
    }
    return StreamWriter()('C', '0', '0', '1', vertexCount)
        .Append(vertices)(indexCount / 3)
        .Append(triangles)
        .Bytes;
}

// Trees on both sides of the roads.
ByteBuffer TreesFile(Vec2 tileCorner) {
    StreamWriter w;
    unsigned count = 0;
    CityPlan::AlongRoads(16, 32, [&](float along, bool isNorthward) {
        for (const float side : {middle - row, middle + row}) {
            const Vec2 position = isNorthward ? Vec2{side, along} : Vec2{along, side};
            const float scale = 0.8f + 0.4f * Noise(position.X / size, position.Y / size, 11);
            w(tileCorner.X + position.X, tileCorner.Y + position.Y, 0.0f, scale, 0u, 0u);
            ++count;
        }
    });
    return StreamWriter()(count).Append(w).Bytes;
}

// Street lamps on one side of the roads.
ByteBuffer PropsFile(Vec2 tileCorner) {
    StreamWriter w;
    unsigned count = 0;
    CityPlan::AlongRoads(CityPlan::Block / 2, CityPlan::Block, [&](float along, bool isNorthward) {
        const Vec2 position = isNorthward ? Vec2{middle - row, along} : Vec2{along, middle + row};
        w.ShortText("lamp");
        // The arm of the model points east. At a road that leads east, it is turned to the south, so that it
        // is above the road.
        const float east = isNorthward ? 1.0f : 0.0f;
        const float south = 1 - east;
        w(east, south, 0.0f, -south, east, 0.0f, 0.0f, 0.0f, 1.0f);
        w(tileCorner.X + position.X, tileCorner.Y + position.Y, 0.0f, 1.0f, 1.0f, 1.0f);
        ++count;
    });
    return StreamWriter()(count).Append(w).Bytes;
}

// Glowing strips across the roads, 2 m before the wall around the city.
ByteBuffer RoadEndsFile(int x, int y, int radius, Vec2 tileCorner) {
    constexpr std::uint8_t deadEnd = 1;
    constexpr std::uint16_t forAllLevels = 0;
    constexpr float distanceToWall = 2;
    StreamWriter w;
    int count = 0;
    ForEachEnd(x, y, radius, [&](const Vec2& a, const Vec2& b) {
        const Vec2 alongWall = (b - a) * (1 / size);
        const Vec2 inward{alongWall.Y, -alongWall.X};
        const Vec2 centre = tileCorner + (a + b) * 0.5f + inward * distanceToWall;
        const Vec2 from = centre - alongWall * CityPlan::Kerb;
        const Vec2 to = centre + alongWall * CityPlan::Kerb;
        w(deadEnd, forAllLevels, from.X, from.Y, 0.0f, to.X, to.Y, 0.0f);
        ++count;
    });
    return StreamWriter()(count).Append(w).Bytes;
}

// ---- Files that all tiles share

// A tree: a trunk with six sides, and 60 leaves that form a ball.
ByteBuffer TreeModel() {
    StreamWriter trunk, leaves;
    unsigned trunkCorners = 0, leafCount = 0;
    const auto addCorner = [&](float angle, float radius, float z) {
        trunk(std::cos(angle) * radius, std::sin(angle) * radius, z, 0xFF6B5138u, 0.12f, 1 - z / 5);
        ++trunkCorners;
    };
    constexpr float step = std::numbers::pi_v<float> / 3;
    for (int i = 0; i < 6; ++i) {
        const float a = static_cast<float>(i) * step;
        const float b = a + step;
        for (const auto& [angle, radius, z] : {std::tuple(a, 0.35f, 0.0f),
                                               {b, 0.35f, 0.0f},
                                               {b, 0.2f, 5.0f},
                                               {a, 0.35f, 0.0f},
                                               {b, 0.2f, 5.0f},
                                               {a, 0.2f, 5.0f}})
            addCorner(angle, radius, z);
    }
    for (int i = 0; i < 60; ++i) {
        const float up = 1 - 2 * (static_cast<float>(i) + 0.5f) / 60;  // height in the ball, from 1 to -1
        const float angle = static_cast<float>(i) * 2.4f;
        const float radius = std::sqrt(1 - up * up) * 2.4f;
        const auto light = static_cast<unsigned>(100 + 45 * up);
        leaves(std::cos(angle) * radius, std::sin(angle) * radius, 6.5f + 2.2f * up, 2.2f, 2.2f);
        for (const Vec2 uv : {Vec2{0.27f, 0.98f}, Vec2{0.98f, 0.98f}, Vec2{0.98f, 0.02f}, Vec2{0.27f, 0.02f}})
            leaves(uv.X, uv.Y);
        leaves(0xFF000000u | light * 5 / 8 << 16 | light << 8 | light * 3 / 8);
        ++leafCount;
    }
    return StreamWriter().Zeros(8)(trunkCorners).Append(trunk)(leafCount).Append(leaves).Bytes;
}

// A prop library that only contains the street lamp: a post, and an arm that points east.
ByteBuffer PropLibrary() {
    Shape post;
    post.AddWalls({}, 0.1f, 0, 7, {1, 1});
    post.AddFloor(0, -0.1f, 3, 0.1f, 7, 1, 1);
    const std::vector<std::uint16_t> indices(post.Indices.begin(), post.Indices.end());
    StreamWriter body = Triangles(post.Corners, post.Uv, indices);
    body(0u);
    return StreamWriter()(1u)
        .Append(SceneNode{
            .Name = "lamp", .Class = "ReXRefObj", .Properties = {TextureProperty("metal")}, .Body = body}
                    .Written())
        .Bytes;
}

// The sky: half a sphere that is visible from inside.
ByteBuffer SkyDomeFile() {
    constexpr int columns = 24, rows = 8;
    std::vector<Vec3> corners;
    std::vector<Vec2> uv;
    std::vector<std::uint16_t> indices;
    for (int y = 0; y <= rows; ++y)
        for (int x = 0; x <= columns; ++x) {
            const Vec2 part{static_cast<float>(x) / columns, static_cast<float>(y) / rows};
            const float direction = part.X * 2 * std::numbers::pi_v<float>;
            const float elevation = part.Y * std::numbers::pi_v<float> / 2 - 0.1f;
            corners.push_back(Vec3{std::cos(direction) * std::cos(elevation),
                                   std::sin(direction) * std::cos(elevation), std::sin(elevation)} *
                              1000);
            uv.push_back({part.X, 1 - part.Y});
            if (x == columns || y == rows) continue;
            const int i = y * (columns + 1) + x;
            const int above = i + columns + 1;
            for (const int corner : {i, i + 1, above + 1, i, above + 1, above})
                indices.push_back(static_cast<std::uint16_t>(corner));
        }
    return SceneNode{.Name = "sky",
                     .Class = "ReTriList",
                     .Properties = {TextureProperty("sky")},
                     .Body = Triangles(corners, uv, indices)}
        .Written()
        .Bytes;
}

// The roads of the traffic: for each block, a lane around it and a way that consists of this lane. A road
// between two blocks therefore has a lane in each direction.
ByteBuffer RoadsFile(int radius, CityPlace place) {
    RoadWriter w;
    const int blocks = 2 * radius;  // in each direction
    const int count = blocks * blocks;
    const auto number = [](int value) { return static_cast<std::uint32_t>(value); };
    w(number(count));
    for (int i = 0; i < count; ++i) {
        const auto route =
            RouteAroundBlock(place.East + i % blocks - radius, place.North + i / blocks - radius);
        w.Lane(number(1000 + i), i, i, route);
    }
    w(number(count));
    for (int i = 0; i < count; ++i) w.Way(number(5000 + i), i, {number(1000 + i)});
    w.Zeros(4 * 4);  // the number of roads, and of the objects in three other lists: all 0
    return w.Bytes;
}

}  // namespace

std::vector<Vec3> RouteAroundBlock(int x, int y) {
    constexpr float laneOffset = 4.5f;  // distance of the lane from the middle of the road
    constexpr float bendRadius = 12;
    constexpr float pi = std::numbers::pi_v<float>;
    constexpr int bendSegments = 6, straightSegments = 12;
    const float left = static_cast<float>(x) * size + middle + laneOffset;
    const float right = left + size - 2 * laneOffset;
    const float bottom = static_cast<float>(y) * size + middle + laneOffset;
    const float top = bottom + size - 2 * laneOffset;
    // The centres of the four bends, clockwise like the route.
    const Vec2 bends[] = {{left + bendRadius, top - bendRadius},
                          {right - bendRadius, top - bendRadius},
                          {right - bendRadius, bottom + bendRadius},
                          {left + bendRadius, bottom + bendRadius}};
    std::vector<Vec3> route;
    for (int i = 0; i < 4; ++i) {
        for (int k = 0; k <= bendSegments; ++k) {
            const float angle = pi - (static_cast<float>(i) + static_cast<float>(k) / bendSegments) * pi / 2;
            route.push_back(
                {bends[i].X + bendRadius * std::cos(angle), bends[i].Y + bendRadius * std::sin(angle), 0});
        }
        // The straight part needs points, too: RoadNetwork::LanesNear finds a lane by its points.
        const Vec2 straight = bends[(i + 1) % 4] - bends[i];
        const Vec3 start = route.back();
        for (int k = 1; k < straightSegments; ++k)
            route.push_back(start +
                            Vec3{straight.X, straight.Y, 0} * (static_cast<float>(k) / straightSegments));
    }
    route.push_back(route.front());
    return route;
}

void WriteCity(const std::string& folder, int radius, CityPlace place) {
    const auto put = [&folder](const std::string& path, const auto& content) {
        const std::string fullPath = Files::Join(folder, path);
        Files::CreateFolders(Files::Parent(fullPath));
        Files::Replace(fullPath, content);
    };
    PaintCityTextures([&put](const std::string& path, const Bitmap& image) {
        put(path + ".png", EncodePng(image));
        if (path.starts_with("field/tex/")) put(path + ".kqt", EncodeKqt(image));
    });
    for (const CityTime& time : CityTimes) {
        const auto element = [](const char* tag, const Colour& c) {
            return fmt::format("<{0}>255 {1:.0f} {2:.0f} {3:.0f}</{0}>", tag, 255 * c.R, 255 * c.G,
                               255 * c.B);
        };
        put(std::string("skydome/") + time.Sky + "/skydome.0m", SkyDomeFile());
        put(std::string("etc/env/") + time.Preset + ".xml",
            "<env><Skydome>" + std::string(time.Sky) + "</Skydome>" +
                element("LightmapColor", time.Lightmap) + element("WeatherColor", time.Weather) +
                element("FogColor", time.Horizon) + time.Glow + "</env>");
    }
    put("tree/tree.xml", std::string_view("<tree name='oak'/>"));
    put("tree/oak.0m", TreeModel());
    put("xref/maps.txt", std::string_view("kr city_kr\n"));
    put("city_kr/q9x_xref.0m", PropLibrary());
    put("field/kr/traffic.0m", RoadsFile(radius, place));
    const std::vector<Surface> sameOnAllTiles = MakeTile();
    std::string signs;
    for (int x = -radius; x <= radius; ++x)
        for (int y = -radius; y <= radius; ++y) {
            const int east = place.East + x, north = place.North + y;
            const std::string name = KqfTile::Name("kr", 1000 + east, 1000 + north);
            const std::string path = "field/kr/" + name;
            signs += name + "\tlit@\t\n" + name + "\tlamp\t\n";  // these textures shine at night
            const Vec2 corner{static_cast<float>(east) * size, static_cast<float>(north) * size};
            std::vector<Surface> surfaces = sameOnAllTiles;
            if (std::max(std::abs(x), std::abs(y)) == radius) {
                surfaces.push_back(MakeEndWall(x, y, radius));
                put(path + ".roadends", RoadEndsFile(x, y, radius, corner));
            }
            put(path + ".kqf", KqfFile(surfaces, corner));
            put(path + ".trees", TreesFile(corner));
            put(path + ".props", PropsFile(corner));
            // Every second column of tiles also has the newer files, so that the city shows both kinds.
            if (x % 2 == 0) continue;
            put(path + ".zvt", ZvtFile(surfaces, corner));
            put(path + ".col", ColFile(surfaces, corner));
        }
    put("field/kr/signs.txt", signs);
}

}  // namespace Velmora::Demo
