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

// ---- Shapes, in game space and in metres. They are designed with the nose at +y. In the end,
// Builder::Turned turns them, because the game's cars have their nose at -y

// A cross-section of the body. The belt is the line between the doors and the windows.
struct Rib {
    float Y, Top, Belt, Width;
};
constexpr Rib ribs[] = {
    {-2.22f, 0.74f, 0.66f, 1.5f}, {-2.12f, 0.9f, 0.79f, 1.68f}, {-1.35f, 0.97f, 0.83f, 1.82f},
    {-0.55f, 1.22f, 0.84f, 1.8f}, {0.0f, 1.25f, 0.82f, 1.78f},  {0.85f, 0.9f, 0.79f, 1.8f},
    {1.35f, 0.83f, 0.75f, 1.82f}, {1.95f, 0.68f, 0.6f, 1.7f},   {2.2f, 0.52f, 0.46f, 1.46f}};

// The body's skin is a surface with two coordinates. The first, `side`, is -1 at the left sill, 0 in the
// middle of the roof, and 1 at the right sill. The second is the y along the car. These values divide the
// skin into doors, windows and lids.
constexpr float tail = -2.22f, boot = -1.4f, doorBack = -0.6f, doorFront = 0.65f, roofEnd = 0.1f,
                cabin = 0.85f, nose = 2.2f;                   // values of y
constexpr float rail = 0.3f, railEnd = 0.335f, belt = 0.55f;  // values of `side`, for the right half

// The y of the axles, their height, and the radius of the wheel arches, which are cut out of the skin.
constexpr float axles[] = {-1.32f, 1.36f}, axleHeight = Roadster::WheelHeight, arch = 0.39f;

// Returns the cross-section at any y, from a smooth curve through the ribs.
Rib RibAt(float y) {
    constexpr std::size_t last = std::size(ribs) - 1;
    std::size_t i = 1;
    while (i < last && ribs[i].Y < y) ++i;
    const float h = ribs[i].Y - ribs[i - 1].Y;
    const float t = std::clamp((y - ribs[i - 1].Y) / h, 0.0f, 1.0f);
    const auto interpolate = [=](float Rib::*measure) {
        const auto slope = [=](std::size_t k) {
            const Rib& before = ribs[k ? k - 1 : 0];
            const Rib& after = ribs[std::min(k + 1, last)];
            return (after.*measure - before.*measure) / (after.Y - before.Y);
        };
        return (1 - t) * (1 - t) * ((1 + 2 * t) * ribs[i - 1].*measure + t * h * slope(i - 1)) +
               t * t * ((3 - 2 * t) * ribs[i].*measure - (1 - t) * h * slope(i));
    };
    return {y, interpolate(&Rib::Top), interpolate(&Rib::Belt), interpolate(&Rib::Width)};
}

// Returns a point of the skin. Below the belt the sides bulge, above it they lean inwards.
Vec3 SkinPoint(float side, float y) {
    float sillHeight = 0.2f;
    for (const float axle : axles)
        if (const float distance = std::abs(y - axle); distance < arch)
            sillHeight = std::max(sillHeight, axleHeight + std::sqrt(arch * arch - distance * distance));
    const Rib rib = RibAt(y);
    const float up = std::clamp(1 - std::abs(side), 0.0f, 1.0f);
    const float halfWidth = (side < 0 ? -rib.Width : rib.Width) / 2;
    if (up < 1 - belt) {
        const float t = up / (1 - belt);
        return {halfWidth * (0.93f + 0.07f * std::sin(t * pi * 0.8f)), y, std::lerp(sillHeight, rib.Belt, t)};
    }
    const float angle = std::min((up - 1 + belt) / belt, 1.0f) * pi / 2;
    return {halfWidth * 0.97f * std::pow(std::max(std::cos(angle), 0.0f), 0.75f), y,
            std::lerp(rib.Belt, rib.Top, std::pow(std::sin(angle), 0.8f))};
}

// The coordinates at which a surface has vertices. In descending order, the surface is visible from its other
// side.
using Steps = std::vector<float>;

Steps EvenSteps(int count, float from = 0, float to = 1) {
    Steps steps;
    for (int i = 0; i <= count; ++i)
        steps.push_back(std::lerp(from, to, static_cast<float>(i) / static_cast<float>(count)));
    return steps;
}

