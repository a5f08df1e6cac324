// Measures a frame of the older effect scenes without drawing.
#include <benchmark/benchmark.h>

#include "platform/Frame.h"
#include "platform/drawing/Camera.h"
#include "scenes/FxLayer.h"

namespace Velmora::World {
namespace {

using namespace Platform;

// Measures 20 layers with 100 particles each.
void ParticlesOfAFrame(benchmark::State& state) {
    MainThread::Claim();
    const auto world = SceneObject::Create("world");
    Camera::SetMain(world->Add<Camera>());
    const auto node = std::make_shared<EffectNode>();
    // The end of the layer, the limit of emissions and the length of the player are all huge, so
    // that nothing ends while frames are measured.
    node->LayerEnd = 1'000'000'000;
    FxEmitter& e = node->Emitters.emplace_back();
    // Ten particles every 100 time units with a life of 1000 make ten groups alive at once, so 100
    // particles in a layer and 2000 in all.
    e.Count = 10;
    e.Interval = 100;
    e.Life = 1000;
    e.MaxEmits = 1'000'000'000;
    e.ShapeSize = {5, 5, 5};
    e.Offset = {0, 20, 0};
    e.SizeMin = {1, 1, 1};
    // The first list holds times and the second the values at these times: the size grows from 0
    // to 1 at 500 and shrinks back to 0 at 1000.
    e.CurveS = {{0, 500, 1000}, {0, 1, 0}};
    e.Color = {{0, 1000}, {{1, 1, 0, 1}, {1, 0, 0, 0}}};
    for (int i = 0; i < 20; ++i) {
        const auto object = SceneObject::Create("effect", world);
        const auto player = object->Add<EffectPlayer>();
        player->Length = 1e9f;
        // All 20 layers share one node, but each has its own object and player.
        FxLayer::Attach(object, node, player);
    }
    // Sixty frames of 1/60 second last as long as one particle lives, so the layers are full when
    // the measurement starts.
    for (int i = 0; i < 60; ++i) Frame::Run(1 / 60.0);
    for (auto unused : state) Frame::Run(1 / 60.0);
    Destroy(world);
    Frame::Run(0);
}
BENCHMARK(ParticlesOfAFrame)->Unit(benchmark::kMicrosecond);

// Measures 50 scenes with 10 parts each. All parts move and turn.
void PartsOfAFrame(benchmark::State& state) {
    MainThread::Claim();
    const auto world = SceneObject::Create("world");
    const auto node = std::make_shared<EffectNode>();
    EffectKeys keys;
    for (int i = 0; i <= 30; ++i) {
        const auto value = static_cast<float>(i);
        keys.T.push_back(value);
        keys.V.push_back({value, 0, 0, 1});
    }
    // Position, rotation and alpha share a single copy of the 31 keys, in which key 7, for
    // example, has time 7 and value {7, 0, 0, 1}.
    node->PosKeys = node->RotKeys = node->AlphaKeys = std::make_shared<EffectKeys>(keys);
    for (int i = 0; i < 50; ++i) {
        const auto player = SceneObject::Create("effect", world)->Add<EffectPlayer>();
        // The length equals the time of the last key, and the player loops, so the parts keep
        // moving however many frames are measured.
        player->Length = 30;
        player->Loop = true;
        for (int n = 0; n < 10; ++n)
            player->Parts.push_back({.T = SceneObject::Create("part", player->Object()), .Node = node});
    }
    // No warm-up is needed to reach the full load, because the number of parts is fixed from the
    // start.
    for (auto unused : state) Frame::Run(1 / 60.0);
    Destroy(world);
    Frame::Run(0);
}
BENCHMARK(PartsOfAFrame)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace Velmora::World
