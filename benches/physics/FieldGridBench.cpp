// Measures the terrain queries of the car physics in a city with 49 active tiles, each with 5,000 triangles
// on 100 x 100 m.
#include <benchmark/benchmark.h>

#include "physics/car/FieldGrid.h"

namespace Velmora::Exact {
namespace {

// The city covers 7 x 7 tiles. A tile has 50 x 50 squares of 2 m, and each square is split into
// two triangles.
constexpr int Tiles = 7, Side = 50;
constexpr float Step = 2;

// Returns nine floats per triangle, without shared corners. Both triangles of a square contain its
// diagonal: from (0, 0) they are (0, 0), (2, 0), (2, 2) and (0, 0), (2, 2), (0, 2).
std::vector<float> TileAt(float x0, float y0) {
    std::vector<float> v;
    for (int i = 0; i < Side; ++i)
        for (int j = 0; j < Side; ++j) {
            const float x = x0 + Step * static_cast<float>(i);
            const float y = y0 + Step * static_cast<float>(j);
            v.insert(v.end(), {x, y, 0, x + Step, y, 0, x + Step, y + Step, 0});
            v.insert(v.end(), {x, y, 0, x + Step, y + Step, 0, x, y + Step, 0});
        }
    return v;
}

void FillCity(FieldGrid& grid) {
    // The remainder is the column and the quotient the row: tile 10 is in column 3 and row 1, so
    // it starts at (300, 100).
    for (int i = 0; i < Tiles * Tiles; ++i) {
        const std::string name = std::to_string(i);
        grid.Add(
            name,
            TileAt(Step * Side * static_cast<float>(i % Tiles), Step * Side * static_cast<float>(i / Tiles)),
            std::vector<bool>(2 * Side * Side, true));
        grid.Activate(name);
    }
}

void QueryAroundAWheel(benchmark::State& state) {
    FieldGrid grid;
    FillCity(grid);
    std::vector<std::int32_t> ids;
    float x = 0;
    for (auto _ : state) {
        ids.clear();
        // Moves the box by 0.3 m per query, so that the queries do not repeat one place, and jumps
        // back before the city ends at 700 m.
        x = x < 600 ? x + 0.3f : 50;
        grid.Overlap({{x, 300, -0.3f}, {x + 0.7f, 300.7f, 0.4f}}, ids);
        benchmark::DoNotOptimize(ids.data());
    }
}
BENCHMARK(QueryAroundAWheel);

void AddATile(benchmark::State& state) {
    const std::vector<float> v = TileAt(0, 0);
    for (auto _ : state) {
        FieldGrid grid;
        grid.Add("tile", v, std::vector<bool>(v.size() / 9, true));
    }
}
BENCHMARK(AddATile)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace Velmora::Exact
