// The kit of which all screens are built in code: colours, fonts, shapes, a canvas that keeps clear of
// notches, and the usual controls. For the main thread.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "platform/canvas/Controls.h"

namespace Velmora::UI {

// A colour by its 8-bit channels.
constexpr Platform::Colour Rgba(int r, int g, int b, int a = 255) {
    return {static_cast<float>(r) / 255, static_cast<float>(g) / 255, static_cast<float>(b) / 255,
            static_cast<float>(a) / 255};
}

enum class FontStyle { Normal, Bold, Italic, BoldItalic };

class UiKit {
  public:
    static constexpr Platform::Colour Bg = Rgba(10, 13, 22), BgTop = Rgba(22, 30, 54),
                                      Card = Rgba(24, 29, 44, 235), CardHi = Rgba(34, 41, 62),
                                      Field = Rgba(14, 18, 30), Line = Rgba(255, 255, 255, 22),
                                      Accent = Rgba(0, 200, 255), Accent2 = Rgba(124, 92, 255),
                                      Text = Rgba(236, 240, 248), Muted = Rgba(140, 150, 172),
                                      Good = Rgba(46, 214, 128), Bad = Rgba(255, 84, 104);

    // Runs before the action of each button, for a click's sound.
    static inline std::function<void()> Click;

    // ---- Fonts

    static Platform::Asset<Platform::Font> Font();
    static Platform::Asset<Platform::Font> BoldFont();
    static Platform::Asset<Platform::Font> MonoFont();
    // Gives bold texts the bold font in place of a thickened one.
    static void Weights(const Platform::Ref<Platform::Label>& label);
    static Platform::TextStyle Weights(Platform::TextStyle style);
    // Has the immediate GUI write in Font().
    static void GuiFont();

    // ---- Shapes, white but for the gradient

    static Platform::Sprite Round(int radius);
    // "circle", "ring", "up", "down", "left" or "right".
    static Platform::Sprite Shape(std::string_view kind);
    // A new one each time.
    static Platform::Asset<Platform::Texture2D> Gradient(const Platform::Colour& top,
                                                         const Platform::Colour& bottom);
    static const Platform::Asset<Platform::Texture2D>& Radial();

    // ---- Layout

    // Over the whole screen; gives the rectangle for the content, which stays in the safe area. Its parent
    // is the canvas: who destroys that leaves nothing behind.
    static Platform::Ref<Platform::UiRect> Canvas(std::string name, int order = 100);
    // In pixels, origin bottom-left. The word "-safearea" with left, right, bottom and top insets, on the
    // process's own command line, stands in for what the device says.
    static Platform::Rect SafeArea();
    static Platform::Ref<Platform::UiRect> Rect(std::string name,
                                                const Platform::Ref<Platform::UiRect>& parent);
    static Platform::Ref<Platform::UiRect> Place(const Platform::Ref<Platform::UiRect>& rect,
                                                 Platform::Vec2 anchor, Platform::Vec2 size,
                                                 Platform::Vec2 offset = {});
    static Platform::Ref<Platform::UiRect> Fill(const Platform::Ref<Platform::UiRect>& rect,
                                                float margin = 0);

    // ---- Controls

    static Platform::Ref<Platform::Image> Panel(const Platform::Ref<Platform::UiRect>& parent,
                                                const Platform::Colour& colour, int radius = 28,
                                                std::string name = "Panel");
    static Platform::Ref<Platform::Label> Label(const Platform::Ref<Platform::UiRect>& parent,
                                                std::string text, float size = 36,
                                                const std::optional<Platform::Colour>& colour = {},
                                                Platform::TextAlign align = Platform::TextAlign::MiddleLeft,
                                                FontStyle style = FontStyle::Normal);
    static Platform::Ref<Platform::Button> Button(const Platform::Ref<Platform::UiRect>& parent,
                                                  std::string text, std::function<void()> click,
                                                  const std::optional<Platform::Colour>& colour = {},
                                                  float size = 38,
                                                  const std::optional<Platform::Colour>& textColour = {});
    static Platform::Ref<Platform::TextInput> Input(const Platform::Ref<Platform::UiRect>& parent,
                                                    std::string placeholder, bool password = false,
                                                    float size = 38);
    static Platform::Ref<Platform::Toggle> Check(const Platform::Ref<Platform::UiRect>& parent,
                                                 std::string text, bool on, float size = 34);
    // Gives what takes the rows; `scroll` becomes the view around it.
    static Platform::Ref<Platform::Column> List(const Platform::Ref<Platform::UiRect>& parent,
                                                Platform::Ref<Platform::ScrollView>& scroll);
    static Platform::Ref<Platform::Image> Dot(const Platform::Ref<Platform::UiRect>& parent,
                                              const Platform::Colour& colour, float size = 22);
};

// Keeps its rectangle on the safe area of the screen.
class SafeFit : public Platform::Component {
  public:
    void Fit();
    void Update() override;

  private:
    Platform::Rect _area;
    Platform::PixelSize _screen;
};

}  // namespace Velmora::UI
