#include "standins/files/MadeUpCars.h"

#include <cmath>
#include <iterator>
#include <numbers>
#include <set>

#include "base/Files.h"
#include "platform/assets/Bitmap.h"
#include "standins/files/BakedCar.h"
#include "standins/files/ModelFile.h"
#include "standins/files/SceneWriter.h"

namespace Velmora::Demo {

using namespace Platform;
using World::KqModel;

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// ---- Shapes, in game space. They are thought of with the nose at +y and turned round in the end, since the
// game's cars look along -y

// Where the car's skin passes through, from back to front.
struct Rib {
    float Y, Top, Belt, Width;
};
constexpr Rib ribs[] = {
    {-2.22f, 0.74f, 0.66f, 1.5f}, {-2.12f, 0.9f, 0.79f, 1.68f}, {-1.35f, 0.97f, 0.83f, 1.82f},
    {-0.55f, 1.22f, 0.84f, 1.8f}, {0.0f, 1.25f, 0.82f, 1.78f},  {0.85f, 0.9f, 0.79f, 1.8f},
    {1.35f, 0.83f, 0.75f, 1.82f}, {1.95f, 0.68f, 0.6f, 1.7f},   {2.2f, 0.52f, 0.46f, 1.46f}};

// Where the skin is cut into doors, windows and lids: along the car, and from the roof (0) to a sill (1).
constexpr float tail = -2.22f, boot = -1.4f, doorBack = -0.6f, doorFront = 0.65f, roofEnd = 0.1f,
                cabin = 0.85f, nose = 2.2f;
constexpr float rail = 0.3f, railEnd = 0.335f, belt = 0.55f;

// Wheels, and the arches that are cut out round them.
constexpr float axles[] = {-1.32f, 1.36f}, axleHeight = Roadster::WheelHeight, arch = 0.39f;

// A smooth curve through all of them.
Rib At(float y) {
    constexpr std::size_t last = std::size(ribs) - 1;
    std::size_t i = 1;
    while (i < last && ribs[i].Y < y) ++i;
    const float h = ribs[i].Y - ribs[i - 1].Y, t = std::clamp((y - ribs[i - 1].Y) / h, 0.0f, 1.0f);
    const auto at = [=](float Rib::*of) {
        const auto slope = [=](std::size_t k) {
            const Rib &before = ribs[k ? k - 1 : 0], &after = ribs[std::min(k + 1, last)];
            return (after.*of - before.*of) / (after.Y - before.Y);
        };
        return (1 - t) * (1 - t) * ((1 + 2 * t) * ribs[i - 1].*of + t * h * slope(i - 1)) +
               t * t * ((3 - 2 * t) * ribs[i].*of - (1 - t) * h * slope(i));
    };
    return {y, at(&Rib::Top), at(&Rib::Belt), at(&Rib::Width)};
}

// From the left sill (-1) over the roof to the right one (1). Below the belt the sides bulge, above it they
// lean in.
Vec3 Skin(float side, float y) {
    float sill = 0.2f;
    for (const float axle : axles)
        if (const float off = std::abs(y - axle); off < arch)
            sill = std::max(sill, axleHeight + std::sqrt(arch * arch - off * off));
    const Rib rib = At(y);
    const float up = std::clamp(1 - std::abs(side), 0.0f, 1.0f),
                half = (side < 0 ? -rib.Width : rib.Width) / 2;
    if (up < 1 - belt) {
        const float t = up / (1 - belt);
        return {half * (0.93f + 0.07f * std::sin(t * pi * 0.8f)), y, std::lerp(sill, rib.Belt, t)};
    }
    const float turn = std::min((up - 1 + belt) / belt, 1.0f) * pi / 2;
    return {half * 0.97f * std::pow(std::max(std::cos(turn), 0.0f), 0.75f), y,
            std::lerp(rib.Belt, rib.Top, std::pow(std::sin(turn), 0.8f))};
}

using Steps = std::vector<float>;

Steps Even(int count, float from = 0, float to = 1) {
    Steps steps;
    for (int i = 0; i <= count; ++i)
        steps.push_back(std::lerp(from, to, static_cast<float>(i) / static_cast<float>(count)));
    return steps;
}

// Neighbours take the same ones, or there would be gaps between them.
Steps Within(const Steps& all, float from, float to) {
    Steps steps;
    std::ranges::copy_if(all, std::back_inserter(steps), [=](float at) { return at >= from && at <= to; });
    return steps;
}
Steps Joined(std::initializer_list<Steps> pieces) {
    std::set<float> all;
    for (const Steps& piece : pieces) all.insert(piece.begin(), piece.end());
    return {all.begin(), all.end()};
}

// Across the skin, and where the atlas and the picture of the windows show it.
float PaintRow(float side) { return 0.375f + 0.37f * side; }
float GlassRow(float side) { return 0.5f + 0.2f * side; }
float SideOf(float paintRow) { return (paintRow - 0.375f) / 0.37f; }
float Column(float y) { return (y + 2.25f) / 4.5f; }

// What has a colour of its own, side by side in a corner of the atlas.
enum Finish { Plastic, Lens, Chrome, Leather };
Vec2 ColourOf(Finish finish) { return {0.75f + (static_cast<float>(finish) + 0.5f) / 32, 0.8f}; }

enum { Painted, Window, BrakeLight = 3, Own = 9 };

struct Piece {
    int Material = Painted, Slot = 0, Part = 0;
};

struct Builder {
    KqModel Model;

