#include "standins/files/MadeUpCars.h"

#include <cmath>
#include <numbers>

#include "base/Files.h"
#include "platform/assets/Picture.h"
#include "standins/files/ModelFile.h"
#include "standins/files/SceneWriter.h"

namespace Velmora::Demo {

using namespace Platform;
using World::KqModel;

namespace {

constexpr float pi = std::numbers::pi_v<float>;

// ---- Shapes, in game space

// Where the car's skin passes through, from back to front.
struct Rib {
    float Y, Top, Belt, Width;
};
constexpr Rib ribs[] = {
    {-2.15f, 0.62f, 0.6f, 1.5f},   {-2.1f, 0.88f, 0.8f, 1.66f},  {-1.45f, 0.95f, 0.84f, 1.76f},
    {-0.75f, 1.24f, 0.86f, 1.78f}, {0.05f, 1.27f, 0.84f, 1.78f}, {0.75f, 0.92f, 0.8f, 1.76f},
    {1.6f, 0.76f, 0.7f, 1.72f},    {2.05f, 0.62f, 0.56f, 1.6f},  {2.15f, 0.45f, 0.4f, 1.44f}};

// Wheels, and the arches that are cut out round them.
constexpr float axles[] = {-1.3f, 1.35f}, axleHeight = 0.33f, arch = 0.38f;

Rib At(float y) {
    const Rib* next = ribs + 1;
    while (next->Y < y && next + 1 != std::end(ribs)) ++next;
    const Rib &a = next[-1], &b = *next;
    const float part = std::clamp((y - a.Y) / (b.Y - a.Y), 0.0f, 1.0f), t = part * part * (3 - 2 * part);
    return {y, std::lerp(a.Top, b.Top, t), std::lerp(a.Belt, b.Belt, t), std::lerp(a.Width, b.Width, t)};
}

// From the left sill (-1) over the roof (0) to the right one (1). Below the belt the sides bulge, above it
// they lean in.
Vec3 Skin(float side, float y) {
    constexpr float belt = 0.45f;
    float sill = 0.2f;
    for (const float axle : axles)
        if (const float off = std::abs(y - axle); off < arch)
            sill = std::max(sill, axleHeight + std::sqrt(arch * arch - off * off));
    const Rib rib = At(y);
    const float up = std::clamp(1 - std::abs(side), 0.0f, 1.0f),
                half = (side < 0 ? -rib.Width : rib.Width) / 2;
    if (up < belt) {
        const float t = up / belt;
        return {half * (0.93f + 0.07f * std::sin(t * pi * 0.8f)), y, std::lerp(sill, rib.Belt, t)};
    }
    const float turn = std::min((up - belt) / (1 - belt), 1.0f) * pi / 2;
    return {half * 0.97f * std::pow(std::max(std::cos(turn), 0.0f), 0.75f), y,
            std::lerp(rib.Belt, rib.Top, std::pow(std::sin(turn), 0.8f))};
}

// Across the skin, and where the atlas and the picture of the windows show it.
float PaintRow(float side) { return 0.375f + 0.37f * side; }
float GlassRow(float side) { return 0.5f + 0.2f * side; }
float SideOf(float paintRow) { return (paintRow - 0.375f) / 0.37f; }

enum { Painted, Window, BrakeLight = 3, Own = 9 };

struct Builder {
    KqModel Model;