// Returns the coordinates in `all` from `from` to `to`. Neighbouring surfaces must have their vertices at the
// same coordinates, or there would be gaps between them.
Steps StepsWithin(const Steps& all, float from, float to) {
    Steps steps;
    std::ranges::copy_if(all, std::back_inserter(steps),
                         [=](float step) { return step >= from && step <= to; });
    return steps;
}
Steps JoinedSteps(std::initializer_list<Steps> pieces) {
    std::set<float> all;
    for (const Steps& piece : pieces) all.insert(piece.begin(), piece.end());
    return {all.begin(), all.end()};
}

// Texture coordinates for the skin: a row of the paint atlas or of the windows' texture for each `side`, and
// a column of both for each y. All go from 0 to 1, and rows count from the top.
float PaintRow(float side) { return 0.375f + 0.37f * side; }
float GlassRow(float side) { return 0.5f + 0.2f * side; }
float SideOf(float paintRow) { return (paintRow - 0.375f) / 0.37f; }
float Column(float y) { return (y + 2.25f) / 4.5f; }

// Surfaces that are not painted. Their colours are next to each other in the slot "color" of the paint atlas.
enum Finish { Plastic, Lens, Chrome, Leather };
Vec2 ColourOf(Finish finish) { return {0.75f + (static_cast<float>(finish) + 0.5f) / 32, 0.8f}; }

// The materials of submeshes, as in model files.
enum { Painted, Window, BrakeLight = 3, OwnImage = 9 };

// What a submesh belongs to: its material, and the moving part with this slot and index, if there is one.
struct Piece {
    int Material = Painted, Slot = 0, Part = 0;
};

struct Builder {
    KqModel Model;

    // Adds a surface as a submesh, with a vertex for each u and v. point(u, v) returns the position of a
    // vertex and its texture coordinates.
    template <class F> void Add(const Piece& piece, const Steps& us, const Steps& vs, F point) {
        KqModel::Submesh submesh{.Material = piece.Material, .Slot = piece.Slot, .Part = piece.Part};
        submesh.FirstVertex = static_cast<int>(Model.Positions.size());
        submesh.FirstIndex = static_cast<int>(Model.Indices.size());
        const float du = 0.01f * (us.back() - us.front());
        const float dv = 0.01f * (vs.back() - vs.front());
        for (const float v : vs)
            for (const float u : us) {
                const auto [position, uv] = point(u, v);
                Model.Positions.push_back(position);
                Model.Uvs.push_back(uv);
                Model.Normals.push_back(Normalised(Cross(point(u + du, v).first - point(u - du, v).first,
                                                         point(u, v + dv).first - point(u, v - dv).first)));
            }
        const int across = static_cast<int>(us.size());
        const int along = static_cast<int>(vs.size());
        for (int j = 0; j + 1 < along; ++j)
            for (int i = 0; i + 1 < across; ++i) {
                const int a = j * across + i;
                const int b = a + across;
                Model.Indices.insert(Model.Indices.end(), {a, a + 1, b, b, a + 1, b + 1});
            }
        submesh.VertexCount = across * along;
        submesh.IndexCount = (across - 1) * (along - 1) * 6;
        Model.Submeshes.push_back(submesh);
    }

    // Adds an ellipsoid with these half axes. All of it has the colour at `uv`.
    void AddEllipsoid(const Piece& piece, const Vec3& centre, const Vec3& halfAxes, const Vec2& uv) {
        Add(piece, EvenSteps(12), EvenSteps(6, -0.5f, 0.5f), [=](float u, float v) {
            const float a = 2 * pi * u;
            const float b = pi * v;
            const Vec3 onSphere{std::cos(a) * std::cos(b), std::sin(a) * std::cos(b), std::sin(b)};
            return std::pair(centre + halfAxes * onSphere, uv);
        });
    }

