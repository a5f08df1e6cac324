/*
 * Builds a small world with one car and four wheels in the memory of a Cpu, at fixed addresses,
 * and copies the used memory pages into byte images. MakeCarImages runs the steps: first the
 * constants, vtables and type information, then the world, then the car, and only then the
 * optional move to the city. The steps share nothing but the Cpu and the addresses, so a step that
 * reads memory back relies on the earlier ones. Some objects are built by routines that run on the
 * Cpu itself. MakeCarSpec and AddGround stand apart: they supply the car's data and a ground to
 * drive on.
 */
#include "standins/files/CarImages.h"

#include <algorithm>
#include <limits>

#include "physics/runtime/cpu/Cpu.h"
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/Routines.h"
#include "physics/runtime/layout/SimCar.h"
#include "physics/runtime/layout/SimWorld.h"

namespace Velmora::Demo {

using namespace Exact;
using namespace Exact::X86;
using namespace Exact::X86::Routines;

namespace {

constexpr float Largest = std::numeric_limits<float>::max();

// Made-up values for the constants in the PC program's memory. To find out what a constant means, search
// src/physics/ for its address.
constexpr struct {
    // Only 32-bit floats fit into this table. PutConstants writes the doubles, vectors and
    // matrices one by one.
    u32 Address;
    float Value;
} Constants[] = {
    {0x106E1AC, 0},           {0x1072ECC, 2},           {0x1077B88, 0.5f},   {0x1077B8C, 0.75f},
    {0x1077B9C, 0.25f},       {0x1077BF8, 0.9f},        {0x1077BFC, 0.6f},   {0x107A5AC, 0.2f},
    {0x107F940, 0.01f},       {0x1080C84, 1000},        {0x1080CF4, 4},      {0x1081458, 10},
    {0x1084178, 5},           {0x1084268, 1000},        {0x1084830, 3600},   {0x1084444, Largest},
    {0x10E846C, -Largest},    {0x1084B5C, 30},          {0x1085444, 1.5f},   {0x10861AC, 100},
    {0x1086848, 3},           {0x1086F3C, 0.4f},        {0x108426C, 0.1f},   {0x1088564, -1},
    {0x1088854, 0.00001f},    {0x1088904, 1},           {0x10888A8, 0.001f}, {0x1088944, 0.1f},
    {0x1088A00, 0.5f},        {0x1089DDC, 2.5f},        {0x1089E58, 0.1f},   {0x1089EC8, 0.9f},
    {0x108A5B4, 1.1f},        {0x1099100, -1000},       {0x108BFD8, 10000},  {0x108A008, 60},
    {0x108B3F0, 3.14159265f}, {0x108A00C, 8},           {0x108A07C, 0.25f},  {0x108A574, -5},
    {0x108A624, -0.02f},      {0x108A718, 0.03f},       {0x108A7D0, 0.7f},   {0x108A7D4, -9.8f},
    {0x108E7C0, 25},          {0x108F8A0, -300},        {0x108F924, 0.15f},  {0x108FA94, 20},
    {0x10905C4, 0.4f},        {0x10910F8, 1},           {0x10A09B4, 0.25f},  {0x10A1C28, 1.5f},
    {0x10B83CC, -1},          {0x10E83A4, 3.14159265f}, {0x10E8468, -0.5f},  {0x10E8470, 0.70710678f},
    {0x10E85B0, -9.8f},       {0x10E85B4, 2},           {0x10E8668, 0.5f},   {0x10E8724, 9.8f},
    {0x10E8728, 0.01f},       {0x10E872C, -100},        {0x10E8730, 83},     {0x10E8734, 0.01745329f}};

// The routines in the vtable of a rigid body, by their slots.
constexpr std::array<u32, 43> BodyVtable = {DeleteBody,
                                            Identify,
                                            ClearTouched,
                                            EnterWorld,
                                            LeaveWorld,
                                            DoNothing,
                                            UpdateDerivedState,
                                            IntegrateBody,
                                            FindTerrainContacts,
                                            RespondToTerrain,
                                            FindBodyContacts,
                                            RespondToBody,
                                            DoNothingWithTwo,
                                            DoNothing,
                                            SetUpBody,
                                            PlaceBody,
                                            CopyPosition,
                                            GetPosition,
                                            CopyPrevPosition,
                                            GetPrevPosition,
                                            CopyLinearVelocity,
                                            GetLinearVelocity,
                                            SetPosition,
                                            SetPrevPosition,
                                            RestorePosition,
                                            SavePosition,
                                            Move,
                                            PositionPlus,
                                            PositionMinus,
                                            MinusPosition,
                                            Advance,
                                            SetLinearVelocity,
                                            Speed,
                                            SquaredSpeed,
                                            SpeedAlong,
                                            VelocityTimes,
                                            VelocityTimesSpeed,
                                            TurnVelocity,
                                            AddVelocity,
                                            LimitRise,
                                            SetSpeed,
                                            DoNothing,
                                            GetGravity};

// A routine that cars, wheels or traffic have in their vtable instead of the one in BodyVtable.
struct Override {
    // Slot counts entries, not bytes. PutVtable multiplies it by 4 to get the offset.
    u32 Slot, Routine;
};
// Slots that are not listed here keep the routine of BodyVtable.
constexpr Override CarOverrides[] = {
    {SimBody::DeleteSelf, DeleteCar},
    {SimBody::ClearTouched, ClearTouches},
    {SimBody::EnterWorld, EnterWorldWithWheels},
    {SimBody::LeaveWorld, LeaveWorldWithWheels},
    {SimBody::BeginStep, StepVehicle},
    {SimBody::Integrate, MoveCar},
    {SimBody::FindContacts, FindCarContacts},
    {SimBody::RespondToTerrain, RespondCarToTerrain},
    {SimBody::RespondToBody, RespondCarToBody},
    {SimBody::AfterResponse, RecordBodyContacts},
    {SimBody::AddJoints, AddSuspension},
    {SimBody::SetUp, SetUpCar},
    {SimBody::Place, PlaceCar},
};
constexpr Override WheelOverrides[] = {{SimBody::DeleteSelf, DeleteWheel},
                                       {SimBody::Integrate, MoveWheel},
                                       {SimBody::FindContacts, FindWheelContacts},
                                       {SimBody::Collide, CollideWheel}};
// The caller of CarPhysics moves the bodies of traffic. At the beginning of each step, UpdateDerivedState
// moves their hulls to the new positions.
constexpr u32 TrafficVtable = 0x10E8D00;
constexpr Override TrafficOverrides[] = {{SimBody::BeginStep, UpdateDerivedState}};
constexpr u32 TerrainVtable = 0x107EA24;
// The place in this list is the slot. PutConstants writes these entries directly and not with
// PutVtable, so no pointer to type information goes in front of them.
constexpr u32 TerrainRoutines[] = {FirstQuery, SecondQuery, DoNothing, TriangleQuery, SphereQuery};

// The addresses of the objects and arrays of the car world.
constexpr Ptr<SimWorld> TheWorld{0x20000000};
constexpr Ptr<SimCar> TheCar{0x20010000};
// Wheels and shapes are 0x1000 bytes apart, and nodes 16 bytes. Shape 0 is the hull of the car,
// and shapes 1 to 4 are the tyres. EndOfProgram and EndOfObjects limit the search for used pages:
// WritePages covers the addresses below 0x02000000, and WriteWorld covers those from TheWorld up
// to 0x21000000. An object placed outside these ranges would be in neither image.
constexpr u32 FirstWheel = 0x20020000, FirstShape = 0x20030000, FirstNode = 0x20040000,
              TypeInformation = 0x20050000, Rows = 0x20100000, Matrix = 0x20400000, EndOfObjects = 0x21000000,
              EndOfProgram = 0x02000000;

// Takes doubles so that callers can pass plain literals, and rounds each of them to an F32.
Vec3 Vector(double x, double y, double z) { return {F32(x), F32(y), F32(z)}; }

// Measures of the car, in metres. It has its nose at -y.
const Vec3 StartPosition = Vector(0, 0, 0.41);
// The two opposite corners of the hull, relative to the origin of the car. The box between them is
// 1.6 m wide, 2.6 m long and 0.7 m high.
const Vec3 HullLow = Vector(-0.8, -1.3, 0.2);
const Vec3 HullHigh = Vector(0.8, 1.3, 0.9);
constexpr float WheelRadius = 0.33f, WheelHalfWidth = 0.15f;

// Wheels 0 and 1 are at the nose, 2 and 3 at the back, and the odd ones are on the side of +x. For
// wheel 3, 3 % 2 is 1 and 3 < 2 is false, which gives (0.75, 1.3, 0.06).
Vec3 MountOf(u32 wheel) { return Vector(wheel % 2 ? 0.75 : -0.75, wheel < 2 ? -1.3 : 1.3, 0.06); }

// Writes a vtable. The pointer in front of it leads to the type information.
void PutVtable(Cpu& cpu, u32 vtable, std::span<const Override> overrides) {
    // The common routines go first, because the overrides then replace some of them.
    for (u32 slot = 0; slot < BodyVtable.size(); ++slot) cpu.W32(vtable + 4 * slot, BodyVtable[slot]);
    for (const auto& [slot, routine] : overrides) cpu.W32(vtable + 4 * slot, routine);
    // Bodies, cars, wheels and traffic share the same type information, so all of them are
    // recognised as rigid bodies.
    cpu.W32(vtable - 4, TypeInformation);
}

// Must run before PutBody, which reads Constant::Identity back from this memory.
void PutConstants(Cpu& cpu) {
    // These two are doubles and take eight bytes each, so they cannot be in the table of floats.
    constexpr Ptr<double> wheelNormalTolerance{0x10A2068}, leastSlide{0x108A018};
    constexpr u32 loadPose = 0x11A9774, transformPoints = 0x11A9768;
    for (const auto& [address, value] : Constants) cpu.WF32(address, value);
    cpu.Put(wheelNormalTolerance, 0.5);
    cpu.Put(leastSlide, 1e-6);
    cpu.Put(Constant::ZeroVector, {});
    cpu.Put(Constant::Up, Vector(0, 0, 1));
    cpu.Put(Constant::Ones, Vector(1, 1, 1));
    cpu.Put(Constant::ZeroMatrix, {});
    cpu.Put(Constant::Identity,
            Mat3{{{F32(1), F32(), F32()}, {F32(), F32(1), F32()}, {F32(), F32(), F32(1)}}});
    // The low corner is above the high one. When such a box is extended to a first point by
    // minimum and maximum, it becomes exactly that point. The value 1e38 still fits into a float,
    // which ends at about 3.4e38.
    cpu.Put(Constant::EmptyBox, {Vector(1e38, 1e38, 1e38), Vector(-1e38, -1e38, -1e38)});
    // Stores 1, 2, 0: the axis that follows each axis, with the first one again after the last.
    for (u32 axis = 0; axis < 3; ++axis) cpu.Put(Constant::NextAxis + axis, (axis + 1) % 3);
    cpu.W32(loadPose, 0xD6DA5E);
    cpu.W32(transformPoints, 0xD6DC53);
    PutVtable(cpu, SimBody::Vtable, {});
    PutVtable(cpu, SimCar::Vtable, CarOverrides);
    PutVtable(cpu, SimWheel::Vtable, WheelOverrides);
    PutVtable(cpu, TrafficVtable, TrafficOverrides);
    for (u32 slot = 0; slot < std::size(TerrainRoutines); ++slot)
        cpu.W32(TerrainVtable + 4 * slot, TerrainRoutines[slot]);
}

// Writes the type information (RTTI) by which the PC program recognises rigid bodies among its objects. It
// says that the objects have a class without base classes.
void PutTypeInformation(Cpu& cpu) {
    // The tables are packed into one small area: the start of the type information at 0, the
    // hierarchy at 32, the list of bases at 64 and its only entry at 80.
    constexpr u32 hierarchy = TypeInformation + 32;
    constexpr u32 bases = TypeInformation + 64;
    constexpr u32 base = TypeInformation + 80;
    constexpr u32 bodyType = 0x1163A7C;
    cpu.W32(TypeInformation + 16, hierarchy);
    // The count is 1 although there are no base classes, because in this layout the list begins
    // with the class itself.
    cpu.W32(hierarchy + 8, 1);
    cpu.W32(hierarchy + 12, bases);
    cpu.W32(bases, base);
    cpu.W32(base, bodyType);
    // An offset of -1 says that the class is not reached through a table of virtual bases.
    cpu.W32(base + 12, ~0u);
}

// Lets the program's own constructor set up the body, and sets the fields afterwards so that these
// values are the ones that remain. The type of the pointer selects the vtable. The rotation is the
// identity, and Pose is computed from the same rotation and position, so that the copies agree.
template <class Body> void PutBody(Cpu& cpu, Ptr<Body> body, const Vec3& position) {
    // The stack grows down from here. It lies between EndOfProgram and TheWorld, so its pages get
    // into neither pages.bin nor world.bin. PutCarHull also calls a routine and relies on the
    // stack pointer set here.
    cpu.esp = 0x0FF00000;
    cpu.Invoke(ConstructBody, body.Address);
    cpu.Put(body->*SimBody::VtablePointer, Body::Vtable);
    cpu.Put(body->*SimBody::RefCount, 1);
    cpu.Put(body->*SimBody::World, TheWorld);
    cpu.Put(body->*SimBody::SavedRotation, cpu.Get(Constant::Identity));
    cpu.Put(body->*SimBody::Pose, ToMat4(PoseOf(cpu.Get(Constant::Identity), position)));
    cpu.Put(body->*SimBody::Position, position);
    // With equal positions, the body does not seem to have moved before the first step.
    cpu.Put(body->*SimBody::PrevPosition, position);
    cpu.Put(body->*SimBody::Bounces, 0);
    cpu.Put(body->*SimBody::Active, 1);
}

// Gives the body a list with exactly one shape. The list is stored directly behind the shape, so
// the memory there must be free.
void PutShape(Cpu& cpu, Ptr<SimBody> body, Ptr<SimShape> shape) {
    const Ptr<Ptr<SimShape>> list(shape.Address + SimShape::Size);
    cpu.Put(list, shape);
    // These are the begin, the end and the end of the storage, as in a vector. The last two are
    // equal because the list has no room for a second shape.
    cpu.Put(body->*SimBody::Shapes, {list, list + 1, list + 1});
    cpu.Put(shape->*SimShape::RefCount, 1);
}

// Stores the arrays of the hull in the same 0x1000 bytes as its shape, 0x100 bytes apart. The
// largest one has 12 normals of 12 bytes, which is 144 of the 256 bytes available. A hull with
// many more corners or triangles would overwrite the next array.
void PutCarHull(Cpu& cpu, Ptr<SimShape> shape) {
    const Hull box = MakeCarHull();
    const auto hull = shape->*SimShape::Hull;
    const Ptr<F32> vertices(shape.Address + 0x100);
    const Ptr<u16> triangles(shape.Address + 0x200);
    cpu.Put(shape->*SimShape::Kind, SimShape::ShapeKind::Hull);
    cpu.Put(hull->*SimHull::VertexCount, static_cast<u16>(box.Vertices.size() / 3));
    cpu.Put(hull->*SimHull::TriangleCount, static_cast<u16>(box.Triangles.size() / 3));
    cpu.Put(hull->*SimHull::Vertices, vertices.As<Vec3>());
    cpu.Put(hull->*SimHull::Triangles, triangles.As<HullTriangle>());
    // For the normals and the world vertices, only the addresses are set here, not the values.
    cpu.Put(hull->*SimHull::Normals, Ptr<Vec3>(shape.Address + 0x300));
    cpu.Put(hull->*SimHull::WorldVertices, Ptr<Vec4>(shape.Address + 0x400));
    for (u32 i = 0; i < box.Vertices.size(); ++i) cpu.Put(vertices + i, F32(box.Vertices[i]));
    for (u32 i = 0; i < box.Triangles.size(); ++i) cpu.Put(triangles + i, box.Triangles[i]);
    // The routine gets nothing but the address of the hull, so the counts, pointers and corners
    // must be in memory before.
    cpu.Invoke(FinishHull, hull.Address);
}

void PutCar(Cpu& cpu) {
    PutBody(cpu, TheCar, StartPosition);
    const Ptr<SimShape> shape(FirstShape);
    PutShape(cpu, TheCar, shape);
    PutCarHull(cpu, shape);
    cpu.Put(TheCar->*SimBody::MaxAngularSpeed, F32(10));
    cpu.Put(TheCar->*SimBody::Restitution, F32(0.1f));
    cpu.Put(TheCar->*SimBody::HasJoints, 1);
    cpu.Put(TheCar->*SimCar::GripFactor, F32(1));
    cpu.Put(TheCar->*SimCar::RpmScale, F32(1));
    for (u32 i = 0; i < 4; ++i) {
        const Ptr<SimWheel> wheel(FirstWheel + 0x1000 * i);
        cpu.Put((TheCar->*SimCar::Wheels) + i, wheel);
        cpu.Put(((TheCar->*SimCar::WheelContactId) + i)->*IntParam::ValueField, -1);

        // The wheel is put at the origin of the world, not at its mount. Its place on the car is
        // only noted in Mount.
        PutBody(cpu, wheel, {});
        // The shape at index 0 is the hull, so the tyre of wheel 3 is at 0x20030000 + 0x4000.
        const Ptr<SimShape> tyre(FirstShape + 0x1000 * (i + 1));
        PutShape(cpu, wheel, tyre);
        cpu.Put(tyre->*SimShape::Kind, SimShape::ShapeKind::Sphere);
        cpu.Put(tyre->*SimShape::Radius, F32(WheelRadius));
        cpu.Put(wheel->*SimBody::CorrectionSpeedMax, F32(10));
        cpu.Put(wheel->*SimBody::CorrectionRate, F32(0.2f));
        cpu.Put(wheel->*SimWheel::Car, TheCar);
        cpu.Put(wheel->*SimWheel::Radius, F32(WheelRadius));
        cpu.Put(wheel->*SimWheel::HalfWidth, F32(WheelHalfWidth));
        cpu.Put(wheel->*SimWheel::Mount, MountOf(i));
    }
}

// Moves the car 50 km away, turns its nose to the east, and lets it drive. CarPhysics::Apply moves its
// wheels.
void MoveCarToCity(Cpu& cpu) {
    // Between 32768 and 65536, neighbouring floats are 1/256 apart, so x can only change in steps
    // of about 4 mm here. Near the start position the steps are far finer.
    const Vec3 position = Vector(41'000, -28'000, 65.4);
    // Multiplied by these rows, the direction of the nose (0, -1, 0) becomes (1, 0, 0), which is
    // also the direction of the velocity below.
    const Mat3 rotation{{{F32(), F32(-1), F32()}, {F32(1), F32(), F32()}, {F32(), F32(), F32(1)}}};
    cpu.Put(TheCar->*SimBody::Position, position);
    // The previous position must move along, or the car would seem to have travelled 50 km in one
    // step. The rotation, its saved copy and the pose are replaced together for the same reason:
    // they describe one state.
    cpu.Put(TheCar->*SimBody::PrevPosition, position);
    cpu.Put(TheCar->*SimBody::Rotation, rotation);
    cpu.Put(TheCar->*SimBody::SavedRotation, rotation);
    cpu.Put(TheCar->*SimBody::Pose, ToMat4(PoseOf(rotation, position)));
    cpu.Put(TheCar->*SimBody::LinearVelocity, Vector(12, 0, 0));
}

// Writes the world and its ring of bodies. The car must be the first body, because in each step the wheels
// copy the new rotation of the car.
void PutWorld(Cpu& cpu) {
    // Each array must have room for MaxRows entries, because RowCapacity promises that many.
    constexpr u32 rowArrayBytes = 0x2000;
    const F32 dt(0.01f);
    cpu.Put(TheWorld->*SimWorld::VtablePointer, SimWorld::Vtable);
    cpu.Put(TheWorld->*SimWorld::Dt, dt);
    cpu.Put(TheWorld->*SimWorld::InvDt, F32(1 / dt));
    cpu.Put(TheWorld->*SimWorld::FixedStep, dt);
    cpu.Put(TheWorld->*SimWorld::RowCapacity, SimWorld::MaxRows);
    u32 next = Rows;
    // Relies on the fields from IslandRows to LcpFrictionIndex being consecutive pointers of 4
    // bytes. Each gets the next piece of memory, so a field of another kind between them would be
    // overwritten.
    for (u32 field = SimWorld::IslandRows.Offset; field <= SimWorld::LcpFrictionIndex.Offset; field += 4) {
        // The matrix needs more room than a row array, so it has its own area of 12 MB up to
        // EndOfObjects. Only pages that are used get into the image, so the reserved room does not
        // enlarge it.
        if (field == SimWorld::LcpMatrix.Offset) {
            cpu.W32(TheWorld.Address + field, Matrix);
        } else {
            cpu.W32(TheWorld.Address + field, next);
            next += rowArrayBytes;
        }
    }
    // The anchor is a node inside the world itself. It closes the ring and gets no body here.
    const Ptr<BodyNode> anchor = TheWorld->*SimWorld::Bodies;
    Ptr<BodyNode> last = anchor;
    for (u32 i = 0; i < 5; ++i) {
        const Ptr<BodyNode> node(FirstNode + 16 * i);
        // The nodes hold only addresses, so the ring can be built before PutCar constructs the
        // bodies.
        cpu.Put(node->*BodyNode::Body,
                i == 0 ? Ptr<SimBody>(TheCar) : Ptr<SimBody>(FirstWheel + 0x1000 * (i - 1)));
        cpu.Put(node->*BodyNode::Prev, last);
        // In the first pass, `last` is the anchor, so this makes the car the first body of the
        // ring.
        cpu.Put(last->*BodyNode::Next, node);
        last = node;
    }
    cpu.Put(last->*BodyNode::Next, anchor);
    cpu.Put(anchor->*BodyNode::Prev, last);
}

class FileWriter {
  public:
    explicit FileWriter(std::string_view magic) { Bytes.assign(magic.begin(), magic.end()); }

