// The shared look of the login and start-up screens: pictures, a looping video behind them, shades, outlines
// and the brand. For the main thread.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "ui/UiKit.h"

namespace Velmora::UI {

class LoginArt {
  public:
    static constexpr Platform::Colour Night = Rgba(5, 7, 10), Pri = Rgba(200, 16, 46);

    // The packaged picture "login/" + name, or none.
    static Platform::Asset<Platform::Texture2D> Tex(std::string_view name);
    static Platform::Asset<Platform::Texture2D> Bg() { return Tex("bg"); }
    static Platform::Asset<Platform::Texture2D> BgBlur() { return Tex("bg_blur"); }
    static Platform::Asset<Platform::Texture2D> Logo() { return Tex("logo"); }

    // ---- Layout, in units of a screen of 2400 x 1080

    static float CanvasScale();
    static Platform::Ref<Platform::UiRect> Canvas(std::string name, int order);
    // What puts content of the safe area 96 units from the left edge of the screen.
    static float Margin();
    // The part of the picture that fills the screen without distortion.
    static Platform::Rect CoverUv(const Platform::Asset<Platform::Texture>& picture);

    // ---- Pieces

    struct Stop {
        float Position, Alpha;
    };
    // From left to right, or from top to bottom.
    static Platform::Asset<Platform::Texture2D> AlphaRamp(std::initializer_list<Stop> stops, bool across);
    // Darkens the lower, left and right edges.
    static void Shade(const Platform::Ref<Platform::UiRect>& bg);
    static Platform::Ref<Platform::Image> Ring(const Platform::Ref<Platform::UiRect>& box, int radius,
                                               const Platform::Colour& colour);
    static Platform::Ref<Platform::Image> Icon(const Platform::Ref<Platform::UiRect>& parent,
                                               std::string_view name, float size,
                                               const Platform::Colour& colour = Platform::Colour::White());
    // One line that may run over its rectangle.
    static Platform::Ref<Platform::Label> Word(const Platform::Ref<Platform::UiRect>& parent,
                                               std::string text, float size, const Platform::Colour& colour,
                                               Platform::TextAlign align = Platform::TextAlign::MiddleLeft,
                                               bool bold = false);
    static void Brand(const Platform::Ref<Platform::UiRect>& rect, float margin);
    // The face of a button at the right edge; the label names it.
    static Platform::Ref<Platform::Image> RailButton(const Platform::Ref<Platform::UiRect>& rect, float right,
                                                     float width, std::string_view icon, std::string label,
                                                     std::string extra = "");

    // ---- Background

    // From now on the image shows the video while it runs, and the picture "bg" else.
    static void ShowBackground(const Platform::Ref<Platform::Image>& image);
    static void PlayVideo();
    static void StopVideo();
};

}  // namespace Velmora::UI
