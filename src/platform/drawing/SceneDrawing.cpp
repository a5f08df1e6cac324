#include "platform/drawing/SceneDrawing.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "platform/core/Time.h"
#include "platform/device/Device.h"
#include "platform/drawing/Quality.h"
#include "platform/drawing/SceneEnvironment.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

SceneDrawing& SceneDrawing::Get() {
    static SceneDrawing drawing;
    return drawing;
}

void SceneDrawing::CloseGaps() {
    if (!std::exchange(HasGaps, false)) return;
    std::erase(Renderers, nullptr);
    for (std::size_t i = 0; i < Renderers.size(); ++i) Renderers[i]->_place = i;
}

void SceneDrawing::DrawCameras() {
    CloseGaps();
    if (!std::ranges::is_sorted(Cameras, {}, &Camera::Depth))
        std::ranges::stable_sort(Cameras, {}, &Camera::Depth);
    _cameras.assign(Cameras.begin(), Cameras.end());  // a callback may add some or turn them off
    for (const Ref<Camera>& camera : _cameras)
        if (camera && camera->IsOn()) Scene::CallAndLogErrors("camera", [&] { DrawCamera(*camera); });
}

void SceneDrawing::DrawCamera(Camera& camera) {
    Scene::CallAndLogErrors("before culling", [&] { Camera::PreCull()(camera); });
    Gather(camera);
    GatherCasters(camera);
    _effects.clear();
    camera.Object()->ForEachComponent<PostEffect>([&](PostEffect& effect) {
        if (effect.IsOn()) _effects.emplace_back(&effect);
    });

    Drawing& drawing = Drawing::Current();
    const Asset<RenderTexture> picture = _effects.empty() ? camera.Target : NewSource(camera);
    drawing.Begin(camera, picture, _casters);
    drawing.DrawMeshes(_sorted);
    for (std::size_t i = 0; i < camera.AfterBlended.size(); ++i) DrawCommands(*camera.AfterBlended[i]);
    if (Canvases) Canvases(camera);
    if (!_effects.empty()) ApplyEffects(camera, picture);
    Scene::CallAndLogErrors("after a camera", [&] { Camera::PostRender()(camera); });
}

Asset<RenderTexture> SceneDrawing::NewSource(const Camera& camera) {
    const PixelSize size = camera.TargetSize();
    const bool isHdr = camera.IsHdr && Device::HasHalfFloatTargets;
    return RenderTexture::Temporary(size.Width, size.Height,
                                    isHdr ? TextureFormat::HalfRgba : TextureFormat::Rgba8);
}

// Each effect draws into the source of the next one, the last one into the camera's target.
void SceneDrawing::ApplyEffects(const Camera& camera, Asset<RenderTexture> source) {
    for (std::size_t i = 0; i < _effects.size(); ++i) {
        const Asset<RenderTexture> target = i + 1 < _effects.size() ? NewSource(camera) : camera.Target;
        bool isDone = false;
        if (_effects[i])
            Scene::CallAndLogErrors("post-effect", [&] {
                _effects[i]->Apply(source, target);
                isDone = true;
            });
        if (!isDone) Drawing::Current().Copy(source, target);
        source = target;
    }
}

// ---- What a camera sees

void SceneDrawing::Add(std::vector<MeshDraw>& list, const MeshRenderer& renderer) {
    Mesh& shape = *renderer.Shape;
    const std::span place(&renderer.Object()->ToWorld(), 1);
    const auto& materials = renderer.Materials;
    for (std::size_t i = 0; i < shape.SubMeshes().size(); ++i) {
        if (materials.empty() || (materials.size() > 1 && i >= materials.size())) return;
        const Asset<Material>& material = materials[materials.size() > 1 ? i : 0];
        if (!material) continue;
        list.push_back({.Shape = &shape,
                        .SubMesh = i,
                        .Material = &*material,
                        .Places = place,
                        .Block = renderer.Block ? &*renderer.Block : nullptr,
                        .ReceivesShadow = renderer.ReceivesShadow});
    }
}

// Rises with the number.
static std::uint32_t Rising(float number) {
    const auto bits = std::bit_cast<std::uint32_t>(number);
    return bits >> 31 ? ~bits : bits | 0x8000'0000;
}