    // Returns the model with its bounds.
    KqModel Done() {
        Vec3 &low = Model.BoundsMin, &high = Model.BoundsMax;
        low = high = Model.Positions[0];
        for (const Vec3& p : Model.Positions) {
            low = {std::min(low.X, p.X), std::min(low.Y, p.Y), std::min(low.Z, p.Z)};
            high = {std::max(high.X, p.X), std::max(high.Y, p.Y), std::max(high.Z, p.Z)};
        }
        return std::move(Model);
    }
    // Returns the model turned by 180 degrees, with its nose at -y.
    KqModel Turned() {
        const auto turn = [](Vec3& v) { v = {-v.X, -v.Y, v.Z}; };
        std::ranges::for_each(Model.Positions, turn);
        std::ranges::for_each(Model.Normals, turn);
        for (KqModel::Part& part : Model.Parts) turn(part.Pivot);
        for (auto& [kind, position] : Model.Mounts) turn(position);
        return Done();
    }
};

// Returns the file of the driver: two ellipsoids, for the shoulders and the head.
ByteBuffer DriverFile() {
    std::vector<Vec3> corners;
    std::vector<Vec2> uv;
    std::vector<std::uint16_t> indices;
    const auto addEllipsoid = [&](const Vec3& centre, const Vec3& halfAxes, float textureRow) {
        constexpr int across = 10, up = 6;
        const auto first = static_cast<int>(corners.size());
        for (int j = 0; j <= up; ++j)
            for (int i = 0; i <= across; ++i) {
                const float a = 2 * pi * static_cast<float>(i) / across;
                const float b = pi * (static_cast<float>(j) / up - 0.5f);
                const Vec3 onSphere{std::cos(a) * std::cos(b), std::sin(a) * std::cos(b), std::sin(b)};
                corners.push_back(centre + halfAxes * onSphere);
                uv.push_back({0.5f, textureRow});
            }
        for (int j = 0; j < up; ++j)
            for (int i = 0; i < across; ++i) {
                const int a = first + j * (across + 1) + i;
                const int b = a + across + 1;
                for (const int k : {a, a + 1, b, b, a + 1, b + 1})
                    indices.push_back(static_cast<std::uint16_t>(k));
            }
    };
    addEllipsoid({0, 0, 0.25f}, {0.24f, 0.14f, 0.3f}, 0.75f);
    addEllipsoid({0, 0.02f, 0.64f}, {0.1f, 0.11f, 0.13f}, 0.25f);
    Testing::SceneNode body{.Name = "body", .Class = "ReTriList"};
    body.Properties = {Testing::TextureProperty("driver")};
    body.Body = Testing::Triangles(corners, uv, indices);
    return Testing::SceneNode{.Name = "driver", .Children = {body}}.Written().Bytes;
}

// Returns the y of the car's nose or tail (`end`), which bulge in the middle. `side` goes from -1 to 1.
float BulgingEnd(float end, float side) { return end + std::copysign(0.05f * (1 - side * side), end); }

