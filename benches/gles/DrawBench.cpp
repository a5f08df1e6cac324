// What draws cost the main thread, our own work and the driver's together; the picture is tiny. Without a
// graphics chip most of it is the driver's, which copies all textures' states for each change of material.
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

// So many meshes, of which each takes the next one of the materials.
void DrawMeshes(benchmark::State& state) {
    static const GlContext context;
    MainThread::Claim();
    Screen::SetDisplay({8, 8});
    Drawing::Set(std::make_unique<GlDrawing>());
    const auto world = SceneObject::Create("world");
    world->Add<Camera>();
    const auto mesh = Demo::Surface("square", 1, 1, [](float u, float v) { return Vec3{u, v, 0}; });
    std::vector<Asset<Material>> looks;
    for (int i = 0; i < state.range(1); ++i) {
        looks.push_back(Make<Material>(*Resources::Load<Material>("Materials/CarPaint")));
        looks.back()->SetMainTexture(Demo::Paint("plain", 1, [](float, float) { return Colour::White(); }));
    }
    for (int i = 0; i < state.range(0); ++i) {
        const auto object = SceneObject::Create("thing", world);
        object->SetLocalPosition({0, 0, 1 + 0.4f * static_cast<float>(i)});
        object->Add<MeshRenderer>(mesh, looks[static_cast<std::size_t>(i) % looks.size()]);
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

// A title that grows from frame to frame, whose letters the device has to get.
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