// What is solid covers what lies behind it, so the near comes first, but only roughly: equal looks and meshes
// that stand together are drawn together. What is blended comes strictly from far to near.
SceneDrawing::Key SceneDrawing::KeyOf(const MeshDraw& draw, float distance, std::size_t number) {
    constexpr int lastSolid = 2500;
    const int order = draw.Material->Order;
    const auto first = static_cast<std::uint64_t>(std::clamp(order, -0x8000, 0x7FFF) + 0x8000) << 48;
    if (order > lastSolid) return {first, Rising(-distance), number};
    const std::uint64_t range = Rising(distance) >> 24;  // each reaches four times as far
    constexpr std::uint64_t lookBits = (1ull << 40) - 1;
    return {first | range << 40 | (draw.Material->Id() & lookBits), draw.Shape->Id() << 32 | Rising(distance),
            number};
}

void SceneDrawing::Gather(const Camera& camera) {
    const std::array<Plane, 6> planes = camera.FrustumPlanes();
    const Ref<SceneObject> eye = camera.Object();
    const Vec3 position = eye->Position(), forward = eye->Forward();
    _found.clear();
    _keys.clear();
    for (MeshRenderer* renderer : Renderers) {
        if (!renderer || !renderer->Exists() || !renderer->Shape) continue;
        const SceneObject& object = *renderer->Object();
        if (!(camera.LayerMask >> object.Layer & 1)) continue;
        const Bounds box = Transformed(object.ToWorld(), renderer->Shape->Box);
        if (!IsInFront(planes, box)) continue;
        const float distance = Dot(box.Centre - position, forward);
        if (std::isnan(distance)) continue;  // it stands nowhere
        renderer->_seenIn = Time::FrameNumber() + 1;
        const std::size_t first = _found.size();
        Add(_found, *renderer);
        for (std::size_t i = first; i < _found.size(); ++i) _keys.push_back(KeyOf(_found[i], distance, i));
    }
    std::ranges::sort(_keys);
    _sorted.clear();
    for (const Key& key : _keys) _sorted.push_back(_found[key.Draw]);
}

void SceneDrawing::GatherCasters(const Camera& camera) {
    _casters.clear();
    if (!Quality::HasShadows || !Sun::OfScene || !Sun::OfScene->IsOn() ||
        Sun::OfScene->Shadows == ShadowKind::None)
        return;
    const Vec3 position = camera.Object()->Position();
    for (MeshRenderer* renderer : Renderers) {
        if (!renderer || !renderer->Exists() || !renderer->Shape || !renderer->CastsShadow) continue;
        const Bounds box = renderer->WorldBox();
        if (Length(box.Centre - position) - Length(box.Half) < Quality::ShadowDistance)
            Add(_casters, *renderer);
    }
    constexpr int lastCaster = 2400;  // what is blended throws no shadow
    std::erase_if(_casters, [](const MeshDraw& draw) { return draw.Material->Order > lastCaster; });
}

void SceneDrawing::DrawCommands(const CommandBuffer& buffer) {
    _found.clear();
    for (const CommandBuffer::Command& command : buffer.Recorded())
        if (command.Shape && command.Material && command.SubMesh < command.Shape->SubMeshes().size())
            _found.push_back({&*command.Shape, command.SubMesh, &*command.Material, command.Pass,
                              command.Places, &command.Block, false});
    Drawing::Current().DrawMeshes(_found);
}

// ---- Renderers

Bounds MeshRenderer::WorldBox() const {
    return Shape ? Transformed(Object()->ToWorld(), Shape->Box) : Bounds{};
}
bool MeshRenderer::WasVisible() const { return _seenIn > 0 && _seenIn >= Time::FrameNumber(); }
void MeshRenderer::OnEnabled() {
    auto& renderers = SceneDrawing::Get().Renderers;
    _place = renderers.size();
    renderers.push_back(this);
}
void MeshRenderer::OnDisabled() {
    SceneDrawing::Get().Renderers[_place] = nullptr;
    SceneDrawing::Get().HasGaps = true;
}

}  // namespace Velmora::Platform
