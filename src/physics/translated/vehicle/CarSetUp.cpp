// Sets up a car from a block of parameters: its mass, shapes, engine, gears and wheels.
#include "physics/runtime/layout/CarParamBlock.h"
#include "physics/runtime/layout/Constants.h"
#include "physics/translated/lib/Vectors.h"
#include "physics/translated/vehicle/CarAccess.h"
#include "physics/translated/vehicle/Wheel.h"
#include "physics/translated/world/Body.h"
#include "physics/translated/world/BodyQueries.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 WheelShapeVtable = 0x108A8FC;
constexpr Ptr<F32> WheelMass{0x1081458}, DownShiftFactor{0x1077BF8};

}  // namespace

static Ptr<SimShape> ConstructWheelShape(Cpu& cpu, Ptr<SimShape> shape) {
    ConstructEngineObject(cpu, shape.As<EngineObject>());
    cpu.W32(shape.Address, WheelShapeVtable);
    const Ptr<SimHull> hull = shape->*SimShape::Hull;
    cpu.Put(hull->*SimHull::Vertices, {});
    cpu.Put(hull->*SimHull::Triangles, {});
    cpu.Put(hull->*SimHull::Normals, {});
    cpu.Put(hull->*SimHull::WorldVertices, {});
    return shape;
}
ROUTINE(00E7F006, Thiscall, ConstructWheelShape)

namespace {

class CarSetUp : CarAccess {
  public:
    CarSetUp(Cpu& cpu, Ptr<SimCar> car, Ptr<CarParamBlock> block) : CarAccess{cpu, car}, _block(block) {}

    void Run();

  private:
    void MeasureBounds() const;
    void CopyParameters() const;
    void CopyTables() const;
    void FindDownShifts() const;
    void SetHeights() const;
    Ptr<BodyDescription> DescribeWheel(F32 radius) const;
    void SetUpWheel(i32 i) const;

