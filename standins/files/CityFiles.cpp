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

// ---- Ground and houses of a tile

struct Surface {
    std::vector<Vec3> Corners;
    std::vector<Vec2> Uv, Light;  // where its pictures lie
    std::vector<int> Indices;

    // Seen from where its corners run counter-clockwise; the picture repeats so often.
    void Quad(const std::array<Vec3, 4>& corners, float across, float up, Vec2 from = {}) {
        const int first = static_cast<int>(Corners.size());
        for (const Vec3& at : corners) Light.push_back({at.X / size, at.Y / size});
        Corners.insert(Corners.end(), corners.begin(), corners.end());
        for (const Vec2 uv : {Vec2{0, up}, Vec2{across, up}, Vec2{across, 0}, Vec2{0, 0}})
            Uv.push_back(uv + from);
        for (const int corner : {0, 1, 2, 0, 2, 3}) Indices.push_back(first + corner);
    }
    void Floor(float x0, float y0, float x1, float y1, float z, float across, float up) {
        Quad({{{x0, y0, z}, {x1, y0, z}, {x1, y1, z}, {x0, y1, z}}}, across, up);
    }
    // The picture is so large, and begins at the foot.
    void Walls(const Vec2& at, float half, float foot, float height, Vec2 picture, Vec2 from = {}) {
        const Vec2 ring[] = {{at.X - half, at.Y - half},
                             {at.X + half, at.Y - half},
                             {at.X + half, at.Y + half},
                             {at.X - half, at.Y + half}};
        for (int i = 0; i < 4; ++i) {
            const Vec2 &a = ring[i], &b = ring[(i + 1) % 4];
            const float top = foot + height, side = (static_cast<float>(i) + 0.5f) / 4;
            Quad({{{a.X, a.Y, foot}, {b.X, b.Y, foot}, {b.X, b.Y, top}, {a.X, a.Y, top}}},
                 2 * half / picture.X, height / picture.Y, {from.X, from.Y - height / picture.Y});
            for (std::size_t k = 0; k < 4; ++k) Light[Light.size() - 4 + k] = {side, k < 2 ? 1.0f : 0.0f};
        }
    }
};

struct Group {
    std::string Texture, Light;
    bool IsCut = false;
    Surface Shape = {};
};

// Roads and pavements cross in the middle.
void AddGround(std::map<std::string, Surface>& ground) {
    constexpr float kerb = CityPlan::Kerb, paved = CityPlan::Paved;
    constexpr float cuts[] = {0, middle - paved, middle - kerb, middle + kerb, middle + paved, size};
    for (int i = 0; i < 5; ++i)
        for (int k = 0; k < 5; ++k) {
            const float x0 = cuts[i], x1 = cuts[i + 1], y0 = cuts[k], y1 = cuts[k + 1];
            const bool isPaved = i % 2 == 1 || k % 2 == 1;
            const float along = std::max(x1 - x0, y1 - y0) / 20;
            if (i == 2 && k == 2)
                ground["asphalt"].Floor(x0, y0, x1, y1, 0, 1, 1);
            else if (i == 2)
                ground[isPaved ? "zebra" : "road"].Floor(x0, y0, x1, y1, 0, 1, isPaved ? 1 : along);
            else if (k == 2)
                ground[isPaved ? "zebra" : "road"].Quad(
                    {{{x0, y1, 0}, {x0, y0, 0}, {x1, y0, 0}, {x1, y1, 0}}}, 1, isPaved ? 1 : along);
            else
                ground[isPaved ? "pavement" : "grass"].Floor(
                    x0, y0, x1, y1, 0, (x1 - x0) / (isPaved ? 4 : 16), (y1 - y0) / (isPaved ? 4 : 16));
        }
}

