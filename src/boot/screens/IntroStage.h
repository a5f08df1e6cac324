// The splash of a start: the logo grows on black, a grid lights up, and the picture breaks into tiles that
// flip away from the loading screen under it. Once for each process; for the main thread.
#pragma once

#include <array>
#include <functional>
#include <vector>

#include "platform/drawing/Camera.h"
#include "ui/UiKit.h"

namespace Velmora::UI {

// A shape that a function draws anew in every frame.
class IntroMesh : public Platform::Graphic {
  public:
    std::function<void(Platform::UiMesh& into)> Draw;
    Platform::Asset<Platform::Texture> Texture;  // white when there is none

    IntroMesh() { CatchesClicks = false; }
    void AddTriangles(Platform::UiMesh& into) override;
};

class IntroStage : public Platform::Component {
  public:
    static constexpr int Cols = 12, Rows = 6;
    static constexpr float FlipAt = 3.6f, FlipTime = 0.62f, Perspective = 1100, StreakLife = 0.46f;

    // Calls it once: when the flip begins, or at once where no intro plays.
    static void Play(std::function<void()> atTurn);

    explicit IntroStage(std::function<void()> atTurn) : _atTurn(std::move(atTurn)) {}
    void Start() override;
    void Update() override;

  private:
    // Lengths are in canvas units from the middle of the screen.
    struct Tile {
        Platform::Vec2 Center;
        Platform::Rect Uv;
        float Delay;  // seconds from the start of the flip
        float SignY, SignX;
        float Rx0, Rx1;  // degrees
    };
    struct Pose {
        std::array<Platform::Vec2, 4> Corners;
        float Done;  // 0 to 1; the tile is gone at the end
        float Brightness, Alpha;
    };
    struct Streak {
        Platform::Vec2 A, B;
        double Born;
    };

    void BuildOverlay();
    void BuildSplash();
    void BuildTiles();

    void Animate(float t);
    void AddStreak(double born);
    void AddBurst();
    void BeginFlip(double now);

    Pose TilePose(const Tile& tile, float u) const;
    void DrawTiles(Platform::UiMesh& into) const;
    void DrawEdges(Platform::UiMesh& into) const;
    void DrawLines(Platform::UiMesh& into);

    std::function<void()> _atTurn;
    double _t0 = 0, _flipStart = -1;
    bool _hasBurst = false;

    Platform::Ref<Platform::Camera> _camera;
    Platform::Ref<Platform::Canvas> _splashCanvas;
    Platform::Ref<Platform::Image> _splash, _logo;
    Platform::Ref<IntroMesh> _tiles, _edges, _lines;
    Platform::Asset<Platform::Material> _sweep;

    float _w = 2400, _h = 1080;
    Platform::Vec2 _focus;
    std::vector<Tile> _all;
    std::vector<Streak> _streaks;
    float _nextStreak = 1.3f;
    int _streaksMade = 0;
};

}  // namespace Velmora::UI
