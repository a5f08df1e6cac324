// Tests that a frame allocates no memory if nothing changes.
#include <gtest/gtest.h>

#include "platform/Frame.h"
#include "platform/core/Time.h"
#include "platform/drawing/Camera.h"
#include "platform/drawing/MeshRenderer.h"
#include "standins/phone/HeapUse.h"

namespace Velmora::Platform {
namespace {

// Turns its object in Update and reads the direction in LateUpdate, so the measured frame also
// includes transforms that have to be computed again after a change.
struct Turning : Component {
    void Update() override { Object()->Rotate(Quat::AngleAxis(Time::Delta(), Vec3::Up())); }
    void LateUpdate() override { Seen = Object()->Forward(); }
    Vec3 Seen;
};

TEST(FrameCostTest, AllocatesNoMemoryWhileNothingChanges) {
    MainThread::Claim();
    const auto world = SceneObject::Create("world");
    const auto mesh = Make<Mesh>("box");
    mesh->SetPositions(std::vector<Vec3>{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}});
    mesh->SetTriangles(std::vector<std::uint32_t>{0, 1, 2});
    mesh->ComputeBounds();
    const auto material = Make<Material>(Make<Shader>("plain", "pixel\n"));
    world->Add<Camera>();
    for (int i = 0; i < 100; ++i) {
        const auto object = SceneObject::Create("thing", world);
        object->SetLocalPosition({0, 0, static_cast<float>(i)});
        object->Add<MeshRenderer>(mesh, material);
        // Ten of the 100 objects (0, 10, ... 90) turn and resume a coroutine in each frame, so
        // updates and coroutines are covered by the count as well.
        if (i % 10 == 0)
            object->Add<Turning>()->RunCoroutine([]() -> Coroutine {
                for (;;) co_await NextFrame();
            });
    }
    // The first frames may allocate, for example while lists grow to their final size. The fourth
    // is compared exactly, so a single allocation in it fails the test.
    for (int i = 0; i < 3; ++i) Frame::Run(0.1);
    const std::int64_t before = Testing::HeapUse::Allocations;
    Frame::Run(0.1);
    EXPECT_EQ(Testing::HeapUse::Allocations, before);
    Destroy(world);
    Frame::Run(0);
}

}  // namespace
}  // namespace Velmora::Platform
