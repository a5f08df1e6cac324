// How much the device may spend on the picture: one of four levels, chosen by the player or after the device,
// and less while the device is hot. For the main thread.
#pragma once

#include <array>
#include <string>

#include "platform/canvas/Controls.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::World {

// The panel on which the player chooses; all else is for the whole process.
class GraphicsQuality final : public Platform::Component {
  public:
    static constexpr std::array<const char*, 4> Names{"ต่ำ", "กลาง", "สูง", "สูงมาก"};

    static int Level() { return _level; }  // 0 to 3, -1 before Init
    static float ViewFactor() { return _viewFactor; }
    static bool HasBloom();
    static bool SunShadowsOn();
    static bool RealtimeProbe();
    static bool WeakPhone();

    // ---- For the game logic's own work

    static inline float ReflectEvery = 0.25f;  // seconds; 0 for a reflection that stays
    static inline int ReflectSize = 128;       // pixels
    static inline float ReflectFar = 300;      // metres
    static inline int MaxAiBodies = 64;
    static inline float TrafficDistance = 1000;

    // Chooses the level at the start; later calls do nothing.
    static void Init();
    static void Set(int level, bool save);
    // Applies the level once more, to a new scene's sun and camera.
    static void Refresh();

    // ---- While the device is hot

    static constexpr float MinAutoScale = 0.6f;
    static constexpr int MaxTrim = 6;
    static float AutoScale() { return _autoScale; }
    static int AutoTrim() { return _autoTrim; }
    static void SetAutoScale(float s);  // of the picture's size
    static void SetAutoTrim(int trim);  // leaves out more with every step

    // ---- The panel

    // Made once, and hidden until the game logic's own button toggles it.
    static Platform::Ref<GraphicsQuality> AttachButton();
    static Platform::Ref<GraphicsQuality> Instance() { return _instance; }
    void Toggle();

  private:
    void Mark();
    static void ApplyTrim();
    static void ApplyResolution();

    static inline int _level = -1, _autoTrim = 0;
    static inline float _viewFactor = 1, _autoScale = 1;
    static inline Platform::Ref<GraphicsQuality> _instance;

    Platform::Ref<Platform::SceneObject> _panel;
    std::array<Platform::Ref<Platform::Button>, 4> _buttons;
};

struct IosClass {
    // None unless this is such a device.
    static std::optional<int> StartLevel();
    static int LevelOf(const std::string& model);
};

}  // namespace Velmora::World