    // A surface over a grid, as a piece of its own: point(u, v) is a place and where the picture shows it.
    template <class F> void Add(const Piece& as, const Steps& us, const Steps& vs, F point) {
        KqModel::Submesh piece{.Material = as.Material, .Slot = as.Slot, .Part = as.Part};
        piece.FirstVertex = static_cast<int>(Model.Positions.size());
        piece.FirstIndex = static_cast<int>(Model.Indices.size());
        const float du = 0.01f * (us.back() - us.front()), dv = 0.01f * (vs.back() - vs.front());
        for (const float v : vs)
            for (const float u : us) {
                const auto [at, uv] = point(u, v);
                Model.Positions.push_back(at);
                Model.Uvs.push_back(uv);
                Model.Normals.push_back(Normalised(Cross(point(u + du, v).first - point(u - du, v).first,
                                                         point(u, v + dv).first - point(u, v - dv).first)));
            }
        const int across = static_cast<int>(us.size()), along = static_cast<int>(vs.size());
        for (int j = 0; j + 1 < along; ++j)
            for (int i = 0; i + 1 < across; ++i) {
                const int a = j * across + i, b = a + across;
                Model.Indices.insert(Model.Indices.end(), {a, a + 1, b, b, a + 1, b + 1});
            }
        piece.VertexCount = across * along;
        piece.IndexCount = (across - 1) * (along - 1) * 6;
        Model.Submeshes.push_back(piece);
    }

    // Something round.
    void AddBlob(const Piece& as, const Vec3& centre, const Vec3& half, const Vec2& uv) {
        Add(as, Even(12), Even(6, -0.5f, 0.5f), [=](float u, float v) {
            const float a = 2 * pi * u, b = pi * v;
            return std::pair(
                centre + half * Vec3{std::cos(a) * std::cos(b), std::sin(a) * std::cos(b), std::sin(b)}, uv);
        });
    }

