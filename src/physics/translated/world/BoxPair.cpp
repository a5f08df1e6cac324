// Compares two oriented boxes along the fifteen axes that can separate them. Unlike a usual separating-axis
// test, the PC program's test asks whether the boxes are apart along all of these axes, not along one of
// them.
#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/cpu/VectorMath.h"

namespace Velmora::Exact::X86 {

namespace {

struct OrientedBox {
    Vec3 Centre;
    Mat3 Rotation;     // its columns are the box's axes
    F32 HalfSizes[3];  // half the size along each axis

    OrientedBox(Cpu& cpu, Ptr<Vec3> centre, Ptr<Mat3> rotation, Ptr<Vec3> halfSizes)
        : Centre(cpu.Get(centre)), Rotation(cpu.Get(rotation)) {
        const Vec3 h = cpu.Get(halfSizes);
        HalfSizes[0] = h.x;
        HalfSizes[1] = h.y;
        HalfSizes[2] = h.z;
    }
};

bool ApartOnAllAxes(const OrientedBox& a, const OrientedBox& b) {
    // Element (i, j) is the magnitude of the scalar product of a's axis i and b's axis j.
    Mat3 cosines = Product(Transposed(a.Rotation), b.Rotation);
    for (auto& row : cosines.m)
        for (F32& element : row) element = Abs(element);
    const auto& r = cosines.m;
    const Vec3 between = b.Centre - a.Centre;
    const F32 along[3] = {F32(Dot(between, Column(a.Rotation, 0))), F32(Dot(between, Column(a.Rotation, 1))),
                          F32(Dot(between, Column(a.Rotation, 2)))};

    auto overlap = [](F32 reachA, F32 reachB, F32 distance) { return reachA + reachB > Abs(distance); };
    for (int i = 0; i < 3; ++i) {
        const F32 reach = F32(b.HalfSizes[0] * r[i][0] + b.HalfSizes[1] * r[i][1] + b.HalfSizes[2] * r[i][2]);
        if (overlap(a.HalfSizes[i], reach, along[i])) return false;
    }
    for (int j = 0; j < 3; ++j) {
        const F32 reach = F32(a.HalfSizes[0] * r[0][j] + a.HalfSizes[1] * r[1][j] + a.HalfSizes[2] * r[2][j]);
        if (overlap(reach, b.HalfSizes[j], F32(Dot(between, Column(b.Rotation, j))))) return false;
    }
    // The cross products of an axis of a and an axis of b. The PC program uses the magnitudes in r for the
    // distance, too, where the signed values would be correct.
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) {
            const int i0 = i == 0 ? 1 : 0;
            const int i1 = i == 2 ? 1 : 2;
            const int j0 = j == 0 ? 1 : 0;
            const int j1 = j == 2 ? 1 : 2;
            const int next = (i + 1) % 3;
            const int last = (i + 2) % 3;
            if (overlap(F32(a.HalfSizes[i0] * r[i1][j] + a.HalfSizes[i1] * r[i0][j]),
                        F32(b.HalfSizes[j0] * r[i][j1] + b.HalfSizes[j1] * r[i][j0]),
                        F32(r[next][j] * along[last] - r[last][j] * along[next])))
                return false;
        }
    return true;
}

Ptr<u8> TestBoxPair(Cpu& cpu, Ptr<u8> result, Ptr<Vec3> centreA, Ptr<Mat3> rotationA, Ptr<Vec3> halfA,
                    Ptr<Vec3> centreB, Ptr<Mat3> rotationB, Ptr<Vec3> halfB) {
    cpu.Put(result, ApartOnAllAxes({cpu, centreA, rotationA, halfA}, {cpu, centreB, rotationB, halfB}));
    return result;
}

// Copies element i of the array to `out`.
Ptr<Vec3> CopyElement(Cpu& cpu, Ptr<Vec3> array, Ptr<Vec3> out, i32 i) {
    cpu.Put(out, cpu.Get(array + static_cast<u32>(i)));
    return out;
}

}  // namespace

ROUTINE(00E6BFE0, Thiscall, TestBoxPair)
ROUTINE(00E72656, Thiscall, CopyElement)

}  // namespace Velmora::Exact::X86
