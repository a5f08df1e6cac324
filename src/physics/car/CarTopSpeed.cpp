/*
 * Finds the top speed of a spec by driving a car straight ahead at full throttle on flat ground,
 * with one boost after another. Measure first creates a car only to learn where the memory images
 * place it, then puts a plain at that height and drives a second car there. FlatField stores no
 * triangles: Overlap calculates the ids from the grid cells, and Triangle calculates the corners
 * from an id.
 */
#include "physics/car/CarTopSpeed.h"

#include <algorithm>
#include <cmath>

#include "physics/car/CarMoves.h"

namespace Velmora::Exact {

void CarTopSpeed::FlatField::Overlap(const FieldBox& box, std::vector<std::int32_t>& ids) {
    if (_z < box.Min.Z || box.Max.Z < _z) return;
    // Rounding down puts an offset just below 0 into cell -1, so a box beside the grid finds
    // nothing. Truncation would give cell 0.
    auto cell = [](float offset) { return X86::ToI32(std::floor(offset / S)); };
    const int i1 = std::min(N - 1, cell(box.Max.X - _x));
    const int j1 = std::min(N - 1, cell(box.Max.Y - _y));
    const int j0 = std::max(0, cell(box.Min.Y - _y));
    for (int i = std::max(0, cell(box.Min.X - _x)); i <= i1; ++i)
        for (int j = j0; j <= j1; ++j)
            for (const int half : {0, 1}) ids.push_back(2 * (N * i + j) + half);
}

FieldTriangle CarTopSpeed::FlatField::Triangle(std::int32_t id) {
    const int i = id / (2 * N);
    // Halving the id drops `half` and leaves N * i + j.
    const int j = id / 2 - N * i;
    const float x0 = static_cast<float>(i * S) + _x;
    const float y0 = static_cast<float>(j * S) + _y;
    const float x1 = x0 + S;
    const float y1 = y0 + S;
    const FieldPoint near{x0, y0, _z}, far{x1, y1, _z};
    // Both halves run counter-clockwise as seen from above, so their normals point up.
    if (id % 2 == 0) return {near, {x1, y0, _z}, far, true};
    return {near, far, {x0, y1, _z}, true};
}

float CarTopSpeed::Measure(std::span<const std::uint8_t> worldBin, std::span<const std::uint8_t> pagesBin,
                           const CarSpec& spec, int seconds, const Trace& trace) {
    constexpr float height = 0.3875f;  // height of the car's origin above the ground in the memory images
    constexpr int ticksPerSecond = 100, firstBoost = 50, plenty = 10'000;

    FlatField nowhere(0, 0, -1'000'000);
    CarPhysics probe(worldBin, pagesBin, nowhere);
    const float ground = probe.Position(2) - height;
    FlatField plain(probe.Position(0), probe.Position(1), ground);
    CarPhysics car(worldBin, pagesBin, plain);
    car.Apply(spec);
    CarMoves moves(car);
    moves.BoostNeedSp = spec.BoostNeedSp;
    moves.BoostSpentSp = spec.BoostSpentSp;

    float best = 0;
    const std::int64_t ticks = std::int64_t{seconds} * ticksPerSecond;
    for (std::int64_t t = 0; t < ticks; ++t) {
        car.SetThrottle(1);
        car.SetSteer(0);
        car.SetBrake(0);
        // Refilled before each tick, so that earlier boosts do not use up the points for the next
        // one.
        moves.Sp = moves.SpMax = plenty;
        if (t > firstBoost && !moves.Boosting()) moves.Boost();
        car.Tick();
        moves.Update();
        const float above = car.Position(2) - ground;
        // The car has left the plain or taken off, so this speed does not count.
        if (std::abs(above) > 2) return best;
        const float speed = moves.Speed();
        if (trace && t % ticksPerSecond == 0) trace(static_cast<int>(t), speed, above);
        best = std::max(best, speed);
    }
    return best;
}

}  // namespace Velmora::Exact