    KqModel Done() {
        Vec3 &low = Model.BoundsMin, &high = Model.BoundsMax;
        low = high = Model.Positions[0];
        for (const Vec3& p : Model.Positions) {
            low = {std::min(low.X, p.X), std::min(low.Y, p.Y), std::min(low.Z, p.Z)};
            high = {std::max(high.X, p.X), std::max(high.Y, p.Y), std::max(high.Z, p.Z)};
        }
        return std::move(Model);
    }
    KqModel Turned() {
        const auto turn = [](Vec3& v) { v = {-v.X, -v.Y, v.Z}; };
        std::ranges::for_each(Model.Positions, turn);
        std::ranges::for_each(Model.Normals, turn);
        for (KqModel::Part& part : Model.Parts) turn(part.Pivot);
        for (auto& [kind, at] : Model.Mounts) turn(at);
        return Done();
    }
};

// A head on shoulders.
ByteBuffer Driver() {
    std::vector<Vec3> corners;
    std::vector<Vec2> uv;
    std::vector<std::uint16_t> indices;
    const auto add = [&](const Vec3& centre, const Vec3& half, float row) {
        constexpr int across = 10, up = 6;
        const auto first = static_cast<int>(corners.size());
        for (int j = 0; j <= up; ++j)
            for (int i = 0; i <= across; ++i) {
                const float a = 2 * pi * static_cast<float>(i) / across,
                            b = pi * (static_cast<float>(j) / up - 0.5f);
                corners.push_back(
                    centre + half * Vec3{std::cos(a) * std::cos(b), std::sin(a) * std::cos(b), std::sin(b)});
                uv.push_back({0.5f, row});
            }
        for (int j = 0; j < up; ++j)
            for (int i = 0; i < across; ++i) {
                const int a = first + j * (across + 1) + i, b = a + across + 1;
                for (const int k : {a, a + 1, b, b, a + 1, b + 1})
                    indices.push_back(static_cast<std::uint16_t>(k));
            }
    };
    add({0, 0, 0.25f}, {0.24f, 0.14f, 0.3f}, 0.75f);
    add({0, 0.02f, 0.64f}, {0.1f, 0.11f, 0.13f}, 0.25f);
    Testing::SceneNode body{.Name = "body", .Class = "ReTriList"};
    body.Properties = {Testing::TextureProperty("driver")};
    body.Body = Testing::Triangles(corners, uv, indices);
    return Testing::SceneNode{.Name = "driver", .Children = {body}}.Written().Bytes;
}

// Nose and tail, by how far to one side.
float Bulging(float end, float side) { return end + std::copysign(0.05f * (1 - side * side), end); }

// What only a near car has, and where things are put on it.
void AddDetails(Builder& car) {
    // Flat things on nose and tail.
    const auto sign = [&car](float end, const Vec2& low, const Vec2& high, const Vec2& uv,
                             const Vec2& uvSize) {
        car.Add({}, Even(4), Even(1), [=](float u, float v) {
            const float x = std::lerp(low.X, high.X, end > 0 ? 1 - u : u);
            return std::pair(Vec3{x, Bulging(end, x / 0.8f) * 1.004f, std::lerp(low.Y, high.Y, v)},
                             uv + Vec2{u * uvSize.X, (1 - v) * uvSize.Y});
        });
    };
    sign(nose, {-0.5f, 0.24f}, {0.5f, 0.36f}, ColourOf(Plastic), {});
    sign(tail, {-0.55f, 0.22f}, {0.55f, 0.34f}, ColourOf(Plastic), {});
    sign(tail, {-0.72f, 0.575f}, {0.72f, 0.705f}, ColourOf(Plastic), {});
    sign(tail, {-0.24f, 0.42f}, {0.24f, 0.54f}, {0.75f, 0.875f}, {0.125f, 0.0625f});  // the plate

    const auto mount = [&car](int kind, const Vec3& at, const Vec3& scale = Vec3::One()) {
        car.Model.Mounts.emplace_back(kind, at);
        car.Model.MountScales.push_back(scale);
    };
    for (const int door : {0, 1}) {
        const float side = door == 0 ? -1 : 1;
        const Piece onDoor{Painted, 1, door};
        car.AddBlob(onDoor, {side * 0.96f, 0.5f, 0.87f}, {0.1f, 0.05f, 0.06f}, {0.5f, PaintRow(0.4f)});
        car.AddBlob(onDoor, {side * 0.895f, -0.42f, 0.68f}, {0.015f, 0.07f, 0.015f}, ColourOf(Chrome));
        car.Add({}, Even(4, side * 0.5f - 0.1f, side * 0.5f + 0.1f), Even(4, 1.86f, 2.1f),
                [=](float at, float y) {
                    return std::pair(Skin(at, y) + Vec3{0, 0.01f, 0.008f}, ColourOf(Lens));
                });
        for (const float axle : axles) {
            car.Add({}, Even(12), Even(1, side * 0.7f + 0.2f, side * 0.7f - 0.2f), [=](float u, float x) {
                return std::pair(
                    Vec3{x, axle + arch * std::cos(pi * u), axleHeight + arch * std::sin(pi * u)},
                    ColourOf(Plastic));
            });
            mount(side < 0 ? 1 : 0, {side * 0.79f, axle, axleHeight});
        }
        car.AddBlob({}, {side * 0.38f, -0.05f, 0.4f}, {0.24f, 0.27f, 0.1f}, ColourOf(Leather));
        car.AddBlob({}, {side * 0.38f, -0.38f, 0.66f}, {0.23f, 0.09f, 0.32f}, ColourOf(Leather));
        car.AddBlob({}, {side * 0.42f, tail, 0.28f}, {0.05f, 0.1f, 0.05f}, ColourOf(Chrome));
        mount(4, {side * 0.42f, tail, 0.28f}, {1, Roadster::PipeSize, 1});
    }
    car.AddBlob({}, {0, 0.68f, 0.7f}, {0.72f, 0.2f, 0.1f}, ColourOf(Plastic));
    mount(3, {-0.38f, -0.15f, 0.3f});
    mount(7, {0, -0.3f, 1.25f});
}

KqModel RearLights() {
    Builder lights;
    for (const float x : {-0.5f, 0.5f})
        lights.Add({BrakeLight}, Even(8, x - 0.2f, x + 0.2f), Even(1, 0.6f, 0.68f), [](float at, float z) {
            return std::pair(Vec3{at, Bulging(tail, at / 0.8f) - 0.012f, z}, Vec2{0.3f, 0.8f});
        });
    return lights.Turned();
}

KqModel Beacon() {
    Builder lamp;
    lamp.AddBlob({Own}, {}, {0.15f, 0.15f, 0.12f}, {0.05f, 0.05f});
    return lamp.Done();
}

// ---- Pictures

Colour32 Tint(float r, float g, float b, float a = 255) {
    const auto byte = [](float value) { return static_cast<std::uint8_t>(value); };
    return {byte(r), byte(g), byte(b), byte(a)};
}
Colour32 Grey(float value, float alpha = 255) { return Tint(value, value, value, alpha); }

// Rows count from the top, as in models.
template <class F> Bitmap Paint(int width, int height, F colour) {
    Bitmap picture{width, height, {}};
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            picture.Pixels.push_back(colour((static_cast<float>(x) + 0.5f) / static_cast<float>(width),
                                            1 - (static_cast<float>(y) + 0.5f) / static_cast<float>(height)));
    return picture;
}
Bitmap Plain(int width, int height, Colour32 colour) {
    return Paint(width, height, [colour](float, float) { return colour; });
}

struct Folder {
    std::string Root;

