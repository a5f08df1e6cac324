// Where the car physics gets its terrain from: triangles in the physics frame (metres, z up).
#pragma once

#include <cstdint>
#include <vector>

namespace Velmora::Exact {

struct FieldPoint {
    float X = 0, Y = 0, Z = 0;
};

struct FieldBox {
    FieldPoint Min, Max;
};

struct FieldTriangle {
    FieldPoint A, B, C;
    bool Ground = true;  // else a wall
};

// Asked synchronously by the thread that steps a car. An id is not negative, and names the same triangle as
// long as a car world uses the source.
class IFieldTriangles {
  public:
    virtual ~IFieldTriangles() = default;

    // Appends the ids of all triangles that may meet the box. Too many do no harm, nor do doubles.
    virtual void Overlap(const FieldBox& box, std::vector<std::int32_t>& ids) = 0;
    virtual FieldTriangle Triangle(std::int32_t id) = 0;

    // Changes whenever the physics frame moves, and with it the corners of every triangle.
    virtual std::uint32_t FrameCount() const { return 0; }
};

}  // namespace Velmora::Exact
