#include "standins/showcase/Car.h"

#include <cmath>
#include <numbers>

#include "standins/showcase/Shapes.h"

namespace Velmora::Demo {

namespace {

constexpr float circle = 2 * std::numbers::pi_v<float>;

Asset<Cubemap> SkyCube() {
    const auto cube = Make<Cubemap>(32);
    for (int face = 0; face < 6; ++face) {
        const auto pixels = cube->Pixels(face);
        for (std::size_t i = 0; i < pixels.size(); ++i) {
            // Face 2 looks up and shows only the sky, face 3 looks down and shows only the ground. On the
            // other faces, the horizon is in the middle.
            const bool isSky = face == 2 || (face != 3 && i < pixels.size() / 2);
            pixels[i] = isSky ? Colour32{190, 212, 235, 255} : Colour32{70, 74, 66, 255};
        }
    }
    cube->Upload();
    return cube;
}

// Gives the material a colour, and lets it reflect the sky and the sun.
void SetPaint(const Asset<Material>& material, const Colour& paint, float gloss, const Vec3& sunlight) {
    static const auto sky = SkyCube();
    material->SetMainTexture(MakeTexture("paint", 4, [&](float, float) {
        return Colour{paint.R, paint.G, paint.B, gloss};
    }));
    material->Set("_EnvCube", sky);
    material->Set("_EnvFactor", 0.8f);
    material->Set("_SunDiffuse", Colour{0.9f, 0.85f, 0.75f, 1});
    material->Set("_Ambient", Colour{0.45f, 0.48f, 0.55f, 1});
    material->Set("_SunDir", Vec4{sunlight.X, sunlight.Y, sunlight.Z, 0});
}

// A rounded part of the car's body. Its surface runs from the left to the right over the top (u), and from
// the rear to the front (v). height(v) is its upper edge.
Asset<Mesh> Hull(const char* name, float tail, float nose, float width, float low, float (*height)(float)) {
    return MakeSurface(name, 24, 32, [=](float u, float v) {
        const float angle = std::numbers::pi_v<float> * (1 - u);
        // Is 0 along most of the car, and rises to 1 at its front and rear, where the body becomes lower and
        // narrower.
        const float end = std::pow(std::abs(2 * v - 1), 6.0f);
        const auto rounded = [](float part) { return std::copysign(std::pow(std::abs(part), 0.45f), part); };
        const float top = low + (height(v) - low) * (1 - end);
        const float halfWidth = width / 2 * (1 - 0.12f * end);
        return Vec3{halfWidth * rounded(std::cos(angle)), low + (top - low) * rounded(std::sin(angle)),
                    tail + (nose - tail) * v};
    });
}

}  // namespace

CarModel MakeCar(const Ref<SceneObject>& parent, const Vec3& sunlight) {
    const auto car = SceneObject::Create("car", parent);
    const auto paint = CopyMaterial("Materials/CarPaint");
    const auto glass = CopyMaterial("Materials/CarGlass");
    const auto tyre = CopyMaterial("Materials/CarPaint");
    SetPaint(paint, {0.62f, 0.03f, 0.06f, 1}, 0.5f, sunlight);
    SetPaint(glass, {0.08f, 0.1f, 0.13f, 1}, 0.75f, sunlight);
    SetPaint(tyre, {0.08f, 0.08f, 0.09f, 1}, 0.1f, sunlight);
    AddMesh("body", car, {},
            Hull("body", -2.1f, 2.1f, 1.8f, 0.28f, [](float v) { return 0.95f - 0.12f * v; }), paint);
    AddMesh("cabin", car, {},
            Hull("cabin", -1.5f, 0.9f, 1.45f, 0.85f, [](float v) { return 1.42f - 0.1f * v * v; }), glass);
    AddMesh("roof", car, {}, Hull("roof", -1.1f, 0.35f, 1.2f, 1.33f, [](float) { return 1.43f; }), paint);
    const auto wheel = MakeSurface("wheel", 24, 4, [](float u, float v) {
        // Points of the wheel's profile: the distance from the middle along the axle, and the radius.
        static constexpr float profile[][2] = {
            {0.12f, 0}, {0.12f, 0.3f}, {0.08f, 0.34f}, {-0.08f, 0.34f}, {-0.12f, 0}};
        const auto& [x, radius] = profile[static_cast<int>(v * 4 + 0.5f)];
        return Vec3{x, radius * std::cos(circle * u), radius * std::sin(circle * u)};
    });
    CarModel made{car, {}};
    for (const float z : {1.35f, -1.3f})
        for (const float x : {-0.84f, 0.84f})
            made.Wheels.push_back(AddMesh("wheel", car, {x, 0.34f, z}, wheel, tyre)->Object());
    return made;
}

}  // namespace Velmora::Demo
