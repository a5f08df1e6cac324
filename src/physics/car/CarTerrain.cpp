// Connects the terrain of a CarPhysics (IFieldTriangles) with the emulated program. When the program asks for
// triangles, it gets a list of records in its memory.
#include <algorithm>
#include <limits>

#include "physics/car/CarPhysics.h"
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Routines.h"
#include "physics/runtime/layout/SimBody.h"
#include "physics/runtime/layout/Terrain.h"

namespace Velmora::Exact {

using namespace X86;

namespace {

constexpr u32 RecordPool = 0x50000000, MaterialGround = 0x4FFFF000, MaterialWall = 0x4FFFF010;
// Records of lower ids have fixed addresses, starting at RecordPool. Those from this id on would overlap with
// the emulated heap, so they are allocated there.
constexpr i32 FirstHighId = 0x800000;
constexpr u32 ListMax = 1000;  // capacity of TerrainList

// The any_cast gives null if Owner is empty or holds another type, so both cases end in the
// exception.
CarPhysics& OwnerOf(Cpu& cpu) {
    CarPhysics* const* owner = std::any_cast<CarPhysics*>(&cpu.Owner);
    if (!owner || !*owner) throw InvalidOperationException("the emulated processor belongs to no CarPhysics");
    return **owner;
}

FieldPoint PointAt(Cpu& cpu, u32 address) {
    return {cpu.RF32(address), cpu.RF32(address + 4), cpu.RF32(address + 8)};
}

Vec3 VecOf(const FieldPoint& p) { return {F32(p.X), F32(p.Y), F32(p.Z)}; }

// The body of a helper whose result is fixed. ArgumentBytes must match what the callers push,
// because the routine itself removes its arguments from the stack; otherwise the emulated stack
// pointer would be wrong after the return.
template <u32 Result, u32 ArgumentBytes> void ReturnResult(Cpu& cpu) {
    cpu.eax = Result;
    cpu.Ret(ArgumentBytes);
}

// The body comes in ecx and not on the stack, so there are no arguments to remove.
void ClearTouched(Cpu& cpu) {
    const Ptr<SimBody> body(cpu.ecx);
    cpu.Put(body->*SimBody::TouchedTerrain, 0);
    cpu.Put(body->*SimBody::TouchedBody, 0);
    cpu.Ret(0);
}

}  // namespace

// `id` must not be negative, as it would turn into a huge index. ListTriangles skips such ids
// before it gets here.
bool CarPhysics::IdSet::Add(std::int32_t id) {
    const auto i = static_cast<std::size_t>(id);
    if (id >= FirstHighId) {
        if (!_high.insert(id).second) return false;
    } else {
        // Growing to at least double the size avoids a reallocation for each new id when ids rise
        // slowly. From a size of 100, id 100 leads to 200 entries, and id 500 to 501.
        if (i >= _low.size()) _low.resize(std::max<std::size_t>(i + 1, 2 * _low.size()));
        if (_low[i]) return false;
        _low[i] = true;
    }
    _added.push_back(id);
    return true;
}

bool CarPhysics::IdSet::Contains(std::int32_t id) const {
    const auto i = static_cast<std::size_t>(id);
    return id >= FirstHighId ? _high.contains(id) : i < _low.size() && _low[i];
}

// Resets only the bits of ids that were added, so the time depends on their number and not on the
// size of _low, which keeps its memory.
void CarPhysics::IdSet::Clear() {
    for (const std::int32_t id : _added)
        if (id < FirstHighId) _low[static_cast<std::size_t>(id)] = false;
    _high.clear();
    _added.clear();
}

void CarPhysics::InstallTerrain() {
    constexpr Ptr<CollisionWorld> object{0x118C940};
    constexpr u32 vtable = 0x107EA24;  // supplied by pages.bin
    RegisterHelpers();
    _cpu.Put(TheCollisionWorld, object);
    _cpu.W32(object.Address, vtable);
    // Unlike the 289 for ground, which is 256 + 32 + 1, this value of 512 + 1 does not have bit 8
    // set.
    _cpu.W32(MaterialGround, 289);
    SetWallMaterial(513);
}

// Wall records point to this word instead of holding a copy, so a change also applies to records
// that are already written.
void CarPhysics::SetWallMaterial(std::uint32_t word) { _cpu.W32(MaterialWall, word); }

// Replaces the terrain queries of the PC program, and two short functions of bodies. All emulated processors
// share these helpers, which find their CarPhysics by Cpu::Owner.
void CarPhysics::RegisterHelpers() {
    // The initialization of a local static runs just once, even if several threads create their
    // first CarPhysics at the same time.
    [[maybe_unused]] static const bool once = [] {
        Cpu::AddHelper(Routines::TriangleQuery, TriangleQuery);
        Cpu::AddHelper(Routines::SphereQuery, SphereQuery);
        Cpu::AddHelper(Routines::FirstQuery, ReturnResult<0, 36>);
        Cpu::AddHelper(Routines::SecondQuery, ReturnResult<0, 72>);
        Cpu::AddHelper(Routines::Identify, ReturnResult<3, 0>);
        Cpu::AddHelper(Routines::ClearTouched, ClearTouched);
        return true;
    }();
}

void CarPhysics::TriangleQuery(Cpu& cpu) {
    constexpr float most = std::numeric_limits<float>::max();
    // The box starts inside out, so that the first corner replaces all its limits.
    FieldBox box{{most, most, most}, {-most, -most, -most}};
    for (u32 i = 0; i < 3; ++i) {
        // The arguments are the addresses of the corners, not their coordinates.
        const FieldPoint p = PointAt(cpu, cpu.Arg(i));
        box.Min = {std::min(box.Min.X, p.X), std::min(box.Min.Y, p.Y), std::min(box.Min.Z, p.Z)};
        box.Max = {std::max(box.Max.X, p.X), std::max(box.Max.Y, p.Y), std::max(box.Max.Z, p.Z)};
    }
    OwnerOf(cpu).ListTriangles(box);
    ReturnResult<0, 16>(cpu);
}

void CarPhysics::SphereQuery(Cpu& cpu) {
    const FieldPoint c = PointAt(cpu, cpu.Arg(0));
    const float r = cpu.ArgF(1);
    // The box also covers space outside the sphere at its corners, so the list can contain
    // triangles that the sphere does not touch.
    OwnerOf(cpu).ListTriangles({{c.X - r, c.Y - r, c.Z - r}, {c.X + r, c.Y + r, c.Z + r}});
    ReturnResult<0, 12>(cpu);
}

// The emulated program starts a new list by setting the count to 0.
void CarPhysics::ListTriangles(const FieldBox& box) {
    _ids.clear();
    _field.Overlap(box, _ids);
    u32 count = _cpu.Get(TerrainList::Count);
    // With a count above 0, the query extends the current list, and _listed prevents duplicates:
    // after ids 4 and 5, a query that finds 5 and 6 adds only 6.
    if (count == 0) _listed.Clear();
    // A new frame count makes all records outdated. This must happen before the loop, where
    // RecordOf relies on _written.
    if (const u32 frame = _field.FrameCount(); frame != _frameCount) {
        _written.Clear();
        _frameCount = frame;
    }
    for (const i32 id : _ids) {
        // Triangles beyond the capacity are dropped. The test comes before Add, so that _listed
        // has no id that is missing from the list.
        if (count >= ListMax) break;
        if (id < 0 || !_listed.Add(id)) continue;
        _cpu.Put(TerrainList::Triangles + count++, Ptr<TerrainTriangle>(RecordOf(id)));
    }
    _cpu.Put(TerrainList::Count, static_cast<u16>(count));
}

CarPhysics::Address CarPhysics::RecordAddress(std::int32_t id) {
    if (id < FirstHighId) return RecordPool + TerrainTriangle::Size * static_cast<u32>(id);
    // A new id gets the value 0 here, which means that it has no record yet. Later calls find the
    // same record, which is overwritten when the terrain changes.
    Address& record = _highRecords[id];
    if (!record) record = _cpu.Alloc(TerrainTriangle::Size);
    return record;
}

CarPhysics::Address CarPhysics::RecordOf(std::int32_t id) {
    const Address record = RecordAddress(id);
    if (!_written.Contains(id)) {
        WriteRecord(record, _field.Triangle(id));
        _written.Add(id);
    }
    return record;
}

void CarPhysics::WriteRecord(Address address, const FieldTriangle& triangle) {
    const Ptr<TerrainTriangle> record(address);
    const Vec3 a = VecOf(triangle.A);
    const Vec3 b = VecOf(triangle.B);
    const Vec3 c = VecOf(triangle.C);
    const Vec3 e1 = b - a;
    const Vec3 e2 = c - a;
    // Do not use Cross and Length here: this calculation rounds after each single operation, and they do not.
    auto minor = [](F32 p, F32 q, F32 r, F32 s) { return F32(F32(p * q) - F32(r * s)); };
    // The cross product of e1 and e2. It points up if the corners run counter-clockwise as seen
    // from above: (0,0,0), (1,0,0), (0,1,0) gives (0,0,1).
    Vec3 normal{minor(e1.y, e2.z, e1.z, e2.y), minor(e1.z, e2.x, e1.x, e2.z), minor(e1.x, e2.y, e1.y, e2.x)};
    const F32 length =
        SquareRoot(F32(F32(F32(normal.x * normal.x) + F32(normal.y * normal.y)) + F32(normal.z * normal.z)));
    // A triangle without area keeps a normal of zero, since the division would give NaN.
    if (length > 0) normal = normal / length;

    _cpu.Put(record->*TerrainTriangle::A, a);
    _cpu.Put(record->*TerrainTriangle::B, b);
    _cpu.Put(record->*TerrainTriangle::C, c);
    _cpu.Put(record->*TerrainTriangle::Normal, normal);
    _cpu.Put(record->*TerrainTriangle::LowestZ, F32(std::min({triangle.A.Z, triangle.B.Z, triangle.C.Z})));
    _cpu.Put(record->*TerrainTriangle::HighestZ, F32(std::max({triangle.A.Z, triangle.B.Z, triangle.C.Z})));
    _cpu.Put((record->*TerrainTriangle::Flag).As<u32>(), 0);
    _cpu.Put(record->*TerrainTriangle::Material, Ptr<u32>(triangle.Ground ? MaterialGround : MaterialWall));
}

}  // namespace Velmora::Exact