// Adds the details and the mounts, which only the finest model has.
void AddDetails(Builder& car) {
    // Adds a rectangle on the nose or tail, from `low` to `high` in x and z. It shows a part of the paint
    // atlas.
    const auto addPanel = [&car](float end, const Vec2& low, const Vec2& high, const Vec2& uv,
                                 const Vec2& uvSize) {
        car.Add({}, EvenSteps(4), EvenSteps(1), [=](float u, float v) {
            const float x = std::lerp(low.X, high.X, end > 0 ? 1 - u : u);
            return std::pair(Vec3{x, BulgingEnd(end, x / 0.8f) * 1.004f, std::lerp(low.Y, high.Y, v)},
                             uv + Vec2{u * uvSize.X, (1 - v) * uvSize.Y});
        });
    };
    addPanel(nose, {-0.5f, 0.24f}, {0.5f, 0.36f}, ColourOf(Plastic), {});
    addPanel(tail, {-0.55f, 0.22f}, {0.55f, 0.34f}, ColourOf(Plastic), {});
    addPanel(tail, {-0.72f, 0.575f}, {0.72f, 0.705f}, ColourOf(Plastic), {});
    addPanel(tail, {-0.24f, 0.42f}, {0.24f, 0.54f}, {0.75f, 0.875f}, {0.125f, 0.0625f});  // the number plate

    const auto addMount = [&car](int kind, const Vec3& position, const Vec3& scale = Vec3::One()) {
        car.Model.Mounts.emplace_back(kind, position);
        car.Model.MountScales.push_back(scale);
    };
    for (const int door : {0, 1}) {
        const float side = door == 0 ? -1 : 1;
        const Piece onDoor{Painted, 1, door};
        car.AddEllipsoid(onDoor, {side * 0.96f, 0.5f, 0.87f}, {0.1f, 0.05f, 0.06f}, {0.5f, PaintRow(0.4f)});
        car.AddEllipsoid(onDoor, {side * 0.895f, -0.42f, 0.68f}, {0.015f, 0.07f, 0.015f}, ColourOf(Chrome));
        car.Add({}, EvenSteps(4, side * 0.5f - 0.1f, side * 0.5f + 0.1f), EvenSteps(4, 1.86f, 2.1f),
                [=](float skinSide, float y) {
                    return std::pair(SkinPoint(skinSide, y) + Vec3{0, 0.01f, 0.008f}, ColourOf(Lens));
                });
        for (const float axle : axles) {
            car.Add({}, EvenSteps(12), EvenSteps(1, side * 0.7f + 0.2f, side * 0.7f - 0.2f),
                    [=](float u, float x) {
                        return std::pair(
                            Vec3{x, axle + arch * std::cos(pi * u), axleHeight + arch * std::sin(pi * u)},
                            ColourOf(Plastic));
                    });
            addMount(side < 0 ? 1 : 0, {side * 0.79f, axle, axleHeight});
        }
        car.AddEllipsoid({}, {side * 0.38f, -0.05f, 0.4f}, {0.24f, 0.27f, 0.1f}, ColourOf(Leather));
        car.AddEllipsoid({}, {side * 0.38f, -0.38f, 0.66f}, {0.23f, 0.09f, 0.32f}, ColourOf(Leather));
        car.AddEllipsoid({}, {side * 0.42f, tail, 0.28f}, {0.05f, 0.1f, 0.05f}, ColourOf(Chrome));
        addMount(4, {side * 0.42f, tail, 0.28f}, {1, Roadster::PipeSize, 1});
    }
    car.AddEllipsoid({}, {0, 0.68f, 0.7f}, {0.72f, 0.2f, 0.1f}, ColourOf(Plastic));
    addMount(3, {-0.38f, -0.15f, 0.3f});
    addMount(7, {0, -0.3f, 1.25f});
}

KqModel RearLights() {
    Builder lights;
    for (const float centre : {-0.5f, 0.5f})
        lights.Add({BrakeLight}, EvenSteps(8, centre - 0.2f, centre + 0.2f), EvenSteps(1, 0.6f, 0.68f),
                   [](float x, float z) {
                       return std::pair(Vec3{x, BulgingEnd(tail, x / 0.8f) - 0.012f, z}, Vec2{0.3f, 0.8f});
                   });
    return lights.Turned();
}

KqModel Beacon() {
    Builder lamp;
    lamp.AddEllipsoid({OwnImage}, {}, {0.15f, 0.15f, 0.12f}, {0.05f, 0.05f});
    return lamp.Done();
}

// ---- Images

Colour32 Tint(float r, float g, float b, float a = 255) {
    const auto byte = [](float value) { return static_cast<std::uint8_t>(value); };
    return {byte(r), byte(g), byte(b), byte(a)};
}
Colour32 Grey(float value, float alpha = 255) { return Tint(value, value, value, alpha); }

// Returns an image with the pixels colour(u, v). Both go from 0 to 1, from the top left corner, as in models.
template <class F> Bitmap DrawImage(int width, int height, F colour) {
    Bitmap image{width, height, {}};
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            image.Pixels.push_back(colour((static_cast<float>(x) + 0.5f) / static_cast<float>(width),
                                          1 - (static_cast<float>(y) + 0.5f) / static_cast<float>(height)));
    return image;
}
Bitmap PlainImage(int width, int height, Colour32 colour) {
    return DrawImage(width, height, [colour](float, float) { return colour; });
}

// The root folder of the game data.
struct DataFolder {
    std::string Root;

    void Put(const std::string& name, std::span<const std::uint8_t> bytes) const {
        const std::string path = Files::Join(Root, name);
        Files::CreateFolders(Files::Parent(path));
        Files::Replace(path, bytes);
    }
    void Put(const std::string& name, std::string_view text) const {
        Put(name, std::span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size()));
    }
    void Put(const std::string& name, const Bitmap& image) const { Put(name, EncodePng(image)); }
    void Put(const std::string& name, const KqModel& model) const { Put(name, WriteModel(model)); }
};

