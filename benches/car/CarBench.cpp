// Measures how long the main thread needs to build a car, and how long a worker thread composes its paint.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <thread>

#include "base/Files.h"
#include "base/Log.h"
#include "car/building/CarBuilder.h"
#include "platform/Frame.h"
#include "standins/files/MadeUpCars.h"
#include "standins/files/TempFolder.h"

namespace Velmora::World {
namespace {

using namespace Platform;

// Copies of the made-up car under other names, because files are read only once for each name.
constexpr int copies = 100;
std::string CopyName(int number) { return "copy" + std::to_string(number); }

void UseMadeUpCars() {
    static const Testing::TempFolder data;
    if (GameData::Root() == data.Path) return;
    Demo::WriteCars(data.Path);
    for (int i = 0; i < copies; ++i) {
        const std::string car = data / ("cars/" + CopyName(i));
        std::filesystem::copy(data / "cars/roadster", car, std::filesystem::copy_options::recursive);
        for (const char* image : {"_base.png", "_color.png"})
            Files::Rename(car + "/roadster" + image, car + "/" + CopyName(i) + image);
    }
    GameData::SetRoot(data.Path);
    Log::SetSink([](Log::Level, std::string_view) {});
}

// Measures the longest frame while 100 cars are prepared at once. Between frames, the workers get enough time
// to finish everything that they have.
void PrepareManyCars(benchmark::State& state) {
    using Clock = std::chrono::steady_clock;
    UseMadeUpCars();
    for (auto _ : state) {  // a single iteration, because images are read only once
        std::vector<std::unique_ptr<CarBuilder::Prep>> cars;
        for (int i = 0; i < copies; ++i) cars.push_back(CarBuilder::Prepare(CopyName(i), 0, {}, 0));
        std::chrono::duration<double> longest{};
        while (!cars.empty()) {
            std::this_thread::sleep_for(std::chrono::seconds(1));
            const auto start = Clock::now();
            Frame::Run(0.01);
            std::erase_if(cars, [](const auto& car) { return car->Done(); });
            longest = std::max<std::chrono::duration<double>>(longest, Clock::now() - start);
        }
        state.SetIterationTime(longest.count());
    }
}
BENCHMARK(PrepareManyCars)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);

void Build(benchmark::State& state) {
    UseMadeUpCars();
    const int lod = static_cast<int>(state.range(0));
    for (auto _ : state) {
        state.PauseTiming();
        const auto preparation = CarBuilder::Prepare("roadster", lod, {}, 0);
        while (!preparation->Done()) Frame::Run(0.01);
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
    UseMadeUpCars();
    PaintFiles paint;
    paint.Mask = PaintFiles::Read("cars/roadster/roadster_base.png");
    paint.Glosses = {0.5f, 0.5f, 0.5f};
    for (int i = 0; i < state.range(0); ++i)
        paint.Decals.push_back({PaintFiles::Read("decals/flash.png"), {}});
    for (auto _ : state) PixelPool::Return(paint.Compose());
}
BENCHMARK(Compose)->ArgName("decals")->Arg(0)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace Velmora::World
