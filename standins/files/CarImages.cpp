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

// What the routines read from the images. An address often serves several roles.
constexpr struct {
    u32 Address;
    float Value;
} Numbers[] = {
    {0x106E1AC, 0},            // the shared comparison zero
    {0x1072ECC, 2},            // of quaternions, distances and ramps
    {0x1077B88, 0.5f},         //
    {0x1077B8C, 0.75f},        //
    {0x1077B9C, 0.25f},        // rest time, inertia of boxes
    {0x1077BF8, 0.9f},         // of the down-shift table
    {0x1077BFC, 0.6f},         // rear share of the drive
    {0x107A5AC, 0.2f},         // wheel corrections, rest speeds, drift grip, jump time
    {0x107F940, 0.01f},        // fixed step, softness, least braking speed
    {0x1080C84, 1000},         // revs of the throttle's response
    {0x1080CF4, 4},            // load samples, volume of spheres
    {0x1081458, 10},           // mass of a wheel, limit of turning
    {0x1084178, 5},            // sideways thresholds, damping
    {0x1084268, 1000},         // metres a kilometre
    {0x1084830, 3600},         // seconds an hour
    {0x1084444, Largest},      // no upper bound
    {0x10E846C, -Largest},     // no lower bound
    {0x1084B5C, 30},           //
    {0x1085444, 1.5f},         // edges, second rev limit
    {0x10861AC, 100},          // speed limit
    {0x1086848, 3},            // second-order step, torque, damping
    {0x1086F3C, 0.4f},         // front share of the drive
    {0x108426C, 0.1f},         // damping, correction of a plain body
    {0x1088564, -1},           //
    {0x1088854, 0.00001f},     // added to the solver's diagonal
    {0x1088904, 1},            // of the squared speed limit
    {0x10888A8, 0.001f},       // least lag, merging of normals
    {0x1088944, 0.1f},         // correction across, pull with speed
    {0x1088A00, 0.5f},         //
    {0x1089DDC, 2.5f},         //
    {0x1089E58, 0.1f},         //
    {0x1089EC8, 0.9f},         // least and
    {0x108A5B4, 1.1f},         // largest squared length of an axis
    {0x1099100, -1000},        // lowest and
    {0x108BFD8, 10000},        // highest place of a body
    {0x108A008, 60},           // seconds a minute
    {0x108B3F0, 3.14159265f},  //
    {0x108A00C, 8},            //
    {0x108A07C, 0.25f},        //
    {0x108A574, -5},           //
    {0x108A624, -0.02f},       //
    {0x108A718, 0.03f},        //
    {0x108A7D0, 0.7f},         //
    {0x108A7D4, -9.8f},        // gravity
    {0x108E7C0, 25},           //
    {0x108F8A0, -300},         //
    {0x108F924, 0.15f},        //
    {0x108FA94, 20},           //
    {0x10905C4, 0.4f},         //
    {0x10910F8, 1},            //
    {0x10A09B4, 0.25f},        //
    {0x10A1C28, 1.5f},         //
    {0x10B83CC, -1},           //
    {0x10E83A4, 3.14159265f},  //
    {0x10E8468, -0.5f},        // cosine of opposed normals
    {0x10E8470, 0.70710678f},  //
    {0x10E85B0, -9.8f},        //
    {0x10E85B4, 2},            //
    {0x10E8668, 0.5f},         //
    {0x10E8724, 9.8f},         // weight of a mass
    {0x10E8728, 0.01f},        //
    {0x10E872C, -100},         //
    {0x10E8730, 83},           //
    {0x10E8734, 0.01745329f},  // radians a degree
};

