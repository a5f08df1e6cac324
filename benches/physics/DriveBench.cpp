// Measures a tick of the car physics: for one car, for a car that touches eight others, and for eight cars on
// eight threads. Also measures single operations of the emulated processor.
#include <benchmark/benchmark.h>

#include <algorithm>

#include "physics/car/CarMoves.h"
#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/Routines.h"
#include "physics/runtime/layout/SimWorld.h"
#include "standins/files/CarImages.h"

namespace Velmora::Exact {
namespace {

const Demo::CarImages& Images() {
    static const Demo::CarImages images = Demo::MakeCarImages();
    return images;
}

// A car that has been driving in circles for three seconds.
struct DrivingCar {
    DrivingCar() {
        Car.Apply(Demo::MakeCarSpec());
        for (int i = 0; i < 300; ++i) Tick();
    }
    void Tick() {
        Car.SetThrottle(0.3f);
        Car.SetSteer(0.5f);
        Car.Tick();
    }

    FieldGrid Grid;
    CarPhysics Car{Images().World, Images().Pages, GridWithGround()};

  private:
    FieldGrid& GridWithGround() {
        Demo::AddGround(Grid, false);
        return Grid;
    }
};

void DriveATick(benchmark::State& state) {
    DrivingCar driving;
    for (auto _ : state) driving.Tick();
}
BENCHMARK(DriveATick)->Unit(benchmark::kMicrosecond)->MinTime(1);

// The other cars are so close that each one touches the car.
void DriveATickInACrowd(benchmark::State& state) {
    DrivingCar driving;
    CarPhysics& car = driving.Car;
    const Demo::Hull hull = Demo::MakeCarHull();
    const float still[3] = {}, level[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, place[3] = {};
    car.LoadAiTemplate(Images().AiBody);
    std::vector<CarPhysics::Address> others;
    for (int i = 0; i < 8; ++i)
        others.push_back(car.AddAiBody(1300, hull.Vertices, hull.Triangles, place, level, still, false));
    const X86::Ptr<X86::SimWorld> world(car.World);
    std::uint32_t mostRows = 0;
    for (auto _ : state) {
        car.BeginPairs();
        for (int i = 0; i < 8; ++i) {
            const float angle = static_cast<float>(i) * 0.785f;
            const float around[3] = {car.Position(0) + 1.6f * std::cos(angle),
                                     car.Position(1) + 2.6f * std::sin(angle), car.Position(2)};
            car.SetAiPose(others[static_cast<std::size_t>(i)], around, level, still);
            car.PairAi(others[static_cast<std::size_t>(i)]);
        }
        car.Invoke(X86::Routines::UpdateWorld, car.World);
        mostRows = std::max(mostRows, car.Machine().Get(world->*X86::SimWorld::RowsUsed));
        car.Invoke(X86::Routines::SolveWorld, car.World);
    }
    state.counters["rows"] = mostRows;
    state.counters["touching"] = static_cast<double>(
        std::ranges::count_if(others, [&](CarPhysics::Address other) { return car.AiTouched(other); }));
}
BENCHMARK(DriveATickInACrowd)->Unit(benchmark::kMicrosecond);

// One car per thread. Items per second are the ticks of all threads.
void DriveOnSeveralThreads(benchmark::State& state) {
    DrivingCar driving;
    for (auto _ : state) driving.Tick();
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(DriveOnSeveralThreads)->Threads(1)->Threads(8)->Unit(benchmark::kMicrosecond)->UseRealTime();

void CreateCarPhysics(benchmark::State& state) {
    FieldGrid grid;
    Demo::AddGround(grid, false);
    for (auto _ : state) CarPhysics car(Images().World, Images().Pages, grid);
}
BENCHMARK(CreateCarPhysics)->Unit(benchmark::kMicrosecond);

void ReadAndWriteAWord(benchmark::State& state) {
    X86::Cpu cpu;
    std::uint32_t address = 0x20000000;
    for (auto _ : state) {
        address ^= 4;
        cpu.W32(address, cpu.R32(address ^ 8) + 1);
    }
}
BENCHMARK(ReadAndWriteAWord);

// Calls the cross product by its address.
void CallARoutineByAddress(benchmark::State& state) {
    X86::Cpu cpu;
    cpu.esp = 0x0FF00000;
    const std::uint32_t a = cpu.Alloc(36);
    for (auto _ : state)
        X86::CallAddress(cpu, X86::From{0}, X86::Routines::CrossProduct, X86::Ptr<void>(), a, a + 12, a + 24);
}
BENCHMARK(CallARoutineByAddress);

}  // namespace
}  // namespace Velmora::Exact