    void Put(const std::string& name, std::span<const std::uint8_t> bytes) const {
        const std::string path = Files::Join(Root, name);
        Files::CreateFolders(Files::Parent(path));
        Files::Replace(path, bytes);
    }
    void Put(const std::string& name, std::string_view text) const {
        Put(name, std::span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size()));
    }
    void Put(const std::string& name, const Bitmap& picture) const { Put(name, EncodePng(picture)); }
    void Put(const std::string& name, const KqModel& model) const { Put(name, WriteModel(model)); }
};

void WriteRoadster(const Folder& data) {
    const std::string dir = "cars/roadster/";
    data.Put(dir + "body_0.0m", RoadsterBody(0));
    data.Put(dir + "body_1.0m", RoadsterBody(1));
    // Two stripes in the second paint run over the car, and the sills have the third one. Doors and lids have
    // dark gaps around them.
    data.Put(
        dir + "roadster_base.png", Paint(512, 512, [](float u, float row) {
            const float side = std::abs(SideOf(row)), y = 4.5f * u - 2.25f;
            const auto isNear = [](float at, float line, float width) { return std::abs(at - line) < width; };
            const bool isAside = side > belt;
            if (side > 1.05f || (isAside && (isNear(y, doorBack, 0.01f) || isNear(y, doorFront, 0.01f))) ||
                (!isAside && (isNear(y, boot, 0.01f) || isNear(y, cabin, 0.01f))) ||
                ((y < boot || y > cabin) && isNear(side, belt, 0.006f)))
                return Grey(0, 0);
            if (side > 0.9f) return Tint(0, 0, 255);
            return side > 0.06f && side < 0.16f ? Tint(0, 255, 0) : Tint(255, 0, 0);
        }));
    data.Put(dir + "roadster_color.png", Paint(128, 64, [](float u, float) {
                 constexpr std::array<Colour32, 4> colours{{{30, 31, 34, 30},
                                                            {235, 240, 245, 255},
                                                            {170, 172, 176, 255},
                                                            {92, 52, 34, 40}}};  // by their finish
                 return colours[std::min(static_cast<std::size_t>(u * 8), colours.size() - 1)];
             }));
    data.Put(dir + "dooropen/default.xml", "<doorani door='0' start='0' open='900' close='600' />");
    data.Put(dir + "rearlight/light_0.0m", RearLights());
    data.Put(dir + "rearlight/list.xml", "<part id='0' name='Round' mesh='light' tex='red'/>");
    data.Put(dir + "rearlight/red.png", Plain(128, 64, Tint(220, 20, 10, 200)));
    data.Put("carinfo/roadster.xml",
             "<car><!-- <paint>3</paint> --><paint>1</paint><passengerdoor> 1 </passengerdoor></car>");
}

