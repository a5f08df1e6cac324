// Compares descriptions of whole cars with recorded ones: their objects, meshes, materials and paint.
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <filesystem>

#include "base/Numbers.h"
#include "car/building/CarLook.h"
#include "car/building/CarParts.h"
#include "effects/PortPoint.h"
#include "platform/assets/Resources.h"
#include "standins/files/StreamWriter.h"
#include "tests/car/CarData.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "tests/support/SceneText.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::IsAsRecorded;

struct BuiltCarsTest : Testing::CarTest {
    BuiltCarsTest() { CarFlags::Current().SyncAtlas = true; }
};

std::string TextOf(const Vec3& v) {
    return fmt::format("{} {} {}", ShortFixed(v.X, 3), ShortFixed(v.Y, 3), ShortFixed(v.Z, 3));
}

// Returns a pixel of a texture of 512 x 512 pixels, counted from its top left corner.
Colour32 PixelAt(const Texture& texture, int x, int y) {
    const auto* pixel = &texture.Level(0, 0)[static_cast<std::size_t>(4 * ((511 - y) * 512 + x))];
    return {pixel[0], pixel[1], pixel[2], pixel[3]};
}

// Tells in which part of a texture of 512 x 512 pixels there are such pixels, counted from its top left
// corner.
template <class F> std::string PlaceIn(const Texture& texture, F isSuch) {
    int left = 512, top = 512, right = -1, bottom = -1;
    for (int y = 0; y < 512; ++y)
        for (int x = 0; x < 512; ++x) {
            if (!isSuch(PixelAt(texture, x, y))) continue;
            left = std::min(left, x);
            right = std::max(right, x);
            top = std::min(top, y);
            bottom = std::max(bottom, y);
        }
    return fmt::format("from {}, {} to {}, {}", left, top, right, bottom);
}
std::string ImageIn(const Texture& texture) {
    return PlaceIn(texture, [](const Colour32& pixel) { return pixel.A != 0; });
}

// Draws a picture of the paint atlas. Each letter is a pixel in the middle of a block of 32 x 32 pixels. The
// list below it gives the colour, the gloss and the exact place for each letter.
std::string DrawingOf(const Texture& atlas) {
    std::vector<Colour32> colours;
    std::string drawing, list;
    for (int y = 16; y < 512; y += 32) {
        for (int x = 16; x < 512; x += 32) {
            const Colour32 colour = PixelAt(atlas, x, y);
            const auto known = std::ranges::find(colours, colour);
            const char letter = static_cast<char>('a' + (known - colours.begin()));
            drawing += letter;
            if (known != colours.end()) continue;
            colours.push_back(colour);
            list +=
                fmt::format("{}: {} {} {}, gloss {}, {}\n", letter, colour.R, colour.G, colour.B, colour.A,
                            PlaceIn(atlas, [&](const Colour32& pixel) { return pixel == colour; }));
        }
        drawing += '\n';
    }
    return drawing + list;
}

// Describes a car and destroys it.
std::string DescriptionOf(const CarBuilder::Built& car) {
    std::string text = fmt::format("wheels {} m above the ground, with the scales", car.WheelRadius);
    for (const Vec3& scale : car.WheelScales) text += " (" + TextOf(scale) + ")";
    text += "\nbounds from " + TextOf(car.Bounds.Min()) + " to " + TextOf(car.Bounds.Max()) + "\n";
    const auto parts = CarParts::Of(car.Root);
    text += fmt::format("{} doors, door {} for the passenger\n", parts->Count(), parts->PassengerDoor());
    for (const auto& pipe : car.Root->GetAll<PortPoint>())
        text += fmt::format("{} has the size {}\n", pipe->Object()->Name, pipe->Scale);
    for (const CarBuilder::FarModel& far : car.Far) {
        const auto shown = SceneObject::Create("(Far) " + far.Name, car.Root)->Add<MeshRenderer>();
        shown->Shape = far.Mesh;
        shown->Materials = far.Materials;
    }
    text += "\n" + Testing::Describe(car.Root) + "\nthe paint of the body:\n";
    const auto textureOf = [&car](const char* name, std::size_t submesh) {
        return car.Root->Child(name)->GetAll<MeshRenderer>().at(0)->Materials.at(submesh)->MainTexture();
    };
    text += DrawingOf(*textureOf("body", 0));
    text += "\nimage of the wheels: " + ImageIn(*textureOf("wheel0", 0));
    text += "\nimage of the windows: " + ImageIn(*textureOf("headlight", 1));
    if (car.Root->Child("lamp0")) text += "\nimage of the lamps: " + ImageIn(*textureOf("lamp0", 0));
    text += '\n';
    Destroy(car.Root);
    return text;
}

// Returns the block of bytes in which the server describes a car with these items in its first slots. All
// bytes that are not used have the value 0xEE.
ByteBuffer BlockWith(const std::vector<std::uint32_t>& items, const std::vector<int>& options) {
    Testing::StreamWriter w;
    const auto addUnused = [&w](std::size_t count) { w.Bytes.insert(w.Bytes.end(), count, 0xEE); };
    addUnused(18);
    w(std::uint16_t{9});
    for (const std::uint32_t item : items) w(item);
    w.Zeros(4 * (48 - items.size()))(static_cast<int>(options.size()));
    for (const int option : options) w(option);
    addUnused(49);
    return w.Text("plate")(std::uint16_t{77}).Bytes;
}