    // Appends the lowest byte first, so that 1 becomes the bytes 1, 0, 0, 0.
    void U32(u32 value) {
        Bytes.resize(Bytes.size() + 4);
        StoreLittle(&Bytes[Bytes.size() - 4], value);
    }
    void Append(const ByteBuffer& more) { Bytes.insert(Bytes.end(), more.begin(), more.end()); }

    ByteBuffer Bytes;
};

// Returns the addresses of all pages from `from` to `to` that were read or written.
std::vector<u32> UsedPages(Cpu& cpu, u32 from, u32 to) {
    // `from` must be the start of a page, because the search goes on in whole pages from there.
    // `to` itself is excluded. The result is in ascending order.
    std::vector<u32> pages;
    for (u32 page = from; page < to; page += PagedMemory::PageSize)
        if (cpu.IsMapped(page)) pages.push_back(page);
    return pages;
}

// Returns the contents of pages.bin.
ByteBuffer WritePages(Cpu& cpu) {
    FileWriter file("KQP1");
    // The pages are collected before any is written, because their number comes first in the file.
    // After it, each page follows as its address and its contents.
    const auto pages = UsedPages(cpu, 0, EndOfProgram);
    file.U32(static_cast<u32>(pages.size()));
    for (const u32 page : pages) {
        file.U32(page);
        file.Append(cpu.Read(page, PagedMemory::PageSize));
    }
    return file.Bytes;
}

// Returns the contents of world.bin.
ByteBuffer WriteWorld(Cpu& cpu) {
    FileWriter file("KQW1");
    file.U32(TheWorld.Address);
    file.U32(TheCar.Address);
    const auto pages = UsedPages(cpu, TheWorld.Address, EndOfObjects);
    file.U32(static_cast<u32>(pages.size()));
    for (const u32 page : pages) {
        file.U32(page);
        // Unlike pages.bin, this format states the size of each block between its address and its
        // contents.
        file.U32(PagedMemory::PageSize);
        file.Append(cpu.Read(page, PagedMemory::PageSize));
    }
    return file.Bytes;
}

// Returns the contents of aibody.bin.
ByteBuffer WriteAiBody(Cpu& cpu) {
    // Only this many bytes of the body get into the file, so any field that is set here must lie
    // within them.
    constexpr u32 bodySize = 620;
    const Ptr<SimBody> body(cpu.Alloc(bodySize));
    const Ptr<SimShape> shape(cpu.Alloc(SimShape::Size));
    PutBody(cpu, body, {});
    // Replaces the vtable that PutBody chose from the type SimBody, so that the overrides for
    // traffic apply.
    cpu.Put(body->*SimBody::VtablePointer, TrafficVtable);
    cpu.Put(body->*SimBody::Kind, SimBody::Traffic);
    // Only the kind is set. The corners and the link from the body to the shape, which PutCarHull
    // and PutShape write for the car, are not part of this image.
    cpu.Put(shape->*SimShape::Kind, SimShape::ShapeKind::Hull);
    FileWriter file("KQA1");
    file.U32(bodySize);
    file.U32(SimShape::Size);
    file.Append(cpu.Read(body.Address, bodySize));
    file.Append(cpu.Read(shape.Address, SimShape::Size));
    return file.Bytes;
}

}  // namespace

// The bits of a corner's number choose between the low and the high side: 1 for x, 2 for y and 4
// for z. Corner 5 is 1 + 4, so it has high x, low y and high z: (0.8, -1.3, 0.9).
Hull MakeCarHull() {
    Hull hull;
    for (int corner = 0; corner < 8; ++corner) {
        const F32 x = (corner & 1 ? HullHigh : HullLow).x;
        const F32 y = (corner & 2 ? HullHigh : HullLow).y;
        const F32 z = (corner & 4 ? HullHigh : HullLow).z;
        for (const F32 coordinate : {x, y, z}) hull.Vertices.push_back(static_cast<float>(coordinate));
    }
    // Two triangles for each side, in the order bottom, top, nose, back, -x, +x. Seen from
    // outside, the corners run counterclockwise, so the cross product of the edges points
    // outwards. For the triangle 0, 2, 1, the edges are +y and +x, and their product points down.
    // Swapping two corners would turn a normal inwards.
    hull.Triangles = {0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                      2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5};
    return hull;
}

CarImages MakeCarImages(SavedCar place) {
    Cpu cpu;
    PutConstants(cpu);
    PutTypeInformation(cpu);
    PutWorld(cpu);
    PutCar(cpu);
    // Must come after PutCar, which would otherwise put the car back to its start position.
    if (place == SavedCar::InCity) MoveCarToCity(cpu);
    // The braces guarantee evaluation from left to right. WriteAiBody must remain the last,
    // because it allocates and constructs another body in the same memory, and the images of the
    // world and the program should be complete by then.
    return {WriteWorld(cpu), WritePages(cpu), WriteAiBody(cpu)};
}

CarSpec MakeCarSpec() {
    CarSpec spec;
    spec.SetTorque(60);
    spec.SetRatios(std::array{3.5f, 2.1f, 1.4f, 1.0f, 0.8f});
    return spec;
}

// Covers x from -60 to 160 and y from -600 to 40 with 22 x 64 squares of two triangles each, 2816
// in total. The ramp lies towards -y, where the nose of the car points at the start.
void AddGround(FieldGrid& grid, bool hasRamp) {
    constexpr int cell = 10;
    std::vector<float> vertices;
    const auto addVertex = [&](int x, int y) {
        const bool isOnRamp = hasRamp && y < -100;
        // The ramp rises by 5 cm per metre: it is 1 m high at y = -120 and stays at 2 m from y =
        // -140 on. It starts with height 0 at y = -100, so there is no step at its foot.
        const float height = isOnRamp ? std::min(static_cast<float>(-100 - y) * 0.05f, 2.0f) : 0.0f;
        vertices.insert(vertices.end(), {static_cast<float>(x), static_cast<float>(y), height});
    };
    for (int x = -60; x < 160; x += cell)
        for (int y = -600; y < 40; y += cell) {
            // Both triangles run counterclockwise seen from above, so their normals point up.
            addVertex(x, y);
            addVertex(x + cell, y);
            addVertex(x + cell, y + cell);

            addVertex(x, y);
            addVertex(x + cell, y + cell);
            addVertex(x, y + cell);
        }
    // A triangle has 9 floats. The count must be taken before the next statement, which moves the
    // vertices away.
    const std::size_t triangleCount = vertices.size() / 9;
    grid.Add("ground", std::move(vertices), std::vector<bool>(triangleCount, true));
    // The name must be the one that was just added.
    grid.Activate("ground");
}

}  // namespace Velmora::Demo
