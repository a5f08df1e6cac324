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
            // The sides turn from sky to ground at half their height; +y is all sky, -y all ground.
            const bool isSky = face == 2 || (face != 3 && i < pixels.size() / 2);
            pixels[i] = isSky ? Colour32{190, 212, 235, 255} : Colour32{70, 74, 66, 255};
        }
    }
    cube->Upload();
    return cube;
}

void ReflectSky(const Asset<Material>& look, const Colour& paint, float gloss, const Vec3& sunlight) {
    static const auto sky = SkyCube();
    look->SetMainTexture(Paint("paint", 4, [&](float, float) {
        return Colour{paint.R, paint.G, paint.B, gloss};
    }));
    look->Set("_EnvCube", sky);
    look->Set("_EnvFactor", 0.8f);
    look->Set("_SunDiffuse", Colour{0.9f, 0.85f, 0.75f, 1});
    look->Set("_Ambient", Colour{0.45f, 0.48f, 0.55f, 1});
    look->Set("_SunDir", Vec4{sunlight.X, sunlight.Y, sunlight.Z, 0});
}

// A rounded hull: u runs around it from one sill over the roof to the other, v from tail to nose.
Asset<Mesh> Hull(const char* name, float tail, float nose, float width, float low, float (*height)(float)) {
    return Surface(name, 24, 32, [=](float u, float v) {
        const float turn = std::numbers::pi_v<float> * (1 - u), end = std::pow(std::abs(2 * v - 1), 6.0f);
        const auto rounded = [](float part) { return std::copysign(std::pow(std::abs(part), 0.45f), part); };
        const float top = low + (height(v) - low) * (1 - end), half = width / 2 * (1 - 0.12f * end);
        return Vec3{half * rounded(std::cos(turn)), low + (top - low) * rounded(std::sin(turn)),
                    tail + (nose - tail) * v};
    });
}

}  // namespace

CarModel MakeCar(const Ref<SceneObject>& parent, const Vec3& sunlight) {
    const auto car = SceneObject::Create("car", parent);
    const auto paint = Look("Materials/CarPaint"), glass = Look("Materials/CarGlass"),
               tyre = Look("Materials/CarPaint");
    ReflectSky(paint, {0.62f, 0.03f, 0.06f, 1}, 0.5f, sunlight);
    ReflectSky(glass, {0.08f, 0.1f, 0.13f, 1}, 0.75f, sunlight);
    ReflectSky(tyre, {0.08f, 0.08f, 0.09f, 1}, 0.1f, sunlight);
    Show("body", car, {}, Hull("body", -2.1f, 2.1f, 1.8f, 0.28f, [](float v) { return 0.95f - 0.12f * v; }),
         paint);
    Show("cabin", car, {},
         Hull("cabin", -1.5f, 0.9f, 1.45f, 0.85f, [](float v) { return 1.42f - 0.1f * v * v; }), glass);
    Show("roof", car, {}, Hull("roof", -1.1f, 0.35f, 1.2f, 1.33f, [](float) { return 1.43f; }), paint);
    const auto wheel = Surface("wheel", 24, 4, [](float u, float v) {
        static constexpr float rims[][2] = {
            {0.12f, 0}, {0.12f, 0.3f}, {0.08f, 0.34f}, {-0.08f, 0.34f}, {-0.12f, 0}};
        const auto& rim = rims[static_cast<int>(v * 4 + 0.5f)];
        return Vec3{rim[0], rim[1] * std::cos(circle * u), rim[1] * std::sin(circle * u)};
    });
    CarModel made{car, {}};
    for (const float z : {1.35f, -1.3f})
        for (const float x : {-0.84f, 0.84f})
            made.Wheels.push_back(Show("wheel", car, {x, 0.34f, z}, wheel, tyre)->Object());
    return made;
}

}  // namespace Velmora::Demo
