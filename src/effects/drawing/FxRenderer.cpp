// Frames, materials and single draws of the renderer.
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

FxRenderer::FxRenderer() : _commands(std::make_shared<CommandBuffer>("FxPc")) {
    // Room for 4 * 8012 = 32048 vertices, so the list does not have to grow up to that number.
    _vertices.reserve(4 * MostParticles);
}

void FxRenderer::BeginFrame(Camera& camera) {
    // The command buffer is attached only when the camera changes. Doing it in each frame would
    // add it again and draw everything several times.
    if (_camera != Ref<Camera>(&camera)) {
        Release();
        _camera = &camera;
        camera.AfterBlended.push_back(_commands);
    }
    Cam.CopyFrom(camera);
    ParticleLayers.clear();
    Meshes.clear();
    _subMeshes.clear();
    // The camera keeps a pointer to this same buffer, so it is emptied and refilled but not
    // replaced.
    _commands->Clear();
}

void FxRenderer::Release() {
    // Without a camera there is nothing to detach, so a second call does nothing.
    if (_camera) std::erase(_camera->AfterBlended, _commands);
    _camera = nullptr;
}

void FxRenderer::Record(const MeshAsset& mesh, std::size_t subMesh, const MaterialAsset& material,
                        std::span<const Mat4> toWorld, int slices, float alphaReference) {
    // A count of 0 or 1 becomes 0, which marks a texture without slices; 8 stays 8.
    _inputs.Set(Input::Slices, slices >= 2 ? static_cast<float>(slices) : 0);
    _inputs.Set(Input::AlphaReference, alphaReference);
    _commands->Draw(mesh, subMesh, material, 0, toWorld, _inputs);
    // Optional inputs such as Ground and Tint would otherwise carry over into the next draw.
    _inputs.Clear();
}

void FxRenderer::DrawQuads(const MeshAsset& mesh, const Asset<Platform::Texture>& texture, int source,
                           int destination, float alphaReference, const Vec4& ground) {
    const MaterialAsset state = StateMaterial(true, source, destination, 1, Cull::Off, false);
    if (!state) return;
    _inputs.Set(Input::MainTexture, texture ? texture : Asset<Platform::Texture>(Texture2D::White()));
    _inputs.Set(Input::Ground, ground);
    // Smoke has the colour of the day's light. Additive effects shine by themselves.
    if (destination != One) _inputs.Set(Input::Tint, Material::Global().Get("_KqEnvWeather").Colour());
    // The corners of the squares are in engine space already, so they need no transformation.
    const Mat4 identity;
    // The shader compares alpha from 0 to 1: a reference of 51 becomes 51 / 255 = 0.2.
    Record(mesh, 0, state, {&identity, 1}, 0, alphaReference / 255);
}

// ---- Materials

FxRenderer::MaterialAsset FxRenderer::StateMaterial(bool blends, int source, int destination, int operation,
                                                    Cull cull, bool writesDepth) {
    static std::map<std::tuple<bool, int, int, int, Cull, bool, bool>, MaterialAsset> states;
    // DstAlphaRaw is part of the key, so that changing the switch leads to other materials and not
    // to those made under the old setting.
    const std::tuple key(blends, source, destination, operation, cull, writesDepth, Mats::DstAlphaRaw());
    // An entry whose material has become null is not used; the code below makes a new one in its
    // place.
    if (const auto known = states.find(key); known != states.end() && known->second) return known->second;
    const auto base = Resources::Load<Material>("Materials/FxPc");
    // A failure is not stored, so the next call tries to load the material again.
    if (!base) return {};
    const auto state = Make<Material>(*base);
    state->Set("_Src", blends ? Mats::D3dBlend(source) : 1);
    state->Set("_Dst", blends ? Mats::D3dBlend(destination) : 0);
    // Operations 2 to 5 become 1 to 4. All other values, including 1, become 0.
    state->Set("_Op", operation >= 2 && operation <= 5 ? operation - 1 : 0);
    state->Set("_Cull", static_cast<int>(cull));
    state->Set("_ZW", writesDepth ? 1 : 0);
    return states[key] = state;
}

// Keeps one copy of the state's material for each texture, so draws with equal state and texture
// share a material. `state` must not be null, because it is copied without a check.
FxRenderer::MaterialAsset FxRenderer::TexturedMaterial(const MaterialAsset& state,
                                                       const Asset<Platform::Texture>& texture) {
    static std::map<std::pair<std::uint64_t, std::uint64_t>, MaterialAsset> materials;
    // This adds an empty entry if there is none. The reference lets the code below fill it in
    // place.
    MaterialAsset& material = materials[{state.Id(), texture.Id()}];
    if (material) return material;
    material = Make<Material>(*state);
    material->Name = "fxpc";
    material->SetMainTexture(texture);
    material->IsInstanced = true;
    return material;
}

// The comparison ignores case and accepts a match anywhere in the name. An empty text in TestSkip
// matches every name.
bool FxRenderer::IsSkipped(std::string_view name) {
    return std::ranges::any_of(TestSkip, [&](const std::string& part) {
        return ToLower(name).find(ToLower(part)) != std::string::npos;
    });
}

}  // namespace Velmora::World::FxPcSys
