// Shows the newer effects on a drifting car: a ring of light around it, sparks from a wheel, smoke from the
// tyres and from the exhaust pipe, and bubbles.
#include <cmath>
#include <numbers>

#include "base/Files.h"
#include "base/Text.h"
#include "data/GameData.h"
#include "demo/Show.h"
#include "effects/manager/FxManager.h"
#include "platform/drawing/Camera.h"
#include "standins/files/EffectTextures.h"
#include "standins/files/FakeCar.h"
#include "standins/files/SceneWriter.h"
#include "standins/showcase/Shapes.h"
#include "standins/showcase/Showcase.h"

namespace Velmora::Demo {

using namespace Testing;
using World::GameData, World::FxPcSys::FxManager;

namespace {

constexpr float fullTurn = 2 * std::numbers::pi_v<float>;  // radians

// ---- Textures

void PaintTextures() {
    SaveTexture(GameData::Root(), "glow", 64, [](float u, float v) {
        const float light = std::max(0.0f, 1 - DistanceFromCentre(u, v));
        return Colour{1, 1, 1, light * light};
    });
    SaveTexture(GameData::Root(), "band", 128, [](float u, float v) {
        // 1 along the middle of the band and 0 at both borders, so that the ring has no hard
        // edges.
        const float edge = 1 - std::abs(2 * v - 1);
        // The squared sine has six peaks across the texture, two for each of its three waves.
        // Between them the alpha falls to 0.3 of the peak, never to a gap.
        return Colour{0.3f + 0.7f * edge, 0.8f, 1,
                      edge * (0.3f + 0.7f * std::pow(std::sin(3 * fullTurn * u), 2.0f))};
    });
    SaveCarTextures(GameData::Root());
}

// ---- Effect files, in game space: x right, y forward, z up

constexpr std::uint32_t length = 4000;  // milliseconds until the effects repeat

// Builds a band of 48 segments around the car. Each step adds one lower and one upper corner, and
// the upper ones lie further out, so the band widens towards the top.
SceneNode Ring() {
    constexpr std::uint16_t steps = 48;
    std::vector<Vec3> corners;
    std::vector<Vec2> uv;
    std::vector<std::uint16_t> triangles;
    // Goes up to and including `steps`: the last pair of corners lies where the first one does,
    // but with u = 2 instead of 0. If the first pair were used again, the last segment would
    // squeeze the whole texture in backwards.
    for (std::uint16_t i = 0; i <= steps; ++i) {
        const float part = static_cast<float>(i) / steps;
        const float x = std::cos(fullTurn * part);
        const float y = std::sin(fullTurn * part);
        corners.insert(corners.end(), {{1.7f * x, 3 * y, 0.25f}, {1.9f * x, 3.3f * y, 0.75f}});
        // The texture goes round twice. The number has to be whole, or a seam would show where the
        // ring closes.
        uv.insert(uv.end(), {{2 * part, 0}, {2 * part, 1}});
        const auto first = static_cast<std::uint16_t>(2 * i);
        // Corners 0 and 1 belong to this pair, 2 and 3 to the next one. The last pair has no next
        // one, so it gets no triangles: for i = 47 the highest index is 97, the last of the 98
        // corners.
        for (const int corner : {0, 1, 3, 0, 3, 2})
            if (i < steps) triangles.push_back(static_cast<std::uint16_t>(first + corner));
    }
    const StreamWriter zero = Floats({{0, {0}}});
    const StreamWriter one = Floats({{0, {1}}});
    // Shifts by exactly one texture, which looks the same as no shift, so the movement can start
    // again without a jump.
    const StreamWriter shift = Floats({{0, {0}}, {1000, {1}}});
    return {.Name = "ring",
            .Class = "ReTriList",
            .Properties = {Blend(5, 2), TextureProperty("band", {shift, zero, one, one, zero})},
            .Body = Triangles(corners, uv, triangles)};
}

SceneNode Sparks() {
    World::FxEmitter e;
    e.Name = "sparks";
    e.Life = 500;
    e.LifeRand = 300;
    e.Interval = 12;
    e.Count = 2;
    // Enough for a whole round: in 4000 ms, emitting every 12 ms, there are about 333 emits with 2
    // sparks each.
    e.MaxEmits = 10000;
    e.World = true;
    // Backwards and up, with a length of 1, so that the speeds below are not scaled.
    e.Dir = {0, -0.8f, 0.6f};
    e.SpeedMin = 4;
    e.SpeedRand = 3;
    e.Cone = 0.35f;
    // Bends the flight within the life of a spark: at speed 4 it rises with 4 * 0.6 = 2.4 and
    // turns down after about 0.27 seconds.
    e.Accel = {0, 0, -9};
    e.SizeMin = {0.05f, 0.4f, 1};
    constexpr int alongFlight = 6;
    e.Align = alongFlight;
    e.Color0 = 0xFFFFE080;
    e.Color1 = 0xFFFF7010;
    e.Alpha = {{0, 600, 1000}, {1, 1, 0}};
    constexpr int addsLight = 2;
    e.Dst = addsLight;
    e.Texture = "glow";
    return {.Name = "sparks",
            .Class = "ReParticle",
            .Body = ParticleNode{.End = length, .IsInWorld = true, .Emitters = {e}}.Written()};
}

// The name of the file has to match a `fileName` in the list that SaveList writes.
void SaveEffect(const char* name, const SceneNode& part) {
    const SceneNode root{.Name = name, .Class = "ReFx", .Body = EffectBody(length), .Children = {part}};
    Files::Replace(GameData::Path(std::string("effect/") + name + ".0m"), root.Written().Bytes);
}

void SaveList() {
    // Each item refers to a file of SaveEffect, and the group "show" is the name that BuildScene
    // starts.
    const std::u16string list = ToUtf16(R"(
<effectItem name="ring" fileName="ring" loop="true" rotType="kRotType_XYZ"/>
<effectItem name="sparks" fileName="sparks" loop="true" attatchType="kAttatchWheel2" posOffset="-0.2 0 -0.2"/>
<effectGroup name="show"><item name="ring"/><item name="sparks"/></effectGroup>)");
    // The size is in bytes, and each UTF-16 unit has two.
    Files::Replace(GameData::Path("effect/relement/relementeffect.xml"),
                   {reinterpret_cast<const std::uint8_t*>(list.data()), 2 * list.size()});
}

// ---- The car

std::shared_ptr<FakeCar> DriftingCar() {
    // Needs the object "car", which must be in the scene before this is called.
    const auto car = std::make_shared<FakeCar>();
    car->Body = SceneObject::Find("car");
    car->Kmh = 60;
    car->MetresPerSecond = car->Body->Forward() * 8;
    for (std::size_t i = 0; i < car->Wheels.size(); ++i) {
        car->Wheels[i] = SceneObject::Create("wheel place", car->Body);
        // Odd numbers are on the right and the first two wheels are in front: wheel 3 gets {0.84,
        // 0.34, -1.3}, the right one at the back.
        car->Wheels[i]->SetLocalPosition({i % 2 ? 0.84f : -0.84f, 0.34f, i < 2 ? 1.35f : -1.3f});
    }
    return car;
}

}  // namespace

static void BuildScene(const std::string& folder) {
    GameData::SetRoot(folder);
    Files::CreateFolders(GameData::Path("effect/relement"));
    PaintTextures();
    SaveEffect("ring", Ring());
    SaveEffect("sparks", Sparks());
    SaveList();

    BuildShowcase();
    // Hides the menu and the smoke of the showcase.
    SceneObject::Find("menu")->SetActive(false);
    Camera::Main()->AfterBlended.clear();
    static const auto car = DriftingCar();  // static, because effects do not keep cars alive
    const auto pipe = SceneObject::Create("port", car->Body);
    pipe->SetLocalPosition({0.5f, 0.35f, -2.1f});
    // Turned round, so that the pipe's forward direction points away from the back of the car.
    pipe->SetLocalRotation(Quat::AngleAxis(180, Vec3::Up()));
    const auto lamp = SceneObject::Create("lamp place", car->Body);
    lamp->SetLocalPosition({0, 1.2f, 1});
    // The car has one pipe, number 0. An empty reference tells the effects that there is no other.
    const auto findPipe = [pipe](int i) { return i == 0 ? pipe : Ref<SceneObject>(); };
    // In the axes of game space: 1.8 wide, 4.2 long and 1.4 high.
    constexpr Vec3 carSize{1.8f, 4.2f, 1.4f};
    // Shows all effects of the group "show" on the car, and repeats them.
    FxManager::F5E26B0("show", car, carSize, findPipe, {}, true);
    FxManager::SetSmoke(FxManager::SmokeOf(car), true, 0);
    FxManager::SetSmoke(FxManager::BlackSmokeOf(car, findPipe), true, 0);
    FxManager::SetBubble(FxManager::BubbleGenOf(car), car, true, lamp);
}

}  // namespace Velmora::Demo

int main(int count, char** words) {
    return Velmora::Demo::Show(
        count, words,
        {.Title = "Car effects",
         .About = "The newer effects: a drifting car with smoke, sparks, lights and bubbles.",
         .Build = Velmora::Demo::BuildScene,
         .Moments = {0.3, 1, 3}});
}
