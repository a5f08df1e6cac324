#include "car/paint/CarCubes.h"

#include "base/Forever.h"
#include "base/ReadOnce.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "world/light/PcLook.h"

namespace Velmora::World {

using namespace Platform;

static constexpr const char *around = "static", *sunny = "car_sun";
static constexpr const char* faces[] = {"px", "nx", "py", "ny", "pz", "nz"};

static std::string PathOf(const std::string& name, const std::string& face) {
    return "cubemap/" + name + "_" + face + ".png";
}

void CarCubes::Fetch() {
    for (const char* name : {around, sunny})
        for (const char* face : faces) GameData::FetchPng(PathOf(name, face));
}

CarCubes::Cube CarCubes::Load(const std::string& name) {
    const auto first = GameData::PngOrThrow(PathOf(name, faces[0]));
    if (!first) return nullptr;
    const int edge = first->Width();
    const auto cube = Make<Cubemap>(edge);
    int layer = 0;
    for (const char* face : faces) {
        const auto from = GameData::PngOrThrow(PathOf(name, face));
        const std::span<Colour32> into = cube->Pixels(layer++);
        if (!from || from->Width() != edge || from->Height() != edge) continue;
        const std::span<const Colour32> pixels = from->Pixels();
        const auto length = static_cast<std::size_t>(edge);
        for (std::size_t row = 0; row < length; ++row)
            std::ranges::copy(pixels.subspan((length - 1 - row) * length, length),
                              into.subspan(row * length).begin());
    }
    cube->Upload();
    return cube;
}

CarCubes::Cube CarCubes::Known(const std::string& name) {
    static auto& cubes = Forever<ReadOnce<Cube>>("cars: cubemap ");
    return cubes.Get(name, [&name] { return Load(name); });
}

CarCubes::Cube CarCubes::Env() { return Known(around); }

CarCubes::Cube CarCubes::Sun() { return Known(sunny); }

Mat4 CarCubes::SunRotation() {
    return Mat4::Placement({}, Quat::FromTo(-Normalised(PcLook::SunDirGame), Vec3::Up()), Vec3::One());
}

void CarCubes::Light(Material& material, float envFactor, const Colour& sunColour) {
    if (const Cube env = Env()) material.Set("_EnvCube", Asset<Texture>(env));
    if (const Cube sun = Sun()) material.Set("_SunCube", Asset<Texture>(sun));
    const Vec3 way = GameData::ToEngine(PcLook::SunDirGame);
    material.Set("_EnvFactor", envFactor);
    material.Set("_SunColor", sunColour);
    material.Set("_SunDiffuse", PcLook::SunDiffuse);
    material.Set("_Ambient", PcLook::Ambient);
    material.Set("_SunDir", Vec4{way.X, way.Y, way.Z, 0});
    material.Set("_SunRot", SunRotation());
}

Asset<Material> CarCubes::Paint(const Asset<Texture>& tex, float cutoff) {
    const auto material = Mats::CarPaint();
    material->SetMainTexture(tex);
    Light(*material, 1, Colour::White());
    material->Set("_Cutoff", cutoff);
    return material;
}

}  // namespace Velmora::World
