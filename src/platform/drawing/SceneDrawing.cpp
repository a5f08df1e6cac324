#include "platform/drawing/SceneDrawing.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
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

void SceneDrawing::RemoveGaps() {
    if (!std::exchange(HasGaps, false)) return;
    std::erase(Renderers, nullptr);
    for (std::size_t i = 0; i < Renderers.size(); ++i) Renderers[i]->_index = i;
}

void SceneDrawing::DrawCameras() {
    RemoveGaps();
    if (!std::ranges::is_sorted(Cameras, {}, &Camera::Depth))
        std::ranges::stable_sort(Cameras, {}, &Camera::Depth);
    // Use a copy of the list, because callbacks may add cameras or turn them off.
    _cameras.assign(Cameras.begin(), Cameras.end());
    for (const Ref<Camera>& camera : _cameras)
        if (camera && camera->IsOn()) Scene::CallAndLogErrors("camera", [&] { DrawCamera(*camera); });
}

void SceneDrawing::DrawCamera(Camera& camera) {
    Scene::CallAndLogErrors("before culling", [&] { Camera::PreCull()(camera); });
    const float lowestReceiver = FindVisibleMeshes(camera);
    FindShadowCasters(camera, lowestReceiver);
    _effects.clear();
    camera.Object()->ForEachComponent<PostEffect>([&](PostEffect& effect) {
        if (effect.IsOn()) _effects.emplace_back(&effect);
    });

    Drawing& drawing = Drawing::Current();
    const Asset<RenderTexture> target = _effects.empty() ? camera.Target : NewEffectTexture(camera);
    drawing.Begin(camera, target, _shadowCasters);
    drawing.DrawMeshes(_sorted);
    for (std::size_t i = 0; i < camera.AfterBlended.size(); ++i) DrawCommands(*camera.AfterBlended[i]);
    if (DrawCanvases) DrawCanvases(camera);
    if (!_effects.empty()) ApplyEffects(camera, target);
    Scene::CallAndLogErrors("after a camera", [&] { Camera::PostRender()(camera); });
}

Asset<RenderTexture> SceneDrawing::NewEffectTexture(const Camera& camera) {
    const PixelSize size = camera.TargetSize();
    const bool isHdr = camera.IsHdr && Device::HasHalfFloatTargets;
    return RenderTexture::Temporary(size.Width, size.Height,
                                    isHdr ? TextureFormat::HalfRgba : TextureFormat::Rgba8);
}

// Each effect draws to a texture that the next effect reads. The last effect draws to the camera's target.
void SceneDrawing::ApplyEffects(const Camera& camera, Asset<RenderTexture> source) {
    for (std::size_t i = 0; i < _effects.size(); ++i) {
        const Asset<RenderTexture> target =
            i + 1 < _effects.size() ? NewEffectTexture(camera) : camera.Target;
        bool isApplied = false;
        if (_effects[i])
            Scene::CallAndLogErrors(*_effects[i], "Apply", [&] {
                _effects[i]->Apply(source, target);
                isApplied = true;
            });
        if (!isApplied) Drawing::Current().Copy(source, target);
        source = target;
    }
}

// ---- Finding visible meshes

void SceneDrawing::AddDraws(const MeshRenderer& renderer, float distance, bool isForShadows) {
    const std::vector<SubMesh>& subMeshes = renderer.Shape->SubMeshes();
    const auto& materials = renderer.Materials;
    const Material* last = nullptr;
    for (std::size_t i = 0; i < subMeshes.size(); ++i) {
        if (materials.empty() || (materials.size() > 1 && i >= materials.size())) return;
        if (subMeshes[i].IndexCount <= 0) continue;
        const Asset<Material>& own = materials[materials.size() > 1 ? i : 0];
        const Material* material = nullptr;
        if (own) material = isForShadows ? CasterFor(*own) : &*own;
        if (material && material == last) {
            _found.back().LastSubMesh = i;
            _keys.back() = SortKeyOf(_found.back(), distance, _found.size() - 1);
        } else if (material) {
            const MeshDraw draw{
                .Shape = &*renderer.Shape,
                .SubMesh = i,
                .LastSubMesh = i,
                .Material = material,
                .Transforms = {&renderer.Object()->ToWorld(), 1},
                .Block = renderer.Block && material != &*SolidCaster ? &*renderer.Block : nullptr,
                .ReceivesShadow = renderer.ReceivesShadow && !isForShadows};
            _keys.push_back(SortKeyOf(draw, distance, _found.size()));
            _found.push_back(draw);
        }
        last = material;
    }
}

