/*
 * Loads a memory image of the emulated program, with a world and a car in it, and runs the
 * simulation inside that memory. Inputs are written to fields of the car, Tick runs the program's
 * own routines on the world, and the getters read the results back from the same memory. The
 * object itself keeps little more than the addresses of the world, the car and its wheels.
 */
#include "physics/car/CarPhysics.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "base/ByteReader.h"
#include "physics/runtime/layout/Routines.h"
#include "physics/runtime/layout/SimCar.h"
#include "physics/runtime/layout/SimWorld.h"
#include "physics/translated/world/BodyQueries.h"

namespace Velmora::Exact {

using namespace X86;

namespace {

// Checks the first bytes of a file, and calls read(reader) for the rest. Throws if the first bytes are wrong.
// The text of that exception must stay the name of the file, because game logics may depend on it.
template <class F>
void ReadImage(std::span<const u8> file, std::string_view magic, const std::string& name, F read) try {
    ByteReader reader(file);
    if (!std::ranges::equal(reader.ReadBytes(magic.size()), magic)) throw InvalidDataException(name);
    read(reader);
} catch (const EndOfDataException& error) {
    // The reader's message does not say which file ended too early, so the name goes in front.
    throw EndOfDataException(name + ": " + error.what());
}

// Returns 0 for NaN. std::clamp would return NaN, from which the car may never recover.
F32 Clamped(float input, float least, float most) {
    return F32(std::isnan(input) ? 0 : std::clamp(input, least, most));
}

}  // namespace

CarPhysics::CarPhysics(std::span<const std::uint8_t> worldBin, std::span<const std::uint8_t> pagesBin,
                       IFieldTriangles& field)
    : _field(field) {
    _cpu.Owner = this;
    ReadImage(pagesBin, "KQP1", "pages.bin", [this](ByteReader& reader) {
        // Each entry is an address and one page of fixed size. In world.bin below, each block has
        // its own length after its address.
        for (i32 left = reader.I32(); left > 0; --left) {
            const u32 address = reader.U32();
            _cpu.Map(address, reader.ReadBytes(PagedMemory::PageSize));
        }
    });
    ReadImage(worldBin, "KQW1", "world.bin", [this](ByteReader& reader) {
        World = reader.U32();
        Car = reader.U32();
        for (i32 left = reader.I32(); left > 0; --left) {
            const u32 address = reader.U32();
            _cpu.Map(address, reader.ReadBytes(reader.U32()));
        }
    });
    // Can only be read once both images are mapped. The addresses are kept, so later calls do not
    // follow the car's pointers again.
    for (u32 i = 0; i < 4; ++i) Wheels[i] = _cpu.Get((SimCarPtr()->*SimCar::Wheels) + i).Address;
    InstallTerrain();
}

Ptr<SimCar> CarPhysics::SimCarPtr() const { return Ptr<SimCar>(Car); }
Ptr<SimWheel> CarPhysics::WheelPtr(std::size_t i) const { return Ptr<SimWheel>(Wheels[i]); }

void CarPhysics::Invoke(Address routine, Address object, std::span<const u32> arguments) {
    // Each call starts with the same empty stack. A call made while another routine is still
    // running would overwrite that routine's stack.
    _cpu.ebp = 0x0FF00100;
    _cpu.esp = 0x0FF00000;
    _cpu.Invoke(routine, object, arguments);
}

float CarPhysics::Steer() { return static_cast<float>(_cpu.Get(SimCarPtr()->*SimCar::Steer)); }
float CarPhysics::Throttle() { return static_cast<float>(_cpu.Get(SimCarPtr()->*SimCar::Throttle)); }
float CarPhysics::Brake() { return static_cast<float>(_cpu.Get(SimCarPtr()->*SimCar::Brake)); }

void CarPhysics::SetSteer(float steer) { _cpu.Put(SimCarPtr()->*SimCar::Steer, Clamped(steer, -1.0f, 1.0f)); }
void CarPhysics::SetThrottle(float throttle) {
    _cpu.Put(SimCarPtr()->*SimCar::Throttle, Clamped(throttle, 0.0f, 1.0f));
}
void CarPhysics::SetBrake(float brake) { _cpu.Put(SimCarPtr()->*SimCar::Brake, Clamped(brake, 0.0f, 1.0f)); }

void CarPhysics::Tick() {
    // The order matters: solving works on the state that the update leaves in the world.
    Invoke(Routines::UpdateWorld, World);
    Invoke(Routines::SolveWorld, World);
    ++_tickCount;
}

float CarPhysics::Position(int axis) {
    if (axis < 0 || axis > 2) throw IndexException(fmt::format("axis {}", axis));
    const auto pose = (SimCarPtr()->*SimBody::Pose).As<F32>();
    // The pose has three rows of four numbers, and the last of each row is the position: y is
    // number 4 * 1 + 3 = 7.
    return static_cast<float>(_cpu.Get(pose + (4 * static_cast<u32>(axis) + 3)));
}

void CarPhysics::Pose(Address body, std::span<float, 12> m12) {
    const auto pose = (Ptr<SimBody>(body)->*SimBody::Pose).As<F32>();
    for (u32 i = 0; i < m12.size(); ++i) m12[i] = static_cast<float>(_cpu.Get(pose + i));
}

CarPhysics::Movement CarPhysics::LastMovement(Address body) {
    const Ptr<SimBody> simulated(body);
    const Vec3 position = PositionOf(_cpu, simulated);
    // The state after the tick is built from Rotation and Position, because the stored Pose serves
    // as the one before it.
    const X86::Pose present = PoseOf(_cpu.Get(simulated->*SimBody::Rotation), position);
    Movement movement;
    for (std::size_t i = 0; i < movement.After.size(); ++i)
        movement.After[i] = static_cast<float>(present.m[i / 4][i % 4]);
    // PlaceCar copies the body's new position to PrevPosition, and ticks only change Position. So both are
    // the same if no tick has moved the body since then.
    const Vec3 previous = PrevPositionOf(_cpu, simulated);
    const bool wasPlaced = previous.x == position.x && previous.y == position.y && previous.z == position.z;
    // For a body that was just placed, the stored Pose must not serve as the start, or the body
    // could seem to travel from its old place to the new one.
    if (wasPlaced)
        movement.Before = movement.After;
    else
        Pose(body, movement.Before);
    return movement;
}

void CarPhysics::PutOnRoad(const FieldPoint& road, float yawRadians) {
    const auto car = SimCarPtr();
    const auto position = car->*SimBody::Position;
    const auto rotation = car->*SimBody::Rotation;
    const F32 zero, one(1), cos(std::cos(double{yawRadians})), sin(std::sin(double{yawRadians}));
    // One unit above the road point, so that the car does not start in the ground.
    _cpu.Put(position, {F32(road.X), F32(road.Y), F32(road.Z + 1)});
    // A turn about the vertical axis; yaw 0 gives the identity matrix.
    _cpu.Put(rotation, {{{cos, F32(-sin), zero}, {sin, cos, zero}, {zero, zero, one}}});
    // The car must not continue what it did before.
    for (const auto input : {SimCar::Steer, SimCar::Throttle, SimCar::Brake}) _cpu.Put(car->*input, F32());
    for (const auto move : {SimCar::Boosting, SimCar::Drifting, SimCar::SuperStarting})
        _cpu.Put(car->*move, 0);
    // The routine gets the addresses of the car's own two fields, so they must be filled before
    // the call.
    Invoke(Routines::PlaceCar, Car, std::array{position.Address, rotation.Address});
}

bool CarPhysics::OnGround() { return _cpu.Get(SimCarPtr()->*SimCar::OnGround) != 0; }

float CarPhysics::SteerAngle(int which) {
    // 0 selects the present angle; any other number selects the wanted one.
    return static_cast<float>(
        _cpu.Get(SimCarPtr()->*(which == 0 ? SimCar::SteerAngle : SimCar::WantedSteerAngle)));
}

}  // namespace Velmora::Exact