void WriteRoadster(const DataFolder& data) {
    const std::string dir = "cars/roadster/";
    data.Put(dir + "body_0.0m", RoadsterBody(0));
    data.Put(dir + "body_1.0m", RoadsterBody(1));
    // The mask of the paints: two stripes in the second paint run along the car, and the sills have the third
    // one. There are dark gaps around doors and lids.
    data.Put(dir + "roadster_base.png", DrawImage(512, 512, [](float u, float row) {
                 const float side = std::abs(SideOf(row));
                 const float y = 4.5f * u - 2.25f;
                 const auto isNear = [](float value, float line, float width) {
                     return std::abs(value - line) < width;
                 };
                 const bool isBelowBelt = side > belt;
                 const bool isOutside = side > 1.05f;
                 const bool isDoorGap =
                     isBelowBelt && (isNear(y, doorBack, 0.01f) || isNear(y, doorFront, 0.01f));
                 const bool isLidGap = !isBelowBelt && (isNear(y, boot, 0.01f) || isNear(y, cabin, 0.01f));
                 const bool isBeltGap = (y < boot || y > cabin) && isNear(side, belt, 0.006f);
                 if (isOutside || isDoorGap || isLidGap || isBeltGap) return Grey(0, 0);
                 if (side > 0.9f) return Tint(0, 0, 255);
                 return side > 0.06f && side < 0.16f ? Tint(0, 255, 0) : Tint(255, 0, 0);
             }));
    data.Put(dir + "roadster_color.png", DrawImage(128, 64, [](float u, float) {
                 constexpr std::array<Colour32, 4> colours{{{30, 31, 34, 30},
                                                            {235, 240, 245, 255},
                                                            {170, 172, 176, 255},
                                                            {92, 52, 34, 40}}};  // in the order of Finish
                 return colours[std::min(static_cast<std::size_t>(u * 8), colours.size() - 1)];
             }));
    data.Put(dir + "dooropen/default.xml", "<doorani door='0' start='0' open='900' close='600' />");
    data.Put(dir + "rearlight/light_0.0m", RearLights());
    data.Put(dir + "rearlight/list.xml", "<part id='0' name='Round' mesh='light' tex='red'/>");
    data.Put(dir + "rearlight/red.png", PlainImage(128, 64, Tint(220, 20, 10, 200)));
    data.Put("carinfo/roadster.xml",
             "<car><!-- <paint>3</paint> --><paint>1</paint><passengerdoor> 1 </passengerdoor></car>");
}

void WriteAddOns(const DataFolder& data) {
    const auto drawWheel = [](float spokes, Colour32 metal) {
        return DrawImage(128, 128, [=](float u, float v) {
            const float x = 2 * u - 1;
            const float y = 2 * v - 1;
            const float r = std::sqrt(x * x + y * y);
            const bool isTyre = r > 0.62f;
            if (isTyre) return Grey(24, 20);
            const bool isSpokeOrHub = std::cos(spokes * std::atan2(y, x)) > 0.1f || r < 0.15f;
            return isSpokeOrHub ? metal : Grey(40, 30);
        });
    };
    data.Put("wheels/default/default_2.0m", RoadsterWheel());
    data.Put("wheels/default/default.png", drawWheel(5, Grey(190, 160)));
    data.Put("wheels/pack/list.xml", "<part id='6' name='Gold' mesh='gold' tex='gold'/>");
    data.Put("wheels/pack/gold_2.0m", RoadsterWheel());
    data.Put("wheels/pack/gold.png", drawWheel(3, Tint(230, 170, 40, 200)));
    data.Put("glass/list.xml", "<part id='0' name='Dark' tex='Dark'/>");
    data.Put("glass/dark.png", PlainImage(512, 256, Tint(16, 24, 30, 170)));
    data.Put("plates/list.xml", "<part id='0' name='Plain' tex='plain'/>");
    data.Put("plates/plain.png", PlainImage(64, 32, Grey(230)));
    data.Put("decals/list.xml", "<part id='5' name='Flash' tex='FLASH'/>");
    data.Put("decals/flash.xml", "<custom>yes</custom><color0> 255 250 200 20</color0>");
    data.Put("decals/flash.png", DrawImage(512, 512, [](float u, float row) {
                 // The distance from the middle line of the flash, which is on both sides of the car.
                 const float distance = std::abs(std::abs(SideOf(row)) - 0.75f);
                 return distance < 0.06f * (1 - std::abs(2 * u - 1)) ? Tint(255, 0, 0) : Grey(0, 0);
             }));
    data.Put("lamps/beacon_2.0m", Beacon());
    data.Put("lamps/list.xml", "<part id='4' name='Beacon' mesh='Beacon' tex='Beacon'/>");
    data.Put("lamps/beacon.png", PlainImage(64, 64, Tint(250, 150, 20, 180)));
    data.Put("person/driver/driver_man.0m", DriverFile());
    data.Put("person/driver/driver.png", DrawImage(4, 4, [](float, float row) {
                 return row < 0.5f ? Tint(224, 172, 130) : Tint(40, 50, 80);
             }));
}

