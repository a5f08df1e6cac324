#include "platform/drawing/Drawing.h"

namespace Velmora::Platform {

static std::unique_ptr<Drawing>& TheDrawing() {
    static auto drawing = std::make_unique<Drawing>();
    return drawing;
}

static bool isResting = false;

Drawing& Drawing::Current() {
    static Drawing nothing;
    return isResting ? nothing : *TheDrawing();
}
void Drawing::Set(std::unique_ptr<Drawing> drawing) { TheDrawing() = std::move(drawing); }
void Drawing::SetResting(bool rests) { isResting = rests; }

void Drawing::Copy(const Asset<RenderTexture>&, const Asset<RenderTexture>&, const Asset<Material>&, int) {}
Drawing::Target Drawing::Now() { return {.Size = Screen::Size()}; }
Colour Drawing::Pixel(int, int) { return Colour::Clear(); }
void Drawing::Begin(const Camera&, const Asset<RenderTexture>&, std::span<const MeshDraw>) {}
void Drawing::DrawMeshes(std::span<const MeshDraw>) {}
void Drawing::DrawCanvas(const CanvasPicture&) {}
void Drawing::BeginScreen() {}
void Drawing::EndFrame() {}

}  // namespace Velmora::Platform
