// Draws the canvases, and finds what lies under a point. For the sources of this room.
#pragma once

#include <vector>

#include "platform/canvas/Graphic.h"

namespace Velmora::Platform {

class UiPainter {
  public:
    static UiPainter& Get();

    void DrawScreen();  // canvases on the screen, then the immediate GUI
    void DrawFor(const Camera& camera);

    // The topmost that catches clicks there, or none.
    Ref<Graphic> At(Vec2 pixel);

    std::vector<Canvas*> Canvases;  // those that are on

  private:
    UiPainter();

    // Calls visit(Graphic&, const UiPlacement&, const Rect& clip) from the lowest to the topmost one.
    template <class F>
    static void Visit(SceneObject& object, const UiPlacement& place, const Rect& clip, F& visit);
    // The same for the canvases that a camera sees, or those on the screen.
    template <class F> void Visit(const Camera* seenBy, F visit);
    void Fill(Graphic& graphic, const UiPlacement& place, const Rect& clip);
    void FillGui();
    void Send();

    UiMesh _shape;
    UiMesh _edged;  // a graphic that gets an outline
};

}  // namespace Velmora::Platform
