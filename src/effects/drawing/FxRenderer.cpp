// The renderer's frame, its materials and its textures.
#include "effects/drawing/FxRenderer.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "base/Errors.h"
#include "base/Text.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "platform/assets/Resources.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

FxRenderer::FxRenderer() : _cb(std::make_shared<CommandBuffer>("FxPc")) { _v.reserve(4 * Ring); }

void FxRenderer::BeginFrame(Camera& camera) {
    if (_cam != Ref<Camera>(&camera)) {
        Release();
        _cam = &camera;
        camera.AfterBlended.push_back(_cb);
    }
    Cam.Set(camera);
    List54.clear();
    Meshes.clear();
    _subs.clear();
    _cb->Clear();
}

void FxRenderer::Release() {
    if (_cam) std::erase(_cam->AfterBlended, _cb);
    _cam = nullptr;
}

// The block holds what else there is to say.
void FxRenderer::Record(const MeshAsset& mesh, std::size_t subMesh, const MaterialAsset& material,
                        std::span<const Mat4> places, int depth, float alphaReference) {
    _mpb.Set(VolDepth, depth >= 2 ? static_cast<float>(depth) : 0);
    _mpb.Set(ARef, alphaReference);
    _cb->Draw(mesh, subMesh, material, 0, places, _mpb);
    _mpb.Clear();
}

void FxRenderer::DrawBuiltin(const MeshAsset& mesh, const Asset<Platform::Texture>& texture, int src, int dst,
                             float alphaReference, const Vec4& floor) {
    const MaterialAsset state = Mat(true, src, dst, 1, Cull::Off, false);
    if (!state) return;
    _mpb.Set(MainTex, texture ? texture : Asset<Platform::Texture>(Texture2D::White()));
    _mpb.Set(Floor, floor);
    // What covers others shows the time of day; what adds light shines by itself.
    constexpr int one = 2;
    if (dst != one) _mpb.Set(TF, Material::Global().Get("_KqEnvWeather").Colour());
    const Mat4 place;
    Record(mesh, 0, state, {&place, 1}, 0, alphaReference / 255);
}

// ---- Materials

int FxRenderer::D3dOp(int o) { return o >= 2 && o <= 5 ? o - 1 : 0; }

FxRenderer::MaterialAsset FxRenderer::Mat(bool blendOn, int src, int dst, int op, Cull cull,
                                          bool writesDepth) {
    static std::map<std::tuple<bool, int, int, int, Cull, bool, bool>, MaterialAsset> states;
    const std::tuple key(blendOn, src, dst, op, cull, writesDepth, Mats::DstAlphaRaw());
    if (const auto known = states.find(key); known != states.end() && known->second) return known->second;
    const auto base = Resources::Load<Material>("Materials/FxPc");
    if (!base) return {};
    const auto state = Make<Material>(*base);
    state->Set("_Src", blendOn ? Mats::D3dBlend(src) : 1);
    state->Set("_Dst", blendOn ? Mats::D3dBlend(dst) : 0);
    state->Set("_Op", D3dOp(op));
    state->Set("_Cull", static_cast<int>(cull));
    state->Set("_ZW", writesDepth ? 1 : 0);
    return states[key] = state;
}

FxRenderer::MaterialAsset FxRenderer::MatTex(const MaterialAsset& state,
                                             const Asset<Platform::Texture>& texture) {
    static std::map<std::pair<std::uint64_t, std::uint64_t>, MaterialAsset> textured;
    MaterialAsset& material = textured[{state.Id(), texture.Id()}];
    if (material) return material;
    material = Make<Material>(*state);
    material->Name = "fxpc";
    material->SetMainTexture(texture);
    material->IsInstanced = true;
    return material;
}

bool FxRenderer::Skipped(std::string_view name) {
    return std::ranges::any_of(TestSkip, [&](const std::string& part) {
        return ToLower(name).find(ToLower(part)) != std::string::npos;
    });
}

}  // namespace Velmora::World::FxPcSys