void WriteAddOns(const Folder& data) {
    data.Put("wheels/default/default_2.0m", Wheel());
    data.Put("wheels/default/default.png", Paint(128, 128, [](float u, float v) {
                 const float x = 2 * u - 1, y = 2 * v - 1, r = std::sqrt(x * x + y * y);
                 if (r > 0.62f) return Grey(24, 20);
                 return std::cos(5 * std::atan2(y, x)) > 0.1f || r < 0.15f ? Grey(190, 160) : Grey(40, 30);
             }));
    data.Put("glass/list.xml", "<part id='0' name='Dark' tex='Dark'/>");
    data.Put("glass/dark.png", Plain(512, 256, Tint(16, 24, 30, 170)));
    data.Put("plates/list.xml", "<part id='0' name='Plain' tex='plain'/>");
    data.Put("plates/plain.png", Plain(64, 32, Grey(230)));
    data.Put("decals/list.xml", "<part id='5' name='Flash' tex='FLASH'/>");
    data.Put("decals/flash.xml", "<custom>yes</custom><color0> 255 250 200 20</color0>");
    data.Put("decals/flash.png", Paint(512, 512, [](float u, float row) {
                 const float off = std::abs(std::abs(SideOf(row)) - 0.75f);
                 return off < 0.06f * (1 - std::abs(2 * u - 1)) ? Tint(255, 0, 0) : Grey(0, 0);
             }));
    data.Put("lamps/beacon_2.0m", Beacon());
    data.Put("lamps/list.xml", "<part id='4' name='Beacon' mesh='Beacon' tex='Beacon'/>");
    data.Put("lamps/beacon.png", Plain(64, 64, Tint(250, 150, 20, 180)));
    data.Put("person/driver/driver_man.0m", Driver());
    data.Put("person/driver/driver.png", Paint(4, 4, [](float, float row) {
                 return row < 0.5f ? Tint(224, 172, 130) : Tint(40, 50, 80);
             }));
}

