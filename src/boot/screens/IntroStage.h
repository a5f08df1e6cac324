// The intro, which plays once in each process: the logo grows on black, a grid lights up, and the image
// breaks into tiles that flip away. The loading screen appears behind them. For the main thread.
#pragma once

#include <array>
#include <functional>
#include <vector>

#include "platform/drawing/Camera.h"
#include "ui/UiKit.h"

namespace Velmora::UI {

// A shape on a canvas. The function Draw adds its triangles in every frame.
class IntroMesh : public Platform::Graphic {
  public:
    std::function<void(Platform::UiMesh& into)> Draw;
    Platform::Asset<Platform::Texture> Texture;  // null for a plain white shape

    IntroMesh() { CatchesClicks = false; }
    void AddTriangles(Platform::UiMesh& into) override;
};

class IntroStage : public Platform::Component {
  public:
    static constexpr int Cols = 12, Rows = 6;  // columns and rows of the grid, and of the tiles
    static constexpr float FlipAt = 3.6f;  // seconds until the tiles begin to flip; a tap starts them earlier
    static constexpr float FlipTime = 0.62f;    // seconds that the flip of one tile takes
    static constexpr float Perspective = 1100;  // distance of the viewer from the screen, in canvas units
    static constexpr float StreakLife = 0.46f;  // seconds that a streak is visible

    // Plays the intro, and calls `flipBegins` when the tiles begin to flip. If the intro has already played,
    // or with the start word "-nointro", only calls `flipBegins` immediately.
    static void Play(std::function<void()> flipBegins);

    explicit IntroStage(std::function<void()> flipBegins) : _flipBegins(std::move(flipBegins)) {}
    void Start() override;
    void Update() override;

  private:
    // All positions are in canvas units from the middle of the screen.
    struct Tile {
        Platform::Vec2 Center;
        Platform::Rect Uv;          // the part of the intro's image on this tile
        float Delay;                // seconds between the start of the flip and the tile's own start
        float SignY, SignX;         // 1 or -1: the directions in which the tile turns
        float MiddleTilt, EndTilt;  // degrees around the x axis, in the middle and at the end of its flip
    };
    // How a tile looks at one moment.
    struct TileView {
        std::array<Platform::Vec2, 4> Corners;
        float Progress;  // 0 before the flip, 1 when the tile has disappeared
        float Brightness, Alpha;
    };
    // A light that runs along a line of the grid, from A to B.
    struct Streak {
        Platform::Vec2 A, B;
        double Start;  // when the light appears, as Time::Real()
    };

    void BuildOverlay();  // creates the canvas in front of everything
    void BuildSplash();   // creates the image with the logo and the texts
    void BuildTiles();    // divides the image of the splash into tiles
    // Adapts the image and its tiles to the size of the screen, which changes if the phone is unfolded.
    void FitScreen();

    // Shows the logo as it is `seconds` after the start of the intro.
    void AnimateLogo(float seconds);
    // Adds a streak along a random edge of the grid.
    void AddStreak(double start);
    // Adds streaks all over the grid, which start later the farther they are from the logo.
    void AddBurst();
    void BeginFlip(double now);

    // ---- Drawing (IntroShapes.cpp)

    // Returns how the tile looks `seconds` after the start of the flip.
    TileView ViewOf(const Tile& tile, float seconds) const;
    void DrawTiles(Platform::UiMesh& into) const;
    void DrawEdges(Platform::UiMesh& into) const;
    void DrawLines(Platform::UiMesh& into);

    std::function<void()> _flipBegins;
    // When the intro and its flip have begun, as Time::Real(). _flipStart is -1 before the flip.
    double _start = 0, _flipStart = -1;
    bool _hasBurst = false;

    Platform::Ref<Platform::Camera> _camera;
    Platform::Ref<Platform::Canvas> _splashCanvas;
    Platform::Ref<Platform::Image> _splash, _logo;
    Platform::Ref<IntroMesh> _tiles, _edges, _lines;
    Platform::Asset<Platform::Material> _sweep;  // the light that moves over the logo

    Platform::PixelSize _screenSize;      // the size to which FitScreen has adapted the image
    float _width = 2400, _height = 1080;  // size of the canvas
    Platform::Vec2 _focus;                // a point on the logo, from which the flip spreads
    std::vector<Tile> _allTiles;
    std::vector<Streak> _streaks;
    float _nextStreak = 1.3f;  // when to add the next streak, in seconds after the start of the intro
    int _streaksMade = 0;
};

}  // namespace Velmora::UI
