/*
 * Runs the intro from its creation until it removes its own object. Start builds an overlay and a
 * separate splash, which a camera draws into a texture that the overlay shows. Until the flip,
 * Update follows the screen size, animates the logo and adds streaks; BeginFlip then freezes the
 * texture, gives it to the tiles and calls the caller's function. The sign of _flipStart tells the
 * two phases apart, both here and in DrawLines. The drawing functions read the tiles and streaks
 * that are prepared here.
 */
#include "boot/screens/IntroStage.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/Random.h"
#include "boot/screens/LoadingScreen.h"
#include "boot/screens/LoginArt.h"
#include "data/StartWords.h"
#include "platform/assets/Resources.h"
#include "platform/core/Time.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"

namespace Velmora::UI {

using namespace Platform;

static constexpr int uiLayer = 5;  // the only layer that the splash's camera draws

void IntroStage::Play(std::function<void()> flipBegins) {
    static bool isPlayed = false;
    if (isPlayed || World::StartWords::Has("-nointro")) {
        if (flipBegins) flipBegins();
        return;
    }
    // Set when the intro is created, not when it ends. A second call during the intro therefore
    // calls its own function at once.
    isPlayed = true;
    const auto object = SceneObject::Create("IntroStage");
    object->SurviveLoads();
    object->Add<IntroStage>(std::move(flipBegins));
}

// ---- Construction

void IntroStage::Start() {
    _start = Time::Real();
    BuildOverlay();
    BuildSplash();
    // Must come last, because it gives a new texture to both _camera and _splash, which the two
    // calls above create.
    FitScreen();
}

void IntroStage::BuildOverlay() {
    // LoginArt::Canvas returns the safe area, so its parent is taken to cover the whole screen.
    // The order 32000 is higher than the loading screen's 30000.
    const auto canvas = LoginArt::Canvas("IntroCanvas", 32000)->Object()->Parent();
    canvas->SetParent(Object());
    // T follows from the member that is passed: _splash becomes an Image, the others become
    // IntroMesh.
    const auto add = [&]<class T>(const char* name, Ref<T>& graphic) {
        graphic = UiKit::Fill(UiKit::Rect(name, canvas->Get<UiRect>()))->Object()->template Add<T>();
    };
    add("Splash", _splash);
    add("Tiles", _tiles);
    add("Edges", _edges);
    add("Lines", _lines);
    // These functions hold a plain pointer to the stage, so the meshes must not be drawn after it
    // is gone.
    _tiles->Draw = [this](UiMesh& into) { DrawTiles(into); };
    _edges->Draw = [this](UiMesh& into) { DrawEdges(into); };
    _lines->Draw = [this](UiMesh& into) { DrawLines(into); };
    _tiles->Object()->SetActive(false);
    _edges->Object()->SetActive(false);
}

// The logo and the texts are drawn into a texture, so that the tiles can show parts of it.
void IntroStage::BuildSplash() {
    _camera = SceneObject::Create("IntroCamera", Object())->Add<Camera>();
    _camera->IsOrthographic = true;
    _camera->LayerMask = 1u << uiLayer;
    _camera->Depth = -50;

    _splashCanvas = SceneObject::Create("IntroSplash", Object())->Add<Canvas>();
    _splashCanvas->SeenBy = _camera;
    _splashCanvas->Reference = {2400, 1080};
    _splashCanvas->Match = 0.5f;

    if (const auto texture = LoginArt::Logo()) {
        const auto textureWidth = static_cast<float>(std::max(texture->Width(), 1));
        const auto textureHeight = static_cast<float>(texture->Height());
        // A logo more than twice as wide as high gets 820 units, any other 300. The height keeps
        // the proportions: 1000 x 250 pixels become 820 x 205 units.
        const float logoWidth = textureWidth > 2 * textureHeight ? 820 : 300;
        _logo = UiKit::Panel(_splashCanvas, {1, 1, 1, 0}, 0, "Logo");
        _logo->Shown.Texture = texture;
        UiKit::Place(_logo->Box(), {0.5f, 0.5f}, {logoWidth, logoWidth * textureHeight / textureWidth},
                     {0, 40});
        // Without the shader, _sweep stays null, and AnimateLogo leaves out the moving light.
        if (const auto shader = Resources::Load<Shader>("LogoSweep")) {
            _sweep = Make<Material>(shader);
            const auto sweep = UiKit::Panel(_logo->Box(), Colour::White(), 0, "Sweep");
            sweep->Shown.Texture = texture;
            sweep->Material = _sweep;
            UiKit::Fill(sweep->Box());
        }
    }
    const auto write = [this](std::string text, float size, float alpha, float anchor, Vec2 box, float y) {
        const auto label = UiKit::Label(_splashCanvas, std::move(text), size, Colour{1, 1, 1, alpha},
                                        TextAlign::MiddleCentre);
        // With the pivot in the middle, y is where the middle of the text lies, also for the line
        // anchored to the lower edge.
        UiKit::Place(label->Box(), {0.5f, anchor}, box, {0, y})->Pivot = {0.5f, 0.5f};
    };
    write("V  E  L  M  O  R  A     Z  E  L  T  A", 30, 0.8f, 0.5f, {1200, 60}, -180);
    write("เกมนี้เหมาะสำหรับผู้เล่นอายุ 13 ปีขึ้นไป", 20, 0.4f, 0, {1400, 40}, 40);
    // Comes after all the pieces are made. Anything added to this canvas later needs the layer
    // too, or the camera does not draw it.
    for (const auto& rect : _splashCanvas->Object()->GetAll<UiRect>()) rect->Object()->Layer = uiLayer;
}

void IntroStage::FitScreen() {
    const PixelSize size = Screen::Size();
    // Makes the call in every frame cheap. Past this line, the texture is replaced and all tiles
    // get new random values, so it must not run during the flip.
    if (size == _screenSize) return;
    _screenSize = size;
    _width = static_cast<float>(size.Width) / LoginArt::CanvasScale();
    _height = static_cast<float>(size.Height) / LoginArt::CanvasScale();
    _camera->Target =
        Make<RenderTexture>(std::max(size.Width, 16), std::max(size.Height, 16), TextureFormat::Rgba8, true);
    _splash->Shown.Texture = _camera->Target;
    BuildTiles();
}

void IntroStage::BuildTiles() {
    _allTiles.clear();
    // On a canvas 1080 units high, this is 70 units above the middle.
    _focus = {0, 0.064814806f * _height};
    const float width = _width / Cols;
    const float height = _height / Rows;
    const auto sign = [](float value) { return value < 0 ? -1.0f : 1.0f; };
    for (int i = 0; i < Rows; ++i)
        for (int j = 0; j < Cols; ++j) {
            const auto x = static_cast<float>(j);
            const auto y = static_cast<float>(i);
            const Vec2 center{width * (x + 0.5f) - _width / 2, height * (y + 0.5f) - _height / 2};
            const float distance = std::hypot(center.X - _focus.X, center.Y - _focus.Y);
            _allTiles.push_back(
                {.Center = center,
                 .Uv = {x / Cols, y / Rows, 1.0f / Cols, 1.0f / Rows},
                 .Delay = distance / std::hypot(_width, _height) * 0.82f + 0.12f * Random::Unit(),
                 .SignY = sign(center.X),
                 .SignX = sign(center.Y - _focus.Y),
                 .MiddleTilt = 4 + 5 * Random::Unit(),
                 .EndTilt = 8 + 10 * Random::Unit()});
        }
}

// ---- Animation

void IntroStage::Update() {
    const double now = Time::Real();
    if (_flipStart < 0) {
        FitScreen();
        const auto seconds = static_cast<float>(now - _start);
        AnimateLogo(seconds);
        // A loop, so that a slow frame catches up on the streaks it missed. The 26th is due at 1.3
        // + 25 * 0.085 = 3.425 seconds, shortly before FlipAt.
        for (; _nextStreak <= seconds && _streaksMade < 26; ++_streaksMade) {
            AddStreak(now);
            _nextStreak += 0.085f;
        }
        // The loading screen hides itself when the calls stop, so it is kept up here until the
        // flip. After that, other code has to call Draw.
        LoadingScreen::Draw("กำลังตรวจสอบการอัปเดต…", 0, "");
        if (seconds >= FlipAt || (seconds > 0.2f && Input::IsTapped())) BeginFlip(now);
        return;
    }
    const double flipped = now - _flipStart;
    // A player who skips the intro often taps several times. For a second, the tiles catch these taps,
    // because they hide the buttons behind them. A single frame can take longer than that, so taps that
    // arrive after it still belong to the tiles.
    if (flipped >= 1 && !Input::IsTapped()) _tiles->CatchesClicks = false;
    // Waits until the tiles have let go of the taps, even if the animation is already over.
    if (flipped >= 1.9 && !_tiles->CatchesClicks) return Destroy(Object());
    if (flipped >= 0.3 && !std::exchange(_hasBurst, true)) AddBurst();
}

void IntroStage::AnimateLogo(float seconds) {
    if (!_logo) return;
    // Grows from 0.3 to 1.9 seconds. At 1.1, growth is 0.5: the scale is already 0.9825, and the
    // logo is fully opaque.
    const float growth = std::clamp((seconds - 0.3f) / 1.6f, 0.0f, 1.0f);
    const float rest = 1 - growth;
    const float scale = 0.86f + 0.14f * (1 - rest * rest * rest);
    _logo->Object()->SetLocalScale({scale, scale, 1});
    _logo->Tint.A = std::clamp(2 * growth, 0.0f, 1.0f);
    const float sweep = std::clamp(seconds - 1.4f, 0.0f, 1.0f);
    // Moves _Band from -75 to 405 between 1.4 and 2.4 seconds, slowly at both ends.
    if (_sweep) _sweep->Set("_Band", 480 * sweep * sweep * (3 - 2 * sweep) - 75);
}

void IntroStage::AddStreak(double start) {
    const float width = _width / Cols;
    const float height = _height / Rows;
    // The lower left corner of a random tile, so the edge to the right or upwards from it stays
    // within the grid.
    const Vec2 corner{width * static_cast<float>(Random::Below(Cols)) - _width / 2,
                      height * static_cast<float>(Random::Below(Rows)) - _height / 2};
    const Vec2 next =
        Random::Unit() < 0.5f ? Vec2{corner.X + width, corner.Y} : Vec2{corner.X, corner.Y + height};
    const bool isForward = Random::Unit() < 0.5f;
    _streaks.push_back({isForward ? corner : next, isForward ? next : corner, start});
}

void IntroStage::AddBurst() {
    const double now = Time::Real();
    for (int i = 0; i < 81; ++i) {
        AddStreak(now);
        Streak& streak = _streaks.back();
        // A streak 1000 units from the focus starts 0.55 seconds later. DrawLines skips it until
        // then.
        streak.Start += std::hypot(streak.A.X - _focus.X, streak.A.Y - _focus.Y) * 0.00055f;
    }
}

void IntroStage::BeginFlip(double now) {
    _flipStart = now;
    _camera->SetEnabled(false);  // the last image stays in its texture
    _splashCanvas->Object()->SetActive(false);
    _splash->Object()->SetActive(false);
    _tiles->Texture = _camera->Target;
    _tiles->CatchesClicks = true;
    _tiles->Object()->SetActive(true);
    _edges->Object()->SetActive(true);
    // Called last, when the tiles already cover the screen, and emptied first so that it cannot
    // run twice.
    if (const auto flipBegins = std::exchange(_flipBegins, {})) flipBegins();
}

}  // namespace Velmora::UI
