// Tests the interface of the car physics: memory images, terrain, parameters and other cars.
#include "physics/car/CarPhysics.h"
#include "physics/runtime/layout/Routines.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "base/Errors.h"
#include "physics/runtime/layout/SimCar.h"
#include "physics/runtime/layout/Terrain.h"
#include "standins/files/CarImages.h"

namespace Velmora::Exact {
namespace {

using namespace X86;

// The images are made once, at the first call, and shared by all tests here. A test that wants to
// damage one copies it first.
const Demo::CarImages& Images() {
    static const Demo::CarImages images = Demo::MakeCarImages();
    return images;
}

// Returns the ids that a test has set for each query. Any id has a triangle, except for Broken.
class GivenTriangles : public IFieldTriangles {
  public:
    // Ignores where the box lies and only keeps it for the test to check. The ids may therefore
    // contain duplicates and negative numbers.
    void Overlap(const FieldBox& box, std::vector<i32>& ids) override {
        Asked = box;
        ids = Ids;
    }
    // Written counts only the triangles that were handed over, because Broken throws before it.
    // The corner B is 2 higher than the others, so the triangle slopes. Even and odd ids differ in
    // the last value, which decides the material.
    FieldTriangle Triangle(i32 id) override {
        if (id == Broken) throw IoException("lost");
        ++Written;
        return {{0, 0, Height}, {1, 0, Height + 2}, {0, 1, Height}, id % 2 == 0};
    }
    // A test raises Frames to say that the triangles have changed.
    u32 FrameCount() const override { return Frames; }

    FieldBox Asked;
    std::vector<i32> Ids;
    i32 Broken = -1;
    int Written = 0;
    float Height = 0;
    u32 Frames = 0;
};

// Field has to come before Car, which is built from it, and Car before Machine, which refers to
// the Cpu inside it.
struct CarWorld {
    GivenTriangles Field;
    CarPhysics Car{Images().World, Images().Pages, Field};
    Cpu& Machine = Car.Machine();

