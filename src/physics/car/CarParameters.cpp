// Writes parameters and collision hulls to the emulated car, and reads its parameters.
#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/Log.h"
#include "physics/car/CarPhysics.h"
#include "physics/runtime/layout/CarParamBlock.h"
#include "physics/runtime/layout/Routines.h"

namespace Velmora::Exact {

using namespace X86;

namespace {

constexpr i32 MostRpm = 19'999;            // end of the torque curve, which has 200 values, one per 100 rpm
constexpr float KilometresPerHour = 3.6f;  // one metre per second in km/h

// Returns the address of the value in an entry (Param).
template <class T> Ptr<T> ValueIn(u32 entry) { return Ptr<T>(entry + Param<T>::ValueField.Offset); }

// Writes each parameter to the entry at the address that entryOf(parameter) returns.
template <class F> void PutParameters(Cpu& cpu, const CarSpec& spec, F entryOf) {
    // CarSpec's tables tie each member to its place in emulated memory, so one loop serves both
    // the parameter block and the car; only entryOf differs.
    for (const auto& p : CarSpec::Ints()) cpu.Put(ValueIn<i32>(entryOf(p)), spec.*p.Value);
    for (const auto& p : CarSpec::Floats()) cpu.Put(ValueIn<F32>(entryOf(p)), F32(spec.*p.Value));
}

template <class Array>
void PutArray(Cpu& cpu, Ptr<FloatParam> entries, const Array& values, std::size_t count) {
    // Writes only the value field of each entry and leaves the rest of the entry as it is.
    for (std::size_t i = 0; i < count; ++i)
        cpu.Put((entries + static_cast<u32>(i))->*FloatParam::ValueField, F32(values[i]));
}

float GetNumber(Cpu& cpu, Ptr<FloatParam> entry) {
    return static_cast<float>(cpu.Get(entry->*FloatParam::ValueField));
}

// Both limits are allowed. The 64-bit type lets callers compute limits from 32-bit numbers without
// overflow.
void CheckRange(const char* name, i64 value, i64 least, i64 most) {
    if (value < least || value > most)
        throw IndexException(fmt::format("car spec: {} {} is outside {} to {}", name, value, least, most));
}

void CheckFinite(const char* name, float value) {
    if (!std::isfinite(value))
        throw IndexException(fmt::format("car spec: {} {} is not a finite number", name, value));
}

void CheckPositive(const char* name, float value) {
    // Must come first, because NaN is not <= 0 and would pass the comparison below.
    CheckFinite(name, value);
    if (value <= 0) throw IndexException(fmt::format("car spec: {} {} is not above 0", name, value));
}

void CheckNotNegative(const char* name, float value) {
    if (value < 0) throw IndexException(fmt::format("car spec: {} {} is below 0", name, value));
}

// Returns the number of gears, including neutral and reverse. Throws if there are more than Ratios can hold,
// or if MinGear is above 1.
std::size_t GearCount(const CarSpec& spec) {
    constexpr i64 most = std::tuple_size_v<decltype(CarSpec::Ratios)>;
    // The lower limit keeps MaxGear - MinGear + 1 within the size of Ratios. Gears -1 to 6, for
    // example, need 8 entries.
    CheckRange("MinGear", spec.MinGear, spec.MaxGear - (most - 1), 1);
    // ReadSpec can get here with a MaxGear below MinGear, which CheckValues would have refused.
    // The count is then 0 instead of a negative number turned into a huge one.
    return static_cast<std::size_t>(std::max<i64>(0, i64{spec.MaxGear} - spec.MinGear + 1));
}

// Throws for values that would damage the emulated car; specs come from a server. The car's set-up copies
// torque and ratios without checking that the numbers of rpm and gears fit its tables, and a car whose state
// has become NaN never recovers.
void CheckValues(const CarSpec& spec) {
    CheckRange("IdleRpm", spec.IdleRpm, 0, MostRpm);
    CheckRange("MaxRpm", spec.MaxRpm, 0, MostRpm);
    CheckRange("MaxGear", spec.MaxGear, spec.MinGear, 32);
    // Called only for its exceptions; the count is not needed here.
    GearCount(spec);
    for (const auto& p : CarSpec::Floats()) CheckFinite(p.Name, spec.*p.Value);
    for (const float torque : spec.Torque) CheckFinite("Torque", torque);
    for (const float ratio : spec.Ratios) CheckFinite("Ratios", ratio);
    CheckPositive("Mass", spec.Mass);
    CheckPositive("TractionRadius", spec.TractionRadius);
    CheckPositive("CA0", spec.CA0);
    CheckNotNegative("TireMu", spec.TireMu);
    CheckNotNegative("TireMu2", spec.TireMu2);
}

}  // namespace

// Translates the Id of a parameter, which is its offset in a CarParamBlock, into the offset of the
// same parameter's entry in the car. An unknown Id throws.
CarPhysics::Address CarPhysics::DeCarOf(std::uint32_t param) {
    for (const auto& p : CarSpec::Ints())
        if (p.Id == param) return p.CarEntry;
    for (const auto& p : CarSpec::Floats())
        if (p.Id == param) return p.CarEntry;
    throw ArgumentException("param");
}

// Builds a complete parameter block in emulated memory and lets the program's own set-up routine
// take it over into the car. SetParams instead writes to the car's fields directly and runs no
// routine. Mounts and wheel sizes that are not given keep the car's present values.
void CarPhysics::Apply(const CarSpec& spec, const std::optional<WheelPoints>& mounts,
                       const std::optional<WheelSizes>& radius, const std::optional<WheelSizes>& half) {
    // Comes before the first allocation and write, so a refused spec leaves the car as it was.
    CheckValues(spec);
    const WheelPoints points = mounts ? *mounts : WheelMounts();
    const Ptr<CarParamBlock> block(_cpu.Alloc(CarParamBlock::Size));
    _cpu.Put(block->*CarParamBlock::RefCount, 1);
    _cpu.Put(block->*CarParamBlock::Mass, F32(spec.Mass));

    // The block gets its own list of the car's shapes. Only the pointers are copied; both lists
    // name the same shapes.
    const auto shapes = _cpu.Get(SimCarPtr()->*SimBody::Shapes);
    const u32 bytes = shapes.End.Address - shapes.Begin.Address;
    // An empty list still gets room for one pointer, so the allocation is never of size 0.
    const Ptr<Ptr<SimShape>> copy(_cpu.Alloc(std::max(bytes, 4u)));
    for (u32 i = 0; i < shapes.Count(); ++i) _cpu.Put(copy + i, _cpu.Get(shapes.Begin + i));
    const Ptr<Ptr<SimShape>> end(copy.Address + bytes);
    _cpu.Put(block->*CarParamBlock::Shapes, {copy, end, end});

    // In the block, the Id of a parameter is also the offset of its entry.
    PutParameters(_cpu, spec, [&](const auto& p) { return block.Address + p.Id; });
    PutArray(_cpu, block->*CarParamBlock::Torque, spec.Torque, spec.Torque.size());
    PutArray(_cpu, block->*CarParamBlock::Ratios, spec.Ratios, spec.Ratios.size());
    for (u32 w = 0; w < 4; ++w) {
        const auto wheel = WheelPtr(w);
        auto size = [&](const std::optional<WheelSizes>& given, Field<SimWheel, F32> own) {
            return given ? F32((*given)[w]) : _cpu.Get(wheel->*own);
        };
        // The points lie one after the other as x, y, z, so wheel 2 uses the numbers 6, 7 and 8.
        _cpu.Put((block->*CarParamBlock::WheelMounts) + w,
                 {F32(points[3 * w]), F32(points[3 * w + 1]), F32(points[3 * w + 2])});
        _cpu.Put(((block->*CarParamBlock::WheelRadii) + w)->*FloatParam::ValueField,
                 size(radius, SimWheel::Radius));
        _cpu.Put(((block->*CarParamBlock::WheelHalfWidths) + w)->*FloatParam::ValueField,
                 size(half, SimWheel::HalfWidth));
    }
    const u32 arguments[] = {block.Address};
    Invoke(Routines::SetUpCar, Car, arguments);
}

// Changes the parameters of the car in place. Wheel mounts, wheel sizes, shapes and the mass in
// SimBody are not written here; Apply passes those on.
void CarPhysics::SetParams(const CarSpec& spec) {
    CheckValues(spec);
    const auto car = SimCarPtr();
    PutParameters(_cpu, spec, [&](const auto& p) { return Car + p.CarEntry; });
    // The spec has km/h, the car has metres per second: 36 becomes 10. ReadSpec converts it back,
    // so both must change together.
    _cpu.Put(car->*SimCar::SteerPower, F32(spec.SteerPower / KilometresPerHour));
    PutArray(_cpu, car->*SimCar::Torque, spec.Torque, spec.Torque.size());
    // Writes only the gears that exist, while Apply fills the whole table of its block.
    PutArray(_cpu, car->*SimCar::Ratios, spec.Ratios, GearCount(spec));
}

CarSpec CarPhysics::ReadSpec() {
    const auto car = SimCarPtr();
    CarSpec spec;
    spec.Mass = static_cast<float>(_cpu.Get(car->*SimBody::Mass));
    for (const auto& p : CarSpec::Ints()) spec.*p.Value = _cpu.Get(ValueIn<i32>(Car + p.CarEntry));
    for (const auto& p : CarSpec::Floats())
        spec.*p.Value = static_cast<float>(_cpu.Get(ValueIn<F32>(Car + p.CarEntry)));
    spec.SteerPower = static_cast<float>(_cpu.Get(car->*SimCar::SteerPower)) * KilometresPerHour;
    // Only the part of the curve between idle and highest rpm is read: 850 and 7200 rpm give the
    // entries 8 to 72. The others keep the values of a new CarSpec.
    const i32 first = spec.IdleRpm / 100;
    const i32 last = std::min(spec.MaxRpm / 100, 199);
    // A negative IdleRpm would give a negative index below. If the range is empty, nothing is
    // indexed and no check is needed.
    if (first <= last) CheckRange("IdleRpm", spec.IdleRpm, 0, MostRpm);
    for (i32 i = first; i <= last; ++i)
        spec.Torque[static_cast<std::size_t>(i)] =
            GetNumber(_cpu, (car->*SimCar::Torque) + static_cast<u32>(i));
    // GearCount also throws if the gear numbers found in the car do not fit Ratios, before
    // anything is read into it.
    for (std::size_t k = 0; k < GearCount(spec); ++k)
        spec.Ratios[k] = GetNumber(_cpu, (car->*SimCar::Ratios) + static_cast<u32>(k));
    return spec;
}

WheelPoints CarPhysics::WheelMounts() {
    WheelPoints points;
    for (std::size_t w = 0; w < 4; ++w) {
        const Vec3 mount = _cpu.Get(WheelPtr(w)->*SimWheel::Mount);
        // Wheels 0 and 1 are at the front. Apply hands these points to the set-up routine when no
        // mounts are given, so z is the wheel's own z plus this height: 0.5 and 0.1 give 0.6.
        const F32 lowered = _cpu.Get(SimCarPtr()->*(w < 2 ? SimCar::SuHeightFront : SimCar::SuHeightRear));
        points[3 * w] = static_cast<float>(mount.x);
        points[3 * w + 1] = static_cast<float>(mount.y);
        points[3 * w + 2] = static_cast<float>(F32(mount.z + lowered));
    }
    return points;
}

// Returns the triangles without those that have an invalid vertex index. The emulated program would read
// whatever follows the vertices in its memory: such a triangle can be as large as half the world, and makes
// each tick a hundred times slower.
static std::vector<u16> ValidTriangles(std::span<const u16> triangles, std::size_t vertexCount) {
    std::vector<u16> kept;
    // One or two indices left over at the end make no triangle and are ignored: of 8 indices, 6
    // are used. The warning below does not count them.
    for (std::size_t i = 0; i + 2 < triangles.size(); i += 3)
        if (std::ranges::all_of(triangles.subspan(i, 3), [&](u16 vertex) { return vertex < vertexCount; }))
            kept.insert(kept.end(), {triangles[i], triangles[i + 1], triangles[i + 2]});
    if (const std::size_t left = triangles.size() / 3 - kept.size() / 3)
        Log::Warning(
            fmt::format("hull: left out {} of {} triangles, which name vertices that it does not have", left,
                        triangles.size() / 3));
    return kept;
}

// Gives an existing shape new vertices and triangles. All checks come before the first allocation,
// so on an exception the shape keeps its old hull.
void CarPhysics::BuildHull(Ptr<SimShape> shape, std::span<const float> vertices,
                           std::span<const std::uint16_t> triangles) {
    const std::vector<u16> indices = ValidTriangles(triangles, vertices.size() / 3);
    // The hull stores both counts in 16 bits; a larger number would be cut off. Only the triangles
    // that were kept count.
    if (vertices.size() / 3 > 0xFFFF || indices.size() / 3 > 0xFFFF)
        throw ArgumentException(
            fmt::format("a hull of {} vertices and {} triangles", vertices.size() / 3, indices.size() / 3));
    if (!std::ranges::all_of(vertices, [](float c) { return std::isfinite(c); }))
        throw ArgumentException("a hull with a vertex that is not a finite number");
    const u32 vertexCount = static_cast<u32>(vertices.size() / 3);
    const u32 triangleCount = static_cast<u32>(indices.size() / 3);
    // A vertex takes three floats, a triangle three 16-bit indices, a normal three floats and a
    // world vertex four.
    const Ptr<F32> vertexArray(_cpu.Alloc(vertexCount * 12));
    const Ptr<u16> indexArray(_cpu.Alloc(triangleCount * 6));
    const Ptr<Vec3> normals(_cpu.Alloc(triangleCount * 12));
    const Ptr<Vec4> worldVertices(_cpu.Alloc(vertexCount * 16));
    for (u32 i = 0; i < 3 * vertexCount; ++i) _cpu.Put(vertexArray + i, F32(vertices[i]));
    for (u32 i = 0; i < 3 * triangleCount; ++i) _cpu.Put(indexArray + i, indices[i]);

    // The hull is a part of the shape, so pointers to the shape in the car's list stay valid.
    const auto hull = shape->*SimShape::Hull;
    _cpu.Put(hull->*SimHull::VertexCount, static_cast<u16>(vertexCount));
    _cpu.Put(hull->*SimHull::Vertices, vertexArray.As<Vec3>());
    _cpu.Put(hull->*SimHull::TriangleCount, static_cast<u16>(triangleCount));
    _cpu.Put(hull->*SimHull::Triangles, indexArray.As<HullTriangle>());
    _cpu.Put(hull->*SimHull::Normals, normals);
    _cpu.Put(hull->*SimHull::WorldVertices, worldVertices);
    // Gets only the address of the hull, so all counts and arrays must be set before this call.
    Invoke(Routines::FinishHull, hull.Address);
}

void CarPhysics::SetHull(std::span<const float> vertices, std::span<const std::uint16_t> triangles) {
    // Replaces the hull of the first shape only, so the list must not be empty.
    BuildHull(_cpu.Get(_cpu.Get(SimCarPtr()->*SimBody::Shapes).Begin), vertices, triangles);
}

}  // namespace Velmora::Exact
