// Other cars near the player's car: bodies that the game logic moves, and with which the car can collide.
#include <algorithm>

#include "base/ByteReader.h"
#include "physics/car/CarPhysics.h"
#include "physics/runtime/layout/CarParamBlock.h"
#include "physics/runtime/layout/Routines.h"

namespace Velmora::Exact {

using namespace X86;

namespace {

constexpr u32 SmallestBody = 616;  // size of the fields of SimBody

// Does not check the size of the field, so `values` must not have more floats than fit there.
void PutAll(Cpu& cpu, Ptr<void> to, std::span<const float> values) {
    for (u32 i = 0; i < values.size(); ++i) cpu.Put(Ptr<F32>(to.Address) + i, F32(values[i]));
}

}  // namespace

// Reads four characters, the sizes of two blocks, and then the blocks: the bytes of a body and of
// a shape, from which AddAiBody makes its copies.
void CarPhysics::LoadAiTemplate(std::span<const std::uint8_t> aibodyBin) try {
    ByteReader reader(aibodyBin);
    constexpr std::string_view magic = "KQA1";
    if (!std::ranges::equal(reader.ReadBytes(magic.size()), magic)) throw InvalidDataException("aibody.bin");
    const i32 bodySize = reader.I32();
    const i32 shapeSize = reader.I32();
    // The body must at least have all fields of SimBody. The shape may be shorter than SimShape
    // but not longer, because AddAiBody copies it into memory of that size. Negative sizes must be
    // refused before the casts below, which would make them huge.
    if (bodySize < static_cast<i32>(SmallestBody) || shapeSize < 0 ||
        shapeSize > static_cast<i32>(SimShape::Size))
        throw InvalidDataException("aibody.bin");
    const auto body = reader.ReadBytes(static_cast<u64>(bodySize));
    const auto shape = reader.ReadBytes(static_cast<u64>(shapeSize));
    // Both blocks have been read by now, so a file that ends too early leaves the previous
    // template unchanged.
    _aiBody.assign(body.begin(), body.end());
    _aiShape.assign(shape.begin(), shape.end());
} catch (const EndOfDataException& error) {
    throw EndOfDataException(std::string("aibody.bin: ") + error.what());
}

// Copies the template into the memory of the simulated CPU, gives it its own hull, and has the
// simulated routines set it up and add it to the world. The address it returns identifies the body
// in the other functions. It is 0 if no template has been loaded.
CarPhysics::Address CarPhysics::AddAiBody(float mass, std::span<const float> vertices,
                                          std::span<const std::uint16_t> triangles,
                                          std::span<const float, 3> position,
                                          std::span<const float, 9> rotation,
                                          std::span<const float, 3> velocity, bool lift) {
    if (_aiBody.empty()) return 0;
    const Ptr<SimBody> body(_cpu.Alloc(static_cast<u32>(_aiBody.size())));
    _cpu.Map(body.Address, _aiBody);
    // The template's bytes include these fields, so they are overwritten for the new body.
    _cpu.Put(body->*SimBody::RefCount, 1);
    _cpu.Put(body->*SimBody::World, {});
    const Ptr<SimShape> shape(_cpu.Alloc(SimShape::Size));
    _cpu.Map(shape.Address, _aiShape);
    _cpu.Put(shape->*SimShape::RefCount, 1);
    BuildHull(shape, vertices, triangles);

    constexpr u32 listSize = 12, descriptionSize = 32;
    const Ptr<Ptr<SimShape>> list(_cpu.Alloc(listSize));
    const Ptr<BodyDescription> description(_cpu.Alloc(descriptionSize));
    _cpu.Put(list, shape);
    _cpu.Put(description->*BodyDescription::RefCount, 1);
    _cpu.Put(description->*BodyDescription::Mass, F32(mass));
    // Begin, end and capacity of a list with one element: `list + 1` is the address just after it.
    _cpu.Put(description->*BodyDescription::Shapes, {list, list + 1, list + 1});
    _cpu.Put(body->*SimBody::Shapes, {});
    const u32 setUp[] = {description.Address}, add[] = {body.Address};
    Invoke(Routines::SetUpBody, body.Address, setUp);
    if (lift) LiftHull(shape);
    // The pose has to be in place before the next two routines run on the body.
    SetAiPose(body.Address, position, rotation, velocity);
    Invoke(Routines::UpdateDerivedState, body.Address);
    Invoke(Routines::AddBody, World, add);
    return body.Address;
}

// Moves the hull up or down until its lowest point has the height 0. Flattens it there: vertices up to 0.2 m
// higher get the height 0, too.
void CarPhysics::LiftHull(Ptr<SimShape> shape) {
    constexpr float band = 0.2f;
    const auto hull = shape->*SimShape::Hull;
    const auto vertices = _cpu.Get(hull->*SimHull::Vertices);
    Box bounds = _cpu.Get(hull->*SimHull::Bounds);
    const F32 lowest = bounds.low.z;
    for (u32 i = 0; i < _cpu.Get(hull->*SimHull::VertexCount); ++i) {
        Vec3 vertex = _cpu.Get(vertices + i);
        // If the lowest point is at -0.3, a vertex at -0.15 is below -0.1 and gets 0, while one at
        // 0.5 moves to 0.8.
        vertex.z = vertex.z < lowest + band ? F32() : F32(vertex.z - lowest);
        _cpu.Put(vertices + i, vertex);
    }
    bounds.low.z = F32();
    _cpu.Put(hull->*SimHull::Bounds, bounds);
}

// Writes the pose to the current fields and to the saved ones, so that no movement from an older
// pose remains between them. The spin is set to zero.
void CarPhysics::SetAiPose(Address address, std::span<const float, 3> position,
                           std::span<const float, 9> rotation, std::span<const float, 3> velocity) {
    const Ptr<SimBody> body(address);
    PutAll(_cpu, body->*SimBody::Rotation, rotation);
    PutAll(_cpu, body->*SimBody::SavedRotation, rotation);
    PutAll(_cpu, body->*SimBody::Position, position);
    PutAll(_cpu, body->*SimBody::PrevPosition, position);
    PutAll(_cpu, body->*SimBody::LinearVelocity, velocity);
    _cpu.Put(body->*SimBody::AngularVelocity, {});
}

// Only moves the end back to the beginning, so the memory is kept and PairAi can fill it again.
void CarPhysics::BeginPairs() {
    const auto pairs = SimCarPtr()->*SimBody::Pairs;
    auto vector = _cpu.Get(pairs);
    vector.End = vector.Begin;
    _cpu.Put(pairs, vector);
}

void CarPhysics::PairAi(Address address) {
    const auto pairs = SimCarPtr()->*SimBody::Pairs;
    auto vector = _cpu.Get(pairs);
    // Addresses take 4 bytes, so this asks whether one more fits. The capacity grows from 0 to 16,
    // then to 32 and 64, which keeps copying rare.
    if (vector.End.Address + 4 > vector.Capacity.Address) {
        const u32 used = vector.Count();
        const u32 capacity = (vector.Capacity.Address - vector.Begin.Address) / 4;
        const u32 larger = std::max(16u, 2 * capacity);
        const Ptr<Ptr<SimBody>> copy(_cpu.Alloc(4 * larger));
        for (u32 i = 0; i < used; ++i) _cpu.Put(copy + i, _cpu.Get(vector.Begin + i));
        vector = {copy, copy + used, copy + larger};
    }
    const Ptr<SimBody> body(address);
    _cpu.Put(vector.End, body);
    ++vector.End;
    // `vector` is a local copy of the three pointers, so the new end counts only once it is
    // written back.
    _cpu.Put(pairs, vector);
    _cpu.Put(body->*SimBody::RefCount, _cpu.Get(body->*SimBody::RefCount) + 1);
    _cpu.Put(body->*SimBody::Paired, 1);
}

int CarPhysics::PairCount() { return static_cast<int>(_cpu.Get(SimCarPtr()->*SimBody::Pairs).Count()); }

bool CarPhysics::AiTouched(Address body) { return _cpu.Get(Ptr<SimBody>(body)->*SimBody::TouchedBody) != 0; }

// AiTouched leaves the field as it is, so a touch is reported until it is cleared.
void CarPhysics::ClearAiTouch(Address body) { _cpu.Put(Ptr<SimBody>(body)->*SimBody::TouchedBody, 0); }

void CarPhysics::RemoveAiBody(Address address) {
    const Ptr<SimBody> body(address);
    // Accepts the 0 that AddAiBody returns without a template, and skips bodies that are in no
    // world.
    if (!body || !_cpu.Get(body->*SimBody::World)) return;
    const u32 arguments[] = {address};
    Invoke(Routines::RemoveBody, World, arguments);
}

}  // namespace Velmora::Exact
