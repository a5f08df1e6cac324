#include "boot/screens/LoginArt.h"

#include <map>

#include "base/Forever.h"
#include "base/Log.h"
#include "platform/Video.h"
#include "platform/assets/Resources.h"
#include "platform/device/Screen.h"
#include "ui/Painting.h"

namespace Velmora::UI {

using namespace Platform;

Asset<Texture2D> LoginArt::Tex(std::string_view name) {
    const auto picture = Resources::Load<Texture2D>("login/" + std::string(name));
    if (picture) picture->Wrap = WrapMode::Clamp;
    return picture;
}

static float Aspect(int width, int height) {
    return static_cast<float>(width) / static_cast<float>(height < 2 ? 1 : height);
}

// ---- Layout

float LoginArt::CanvasScale() {
    const auto [width, height] = Screen::Size();
    return std::sqrt(static_cast<float>(width) / 2400 * (static_cast<float>(height) / 1080));
}

Ref<UiRect> LoginArt::Canvas(std::string name, int order) {
    const auto safe = UiKit::Canvas(std::move(name), order);
    const auto canvas = safe->Object()->Parent()->Get<Platform::Canvas>();
    canvas->Reference = {2400, 1080};
    canvas->Match = 0.5f;
    return safe;
}

float LoginArt::Margin() {
    return std::max(24.0f, 96 - UiKit::SafeArea().X / std::max(CanvasScale(), 0.01f));
}

Rect LoginArt::CoverUv(const Asset<Texture>& picture) {
    if (!picture) return {0, 0, 1, 1};
    const auto [width, height] = Screen::Size();
    const float screen = Aspect(width, height), own = Aspect(picture->Width(), picture->Height());
    if (screen > own) return {0, (1 - own / screen) / 2, 1, own / screen};
    return {(1 - screen / own) / 2, 0, screen / own, 1};
}

// ---- Pieces

static float AlphaAt(std::initializer_list<LoginArt::Stop> stops, float t) {
    for (const auto* b = stops.begin() + 1; b < stops.end(); ++b) {
        if (b->Position < t) continue;
        const auto& a = b[-1];
        const float length = b->Position - a.Position;
        const float part = length == 0 ? 0 : std::clamp((t - a.Position) / length, 0.0f, 1.0f);
        return a.Alpha + (b->Alpha - a.Alpha) * part;
    }
    return stops.size() == 0 ? 0 : stops.end()[-1].Alpha;
}

Asset<Texture2D> LoginArt::AlphaRamp(std::initializer_list<Stop> stops, bool across) {
    return Paint(across ? 64 : 1, across ? 1 : 64, [&](int column, int row) {
        return White(AlphaAt(stops, static_cast<float>(across ? column : 63 - row) / 63));
    });
}

void LoginArt::Shade(const Ref<UiRect>& bg) {
    const auto add = [&bg](std::initializer_list<Stop> stops, bool across) {
        const auto shade = UiKit::Fill(UiKit::Rect("Shade", bg))->Object()->Add<Image>();
        shade->Shown.Texture = AlphaRamp(stops, across);
        shade->Tint = Night;
        shade->CatchesClicks = false;
    };
    add({{0, 0}, {0.45f, 0}, {1, 0.85f}}, false);
    add({{0, 0.55f}, {0.3f, 0}, {1, 0}}, true);
    add({{0, 0}, {0.78f, 0}, {1, 0.5f}}, true);
}

static Sprite Outline(int radius) {
    static auto& kept = Forever<std::map<int, Asset<Texture2D>>>();
    auto& picture = kept[radius];
    if (!picture) {
        const int last = 2 * radius + 1;
        const auto r = static_cast<float>(radius);
        const auto beyond = [&](int texel) {
            return std::max(r - static_cast<float>(std::min(texel, last - texel)) - 0.5f, 0.0f);
        };
        picture = Paint(last + 1, last + 1, [&](int column, int row) {
            const float s = std::hypot(beyond(column), beyond(row));
            return White(std::clamp(r - s + 0.5f, 0.0f, 1.0f) * std::clamp(s - r + 2.5f, 0.0f, 1.0f));
        });
    }
    return {.Texture = picture, .Border = static_cast<float>(radius)};
}

Ref<Image> LoginArt::Ring(const Ref<UiRect>& box, int radius, const Colour& colour) {
    const auto ring = UiKit::Fill(UiKit::Rect("Ring", box))->Object()->Add<Image>();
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
    const auto picture = Logo();
    const float width = picture ? 64 * Aspect(picture->Width(), picture->Height()) : 64;
    if (picture) {
        const auto logo = UiKit::Rect("Logo", rect)->Object()->Add<Image>();
        logo->Shown.Texture = picture;
        logo->CatchesClicks = false;
        UiKit::Place(logo->Box(), corner, {width, 64}, {margin, -72});
    }
    const auto word =
        Word(rect, "V E L M O R A   Z E L T A", 24, Colour::White(), TextAlign::MiddleLeft, true);
    UiKit::Place(word->Box(), corner, {460, 36}, {width + margin + 20, -86});
}

Ref<Image> LoginArt::RailButton(const Ref<UiRect>& rect, float right, float width, std::string_view icon,
                                std::string label, std::string extra) {
    Colour face = Rgba(12, 15, 20);
    face.A = 0.42f;
    const auto panel = UiKit::Panel(rect, face, 14, std::move(label));
    UiKit::Place(panel->Box(), {1, 1}, {width, 64}, {right, -62});
    Ring(panel->Box(), 14, {1, 1, 1, 0.14f});
    const auto picture = Icon(panel->Box(), icon, 32);
    if (!extra.empty()) {
        UiKit::Place(picture->Box(), {0, 0.5f}, {32, 32}, {14, 0});
        const auto word =
            Word(panel->Box(), std::move(extra), 20, Colour::White(), TextAlign::MiddleLeft, true);
        UiKit::Place(word->Box(), {0, 0.5f}, {40, 32}, {54, 0});
    }
    return panel;
}

// ---- Background

namespace {

struct Background {
    std::vector<Ref<Image>> Shows;
    Ref<VideoPlayer> Player;
    Asset<RenderTexture> Picture;  // what the player draws
    bool IsRunning = false;

