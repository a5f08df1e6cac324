// Writes a made-up car whose models have only a few triangles, so that a person can read a description of it.
// It has everything that a car can have, and each thing has its own place, size or colour.
#include "platform/assets/Bitmap.h"
#include "standins/files/ModelFile.h"
#include "tests/car/CarData.h"

namespace Velmora::Testing {

namespace {

using namespace Platform;
using World::KqModel;

// ---- Files

void Put(const std::string& name, std::string_view text) { CarTest::Put(name, text); }
void Put(const std::string& name, const ByteBuffer& bytes) {
    Put(name, std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
}
void Put(const std::string& name, const KqModel& model) { Put(name, Demo::WriteModel(model)); }

// Writes an image with the pixels colour(x, y). Both count from the top left corner.
template <class F> void PutImage(const std::string& name, int width, int height, F colour) {
    Bitmap image{width, height, {}};
    for (int y = height - 1; y >= 0; --y)
        for (int x = 0; x < width; ++x) image.Pixels.push_back(colour(x, y));
    Put(name, EncodePng(image));
}
// Writes an image in one colour: `shade`, and a little more green, blue and alpha.
void PutPlainImage(const std::string& name, int width, int height, int shade) {
    const auto byte = [shade](int more) { return static_cast<std::uint8_t>(shade + more); };
    PutImage(name, width, height, [&](int, int) { return Colour32{byte(0), byte(1), byte(2), byte(3)}; });
}

// ---- Models, in game space: x is the car's left, -y its front

// The materials of submeshes, the moving pieces, and the mounts, as they are numbered in model files.
enum { Painted, Window, PartWindow, BrakeLight, BackLight, OwnImage = 9 };
enum { Fixed, Door, Roof, Headlight = 4, Wing };
enum { FirstSideWheel, SecondSideWheel, Seat = 3, Pipe, Lamp = 7 };

struct Triangle {
    int Material, Slot = Fixed, Part = 0;
};

// Returns a model with one triangle for each submesh. The first is at `place`, the others behind it.
KqModel ModelOf(const std::vector<Triangle>& triangles, const Vec3& place) {
    KqModel model;
    for (const auto& [material, slot, part] : triangles) {
        const int first = static_cast<int>(model.Positions.size());
        const float back = 0.1f * static_cast<float>(model.Submeshes.size());
        for (const Vec3& corner : {Vec3{}, Vec3{0.5f, 0, 0}, Vec3{0, 0, 0.25f}}) {
            model.Positions.push_back(place + corner + Vec3{0, back, 0});
            model.Uvs.push_back({0.25f + corner.X, 0.125f + corner.Z + back});
        }
        model.Indices.insert(model.Indices.end(), {0, 1, 2});
        model.Submeshes.push_back({material, slot, part, 3, 3, first, first});
    }
    return model;
}

void AddMount(KqModel& model, int kind, const Vec3& position, const Vec3& scale = Vec3::One()) {
    model.Mounts.emplace_back(kind, position);
    model.MountScales.push_back(scale);
}

void WriteBody() {
    KqModel body = ModelOf({{Painted},
                            {Window},
                            {PartWindow},
                            {BrakeLight},
                            {BackLight},
                            {OwnImage},
                            {Painted, Door, 0},
                            {Window, Door, 0},
                            {Painted, Door, 1},
                            {Painted, Roof},
                            {Painted, Headlight},
                            {Painted, Wing}},
                           {0, -2, 0.5f});
    body.BoundsMin = {-0.9f, -2.2f, 0.1f};
    body.BoundsMax = {0.9f, 2.4f, 1.5f};
    // The pieces turn about different axes. The second door has no keys, so that it cannot move.
    body.Parts = {{Door, 0, {0.9f, -0.6f, 0.5f}, {0, 0.25f, 1.75f}, {{}, {}, {0, 0, 1.5f}}},
                  {Door, 1, {-0.9f, -0.6f, 0.5f}, {}, {}},
                  {Roof, 0, {0, 0.7f, 1.4f}, {0, 0.5f, 1}, {{}, {0.5f, 0, 0}, {}}},
                  {Headlight, 0, {0, -1.9f, 0.7f}, {0, 0.5f, 1}, {{}, {0, 0.25f, 0}, {}}},
                  {Wing, 0, {0, 2.1f, 1.1f}, {0, 0.5f, 1}, {{}, {-0.25f, 0, 0}, {}}}};
    AddMount(body, SecondSideWheel, {-0.8f, -1.3f, 0.31f}, {1, 1.1f, 1.2f});
    AddMount(body, FirstSideWheel, {0.8f, -1.3f, 0.32f}, {0.9f, 1, 1});
    AddMount(body, FirstSideWheel, {0.8f, 1.4f, 0.33f});
    AddMount(body, SecondSideWheel, {-0.8f, 1.4f, 0.34f});
    AddMount(body, Seat, {0.4f, 0.1f, 0.3f});
    AddMount(body, Seat, {-0.4f, 0.2f, 0.3f});
    Put("cars/sedan/body_0.0m", body);

    KqModel coarse = ModelOf({{Painted}, {Window}, {Painted, Door, 0}}, {0, -2.5f, 0.5f});
    coarse.BoundsMin = body.BoundsMin;
    coarse.BoundsMax = {1, 2.5f, 1.6f};
    coarse.Parts = {body.Parts[0]};
    Put("cars/sedan/body_1.0m", coarse);

    KqModel coarsest = ModelOf({{Painted}}, {0, -3, 0.5f});
    coarsest.BoundsMin = body.BoundsMin;
    coarsest.BoundsMax = {1.1f, 2.6f, 1.7f};
    AddMount(coarsest, FirstSideWheel, {0.7f, 0, 0.35f}, {0.8f, 0.9f, 1});
    AddMount(coarsest, Lamp, {0, 0.3f, 1.5f});
    AddMount(coarsest, Pipe, {0.5f, 2.2f, 0.2f}, {1, 0.6f, 2});
    AddMount(coarsest, Pipe, {-0.5f, 2.2f, 0.2f}, {1, 0, 2});
    AddMount(coarsest, Seat, {0.4f, 0.1f, 0.35f}, {0.8f, 0.9f, 0.7f});
    AddMount(coarsest, Lamp, {0, 0.9f, 1.5f});
    Put("cars/sedan/body_2.0m", coarsest);
    Put("cars/sedan/body_3.0m", ModelOf({{Window}}, {}));  // too coarse for everything in the tests

    Put("carinfo/sedan.xml", "<car><paint>3</paint><passengerdoor>0</passengerdoor></car>");
    Put("cars/sedan/dooropen/default.xml", "<doorani door='0' start='250' open='1000' close='500'/>");
}

void WriteParts() {
    const std::string dir = "cars/sedan/";
    Put(dir + "frontbumper/list.xml",
        "<part id='0' name='Plain' mesh='plain' tex='plain'/>"
        "<part id='1' name='a' mesh='sport' tex='sport'/>"
        "<part id='3' name='Sport' mesh='sport' tex='sport'/>");
    Put(dir + "frontbumper/plain_0.0m", ModelOf({{OwnImage}}, {0.1f, -2.1f, 0.2f}));
    Put(dir + "frontbumper/sport_0.0m",
        ModelOf({{Painted}, {PartWindow}, {OwnImage}, {PartWindow}}, {0.1f, -2.2f, 0.2f}));
    PutPlainImage(dir + "frontbumper/plain.png", 64, 64, 10);
    PutPlainImage(dir + "frontbumper/sport.png", 64, 64, 20);

    Put(dir + "headlight/list.xml", "<part id='0' name='Round' mesh='round' tex='round'/>");
    Put(dir + "headlight/round_0.0m", ModelOf({{OwnImage, Headlight}, {Window}}, {0.2f, -2, 0.7f}));
    PutPlainImage(dir + "headlight/round.png", 128, 64, 30);

    Put(dir + "hood/list.xml", "<part id='0' name='Flat' mesh='flat' tex=''/>");
    Put(dir + "hood/flat_0.0m",
        ModelOf({{Painted}, {PartWindow}, {BrakeLight}, {OwnImage}}, {0, -1.5f, 0.9f}));

    Put(dir + "rearlight/list.xml",
        "<part id='0' name='Red' mesh='lamp' tex='red'/>"
        "<part id='5' name='Dark' mesh='lamp' tex='dark'/>");
    Put(dir + "rearlight/lamp_0.0m", ModelOf({{BrakeLight}, {BackLight}, {BrakeLight}}, {0.3f, 2.1f, 0.6f}));
    Put(dir + "rearlight/lamp_1.0m", ModelOf({{BrakeLight}}, {0.3f, 2.2f, 0.6f}));
    PutPlainImage(dir + "rearlight/red.png", 128, 64, 40);
    PutPlainImage(dir + "rearlight/dark.png", 128, 64, 50);

    // Parts without a model, whose images are nevertheless on the car.
    Put(dir + "grill/list.xml", "<part id='0' name='Bars' mesh='none' tex='bars'/>");
    PutPlainImage(dir + "grill/bars.png", 128, 64, 60);
    Put(dir + "rearbumper/list.xml", "<part id='0' name='Low' mesh='none' tex='low'/>");
    PutPlainImage(dir + "rearbumper/low.png", 64, 64, 70);
    PutPlainImage(dir + "sedan_color.png", 128, 64, 80);
}

// Writes the files of wheel 6, lamp 3, plate 7, glass 2, the decals 7 and 8, and the cubemap of the sun. Its
// faces have different colours, and the last one has the wrong size.
void WriteAddOns() {
    KqModel wheel = ModelOf({{OwnImage}, {Painted}}, {0.1f, 0, -0.3f});
    wheel.BoundsMax = {0, 0, 0.25f};
    Put("wheels/pack/star_2.0m", wheel);
    for (const char* name : {"wheels/pack/star_3.0m", "lamps/siren_3.0m"}) Put(name, ModelOf({{Window}}, {}));
    PutPlainImage("wheels/pack/star.png", 128, 128, 90);
    Put("lamps/siren_2.0m", ModelOf({{OwnImage}}, {0.2f, 0, 0.1f}));
    PutPlainImage("lamps/siren.png", 64, 64, 130);
    PutPlainImage("plates/gold.png", 64, 32, 100);
    int face = 0;
    for (const char* name : {"px", "nx", "py", "ny", "pz", "nz"}) {
        ++face;
        PutPlainImage(std::string("cubemap/car_sun_") + name + ".png", face == 6 ? 4 : 2, 2, 10 * face);
    }
    PutPlainImage("glass/blue.png", 512, 256, 110);

    const auto isDecal = [](int x, int y, int column) { return x / 32 == column && y >= 192 && y < 256; };
    PutImage("decals/stripes.png", 512, 512, [isDecal](int x, int y) {
        const auto amount = [&](int column) {
            return static_cast<std::uint8_t>(isDecal(x, y, column) ? 255 : 0);
        };
        return Colour32{amount(1), amount(2), amount(3), 0};
    });
    PutPlainImage("decals/small.png", 256, 256, 140);
    Put("decals/lines.xml",
        "<custom> yes</custom>"
        "<color0>255 1 2 3</color0><color1>255 4 5 6</color1><color2>255 7 8 9</color2>");
    Put("decals/stripes.xml", "<custom>no</custom>");  // counts only for a decal without a file for its name
    PutImage("decals/star.png", 512, 512, [isDecal](int x, int y) {
        const auto alpha = static_cast<std::uint8_t>(y < 224 ? 255 : 128);
        return isDecal(x, y, 5) ? Colour32{120, 121, 122, alpha} : Colour32{0, 0, 0, 0};
    });
}

// Writes the mask of the paints. From top to bottom, it has rows with the first, second and third paint, a
// mixture of them, and half of the first paint. The rest has the first paint.
void WriteMask() {
    PutImage("cars/sedan/sedan_base.png", 512, 512, [](int, int y) {
        constexpr Colour32 rows[] = {
            {255, 0, 0, 255}, {0, 255, 0, 255}, {0, 0, 255, 255}, {128, 64, 32, 255}, {255, 0, 0, 128}};
        return rows[y / 32 < 5 ? y / 32 : 0];
    });
}

}  // namespace

void WriteSmallCar() {
    WriteBody();
    WriteParts();
    WriteAddOns();
    WriteMask();
}

}  // namespace Velmora::Testing
