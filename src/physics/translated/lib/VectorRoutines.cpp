// The routines of the PC program's math library: vectors, matrices, poses and quaternions in emulated memory.
// The arithmetic itself is in VectorMath.h.
#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"
#include "physics/translated/lib/ParamVector.h"

namespace Velmora::Exact::X86 {

namespace {

// How a routine gets an argument of type T: records by their address, numbers by value.
template <class T> struct Passed {
    using Type = Ptr<T>;
    // The record is read out of emulated memory as a whole, so F works on its own copy.
    static T Get(Cpu& cpu, Ptr<T> address) { return cpu.Get(address); }
};
// A number is itself the argument, so there is no address to read from.
template <> struct Passed<F32> {
    using Type = F32;
    static F32 Get(Cpu&, F32 value) { return value; }
};

// Turns a function F on values into a routine, Stored<F>::To, which stores the result of F at `out`.
template <auto* F> struct Stored;
// Splits the type of F into its result R and its parameters A. For Quotient, `To` takes a
// Ptr<Vec3> for the result, a Ptr<Vec3> for `v` and a plain F32 for `s`. Without remove_cvref_t, a
// parameter declared as a const reference would not match the Passed of its record type.
template <class R, class... A, R (*F)(A...)> struct Stored<F> {
    static Ptr<R> To(Cpu& cpu, Ptr<R> out, typename Passed<std::remove_cvref_t<A>>::Type... in) {
        // Each input is read before the result is written, so `out` may be the address of an
        // input, as when a vector is replaced by its cross product with another.
        cpu.Put(out, F(Passed<std::remove_cvref_t<A>>::Get(cpu, in)...));
        return out;
    }
};

// Stored needs a function with a name of its own. These give one to operators and overloaded functions.
Vec3 Sum(Vec3 a, Vec3 b) { return a + b; }
Vec3 Difference(Vec3 a, Vec3 b) { return a - b; }
Vec3 Quotient(Vec3 v, F32 s) { return v / s; }
Vec3 Unit(Vec3 v) { return Normalised(v); }
// Transform and Product are overloaded, and the parameter types here choose the overload. The 4x4
// versions return a Vec4, so `out` must have room for four numbers.
Vec3 Moved(Pose pose, Vec3 p) { return Transform(pose, p); }
Vec4 MovedBy4x4(Mat4 m, Vec3 p) { return Transform(m, p); }
Vec4 ProductWith4(Mat4 m, Vec4 v) { return Product(m, v); }
Mat3 Product3x3(Mat3 a, Mat3 b) { return Product(a, b); }
Quat Sum4(Quat a, Quat b) { return a + b; }
Quat Difference4(Quat a, Quat b) { return a - b; }
Quat Scaled4(Quat q, F32 s) { return q * s; }
Quat Quotient4(Quat q, F32 s) { return q / s; }
Quat Unit4(Quat q) { return Normalised(q); }

}  // namespace

// Cross, Transposed, Rotate and Compose are passed to Stored directly, without a wrapper from
// above.
ROUTINE(00559638, Cdecl, Stored<Cross>::To)
ROUTINE(00559809, Cdecl, Stored<Sum>::To)
ROUTINE(00593C40, Cdecl, Stored<Difference>::To)
ROUTINE(0051F54C, Cdecl, Stored<Quotient>::To)
ROUTINE(005596B0, Cdecl, Stored<Unit>::To)
ROUTINE(005C1F44, Cdecl, Stored<Moved>::To)
ROUTINE(005FC1D3, Cdecl, Stored<Transposed>::To)
ROUTINE(005C4AA3, Cdecl, Stored<Rotate>::To)
ROUTINE(005B56A2, Cdecl, Stored<Product3x3>::To)
ROUTINE(00630A5F, Cdecl, Stored<Compose>::To)
ROUTINE(005CACBD, Cdecl, Stored<MovedBy4x4>::To)
ROUTINE(009BEC95, Cdecl, Stored<ProductWith4>::To)
ROUTINE(005E512A, Cdecl, Stored<Sum4>::To)
ROUTINE(005E5192, Cdecl, Stored<Difference4>::To)
ROUTINE(005E51FA, Cdecl, Stored<Scaled4>::To)
ROUTINE(00622C2D, Cdecl, Stored<Quotient4>::To)
ROUTINE(00622BCB, Cdecl, Stored<Unit4>::To)

static Ptr<Vec3> NegateInto(Cpu& cpu, Ptr<Vec3> v, Ptr<Vec3> out) {
    // Here the object comes first and `out` second, the reverse of the routines made by Stored.
    // The result is still the address `out`, not `v`.
    cpu.Put(out, -cpu.Get(v));
    return out;
}
ROUTINE(0051F4C0, Thiscall, NegateInto)

static FRetAndEax LengthOf(Cpu& cpu, Ptr<Vec3> v) { return {Length(cpu.Get(v)), v.Address}; }
ROUTINE(0051F50A, Thiscall, LengthOf)

static FRetAndEax SquaredLengthOf(Cpu& cpu, Ptr<Vec3> v) { return {SquaredLength(cpu.Get(v)), v.Address}; }
ROUTINE(0054F52A, Thiscall, SquaredLengthOf)

static FRetAndEax FlatLengthOf(Cpu& cpu, Ptr<Vec2> v) {
    const Vec2 p = cpu.Get(v);
    // The sum of the squares becomes an F32 before the root is taken. For (3, 4) this is 9 + 16 =
    // 25, and the result is 5.
    return {SquareRoot(F32(p.x * p.x + p.y * p.y)), v.Address};
}
ROUTINE(006123C3, Thiscall, FlatLengthOf)

static FRetAndEax NormaliseInPlace(Cpu& cpu, Ptr<Vec3> v) {
    const Vec3 old = cpu.Get(v);
    const F32 length = Length(old);
    // The length is kept from before the division, because the caller gets the old length back.
    // (3, 0, 4) returns 5 and becomes about (0.6, 0, 0.8).
    cpu.Put(v, old / length);
    return {length, v.Address};
}
ROUTINE(0054F559, Thiscall, NormaliseInPlace)

// Copies word by word from the front. If the ranges overlap, later words may be overwritten before they are
// read.
template <u32 Words> static Ptr<u32> CopyTo(Cpu& cpu, Ptr<u32> destination, Ptr<u32> source) {
    // The order matters when the ranges overlap. With three words and a destination one word after
    // the source, a b c d becomes a a a a, because each step reads the word that the step before
    // has written. Reading the whole block first would give a a b c instead.
    for (u32 i = 0; i < Words; ++i) cpu.Put(destination + i, cpu.Get(source + i));
    return destination;
}
ROUTINE(005594B3, Thiscall, CopyTo<3>)
ROUTINE(004EEB6D, Thiscall, CopyTo<6>)

static Ptr<Vec3> ColumnOf(Cpu& cpu, Ptr<Mat3> m, Ptr<Vec3> out, u32 i) {
    // The matrix is stored row by row with three numbers in a row, so column `i` is at the words
    // i, i + 3 and i + 6. For column 1 these are 1, 4 and 7. `i` must be 0, 1 or 2.
    const Ptr<F32> first = m.As<F32>() + i;
    cpu.Put(out, {cpu.Get(first), cpu.Get(first + 3), cpu.Get(first + 6)});
    return out;
}
ROUTINE(0054F59D, Thiscall, ColumnOf)

static Ptr<Pose> MakePose(Cpu& cpu, Ptr<Pose> pose, Ptr<Mat3> rotation, Ptr<Vec3> translation) {
    // Both parts are read before the pose is written, so they may lie inside it.
    cpu.Put(pose, PoseOf(cpu.Get(rotation), cpu.Get(translation)));
    return pose;
}
ROUTINE(005BBBE5, Thiscall, MakePose)

// Stores the third column at `out`. Returns 8, which the PC code happens to leave in eax.
static u32 ThirdColumn(Cpu& cpu, Ptr<Pose> pose, Ptr<Vec3> out) {
    // Unlike NegatedColumn, which serves the first two columns, this keeps the sign.
    const Pose p = cpu.Get(pose);
    cpu.Put(out, {p.m[0][2], p.m[1][2], p.m[2][2]});
    return 8;
}
ROUTINE(005C20C7, Cdecl, ThirdColumn)

static Ptr<Mat4> ExtendPose(Cpu& cpu, Ptr<Mat4> m, Ptr<Pose> pose) {
    cpu.Put(m, ToMat4(cpu.Get(pose)));
    return m;
}
ROUTINE(005CAC01, Thiscall, ExtendPose)

static Ptr<Mat4> StoreMatrix(Cpu& cpu, Ptr<Mat4> m, Mat4 values) {
    // The matrix itself is the argument here, not its address as in the routines made by Stored.
    cpu.Put(m, values);
    return m;
}
ROUTINE(005C7838, Thiscall, StoreMatrix)

static Ptr<Quat> AddInPlace(Cpu& cpu, Ptr<Quat> a, Ptr<Quat> b) {
    // Both operands are read before the sum is stored, so adding a quaternion to itself doubles
    // it.
    cpu.Put(a, cpu.Get(a) + cpu.Get(b));
    return a;
}
ROUTINE(00622AA3, Thiscall, AddInPlace)

static Ptr<Mat3> StoreRotationOf(Cpu& cpu, Ptr<Quat> q, Ptr<Mat3> out) {
    // The factor 2 is read from emulated memory on each call instead of being written as a
    // literal, so the result depends on the value stored there.
    cpu.Put(out, RotationOf(cpu.Get(q), cpu.Get(Constant::Two)));
    return out;
}
ROUTINE(0044A8A4, Thiscall, StoreRotationOf)

static Ptr<ParamVector> ConstructParams(Cpu& cpu, Ptr<ParamVector> v) {
    constexpr u32 constructEntry = 0x4B5A89;
    for (u32 i = 0; i < 3; ++i) CallAddress(cpu, From{0x4B58AF}, constructEntry, ParamVector::Entry(v, i));
    return v;
}
ROUTINE(004B58AF, Thiscall, ConstructParams)

static void DestroyParams(Cpu& cpu, Ptr<ParamVector> v) {
    constexpr u32 destroyEntry = 0xD6C754;
    // The test compares `i` before lowering it, so the body runs with 2, 1 and 0, the reverse of
    // the order in ConstructParams. A test for i >= 0 would never end, as `i` is unsigned.
    for (u32 i = 3; i-- > 0;) CallAddress(cpu, From{0x4B5907}, destroyEntry, ParamVector::Entry(v, i));
}
ROUTINE(004B5907, Thiscall, DestroyParams)

static Ptr<void> SetParams(Cpu& cpu, Ptr<ParamVector> v, Ptr<Vec3> value) {
    ParamVector::Set(cpu, v, cpu.Get(value));
    // The result is the address of the last entry, not of the vector.
    return ParamVector::Entry(v, 2);
}
ROUTINE(004B71FA, Thiscall, SetParams)

static Ptr<Vec3> GetParams(Cpu& cpu, Ptr<ParamVector> v, Ptr<Vec3> out) {
    cpu.Put(out, ParamVector::Get(cpu, v));
    return out;
}
ROUTINE(004B7260, Thiscall, GetParams)

static Ptr<void> CopyParams(Cpu& cpu, Ptr<ParamVector> v, Ptr<ParamVector> source) {
    // The source is read completely before an entry is set, so a vector may be copied onto itself.
    ParamVector::Set(cpu, v, ParamVector::Get(cpu, source));
    return ParamVector::Entry(v, 2);
}
ROUTINE(005B5CC2, Thiscall, CopyParams)

}  // namespace Velmora::Exact::X86
