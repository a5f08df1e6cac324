/*
 * Spawns the model of a sky, gives it materials of its own and keeps it centred on the camera.
 * Attach measures the model before Follow scales it for the first time; LateUpdate then repeats
 * Follow, so the dome keeps up with the camera's position and view distance. Change removes the
 * old dome and its component before it attaches another.
 */
#include "world/light/SkyDome.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/Log.h"
#include "base/Numbers.h"
#include "platform/assets/Resources.h"
#include "platform/core/Perf.h"
#include "platform/drawing/MeshRenderer.h"
#include "scenes/EffectScene.h"

namespace Velmora::World {

using namespace Platform;

static std::string FolderOf(const std::string& time) { return "skydome/" + time; }
static std::string FileOf(const std::string& time) { return FolderOf(time) + "/skydome.0m"; }

void SkyDome::Fetch(const std::string& time) { EffectScene::Fetch(FileOf(time), FolderOf(time)); }

void SkyDome::Attach(const Ref<Camera>& camera, const std::string& time) {
    const auto scene = EffectScene::LoadFile(FileOf(time), FolderOf(time));
    const auto skyMaterial = Resources::Load<Material>("Materials/SkyDome");
    if (!scene || !skyMaterial) return;
    const auto sky = SceneObject::Create("Sky");
    scene->Spawn(sky, {}, 1, true)->SetEnabled(false);  // the sky does not move
    Bounds bounds{sky->Position(), {}};
    for (const auto& renderer : sky->GetAll<MeshRenderer>()) {
        // Each renderer needs its own copy, because the textures can differ.
        const auto material = Make<Material>(*skyMaterial);
        if (const auto oldMaterial = renderer->MainMaterial())
            material->SetMainTexture(oldMaterial->MainTexture());
        renderer->Materials = {material};
        renderer->CastsShadow = renderer->ReceivesShadow = false;
        bounds = Joined(bounds, renderer->WorldBox());
    }
    const auto dome = camera->Object()->Add<SkyDome>();
    dome->_dome = sky;
    dome->_camera = camera;
    // Only the horizontal extent counts. The minimum of 1 keeps Follow from dividing by zero if
    // the model has no extent.
    dome->_radius = std::max({bounds.Half.X, bounds.Half.Z, 1.0f});
    dome->_time = time;
    dome->Follow();
    Log::Info(fmt::format("sky: {} dome radius {} scaled x{}", time, Fixed(dome->_radius, 1),
                          Fixed(sky->LocalScale().X, 2)));
}

void SkyDome::Change(const Ref<Camera>& camera, const std::string& time) {
    if (const auto current = camera->Object()->Get<SkyDome>()) {
        if (current->_time == time) return;
        Destroy(current->_dome);
        Destroy(current);
    }
    Attach(camera, time);
}

void SkyDome::LateUpdate() {
    static int id = -1;
    const Perf::Sample sample(id, "SkyDome", Profiler::LateSuffix);
    if (_dome && _camera) Follow();
}

void SkyDome::Follow() {
    _dome->SetPosition(Object()->Position());
    // The dome's radius becomes 80% of the view distance, which leaves room before the far plane:
    // with Far = 650 and a measured radius of 100, the scale is 5.2 and the radius 520.
    _dome->SetLocalScale(Vec3::One() * (0.8f * _camera->Far / _radius));
}

}  // namespace Velmora::World
