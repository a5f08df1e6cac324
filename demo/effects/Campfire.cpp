// Shows a campfire with the older effects: flames, sparks, smoke and light on the ground. Next to it, flames
// come out of two exhaust pipes.
#include <numbers>

#include "base/Files.h"
#include "data/GameData.h"
#include "demo/Show.h"
#include "effects/PortPoint.h"
#include "effects/cars/PortFire.h"
#include "platform/drawing/Camera.h"
#include "scenes/EffectScene.h"
#include "standins/files/EffectTextures.h"
#include "standins/files/FakeCar.h"
#include "standins/files/SceneWriter.h"
#include "standins/showcase/Shapes.h"
#include "world/light/GraphicsQuality.h"

namespace Velmora::Demo {

using namespace Testing;
using World::GameData, World::EffectScene;

namespace {

constexpr float fullTurn = 2 * std::numbers::pi_v<float>;  // radians

// Numbers in the files of effects.
constexpr int Ring = 2;         // a shape: particles start on points of a ring
constexpr int AddsLight = 2;    // a destination factor for blending
constexpr int AlongFlight = 6;  // an alignment: particles are turned to where they fly

// ---- Textures

void PaintTextures() {
    // White, so that each effect can give its own colour. Squaring makes the light fall off
    // softly: halfway to the edge the alpha is 0.5 * 0.5 = 0.25.
    SaveTexture(GameData::Root(), "glow", 64, [](float u, float v) {
        const float light = std::max(0.0f, 1 - DistanceFromCentre(u, v));
        return Colour{1, 1, 1, light * light};
    });
    SaveTexture(GameData::Root(), "puff", 64, [](float u, float v) {
        // The noise makes the puff uneven. Beyond a distance of 1, as in the corners, max keeps
        // the alpha at 0.
        return Colour{1, 1, 1, std::max(0.0f, 1 - DistanceFromCentre(u, v)) * (0.5f + 0.7f * Noise(u, v, 6))};
    });
    SaveTexture(GameData::Root(), "runes", 256, [](float u, float v) {
        constexpr float signs = 12;
        const float r = DistanceFromCentre(u, v);
        // The angle, counted in signs: it goes from -6 to 6, and each whole number is the middle
        // of a sign.
        const float turn = std::atan2(v - 0.5f, u - 0.5f) / fullTurn * signs;
        // Returns the alpha of a figure with soft edges. `inside` is the distance to its edge, negative
        // outside.
        const auto alphaAt = [](float inside) { return std::clamp(inside * 30 + 0.5f, 0.0f, 1.0f); };
        // Two circles with radii 0.95 and 0.7, each reaching 0.02 to either side. At r = 0.96 the
        // distance to the nearer circle is 0.01, so 0.01 lies inside, and the alpha is 0.01 * 30 +
        // 0.5 = 0.8.
        const float circles = alphaAt(0.02f - std::min(std::abs(r - 0.95f), std::abs(r - 0.7f)));
        // Each sign is a block between the circles, from r = 0.75 to 0.9. The smaller of the two
        // distances counts, because a point must be inside in both directions. The factor r *
        // fullTurn / signs turns a share of a sign into a length, so that the edges are equally
        // soft on all sides: at r = 0.825, 0.2 signs are about 0.086.
        const float sign =
            alphaAt(std::min(0.075f - std::abs(r - 0.825f),
                             (0.2f - std::abs(turn - std::round(turn))) * r * fullTurn / signs));
        return Colour{1, 0.7f, 0.3f, 0.8f * std::max(circles, sign)};
    });
    SaveCarTextures(GameData::Root());
}

// ---- The scene, in game space: x right, y forward, z up

StreamWriter Square(const Vec3& right, const Vec3& up, std::uint32_t colour = 0xFFFFFFFF) {
    // `right` and `up` reach from the middle to the edges, so {1.6, 0, 0} makes a square 3.2 wide.
    // The lower corners get v = 1, because v runs down the picture.
    return Triangles({-right - up, right - up, right + up, up - right}, {{0, 1}, {1, 1}, {1, 0}, {0, 0}},
                     {0, 1, 2, 0, 2, 3}, colour);
}

SceneNode Log(float turn) {
    const float x = std::cos(turn);
    const float y = std::sin(turn);
    const Vec3 foot{0.75f * x, 0.75f * y, 0};
    const Vec3 top{0.1f * x, 0.1f * y, 0.5f};
    const Vec3 side{-0.09f * y, 0.09f * x, 0};
    return {.Name = "log",
            .Class = "ReTriList",
            .Properties = {Blend(5, 6)},
            .Body = Triangles({foot - side, foot + side, top + side, top - side}, {{}, {}, {}, {}},
                              {0, 1, 2, 0, 2, 3}, 0xFF30190C)};
}

// The layer lasts for hours, because particles disappear when a scene repeats.
SceneNode Particles(const char* name, FxEmitter emitter, bool isInWorld = false) {
    // Must not run out before the layer ends. The flames emit every 20 ms, so a million emits last
    // 20,000 seconds, twice as long as the layer.
    emitter.MaxEmits = 1'000'000;
    return {.Name = name,
            .Class = "ReParticle",
            .Body = ParticleNode{.End = 10'000'000, .IsInWorld = isInWorld, .Emitters = {emitter}}.Written()};
}

// With a life of 900 ms and a new puff every 20 ms, about 45 puffs overlap at a time, or some more
// through LifeRand. That is what makes single puffs look like one fire.
SceneNode Flames() {
    FxEmitter e;
    e.Life = 900;
    e.LifeRand = 400;
    e.Interval = 20;
    e.Count = 1;
    e.Shape = Ring;
    e.ShapeInner = {9, 0, 0};
    e.ShapeSize = {0.3f, 0.3f, 0};
    e.SpeedMin = 0.9f;
    e.SpeedRand = 0.6f;
    e.Cone = 0.2f;
    e.SizeMin = {0.6f, 0.8f, 1};
    e.SizeRand = {0.2f, 0.3f, 0};
    // The times of the curves go up to 1000 in each emitter here, although their lives differ:
    // they are thousandths of a particle's life, not milliseconds.
    e.CurveS = {{0, 200, 1000}, {0.5f, 1, 0.2f}};
    e.Color = {{0, 400, 1000}, {{1, 0.8f, 0.35f, 1}, {1, 0.4f, 0.1f, 1}, {0.6f, 0.05f, 0, 1}}};
    // Starts and ends at 0, so that no puff appears or vanishes suddenly.
    e.Alpha = {{0, 100, 1000}, {0, 0.5f, 0}};
    e.Dst = AddsLight;
    e.Texture = "puff";
    // Every puff has the same picture; a random angle at the start hides that.
    e.RotRand = fullTurn;
    e.RotSpdRand = 2;
    return Particles("flames", e);
}

SceneNode Sparks() {
    FxEmitter e;
    e.Life = 1200;
    e.LifeRand = 600;
    e.Interval = 60;
    e.Count = 2;
    e.SpeedMin = 1.8f;
    e.SpeedRand = 1;
    e.Cone = 0.5f;
    // Pulls the sparks down and, like the smoke, towards positive x, as if by a light wind.
    e.Accel = {0.4f, 0, -0.8f};
    // Long and thin: together with the alignment along the flight this makes streaks.
    e.SizeMin = {0.22f, 0.04f, 1};
    e.Align = AlongFlight;
    e.Color0 = 0xFFFFC040;
    e.Color1 = 0xFFFF6010;
    e.Alpha = {{0, 700, 1000}, {1, 1, 0}};
    e.Dst = AddsLight;
    e.Texture = "glow";
    return Particles("sparks", e);
}

SceneNode Smoke() {
    FxEmitter e;
    e.Life = 3000;
    e.Interval = 120;
    e.Count = 1;
    // Goes with the `true` that is passed to Particles below. The flames and the sparks leave both
    // off.
    e.World = true;
    e.Offset = {0, 0, 1.2f};
    e.SpeedMin = 0.8f;
    e.Cone = 0.15f;
    e.Accel = {0.25f, 0, 0};
    e.SizeMin = {1, 1, 1};
    e.CurveS = {{0, 1000}, {0.5f, 2}};
    // Both colours are the same, so the smoke does not vary in colour. Dst keeps its default,
    // because smoke must not add light as the flames do.
    e.Color0 = e.Color1 = 0xFF8088A0;
    e.Alpha = {{0, 300, 1000}, {0, 0.25f, 0}};
    e.Texture = "puff";
    e.RotRand = fullTurn;
    e.RotSpdMin = 0.3f;
    e.NegRot = 5000;
    return Particles("smoke", e, true);
}

// A scene of its own, because the fireplace repeats every four seconds and the particles would
// disappear each time.
StreamWriter Fire() { return SceneNode{.Name = "fire", .Children = {Smoke(), Flames(), Sparks()}}.Written(); }

// The fireplace without the fire. It repeats every four seconds and ends as it begins, so that nobody
// notices.
StreamWriter Fireplace() {
    const StreamWriter zero = Floats({{0, {0}}});
    const StreamWriter one = Floats({{0, {1}}});
    // The divisor must equal `signs` in PaintTextures. Only then do the runes look the same after
    // the turn of 30 degrees as before it, and the repeat does not show.
    const StreamWriter turn = Floats({{0, {0}}, {4000, {fullTurn / 12}}});  // from one rune to the next
    // The first and the last value must be equal, or the light would jump at each repeat.
    const StreamWriter flicker =
        Floats({{0, {0.7f}}, {300, {1}}, {500, {0.6f}}, {900, {0.9f}}, {4000, {0.7f}}});
    return SceneNode{
        .Name = "campfire",
        .Children = {{.Name = "runes",
                      .Class = "ReTriList",
                      .Properties = {Blend(5, 2), TextureProperty("runes", {zero, zero, one, one, turn})},
                      .Body = Square({1.6f, 0, 0}, {0, 1.6f, 0})},
                     {.Name = "light",
                      .Class = "ReTriList",
                      .Properties = {Blend(5, 2), TextureProperty("glow", {}, flicker)},
                      .Body = Square({3, 0, 0}, {0, 3, 0}, 0xC0FF7020)},
                     Log(0.4f),
                     Log(1.7f),
                     Log(2.9f),
                     Log(4.1f),
                     Log(5.3f),
                     {.Name = "halo",
                      .Class = "ReBillboard",
                      .Body = StreamWriter()(std::uint32_t{4}),
                      .Children = {{.Name = "halo",
                                    .Class = "ReTriList",
                                    .Properties = {Blend(5, 2), TextureProperty("glow", {}, flicker)},
                                    .Body = Square({1.6f, 0, 0}, {0, 0, 1.6f}, 0x80FF6018)}},
                      .Pos = {0, 0, 0.7f}}}}
        .Written();
}

// ---- The exhaust pipes

void LightExhaustPipes() {
    static const auto car = std::make_shared<FakeCar>();  // static, because effects do not keep cars alive
    car->Body = SceneObject::Create("car");
    car->Body->SetLocalPosition({2.3f, 0.6f, -0.4f});
    car->Body->SetLocalRotation(Quat::AngleAxis(75, Vec3::Up()));
    // The pipes are put on the body before the fire is attached, because Attach gets nothing but
    // the car.
    for (const float x : {-0.3f, 0.3f}) {
        const auto pipe = SceneObject::Create("port", car->Body);
        pipe->SetLocalPosition({x, 0, 0});
        pipe->Add<World::PortPoint>()->Scale = 0.15f;
    }
    World::GraphicsQuality::Set(3, false);
    const auto fire = Drive::PortFire::Attach(car);
    fire->SetBoostType(1);
    fire->On = true;
}

}  // namespace

static void BuildScene(const std::string& folder) {
    // Comes first: the paths of all the files written below are made from this root.
    GameData::SetRoot(folder);
    Files::CreateFolders(GameData::Path("effect"));
    PaintTextures();
    const auto world = SceneObject::Create("world");
    // Each scene is written before it is loaded by the same name. Both are spawned at the same
    // place, so that the fire burns in the fireplace; a scene that cannot be loaded is left out.
    for (const auto& [name, scene] : {std::pair("campfire", Fireplace()), std::pair("fire", Fire())}) {
        Files::Replace(GameData::Path(std::string("effect/") + name + ".0m"), scene.Bytes);
        if (const auto effect = EffectScene::Load(name)) effect->Spawn(world, {-0.7f, 0, 0}, 1, true);
    }
    LightExhaustPipes();
    const auto camera = SceneObject::Create("camera")->Add<Camera>();
    camera->Object()->SetPosition({0.4f, 2, -5});
    camera->Object()->SetRotation(Quat::LookRotation({0, -0.18f, 1}));
    camera->ClearColour = {0.02f, 0.03f, 0.07f, 1};
    Camera::SetMain(camera);
}

}  // namespace Velmora::Demo

int main(int count, char** words) {
    return Velmora::Demo::Show(
        count, words,
        {.Title = "Campfire",
         .About = "The older effects: a campfire, and next to it two burning exhaust pipes.",
         .Build = Velmora::Demo::BuildScene,
         .Moments = {0.3, 1, 3}});
}
