#include "world/light/PcLook.h"

#include <fmt/format.h>

#include <map>
#include <vector>

#include "base/Errors.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "base/Scan.h"
#include "base/Text.h"
#include "data/StartWords.h"
#include "platform/assets/Resources.h"
#include "platform/device/Device.h"
#include "world/light/GraphicsQuality.h"
#include "world/light/SkyDome.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// ---- The files, which are searched for elements

std::optional<std::string> ReadFile(const std::string& name) {
    const std::string path = "etc/env/" + name + ".xml";
    if (!GameData::Exists(path)) return {};
    return DecodeText(GameData::Bytes(path));
}

std::optional<std::string_view> Element(std::string_view text, const std::string& tag) {
    const auto found = Scan(text, "<" + tag + ">*</" + tag + ">");
    if (!found) return {};
    return Trim((*found)[0]);
}

std::vector<float> Numbers(std::string_view text) {
    std::vector<float> numbers;
    for (const std::string_view word : Words(text)) numbers.push_back(NumberIn<float>(word));
    return numbers;
}

// Alpha, red, green and blue, up to 255.
Colour ColourOf(std::string_view text) {
    const auto n = Numbers(text);
    return n.size() < 4 ? Colour::White() : Colour{n[1] / 255, n[2] / 255, n[3] / 255, 1};
}

std::optional<std::pair<float, float>> RangeOf(std::string_view text) {
    const auto n = Numbers(text);
    if (n.size() < 2) return {};
    return std::pair(n[0], n[1]);
}

std::string Text(const Colour& c) {
    return fmt::format("({:.3f}, {:.3f}, {:.3f}, {:.3f})", c.R, c.G, c.B, c.A);
}

void SetFog(const Colour& colour, const std::pair<float, float>& range) {
    SceneLook::HasFog = true;
    SceneLook::FogColour = colour;
    SceneLook::FogStart = range.first;
    SceneLook::FogEnd = range.second;
}

void SetGlobalTints(const Colour& lightmap, const Colour& weather) {
    Material::Global().Set("_KqEnvLightmap", lightmap);
    Material::Global().Set("_KqEnvWeather", weather);
}

}  // namespace

// ---- At first

Ref<Sun> PcLook::Apply() {
    SceneLook::Ambient = Ambient;
    SetFog(FogColor, {FogStart, FogEnd});
    if (const auto sky = Resources::Load<Material>("Materials/Sky")) SceneLook::Sky = Make<Material>(*sky);

    const auto sun = SceneObject::Create("Sun")->Add<Sun>();
    sun->Tint = SunDiffuse;
    sun->Shadows = Device::IsPhone() ? ShadowKind::Hard : ShadowKind::Soft;
    sun->Object()->SetRotation(Quat::LookRotation(GameData::ToEngine(SunDirGame)));
    Quality::HasShadows = GraphicsQuality::SunShadowsOn();
    Quality::ShadowResolution = Device::IsPhone() ? Quality::Resolution::Low : Quality::Resolution::High;
    Quality::ShadowCascades = Device::IsPhone() ? 1 : 4;
    Quality::ShadowDistance = Device::IsPhone() ? 30 : 90;
    Sun::OfScene = EnvPreset::Sun = sun;
    SetGlobalTints(Colour::White(), Colour::White());
    return sun;
}

void PcLook::Camera(const Ref<Platform::Camera>& camera) {
    camera->Far = 650;
    camera->ClearColour = FogColor;
    EnvPreset::Bloom = camera->Object()->Add<Bloom>();
    GraphicsQuality::Init();
    if (const auto word = StartWords::After("-bloom")) EnvPreset::Bloom->SetEnabled(*word != "0");
    SkyDome::Attach(camera, "day");
}

// ---- By time of day

std::string EnvPreset::ForPhase(int phase) {
    switch (phase) {
        case 2: return "sunset";
        case 3: return "night_kr";
        case 4: return "sunrise";
        default: return "day";
    }
}

