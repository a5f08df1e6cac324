// The newer effects on a drifting car: a ring of light around it, sparks from a wheel, smoke of the tyres and
// the exhaust, and bubbles.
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

constexpr float circle = 2 * std::numbers::pi_v<float>;

// ---- Textures

void PaintTextures() {
    SaveTexture(GameData::Root(), "glow", 64, [](float u, float v) {
        const float light = std::max(0.0f, 1 - Far(u, v));
        return Colour{1, 1, 1, light * light};
    });
    SaveTexture(GameData::Root(), "band", 128, [](float u, float v) {
        const float edge = 1 - std::abs(2 * v - 1);
        return Colour{0.3f + 0.7f * edge, 0.8f, 1,
                      edge * (0.3f + 0.7f * std::pow(std::sin(3 * circle * u), 2.0f))};
    });
    SaveCarTextures(GameData::Root());
}

// ---- Archives, in game space: x right, y forward, z up

StreamWriter FxBody() { return StreamWriter().Zeros(12)(std::uint32_t{0}, std::uint32_t{4000}).Zeros(2); }

SceneNode Ring() {
    constexpr std::uint16_t steps = 48;
    std::vector<Vec3> corners;
    std::vector<Vec2> uv;
    std::vector<std::uint16_t> triangles;
    for (std::uint16_t i = 0; i <= steps; ++i) {
        const float part = static_cast<float>(i) / steps, x = std::cos(circle * part),
                    y = std::sin(circle * part);
        corners.insert(corners.end(), {{1.7f * x, 3 * y, 0.25f}, {1.9f * x, 3.3f * y, 0.75f}});
        uv.insert(uv.end(), {{2 * part, 0}, {2 * part, 1}});
        const auto first = static_cast<std::uint16_t>(2 * i);
        for (const int corner : {0, 1, 3, 0, 3, 2})
            if (i < steps) triangles.push_back(static_cast<std::uint16_t>(first + corner));
    }
    const StreamWriter zero = Floats({{0, {0}}}), one = Floats({{0, {1}}}),
                       run = Floats({{0, {0}}, {1000, {1}}});
    return {.Name = "ring",
            .Class = "ReTriList",
            .Properties = {Blend(5, 2), Skin("band", {run, zero, one, one, zero})},
            .Body = Triangles(corners, uv, triangles)};
}

SceneNode Sparks() {
    World::FxEmitter e;
    e.Name = "sparks";
    e.Life = 500, e.LifeRand = 300, e.Interval = 12, e.Count = 2, e.MaxEmits = 10000, e.World = true;
    e.Dir = {0, -0.8f, 0.6f}, e.SpeedMin = 4, e.SpeedRand = 3, e.Cone = 0.35f, e.Accel = {0, 0, -9};
    e.SizeMin = {0.05f, 0.4f, 1}, e.Align = 6;
    e.Color0 = 0xFFFFE080, e.Color1 = 0xFFFF7010, e.Alpha = {{0, 600, 1000}, {1, 1, 0}};
    e.Dst = 2, e.Texture = "glow";
    return {.Name = "sparks",
            .Class = "ReParticle",
            .Body = ParticleNode{.End = 4000, .IsInWorld = true, .Emitters = {e}}.Written()};
}

void SaveEffect(const char* name, const SceneNode& part) {
    const SceneNode root{.Name = name, .Class = "ReFx", .Body = FxBody(), .Children = {part}};
    Files::Replace(GameData::Path(std::string("effect/") + name + ".0m"), root.Written().Bytes);
}

void SaveList() {
    const std::u16string list = ToUtf16(R"(
<effectItem name="ring" fileName="ring" loop="true" rotType="kRotType_XYZ"/>
<effectItem name="sparks" fileName="sparks" loop="true" attatchType="kAttatchWheel2" posOffset="-0.2 0 -0.2"/>
<effectGroup name="show"><item name="ring"/><item name="sparks"/></effectGroup>)");
    Files::Replace(GameData::Path("effect/relement/relementeffect.xml"),
                   {reinterpret_cast<const std::uint8_t*>(list.data()), 2 * list.size()});
}

// ---- The car

std::shared_ptr<FakeCar> DriftingCar() {
    const auto car = std::make_shared<FakeCar>();
    car->Body = SceneObject::Find("car");
    car->Kmh = 60;
    car->Speed = car->Body->Forward() * 8;
    for (std::size_t i = 0; i < car->Wheels.size(); ++i) {
        car->Wheels[i] = SceneObject::Create("wheel place", car->Body);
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
    // Its menu and its own smoke make room.
    SceneObject::Find("menu")->SetActive(false);
    Camera::Main()->AfterBlended.clear();
    static const auto car = DriftingCar();  // effects don't keep their cars
    const auto port = SceneObject::Create("port", car->Body),
               lamp = SceneObject::Create("lamp place", car->Body);
    port->SetLocalPosition({0.5f, 0.35f, -2.1f});
    port->SetLocalRotation(Quat::AngleAxis(180, Vec3::Up()));
    lamp->SetLocalPosition({0, 1.2f, 1});
    const auto ports = [port](int i) { return i == 0 ? port : Ref<SceneObject>(); };
    FxManager::F5E26B0("show", car, {1.8f, 4.2f, 1.4f}, ports, {}, true);
    FxManager::SetSmoke(FxManager::SmokeOf(car), true, 0);
    FxManager::SetSmoke(FxManager::BlackSmokeOf(car, ports), true, 0);
    FxManager::SetBubble(FxManager::BubbleGenOf(car), car, true, lamp);
}

}  // namespace Velmora::Demo

int main(int count, char** words) {
    return Velmora::Demo::Show(
        count, words,
        {.Title = "Car effects",
         .About = "The newer effects: a drifting car with smoke, sparks, lights and bubbles.",
         .Build = Velmora::Demo::BuildScene,
         .Seconds = 3});
}
