/*
 * Keeps one of four quality levels and turns it into settings for drawing, reflections and
 * traffic. Set stores the level, and Refresh copies its row of the table into the settings, lowers
 * them by the current trim and passes them on. The heat guard changes only the trim and the render
 * scale, never the saved choice. Since Refresh starts from the table each time, a smaller trim
 * brings the better values back. The panel lets the player choose a level, and IosClass suggests
 * one for iOS devices.
 */
#include "world/light/GraphicsQuality.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Text.h"
#include "data/StartWords.h"
#include "platform/device/Device.h"
#include "platform/device/Preferences.h"
#include "platform/device/Screen.h"
#include "platform/drawing/Quality.h"
#include "ui/UiKit.h"
#include "world/light/EnvPreset.h"
#include "world/light/PcLook.h"

namespace Velmora::World {

using namespace Platform;
using UI::UiKit;

namespace {

// The settings of one level. Fields without a comment are named after the member of GraphicsQuality or
// Quality that gets their value.
struct LevelValues {
    ShadowKind Sun;  // the kind of shadows that the sun casts
    Quality::Resolution ShadowResolution;
    int ShadowCascades;
    float ShadowDistance;
    // In seconds. 0 means a static cube instead of reflections that are drawn again.
    float ReflectEvery;
    int ReflectSize;
    float ReflectFar;
    int MaxAiBodies;
    // Each skipped level halves the width and height of textures.
    int SkippedMipLevels;
    bool HasBloom;
    float ViewFactor;
    int Samples;             // for antialiasing
    int MinAnisotropy;       // 0 leaves the choice to each texture
    float Scale;             // width and height that a phone renders, as a fraction of its screen's
    const char* Anisotropy;  // for the log
};
using enum Quality::Resolution;
// The rows go from level 0, the weakest, to level 3. The row number is stored in the preference
// "gfx", so moving rows would change what players have chosen. Init and the panel also count on
// four rows.
constexpr LevelValues levels[] = {
    {ShadowKind::None, Low, 1, 30, 0, 32, 80, 2, 1, false, 0.5f, 0, 0, 0.7f, "4"},
    {ShadowKind::Hard, Medium, 2, 45, 3, 32, 80, 4, 0, false, 0.75f, 2, 8, 1, "8+"},
    {ShadowKind::Soft, Medium, 2, 60, 1, 64, 150, 8, 0, true, 1, 2, 8, 1, "8+"},
    {ShadowKind::Soft, High, 4, 90, 0.25f, 256, 300, 64, 0, true, 1, 2, 16, 1, "16"}};

const char* ResolutionName() {
    constexpr const char* names[] = {"Low", "Medium", "High"};
    // The values of Resolution are the indices here, so both must have the same order.
    return names[static_cast<int>(Quality::ShadowResolution)];
}

}  // namespace

bool GraphicsQuality::SunShadowsOn() {
    // Without this start word, no level has sun shadows, whatever its row says.
    static const bool isOn = StartWords::Has("-shadows");
    return isOn;
}
bool GraphicsQuality::RealtimeProbe() {
    // Without this start word, Refresh sets ReflectEvery to 0 for each level.
    static const bool isOn = StartWords::Has("-realtimeprobe");
    return isOn;
}

// ---- The level

bool GraphicsQuality::WeakPhone() {
    // Parts of names, in lower case like the name they are compared with. "adreno (tm) 5" matches
    // a whole series, such as "Adreno (TM) 530", but "mali-g57 mc2" does not match "Mali-G57 MC3".
    constexpr std::string_view weakGraphics[] = {
        "mali-g31",   "mali-g51",      "mali-g52",        "mali-g57 mc2",    "mali-g68 mc2",   "mali-t",
        "powervr ge", "adreno (tm) 5", "adreno (tm) 610", "adreno (tm) 612", "adreno (tm) 613"};
    if (!Device::IsPhone()) return false;
    // A size below 1 tells nothing about the device, so the graphics name decides.
    if (Device::MemoryMb >= 1 && Device::MemoryMb <= 4096) return true;
    const std::string name = ToLower(Device::GraphicsName);
    return std::ranges::any_of(weakGraphics,
                               [&name](std::string_view part) { return name.find(part) != name.npos; });
}

void GraphicsQuality::Init() {
    // Later calls do nothing, so a level that the player has chosen since then stays.
    if (_level >= 0) return;
    const int forDevice = Device::IsPhone() ? (WeakPhone() ? 0 : 1) : 3;
    // The saved choice comes before the level for the iOS model, and that before the general guess
    // for the device.
    int level = Preferences::Int("gfx", IosClass::StartLevel().value_or(forDevice));
    // The start word comes before all of these. A malformed number means level 0, and "-gfx 7" is
    // limited to 3. The level is not saved, so the player's choice returns at a start without the
    // word.
    if (const auto word = StartWords::After("-gfx")) level = ToNumber<int>(*word).value_or(0);
    Set(std::clamp(level, 0, 3), false);
}

// `level` must be from 0 to 3, because it is used as an index without a check.
void GraphicsQuality::Set(int level, bool save) {
    _level = level;
    if (save) {
        Preferences::SetInt("gfx", level);
        Preferences::Save();
    }
    // This must come before the log entry, which shows the settings after the trim.
    Refresh();
    const std::string shadows =
        Quality::HasShadows
            ? fmt::format("{} x{} {} m", ResolutionName(), Quality::ShadowCascades, Quality::ShadowDistance)
            : "off";
    Log::Info(fmt::format(
        "graphics: {} (sun shadows {}, MSAA {}x, aniso {}, scale {}, view {}, traffic list {} m, "
        "reflection {}, AI bodies {})",
        Names[static_cast<std::size_t>(level)], shadows, Quality::Samples, levels[level].Anisotropy,
        levels[level].Scale, ShortFixed(_viewFactor, 2), TrafficDistance,
        ReflectEvery == 0 ? "static cube" : fmt::format("{} s {} px", ReflectEvery, ReflectSize),
        MaxAiBodies));
}

void GraphicsQuality::Refresh() {
    // Before Init there is no level, and -1 must not be used as an index.
    if (_level < 0) return PcLook::Refresh();
    const LevelValues& values = levels[_level];
    Quality::HasShadows = _level > 0 && SunShadowsOn();
    if (Sun::OfScene) Sun::OfScene->Shadows = Quality::HasShadows ? values.Sun : ShadowKind::None;
    Quality::ShadowResolution = values.ShadowResolution;
    Quality::ShadowCascades = values.ShadowCascades;
    Quality::ShadowDistance = values.ShadowDistance;
    ReflectEvery = RealtimeProbe() ? values.ReflectEvery : 0;
    // On a phone, level 3 thus gets 128 instead of 256.
    ReflectSize = Device::IsPhone() ? std::min(values.ReflectSize, 128) : values.ReflectSize;
    ReflectFar = values.ReflectFar;
    MaxAiBodies = values.MaxAiBodies;
    // Set anew each time, because ApplyTrim can only lower it.
    TrafficDistance = 1000;
    Quality::SkippedMipLevels = values.SkippedMipLevels;
    _viewFactor = values.ViewFactor;
    Quality::Samples = values.Samples;
    // The row's 0 means that textures decide for themselves. The minimum is then 1, which is
    // filtering without anisotropy.
    Quality::Filtering = values.MinAnisotropy ? Quality::Anisotropy::Forced : Quality::Anisotropy::PerTexture;
    Quality::MinAnisotropy = std::max(values.MinAnisotropy, 1);
    Quality::MaxAnisotropy = 16;
    // The trim limits the values that have just been set, so it must follow them, and come before
    // they are passed on.
    if (_autoTrim > 0) ApplyTrim();
    PcLook::Refresh();
    ApplyResolution();
}

// ---- Lower quality while the device is too hot

bool GraphicsQuality::HasBloom() { return _level >= 0 && levels[_level].HasBloom && _autoTrim < 5; }

// Lowers the quality by _autoTrim steps (see SetAutoTrim). Refresh calls this function after it has set the
// values of the level. HasBloom handles the bloom, which step 5 switches off.
void GraphicsQuality::ApplyTrim() {
    // A longer interval is less work, so this is a lower limit: 0.25 s becomes 1 s. 0 must stay 0,
    // since it stands for the static cube.
    if (ReflectEvery > 0) ReflectEvery = std::max(ReflectEvery, 1.0f);
    ReflectFar = std::min(ReflectFar, 150.0f);
    // The steps add up: at trim 4, the changes of steps 1 to 3 apply as well.
    if (_autoTrim >= 2) Quality::Samples = 0;
    if (_autoTrim >= 3 && Quality::HasShadows) {
        Quality::ShadowResolution = Low;
        Quality::ShadowCascades = 1;
        Quality::ShadowDistance = std::min(Quality::ShadowDistance, 45.0f);
    }
    if (_autoTrim >= 4) {
        ReflectEvery = 0;
        TrafficDistance = std::min(TrafficDistance, 300.0f);
    }
    if (_autoTrim >= 6) Quality::HasShadows = false;
}

void GraphicsQuality::SetAutoTrim(int trim) {
    trim = std::clamp(trim, 0, MaxTrim);
    // An unchanged trim would only set everything again and repeat the log entry. Before Init
    // there is nothing to trim.
    if (trim == _autoTrim || _level < 0) return;
    _autoTrim = trim;
    // Applies the same level again with the new trim. It is not saved, as the player has not
    // chosen anything.
    Set(_level, false);
    Log::Info(
        fmt::format("heat guard: trim {} (MSAA {}x, shadows {} x{} {} m, reflection {} s {} m, traffic {} m, "
                    "bloom {})",
                    trim, Quality::Samples, ResolutionName(), Quality::ShadowCascades,
                    Quality::ShadowDistance, ReflectEvery, ReflectFar, TrafficDistance,
                    EnvPreset::Bloom && EnvPreset::Bloom->IsEnabled() ? "on" : "off"));
}

void GraphicsQuality::SetAutoScale(float scale) {
    // Steps of a tenth keep small changes from altering the render size: 0.87 becomes 0.9, and
    // 0.84 becomes 0.8.
    const float rounded = std::clamp(std::nearbyint(scale * 10) / 10, MinAutoScale, 1.0f);
    if (std::abs(rounded - _autoScale) <= 1e-6f * std::max(rounded, _autoScale)) return;
    _autoScale = rounded;
    ApplyResolution();
    Log::Info("heat guard: render size x" + Fixed(rounded, 1));
}

void GraphicsQuality::ApplyResolution() {
    // Both factors apply: level 0 with an automatic scale of 0.9 renders 0.7 * 0.9 = 0.63 of the
    // screen's width and height.
    if (Device::IsPhone() && _level >= 0) Screen::SetRenderScale(levels[_level].Scale * _autoScale, true);
}

// ---- The panel

Ref<GraphicsQuality> GraphicsQuality::AttachButton() {
    // The level must be known before the panel can highlight it.
    Init();
    if (_instance) return _instance;
    const auto safe = UiKit::Canvas("GraphicsCanvas", 60);
    _instance = safe->Object()->Add<GraphicsQuality>();
    const auto panel = UiKit::Panel(safe, {0.04f, 0.06f, 0.1f, 0.92f}, 30, "GfxPanel");
    _instance->_panel = panel->Object();
    UiKit::Place(panel->Box(), {0.5f, 0.5f}, {920, 300});
    const auto title = UiKit::Label(panel->Box(), "คุณภาพกราฟิก", 40, UiKit::Text, TextAlign::MiddleCentre,
                                    UI::FontStyle::Bold);
    UiKit::Place(title->Box(), {0.5f, 1}, {800, 70}, {0, -20});
    for (int i = 0; i < 4; ++i) {
        // `i` is captured by value because the button is pressed long after the loop has ended.
        // The panel is open then, so Toggle closes it.
        const auto choose = [i] {
            Set(i, true);
            _instance->Toggle();
        };
        const auto button = UiKit::Button(panel->Box(), Names[static_cast<std::size_t>(i)], choose,
                                          UiKit::CardHi, 36, UiKit::Text);
        // The buttons are 190 wide and start 215 apart, which leaves gaps of 25. The last one ends
        // at 40 + 3 * 215 + 190 = 875, within the panel's width of 920.
        UiKit::Place(button->Object()->Get<UiRect>(), {0, 0}, {190, 110},
                     {40 + 215 * static_cast<float>(i), 40});
        _instance->_buttons[static_cast<std::size_t>(i)] = button;
    }
    _instance->_panel->SetActive(false);
    return _instance;
}

void GraphicsQuality::Toggle() {
    // The level can have changed since the panel was last open.
    HighlightChosenLevel();
    _panel->SetActive(!_panel->IsActive());
}

void GraphicsQuality::HighlightChosenLevel() {
    for (std::size_t i = 0; i < _buttons.size(); ++i)
        _buttons[i]->Object()->Get<Image>()->Tint =
            static_cast<int>(i) == _level ? UiKit::Accent : UiKit::CardHi;
}

// ---- iOS devices. Newer models have higher numbers, but those called iPad11 are weaker than iPad8.

std::optional<int> IosClass::StartLevel() {
    // An empty result makes Init use its guess for the device.
    if (StartWords::Has("-tieriosold") || Device::System != Device::Kind::Ios) return {};
    return LevelOf(Device::Model);
}

int IosClass::LevelOf(const std::string& model) {
    constexpr int unknown = 1;
    const std::size_t digits = model.find_first_of("0123456789");
    // A model needs a family name before its number, as in "iPhone14,5".
    if (digits == model.npos || digits == 0) return unknown;
    // If the digits reach the end of the name, the search returns npos, and the size takes its
    // place.
    const std::size_t end = std::min(model.find_first_not_of("0123456789", digits), model.size());
    if (end - digits > 3) return unknown;
    const int major = ToNumber<int>(model.substr(digits, end - digits)).value_or(0);
    const std::string_view family = std::string_view(model).substr(0, digits);
    // iPhone11 and older get 0, iPhone12 gets 1, and iPhone13 and newer get 2. Level 3 is never
    // suggested.
    if (family == "iPhone") return std::clamp(major - 11, 0, 2);
    // iPad8, 9, 10 and 12 get 1, and iPad13 and newer get 2.
    if (family == "iPad") return major <= 7 || major == 11 ? 0 : major <= 12 ? 1 : 2;
    if (family == "iPod") return 0;
    return unknown;
}

}  // namespace Velmora::World
