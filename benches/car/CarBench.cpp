// What a new car costs: the main thread builds it, a worker composes its paint.
#include <benchmark/benchmark.h>

#include "base/Log.h"
#include "car/building/CarBuilder.h"
#include "platform/Frame.h"
#include "standins/files/MadeUpCars.h"
#include "standins/files/TempFolder.h"

namespace Velmora::World {
namespace {

using namespace Platform;

void Build(benchmark::State& state) {
    static const Testing::TempFolder data;
    if (GameData::Root() != data.Path) {
        Demo::WriteCars(data.Path);
        GameData::SetRoot(data.Path);
        Log::SetSink([](Log::Level, std::string_view) {});
    }
    const int lod = static_cast<int>(state.range(0));
    for (auto _ : state) {
        state.PauseTiming();
        const auto prep = CarBuilder::Prepare("roadster", lod, {}, 0);
        while (!prep->Done()) Frame::Run(0.01);
        state.ResumeTiming();
        const auto car = CarBuilder::Build("roadster", Colour::White(), Colour::White(), lod);
        state.PauseTiming();
        Destroy(car.Root);
        Frame::Run(0.01);
        state.ResumeTiming();
    }
}
BENCHMARK(Build)->ArgName("level")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

void Compose(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        PaintAtlas atlas;
        atlas.Mask = PixelPool::Rent(PaintAtlas::Size);
        atlas.Glosses = {0.5f, 0.5f, 0.5f};
        for (int i = 0; i < state.range(0); ++i)
            atlas.Decals.push_back({PixelPool::Rent(PaintAtlas::Size), {}});
        state.ResumeTiming();
        PixelPool::Return(atlas.Compose());
    }
}
BENCHMARK(Compose)->ArgName("decals")->Arg(0)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace Velmora::World
