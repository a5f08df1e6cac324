/*
 * Builds the demo scene from meshes and textures computed by formulas and from copies of packaged
 * materials. BuildShowcase creates the surroundings first, then the car, whose object the
 * headlights, the engine sound and the smoke need, and the camera before the smoke, which attaches
 * its command buffer to it. Afterwards two components do the work of each frame: one turns the
 * wheels, the other records the smoke again. The engine's sound is computed apart from them, in a
 * filter of its sound source. The light and the car model share one sun direction, and the fog and
 * the background share one colour.
 */
#include "standins/showcase/Showcase.h"

#include <cmath>
#include <numbers>

#include "platform/assets/Resources.h"
#include "platform/core/Time.h"
#include "platform/drawing/Camera.h"
#include "platform/drawing/MeshRenderer.h"
#include "platform/drawing/Quality.h"
#include "platform/drawing/SceneEnvironment.h"
#include "platform/sound/Sound.h"
#include "standins/showcase/Car.h"
#include "standins/showcase/Menu.h"
#include "standins/showcase/Shapes.h"

namespace Velmora::Demo {

namespace {

constexpr float circle = 2 * std::numbers::pi_v<float>;
const Vec3 sunlight{-0.45f, -0.7f, 0.55f};  // the direction in which the sun shines

// Rotates a wheel once per second.
class Spin : public Component {
  public:
    // The angle depends on the length of the frame, so the speed is the same at any frame rate: a
    // frame of 0.02 seconds turns the wheel by 7.2 degrees.
    void Update() override { Object()->Rotate(Quat::AngleAxis(360 * Time::Delta(), Vec3::Right())); }
};

Ref<SceneObject> AddCar(const Ref<SceneObject>& world) {
    const CarModel car = MakeCar(world, sunlight);
    car.Body->SetLocalPosition({0.2f, 0, 5.6f});
    car.Body->SetLocalRotation(Quat::AngleAxis(-118, Vec3::Up()));
    for (const auto& wheel : car.Wheels) wheel->Add<Spin>();
    // The body is returned because lamps, sound and smoke are placed relative to it.
    return car.Body;
}

// ---- Surroundings

void AddLightAndFog() {
    const auto sun = SceneObject::Create("sun")->Add<Sun>();
    sun->Object()->SetRotation(Quat::LookRotation(sunlight));
    sun->Tint = {1, 0.94f, 0.82f, 1};
    sun->Shadows = ShadowKind::Soft;
    sun->ShadowStrength = 0.7f;
    Sun::OfScene = sun;
    SceneEnvironment::Ambient = {0.42f, 0.46f, 0.55f, 1};
    SceneEnvironment::HasFog = true;
    SceneEnvironment::FogColour = {0.76f, 0.82f, 0.88f, 1};
    SceneEnvironment::FogStart = 15;
    // The road reaches to z = 220, twice this distance, so that its far end disappears in the fog.
    SceneEnvironment::FogEnd = 110;
    Quality::ShadowCascades = 2;
    Quality::ShadowResolution = Quality::Resolution::High;
    Quality::ShadowDistance = 40;
    Quality::Samples = 4;
}

void AddRoad(const Ref<SceneObject>& world) {
    const auto surface = MakeTexture("road", 512, [](float u, float v) {
        // Two scales of noise are mixed: 128 waves on 512 pixels change every 4 pixels and give
        // grain, 8 waves change every 64 pixels and give large patches.
        const float grain = 0.8f + 0.2f * Noise(u, v, 128);
        const float patch = 0.9f + 0.1f * Noise(u, v, 8);
        // The distance from the middle, from 0 to 0.5, makes both sides of the road alike. The
        // mesh is 24 wide, so 0.33 is 7.92 units from the middle.
        const float x = std::abs(u - 0.5f);
        if (x > 0.33f)  // the grass beside the road
            return Colour{0.32f * grain, 0.42f * grain * patch, 0.2f * grain, 1};
        // The first part gives the two solid lines at the sides. The middle line exists in one
        // half of the texture only, so repeating it yields dashes: one repetition covers 240 / 20
        // = 12 units, 6 with the line and 6 without.
        const bool isLine = (x > 0.30f && x < 0.31f) || (x < 0.005f && v > 0.5f);
        const float grey = (isLine ? 0.85f : 0.3f) * grain * patch;
        return Colour{grey, grey, grey, 1};
    });
    const auto road = MakeSurface("road", 1, 40, [](float u, float v) {
        // The road starts at z = -20, behind the camera at z = 0, so that its near edge is not in
        // view.
        return Vec3{(u - 0.5f) * 24, 0, v * 240 - 20};
    });
    std::vector<Vec2> repeated;  // the texture is repeated 20 times along the road
    for (const Vec3& uv : road->Uv0()) repeated.push_back({uv.X, uv.Y * 20});
    road->SetUv0(repeated);
    const auto material = CopyMaterial("Materials/Field");
    material->SetMainTexture(surface);
    AddMesh("road", world, {}, road, material)->CastsShadow = false;
}

// The leaves of a tree. All four corners of a leaf are at the same position: the shader moves them apart by
// their second texture coordinate, so that the leaf always faces the camera.
Asset<Mesh> LeafMesh() {
    std::vector<Vec3> positions;
    std::vector<Vec2> uv, spread;
    std::vector<Colour32> tints;
    std::vector<std::uint32_t> triangles;
    for (int i = 0; i < 60; ++i) {
        // 2.4 radians are about 137.5 degrees, the golden angle: successive leaves wind upwards
        // without standing in rows above each other.
        const float angle = static_cast<float>(i) * 2.4f;
        const float height = static_cast<float>(i) / 60;
        // The crown is 0.68 wide at its lowest leaf, widest with 1.5 a little below the middle,
        // and narrow again at the top.
        const float radius = 1.5f * std::sin(std::numbers::pi_v<float> * (0.15f + 0.8f * height));
        const Vec3 centre{radius * std::cos(angle), 2 + 3 * height, radius * std::sin(angle)};
        // Higher leaves are lighter. The last one has height 59 / 60 and gets 238, so the value
        // fits into a byte.
        const auto shade = static_cast<std::uint8_t>(140 + 100 * height);
        // Must be read before the four corners are added. The third leaf starts at 8, and its
        // triangles are 8, 9, 10 and 8, 10, 11.
        const auto first = static_cast<std::uint32_t>(positions.size());
        for (const Vec2 corner : {Vec2{0, 0}, Vec2{0, 1}, Vec2{1, 1}, Vec2{1, 0}}) {
            positions.push_back(centre);
            uv.push_back(corner);
            spread.push_back((corner - Vec2{0.5f, 0.5f}) * 1.7f);
            tints.push_back({shade, shade, shade, 255});
        }
        for (const std::uint32_t index : {0, 1, 2, 0, 2, 3}) triangles.push_back(first + index);
    }
    const auto mesh = Make<Mesh>("leaves");
    mesh->SetPositions(positions);
    mesh->SetUv0(uv);
    mesh->SetUv1(spread);
    mesh->SetColours(tints);
    mesh->SetTriangles(triangles);
    mesh->ComputeBounds();
    // The box was computed from the centres of the leaves. Without this margin for the corners
    // that the shader moves outwards, a tree could be culled while some of its leaves are still in
    // view.
    mesh->Box.Half = mesh->Box.Half + Vec3{1, 1, 1};
    return mesh;
}

void AddTrees(const Ref<SceneObject>& world) {
    const auto leaf = CopyMaterial("Materials/Tree");
    const auto bark = CopyMaterial("Materials/Standard");
    leaf->SetMainTexture(MakeTexture("leaf", 64, [](float u, float v) {
        const float x = u - 0.5f;
        const float y = v - 0.5f;
        const float r = std::sqrt(x * x + y * y);
        // The outline has seven lobes, with a radius from 0.24 to 0.44. It stays below 0.5, so the
        // leaf is not cut off at the edge of the texture.
        const float edge = 0.34f + 0.1f * std::sin(7 * std::atan2(y, x));
        const float shade = 0.6f + 0.6f * Noise(u, v, 8);
        return Colour{0.25f * shade, 0.5f * shade, 0.16f * shade, r < edge ? 1.0f : 0.0f};
    }));
    bark->SetMainColour({0.36f, 0.26f, 0.18f, 1});
    const auto leaves = LeafMesh();
    const auto trunk = MakeSurface("trunk", 8, 1, [](float u, float v) {
        // The trunk narrows from 0.16 to 0.1 and is 3 high. The crown starts at a height of 2, so
        // it hides the upper end.
        const float r = 0.16f - 0.06f * v;
        return Vec3{r * std::cos(-circle * u), 3 * v, r * std::sin(-circle * u)};
    });
    for (int i = 0; i < 12; ++i) {
        // Even trees stand on the left, odd ones on the right and 3 further on. The integer
        // division gives both trees of a pair the same row: i = 4 is at z = 20, i = 5 at z = 23.
        const Vec3 position{i % 2 ? 6.5f : -6.5f, 0, static_cast<float>(6 + 7 * (i / 2) + 3 * (i % 2))};
        const auto tree = AddMesh("tree", world, position, trunk, bark)->Object();
        // All trees share the same meshes, and the different angles make this less obvious.
        tree->SetLocalRotation(Quat::AngleAxis(static_cast<float>(40 * i), Vec3::Up()));
        AddMesh("leaves", tree, {}, leaves, leaf);
    }
}

// ---- Effects

// Draws puffs of smoke behind the car. They are recorded into a command buffer anew in each frame.
class Smoke : public Component {
  public:
    Smoke(const Ref<Camera>& camera, const Ref<SceneObject>& car) : _camera(camera), _car(car) {
        _material->Set("_Dst", 10);
        _material->SetMainTexture(MakeTexture("puff", 64, [](float u, float v) {
            const float x = 2 * u - 1;
            const float y = 2 * v - 1;
            const float r = std::sqrt(x * x + y * y);
            // The opacity reaches 0 at a distance of 1 from the centre, so the corners of the
            // square stay invisible.
            return Colour{1, 1, 1, std::max(0.0f, 1 - r) * (0.6f + 0.6f * Noise(u, v, 6))};
        }));
        // The buffer is attached once and stays attached. LateUpdate changes its content only.
        camera->AfterBlended.push_back(_buffer);
    }
    void LateUpdate() override {
        // Without this, the puffs of earlier frames would stay in the buffer and pile up.
        _buffer->Clear();
        _time += Time::Delta();
        for (int i = 0; i < 10; ++i) {
            // Each puff lives 1 / 0.4 = 2.5 seconds and is a tenth of that older than the one
            // before. At _time = 1, puff 7 has 0.4 + 0.7 = 1.1, so it has begun again and its age
            // is 0.1. The jump is not visible, because a puff is fully transparent at age 1.
            const auto age = static_cast<float>(std::fmod(_time * 0.4 + i * 0.1, 1));  // from 0 to 1
            const Vec3 position = _car->PointToWorld({0.5f + 0.3f * std::sin(static_cast<float>(i) * 2.1f),
                                                      0.3f + 1.1f * age, -2.2f - 3.5f * age});
            const float size = 0.3f + 1.1f * age;
            _block.Clear();
            _block.Set("_TF", Colour{0.95f, 0.95f, 1, 0.75f * (1 - age)});
            // The rotation of the camera turns the square towards the viewer. The square reaches
            // from -1 to 1, so `size` is half its width.
            _buffer->Draw(_square, 0, _material, 0,
                          Mat4::Placement(position, _camera->Object()->Rotation(), {size, size, size}),
                          _block);
        }
    }