    // A surface over the unit square, as a piece of its own.
    template <class F> void Add(int material, int slot, int part, int across, int along, F point) {
        KqModel::Submesh piece{.Material = material, .Slot = slot, .Part = part};
        piece.FirstVertex = static_cast<int>(Model.Positions.size());
        piece.FirstIndex = static_cast<int>(Model.Indices.size());
        for (int j = 0; j <= along; ++j)
            for (int i = 0; i <= across; ++i) {
                constexpr float step = 0.01f;
                const float u = static_cast<float>(i) / static_cast<float>(across),
                            v = static_cast<float>(j) / static_cast<float>(along);
                const auto [at, uv] = point(u, v);
                Model.Positions.push_back(at);
                Model.Uvs.push_back(uv);
                Model.Normals.push_back(
                    Normalised(Cross(point(u + step, v).first - point(u - step, v).first,
                                     point(u, v + step).first - point(u, v - step).first)));
            }
        for (int j = 0; j < along; ++j)
            for (int i = 0; i < across; ++i) {
                const int a = j * (across + 1) + i, b = a + across + 1;
                Model.Indices.insert(Model.Indices.end(), {a, a + 1, b, b, a + 1, b + 1});
            }
        piece.VertexCount = (across + 1) * (along + 1);
        piece.IndexCount = across * along * 6;
        Model.Submeshes.push_back(piece);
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
    body.Properties = {Testing::Skin("driver")};
    body.Body = Testing::Triangles(corners, uv, indices);
    return Testing::SceneNode{.Name = "driver", .Children = {body}}.Written().Bytes;
}

KqModel RearLights() {
    Builder lights;
    for (const float x : {-0.55f, 0.55f})
        lights.Add(BrakeLight, 0, 0, 2, 2, [x](float u, float v) {
            return std::pair(Vec3{x + 0.32f * (u - 0.5f), -2.17f, 0.6f + 0.1f * (v - 0.5f)},
                             Vec2{0.3f, 0.8f});
        });
    return lights.Done();
}

KqModel Beacon() {
    Builder lamp;
    lamp.Add(Own, 0, 0, 8, 4, [](float u, float v) {
        const float a = 2 * pi * u, b = pi / 2 * v;
        return std::pair(
            Vec3{0.15f * std::cos(a) * std::cos(b), 0.15f * std::sin(a) * std::cos(b), 0.12f * std::sin(b)},
            Vec2{0.05f, 0.05f});
    });
    return lamp.Done();
}

// ---- Pictures

Colour32 Tint(float r, float g, float b, float a = 255) {
    const auto byte = [](float value) { return static_cast<std::uint8_t>(value); };
    return {byte(r), byte(g), byte(b), byte(a)};
}
Colour32 Grey(float value, float alpha = 255) { return Tint(value, value, value, alpha); }

// Rows count from the top, as in models.
template <class F> Picture Paint(int width, int height, F colour) {
    Picture picture{width, height, {}};
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            picture.Pixels.push_back(colour((static_cast<float>(x) + 0.5f) / static_cast<float>(width),
                                            1 - (static_cast<float>(y) + 0.5f) / static_cast<float>(height)));
    return picture;
}
Picture Plain(int width, int height, Colour32 colour) {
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
    void Put(const std::string& name, const Picture& picture) const { Put(name, EncodePng(picture)); }
    void Put(const std::string& name, const KqModel& model) const { Put(name, WriteModel(model)); }
};

void WriteRoadster(const Folder& data) {
    const std::string dir = "cars/roadster/";
    data.Put(dir + "body_0.0m", RoadsterBody(0));
    data.Put(dir + "body_1.0m", RoadsterBody(1));
    // Two stripes in the second paint run over the car, and the sills have the third one.
    data.Put(dir + "roadster_base.png", Paint(512, 512, [](float, float row) {
                 const float side = std::abs(SideOf(row));
                 if (side > 1.05f) return Grey(0, 0);
                 if (side > 0.9f) return Tint(0, 0, 255);
                 return side > 0.06f && side < 0.16f ? Tint(0, 255, 0) : Tint(255, 0, 0);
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
    // An area of the skin: from a side on, so wide, and from there on along the car, so long. Its inner face
    // is black.
    const auto skin = [&](int material, int slot, int part, Rect area) {
        const auto add = [&](bool isInner) {
            car.Add(material, slot, part, 3 * detail, 8 * detail, [=](float u, float v) {
                const float side = area.X + area.Width * (isInner ? 1 - u : u), y = area.Y + area.Height * v;
                const float row = isInner ? 0.8f : material == Window ? GlassRow(side) : PaintRow(side);
                return std::pair(Skin(side, y), Vec2{isInner ? 0.05f : (y + 2.2f) / 4.4f, row});
            });
        };
        add(false);
        if (material == Painted) add(true);
    };
    constexpr float belt = 0.55f, roof = 0.3f, tail = -2.15f, nose = 2.15f;
    constexpr float doorBack = -0.55f, doorFront = 0.65f, boot = -1.35f, cabin = 0.75f;
    for (const int door : {0, 1}) {
        const float low = door == 0 ? -1 : belt, width = 1 - belt;
        skin(Painted, 1, door, {low, doorBack, width, doorFront - doorBack});
        skin(Painted, 0, 0, {low, doorFront, width, nose - doorFront});
        skin(Painted, 0, 0, {low, tail, width, doorBack - tail});
        skin(Window, 0, 0, {door == 0 ? -belt : roof, boot, belt - roof, cabin - boot});
    }
    skin(Window, 0, 0, {-roof, boot, 2 * roof, 0.55f});
    skin(Painted, 0, 0, {-roof, boot + 0.55f, 2 * roof, 0.95f});
    skin(Window, 0, 0, {-roof, boot + 1.5f, 2 * roof, cabin - boot - 1.5f});
    skin(Painted, 0, 0, {-belt, cabin, 2 * belt, nose - cabin});
    skin(Painted, 1, 2, {-belt, tail, 2 * belt, boot - tail});

    // Front and back, and a dark floor.
    for (const float end : {nose, tail})
        car.Add(Painted, 0, 0, 3 * detail, 2 * detail, [=](float u, float v) {
            const Vec3 right = Skin(v, end);
            const float across = end > 0 ? 2 * u - 1 : 1 - 2 * u;
            return std::pair(Vec3{right.X * across, end, right.Z}, Vec2{0.5f, PaintRow(-0.4f)});
        });
    car.Add(Painted, 0, 0, 1, 1, [=](float u, float v) {
        return std::pair(Vec3{0.6f * (2 * u - 1), tail + (nose - tail) * v, 0.3f}, Vec2{0.05f, 0.8f});
    });

    KqModel& model = car.Model;
    const auto turns = [&model](int index, const Vec3& pivot, const Vec3& angles) {
        model.Parts.push_back({1, index, pivot, {0, 1.166f}, {{}, angles}});
    };
    turns(0, {-0.88f, doorFront, 0.5f}, {0, 0, -1});
    turns(1, {0.88f, doorFront, 0.5f}, {0, 0, 1});
    turns(2, {0, boot, 0.94f}, {-0.9f, 0, 0});
    const auto mount = [&model](int kind, const Vec3& at, const Vec3& scale) {
        model.Mounts.emplace_back(kind, at);
        model.MountScales.push_back(scale);
    };
    if (lod == 0) {
        for (const float y : axles)
            for (const float x : {-0.78f, 0.78f}) mount(x < 0 ? 0 : 1, {x, y, axleHeight}, Vec3::One());
        mount(3, {-0.38f, -0.15f, 0.3f}, Vec3::One());
        mount(4, {0.5f, -2.15f, 0.28f}, {1, 0.6f, 1});
        mount(7, {0, -0.3f, 1.27f}, Vec3::One());
    }
    return car.Done();
}

KqModel Wheel() {
    // Half a profile, turned round the axle: tread, side wall, rim.
    constexpr std::array<Vec2, 5> profile{
        {{0.11f, 0.2f}, {0.11f, 0.33f}, {-0.11f, 0.33f}, {-0.11f, 0.2f}, {-0.07f, 0}}};
    Builder wheel;
    wheel.Add(Own, 0, 0, 24, 4, [&profile](float u, float v) {
        const float at = std::clamp(v, 0.0f, 1.0f) * 4;
        const auto i = std::min(static_cast<std::size_t>(at), std::size_t{3});
        const Vec2 p = profile[i] + (profile[i + 1] - profile[i]) * (at - static_cast<float>(i));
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

}  // namespace Velmora::Demo