std::vector<Group> MakeTile() {
    std::vector<Group> groups;
    std::map<std::string, Surface> ground;
    AddGround(ground);
    for (auto& [texture, surface] : ground) groups.push_back({texture, "light", false, std::move(surface)});
    Group houses[] = {{"house0", "walls"}, {"house1", "walls"}, {"house2", "walls"}};
    Group roof{"roof", "light"}, fence{"fence@", "light", true}, lit{"lit@", "", true},
        lamp{"lamp", "", true};
    for (float x = CityPlan::Block / 2; x < size; x += CityPlan::Block)
        for (float y = CityPlan::Block / 2; y < size; y += CityPlan::Block) {
            const CityPlan::House house = CityPlan::HouseAt(x, y);
            if (house.Height == 0) continue;
            constexpr float windows = 4 * CityPlan::Floor;
            const float half = house.Half;
            houses[house.Kind].Shape.Walls(house.Middle, half, 0, house.Height, {windows, windows});
            // Other windows at each house.
            const Vec2 from{std::floor(x / CityPlan::Block) / 8, std::floor(y / CityPlan::Block) * 3 / 8};
            lit.Shape.Walls(house.Middle, half + 0.05f, 0, house.Height, {2 * windows, 2 * windows}, from);
            roof.Shape.Floor(x - half, y - half, x + half, y + half, house.Height, 2, 2);
            fence.Shape.Walls(house.Middle, half + 1.5f, 0, 1.1f, {3, 1.1f});
        }
    CityPlan::AlongRoads(CityPlan::Block / 2, CityPlan::Block, [&](float along, bool isNorthward) {
        constexpr float head = middle - row + 2.7f;
        lamp.Shape.Walls(isNorthward ? Vec2{head, along} : Vec2{along, size - head}, 0.25f, 6.8f, 0.2f,
                         {1, 1});
    });
    for (Group& group : houses) groups.push_back(std::move(group));
    for (Group* group : {&roof, &fence, &lit, &lamp}) groups.push_back(std::move(*group));
    return groups;
}

// Those sides of a tile where the city ends: use(from, to), from left to right as seen from the tile.
template <class F> void ForEachEnd(int x, int y, int radius, F use) {
    constexpr Vec2 corners[] = {{0, 0}, {0, size}, {size, size}, {size, 0}};
    const bool isEnd[] = {x == -radius, y == radius, x == radius, y == -radius};
    for (std::size_t i = 0; i < 4; ++i)
        if (isEnd[i]) use(corners[i], corners[(i + 1) % 4]);
}

Group EndWall(int x, int y, int radius) {
    constexpr float height = 6, picture = 4;
    Group wall{"pavement", "light"};
    ForEachEnd(x, y, radius, [&wall](const Vec2& a, const Vec2& b) {
        wall.Shape.Quad({{{a.X, a.Y, 0}, {b.X, b.Y, 0}, {b.X, b.Y, height}, {a.X, a.Y, height}}},
                        size / picture, height / picture);
    });
    return wall;
}

// ---- The two kinds of tile files

ByteBuffer KqfFile(const std::vector<Group>& groups, Vec2 corner) {
    StreamWriter w;
    w('K', 'Q', 'F', '1', static_cast<int>(groups.size()));
    for (const auto& [texture, light, isCut, shape] : groups) {
        w.ShortText(texture).ShortText(light)(isCut, static_cast<int>(shape.Corners.size()));
        for (std::size_t i = 0; i < shape.Corners.size(); ++i) {
            const Vec3& at = shape.Corners[i];
            w(corner.X + at.X, corner.Y + at.Y, at.Z, shape.Uv[i].X, shape.Uv[i].Y, shape.Light[i].X,
              shape.Light[i].Y);
        }
        w(static_cast<int>(shape.Indices.size()));
        for (const int index : shape.Indices) w(index);
    }
    return w.Bytes;
}

