/*
 * Reads presets and the fog of areas from the game data, and applies them to the scene. Load and
 * Region keep what they have read, so Prepare can fill them on a worker before Apply needs the
 * values on the main thread. Apply combines the preset, the fog of the area and the defaults of
 * PcLook, and passes the result to PcLook, SceneEnvironment, the sun, the camera and the bloom. It
 * then prepares the next phase of the day.
 */
#include "world/light/EnvPreset.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <vector>

#include "base/Forever.h"
#include "base/Log.h"
#include "base/ReadOnce.h"
#include "base/Scan.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "formats/ReadOrNothing.h"
#include "world/light/PcLook.h"
#include "world/light/SkyDome.h"

namespace Velmora::World {

using namespace Platform;

namespace {

constexpr const char* regionFile = "setting";  // contains the fog of each area

std::string PathOf(const std::string& name) { return "etc/env/" + name + ".xml"; }

std::optional<std::string> ReadFile(const std::string& name) {
    const std::string path = PathOf(name);
    if (!GameData::Exists(path)) return {};
    return DecodeText(GameData::Bytes(path));
}

// Returns the trimmed text of the first element with this tag. The files are not parsed as XML, only
// searched.
std::optional<std::string_view> Element(std::string_view text, const std::string& tag) {
    // The tag must be written without attributes, or it is not found. ReadRegion therefore
    // searches for the fog of an area, which has attributes, by itself.
    const auto found = Scan(text, "<" + tag + ">*</" + tag + ">");
    if (!found) return {};
    return Trim((*found)[0]);
}

std::vector<float> Numbers(std::string_view text) {
    std::vector<float> numbers;
    // One malformed word rejects the whole list, so no caller gets a list in which later numbers
    // have moved forward.
    for (const std::string_view word : Words(text)) numbers.push_back(ToNumberOrThrow<float>(word));
    return numbers;
}

// Reads alpha, red, green and blue, from 0 to 255. Alpha is ignored; fewer than four numbers mean white.
Colour ColourOf(std::string_view text) {
    const auto n = Numbers(text);
    // For example, "255 128 64 32" gives red 0.502, green 0.251 and blue 0.125.
    return n.size() < 4 ? Colour::White() : Colour{n[1] / 255, n[2] / 255, n[3] / 255, 1};
}

std::optional<std::pair<float, float>> RangeOf(std::string_view text) {
    const auto n = Numbers(text);
    // An empty result lets Apply go on to the next source of a range.
    if (n.size() < 2) return {};
    return std::pair(n[0], n[1]);
}

std::string Text(const Colour& c) {
    return fmt::format("({:.3f}, {:.3f}, {:.3f}, {:.3f})", c.R, c.G, c.B, c.A);
}

}  // namespace

std::string EnvPreset::ForPhase(int phase) {
    switch (phase) {
        case 2: return "sunset";
        case 3: return "night_kr";
        case 4: return "sunrise";
        default: return "day";
    }
}

// An element with a malformed number keeps its default.
static EnvPreset::Env ReadPreset(const std::string& name) {
    EnvPreset::Env env;
    env.Name = name;
    if (const auto text = ReadFile(name)) {
        const auto read = [&](const char* tag, auto& value, auto parse) {
            const auto element = Element(*text, tag);
            if (!element) return;
            // If `parse` throws, the assignment does not happen and the default stays. The `true`
            // only gives ReadOrNothing something to return.
            ReadOrNothing(PathOf(name) + " " + tag, [&] { return value = parse(*element), true; });
        };
        read("Skydome", env.Skydome, [](auto value) { return std::string(value); });
        read("LightmapColor", env.Lightmap, ColourOf);
        read("WeatherColor", env.Weather, ColourOf);
        read("FogColor", env.Fog, ColourOf);
        read("FogRange", env.FogRange, RangeOf);
        read("fExposure", env.Exposure, ToNumberOrThrow<float>);
        // The order must be that of the fields in Bloom::SetHdr. "fExposure" is read a second time
        // here, so that Hdr[0] equals Exposure.
        constexpr const char* hdr[] = {"fExposure", "fHighLuminance", "fHighLuminanceMultiply",
                                       "fVeryHighLuminance", "fVeryHighLuminanceMultiply"};
        for (std::size_t i = 0; i < std::size(hdr); ++i) read(hdr[i], env.Hdr[i], ToNumberOrThrow<float>);
    }
    return env;
}

const EnvPreset::Env& EnvPreset::Load(const std::string& name) {
    static auto& known = Forever<ReadOnce<Env>>();
    const auto read = [&name] { return ReadPreset(name); };
    return known.Get(PathOf(name), read, {.Name = name});
}

static EnvPreset::RegionFog ReadRegion(const std::string& area) {
    EnvPreset::RegionFog region;
    const auto text = ReadFile(regionFile);
    if (!text) return region;
    std::string_view body = *text;
    for (std::size_t offset = 0;;) {
        const auto name = Scan(*text, offset, "<region name='*'>");
        if (!name) return region;
        // Scan has moved `offset` behind this tag, so the next round finds the next region.
        if ((*name)[0] != area) continue;
        const std::size_t end = text->find("</region>", offset);
        if (end == text->npos) return region;
        // Cuts out the content of this region. Otherwise, an area without "env" or "fog" would get
        // those of a later one.
        body = body.substr(offset, end - offset);
        break;
    }
    if (const auto preset = Element(body, "env")) region.Preset = *preset;
    if (const auto fog = Scan(body, "<fog color='*' range='*'")) {
        const Colour colour = ColourOf((*fog)[0]);
        // Black means that the area has no fog of its own. Its range is then ignored too, so
        // FogRange is never set without Fog.
        if (colour.R + colour.G + colour.B > 0) {
            region.Fog = colour;
            region.FogRange = RangeOf((*fog)[1]);
        }
    }
    return region;
}

const EnvPreset::RegionFog& EnvPreset::Region(const std::string& area) {
    static auto& known = Forever<ReadOnce<RegionFog>>();
    // The key contains the area because one file holds the fog of all areas.
    return known.Get(PathOf(regionFile) + " " + area, [&area] { return ReadRegion(area); });
}

std::future<void> EnvPreset::Prepare(std::string name, std::string area) {
    // The task owns its strings, since it can run after the caller's have gone.
    return WorkerPool::Shared().Run([name = std::move(name), area = std::move(area)] {
        Region(area);
        for (const std::string& sky : {Load(name).Sky(), std::string(PcLook::FirstSky)}) SkyDome::Fetch(sky);
    });
}

// If this is the preset of a phase of the day, prepares the preset of the next phase.
static void PrepareNext(const std::string& name, const std::string& area) {
    // Phase 4 is followed by phase 1: 4 % 4 + 1 = 1. A name that ForPhase does not return prepares
    // nothing, and each name must belong to one phase only, or several presets would be prepared.
    constexpr int phases = 4;
    for (int phase = 1; phase <= phases; ++phase)
        if (EnvPreset::ForPhase(phase) == name)
            EnvPreset::Prepare(EnvPreset::ForPhase(phase % phases + 1), area);
}

void EnvPreset::Apply(const std::string& name, const std::string& area) {
    Current = name;
    const Env& env = Load(name);
    const RegionFog& region = Region(area);
    const bool isCustom = env.Name != "day" && env.Name != "default";
    const Colour weather = isCustom ? env.Weather : Colour::White();
    PcLook::SetTints(isCustom ? env.Lightmap : Colour::White(), weather);

    SceneEnvironment::HasFog = true;
    SceneEnvironment::FogColour = PcLook::FogColor;
    // This must come before the custom values, because the range below falls back on it.
    PcLook::FogRange = {PcLook::FogStart, PcLook::FogEnd};
    if (isCustom) {
        // The preset comes first, then the area, then PcLook. Colour and range are chosen
        // separately, so a preset with only a colour still gets the range of the area.
        SceneEnvironment::FogColour = env.Fog.value_or(region.Fog.value_or(PcLook::FogColor));
        PcLook::FogRange = env.FogRange.value_or(region.FogRange.value_or(PcLook::FogRange));
    }
    SceneEnvironment::Ambient = weather * PcLook::Ambient;
    if (Sun) Sun->Tint = weather * PcLook::SunDiffuse;
    PcLook::Refresh();
    if (const auto camera = Camera::Main()) {
        // Where nothing is drawn, the background has the colour of the fog.
        camera->ClearColour = SceneEnvironment::FogColour;
        SkyDome::Change(camera, env.Sky());
    }
    if (Bloom) {
        constexpr float dark = 0.5f;
        // "day" and "default" get the default values explicitly, because the bloom still has those
        // of the preset before.
        Bloom->SetHdr(isCustom ? env.Hdr : Env().Hdr);
        // The weighted sum is the perceived brightness of the weather colour. White gives 1, and
        // (0.4, 0.4, 0.5) gives about 0.41, which is dark enough for the chain.
        Bloom->Active = isCustom && 0.299f * weather.R + 0.587f * weather.G + 0.114f * weather.B < dark;
    }
    Log::Info(fmt::format("env {} ({}): lightmap {} weather {} fog {} ({}, {}) sky {} hdr {}", name, area,
                          Text(env.Lightmap), Text(weather), Text(SceneEnvironment::FogColour),
                          SceneEnvironment::FogStart, SceneEnvironment::FogEnd, env.Skydome,
                          fmt::join(env.Hdr, " ")));
    PrepareNext(name, area);
}

}  // namespace Velmora::World
