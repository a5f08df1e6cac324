// Measures how fast a car can go: full throttle and one boost after the other on an endless plain.
#pragma once

#include <functional>
#include <span>

#include "physics/car/CarSpec.h"
#include "physics/car/IFieldTriangles.h"

namespace Velmora::Exact {

class CarTopSpeed {
  public:
    // A level square of 400 by 400 cells of 10 m, two triangles each, around a point.
    class FlatField : public IFieldTriangles {
      public:
        static constexpr int S = 10, N = 400;

        FlatField(float x, float y, float z) : _x(x - S * N / 2), _y(y - S * N / 2), _z(z) {}

        void Overlap(const FieldBox& box, std::vector<std::int32_t>& ids) override;
        FieldTriangle Triangle(std::int32_t id) override;

      private:
        float _x, _y, _z;  // the corner with the smallest coordinates
    };

    // Gets the number of the tick, the speed, and the height above the plain, once a second.
    using Trace = std::function<void(int tick, float speed, float height)>;

    // In metres a second.
    static float Measure(std::span<const std::uint8_t> worldBin, std::span<const std::uint8_t> pagesBin,
                         const CarSpec& spec, int seconds, const Trace& trace = {});
};

}  // namespace Velmora::Exact