// Class tables by slot.
constexpr std::array<u32, 43> BodyClass = {DeleteBody,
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

struct Override {
    u32 Slot, Routine;
};
constexpr Override CarClass[] = {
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
constexpr Override WheelClass[] = {{SimBody::DeleteSelf, DeleteWheel},
                                   {SimBody::Integrate, MoveWheel},
                                   {SimBody::FindContacts, FindWheelContacts},
                                   {SimBody::Collide, CollideWheel}};
// Traffic is moved by its owner; before each solve its hull must follow.
constexpr u32 TrafficVtable = 0x10E8D00;
constexpr Override TrafficClass[] = {{SimBody::BeginStep, UpdateDerivedState}};
constexpr u32 CollisionClass = 0x107EA24;
constexpr u32 CollisionRoutines[] = {FirstQuery, SecondQuery, DoNothing, TriangleQuery, SphereQuery};

// Where the objects lie.
constexpr Ptr<SimWorld> TheWorld{0x20000000};
constexpr Ptr<SimCar> TheCar{0x20010000};
constexpr u32 FirstWheel = 0x20020000, FirstShape = 0x20030000, FirstNode = 0x20040000,
              TypeRecords = 0x20050000, Rows = 0x20100000, Matrix = 0x20400000, EndOfObjects = 0x21000000,
              EndOfProgram = 0x02000000;

Vec3 V(double x, double y, double z) { return {F32(x), F32(y), F32(z)}; }

const Vec3 Start = V(0, 0, 0.41), HullLow = V(-0.8, -1.3, 0.2), HullHigh = V(0.8, 1.3, 0.9);
constexpr float WheelRadius = 0.33f, WheelHalfWidth = 0.15f;

Vec3 MountOf(u32 wheel) { return V(wheel % 2 ? 0.75 : -0.75, wheel < 2 ? -1.3 : 1.3, 0.06); }

void PutClass(Cpu& cpu, u32 table, std::span<const Override> overrides) {
    for (u32 slot = 0; slot < BodyClass.size(); ++slot) cpu.W32(table + 4 * slot, BodyClass[slot]);
    for (const auto& [slot, routine] : overrides) cpu.W32(table + 4 * slot, routine);
    cpu.W32(table - 4, TypeRecords);
}

void PutConstants(Cpu& cpu) {
    constexpr Ptr<double> wheelNormalTolerance{0x10A2068}, leastSlide{0x108A018};
    constexpr u32 loadPose = 0x11A9774, transformPoints = 0x11A9768;
    for (const auto& [address, value] : Numbers) cpu.WF32(address, value);
    cpu.Put(wheelNormalTolerance, 0.5);
    cpu.Put(leastSlide, 1e-6);
    cpu.Put(Constant::ZeroVector, {});
    cpu.Put(Constant::Up, V(0, 0, 1));
    cpu.Put(Constant::Ones, V(1, 1, 1));
    cpu.Put(Constant::ZeroMatrix, {});
    cpu.Put(Constant::Identity,
            Mat3{{{F32(1), F32(), F32()}, {F32(), F32(1), F32()}, {F32(), F32(), F32(1)}}});
    cpu.Put(Constant::EmptyBox, {V(1e38, 1e38, 1e38), V(-1e38, -1e38, -1e38)});
    u32 i = 0;
    for (const u32 next : {1, 2, 0}) cpu.Put(Constant::NextAxis + i++, next);
    cpu.W32(loadPose, 0xD6DA5E);
    cpu.W32(transformPoints, 0xD6DC53);
    PutClass(cpu, SimBody::Vtable, {});
    PutClass(cpu, SimCar::Vtable, CarClass);
    PutClass(cpu, SimWheel::Vtable, WheelClass);
    PutClass(cpu, TrafficVtable, TrafficClass);
    for (i = 0; i < std::size(CollisionRoutines); ++i) cpu.W32(CollisionClass + 4 * i, CollisionRoutines[i]);
}

// The record by which the program knows a body among its objects: one class without a base.
void PutTypeRecords(Cpu& cpu) {
    constexpr u32 hierarchy = TypeRecords + 32, bases = TypeRecords + 64, base = TypeRecords + 80,
                  bodyType = 0x1163A7C;
    cpu.W32(TypeRecords + 16, hierarchy);
    cpu.W32(hierarchy + 8, 1);
    cpu.W32(hierarchy + 12, bases);
    cpu.W32(bases, base);
    cpu.W32(base, bodyType);
    cpu.W32(base + 12, ~0u);
}

template <class Body> void PutBody(Cpu& cpu, Ptr<Body> body, const Vec3& position) {
    cpu.esp = 0x0FF00000;
    cpu.Invoke(ConstructBody, body.Address);
    cpu.Put(body->*SimBody::VtablePointer, Body::Vtable);
    cpu.Put(body->*SimBody::RefCount, 1);
    cpu.Put(body->*SimBody::World, TheWorld);
    cpu.Put(body->*SimBody::SavedRotation, cpu.Get(Constant::Identity));
    cpu.Put(body->*SimBody::Pose, ToMat4(PoseOf(cpu.Get(Constant::Identity), position)));
    cpu.Put(body->*SimBody::Position, position);
    cpu.Put(body->*SimBody::PrevPosition, position);
    cpu.Put(body->*SimBody::Bounces, 0);
    cpu.Put(body->*SimBody::Active, 1);
}

void PutShape(Cpu& cpu, Ptr<SimBody> body, Ptr<SimShape> shape) {
    const Ptr<Ptr<SimShape>> list(shape.Address + SimShape::Size);
    cpu.Put(list, shape);
    cpu.Put(body->*SimBody::Shapes, {list, list + 1, list + 1});
    cpu.Put(shape->*SimShape::RefCount, 1);
}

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
    cpu.Put(hull->*SimHull::Normals, Ptr<Vec3>(shape.Address + 0x300));
    cpu.Put(hull->*SimHull::WorldVertices, Ptr<Vec4>(shape.Address + 0x400));
    for (u32 i = 0; i < box.Vertices.size(); ++i) cpu.Put(vertices + i, F32(box.Vertices[i]));
    for (u32 i = 0; i < box.Triangles.size(); ++i) cpu.Put(triangles + i, box.Triangles[i]);
    cpu.Invoke(FinishHull, hull.Address);
}

void PutCar(Cpu& cpu) {
    PutBody(cpu, TheCar, Start);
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

        PutBody(cpu, wheel, {});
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

// The car comes first in the ring: a wheel takes over the rotation that the car got in the same pass.
void PutWorld(Cpu& cpu) {
    constexpr u32 rowArrayBytes = 0x2000;
    const F32 dt(0.01f);
    cpu.Put(TheWorld->*SimWorld::VtablePointer, SimWorld::Vtable);
    cpu.Put(TheWorld->*SimWorld::Dt, dt);
    cpu.Put(TheWorld->*SimWorld::InvDt, F32(1 / dt));
    cpu.Put(TheWorld->*SimWorld::FixedStep, dt);
    cpu.Put(TheWorld->*SimWorld::RowCapacity, SimWorld::MaxRows);
    u32 next = Rows;
    for (u32 field = SimWorld::IslandRows.Offset; field <= SimWorld::LcpFrictionIndex.Offset; field += 4) {
        if (field == SimWorld::LcpMatrix.Offset) {
            cpu.W32(TheWorld.Address + field, Matrix);
        } else {
            cpu.W32(TheWorld.Address + field, next);
            next += rowArrayBytes;
        }
    }
    const Ptr<BodyNode> anchor = TheWorld->*SimWorld::Bodies;
    Ptr<BodyNode> last = anchor;
    for (u32 i = 0; i < 5; ++i) {
        const Ptr<BodyNode> node(FirstNode + 16 * i);
        cpu.Put(node->*BodyNode::Body,
                i == 0 ? Ptr<SimBody>(TheCar) : Ptr<SimBody>(FirstWheel + 0x1000 * (i - 1)));
        cpu.Put(node->*BodyNode::Prev, last);
        cpu.Put(last->*BodyNode::Next, node);
        last = node;
    }
    cpu.Put(last->*BodyNode::Next, anchor);
    cpu.Put(anchor->*BodyNode::Prev, last);
}

class FileWriter {
  public:
    explicit FileWriter(std::string_view magic) { Bytes.assign(magic.begin(), magic.end()); }

    void U32(u32 value) {
        Bytes.resize(Bytes.size() + 4);
        StoreLittle(&Bytes[Bytes.size() - 4], value);
    }
    void Append(const ByteBuffer& more) { Bytes.insert(Bytes.end(), more.begin(), more.end()); }

    ByteBuffer Bytes;
};

// The pages between two addresses that were written.
std::vector<u32> TouchedPages(Cpu& cpu, u32 from, u32 to) {
    std::vector<u32> pages;
    for (u32 page = from; page < to; page += PagedMemory::PageSize)
        if (cpu.IsMapped(page)) pages.push_back(page);
    return pages;
}

ByteBuffer WritePages(Cpu& cpu) {
    FileWriter file("KQP1");
    const auto pages = TouchedPages(cpu, 0, EndOfProgram);
    file.U32(static_cast<u32>(pages.size()));
    for (const u32 page : pages) {
        file.U32(page);
        file.Append(cpu.Read(page, PagedMemory::PageSize));
    }
    return file.Bytes;
}

ByteBuffer WriteWorld(Cpu& cpu) {
    FileWriter file("KQW1");
    file.U32(TheWorld.Address);
    file.U32(TheCar.Address);
    const auto pages = TouchedPages(cpu, TheWorld.Address, EndOfObjects);
    file.U32(static_cast<u32>(pages.size()));
    for (const u32 page : pages) {
        file.U32(page);
        file.U32(PagedMemory::PageSize);
        file.Append(cpu.Read(page, PagedMemory::PageSize));
    }
    return file.Bytes;
}

ByteBuffer WriteAiBody(Cpu& cpu) {
    constexpr u32 bodySize = 620;
    const Ptr<SimBody> body(cpu.Alloc(bodySize));
    const Ptr<SimShape> shape(cpu.Alloc(SimShape::Size));
    PutBody(cpu, body, {});
    cpu.Put(body->*SimBody::VtablePointer, TrafficVtable);
    cpu.Put(body->*SimBody::Kind, SimBody::Traffic);
    cpu.Put(shape->*SimShape::Kind, SimShape::ShapeKind::Hull);
    FileWriter file("KQA1");
    file.U32(bodySize);
    file.U32(SimShape::Size);
    file.Append(cpu.Read(body.Address, bodySize));
    file.Append(cpu.Read(shape.Address, SimShape::Size));
    return file.Bytes;
}

}  // namespace

Hull MakeCarHull() {
    Hull hull;
    for (int i = 0; i < 8; ++i)
        for (const F32 c :
             {(i & 1 ? HullHigh : HullLow).x, (i & 2 ? HullHigh : HullLow).y, (i & 4 ? HullHigh : HullLow).z})
            hull.Vertices.push_back(static_cast<float>(c));
    hull.Triangles = {0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                      2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5};
    return hull;
}

CarImages MakeCarImages() {
    Cpu cpu;
    PutConstants(cpu);
    PutTypeRecords(cpu);
    PutWorld(cpu);
    PutCar(cpu);
    return {WriteWorld(cpu), WritePages(cpu), WriteAiBody(cpu)};
}

CarSpec MakeCarSpec() {
    CarSpec spec;
    spec.SetTorque(60);
    spec.SetRatios(std::array{3.5f, 2.1f, 1.4f, 1.0f, 0.8f});
    return spec;
}

void AddGround(FieldGrid& grid, bool ramp) {
    constexpr int cell = 10;
    auto height = [ramp](int y) {
        if (!ramp || y >= -100) return 0.0f;
        return std::min(static_cast<float>(-100 - y) * 0.05f, 2.0f);
    };
    std::vector<float> v;
    for (int x = -60; x < 160; x += cell)
        for (int y = -600; y < 40; y += cell)
            for (const bool second : {false, true}) {
                auto corner = [&](int cx, int cy) {
                    v.insert(v.end(), {static_cast<float>(cx), static_cast<float>(cy), height(cy)});
                };
                corner(x, y);
                if (!second) corner(x + cell, y);
                corner(x + cell, y + cell);
                if (second) corner(x, y + cell);
            }
    const std::size_t triangles = v.size() / 9;
    grid.Add("ground", std::move(v), std::vector<bool>(triangles, true));
    grid.Activate("ground");
}

}  // namespace Velmora::Demo
