#include "platform/drawing/Drawing.h"

#include <algorithm>
#include <iterator>

#include "platform/assets/Resources.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

static std::unique_ptr<Drawing>& TheDrawing() {
    static auto drawing = std::make_unique<Drawing>();
    return drawing;
}

static bool isSuspended = false;

Drawing& Drawing::Current() {
    static Drawing drawsNothing;
    return isSuspended ? drawsNothing : *TheDrawing();
}
void Drawing::Set(std::unique_ptr<Drawing> drawing) { TheDrawing() = std::move(drawing); }

void Drawing::Replace(std::unique_ptr<Drawing> drawing) {
    Set(std::move(drawing));
    for (const auto& texture : Thing::Existing<Texture>())
        Scene::CallAndLogErrors("texture", [&] { texture->Restore(); });
    for (const auto& mesh : Thing::Existing<Mesh>())
        Scene::CallAndLogErrors("mesh", [&] { mesh->Restore(); });
}

void Drawing::SetResting(bool isResting) { isSuspended = isResting; }

void Drawing::PrepareNext() {
    static const std::vector<std::string> names = [] {
        std::vector<std::string> found = Resources::NamesBelow("Materials");
        std::ranges::copy(Resources::NamesBelow("Velmora"), std::back_inserter(found));
        return found;
    }();
    if (_preparedCount < names.size())
        Scene::CallAndLogErrors("material",
                                [&] { Prepare(Resources::Load<Material>(names[_preparedCount++])); });
}

void Drawing::Prepare(const Asset<Material>&) {}
void Drawing::Prepare(const Asset<Texture>&) {}
void Drawing::Copy(const Asset<RenderTexture>&, const Asset<RenderTexture>&, const Asset<Material>&, int) {}
Drawing::Target Drawing::CurrentTarget() { return {.Size = Screen::Size()}; }
Colour Drawing::ReadPixel(int, int) { return Colour::Clear(); }
void Drawing::Begin(const Camera&, const Asset<RenderTexture>&, std::span<const MeshDraw>) {}
void Drawing::DrawMeshes(std::span<const MeshDraw>) {}
void Drawing::DrawCanvas(const CanvasGeometry&) {}
void Drawing::BeginScreen() {}
void Drawing::EndFrame() {}

}  // namespace Velmora::Platform
