// Measures two parts of a step of the rigid-body world: solving the constraints of a car, and finding the
// contacts of a hull with more or less terrain.
#include <benchmark/benchmark.h>

#include <cmath>

#include "physics/translated/world/ConstraintRows.h"
#include "physics/translated/world/Contacts.h"
#include "standins/physics/RigidWorld.h"

namespace Velmora::Exact::X86 {
namespace {

Vec3 Point(double x, double y, double z) { return {F32(x), F32(y), F32(z)}; }

// Solves the constraints of a driving car: three rows for the suspension of each wheel, and one for its
// contact.
void SolveCar(benchmark::State& state) {
    RigidWorld world;
    Cpu& cpu = world.Machine;
    const F32 limitless = cpu.Get(Constant::NoUpperBound);
    Ptr<SimBody> car = world.Add(SimBody::Traffic, 1200);
    for (int wheel = 0; wheel < 4; ++wheel) {
        const Ptr<SimBody> body = world.Add(SimBody::Traffic, 10);
        cpu.Put(body->*SimBody::ForceAccum, Point(0, 0, -98));
        const Vec3 arm = Point(wheel & 1 ? 0.8 : -0.8, wheel & 2 ? 1.3 : -1.3, -0.4);
        for (const Vec3& axis : {Point(1, 0, 0), Point(0, 1, 0), Point(0, 0, 1)})
            AppendRow(cpu, world.World,
                      {.A = {car, axis, Cross(arm, axis)},
                       .B = {body, -axis, {}},
                       .Softness = F32(1e-4),
                       .Lo = F32(-limitless),
                       .Hi = limitless});
        AppendRow(cpu, world.World, {.A = {body, Point(0, 0, 1), {}}, .Hi = limitless});
    }
    for (auto _ : state) {
        cpu.Put(car->*SimBody::ForceAccum, Point(0, 0, -11760));
        SolveWorld(cpu, world.World);
    }
}
BENCHMARK(SolveCar);

// Finds the contacts of a box of 12 triangles with the terrain, for different numbers of terrain triangles.
void FindHullContacts(benchmark::State& state) {
    RigidWorld world;
    const Ptr<SimBody> box = world.Add(SimBody::Dynamic, 1200);
    world.SetBox(box, Point(0.9, 2, 0.6));
    world.Place(box, Point(3, 3, 0.55), Point(3, 3, 0.6));
    const int side = static_cast<int>(std::sqrt(static_cast<double>(state.range(0)) / 2));
    for (int i = 0; i < side * side; ++i) {
        const double x = 10 * (i % side);
        const double y = 10 * (i / side);
        const double slope = 0.01 * i;
        world.AddTerrain({{Point(x, y, slope), Point(x + 10, y, 0), Point(x + 10, y + 10, 0)}}, 0x121);
        world.AddTerrain({{Point(x, y, slope), Point(x + 10, y + 10, 0), Point(x, y + 10, 0)}}, 0x121);
    }
    for (auto _ : state) FindTerrainContacts(world.Machine, box);
    state.counters["contacts"] = world.Machine.Get(ContactBuffer::Count);
}
BENCHMARK(FindHullContacts)->Arg(2)->Arg(50)->Arg(500);

}  // namespace
}  // namespace Velmora::Exact::X86
