// The graphics quality: one of four levels, from fast (0) to beautiful (3). The player chooses it; until
// then, it depends on the device. While the device is too hot, the game logic can lower the quality further.
// Use it on the main thread only.
#pragma once

#include <array>
#include <string>

#include "platform/canvas/Controls.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::World {

// The static functions and fields hold the quality for the whole process. The component is the panel on which
// the player chooses a level.
class GraphicsQuality final : public Platform::Component {
  public:
    // The names of the levels, as the player sees them: low, medium, high, very high.
    static constexpr std::array<const char*, 4> Names{"ต่ำ", "กลาง", "สูง", "สูงมาก"};

    static int Level() { return _level; }  // 0 to 3, or -1 before the first call of Init or Set
    // How far the player can see at this level, from 0 to 1. At 1, it is as far as the time of day allows.
    static float ViewFactor() { return _viewFactor; }
    // Whether the level includes bloom, and the device is not too hot for it.
    static bool HasBloom();
    // Whether the start word "-shadows" allows shadows of the sun. Level 0 never has them.
    static bool SunShadowsOn();
    // Whether the start word "-realtimeprobe" allows reflections that change (see ReflectEvery).
    static bool RealtimeProbe();
    // Whether the device is a phone with little memory or slow graphics. Such phones start at level 0, except
    // those with iOS (see IosClass).
    static bool WeakPhone();

    // ---- Limits for the game logic, which it must observe by itself

    // Reflections of the surroundings on cars: seconds from one image to the next (0 means that the image
    // never changes), width and height of the image in pixels, and the distance in metres up to which it
    // shows objects.
    static inline float ReflectEvery = 0.25f;
    static inline int ReflectSize = 128;
    static inline float ReflectFar = 300;
    static inline int MaxAiBodies = 64;  // largest number of traffic cars with a body in the car physics
    static inline float TrafficDistance = 1000;  // distance in metres up to which there is traffic

    // Chooses the level at the start of the app: from the start word "-gfx", else the player's last choice,
    // else the device. Does nothing if there already is a level.
    static void Init();
    // Changes the level. If `save` is true, the app keeps it as the player's choice.
    static void Set(int level, bool save);
    // Applies the current level again. PcLook calls it for the sun of a new scene.
    static void Refresh();

    // ---- Lower quality while the device is too hot

    static constexpr float MinAutoScale = 0.6f;
    static constexpr int MaxTrim = 6;
    static float AutoScale() { return _autoScale; }  // factor for the rendered width and height
    static int AutoTrim() { return _autoTrim; }      // how many things are reduced, from 0 to MaxTrim
    // Lets a phone render fewer pixels: multiplies the width and height of the image by a factor from
    // MinAutoScale to 1, rounded to tenths.
    static void SetAutoScale(float scale);
    // Sets how many things are reduced or switched off, from 0 (none) to MaxTrim: reflections, antialiasing,
    // the details of shadows, the distance of traffic, bloom, and finally all shadows. Does nothing before
    // the first call of Init or Set.
    static void SetAutoTrim(int trim);

    // ---- The panel

    // Creates the panel at the first call. It is hidden: the game logic needs a button of its own that calls
    // Toggle. The order of the panel's canvas is 60, so a UiKit::Canvas without an order of its own covers
    // it.
    static Platform::Ref<GraphicsQuality> AttachButton();
    static Platform::Ref<GraphicsQuality> Instance() { return _instance; }  // the panel, or null
    void Toggle();                                                          // shows or hides the panel
    bool IsOpen() const { return _panel->IsActive(); }                      // whether the panel is shown

  private:
    void HighlightChosenLevel();
    static void ApplyTrim();        // reduces the settings of the level as SetAutoTrim says
    static void ApplyResolution();  // sets how many pixels a phone renders

    static inline int _level = -1, _autoTrim = 0;
    static inline float _viewFactor = 1, _autoScale = 1;
    static inline Platform::Ref<GraphicsQuality> _instance;

    Platform::Ref<Platform::SceneObject> _panel;
    std::array<Platform::Ref<Platform::Button>, 4> _buttons;
};

// Chooses the graphics level of an iPhone, iPad or iPod from the name of its model.
struct IosClass {
    // Returns the level for this device. Returns no value if it does not run iOS, or if the start word
    // "-tieriosold" is given.
    static std::optional<int> StartLevel();
    // Returns the level for a model name such as "iPhone14,2".
    static int LevelOf(const std::string& model);
};

}  // namespace Velmora::World