    void Show() {
        std::erase_if(Shows, [](const Ref<Image>& image) { return !image; });
        Asset<Texture> picture = LoginArt::Bg();
        if (IsRunning && Picture) picture = Picture;
        for (const Ref<Image>& image : Shows) {
            image->Shown = {.Texture = picture, .Part = LoginArt::CoverUv(picture)};
            image->Tint = picture ? Colour::White() : LoginArt::Night;
        }
    }
};

Background& TheBackground() {
    static auto& background = Forever<Background>();
    return background;
}

}  // namespace

void LoginArt::ShowBackground(const Ref<Image>& image) {
    Background& background = TheBackground();
    if (std::ranges::find(background.Shows, image) == background.Shows.end())
        background.Shows.push_back(image);
    background.Show();
}

void LoginArt::PlayVideo() {
    Background& background = TheBackground();
    if (background.Player) {
        if (!background.Player->IsPlaying()) background.Player->Play();
        return;
    }
    const auto clip = Resources::Load<VideoClip>("login/bg_loop");
    if (!clip) return;
    const auto object = SceneObject::Create("LoginVideo");
    object->SurviveLoads();
    background.Picture = Make<RenderTexture>(clip->Width, clip->Height);
    background.Player = object->Add<VideoPlayer>();
    background.Player->Clip = clip;
    background.Player->Target = background.Picture;
    background.Player->Loops = true;
    background.Player->Started.Add([&background] {
        background.IsRunning = true;
        background.Show();
    });
    background.Player->Failed.Add([](const std::string& message) {
        Log::Warning("login video: " + message);
        StopVideo();
    });
    background.Player->Play();
}

void LoginArt::StopVideo() {
    Background& background = TheBackground();
    background.IsRunning = false;
    background.Show();
    if (background.Player) {
        background.Player->Stop();
        Destroy(background.Player->Object());
    }
    Destroy(background.Picture);
    background.Picture = {};
}

}  // namespace Velmora::UI
