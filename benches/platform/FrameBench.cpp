// Measures a frame without the renderer.
#include <benchmark/benchmark.h>

#include "platform/Frame.h"
#include "platform/core/Time.h"
#include "platform/drawing/Camera.h"
#include "platform/drawing/MeshRenderer.h"

namespace Velmora::Platform {
namespace {

struct Turning : Component {
    void Update() override { Object()->Rotate(Quat::AngleAxis(90 * Time::Delta(), Vec3::Up())); }
};

// Runs a frame with 2,000 objects, 50 of which turn, with and without a camera that searches for visible
// objects.
void FrameOf2000Objects(benchmark::State& state) {
    MainThread::Claim();
    const auto world = SceneObject::Create("world");
    const auto mesh = Make<Mesh>("box");
    mesh->SetPositions(std::vector<Vec3>{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}});
    mesh->SetTriangles(std::vector<std::uint32_t>{0, 1, 2});
    mesh->ComputeBounds();
    const auto material = Make<Material>(Make<Shader>("plain", "pixel\n"));
    if (state.range(0)) world->Add<Camera>();
    for (int i = 0; i < 2000; ++i) {
        const auto object = SceneObject::Create("thing", world);
        object->SetLocalPosition({static_cast<float>(i % 50 - 25), 0, static_cast<float>(i / 50)});
        object->Add<MeshRenderer>(mesh, material);
        if (i % 40 == 0) object->Add<Turning>();
    }
    for (auto unused : state) Frame::Run(0.01);
    Destroy(world);
    Frame::Run(0);
}
BENCHMARK(FrameOf2000Objects)->ArgName("camera")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace Velmora::Platform
