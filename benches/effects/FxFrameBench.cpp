// Measures a frame of the newer effects without drawing: its time, and how often it allocates memory.
#include <benchmark/benchmark.h>

#include "base/Files.h"
#include "data/GameData.h"
#include "effects/manager/FxManager.h"
#include "platform/Frame.h"
#include "standins/files/FakeCar.h"
#include "standins/files/SceneWriter.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/HeapUse.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Platform;
using namespace Testing;

constexpr int AddsLight = 2, CoversOthers = 6;  // destination factors for blending

// Makes one emitter that releases a particle every 10 time units. Each lives for 1000, so 1000 /
// 10 = 100 are alive at once, and the three emitters of an effect together reach 300.
SceneNode Sparks(int destinationFactor) {
    Testing::FxEmitter e;
    e.Life = 1000;
    e.Interval = 10;
    e.Count = 1;
    // This limit and the end of the node are set very high, so that emission does not run dry
    // during the measurement.
    e.MaxEmits = 1'000'000;
    e.Dst = destinationFactor;
    e.Shape = static_cast<int>(FxEmitterShape::Ring);
    e.ShapeInner = {9, 0, 0};
    e.ShapeSize = {1, 1, 0};
    e.SpeedMin = 1;
    e.Cone = 0.4f;
    e.SizeMin = {0.3f, 0.3f, 1};
    e.CurveS = {{0, 1000}, {1, 0.2f}};
    e.Alpha = {{0, 1000}, {1, 0}};
    e.Texture = "a missing texture";
    return {.Class = "ReParticle", .Body = ParticleNode{.End = 1'000'000'000, .Emitters = {e}}.Written()};
}

// The argument is the number of effects, each with 300 particles and ten meshes. There are also smoke and
// bubbles of a car.
void FrameOfEffects(benchmark::State& state) {
    MainThread::Claim();
    const TempFolder folder;
    GameData::SetRoot(folder.Path);
    Files::CreateFolders(folder / "effect");
    const StreamWriter turn = Floats({{0, {0}}, {1000, {6}}});
    // The additive emitters stand on both sides of the one that covers, so neighbours in this list
    // never share a destination factor.
    SceneNode root{.Class = "ReFx",
                   .Body = StreamWriter().Zeros(12)(std::uint32_t{0}, std::uint32_t{1'000'000'000}).Zeros(2),
                   .Children = {Sparks(AddsLight), Sparks(CoversOthers), Sparks(AddsLight)}};
    for (int i = 0; i < 10; ++i)
        root.Children.push_back(
            {.Class = "ReTriList",
             .Properties = {Blend(5, AddsLight), TextureProperty("", {turn, turn, turn, turn, turn})},
             .Body = Triangles({{0, 0, 0}, {1, 0, 0}, {1, 0, 1}}, {{}, {}, {}}, {0, 1, 2})});
    // The file must be in place before the effects are spawned below, because they refer to it by
    // the name "sparks".
    Files::Replace(folder / "effect/sparks.0m", root.Written().Bytes);

    const auto world = SceneObject::Create("world");
    const auto eye = SceneObject::Create("eye", world)->Add<Camera>();
    eye->Object()->SetPosition({0, 0, -20});
    Camera::SetMain(eye);
    for (int i = 0; i < state.range(0); ++i) FxManager::SpawnAnchored("sparks", world, {}, false, 0, 0);
    const auto car = std::make_shared<FakeCar>();
    // One object serves as the body and as all wheels of the car. It is also the parent of the
    // effects.
    car->Body = world;
    car->Wheels.fill(world);
    FxManager::SetSmoke(FxManager::SmokeOf(car), true, 0);
    FxManager::SetBubble(FxManager::BubbleGenOf(car), car, true, world);

    constexpr double frame = 0.01;
    // Warms up for 500 * 0.01 = 5 seconds, which is five particle lifetimes. By then about as many
    // particles die as are born, so the measured frames all have a similar load.
    for (int i = 0; i < 500; ++i) Frame::Run(frame);
    // Read only after the warm-up, so that allocations made while the effects are loaded and
    // filled are not counted.
    const std::int64_t before = Testing::HeapUse::Allocations;
    for (auto unused : state) Frame::Run(frame);
    // The flag makes the library divide the difference by the number of iterations, which gives
    // the allocations for one frame.
    state.counters["allocations"] = benchmark::Counter(
        static_cast<double>(Testing::HeapUse::Allocations - before), benchmark::Counter::kAvgIterations);
    Destroy(world);
    // Runs one frame more than there are effects, for example 11 frames for 10 effects, without
    // letting time pass.
    for (int i = 0; i <= state.range(0); ++i) Frame::Run(0);
}
BENCHMARK(FrameOfEffects)->ArgName("effects")->Arg(1)->Arg(10)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace Velmora::World::FxPcSys
