// The common style of the login screen and of the screens at the start: background, logo, colours, and the
// pieces from which they are built. For the main thread.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "ui/UiKit.h"

namespace Velmora::UI {

class LoginArt {
  public:
    static constexpr Platform::Colour Night = Rgba(5, 7, 10);   // almost black, for backgrounds
    static constexpr Platform::Colour Pri = Rgba(200, 16, 46);  // the primary colour, a red

    // Returns the packaged texture "login/" + name, or null if there is none. Its pixels cannot be read.
    static Platform::Asset<Platform::Texture2D> Tex(std::string_view name);
    static Platform::Asset<Platform::Texture2D> Bg() { return Tex("bg"); }
    static Platform::Asset<Platform::Texture2D> BgBlur() { return Tex("bg_blur"); }
    static Platform::Asset<Platform::Texture2D> Logo() { return Tex("logo"); }

    // ---- Layout. Lengths are in canvas units: a screen of 2400 x 1080 pixels has 2400 x 1080 of them.

    // Pixels for each canvas unit.
    static float CanvasScale();
    // Creates a canvas over the whole screen. Canvases with higher orders are in front. Returns the rectangle
    // for the content, which covers the safe area.
    static Platform::Ref<Platform::UiRect> Canvas(std::string name, int order);
    // The distance from the left edge of the safe area at which content is 96 units from the edge of the
    // screen. At least 24.
    static float Margin();
    // Returns the part of the texture, in texture coordinates, that fills the screen without distortion.
    static Platform::Rect CoverUv(const Platform::Asset<Platform::Texture>& texture);
    // Makes the image show that part of the texture, also after the size of the screen has changed.
    static void Cover(const Platform::Ref<Platform::Image>& image,
                      const Platform::Asset<Platform::Texture>& texture);

    // ---- Pieces

    // The alpha at one position of a gradient, both from 0 to 1.
    struct Stop {
        float Position, Alpha;
    };
    // Creates a white texture whose alpha changes from left to right if `across` is set, else from top to
    // bottom.
    static Platform::Asset<Platform::Texture2D> AlphaRamp(std::initializer_list<Stop> stops, bool across);
    // Darkens the lower, left and right edges of the rectangle.
    static void Shade(const Platform::Ref<Platform::UiRect>& bg);
    // Draws a thin outline with round corners around the rectangle.
    static Platform::Ref<Platform::Image> Ring(const Platform::Ref<Platform::UiRect>& box, int radius,
                                               const Platform::Colour& colour);
    // Adds the texture "login/" + name as a square image. If it is missing, the image is invisible.
    static Platform::Ref<Platform::Image> Icon(const Platform::Ref<Platform::UiRect>& parent,
                                               std::string_view name, float size,
                                               const Platform::Colour& colour = Platform::Colour::White());
    // Adds a text that is not wrapped, and not cut off if it is wider than its rectangle.
    static Platform::Ref<Platform::Label> Word(const Platform::Ref<Platform::UiRect>& parent,
                                               std::string text, float size, const Platform::Colour& colour,
                                               Platform::TextAlign align = Platform::TextAlign::MiddleLeft,
                                               bool bold = false);
    // Adds the logo and the game's name at the top of the rectangle, at a distance of `margin` from its left
    // edge.
    static void Brand(const Platform::Ref<Platform::UiRect>& rect, float margin);
    // Adds the background and the icon of a button near the upper right corner of the rectangle. `right` is
    // the distance from that corner to the button's right side, negative towards the left. `label` becomes
    // the name of the button's scene object, and `extra` is a short text after the icon.
    static Platform::Ref<Platform::Image> RailButton(const Platform::Ref<Platform::UiRect>& rect, float right,
                                                     float width, std::string_view icon, std::string label,
                                                     std::string extra = "");

    // ---- Background

    // Makes the image show the video while it plays, and the texture "bg" at other times.
    static void ShowBackground(const Platform::Ref<Platform::Image>& image);
    // Plays the packaged video "login/bg_loop" again and again. Does nothing if there is none. The video
    // pauses while all images of ShowBackground are off or destroyed, but stays in memory until StopVideo.
    static void PlayVideo();
    static void StopVideo();
};

}  // namespace Velmora::UI
