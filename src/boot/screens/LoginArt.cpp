/*
 * Provides the pieces that the start screens share: canvases, textures, shades, labels, buttons
 * and a background that fills the screen. The background has one state for the whole process.
 * ShowBackground adds an image to its list, and PlayVideo creates the player; they can be called
 * in either order, because UpdateImages chooses between the still picture and the video for every
 * listed image. The player's Started event switches the images to the video, and StopVideo
 * switches them back. Sizes are in the units of a 2400 x 1080 canvas, which CanvasScale converts
 * to pixels.
 */
#include "boot/screens/LoginArt.h"

#include <map>
#include <utility>

#include "base/Forever.h"
#include "base/Log.h"
#include "platform/Video.h"
#include "platform/assets/Resources.h"
#include "platform/device/Screen.h"
#include "ui/Painting.h"

namespace Velmora::UI {

using namespace Platform;

// Returns null if the package has no such texture, so callers must be ready for that.
Asset<Texture2D> LoginArt::Tex(std::string_view name) {
    const std::string path = "login/" + std::string(name);
    const auto texture = Resources::Load<Texture2D>(path);
    if (!texture) return {};
    texture->Wrap = WrapMode::Clamp;
    // The texture exists until the app ends, so its pixels should not stay in main memory.
    texture->DropPixels();
    // With its pixels dropped, the texture can only be restored from its packaged file. The path
    // is captured by value because this function outlives the call.
    texture->Recreate = [path]() -> Asset<Texture2D> {
        const auto file = Resources::Bytes(path);
        return file ? Texture2D::FromPackage(path, *file) : nullptr;
    };
    return texture;
}

// Width divided by height. A height of 0 counts as 1.
static float Aspect(int width, int height) {
    return static_cast<float>(width) / static_cast<float>(height < 2 ? 1 : height);
}

// ---- Layout

float LoginArt::CanvasScale() {
    // The geometric mean of the two ratios to the reference size, to agree with Canvas, where a
    // Match of 0.5 weighs width and height equally. A screen of 1200 x 1080 gives the root of 0.5,
    // about 0.71. Change the reference size in both places together.
    const auto [width, height] = Screen::Size();
    return std::sqrt(static_cast<float>(width) / 2400 * (static_cast<float>(height) / 1080));
}

// Returns the safe area, not the canvas. Callers that want to cover the whole screen use the
// parent of its object.
Ref<UiRect> LoginArt::Canvas(std::string name, int order) {
    const auto safe = UiKit::Canvas(std::move(name), order);
    const auto canvas = safe->Object()->Parent()->Get<Platform::Canvas>();
    canvas->Reference = {2400, 1080};
    canvas->Match = 0.5f;
    return safe;
}

float LoginArt::Margin() {
    // The safe area already moves its content inwards, so that distance is taken off the margin.
    // At scale 1, an inset of 40 pixels leaves 56 units, and one of 100 leaves the minimum of 24.
    return std::max(24.0f, 96 - UiKit::SafeArea().X / std::max(CanvasScale(), 0.01f));
}

// Returns the part of the texture that fills the screen without distortion; the rest is cut off
// equally on both sides. For a 1920 x 1080 texture on a 2400 x 1080 screen, own / screen is 0.8,
// so the middle 80% of the height is shown, starting at 0.1.
Rect LoginArt::CoverUv(const Asset<Texture>& texture) {
    if (!texture) return {0, 0, 1, 1};
    const auto [width, height] = Screen::Size();
    const float screen = Aspect(width, height);
    const float own = Aspect(texture->Width(), texture->Height());
    if (screen > own) return {0, (1 - own / screen) / 2, 1, own / screen};
    return {(1 - screen / own) / 2, 0, screen / own, 1};
}

namespace {

// Adapts the image on the same object when the size of the screen changes.
class ScreenCover : public Component {
  public:
    void LateUpdate() override {
        const PixelSize size = Screen::Size();
        // Stores the new size and compares the old one in a single step. The size starts as the
        // current one, because Cover has already set the right part.
        if (std::exchange(_size, size) == size) return;
        if (const auto image = Object()->Get<Image>())
            image->Shown.Part = LoginArt::CoverUv(image->Shown.Texture);
    }