// A sky over dark ground, and a bright spot where the sun is.
void WriteCubemaps(const Folder& data) {
    constexpr const char* faces[] = {"px", "nx", "py", "ny", "pz", "nz"};
    for (int i = 0; i < 6; ++i) {
        const std::string end = std::string(faces[i]) + ".png";
        data.Put("cubemap/static_" + end, Paint(64, 64, [i](float, float row) {
                     const float up = i == 2 ? 1 : i == 3 ? -1 : 1 - 2 * row;
                     return up < 0 ? Grey(30) : Tint(170 - 90 * up, 190 - 60 * up, 215);
                 }));
        data.Put("cubemap/car_sun_" + end, Paint(64, 64, [i](float u, float row) {
                     const float x = u - 0.5f, y = row - 0.5f;
                     return Grey(i == 2 ? 255 * std::exp(-60 * (x * x + y * y)) : 0);
                 }));
    }
}

}  // namespace

KqModel RoadsterBody(int lod) {
    Builder car;
    const int detail = lod == 0 ? 4 : 1;
    const Steps sides =
        Joined({Even(2 * detail, -1, -belt), Even(detail, -belt, -railEnd), Even(1, -railEnd, -rail),
                Even(2 * detail, -rail, rail), Even(1, rail, railEnd), Even(detail, railEnd, belt),
                Even(2 * detail, belt, 1)});
    Steps along = Joined({Even(2 * detail, tail, boot),
                          Even(2 * detail, boot, doorBack),
                          Even(2 * detail, doorBack, roofEnd),
                          Even(2 * detail, roofEnd, doorFront),
                          {doorFront, cabin},
                          Even(3 * detail, cabin, nose)});
    for (const float axle : axles) {
        along = Joined({along, {axle - 1.002f * arch, axle + 1.002f * arch}});
        for (const float t : Even(4 * detail, -1, 1))
            along = Joined({along, {axle + arch * std::sin(t * pi / 2)}});
    }

    // An area of the skin. What is painted has an inner side, too.
    const auto skin = [&](const Piece& as, float left, float right, float back, float front) {
        const Steps us = Within(sides, left, right), vs = Within(along, back, front);
        car.Add(as, us, vs, [=](float side, float y) {
            return std::pair(Skin(side, y),
                             Vec2{Column(y), as.Material == Window ? GlassRow(side) : PaintRow(side)});
        });
        if (as.Material != Painted) return;
        car.Add(as, {us.rbegin(), us.rend()}, vs, [=](float side, float y) {
            const Vec3 at = Skin(side, y);
            return std::pair(Vec3{0.98f * at.X, at.Y, at.Z - 0.015f}, ColourOf(Plastic));
        });
    };
    for (const int door : {0, 1}) {
        const auto half = [&](const Piece& as, float from, float to, float back, float front) {
            door == 0 ? skin(as, -to, -from, back, front) : skin(as, from, to, back, front);
        };
        half({Painted, 1, door}, belt, 1, doorBack, doorFront);
        half({}, belt, 1, doorFront, nose);
        half({}, belt, 1, tail, doorBack);
        half({Window}, railEnd, belt, boot, cabin);
        half({}, rail, railEnd, boot, cabin);
    }
    skin({Window}, -rail, rail, boot, doorBack);
    skin({}, -rail, rail, doorBack, roofEnd);
    skin({Window}, -rail, rail, roofEnd, cabin);
    skin({}, -belt, belt, cabin, nose);
    skin({Painted, 1, 2}, -belt, belt, tail, boot);

    for (const float end : {nose, tail})
        car.Add({}, Even(4 * detail, -1, 1), Even(2 * detail), [=](float u, float v) {
            const Vec3 edge = Skin(v, end);
            return std::pair(Vec3{edge.X * (end > 0 ? u : -u), Bulging(end, u), edge.Z},
                             Vec2{Column(end), PaintRow(0.4f)});
        });
    car.Add({}, Even(1, -0.65f, 0.65f), Even(1, tail + 0.2f, nose - 0.2f), [](float x, float y) {
        return std::pair(Vec3{x, y, 0.22f}, ColourOf(Plastic));
    });

    const auto turns = [&car](int index, const Vec3& pivot, const Vec3& angles) {
        car.Model.Parts.push_back({1, index, pivot, {0, 1.166f}, {{}, angles}});
    };
    turns(0, {-0.88f, doorFront, 0.5f}, {0, 0, -1});
    turns(1, {0.88f, doorFront, 0.5f}, {0, 0, 1});
    turns(2, {0, boot, 0.96f}, {0.9f, 0, 0});
    if (lod == 0) AddDetails(car);
    return car.Turned();
}

