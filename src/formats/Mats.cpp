/*
 * Supplies materials to the rest of the program and translates blend settings of the effect files
 * into shader properties. Most functions go through Copy, which gives each caller a material of
 * its own. FxMesh instead keeps a cache for the life of the process. Both Fx and FxMesh set their
 * blending through SetBlending, which converts the factors with D3dBlend, and that depends on the
 * switch in DstAlphaRaw.
 */
#include "formats/Mats.h"

#include <map>
#include <optional>
#include <tuple>

#include "base/Log.h"
#include "data/StartWords.h"
#include "platform/assets/Resources.h"

namespace Velmora::World {

using namespace Platform;

// The start word is read at the first call. A later change through the reference affects only
// conversions after it: materials store converted numbers, so those that FxMesh already shares
// keep their old blending.
bool& Mats::DstAlphaRaw() {
    static bool isRaw = StartWords::Has("-fxdstalpha");
    return isRaw;
}

namespace {

// These are numbers before D3dBlend converts them, so compare them with `src` and `dst` as they
// come from the files.
constexpr int one = 2, invSrcAlpha = 6;  // blend factors of the effect files

void SetBlending(Material& material, int src, int dst, int operation) {
    material.Set("_Src", static_cast<float>(Mats::D3dBlend(src)));
    material.Set("_Dst", static_cast<float>(Mats::D3dBlend(dst)));
    material.Set("_Op", static_cast<float>(operation));
    // Fog makes ordinary transparent effects look like the fog. All others must become black in it, because
    // they change the colour behind them, which already contains the fog.
    material.Set("_FogBlack", dst == invSrcAlpha ? 0.0f : 1.0f);
}

}  // namespace

Mats::MaterialAsset Mats::LoadBase(const std::string& name) {
    const auto base = Resources::Load<Material>("Materials/" + name);
    if (!base) Log::Error("missing material Resources/Materials/" + name + " (run BuildScript.Setup)");
    return base;
}

Mats::MaterialAsset Mats::Copy(const char* name) {
    if (const auto base = LoadBase(name)) return Make<Material>(*base);
    // The white shader is made once, at the first missing base, but each call still returns a new
    // material.
    static const auto white = Make<Shader>("White", "pixel\nvec4 Pixel() { return vec4(1.0); }");
    return Make<Material>(white);
}

Mats::MaterialAsset Mats::CarPaint() {
    const auto paint = Copy("CarPaint");
    paint->IsInstanced = true;
    return paint;
}

Mats::MaterialAsset Mats::CarGlass() {
    // Does not use LoadBase or Copy, so a missing base causes neither the error message nor the
    // white replacement here.
    const auto base = Resources::Load<Material>("Materials/CarGlass");
    return base ? Make<Material>(*base) : nullptr;
}

Mats::MaterialAsset Mats::FxMesh(int src, int dst, bool cull, bool legacyMask,
                                 const Asset<Texture>& texture) {
    static const auto shader = Resources::Load<Shader>("Velmora/FxMesh");
    static std::map<std::tuple<int, int, bool, bool, std::uint64_t>, MaterialAsset> shared;
    if (!shader) return nullptr;
    // The key must contain each argument that changes the material, or different effects would get
    // the same one. Entries are never removed.
    MaterialAsset& material = shared[{src, dst, cull, legacyMask, texture.Id()}];
    if (material) return material;
    constexpr float allChannels = 15, noAlpha = 14, back = 2;
    material = Make<Material>(shader);
    material->Name = "fxshare";
    material->IsInstanced = true;
    material->SetMainTexture(texture);
    SetBlending(*material, src, dst, 0);
    material->Set("_Cull", cull ? back : 0.0f);
    material->Set("_Mask", legacyMask ? noAlpha : allChannels);
    return material;
}

Mats::MaterialAsset Mats::Fx(int flags, int src, int dst) {
    static const auto base = Resources::Load<Material>("Materials/Fx");
    constexpr int ownBlending = 0x80;
    if (!(flags & ownBlending) || !base) return dst == one ? FxAdd() : FxAlpha();
    const auto material = Make<Material>(*base);
    const int operation = flags & 15;
    // Operations 2 to 5 become 1 to 4, and others become 0. For example, flags 0x83 give operation
    // 3, which is stored as 2.
    SetBlending(*material, src, dst, operation >= 2 && operation <= 5 ? operation - 1 : 0);
    return material;
}

// The factor is the index in the table, so 6 gives 10 and 5 gives 5. Numbers outside 1 to 11 count
// as one. Factors 7 and 8 normally become 1 and 0, as if destination alpha were 1. In raw mode
// they stay as they are, because the shaders use the same numbers for them.
int Mats::D3dBlend(int d) {
    constexpr int codes[] = {1, 0, 1, 3, 6, 5, 10, 1, 0, 2, 4, 9};
    if (d < 1 || d > 11) return 1;
    if (DstAlphaRaw() && (d == 7 || d == 8)) return d;
    return codes[d];
}

}  // namespace Velmora::World