// As meshes take it, in the engine's space.
ByteBuffer ZvtFile(const std::vector<Group>& groups, Vec2 corner) {
    StreamWriter w;
    w('Z', 'V', 'T', '2', static_cast<int>(groups.size()));
    for (const auto& [texture, light, isCut, shape] : groups) {
        w.ShortText(texture).ShortText(light)(isCut, static_cast<int>(shape.Corners.size()),
                                              static_cast<int>(shape.Indices.size()), std::uint8_t{2});
        constexpr float highest = 100;
        w(corner.X, 0.0f, corner.Y, corner.X + size, highest, corner.Y + size);
        for (std::size_t i = 0; i < shape.Corners.size(); ++i) {
            const Vec3& at = shape.Corners[i];
            w(corner.X + at.X, at.Z, corner.Y + at.Y, shape.Uv[i].X, 1 - shape.Uv[i].Y, shape.Light[i].X,
              1 - shape.Light[i].Y);
        }
        for (std::size_t i = 0; i < shape.Indices.size(); i += 3)
            for (const std::size_t k : {i, i + 2, i + 1}) w(static_cast<std::uint16_t>(shape.Indices[k]));
    }
    return w.Bytes;
}

// What cars feel of such a tile.
ByteBuffer ColFile(const std::vector<Group>& groups, Vec2 corner) {
    StreamWriter corners, triangles;
    int count = 0, indices = 0;
    for (const Group& group : groups) {
        if (group.IsCut) continue;
        for (const Vec3& at : group.Shape.Corners) corners(corner.X + at.X, corner.Y + at.Y, at.Z);
        for (const int index : group.Shape.Indices) triangles(count + index);
        count += static_cast<int>(group.Shape.Corners.size());
        indices += static_cast<int>(group.Shape.Indices.size());
    }
    return StreamWriter()('C', '0', '0', '1', count).Append(corners)(indices / 3).Append(triangles).Bytes;
}

// ---- Trees and lamps along the roads

ByteBuffer TreesFile(Vec2 corner) {
    StreamWriter w;
    unsigned count = 0;
    CityPlan::AlongRoads(16, 32, [&](float along, bool isNorthward) {
        for (const float side : {middle - row, middle + row}) {
            const Vec2 at = isNorthward ? Vec2{side, along} : Vec2{along, side};
            w(corner.X + at.X, corner.Y + at.Y, 0.0f, 0.8f + 0.4f * Noise(at.X / size, at.Y / size, 11), 0u,
              0u);
            ++count;
        }
    });
    return StreamWriter()(count).Append(w).Bytes;
}

ByteBuffer PropsFile(Vec2 corner) {
    StreamWriter w;
    unsigned count = 0;
    CityPlan::AlongRoads(CityPlan::Block / 2, CityPlan::Block, [&](float along, bool isNorthward) {
        const Vec2 at = isNorthward ? Vec2{middle - row, along} : Vec2{along, middle + row};
        w.ShortText("lamp");
        // Its arm reaches over the road: to the east, or turned to the south.
        const float east = isNorthward ? 1.0f : 0.0f, south = 1 - east;
        w(east, south, 0.0f, -south, east, 0.0f, 0.0f, 0.0f, 1.0f);
        w(corner.X + at.X, corner.Y + at.Y, 0.0f, 1.0f, 1.0f, 1.0f);
        ++count;
    });
    return StreamWriter()(count).Append(w).Bytes;
}

// Strips across the roads, before the walls at which they end.
ByteBuffer RoadEndsFile(int x, int y, int radius, Vec2 corner) {
    constexpr std::uint8_t deadEnd = 1;
    constexpr std::uint16_t forAll = 0;
    constexpr float distance = 2;
    StreamWriter w;
    int count = 0;
    ForEachEnd(x, y, radius, [&](const Vec2& a, const Vec2& b) {
        const Vec2 along = (b - a) * (1 / size), inward{along.Y, -along.X};
        const Vec2 centre = corner + (a + b) * 0.5f + inward * distance;
        const Vec2 from = centre - along * CityPlan::Kerb, to = centre + along * CityPlan::Kerb;
        w(deadEnd, forAll, from.X, from.Y, 0.0f, to.X, to.Y, 0.0f);
        ++count;
    });
    return StreamWriter()(count).Append(w).Bytes;
}

