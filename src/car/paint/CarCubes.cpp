/*
 * Loads two cubemaps from six PNG images each and sets them, together with the sun's direction and
 * colours, on the materials of cars. FetchImages requests all twelve images ahead of time. Env and
 * Sun go through LoadOnce to Load, which puts the faces together. Paint creates a material and
 * leaves its lighting to SetLight, which also serves materials made elsewhere.
 */
#include "car/paint/CarCubes.h"

#include "base/Forever.h"
#include "base/ReadOnce.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "world/light/PcLook.h"

namespace Velmora::World {

using namespace Platform;

static constexpr const char* surroundings = "static";
static constexpr const char* sunOnly = "car_sun";
// The order matters: Load numbers the layers of the cubemap by it, from 0 for "px" to 5 for "nz".
static constexpr const char* faces[] = {"px", "nx", "py", "ny", "pz", "nz"};

// "static" and "px" give "cubemap/static_px.png". FetchImages and Load both build their paths
// here, so that what is fetched is what is loaded.
static std::string PathOf(const std::string& name, const std::string& face) {
    return "cubemap/" + name + "_" + face + ".png";
}

void CarCubes::FetchImages() {
    for (const char* name : {surroundings, sunOnly})
        for (const char* face : faces) GameData::FetchPng(PathOf(name, face));
}

CarCubes::Cube CarCubes::Load(const std::string& name) {
    // The first face sets the edge length for all six, so without it there is no cubemap, even if
    // the other faces exist.
    const auto first = GameData::PngOrThrow(PathOf(name, faces[0]));
    if (!first) return nullptr;
    const int edge = first->Width();
    const auto cube = Make<Cubemap>(edge);
    int layer = 0;
    for (const char* face : faces) {
        const auto image = GameData::PngOrThrow(PathOf(name, face));
        const std::span<Colour32> target = cube->Pixels(layer++);
        // A missing face or one of another size is left out. The layer has already been counted
        // up, so the later faces still land in their own places.
        if (!image || image->Width() != edge || image->Height() != edge) continue;
        // The first row of a cubemap's face is its top row, that of a texture its bottom row.
        const std::span<const Colour32> source = image->Pixels();
        const auto length = static_cast<std::size_t>(edge);
        // Copies the rows in reverse order: with an edge of 4, target row 0 takes source row 3,
        // and target row 3 takes source row 0.
        for (std::size_t row = 0; row < length; ++row)
            std::ranges::copy(source.subspan((length - 1 - row) * length, length),
                              target.subspan(row * length).begin());
    }
    cube->Upload();
    return cube;
}

CarCubes::Cube CarCubes::LoadOnce(const std::string& name) {
    static auto& cubes = Forever<ReadOnce<Cube>>("cars: cubemap ");
    return cubes.Get(name, [&name] { return Load(name); });
}

CarCubes::Cube CarCubes::Env() { return LoadOnce(surroundings); }

CarCubes::Cube CarCubes::Sun() { return LoadOnce(sunOnly); }

Mat4 CarCubes::SunRotation() {
    // SunDirGame is the direction in which the light travels, so it is negated to point to the
    // sun.
    return Mat4::Placement({}, Quat::FromTo(-Normalised(PcLook::SunDirGame), Vec3::Up()), Vec3::One());
}

void CarCubes::SetLight(Material& material, float envFactor, const Colour& sunColour) {
    // Without a cubemap the property is not touched, and the material keeps what it had.
    if (const Cube env = Env()) material.Set("_EnvCube", Asset<Texture>(env));
    if (const Cube sun = Sun()) material.Set("_SunCube", Asset<Texture>(sun));
    const Vec3 sunlight = GameData::ToEngine(PcLook::SunDirGame);  // the direction in which it shines
    material.Set("_EnvFactor", envFactor);
    material.Set("_SunColor", sunColour);
    material.Set("_SunDiffuse", PcLook::SunDiffuse);
    material.Set("_Ambient", PcLook::Ambient);
    material.Set("_SunDir", Vec4{sunlight.X, sunlight.Y, sunlight.Z, 0});
    // Built from the direction in game space, unlike _SunDir, which has been converted to engine
    // space.
    material.Set("_SunRot", SunRotation());
}

Asset<Material> CarCubes::Paint(const Asset<Texture>& texture, float cutoff) {
    const auto material = Mats::CarPaint();
    material->SetMainTexture(texture);
    SetLight(*material, 1, Colour::White());
    material->Set("_Cutoff", cutoff);
    // No alpha lies below a cutoff of 0, so such a paint drops no pixels and keeps the order it
    // was created with.
    if (cutoff > 0) material->Order = Material::CutoutOrder;
    return material;
}

}  // namespace Velmora::World
