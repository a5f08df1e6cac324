// How long the main thread takes to draw a frame, with the time that it spends in the graphics driver.
#include <benchmark/benchmark.h>

#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/Graphic.h"
#include "platform/drawing/MeshRenderer.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "standins/showcase/Shapes.h"

namespace Velmora::Platform {
namespace {

// Draws many meshes into a tiny image, so that the number of pixels does not matter. If there are several
// materials, each mesh has another one than the mesh before. Without a graphics chip, most of the time is
// then spent in the driver, which copies the state of all textures whenever the material changes.
void DrawMeshes(benchmark::State& state) {
    static const GlContext context;
    MainThread::Claim();
    Screen::SetDisplay({8, 8});
    Drawing::Set(std::make_unique<GlDrawing>());
    const auto world = SceneObject::Create("world");
    world->Add<Camera>();
    const auto mesh = Demo::MakeSurface("square", 1, 1, [](float u, float v) { return Vec3{u, v, 0}; });
    std::vector<Asset<Material>> materials;
    for (int i = 0; i < state.range(1); ++i) {
        materials.push_back(Make<Material>(*Resources::Load<Material>("Materials/CarPaint")));
        materials.back()->SetMainTexture(
            Demo::MakeTexture("plain", 1, [](float, float) { return Colour::White(); }));
    }
    for (int i = 0; i < state.range(0); ++i) {
        const auto object = SceneObject::Create("thing", world);
        object->SetLocalPosition({0, 0, 1 + 0.4f * static_cast<float>(i)});
        object->Add<MeshRenderer>(mesh, materials[static_cast<std::size_t>(i) % materials.size()]);
    }
    for (auto unused : state) Frame::Run(0.01);
    state.SetItemsProcessed(state.iterations() * state.range(0));
    Destroy(world);
    Frame::Run(0);
    Drawing::Set(std::make_unique<Drawing>());
}
BENCHMARK(DrawMeshes)
    ->ArgNames({"meshes", "materials"})
    ->Args({1000, 1})
    ->Args({1000, 200})
    ->Args({2000, 100})
    ->Unit(benchmark::kMicrosecond);

// Draws a text that grows from frame to frame, so that its glyphs must be drawn and uploaded again and again.
void GrowingText(benchmark::State& state) {
    static const GlContext context;
    MainThread::Claim();
    Screen::SetDisplay({1920, 1080});
    Drawing::Set(std::make_unique<GlDrawing>());
    const auto canvas = SceneObject::Create("title")->Add<Canvas>();
    const auto text = canvas->NewChild("text");
    const auto label = text->Object()->Add<Label>();
    label->Tint = Colour::White();
    label->Text = "A new record";
    label->Style.Size = 40;
    text->Size = {1000, 100};
    float scale = 1;
    for (auto unused : state) {
        scale = scale < 3 ? scale * 1.003f : 1;
        text->Object()->SetLocalScale({scale, scale, 1});
        Frame::Run(0.01);
    }
    Destroy(canvas->Object());
    Frame::Run(0);
    Drawing::Set(std::make_unique<Drawing>());
}
BENCHMARK(GrowingText)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace Velmora::Platform