// One cubemap has a sky over dark ground, the other only a bright spot for the sun, in the middle of its top
// face.
void WriteCubemaps(const DataFolder& data) {
    constexpr const char* faces[] = {"px", "nx", "py", "ny", "pz", "nz"};
    for (int i = 0; i < 6; ++i) {
        const std::string end = std::string(faces[i]) + ".png";
        data.Put("cubemap/static_" + end, DrawImage(64, 64, [i](float, float row) {
                     const float up = i == 2 ? 1 : i == 3 ? -1 : 1 - 2 * row;
                     return up < 0 ? Grey(30) : Tint(170 - 90 * up, 190 - 60 * up, 215);
                 }));
        data.Put("cubemap/car_sun_" + end, DrawImage(64, 64, [i](float u, float row) {
                     const float x = u - 0.5f;
                     const float y = row - 0.5f;
                     return Grey(i == 2 ? 255 * std::exp(-60 * (x * x + y * y)) : 0);
                 }));
    }
}

}  // namespace

KqModel RoadsterBody(int lod) {
    Builder car;
    const int detail = lod == 0 ? 4 : 1;
    const Steps sides = JoinedSteps({EvenSteps(2 * detail, -1, -belt), EvenSteps(detail, -belt, -railEnd),
                                     EvenSteps(1, -railEnd, -rail), EvenSteps(2 * detail, -rail, rail),
                                     EvenSteps(1, rail, railEnd), EvenSteps(detail, railEnd, belt),
                                     EvenSteps(2 * detail, belt, 1)});
    Steps along = JoinedSteps({EvenSteps(2 * detail, tail, boot),
                               EvenSteps(2 * detail, boot, doorBack),
                               EvenSteps(2 * detail, doorBack, roofEnd),
                               EvenSteps(2 * detail, roofEnd, doorFront),
                               {doorFront, cabin},
                               EvenSteps(3 * detail, cabin, nose)});
    for (const float axle : axles) {
        along = JoinedSteps({along, {axle - 1.002f * arch, axle + 1.002f * arch}});
        for (const float t : EvenSteps(4 * detail, -1, 1))
            along = JoinedSteps({along, {axle + arch * std::sin(t * pi / 2)}});
    }

    // Adds an area of the skin. Painted areas also get an inner side of plastic.
    const auto addSkin = [&](const Piece& piece, float left, float right, float back, float front) {
        const Steps us = StepsWithin(sides, left, right);
        const Steps vs = StepsWithin(along, back, front);
        car.Add(piece, us, vs, [=](float side, float y) {
            return std::pair(SkinPoint(side, y),
                             Vec2{Column(y), piece.Material == Window ? GlassRow(side) : PaintRow(side)});
        });
        if (piece.Material != Painted) return;
        car.Add(piece, {us.rbegin(), us.rend()}, vs, [=](float side, float y) {
            const Vec3 outside = SkinPoint(side, y);
            return std::pair(Vec3{0.98f * outside.X, outside.Y, outside.Z - 0.015f}, ColourOf(Plastic));
        });
    };
    for (const int door : {0, 1}) {
        const auto addToSide = [&](const Piece& piece, float from, float to, float back, float front) {
            door == 0 ? addSkin(piece, -to, -from, back, front) : addSkin(piece, from, to, back, front);
        };
        addToSide({Painted, 1, door}, belt, 1, doorBack, doorFront);
        addToSide({}, belt, 1, doorFront, nose);
        addToSide({}, belt, 1, tail, doorBack);
        addToSide({Window}, railEnd, belt, boot, cabin);
        addToSide({}, rail, railEnd, boot, cabin);
    }
    addSkin({Window}, -rail, rail, boot, doorBack);
    addSkin({}, -rail, rail, doorBack, roofEnd);
    addSkin({Window}, -rail, rail, roofEnd, cabin);
    addSkin({}, -belt, belt, cabin, nose);
    addSkin({Painted, 1, 2}, -belt, belt, tail, boot);

    for (const float end : {nose, tail})
        car.Add({}, EvenSteps(4 * detail, -1, 1), EvenSteps(2 * detail), [=](float u, float v) {
            const Vec3 edge = SkinPoint(v, end);
            return std::pair(Vec3{edge.X * (end > 0 ? u : -u), BulgingEnd(end, u), edge.Z},
                             Vec2{Column(end), PaintRow(0.4f)});
        });
    car.Add({}, EvenSteps(1, -0.65f, 0.65f), EvenSteps(1, tail + 0.2f, nose - 0.2f), [](float x, float y) {
        return std::pair(Vec3{x, y, 0.22f}, ColourOf(Plastic));
    });

    const auto addDoor = [&car](int index, const Vec3& pivot, const Vec3& openAngles) {
        car.Model.Parts.push_back({1, index, pivot, {0, 1.166f}, {{}, openAngles}});
    };
    addDoor(0, {-0.88f, doorFront, 0.5f}, {0, 0, -1});
    addDoor(1, {0.88f, doorFront, 0.5f}, {0, 0, 1});
    addDoor(2, {0, boot, 0.96f}, {0.9f, 0, 0});
    if (lod == 0) AddDetails(car);
    return car.Turned();
}