KqModel Wheel() {
    // Half a profile, turned round the axle: the inner side, the tyre, the rim.
    constexpr std::array<Vec2, 8> profile{{{0.06f, 0},
                                           {0.11f, 0.2f},
                                           {0.11f, 0.3f},
                                           {0.09f, 0.33f},
                                           {-0.09f, 0.33f},
                                           {-0.11f, 0.3f},
                                           {-0.11f, 0.2f},
                                           {-0.07f, 0}}};
    constexpr int edges = profile.size() - 1;
    Builder wheel;
    wheel.Add({Own}, Even(32), Even(edges, 0, edges), [&profile](float u, float v) {
        const auto i = static_cast<std::size_t>(std::clamp(v, 0.0f, edges - 1.0f));
        const Vec2 p = profile[i] + (profile[i + 1] - profile[i]) * (v - static_cast<float>(i));
        const float a = -2 * pi * u, x = p.Y * std::cos(a), y = p.Y * std::sin(a);
        // Its picture, of 128 pixels, lies at the lower left of the atlas.
        return std::pair(Vec3{p.X, x, y}, Vec2{0.125f + 0.36f * x, 0.875f + 0.36f * y});
    });
    return wheel.Done();
}

void WriteCars(const std::string& root) {
    const Folder data{root};
    data.Put("cars.txt", "7\troadster\tRoadster\t2\r\n8\tmissing\tNo model\t1\n7\tRoadster\tNo model\n");
    data.Put("paint_ids.txt", "1 0 20 60 160 200 blue\n2 0 230 230 235 120 white\n3 1 200 30 20 255 red\n");
    WriteRoadster(data);
    WriteAddOns(data);
    WriteCubemaps(data);
}

void WriteTraffic(const std::string& root) {
    const Folder data{root};
    const auto picture = [&root](const char* name) {
        return DecodePng(Files::ReadAll(Files::Join(root, name))).value().Pixels;
    };
    World::PaintAtlas atlas;
    atlas.Mask = picture("cars/roadster/roadster_base.png");
    atlas.Paints = {{{0.7f, 0.71f, 0.72f, 1}, {0.7f, 0.71f, 0.72f, 1}, {0.1f, 0.1f, 0.1f, 1}}};
    atlas.Glosses = {0.6f, 0.6f, 0.2f};
    atlas.Pastes = {{384, 384, 128, 64, picture("cars/roadster/roadster_color.png")},
                    {0, 384, 128, 128, picture("wheels/default/default.png")}};
    data.Put("ai/baked/roadster.aib", WriteBakedCar(RoadsterBody(0), Wheel(), atlas.Compose()));
    data.Put("ai/baked/index.txt", "7\t\t153,178,181,184\t153,178,181,184\t51,25,25,25\t\t\t\troadster\n");
}

}  // namespace Velmora::Demo
