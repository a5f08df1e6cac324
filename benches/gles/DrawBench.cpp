// What it costs the processor to hand draws to OpenGL: the picture is tiny.
#include <benchmark/benchmark.h>

#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/drawing/MeshRenderer.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "standins/showcase/Shapes.h"

namespace Velmora::Platform {
namespace {

void Draw1000Meshes(benchmark::State& state) {
    static const GlContext context;
    MainThread::Claim();
    Screen::Set({8, 8});
    Drawing::Set(std::make_unique<GlDrawing>());
    const auto world = SceneObject::Create("world");
    world->Add<Camera>();
    const auto mesh = Demo::Surface("square", 1, 1, [](float u, float v) { return Vec3{u, v, 0}; });
    const auto look = Make<Material>(*Resources::Load<Material>("Materials/CarPaint"));
    for (int i = 0; i < 1000; ++i) {
        const auto object = SceneObject::Create("thing", world);
        object->SetLocalPosition({0, 0, static_cast<float>(i)});
        object->Add<MeshRenderer>(mesh, look);
    }
    for (auto unused : state) Frame::Run(0.01);
    state.SetItemsProcessed(state.iterations() * 1000);
    Destroy(world);
    Frame::Run(0);
    Drawing::Set(std::make_unique<Drawing>());
}
BENCHMARK(Draw1000Meshes)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace Velmora::Platform