// A trunk of six sides under a ball of leaves.
ByteBuffer TreeModel() {
    StreamWriter trunk, leaves;
    unsigned corners = 0, count = 0;
    const auto corner = [&](float angle, float radius, float z) {
        trunk(std::cos(angle) * radius, std::sin(angle) * radius, z, 0xFF6B5138u, 0.12f, 1 - z / 5);
        ++corners;
    };
    constexpr float step = std::numbers::pi_v<float> / 3;
    for (int i = 0; i < 6; ++i) {
        const float a = static_cast<float>(i) * step, b = a + step;
        for (const auto& [angle, radius, z] : {std::tuple(a, 0.35f, 0.0f),
                                               {b, 0.35f, 0.0f},
                                               {b, 0.2f, 5.0f},
                                               {a, 0.35f, 0.0f},
                                               {b, 0.2f, 5.0f},
                                               {a, 0.2f, 5.0f}})
            corner(angle, radius, z);
    }
    for (int i = 0; i < 60; ++i) {
        const float up = 1 - 2 * (static_cast<float>(i) + 0.5f) / 60, turn = static_cast<float>(i) * 2.4f;
        const float across = std::sqrt(1 - up * up) * 2.4f;
        const auto light = static_cast<unsigned>(100 + 45 * up);
        leaves(std::cos(turn) * across, std::sin(turn) * across, 6.5f + 2.2f * up, 2.2f, 2.2f);
        for (const Vec2 uv : {Vec2{0.27f, 0.98f}, Vec2{0.98f, 0.98f}, Vec2{0.98f, 0.02f}, Vec2{0.27f, 0.02f}})
            leaves(uv.X, uv.Y);
        leaves(0xFF000000u | light * 5 / 8 << 16 | light << 8 | light * 3 / 8);
        ++count;
    }
    return StreamWriter().Zeros(8)(corners).Append(trunk)(count).Append(leaves).Bytes;
}

ByteBuffer LampLibrary() {
    Surface post;
    post.Walls({}, 0.1f, 0, 7, {1, 1});
    post.Floor(0, -0.1f, 3, 0.1f, 7, 1, 1);
    const std::vector<std::uint16_t> indices(post.Indices.begin(), post.Indices.end());
    StreamWriter body = Triangles(post.Corners, post.Uv, indices);
    body(0u);
    return StreamWriter()(1u)
        .Append(SceneNode{
            .Name = "lamp", .Class = "ReXRefObj", .Properties = {TextureProperty("metal")}, .Body = body}
                    .Written())
        .Bytes;
}

