// Tests geometry routines that only the PC program's memory images call, by address: contacts of a box with a
// triangle, pairs of boxes, and distances.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "physics/runtime/layout/Routines.h"
#include "physics/translated/world/BoxTriangleCollider.h"
#include "physics/translated/world/SphereContact.h"
#include "standins/physics/RigidWorld.h"
#include "tests/physics/car/TestDrive.h"
#include "tests/support/Recorded.h"

namespace Velmora::Exact::X86 {
namespace {

// Runs collision and distance routines on shapes with known answers, then on thousands of random
// shapes whose results are compared with a record. Most routines are called by address and take
// pointers, so a test first copies its arguments into emulated memory with Store, calls the
// routine through CallAddress, and reads the result back from that memory. The fixture owns the
// emulated machine and writes the constants that the routines read. The last test also calls some
// collision classes directly and condenses each kind of result into a count and a hash.
Vec3 Point(double x, double y, double z) { return {F32(x), F32(y), F32(z)}; }

// Inheriting from RigidWorld gives each test its own machine and memory. The reference cpu can be
// bound to Machine here because base classes are constructed before members.
struct GeometryTest : testing::Test, RigidWorld {
    Cpu& cpu = Machine;

    GeometryTest() {
        cpu.Put(Ptr<F32>(0x1085444), F32(1.5));  // BoxTriangleCollider's EdgeBias
        cpu.Put(Ptr<F32>(0x1089E58), F32(0.1));  // EndTolerance of the distance routines
    }
    // Copies a value to emulated memory.
    template <class T> Ptr<T> Store(const T& value) {
        // Each call takes new memory and nothing gives it back, so a pointer stays valid until the
        // fixture and its machine are destroyed. The value is copied as it is laid out, so T must
        // have the layout that the routine expects.
        const Ptr<T> copy(cpu.Alloc(sizeof(T)));
        cpu.Put(copy, value);
        return copy;
    }
    // A rotation about the x axis. With an angle of 45 degrees, a box has an edge at the top.
    Ptr<Mat3> RotationAboutX(double angle) { return Store(RotationAbout(F32(angle), Point(1, 0, 0))); }
};

TEST_F(GeometryTest, BoxAndTriangleTouchAlongTheAxisOfLeastOverlap) {
    const Triangle ground{{Point(-9, -9, 0), Point(9, -9, 0), Point(0, 9, 0)}};
    struct Case {
        double Height, Angle;
        Triangle Other;
        // ExitAxis is the axis that separates the shapes, or -1 if they touch. BestAxis is given
        // as a range, because two crossing edges may be reported on any of the axes 5 to 13.
        i32 FirstAxis, LastAxis, Exit, Contacts;
        double Deepest;
    };
    // Each depth follows from the heights. A box at 0.9 with a half size of 1 reaches 0.1 below
    // the ground, and at 1.1 it ends 0.1 above it. The corner at 0.9 is 0.1 below the top face.
    // Turned by 45 degrees, the box has its top edge at the square root of 2, 1.414214, which is
    // 0.064214 above the triangle's edge at 1.35.
    for (const Case& c :
         {// A box standing in the ground, a box above it, a triangle's corner inside a face of the box, and
          // two edges that cross.
          Case{0.9, 0, ground, 1, 1, -1, 4, 0.1}, Case{1.1, 0, ground, 0, 0, 1, 0, 0},
          Case{0, 0, {{Point(0.1, 0, 0.9), Point(0.3, 0, 2), Point(-0.3, 0, 2)}}, 4, 4, -1, 3, 0.1},
          Case{0,
               0.785398,
               {{Point(0, -5, 1.35), Point(0, 5, 1.35), Point(0, 0, 8)}},
               5,
               13,
               -1,
               1,
               0.064214}}) {
        const Ptr<BoxTriangleCollider> at(cpu.Alloc(sizeof(BoxTriangleCollider)));
        const auto half = Store(Point(1, 1, 1));
        const auto centre = Store(Point(0, 0, c.Height));
        // The corners of a Triangle lie one after the other, so corners + 1 and corners + 2 point
        // to the second and third.
        const Ptr<Vec3> corners = Store(c.Other).As<Vec3>();
        CallAddress(cpu, From{0}, Routines::CollideBoxWithTriangle, at, corners, corners + 1, corners + 2,
                    half, centre, RotationAboutX(c.Angle));
        const BoxTriangleCollider result = cpu.Get(at);
        EXPECT_GE(result.BestAxis, c.FirstAxis);
        EXPECT_LE(result.BestAxis, c.LastAxis);
        EXPECT_EQ(result.ExitAxis, c.Exit);
        ASSERT_EQ(result.ContactCount, c.Contacts);
        // Without contacts the loop does not run, and the initial zero is what the case expects.
        F32 deepest;
        for (i32 i = 0; i < c.Contacts; ++i) deepest = F32(std::max<double>(deepest, result.ContactDepth[i]));
        EXPECT_NEAR(deepest, c.Deepest, 1e-5);
        // Only the size is compared, because the normal's sign depends on which side the triangle
        // is on. Without contacts, the first entry must still be 0.
        EXPECT_NEAR(std::abs(result.ContactNormal[0].z), c.Contacts ? 1 : 0, 1e-6);
    }
}

TEST_F(GeometryTest, CornersHavePassedThroughATriangleIfTheyMovedThatFar) {
    constexpr u32 testCorner = 0xE5F060;
    const auto ground = Store(Triangle{{Point(-9, -9, 0), Point(9, -9, 0), Point(0, 9, 0)}});
    const auto up = Store(Point(0, 0, 1));
    const auto depth = Store(F32());
    // The values are x, the height now, the movement that led there, and the depth wanted. From
    // -0.05, undoing a movement of -0.2 gives 0.15, so the corner came through the ground. Undoing
    // -0.04 gives -0.01, so it was below already and does not count. The last two corners are
    // above the ground and beside it.
    for (const auto& [x, z, movement, wanted] : {std::tuple{1.0, -0.05, -0.2, 0.05},
                                                 {1.0, -0.05, -0.04, 0.0},
                                                 {1.0, 0.05, -0.2, 0.0},
                                                 {20.0, -0.05, -0.2, 0.0}}) {
        // All cases share this cell, so it is cleared first. A miss must leave it at 0.
        cpu.Put(depth, F32());
        const auto hit =
            CallAddress<u8>(cpu, From{0}, testCorner, Ptr<void>(), Store(Point(x, 0, 0)),
                            Store(Point(x, 0, z)), Store(Point(0, 0, movement)), up, ground, depth);
        EXPECT_EQ(hit, wanted > 0) << x << " " << z << " " << movement;
        EXPECT_EQ(cpu.Get(depth), F32(wanted));
    }
}

TEST_F(GeometryTest, LinesHitATriangleWithinTheirLength) {
    constexpr u32 testLine = 0xE6C9FC;
    const Ptr<Vec3> ground = Store(Triangle{{Point(-9, -9, 0), Point(9, -9, 0), Point(0, 9, 0)}}).As<Vec3>();
    // The lines start at height 2 and point down by length. One of length 4 hits, one of 1.5 ends
    // too early unless it counts as a whole line, and a negative length points up. At y = 0 the
    // ground reaches only to x = 4.5, so x = 9 misses.
    for (const auto& [x, length, isWholeLine, wanted] :
         {std::tuple{1, 4.0, 0, 1}, {1, 1.5, 0, 0}, {1, 1.5, 1, 1}, {1, -4.0, 0, 0}, {9, 4.0, 1, 0}}) {
        // The result takes eight bytes: the first holds the hit flag, and a float at offset 4
        // tells where the hit is.
        const Ptr<u8> hit = Store(u64{}).As<u8>();
        CallAddress(cpu, From{0}, testLine, hit, ground, ground + 1, ground + 2, Store(Point(x, 0, 2)),
                    Store(Point(0, 0, -length)), isWholeLine);
        EXPECT_EQ(cpu.Get(hit), wanted) << x << " " << length;
        if (!wanted) continue;
        // The place is a fraction of the length: 2 / 4 = 0.5 for the first line. For a whole line
        // it can exceed 1, as 2 / 1.5 does.
        EXPECT_NEAR(cpu.RF32(hit.Address + 4), 2 / length, 1e-6);  // where on the line it is
    }
}

TEST_F(GeometryTest, BoxesAreApartOnlyIfAllAxesSeparateThem) {
    const auto origin = Store(Point(0, 0, 0));
    const auto half = Store(Point(1, 1, 1));
    // Boxes at (9, 0, 0) have a wide gap along x, yet the routine answers 0, because y and z do
    // not separate them. An answer of 0 therefore does not prove that boxes touch.
    for (auto [other, apart] : {std::pair{Point(9, 9, 9), 1}, {Point(9, 0, 0), 0}, {Point(1, 1, 1), 0}}) {
        // The routine answers 0 or 1, so a 7 that is left over shows that it wrote nothing.
        const auto result = Store(u8{7});
        CallAddress(cpu, From{0}, Routines::TestBoxPair, result, origin, RotationAboutX(0), half,
                    Store(other), RotationAboutX(0), half);
        EXPECT_EQ(cpu.Get(result), apart);
    }
}

TEST_F(GeometryTest, FlatDistancesIgnoreHeights) {
    struct Segment {
        Vec3 P0, P1;
    };
    const Segment east{Point(0, 0, 5), Point(4, 0, 5)};
    auto toSegment = [&](u32 routine, const Vec3& p) {
        return CallAddress<double>(cpu, From{0}, routine, Ptr<void>(), p, east);
    };
    const u32 flat = Routines::FlatDistance, inSpace = Routines::DistanceInSpace;
    // Seen from above, the point is 3 beside the segment. It is also 4 higher, so the distance in
    // space below is 5.
    EXPECT_NEAR(toSegment(flat, Point(2, 3, 9)), 3, 1e-6);
    // This point lies beyond the end at x = 4, so the distance is measured to that end: 3 along x
    // and 4 along y give 5.
    EXPECT_NEAR(toSegment(flat, Point(7, 4, 9)), 5, 1e-6);
    EXPECT_NEAR(toSegment(inSpace, Point(2, 3, 9)), 5, 1e-6);
    EXPECT_NEAR(toSegment(inSpace, Point(7, 4, 5)), 5, 1e-6);

    auto between = [&](const Segment& other) {
        return CallAddress<double>(cpu, From{0}, Routines::SegmentPairDistance, Ptr<void>(), east, other);
    };
    // The segments cross when seen from above. Their heights differ by 5, which must not matter.
    EXPECT_EQ(between({Point(1, -1, 0), Point(1, 1, 0)}), 0);
    EXPECT_NEAR(between({Point(1, 2, 0), Point(3, 2, 0)}), 2, 1e-6);

    const Ptr<Vec3> points = Store(Triangle{{Point(0, 9, 0), Point(0, 2, 0), Point(9, 2, 0)}}).As<Vec3>();
    // The vector's end and capacity are both set to count points. A single point forms no segment,
    // and the routine then returns its upper bound instead of a distance.
    auto toPolyline = [&](u32 count) {
        return CallAddress<double>(cpu, From{0}, Routines::PolylineDistance, Ptr<void>(), Point(5, 0, 0),
                                   Store(VectorOf<Vec3>{points, points + count, points + count}));
    };
    EXPECT_NEAR(toPolyline(3), 2, 1e-6);
    EXPECT_EQ(toPolyline(1), cpu.Get(Constant::NoUpperBound));
}

// The other tests check few shapes. This one notices every change for thousands of random ones, which lie so
// close together that about half of them touch.
TEST_F(GeometryTest, GivesTheRecordedResultsForRandomShapes) {
    std::mt19937 random(2);
    // Compilers evaluate the arguments of a function in different orders, so these use braces or variables.
    const auto number = [&random](double most) { return F32(most * (random() / 2147483648.0 - 1)); };
    const auto point = [&](double most) { return Vec3{number(most), number(most), number(most)}; };
    const auto triangle = [&] { return Triangle{{point(2), point(2), point(2)}}; };
    const auto rotation = [&] {
        const F32 angle = number(3);
        return RotationAbout(angle, Normalised(point(1)));
    };
    // A map keeps its keys sorted, so the order of the table does not depend on which result
    // occurs first.
    std::map<std::string, std::pair<int, StateHash>> results;
    const auto add = [&](const std::string& result, const auto& value) {
        auto& [count, hash] = results[result];
        ++count;
        // The hash reads emulated memory, so the value is stored there first. All its bytes count,
        // not just the fields that the other tests check.
        hash.Add(cpu, Store(value).Address, sizeof value);
    };
    for (int i = 0; i < 3000; ++i) {
        // Each half size lies between 0.2 and 2.2, so no box is flat or inside out.
        const Vec3 half = point(1) + Point(1.2, 1.2, 1.2);
        // The braces clear the fields that FindContacts may leave alone, as they are hashed too.
        BoxTriangleCollider box{};
        // The shapes below draw from the same generator, so adding, removing or moving a draw
        // changes all later shapes and with them the recorded hashes.
        box.Vert = triangle();
        std::ranges::copy(std::array{half.x, half.y, half.z}, box.HalfSize);
        box.BoxPos = point(2);
        box.BoxRot = rotation();
        box.FindContacts(cpu);
        add(box.ExitAxis < 0 ? fmt::format("box and triangle: contact on axis {:2}", box.BestAxis)
                             : fmt::format("box and triangle: apart on axis {:5}", box.ExitAxis),
            box);

        // This range is far wider than that of the other shapes, because TestBoxPair reports boxes
        // as apart only if they are separated along all axes. The point also serves the distance
        // routines below.
        const Vec3 otherPlace = point(12);
        const auto areApart = Store(u8{7});
        CallAddress(cpu, From{0}, Routines::TestBoxPair, areApart, Store(box.BoxPos), Store(box.BoxRot),
                    Store(half), Store(otherPlace), RotationAboutX(0.7), Store(half));
        add("two boxes", u32{cpu.Get(areApart)});

        SphereHit sphere;
        sphere.Test(box.Vert, box.BoxPos, F32(1), F32(2), F32(1e30));
        add(fmt::format("sphere and triangle: {}", sphere.Hit), sphere);

        TriangleIntersection cut;
        cut.Test(PlaneTriangle(box.Vert), PlaneTriangle(triangle()), F32());
        if (cut.Hit) cut.ChooseEnds();
        add(fmt::format("two triangles: {}", cut.Hit), cut);

        const std::array first{point(5), point(5)}, second{point(5), point(5)};
        for (const auto& [name, routine] : {std::pair{"flat distance to a segment", Routines::FlatDistance},
                                            {"distance to a segment", Routines::DistanceInSpace}})
            add(name, CallAddress<double>(cpu, From{0}, routine, Ptr<void>(), otherPlace, first));
        add("flat distance between two segments",
            CallAddress<double>(cpu, From{0}, Routines::SegmentPairDistance, Ptr<void>(), first, second));
    }
    std::string text = "                                       cases  hash\n";
    for (const auto& [result, all] : results)
        text += fmt::format("{:37}  {:5}  {:016X}\n", result, all.first, all.second.Value());
    EXPECT_TRUE(Testing::IsAsRecorded("physics/world/Geometry.txt", text));
}

}  // namespace
}  // namespace Velmora::Exact::X86