// Converts a number to an integer so that greater numbers become greater integers.
static std::uint32_t ToSortable(float number) {
    const auto bits = std::bit_cast<std::uint32_t>(number);
    return bits >> 31 ? ~bits : bits | 0x8000'0000;
}

// Sorts first by Material::Order. Blended meshes are then drawn strictly from far to near. Solid meshes are
// drawn from near to far, so that the depth test can skip the pixels that they hide. They are only sorted
// roughly by distance, so that equal parts of several objects, such as the doors of equal cars, follow one
// another and can be drawn in one call.
SceneDrawing::SortKey SceneDrawing::SortKeyOf(const MeshDraw& draw, float distance, std::size_t index) {
    constexpr int lastSolid = 2500;  // materials with a higher Order are sorted as blended ones
    const int order = draw.Material->Order;
    const auto first = static_cast<std::uint64_t>(std::clamp(order, -0x8000, 0x7FFF) + 0x8000) << 48;
    if (order > lastSolid) return {first, ToSortable(-distance), index};
    // Each range of distances ends four times as far away as the one before.
    const std::uint64_t range = ToSortable(distance) >> 24;
    constexpr std::uint64_t materialBits = (1ull << 40) - 1;
    const std::uint64_t subMeshes = (draw.SubMesh & 0xFF) << 8 | (draw.LastSubMesh & 0xFF);
    const std::uint64_t part = draw.Shape->ContentId() << 32 | subMeshes << 16;
    return {first | range << 40 | (draw.Material->Id() & materialBits), part | ToSortable(distance) >> 16,
            index};
}

void SceneDrawing::SortDraws(std::vector<MeshDraw>& sorted) {
    std::ranges::sort(_keys);
    sorted.clear();
    for (const SortKey& key : _keys) sorted.push_back(_found[key.Index]);
}

static void CallBeforeDrawn(const Mesh& mesh) {
    if (mesh.BeforeDrawn) Scene::CallAndLogErrors("before a mesh is drawn", mesh.BeforeDrawn);
}

// Lets a mesh within the planes update its vertices. Returns false if it is outside of the planes after that,
// because its bounds have become smaller. `box` contains the bounds in world space, which this corrects.
static bool IsVisibleAfterUpdate(const MeshRenderer& renderer, std::span<const Plane> planes, Bounds& box) {
    if (!renderer.Shape->BeforeDrawn) return true;
    CallBeforeDrawn(*renderer.Shape);
    box = renderer.WorldBox();
    return IsInFront(planes, box);
}

float SceneDrawing::FindVisibleMeshes(const Camera& camera) {
    const std::array<Plane, 6> planes = camera.FrustumPlanes();
    const Ref<SceneObject> eye = camera.Object();
    const Vec3 position = eye->Position();
    const Vec3 forward = eye->Forward();
    _found.clear();
    _keys.clear();
    float lowestReceiver = std::numeric_limits<float>::infinity();
    for (MeshRenderer* renderer : Renderers) {
        if (!renderer || !renderer->Exists() || !renderer->Shape) continue;
        const SceneObject& object = *renderer->Object();
        if (!(camera.LayerMask >> object.Layer & 1)) continue;
        Bounds box = Transformed(object.ToWorld(), renderer->Shape->Box);
        if (!IsInFront(planes, box) || !IsVisibleAfterUpdate(*renderer, planes, box)) continue;
        const float distance = Dot(box.Centre - position, forward);
        if (std::isnan(distance)) continue;  // the position of the object is not a number
        renderer->_lastSeen = Time::FrameNumber() + 1;
        if (renderer->ReceivesShadow) lowestReceiver = std::min(lowestReceiver, box.Min().Y);
        AddDraws(*renderer, distance, false);
    }
    SortDraws(_sorted);
    return lowestReceiver;
}