  private:
    PixelSize _size = Screen::Size();
};

}  // namespace

void LoginArt::Cover(const Ref<Image>& image, const Asset<Texture>& texture) {
    image->Shown = {.Texture = texture, .Part = CoverUv(texture)};
    // UpdateImages calls Cover again and again for the same image, which must not collect several
    // of these components.
    if (!image->Object()->Get<ScreenCover>()) image->Object()->Add<ScreenCover>();
}

// ---- Pieces

// Returns the alpha at a position of the gradient, interpolated between the two nearest stops.
static float AlphaAt(std::initializer_list<LoginArt::Stop> stops, float position) {
    // The stops must be sorted by position. Starting at the second one guarantees that next[-1]
    // exists. A position before the first stop gets the first stop's alpha, because part is
    // clamped to 0.
    for (const auto* next = stops.begin() + 1; next < stops.end(); ++next) {
        if (next->Position < position) continue;
        const auto& last = next[-1];
        const float length = next->Position - last.Position;
        // Two stops at the same position would otherwise cause a division by zero.
        const float part = length == 0 ? 0 : std::clamp((position - last.Position) / length, 0.0f, 1.0f);
        return last.Alpha + (next->Alpha - last.Alpha) * part;
    }
    return stops.size() == 0 ? 0 : stops.end()[-1].Alpha;
}

Asset<Texture2D> LoginArt::AlphaRamp(std::initializer_list<Stop> stops, bool across) {
    // The ramp is one texel thick and is stretched by the image that shows it. Dividing by 63
    // makes the outermost texels hit positions 0 and 1 exactly. In a vertical ramp, row 63 has
    // position 0 and row 0 has position 1.
    return Paint(across ? 64 : 1, across ? 1 : 64, [&](int column, int row) {
        return White(AlphaAt(stops, static_cast<float>(across ? column : 63 - row) / 63));
    });
}

void LoginArt::Shade(const Ref<UiRect>& bg) {
    const auto add = [&bg](std::initializer_list<Stop> stops, bool across) {
        const auto shade = UiKit::Fill(UiKit::Rect("Shade", bg))->Object()->Add<Image>();
        shade->Shown.Texture = AlphaRamp(stops, across);
        // The ramps are white with varying alpha, so the colour comes from the tint alone.
        shade->Tint = Night;
        shade->CatchesClicks = false;
    };
    add({{0, 0}, {0.45f, 0}, {1, 0.85f}}, false);
    // This shade fades from 0.55 to nothing over the first 30% of the width; at 15% its alpha is
    // 0.275. The next one begins only at 78%, so the middle stays free of both.
    add({{0, 0.55f}, {0.3f, 0}, {1, 0}}, true);
    add({{0, 0}, {0.78f, 0}, {1, 0.5f}}, true);
}

// A thin outline with round corners, which can be stretched to any size.
static Sprite Outline(int radius) {
    // Paints one texture for each radius and keeps it until the process ends.
    static auto& kept = Forever<std::map<int, Asset<Texture2D>>>();
    auto& texture = kept[radius];
    if (!texture) {
        // The texture has 2 * radius + 2 texels per side. For radius 14 these are 30: two borders
        // of 14, and 2 texels between them that can be stretched.
        const int last = 2 * radius + 1;
        const auto r = static_cast<float>(radius);
        // Returns how far a column or row is from the part between the round corners. Inside, it is 0.
        const auto beyondMiddle = [&](int texel) {
            return std::max(r - static_cast<float>(std::min(texel, last - texel)) - 0.5f, 0.0f);
        };
        texture = Paint(last + 1, last + 1, [&](int column, int row) {
            const float distance = std::hypot(beyondMiddle(column), beyondMiddle(row));
            // The first factor fades the outer edge, the second the inner one. On a straight side
            // with radius 14, the two outermost texels have distances 13.5 and 12.5 and are
            // opaque; the third has 11.5 and is clear.
            return White(std::clamp(r - distance + 0.5f, 0.0f, 1.0f) *
                         std::clamp(distance - r + 2.5f, 0.0f, 1.0f));
        });
    }
    return {.Texture = texture, .Border = static_cast<float>(radius)};
}

Ref<Image> LoginArt::Ring(const Ref<UiRect>& box, int radius, const Colour& colour) {
    const auto ring = UiKit::Fill(UiKit::Rect("Ring", box))->Object()->Add<Image>();
    // With a radius of 2, the second factor in Outline would still be 0.5 in the middle and tint
    // the whole area. From 3 on, the middle is clear.
    ring->Shown = Outline(std::max(radius, 3));
    ring->Tint = colour;
    ring->CatchesClicks = false;
    return ring;
}

Ref<Image> LoginArt::Icon(const Ref<UiRect>& parent, std::string_view name, float size,
                          const Colour& colour) {
    const auto icon = UiKit::Rect("Icon", parent)->Object()->Add<Image>();
    icon->Box()->Size = {size, size};
    icon->Shown.Texture = Tex(name);
    // Without a texture the image would be a plain coloured square, so it is made invisible. It is
    // still returned, so callers can place it as usual.
    icon->Tint = icon->Shown.Texture ? colour : Colour::Clear();
    icon->CatchesClicks = false;
    return icon;
}

Ref<Label> LoginArt::Word(const Ref<UiRect>& parent, std::string text, float size, const Colour& colour,
                          TextAlign align, bool bold) {
    const auto word = UiKit::Label(parent, std::move(text), size, colour, align,
                                   bold ? FontStyle::Bold : FontStyle::Normal);
    word->Style.Wraps = false;
    return word;
}

void LoginArt::Brand(const Ref<UiRect>& rect, float margin) {
    constexpr Vec2 corner{0, 1};
    const auto texture = Logo();
    // The logo is 64 units high, and its width follows from its proportions: a 200 x 100 texture
    // becomes 128 wide. Without a logo, the word keeps the distance of a square one.
    const float width = texture ? 64 * Aspect(texture->Width(), texture->Height()) : 64;
    if (texture) {
        const auto logo = UiKit::Rect("Logo", rect)->Object()->Add<Image>();
        logo->Shown.Texture = texture;
        logo->CatchesClicks = false;
        UiKit::Place(logo->Box(), corner, {width, 64}, {margin, -72});
    }
    const auto word =
        Word(rect, "V E L M O R A   Z E L T A", 24, Colour::White(), TextAlign::MiddleLeft, true);
    UiKit::Place(word->Box(), corner, {460, 36}, {width + margin + 20, -86});
}

// The label only becomes the name of the panel's object; the text on the button is `extra`. An
// empty `extra` gives a button with just the icon.
Ref<Image> LoginArt::RailButton(const Ref<UiRect>& rect, float right, float width, std::string_view icon,
                                std::string label, std::string extra) {
    Colour face = Rgba(12, 15, 20);
    face.A = 0.42f;
    const auto panel = UiKit::Panel(rect, face, 14, std::move(label));
    UiKit::Place(panel->Box(), {1, 1}, {width, 64}, {right, -62});
    Ring(panel->Box(), 14, {1, 1, 1, 0.14f});
    const auto image = Icon(panel->Box(), icon, 32);
    if (!extra.empty()) {
        UiKit::Place(image->Box(), {0, 0.5f}, {32, 32}, {14, 0});
        const auto word =
            Word(panel->Box(), std::move(extra), 20, Colour::White(), TextAlign::MiddleLeft, true);
        // The text begins 8 units after the icon, which ends at 14 + 32 = 46.
        UiKit::Place(word->Box(), {0, 0.5f}, {40, 32}, {54, 0});
    }
    return panel;
}

// ---- Background

namespace {

struct Background {
    std::vector<Ref<Image>> Images;  // the images that were passed to ShowBackground
    Ref<VideoPlayer> Player;
    Asset<RenderTexture> VideoFrame;  // the texture that the video is drawn into
    bool IsRunning = false;           // whether the video has started, so that the texture is valid

