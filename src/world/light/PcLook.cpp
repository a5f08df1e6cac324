/*
 * Sets up the light, fog and camera of a new scene and fits them to the graphics level. Apply
 * stores the unscaled fog in FogRange, and Refresh derives the scene's fog and the camera's far
 * distance from it, so repeated calls do not shorten the view twice. Camera runs Refresh for the
 * new camera and then gives it the first sky.
 */
#include "world/light/PcLook.h"

#include <algorithm>

#include "data/GameData.h"
#include "data/StartWords.h"
#include "platform/assets/Resources.h"
#include "platform/device/Device.h"
#include "platform/drawing/Quality.h"
#include "world/light/EnvPreset.h"
#include "world/light/GraphicsQuality.h"
#include "world/light/SkyDome.h"

namespace Velmora::World {

using namespace Platform;

void PcLook::SetTints(const Colour& lightmap, const Colour& weather) {
    Material::Global().Set("_KqEnvLightmap", lightmap);
    Material::Global().Set("_KqEnvWeather", weather);
}

Ref<Sun> PcLook::Apply() {
    SceneEnvironment::Ambient = Ambient;
    SceneEnvironment::HasFog = true;
    SceneEnvironment::FogColour = FogColor;
    FogRange = {FogStart, FogEnd};
    // The scene gets a copy, so changes to its sky do not reach the loaded material.
    if (const auto sky = Resources::Load<Material>("Materials/Sky"))
        SceneEnvironment::Sky = Make<Material>(*sky);

    const auto sun = SceneObject::Create("Sun")->Add<Sun>();
    sun->Tint = SunDiffuse;
    sun->Shadows = Device::IsPhone() ? ShadowKind::Hard : ShadowKind::Soft;
    sun->Object()->SetRotation(Quat::LookRotation(GameData::ToEngine(SunDirGame)));
    Quality::HasShadows = GraphicsQuality::SunShadowsOn();
    Quality::ShadowResolution = Device::IsPhone() ? Quality::Resolution::Low : Quality::Resolution::High;
    Quality::ShadowCascades = Device::IsPhone() ? 1 : 4;
    Quality::ShadowDistance = Device::IsPhone() ? 30 : 90;
    Sun::OfScene = EnvPreset::Sun = sun;
    SetTints(Colour::White(), Colour::White());
    GraphicsQuality::Refresh();
    return sun;
}

void PcLook::Camera(const Ref<Platform::Camera>& camera) {
    camera->ClearColour = FogColor;
    EnvPreset::Bloom = camera->Object()->Add<Bloom>();
    GraphicsQuality::Init();
    // This must come after Init, which chooses the level, and before Attach, which sizes the dome
    // by the camera's Far.
    Refresh(camera);
    SkyDome::Attach(camera, FirstSky);
}

void PcLook::Refresh(const Ref<Platform::Camera>& camera) {
    const float view = GraphicsQuality::ViewFactor();
    SceneEnvironment::FogStart = FogRange.first * view;
    SceneEnvironment::FogEnd = FogRange.second * view;
    if (camera) {
        // Far can exceed the end of the fog by more than 50 m: if FogRange ends at 400 m and the
        // view factor is 0.5, the fog ends at 200 m, but Far is 300 + 50 = 350 m.
        camera->Far = std::max(SceneEnvironment::FogEnd, FogEnd * view) + 50;
        camera->IsHdr = GraphicsQuality::HasBloom();
    }
    if (!EnvPreset::Bloom) return;
    const auto word = StartWords::After("-bloom");
    // The start word takes precedence over the level: "0" switches bloom off, and another value
    // switches it on.
    EnvPreset::Bloom->SetEnabled(word ? *word != "0" : GraphicsQuality::HasBloom());
}

}  // namespace Velmora::World