    Ptr<CarParamBlock> _block;
};

void CarSetUp::MeasureBounds() const {
    const Box bounds = Get(SimBody::Bounds);
    const Vec3 size = bounds.high - bounds.low;
    const F32 half = Get(Constant::Half);
    Set(SimCar::BoundsSizeX, size.x);
    Set(SimCar::BoundsSizeY, size.y);
    Set(SimCar::BoundsSizeZ, size.z);
    Set(SimCar::BoundsOffsetRatio, F32((bounds.low.y + bounds.high.y) * half / (size.x * half)));
}

void CarSetUp::CopyParameters() const {
    constexpr u32 value = FloatParam::ValueField.Offset;
    auto copy = [this](const CarParameter& p) {
        Machine.W32(Car.Address + p.CarEntry + value, Machine.R32(_block.Address + p.Id + value));
    };
    for (const CarParameter& parameter : CarInts) copy(parameter);
    for (const CarParameter& parameter : CarFloats) copy(parameter);
    Set(SimCar::SteerPower,
        F32(Get(SimCar::SteerPower) * Get(Constant::MetresPerKilometre) / Get(Constant::SecondsPerHour)));
}

// Copies the torque curve between IdleRpm and MaxRpm, and the ratios of the car's gears. CarPhysics::Apply
// has checked that they fit into the arrays.
void CarSetUp::CopyTables() const {
    auto copy = [this](Field<SimCar, FloatParam> to, Field<CarParamBlock, FloatParam> from, i64 first,
                       i64 last) {
        for (; first <= last; ++first) {
            const i32 i = static_cast<i32>(first);
            Set(to, i, Get(ValueAt(_block->*from, i)));
        }
    };
    copy(SimCar::Torque, CarParamBlock::Torque, Get(SimCar::IdleRpm) / 100, Get(SimCar::MaxRpm) / 100);
    copy(SimCar::Ratios, CarParamBlock::Ratios, 0, i64{Get(SimCar::MaxGear)} - Get(SimCar::MinGear));
}

// Calculates DownShiftRpm. Entry n is the rpm below which the car shifts from gear n + 1 down to n: a little
// less than the rpm right after shifting up from n.
void CarSetUp::FindDownShifts() const {
    const i32 lowest = Get(SimCar::MinGear);
    const F32 upShift = F32(static_cast<u32>(ShiftRpm(SimCar::UpRpmRate)));
    Set(SimCar::DownShiftRpm, 0, 0);
    for (i32 gear = 1; gear < Get(SimCar::MaxGear); ++gear) {
        const F32 ratio = Get(SimCar::Ratios, gear - lowest);
        const F32 next = Get(SimCar::Ratios, gear + 1 - lowest);
        const double after = next / ratio * upShift * Get(DownShiftFactor);
        Set(SimCar::DownShiftRpm, gear, static_cast<i32>(Truncated(after)));
    }
}

// Calculates how far below their WheelMounts the wheels are mounted. If the bounding box extends further to
// the rear than to the front, the front wheels are lower than the rear wheels.
void CarSetUp::SetHeights() const {
    const F32 sag = F32(Get(SimCar::SetupMass) / Get(SimCar::SpringStiffness) / Get(Constant::WeightPerMass));
    const double difference = Get(SimCar::BoundsOffsetRatio) * sag * Get(Constant::Half);
    Set(SimCar::SuHeightFront, F32(difference + Get(SimCar::SuHeight)));
    Set(SimCar::SuHeightRear, F32(Get(SimCar::SuHeight) - difference));
}

// Returns the description from which a wheel is set up as a body: its mass, and a sphere as its shape.
Ptr<BodyDescription> CarSetUp::DescribeWheel(F32 radius) const {
    const auto description =
        ConstructDescription(Machine, Ptr<BodyDescription>(Machine.Alloc(BodyDescription::Size)));
    const auto sphere = ConstructWheelShape(Machine, Ptr<SimShape>(Machine.Alloc(SimShape::Size)));
    AddReference(Machine, description.As<RefCounted>());
    AddReference(Machine, sphere.As<RefCounted>());
    Machine.Put(description->*BodyDescription::Mass, Get(WheelMass));
    Machine.Put(sphere->*SimShape::Kind, SimShape::ShapeKind::Sphere);
    Machine.Put(sphere->*SimShape::Radius, radius);

    StackFrame frame(Machine, From{0xE75079});
    const auto handle = frame.Local<Ptr<SimShape>>();
    Machine.Put(handle, sphere);
    Append<HandleElement>(Machine, Raw(description->*BodyDescription::Shapes), handle.Address);
    frame.Leave();
    return description;
}

void CarSetUp::SetUpWheel(i32 i) const {
    const Ptr<SimWheel> wheel = Wheel(i);
    const F32 height = Get(i < 2 ? SimCar::SuHeightFront : SimCar::SuHeightRear);
    const F32 radius = Get(ValueAt(_block->*CarParamBlock::WheelRadii, i));
    Machine.Put(wheel->*SimWheel::Mount,
                Get(_block->*CarParamBlock::WheelMounts + static_cast<u32>(i)) - Vec3{F32(), F32(), height});
    Machine.Put(wheel->*SimWheel::Radius, radius);
    Machine.Put(wheel->*SimWheel::HalfWidth, Get(ValueAt(_block->*CarParamBlock::WheelHalfWidths, i)));

    const auto description = DescribeWheel(radius);
    AddReference(Machine,
                 description.As<RefCounted>());  // The PC program counts the argument as a reference.
    CallSlot(Machine, From{0xE75079}, wheel, SimBody::SetUp, description);
    PlaceWheel(Machine, wheel, PositionOf(Machine, Car), Car->*SimBody::Rotation);
}

void CarSetUp::Run() {
    AddReference(Machine, _block.As<RefCounted>());
    SetUpBody(Machine, Car, _block);
    Set(SimCar::SetupMass, Get(SimBody::Mass));
    MeasureBounds();
    CopyParameters();
    CopyTables();
    FindDownShifts();
    SetHeights();
    for (i32 i = 0; i < 4; ++i) SetUpWheel(i);
    for (i32 i = 0; i < 4; ++i) Set(SimCar::WheelLoad, i, F32());
    for (i32 i = 0; i < 16; ++i) Set(SimCar::WheelLoadHistory, i, F32());
}

}  // namespace

static void SetUpCar(Cpu& cpu, Ptr<SimCar> car, Ptr<CarParamBlock> block) { CarSetUp(cpu, car, block).Run(); }
ROUTINE(00E75079, Thiscall, SetUpCar)

}  // namespace Velmora::Exact::X86