    void UpdateImages() {
        // Images can be destroyed by their screens without notice here. Their references then
        // count as empty and are dropped before the loop uses them.
        std::erase_if(Images, [](const Ref<Image>& image) { return !image; });
        Asset<Texture> texture = LoginArt::Bg();
        if (IsRunning && VideoFrame) texture = VideoFrame;
        for (const Ref<Image>& image : Images) {
            LoginArt::Cover(image, texture);
            // If there is neither a video nor a picture, the image becomes a plain dark area.
            image->Tint = texture ? Colour::White() : LoginArt::Night;
        }
    }
};

Background& TheBackground() {
    static auto& background = Forever<Background>();
    return background;
}

// Pauses the video of its object while no image shows it, because decoding takes much processor time.
class VideoPauser : public Component {
  public:
    void LateUpdate() override {
        const auto isOn = [](const Ref<Image>& image) { return image && image->IsOn(); };
        // Needs the VideoPlayer on the same object, which is why PlayVideo adds the player first.
        // Empty references in the list count as images that are off.
        Object()->Get<VideoPlayer>()->SetEnabled(std::ranges::any_of(TheBackground().Images, isOn));
    }
};

}  // namespace

void LoginArt::ShowBackground(const Ref<Image>& image) {
    Background& background = TheBackground();
    // Lists each image once; passing it again only refreshes it.
    if (std::ranges::find(background.Images, image) == background.Images.end())
        background.Images.push_back(image);
    background.UpdateImages();
}

void LoginArt::PlayVideo() {
    Background& background = TheBackground();
    // A later call restarts the existing player if it has stopped, and does not create a second
    // one.
    if (background.Player) {
        if (!background.Player->IsPlaying()) background.Player->Play();
        return;
    }
    const auto clip = Resources::Load<VideoClip>("login/bg_loop");
    // Without the clip, the images keep the still picture.
    if (!clip) return;
    const auto object = SceneObject::Create("LoginVideo");
    object->SurviveLoads();
    background.VideoFrame = Make<RenderTexture>(clip->Width, clip->Height);
    background.Player = object->Add<VideoPlayer>();
    background.Player->Clip = clip;
    background.Player->Target = background.VideoFrame;
    background.Player->Loops = true;
    background.Player->Started.Add([&background] {
        background.IsRunning = true;
        background.UpdateImages();
    });
    background.Player->Failed.Add([](const std::string& message) {
        Log::Warning("login video: " + message);
        StopVideo();
    });
    // Play comes after both handlers are added, so that neither an early start nor an early
    // failure is missed.
    background.Player->Play();
    object->Add<VideoPauser>();
}

void LoginArt::StopVideo() {
    Background& background = TheBackground();
    // The order matters: the images first return to the still picture, then the player stops, and
    // only then is the texture destroyed. Otherwise an image or the player could still be using
    // it.
    background.IsRunning = false;
    background.UpdateImages();
    if (background.Player) {
        background.Player->Stop();
        Destroy(background.Player->Object());
    }
    Destroy(background.VideoFrame);
    background.VideoFrame = {};
}

}  // namespace Velmora::UI
