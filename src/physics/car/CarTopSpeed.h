// Measures a car's top speed: it drives on a large plain with full throttle and one boost after the other.
#pragma once

#include <functional>
#include <span>

#include "physics/car/CarSpec.h"
#include "physics/car/IFieldTriangles.h"

namespace Velmora::Exact {

class CarTopSpeed {
  public:
    // A horizontal square of N by N cells around a point. Each cell has a side of S metres and two triangles.
    class FlatField : public IFieldTriangles {
      public:
        static constexpr int S = 10, N = 400;

        FlatField(float x, float y, float z) : _x(x - S * N / 2), _y(y - S * N / 2), _z(z) {}

        void Overlap(const FieldBox& box, std::vector<std::int32_t>& ids) override;
        FieldTriangle Triangle(std::int32_t id) override;

      private:
        float _x, _y, _z;  // the square's corner with the smallest x and y
    };

    // Called once per simulated second, with the number of the tick, the speed, and the height above the
    // plain.
    using Trace = std::function<void(int tick, float speed, float height)>;

    // Simulates the given number of seconds, and returns the highest speed in metres per second. Stops early
    // if the car is more than 2 m above or below the plain.
    static float Measure(std::span<const std::uint8_t> worldBin, std::span<const std::uint8_t> pagesBin,
                         const CarSpec& spec, int seconds, const Trace& trace = {});
};

}  // namespace Velmora::Exact