std::string TextOf(const std::optional<CarInfo::Paint>& paint) {
    if (!paint) return "none";
    const Colour& c = paint->Color;
    return fmt::format("{} ({}), type {}, {:.3f} {:.3f} {:.3f} {}, gloss {:.3f}", paint->Id, paint->Name,
                       paint->Type, c.R, c.G, c.B, c.A, paint->Gloss);
}

std::string TextOf(const CarLook& look) {
    std::string text = look.ToString() + "\n";
    for (const auto& paint : {look.Paint, look.Paint2, look.Paint3}) text += "paint: " + TextOf(paint) + "\n";
    text += fmt::format("neon {}, owner's level {}, effects {}\n", look.Neon, look.CharLevel,
                        fmt::join(look.Effects, ", "));
    return text + fmt::format("decals {}, with the paints {}\n\n", fmt::join(look.DecalIds, " "),
                              fmt::join(look.DecalPaints, " "));
}

// The car of a player, with all kinds of items, and with everything open.
TEST_F(BuiltCarsTest, ShowsWhatTheServerDescribes) {
    // The slots 20 to 23 are for decals, and 24 to 26 for paints. The options 69 to 71 are the paints of the
    // last decal, which keeps its own second paint.
    const ByteBuffer block = BlockWith({102, 20,  104, 0,   105, 106, 107, 108, 109, 110,  //
                                        111, 112, 113, 114, 50,  0,   0,   0,   0,   0,    //
                                        32,  0,   0,   31,  10,  11,  13},
                                       {-69, 11, 0, 13});
    const CarLook look = CarLook::FromBlock(block);
    const CarBuilder::Built car = look.Build("sedan", 0, true);
    EXPECT_EQ(Logged.Count("lamp 3 'Siren': 2 mount(s)"), 1);
    const auto parts = CarParts::Of(car.Root);
    Frame::Run(0.1);  // so that the next frame has a known length
    parts->SetDoor(0, true);
    parts->SetRoof(true);
    parts->SetHead(true);
    parts->SetAero(true);
    for (int i = 0; i < 12; ++i) Frame::Run(0.1);
    EXPECT_TRUE(
        IsAsRecorded("car/PlayersCar.txt", TextOf(look) + DescriptionOf(car), Testing::SceneTolerance));
}

TEST_F(BuiltCarsTest, ShowsTrafficWithPlainPaintsAndStandardParts) {
    const auto car = CarBuilder::BuildAi(9, {1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}, 0.5f, 5, 5);
    ASSERT_TRUE(car);
    EXPECT_TRUE(IsAsRecorded("car/TrafficCar.txt", DescriptionOf(*car), Testing::SceneTolerance));
}

// From level 2 on, cars always have exhaust pipes, lamps and a driver.
TEST_F(BuiltCarsTest, ShowsACoarseCarWithTheWindowsAndWheelsOfOlderVersions) {
    CarFlags::Current().StandardGlass = CarFlags::Current().OldWheelSize = true;
    const auto car = CarBuilder::Build("sedan", {1, 0.5f, 0, 1}, {0, 1, 0, 1}, 2, {}, {{"decal", 8}}, 6);
    EXPECT_TRUE(IsAsRecorded("car/CoarseCar.txt", DescriptionOf(car), Testing::SceneTolerance));
}

TEST_F(BuiltCarsTest, ShowsACarWithoutItsMissingAddOns) {
    Testing::InFreshProcess([] {
        for (const char* folder : {"wheels", "glass", "plates", "decals", "lamps", "person", "cubemap"})
            std::filesystem::remove_all(GameData::Path(folder));
        Resources::Remove("Materials/CarGlass");
        const auto car = CarBuilder::Build("sedan", {1, 0, 0, 1}, {0, 1, 0, 1}, 2, {},
                                           {{"frontbumper", 3}, {"lamp", 3}, {"decal", 7}}, 6);
        EXPECT_TRUE(car.Wheels.empty());
        EXPECT_EQ(car.WheelRadius, 0.32f);
        EXPECT_FALSE(car.Root->Child("driver"));
        EXPECT_FALSE(car.Root->Child("lamp0"));
        const auto window = car.Root->Child("headlight")->Get<MeshRenderer>()->Materials.at(1);
        EXPECT_EQ(window->MainColour(), (Colour{0.04f, 0.06f, 0.08f, 0.6f}));
        EXPECT_EQ(window->Get("_Glossiness").Float(), 0.95f);
        EXPECT_FALSE(window->MainTexture());
        // Without the material for windows of parts, they look like the rest of the part.
        const auto& bumper = car.Root->Child("frontbumper")->Get<MeshRenderer>()->Materials;
        EXPECT_EQ(bumper.at(1), bumper.at(2));
        EXPECT_FALSE(bumper.at(2)->Get("_EnvCube").Texture);
    });
}

}  // namespace
}  // namespace Velmora::World
