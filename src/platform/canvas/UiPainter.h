// Draws the canvases and the immediate-mode GUI, and finds the graphic at a position. Only for use within
// this library.
#pragma once

#include <vector>

#include "platform/canvas/Graphic.h"

namespace Velmora::Platform {

class UiPainter {
  public:
    static UiPainter& Get();

    // Draws the canvases that are on the screen, and the immediate-mode GUI over them.
    void DrawScreen();
    // Draws the canvases that the camera shows.
    void DrawCanvasesOf(const Camera& camera);

    // Returns the topmost graphic at this position of the screen that catches clicks, or an empty reference.
    Ref<Graphic> GraphicAt(Vec2 pixel);

    std::vector<Canvas*> Canvases;  // all canvases that are on

  private:
    UiPainter();

    // Calls visit(Graphic&, const UiPlacement&, const Rect& clip) for each graphic that is on, in an object
    // and all below it. Starts with the lowest graphic, over which the others are drawn.
    template <class F>
    static void Visit(SceneObject& object, const UiPlacement& placement, const Rect& clip, F& visit);
    // Visits the graphics of all canvases that the camera `seenBy` shows, or of those on the screen if it is
    // nullptr.
    template <class F> void Visit(const Camera* seenBy, F visit);
    // Add triangles to _collected, for a single graphic or for the whole immediate-mode GUI.
    void CollectTriangles(Graphic& graphic, const UiPlacement& placement, const Rect& clip);
    void CollectGuiTriangles();
    // Passes the collected triangles to the renderer.
    void DrawCollected();

    UiMesh _collected;
    UiMesh _outlined;  // the triangles of a single graphic, which are copied for its outline
};

}  // namespace Velmora::Platform
