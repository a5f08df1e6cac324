// The interface through which the car physics gets its terrain: triangles in physics space (in metres, with z
// up).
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
    bool Ground = true;  // false for a wall
};

// CarPhysics::Tick calls these functions on the thread of its caller. Ids must not be negative, and an id
// must mean the same triangle as long as a CarPhysics uses this object.
class IFieldTriangles {
  public:
    virtual ~IFieldTriangles() = default;

    // Appends the ids of all triangles that may touch the box. Some ids of other triangles and repeated ids
    // do no harm, but each shape of a body can only find its first 1000 triangles.
    virtual void Overlap(const FieldBox& box, std::vector<std::int32_t>& ids) = 0;
    virtual FieldTriangle Triangle(std::int32_t id) = 0;

    // Must return another number after the corners of the triangles have changed, as they do when physics
    // space is moved in game space (FieldGrid::SetFrame). The car physics then reads them again. The number
    // has nothing to do with the frames of the main loop.
    virtual std::uint32_t FrameCount() const { return 0; }
};

}  // namespace Velmora::Exact