// Returns planes around everything that may cast a shadow into a space: the space itself, and all that is
// between it and the sun. `space` contains the planes around the space. All normals point inwards.
static std::vector<Plane> PlanesTowardsSun(std::span<const Plane> space, const Vec3& light) {
    std::vector<Plane> planes;
    for (const Plane& exit : space) {
        const float out = -Dot(exit.Normal, light);
        if (out < 0) continue;  // the light enters the space here, so there may be casters behind this plane
        planes.push_back(exit);
        // Seen from the sun, the outline of the space consists of edges between a plane where the light
        // enters and one where it leaves. Add a plane through each of these edges, parallel to the light.
        // Pairs of planes without a common edge add planes farther outside, which do no harm.
        for (const Plane& entry : space)
            if (const float in = Dot(entry.Normal, light); in > 0)
                planes.push_back(
                    {entry.Normal * out + exit.Normal * in, entry.Distance * out + exit.Distance * in});
    }
    return planes;
}

// Whether a mesh with this material casts the same shadow as with SolidCaster.
static bool IsSolid(const Material& material) {
    const Asset<Shader>& shader = material.GetShader();
    return material.Order < Material::CutoutOrder && shader && shader->VertexCode().empty() &&
           !shader->SetsState();
}

const Material* SceneDrawing::CasterFor(const Material& material) const {
    // Materials with a higher Order cast no shadow: blended ones, and the shadows under traffic cars.
    constexpr int lastCaster = 2400;
    if (material.Order > lastCaster) return nullptr;
    return IsSolid(material) ? &*SolidCaster : &material;
}

void SceneDrawing::FindShadowCasters(const Camera& camera, float lowestReceiver) {
    _shadowCasters.clear();
    if (!Quality::HasShadows || !Sun::OfScene || !Sun::OfScene->IsOn() ||
        Sun::OfScene->Shadows == ShadowKind::None)
        return;
    const Ref<SceneObject> eye = camera.Object();
    // Shadows are visible in the camera's view, up to the shadow distance, and not below the lowest mesh
    // there. Without this lower limit, the renderer would draw many objects whose shadows end on the ground
    // before they reach the view.
    const auto [left, right, bottom, top, near, far] = camera.FrustumPlanes();
    const Plane end{-eye->Forward(), Dot(eye->Forward(), eye->Position()) + Quality::ShadowDistance};
    const Plane ground{Vec3::Up(), -lowestReceiver};
    const std::vector<Plane> planes = PlanesTowardsSun(
        std::array{left, right, bottom, top, near, end, ground}, Sun::OfScene->Object()->Forward());
    _found.clear();
    _keys.clear();
    for (MeshRenderer* renderer : Renderers) {
        if (!renderer || !renderer->Exists() || !renderer->Shape || !renderer->CastsShadow) continue;
        Bounds box = renderer->WorldBox();
        if (!IsInFront(planes, box) || !IsVisibleAfterUpdate(*renderer, planes, box)) continue;
        AddDraws(*renderer, 0, true);  // the distance does not matter for a shadow map
    }
    SortDraws(_shadowCasters);
}

void SceneDrawing::DrawCommands(const CommandBuffer& buffer) {
    _found.clear();
    for (const CommandBuffer::Command& command : buffer.Recorded())
        if (command.Shape && command.Material && command.SubMesh < command.Shape->SubMeshes().size()) {
            CallBeforeDrawn(*command.Shape);
            _found.push_back({&*command.Shape, command.SubMesh, command.SubMesh, &*command.Material,
                              command.Pass, command.Transforms, &command.Block, false});
        }
    Drawing::Current().DrawMeshes(_found);
}

// ---- Mesh renderers

Bounds MeshRenderer::WorldBox() const {
    return Shape ? Transformed(Object()->ToWorld(), Shape->Box) : Bounds{};
}
bool MeshRenderer::WasVisible() const { return _lastSeen > 0 && _lastSeen >= Time::FrameNumber(); }
void MeshRenderer::OnEnabled() {
    auto& renderers = SceneDrawing::Get().Renderers;
    _index = renderers.size();
    renderers.push_back(this);
}
void MeshRenderer::OnDisabled() {
    SceneDrawing::Get().Renderers[_index] = nullptr;
    SceneDrawing::Get().HasGaps = true;
}

}  // namespace Velmora::Platform
