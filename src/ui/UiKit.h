// The UI kit, from which all screens are built in code: colours, fonts, shapes, a canvas that keeps its
// content clear of notches, and the usual controls. For the main thread.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "platform/canvas/Controls.h"

namespace Velmora::UI {

// Returns the colour with these channels, each from 0 to 255.
constexpr Platform::Colour Rgba(int r, int g, int b, int a = 255) {
    return {static_cast<float>(r) / 255, static_cast<float>(g) / 255, static_cast<float>(b) / 255,
            static_cast<float>(a) / 255};
}

enum class FontStyle { Normal, Bold, Italic, BoldItalic };

class UiKit {
  public:
    // The background, which can be a gradient from BgTop down to Bg.
    static constexpr Platform::Colour Bg = Rgba(10, 13, 22), BgTop = Rgba(22, 30, 54);
    // Panels, and buttons or highlighted rows on them.
    static constexpr Platform::Colour Card = Rgba(24, 29, 44, 235), CardHi = Rgba(34, 41, 62);
    // Input fields and their outlines.
    static constexpr Platform::Colour Field = Rgba(14, 18, 30), Line = Rgba(255, 255, 255, 22);
    // Buttons and everything that should stand out.
    static constexpr Platform::Colour Accent = Rgba(0, 200, 255), Accent2 = Rgba(124, 92, 255);
    // Normal text, and text that is less important.
    static constexpr Platform::Colour Text = Rgba(236, 240, 248), Muted = Rgba(140, 150, 172);
    // Success and failure.
    static constexpr Platform::Colour Good = Rgba(46, 214, 128), Bad = Rgba(255, 84, 104);

    // If set, called before the action of each button that Button() makes, for example to play a sound.
    static inline std::function<void()> Click;

    // ---- Fonts

    // Font, BoldFont and MonoFont are packaged with the app. If Font() is missing, a font of the system takes
    // its place; Font() itself takes the place of the other two.
    static Platform::Asset<Platform::Font> Font();
    static Platform::Asset<Platform::Font> BoldFont();
    static Platform::Asset<Platform::Font> MonoFont();
    // Makes a bold text use BoldFont(). Without this, the letters of its own font are thickened.
    static void Weights(const Platform::Ref<Platform::Label>& label);
    static Platform::TextStyle Weights(Platform::TextStyle style);
    // Makes the immediate-mode GUI use Font().
    static void GuiFont();

    // ---- Shapes (UiShapes.cpp). All but the gradient are white, and the Image that shows them gives them
    // their colour.

    // A rectangle with round corners, which can be stretched to any size.
    static Platform::Sprite Round(int radius);
    // An icon: "circle", "ring", a triangle that points "up" or "down", or an arrowhead that points "left" or
    // "right". Empty for any other name.
    static Platform::Sprite Shape(std::string_view kind);
    // A gradient from top to bottom. Creates a new texture at each call.
    static Platform::Asset<Platform::Texture2D> Gradient(const Platform::Colour& top,
                                                         const Platform::Colour& bottom);
    // A round spot that fades out towards its edge.
    static const Platform::Asset<Platform::Texture2D>& Radial();

    // ---- Layout

    // Creates a canvas over the whole screen. Canvases with higher orders are in front. Returns the rectangle
    // for the content, which always covers the safe area. To remove the canvas, destroy the parent of that
    // rectangle's object. Also creates an EventSystem if there is none, so you do not have to.
    static Platform::Ref<Platform::UiRect> Canvas(std::string name, int order = 100);
    // The part of the screen without notches and rounded corners, in pixels from the lower left corner. For
    // tests, App::CommandLine can contain "-safearea LEFT RIGHT BOTTOM TOP", the distances from the edges of
    // the screen.
    static Platform::Rect SafeArea();
    // Adds an invisible rectangle to the parent.
    static Platform::Ref<Platform::UiRect> Rect(std::string name,
                                                const Platform::Ref<Platform::UiRect>& parent);
    // Sets the size of a rectangle, and its offset from a point of its parent: (0, 0) is the lower left
    // corner, (1, 1) the upper right one. The offset is measured to the same point of the rectangle itself.
    static Platform::Ref<Platform::UiRect> Place(const Platform::Ref<Platform::UiRect>& rect,
                                                 Platform::Vec2 anchor, Platform::Vec2 size,
                                                 Platform::Vec2 offset = {});
    // Makes a rectangle as large as its parent, minus a margin on all sides.
    static Platform::Ref<Platform::UiRect> Fill(const Platform::Ref<Platform::UiRect>& rect,
                                                float margin = 0);

    // ---- Controls (UiControls.cpp). Each function adds one to the parent.

    // A coloured area with round corners.
    static Platform::Ref<Platform::Image> Panel(const Platform::Ref<Platform::UiRect>& parent,
                                                const Platform::Colour& colour, int radius = 28,
                                                std::string name = "Panel");
    static Platform::Ref<Platform::Label> Label(const Platform::Ref<Platform::UiRect>& parent,
                                                std::string text, float size = 36,
                                                const std::optional<Platform::Colour>& colour = {},
                                                Platform::TextAlign align = Platform::TextAlign::MiddleLeft,
                                                FontStyle style = FontStyle::Normal);
    // If textColour is missing, the text is dark on bright buttons and bright on dark ones.
    static Platform::Ref<Platform::Button> Button(const Platform::Ref<Platform::UiRect>& parent,
                                                  std::string text, std::function<void()> click,
                                                  const std::optional<Platform::Colour>& colour = {},
                                                  float size = 38,
                                                  const std::optional<Platform::Colour>& textColour = {});
    // A field for one line of text. `placeholder` is shown while it is empty.
    static Platform::Ref<Platform::TextInput> Input(const Platform::Ref<Platform::UiRect>& parent,
                                                    std::string placeholder, bool password = false,
                                                    float size = 38);
    // A check box with a text beside it. Only the box reacts to taps, not the text.
    static Platform::Ref<Platform::Toggle> Check(const Platform::Ref<Platform::UiRect>& parent,
                                                 std::string text, bool on, float size = 34);
    // A list that scrolls. Returns the column to which the rows have to be added, and sets `scroll` to the
    // view around it.
    static Platform::Ref<Platform::Column> List(const Platform::Ref<Platform::UiRect>& parent,
                                                Platform::Ref<Platform::ScrollView>& scroll);
    // A filled circle; `size` is its diameter.
    static Platform::Ref<Platform::Image> Dot(const Platform::Ref<Platform::UiRect>& parent,
                                              const Platform::Colour& colour, float size = 22);
};

// Keeps the rectangle of its object as large as the safe area when the screen changes.
class SafeFit : public Platform::Component {
  public:
    // Gives the rectangle its size. Update calls this only if the screen has changed.
    void Fit();
    void Update() override;

  private:
    Platform::Rect _area;         // the safe area at the last Fit
    Platform::PixelSize _screen;  // the size of the screen at the last Fit
};

}  // namespace Velmora::UI