  private:
    Ref<Camera> _camera;
    Ref<SceneObject> _car;
    std::shared_ptr<CommandBuffer> _buffer = std::make_shared<CommandBuffer>("smoke");
    Asset<Material> _material = CopyMaterial("Materials/FxPc");
    Asset<Mesh> _square = MakeSurface("square", 1, 1, [](float u, float v) {
        return Vec3{2 * u - 1, 2 * v - 1, 0};
    });
    PropertyBlock _block;
    double _time = 0;
};

// Adds a glowing square at each headlight. The squares are tilted like the front of the car.
void AddHeadlights(const Ref<SceneObject>& car) {
    const auto glow = CopyMaterial("Materials/FxAdd");
    glow->Set("_Cull", 0);
    glow->SetMainTexture(MakeTexture("glow", 64, [](float u, float v) {
        const float x = 2 * u - 1;
        const float y = 2 * v - 1;
        const float light = std::max(0.0f, 1 - std::sqrt(x * x + y * y));
        // Squaring concentrates the light in the centre: halfway to the edge, 0.5 becomes 0.25.
        return Colour{1, 0.93f, 0.75f, light * light};
    }));
    const auto square = MakeSurface("lamp", 1, 1, [](float u, float v) {
        return Vec3{0.5f * u - 0.25f, 0.5f * v - 0.25f, 0};
    });
    for (const float x : {-0.58f, 0.58f}) {
        const auto lamp = AddMesh("lamp", car, {x, 0.56f, 1.95f}, square, glow);
        lamp->Object()->SetLocalRotation(Quat::AngleAxis(-45, Vec3::Right()));
        lamp->CastsShadow = false;
    }
}

// ---- Sound

// Plays the sound of an idling engine. A filter computes its samples.
void StartEngine(const Ref<SceneObject>& car) {
    constexpr int rate = 48000;
    const auto engine = car->Add<SoundSource>();
    // The clip is one second of silence that loops, so the source goes on playing. What is heard
    // is what the filter writes over it.
    engine->Clip = Make<SoundClip>("engine", SoundData::Silence(rate, 1, rate));
    engine->Loops = engine->IsInSpace = true;
    engine->Volume = 0.5f;
    // `turn` is kept between calls, so the wave continues where the last block of samples ended
    // and does not click.
    engine->SetFilter([turn = 0.0f](std::span<float> samples, int channels) mutable {
        for (std::size_t i = 0; i < samples.size(); ++i) {
            // The samples of the channels alternate, so time advances at the first channel only.
            // Otherwise, stereo would double the pitch.
            if (i % static_cast<std::size_t>(channels) == 0) turn = std::fmod(turn + 28.0f / rate, 1.0f);
            // There are four beats in a turn, 112 per second: turn = 0.3 gives 1.2 and thus beat =
            // 0.2. A beat has faded to almost nothing when the next one starts.
            const float beat = std::fmod(4 * turn, 1.0f);
            samples[i] =
                0.5f * std::exp(-6 * beat) * std::sin(circle * 3 * beat) + 0.1f * std::sin(circle * turn);
        }
    });
    engine->Play();
}

}  // namespace

void BuildShowcase() {
    const auto world = SceneObject::Create("world");
    AddLightAndFog();
    AddRoad(world);
    AddTrees(world);
    const auto car = AddCar(world);
    AddHeadlights(car);
    StartEngine(car);
    const auto camera = SceneObject::Create("camera", world)->Add<Camera>();
    camera->Object()->SetPosition({-1.6f, 1.9f, 0});
    camera->Object()->SetRotation(Quat::LookRotation({0.13f, -0.17f, 1}));
    // Things that vanish in the fog blend into the background only if both have the same colour.
    camera->ClearColour = SceneEnvironment::FogColour;
    Camera::SetMain(camera);
    // The engine is a sound in space, so it is heard from the position of the camera.
    camera->Object()->Add<Listener>();
    world->Add<Smoke>(camera, car);
    BuildMenu();
}

}  // namespace Velmora::Demo