ByteBuffer Sky() {
    constexpr int across = 24, up = 8;
    std::vector<Vec3> corners;
    std::vector<Vec2> uv;
    std::vector<std::uint16_t> indices;
    for (int y = 0; y <= up; ++y)
        for (int x = 0; x <= across; ++x) {
            const Vec2 at{static_cast<float>(x) / across, static_cast<float>(y) / up};
            const float turn = at.X * 2 * std::numbers::pi_v<float>,
                        rise = at.Y * std::numbers::pi_v<float> / 2 - 0.1f;
            corners.push_back(
                Vec3{std::cos(turn) * std::cos(rise), std::sin(turn) * std::cos(rise), std::sin(rise)} *
                1000);
            uv.push_back({at.X, 1 - at.Y});
            if (x == across || y == up) continue;
            const int i = y * (across + 1) + x, above = i + across + 1;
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

// Rounds to the right, one in each block, and so one on each side of every road.
ByteBuffer RoadsFile(int radius) {
    RoadWriter w;
    const int blocks = 2 * radius, count = blocks * blocks;
    const auto number = [](int value) { return static_cast<std::uint32_t>(value); };
    w(number(count));
    for (int i = 0; i < count; ++i) {
        const auto round = RouteAroundBlock(i % blocks - radius, i / blocks - radius);
        w.Lane(number(1000 + i), i, i, round);
    }
    w(number(count));
    for (int i = 0; i < count; ++i) w.Way(number(5000 + i), i, {number(1000 + i)});
    w.Zeros(4 * 4);  // the empty sections
    return w.Bytes;
}

}  // namespace

std::vector<Vec3> RouteAroundBlock(int x, int y) {
    constexpr float lane = 4.5f, bend = 12, pi = std::numbers::pi_v<float>;
    constexpr int steps = 6, pieces = 12;  // of a bend, and of the straight behind it
    const float left = static_cast<float>(x) * size + middle + lane, right = left + size - 2 * lane,
                low = static_cast<float>(y) * size + middle + lane, high = low + size - 2 * lane;
    // The middles of the bends, in the order in which a car comes by.
    const Vec2 bends[] = {{left + bend, high - bend},
                          {right - bend, high - bend},
                          {right - bend, low + bend},
                          {left + bend, low + bend}};
    std::vector<Vec3> round;
    for (int i = 0; i < 4; ++i) {
        for (int step = 0; step <= steps; ++step) {
            const float turn = pi - (static_cast<float>(i) + static_cast<float>(step) / steps) * pi / 2;
            round.push_back({bends[i].X + bend * std::cos(turn), bends[i].Y + bend * std::sin(turn), 0});
        }
        // Whoever looks for roads finds their points.
        const Vec2 way = bends[(i + 1) % 4] - bends[i];
        const Vec3 start = round.back();
        for (int piece = 1; piece < pieces; ++piece)
            round.push_back(start + Vec3{way.X, way.Y, 0} * (static_cast<float>(piece) / pieces));
    }
    round.push_back(round.front());
    return round;
}

void WriteCity(const std::string& folder, int radius) {
    const auto put = [&folder](const std::string& path, const auto& content) {
        const std::string whole = Files::Join(folder, path);
        Files::CreateFolders(Files::Parent(whole));
        Files::Replace(whole, content);
    };
    PaintCityTextures([&put](const std::string& path, const Bitmap& picture) {
        put(path + ".png", EncodePng(picture));
        if (path.starts_with("field/tex/")) put(path + ".kqt", WriteKqt(picture));
    });
    for (const CityTime& time : CityTimes) {
        const auto element = [](const char* tag, const Colour& c) {
            return fmt::format("<{0}>255 {1:.0f} {2:.0f} {3:.0f}</{0}>", tag, 255 * c.R, 255 * c.G,
                               255 * c.B);
        };
        put(std::string("skydome/") + time.Sky + "/skydome.0m", Sky());
        put(std::string("etc/env/") + time.Preset + ".xml",
            "<env><Skydome>" + std::string(time.Sky) + "</Skydome>" +
                element("LightmapColor", time.Lightmap) + element("WeatherColor", time.Weather) +
                element("FogColor", time.Horizon) + time.Glow + "</env>");
    }
    put("tree/tree.xml", std::string_view("<tree name='oak'/>"));
    put("tree/oak.0m", TreeModel());
    put("xref/maps.txt", std::string_view("kr city_kr\n"));
    put("city_kr/q9x_xref.0m", LampLibrary());
    put("field/kr/traffic.0m", RoadsFile(radius));
    const std::vector<Group> inner = MakeTile();
    std::string signs;
    for (int x = -radius; x <= radius; ++x)
        for (int y = -radius; y <= radius; ++y) {
            const std::string name = KqfTile::Name("kr", 1000 + x, 1000 + y), tile = "field/kr/" + name;
            signs += name + "\tlit@\t\n" + name + "\tlamp\t\n";
            const Vec2 corner{static_cast<float>(x) * size, static_cast<float>(y) * size};
            std::vector<Group> groups = inner;
            if (std::max(std::abs(x), std::abs(y)) == radius) {
                groups.push_back(EndWall(x, y, radius));
                put(tile + ".roadends", RoadEndsFile(x, y, radius, corner));
            }
            put(tile + ".kqf", KqfFile(groups, corner));
            put(tile + ".trees", TreesFile(corner));
            put(tile + ".props", PropsFile(corner));
            if (x % 2 == 0) continue;
            put(tile + ".zvt", ZvtFile(groups, corner));
            put(tile + ".col", ColFile(groups, corner));
        }
    put("field/kr/signs.txt", signs);
}

}  // namespace Velmora::Demo