const EnvPreset::Env& EnvPreset::Load(const std::string& name) {
    static auto& cache = Forever<std::map<std::string, Env>>();
    if (const auto known = cache.find(name); known != cache.end()) return known->second;
    Env env;
    env.Name = name;
    if (const auto text = ReadFile(name)) {
        const auto read = [&](const char* tag, auto use) {
            if (const auto element = Element(*text, tag)) use(*element);
        };
        read("Skydome", [&](auto value) { env.Skydome = value; });
        read("LightmapColor", [&](auto value) { env.Lightmap = ColourOf(value); });
        read("WeatherColor", [&](auto value) { env.Weather = ColourOf(value); });
        read("FogColor", [&](auto value) { env.Fog = ColourOf(value); });
        read("FogRange", [&](auto value) { env.FogRange = RangeOf(value); });
        read("fExposure", [&](auto value) { env.Exposure = NumberIn<float>(value); });
        constexpr const char* hdr[] = {"fExposure", "fHighLuminance", "fHighLuminanceMultiply",
                                       "fVeryHighLuminance", "fVeryHighLuminanceMultiply"};
        for (std::size_t i = 0; i < std::size(hdr); ++i)
            read(hdr[i], [&](auto value) {
                try {
                    env.Hdr[i] = NumberIn<float>(value);
                } catch (const InvalidDataException&) {
                    // Stays as it is.
                }
            });
    }
    return cache[name] = env;
}

EnvPreset::RegionFog EnvPreset::Region(const std::string& area) {
    RegionFog region;
    const auto text = ReadFile("setting");
    if (!text) return region;
    std::string_view body = *text;
    for (std::size_t at = 0;;) {
        const auto name = Scan(*text, at, "<region name='*'>");
        if (!name) return region;
        if ((*name)[0] != area) continue;
        const std::size_t end = text->find("</region>", at);
        if (end == text->npos) return region;
        body = body.substr(at, end - at);
        break;
    }
    if (const auto preset = Element(body, "env")) region.Preset = *preset;
    if (const auto fog = Scan(body, "<fog color='*' range='*'")) {
        const Colour colour = ColourOf((*fog)[0]);
        if (colour.R + colour.G + colour.B > 0) {
            region.Fog = colour;
            region.FogRange = RangeOf((*fog)[1]);
        }
    }
    return region;
}

void EnvPreset::Apply(const std::string& name, const std::string& area) {
    Current = name;
    const Env& env = Load(name);
    const RegionFog region = Region(area);
    const bool isCustom = env.Name != "day" && env.Name != "default";
    const Colour weather = isCustom ? env.Weather : Colour::White();
    SetGlobalTints(isCustom ? env.Lightmap : Colour::White(), weather);

    Colour fog = PcLook::FogColor;
    std::pair range(PcLook::FogStart, PcLook::FogEnd);
    if (isCustom) {
        fog = env.Fog.value_or(region.Fog.value_or(fog));
        range = env.FogRange.value_or(region.FogRange.value_or(range));
    }
    const float view = GraphicsQuality::ViewFactor();
    range.first *= view;
    range.second *= view;
    SetFog(fog, range);
    SceneLook::Ambient = weather * PcLook::Ambient;
    if (Sun) Sun->Tint = weather * PcLook::SunDiffuse;
    if (const auto camera = Camera::Main()) {
        camera->ClearColour = fog;
        camera->Far = std::max(range.second, PcLook::FogEnd * view) + 50;
        SkyDome::Change(camera, env.Skydome.empty() ? "day" : env.Skydome);
    }
    if (Bloom) {
        constexpr float dark = 0.5f;
        Bloom->SetHdr(isCustom ? env.Hdr : Env().Hdr);
        Bloom->Active = isCustom && 0.299f * weather.R + 0.587f * weather.G + 0.114f * weather.B < dark;
    }
    Log::Info(fmt::format("env {} ({}): lightmap {} weather {} fog {} ({}, {}) sky {} hdr {}", name, area,
                          Text(env.Lightmap), Text(weather), Text(fog), range.first, range.second,
                          env.Skydome, fmt::join(env.Hdr, " ")));
}

}  // namespace Velmora::World