    // Asks for the triangles near a sphere, as the PC program does. Its centre is (10, 20, 30), its radius 2.
    void Query() {
        // The arguments on the emulated stack are 32-bit words. The centre is therefore passed as
        // an address of three floats, and the radius as the bits of a float.
        const u32 centre = Machine.Alloc(12);
        for (u32 i = 0; i < 3; ++i) Machine.WF32(centre + 4 * i, 10.0f * static_cast<float>(i + 1));
        Car.Invoke(Routines::SphereQuery, 0, std::array{centre, std::bit_cast<u32>(2.0f), 0u});
    }
    u32 Listed() { return Machine.Get(TerrainList::Count); }
    // Does not compare i with the count, so callers check Listed() first.
    Ptr<TerrainTriangle> Entry(u32 i) { return Machine.Get(TerrainList::Triangles + i); }
};

TEST(CarPhysics, ThrowsForDamagedMemoryImages) {
    GivenTriangles field;
    const auto& [world, pages, aiBody] = Images();
    EXPECT_NO_THROW(CarPhysics(world, pages, field));
    // One missing byte at the end of either image is enough for the constructor to throw.
    EXPECT_THROW(CarPhysics(world, std::span(pages).first(pages.size() - 1), field), EndOfDataException);
    EXPECT_THROW(CarPhysics(std::span(world).first(world.size() - 1), pages, field), EndOfDataException);
    try {
        // The message names the image, the bytes needed, the offset and the bytes left, so the
        // test compares all of it.
        CarPhysics(std::span(world).first(3), pages, field);
        ADD_FAILURE();
    } catch (const EndOfDataException& e) {
        EXPECT_STREQ(e.what(), "world.bin: need 4 bytes at 0, have 3");
    }
    try {
        // Both images have the same type, so the compiler accepts them in the wrong order. Only
        // the check of their contents notices it.
        CarPhysics(pages, world, field);  // in the wrong order
        ADD_FAILURE();
    } catch (const InvalidDataException& e) {
        EXPECT_STREQ(e.what(), "pages.bin");
    }
}

TEST(CarPhysics, ListsTheTrianglesNearAQuery) {
    CarWorld w;
    // Id 4 comes twice and -3 is negative, so four of the six ids remain. The two from 0x800000 on
    // are too high for the table of records that starts at 0x50000000.
    w.Field.Ids = {4, 5, 4, -3, 0x800000, 0x800001};
    w.Query();
    // The box is the centre minus and plus the radius: 20 - 2 = 18 for Y and 30 + 2 = 32 for Z.
    EXPECT_EQ(w.Field.Asked.Min.Y, 18);
    EXPECT_EQ(w.Field.Asked.Max.Z, 32);
    ASSERT_EQ(w.Listed(), 4u);
    // A record takes 64 bytes and its place follows from the id, so id 4 is at 0x50000100.
    EXPECT_EQ(w.Entry(0).Address, 0x50000000u + 4 * 64);
    EXPECT_GE(w.Entry(2).Address, 0x70000000u);  // High ids have their records on the emulated heap.
    EXPECT_NE(w.Entry(2), w.Entry(3));

    const auto ground = w.Entry(0);
    const auto wall = w.Entry(1);
    // The edges from A are (1, 0, 2) and (0, 1, 0). Their cross product is (-2, 0, 1), with the
    // length sqrt(5).
    const Vec3 normal = w.Machine.Get(ground->*TerrainTriangle::Normal);
    EXPECT_NEAR(normal.x, -2 / std::sqrt(5), 1e-6);
    EXPECT_NEAR(normal.z, 1 / std::sqrt(5), 1e-6);
    EXPECT_EQ(w.Machine.Get(ground->*TerrainTriangle::LowestZ), 0);
    EXPECT_EQ(w.Machine.Get(ground->*TerrainTriangle::HighestZ), 2);
    // A record holds the address of its material, not the material itself, hence the two reads.
    // This is why SetWallMaterial also changes walls that are already listed, without a new query.
    auto material = [&](auto record) {
        return w.Machine.Get(w.Machine.Get(record->*TerrainTriangle::Material));
    };
    EXPECT_EQ(material(wall), 513u);
    w.Car.SetWallMaterial(7);
    EXPECT_EQ(material(ground), 289u);
    EXPECT_EQ(material(wall), 7u);

    // A second query does not list the same triangles again. A new list, which begins when the count is 0,
    // uses the records that are already written.
    w.Query();
    EXPECT_EQ(w.Listed(), 4u);
    w.Machine.Put(TerrainList::Count, 0);
    w.Query();
    EXPECT_EQ(w.Listed(), 4u);
    // Three queries have read each of the four triangles just once, and the repeated id 4 caused
    // no second read.
    EXPECT_EQ(w.Field.Written, 4);
}

TEST(CarPhysics, ReadsTrianglesAgainAfterFrameCountHasChanged) {
    CarWorld w;
    // One id has its record in the table and the other on the emulated heap. Both kinds have to be
    // written again.
    w.Field.Ids = {3, 0x800000};
    w.Query();
    w.Field.Height = 8;
    // The new count makes the records outdated. Without this step the next query would use them
    // again, with the old height.
    ++w.Field.Frames;
    w.Machine.Put(TerrainList::Count, 0);
    w.Query();
    for (const u32 i : {0, 1}) EXPECT_EQ(w.Machine.Get(w.Entry(i)->*TerrainTriangle::LowestZ), 8) << i;
    w.Machine.Put(TerrainList::Count, 0);
    w.Query();
    // Two triangles were read at first and two after the change. The last query read none, because
    // the count had stayed the same.
    EXPECT_EQ(w.Field.Written, 4);
}

TEST(CarPhysics, ContinuesAfterATriangleThatThrows) {
    CarWorld w;
    w.Field.Ids = {1, 2};
    w.Field.Broken = 2;
    EXPECT_THROW(w.Query(), IoException);
    // Id 1 was read without trouble before id 2 threw, yet the list stays empty: a query that
    // fails adds nothing.
    EXPECT_EQ(w.Listed(), 0u);
    w.Field.Broken = -1;
    w.Query();
    // Both stack registers are back at their initial values. If the exception had left the
    // emulated stack lower, it would show here, and repeated failures would use the stack up.
    EXPECT_EQ(w.Machine.esp, 0x0FF00000u);
    EXPECT_EQ(w.Machine.ebp, 0x0FF00100u);
    EXPECT_EQ(w.Listed(), 2u);
    // The record of id 2 has its proper values now, so the failed attempt did not mark it as
    // written.
    EXPECT_EQ(w.Machine.Get(w.Entry(1)->*TerrainTriangle::HighestZ), 2);
}

TEST(CarPhysics, ListsAThousandTrianglesAtMost) {
    CarWorld w;
    for (i32 id = 0; id < 1500; ++id) w.Field.Ids.push_back(id);
    w.Query();
    EXPECT_EQ(w.Listed(), 1000u);
    EXPECT_EQ(w.Entry(0).Address, 0x50000000u);  // the record of id 0
    // The list has 4 bytes per entry, so this is the word just behind entry 999. It has to stay
    // untouched, because it lies outside of the list.
    EXPECT_EQ(w.Machine.R32(TerrainList::Triangles.Address + 4000), 0u);
    // A full list stays as it is when another query comes.
    w.Query();
    EXPECT_EQ(w.Listed(), 1000u);
}

// The PC program calls these functions by address. It expects certain results, and that they remove their
// arguments from the stack.
TEST(CarPhysics, ReplacesFunctionsOfThePcProgram) {
    CarWorld w;
    for (const auto& [routine, result, arguments] : {std::tuple{Routines::FirstQuery, 0u, 9u},
                                                     {Routines::SecondQuery, 0u, 18u},
                                                     {Routines::TriangleQuery, 0u, 4u},
                                                     {Routines::SphereQuery, 0u, 3u},
                                                     {Routines::Identify, 3u, 0u},
                                                     {Routines::ClearTouched, 7u, 0u}}) {
        // The 7 shows what a routine does with eax: the queries set it to 0, Identify to 3, and
        // ClearTouched leaves it alone.
        w.Machine.eax = 7;
        w.Car.Invoke(routine, w.Machine.Alloc(616), std::vector<u32>(arguments));
        EXPECT_EQ(w.Machine.eax, result) << std::hex << routine;
        // A routine that removed too few or too many arguments would leave esp at a different
        // address. With 18 arguments of 4 bytes, for example, it has to move back by 72.
        EXPECT_EQ(w.Machine.esp, 0x0FF00000u) << std::hex << routine;
    }
    // The replacements belong to the Cpu of a CarPhysics. A Cpu of its own does not know them and
    // throws.
    Cpu stranger;
    EXPECT_THROW(stranger.Invoke(Routines::SphereQuery, 0, {0, 0, 0}), InvalidOperationException);
}

TEST(CarPhysics, ReadsBackTheSpecThatItApplied) {
    CarWorld w;
    CarSpec spec = Demo::MakeCarSpec();
    // Each parameter gets a different value, so that the test notices if two are swapped.
    float value = 1;
    // The values are 1.5, 2, 2.5 and so on. Floats hold such halves exactly, so the bytes can be
    // compared later.
    for (const auto& p : CarSpec::Floats()) spec.*p.Value = value += 0.5f;
    spec.Mass = 1500;
    spec.Traction = 2;
    const float raised = 0.25f;
    WheelPoints mounts;
    mounts.fill(raised);
    const auto load = ValueAt(Ptr<SimCar>(w.Car.Car)->*SimCar::WheelLoad, 0);
    // A wheel load left over from earlier has to be gone after Apply, so the test puts one there.
    w.Machine.Put(load, F32(5));
    w.Car.Apply(spec, mounts, WheelSizes{0.3f, 0.3f, 0.4f, 0.4f});
    EXPECT_EQ(w.Machine.Get(load), 0);
    CarSpec read = w.Car.ReadSpec();
    // SteerPower comes back with a small rounding error. It is compared on its own and then
    // replaced, so that all the other fields can be compared byte by byte.
    EXPECT_NEAR(read.SteerPower, spec.SteerPower, 1e-5);
    read.SteerPower = spec.SteerPower;
    EXPECT_EQ(read.ToBytes(), spec.ToBytes());
    EXPECT_EQ(w.Machine.RF32(w.Car.Wheels[2] + 624), 0.4f);
    EXPECT_NEAR(w.Car.WheelMounts()[2], raised, 1e-6);
    EXPECT_EQ(w.Machine.RF32(w.Car.Car + CarPhysics::DeCarOf(3148) + 8), spec.TireMuBase);
    // An offset without an entry in the car throws, so a mistyped one cannot lead to a write at a
    // wrong address.
    EXPECT_THROW(CarPhysics::DeCarOf(4), ArgumentException);

    // SetParams takes over the new drag but leaves the mass alone: it stays at the 1500 that Apply
    // has set.
    spec.Drag = 77;
    spec.Mass = 1;
    w.Car.SetParams(spec);
    EXPECT_EQ(w.Car.ReadSpec().Drag, 77);
    EXPECT_EQ(w.Car.ReadSpec().Mass, 1500);
}

// Specs come from the server. Without these checks, the set-up would write outside of the car's tables, or
// the car's position would become NaN and stay so.
TEST(CarPhysics, RefusesSpecsThatWouldDamageTheCar) {
    CarWorld w;
    constexpr i32 least = std::numeric_limits<i32>::min();
    constexpr i32 most = std::numeric_limits<i32>::max();
    constexpr float noNumber = std::numeric_limits<float>::quiet_NaN();
    // Kept for the comparison at the end: a refused spec must neither take emulated memory nor
    // change a byte of the car. This holds only if all checks come before the first write.
    const u32 heap = w.Machine.HeapNext;
    const ByteBuffer before = w.Machine.Read(w.Car.Car, 22'000);
    const std::pair<const char*, void (*)(CarSpec&)> cases[] = {
        {"MaxRpm 2147483647 is outside 0 to 19999", [](CarSpec& s) { s.MaxRpm = most; }},
        {"MaxRpm 20000 is outside 0 to 19999", [](CarSpec& s) { s.MaxRpm = 20'000; }},
        {"IdleRpm -100 is outside 0 to 19999", [](CarSpec& s) { s.IdleRpm = -100; }},
        {"MinGear -25 is outside -24 to 1", [](CarSpec& s) { s.MinGear = -25; }},
        {"MinGear -2147483648 is outside -24 to 1", [](CarSpec& s) { s.MinGear = least; }},
        {"MinGear 2 is outside -24 to 1", [](CarSpec& s) { s.MinGear = 2; }},
        {"MaxGear 33 is outside -1 to 32", [](CarSpec& s) { s.MaxGear = 33; }},
        {"Drag nan is not a finite number", [](CarSpec& s) { s.Drag = noNumber; }},
        {"Torque inf is not a finite number", [](CarSpec& s) { s.Torque[30] = 1 / 0.0f; }},
        {"Mass nan is not a finite number", [](CarSpec& s) { s.Mass = noNumber; }},
        {"Mass 0 is not above 0", [](CarSpec& s) { s.Mass = 0; }},
        {"TractionRadius -1 is not above 0", [](CarSpec& s) { s.TractionRadius = -1; }},
        {"CA0 0 is not above 0", [](CarSpec& s) { s.CA0 = 0; }},
        {"TireMu -1 is below 0", [](CarSpec& s) { s.TireMu = -1; }},
        {"TireMu2 -1 is below 0", [](CarSpec& s) { s.TireMu2 = -1; }},
    };
    // Each case spoils one field of a fresh spec, so that the message can only be about that
    // field.
    for (const auto& [text, spoil] : cases) {
        CarSpec spec = Demo::MakeCarSpec();
        spoil(spec);
        // Both ways to set a spec check it. The text is compared for Apply alone, because
        // EXPECT_THROW does not give access to the exception.
        EXPECT_THROW(w.Car.SetParams(spec), IndexException) << text;
        try {
            w.Car.Apply(spec);
            ADD_FAILURE() << text;
        } catch (const IndexException& e) {
            EXPECT_EQ(e.what(), std::string("car spec: ") + text);
        }
    }
    EXPECT_EQ(w.Machine.HeapNext, heap);
    EXPECT_EQ(w.Machine.Read(w.Car.Car, 22'000), before);

    // ReadSpec checks the values in the emulated car, too.
    w.Machine.W32(w.Car.Car + CarPhysics::DeCarOf(64) + 8, static_cast<u32>(most));
    // ReadSpec accepts even the highest number in this entry, but not the negative one in the
    // next.
    EXPECT_NO_THROW(w.Car.ReadSpec());
    w.Machine.W32(w.Car.Car + CarPhysics::DeCarOf(28) + 8, static_cast<u32>(-100));
    EXPECT_THROW(w.Car.ReadSpec(), IndexException);
}

// Such a triangle could be as large as half the world, and would make each tick a hundred times slower.
TEST(CarPhysics, SkipsHullTrianglesWithInvalidVertices) {
    CarWorld w;
    Demo::Hull hull = Demo::MakeCarHull();
    // Index 4 belongs to the second triangle, which has the indices 3 to 5. No vertex has the
    // number 8, so this triangle is left out and 11 remain.
    hull.Triangles[4] = 8;
    w.Car.SetHull(hull.Vertices, hull.Triangles);
    const auto shape = w.Machine.Get(w.Machine.Get(Ptr<SimCar>(w.Car.Car)->*SimBody::Shapes).Begin);
    const auto mesh = shape->*SimShape::Hull;
    ASSERT_EQ(w.Machine.Get(mesh->*SimHull::TriangleCount), 11);
    // The triangles behind the gap move up: the third one, which began at index 6, now begins at
    // 3.
    EXPECT_EQ(w.Machine.Get(w.Machine.Get(mesh->*SimHull::Triangles).As<u16>() + 3), hull.Triangles[6]);

    // A vertex that is not a number refuses the whole hull, while a wrong index only costs one
    // triangle.
    hull.Vertices[5] = std::numeric_limits<float>::quiet_NaN();
    EXPECT_THROW(w.Car.SetHull(hull.Vertices, hull.Triangles), ArgumentException);
    // The indices have 16 bits, and 65536 vertices are too many for the hull.
    EXPECT_THROW(w.Car.SetHull(std::vector<float>(3 * 0x10000), {}), ArgumentException);
}

// Adds a body whose hull is a box from 0.2 to 0.9 m above the body's position. AddAiBody moves the box down
// until it stands on that position.
u32 AddOtherCar(CarPhysics& car) {
    Demo::Hull hull = Demo::MakeCarHull();
    hull.Vertices[4 * 3 + 2] = 0.35f;  // so low that AddAiBody moves it down to the ground, too
    hull.Vertices[5 * 3 + 2] = 0.45f;
    return car.AddAiBody(900, hull.Vertices, hull.Triangles, std::array{5.0f, 6.0f, 7.0f},
                         std::array<float, 9>{1, 0, 0, 0, 1, 0, 0, 0, 1}, std::array{1.0f, 2.0f, 3.0f}, true);
}

TEST(CarPhysics, KeepsTheLastBodyTemplateIfANewOneIsDamaged) {
    CarWorld w;
    const ByteBuffer& good = Images().AiBody;
    // Without a template there is nothing to make a body from, and the result is 0 instead of an
    // address.
    EXPECT_EQ(AddOtherCar(w.Car), 0u);
    w.Car.LoadAiTemplate(good);
    for (const auto& [offset, value] : {std::pair{0u, 0}, {4u, 615}, {4u, -1}, {8u, 69}, {8u, -1}}) {
        // Starts from the good bytes each time, so that exactly one header value is wrong.
        ByteBuffer bad = good;
        StoreLittle(&bad[offset], value);
        EXPECT_THROW(w.Car.LoadAiTemplate(bad), InvalidDataException) << offset << " " << value;
    }
    EXPECT_THROW(w.Car.LoadAiTemplate(std::span(good).first(good.size() - 1)), EndOfDataException);
    // A body can still be added, so the refused templates have not replaced the good one.
    EXPECT_NE(AddOtherCar(w.Car), 0u);
}

TEST(CarPhysics, AddsPairsAndRemovesOtherCars) {
    CarWorld w;
    // The template is the image of a body in a running game, so it contains pointers that are no longer
    // valid.
    ByteBuffer image = Images().AiBody;
    // The body begins 12 bytes into the template, after three header words. The checks below show
    // that AddAiBody replaces these values: the world is the car's, there is one shape, and the
    // reference count is small.
    for (const u32 offset : {SimBody::RefCount.Offset, SimBody::World.Offset, SimBody::Shapes.Offset,
                             SimBody::Shapes.Offset + 4, SimBody::Shapes.Offset + 8})
        StoreLittle(&image[12 + offset], 0x2222'2220);
    w.Car.LoadAiTemplate(image);
    const std::array<Ptr<SimBody>, 2> bodies{Ptr<SimBody>(AddOtherCar(w.Car)),
                                             Ptr<SimBody>(AddOtherCar(w.Car))};
    const auto body = bodies[0];
    const auto mesh = w.Machine.Get(w.Machine.Get(body->*SimBody::Shapes).Begin)->*SimShape::Hull;
    const auto vertices = w.Machine.Get(mesh->*SimHull::Vertices);
    // The lowest vertex, at 0.2, moves down to 0 and the others with it: 0.45 becomes 0.25 and 0.9
    // becomes 0.7. Vertex 4 would end at 0.15, but so close to the ground it is put at 0, too.
    EXPECT_EQ(w.Machine.Get(vertices).z, 0);
    EXPECT_EQ(w.Machine.Get(vertices + 4).z, 0);
    EXPECT_NEAR(w.Machine.Get(vertices + 5).z, 0.25, 1e-6);
    EXPECT_NEAR(w.Machine.Get(vertices + 7).z, 0.7, 1e-6);
    EXPECT_EQ(w.Machine.Get(mesh->*SimHull::Bounds).low.z, 0);
    EXPECT_EQ(w.Machine.Get(body->*SimBody::World).Address, w.Car.World);
    EXPECT_EQ(w.Machine.Get(body->*SimBody::Mass), 900);
    EXPECT_EQ(w.Machine.Get(body->*SimBody::PrevPosition).z, 7);
    EXPECT_EQ(w.Machine.Get(body->*SimBody::LinearVelocity).y, 2);

    EXPECT_EQ(w.Machine.Get(body->*SimBody::Shapes).Count(), 1u);
    const auto otherMesh = w.Machine.Get(w.Machine.Get(bodies[1]->*SimBody::Shapes).Begin)->*SimShape::Hull;
    // Each body has its own memory for the normals, although both come from the same template.
    EXPECT_NE(w.Machine.Get(mesh->*SimHull::Normals), w.Machine.Get(otherMesh->*SimHull::Normals));

    // SetAiPose sets the angular velocity to 0. This would go unnoticed if it were 0 before.
    w.Machine.Put(body->*SimBody::AngularVelocity, {F32(1), F32(2), F32(3)});
    const std::array<float, 9> rotation{0, -1, 0, 1, 0, 0, 0, 0, 1};
    w.Car.SetAiPose(body.Address, std::array{4.0f, 5.0f, 6.0f}, rotation, std::array{7.0f, 8.0f, 9.0f});
    // The element is -1 only if the nine numbers are taken row by row. Read by columns, it would
    // be 1.
    for (const auto field : {SimBody::Rotation, SimBody::SavedRotation})
        EXPECT_EQ(w.Machine.Get(body->*field).m[0][1], -1);
    for (const auto& [field, x] : {std::pair{SimBody::Position, 4},
                                   {SimBody::PrevPosition, 4},
                                   {SimBody::LinearVelocity, 7},
                                   {SimBody::AngularVelocity, 0}})
        EXPECT_EQ(w.Machine.Get(body->*field).x, x);

    const u32 references = w.Machine.Get(body->*SimBody::RefCount);
    EXPECT_LT(references, 5u);
    // Pairs the two bodies in turn, 33 times per tick. BeginPairs starts the list anew, so the
    // count is 33 after the second tick, not 66.
    for (int tick = 0; tick < 2; ++tick) {
        w.Car.BeginPairs();
        for (std::size_t i = 0; i < 33; ++i) w.Car.PairAi(bodies[i % 2].Address);
        const auto pairs = w.Machine.Get(Ptr<SimCar>(w.Car.Car)->*SimBody::Pairs);
        for (u32 i = 0; i < 33; ++i) EXPECT_EQ(w.Machine.Get(pairs.Begin + i), bodies[i % 2]) << i;
    }
    EXPECT_EQ(w.Car.PairCount(), 33);
    // Body 0 has the even places 0 to 32, which are 17 per tick. The references of both ticks
    // remain, so 34 are added.
    EXPECT_EQ(w.Machine.Get(body->*SimBody::RefCount), references + 34);

    w.Car.RemoveAiBody(body.Address);
    EXPECT_FALSE(w.Machine.Get(body->*SimBody::World));
    // Removing a body twice, or the address 0 that a failed AddAiBody returns, has to be harmless
    // for the caller.
    EXPECT_NO_THROW(w.Car.RemoveAiBody(body.Address));
    EXPECT_NO_THROW(w.Car.RemoveAiBody(0));
}

}  // namespace
}  // namespace Velmora::Exact