KqModel RoadsterWheel() {
    // The wheel's outline from the axle outwards and back, as x and radius: the inner side, the tyre, the
    // rim. It is rotated about the axle.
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
    wheel.Add({OwnImage}, EvenSteps(32), EvenSteps(edges, 0, edges), [&profile](float u, float v) {
        const auto i = static_cast<std::size_t>(std::clamp(v, 0.0f, edges - 1.0f));
        const Vec2 p = profile[i] + (profile[i + 1] - profile[i]) * (v - static_cast<float>(i));
        const float a = -2 * pi * u;
        const float x = p.Y * std::cos(a);
        const float y = p.Y * std::sin(a);
        // The wheel's image of 128 x 128 pixels is in the lower left corner of its texture.
        return std::pair(Vec3{p.X, x, y}, Vec2{0.125f + 0.36f * x, 0.875f + 0.36f * y});
    });
    return wheel.Done();
}

void WriteCars(const std::string& root) {
    const DataFolder data{root};
    data.Put("cars.txt", "7\troadster\tRoadster\t2\r\n8\tmissing\tNo model\t1\n7\tRoadster\tNo model\n");
    data.Put("paint_ids.txt", "1 0 20 60 160 200 blue\n2 0 230 230 235 120 white\n3 1 200 30 20 255 red\n");
    WriteRoadster(data);
    WriteAddOns(data);
    WriteCubemaps(data);
}

void WriteBakedTraffic(const std::string& root) {
    const DataFolder data{root};
    const auto pixelsOf = [&root](const char* name) {
        return DecodePng(Files::ReadAll(Files::Join(root, name))).value().Pixels;
    };
    World::PaintAtlas atlas;
    atlas.Mask = pixelsOf("cars/roadster/roadster_base.png");
    atlas.Paints = {{{0.7f, 0.71f, 0.72f, 1}, {0.7f, 0.71f, 0.72f, 1}, {0.1f, 0.1f, 0.1f, 1}}};
    atlas.Glosses = {0.6f, 0.6f, 0.2f};
    atlas.Pastes = {{384, 384, 128, 64, pixelsOf("cars/roadster/roadster_color.png")},
                    {0, 384, 128, 128, pixelsOf("wheels/default/default.png")}};
    data.Put("ai/baked/roadster.aib", WriteBakedCar(RoadsterBody(0), RoadsterWheel(), atlas.Compose()));
    data.Put("ai/baked/index.txt", "7\t\t153,178,181,184\t153,178,181,184\t51,25,25,25\t\t\t\troadster\n");
}

}  // namespace Velmora::Demo
