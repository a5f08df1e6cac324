// Tests how contacts between shapes are found, and which forces they cause.
#include "physics/translated/world/Contacts.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "physics/translated/world/ContactResponse.h"
#include "physics/translated/world/SphereContact.h"
#include "standins/physics/RigidWorld.h"

namespace Velmora::Exact::X86 {
namespace {

// The tests give shapes to the collision code and check the contacts it finds and, in some of
// them, the forces that follow. Tests that reach forces run in a fixed order: place the bodies in
// a RigidWorld, let a Find function fill ContactBuffer, let a Respond function turn the buffer
// into rows of the world, then let SolveWorld write ConstraintForce into the bodies. ContactBuffer
// lies in emulated memory and carries the contacts from one step to the next, so nothing may
// overwrite it in between. The geometry tests at the start need no world and use plain values.
const F32 Zero, One = F32(1), Two = F32(2), Far = F32(1e30);

Vec3 Point(double x, double y, double z) { return {F32(x), F32(y), F32(z)}; }

TEST(SphereContact, IsAtTheTrianglesNearestPoint) {
    std::mt19937 random(1);
    // The generator returns 0 to 2^32 - 1, so this maps to -1 inclusive to 1 exclusive: 0 gives
    // -1, and 2^31 gives 0.
    auto number = [&random] { return random() / 2147483648.0 - 1; };
    // A compiler may evaluate the three arguments in any order, so the shapes can differ between
    // compilers. That is harmless here, because the checks hold for whatever triangle comes out,
    // and no recorded result is compared.
    auto point = [&] { return Point(number(), number(), number()); };
    for (int i = 0; i < 2000; ++i) {
        const Triangle triangle{{point(), point(), point()}};
        const Vec3 centre = point() * 2;
        SphereHit hit;
        hit.Test(triangle, centre, F32(5), Two, Far);
        ASSERT_TRUE(hit.Hit);
        const double distance = Length(hit.Point - centre);
        // The depth is the radius minus the distance to the nearest point. At a distance of 1.5, a
        // sphere of radius 5 is 3.5 deep.
        EXPECT_NEAR(distance, 5 - hit.Depth, 1e-3);
        // Walks over a grid of 153 points of the triangle. The weights s / 16 and t / 16 add up to
        // at most 1, which keeps each point inside. If one of them were clearly nearer to the
        // centre than the reported point, that point would not be the nearest.
        for (int s = 0; s <= 16; ++s)
            for (int t = 0; t <= 16 - s; ++t) {
                const Vec3 other = triangle[0] + (triangle[1] - triangle[0]) * (s / 16.0) +
                                   (triangle[2] - triangle[0]) * (t / 16.0);
                ASSERT_GE(Length(other - centre), distance - 1e-3) << i;
            }
        // A sphere that ends 1% short of the nearest point must miss. The same object is used
        // again, so this also checks that Test clears the Hit of the call before.
        hit.Test(triangle, centre, F32(distance * 0.99), Two, Far);
        EXPECT_FALSE(hit.Hit);
    }
}

TEST(TriangleIntersection, HasTheEndsOfTheCommonSegment) {
    // At y = 1, this triangle reaches from x = 0 to x = 3, because its long edge is the line x + y
    // = 4. The ends expected below follow from that.
    const Triangle ground{{Point(0, 0, 0), Point(4, 0, 0), Point(0, 4, 0)}};
    struct Case {
        Triangle Other;
        bool Hit;
        Vec3 Ends[2];
    };
    // In the second case, the other triangle meets the plane z = 0 from x = 1 to x = 5, but the
    // ground ends at x = 3, so the common segment is 1 to 3. In the third case, it meets the plane
    // from x = 4 on and misses the ground. A touching corner counts as a hit whose two ends
    // coincide.
    for (const Case& c :
         {// The other triangle cuts the ground inside, cuts it across an edge, passes beside it, touches it
          // with a corner, is above it, and lies in its plane.
          Case{
              {{Point(1, 1, 1), Point(1, 1, -1), Point(2, 1, -1)}}, true, {Point(1, 1, 0), Point(1.5, 1, 0)}},
          Case{{{Point(1, 1, 1), Point(1, 1, -1), Point(9, 1, -1)}}, true, {Point(1, 1, 0), Point(3, 1, 0)}},
          Case{{{Point(4, 1, 1), Point(4, 1, -1), Point(9, 1, -1)}}, false, {}},
          Case{{{Point(1, 1, 0), Point(1, 2, 1), Point(2, 1, 1)}}, true, {Point(1, 1, 0), Point(1, 1, 0)}},
          Case{{{Point(1, 1, 0.1), Point(1, 2, 1), Point(2, 1, 1)}}, false, {}},
          Case{{{Point(1, 1, 0), Point(1, 2, 0), Point(2, 1, 0)}}, false, {}}}) {
        // Swapping the two triangles must change neither the answer nor the segment.
        for (bool reversed : {false, true}) {
            TriangleIntersection cut;
            const PlaneTriangle first(ground), second(c.Other);
            cut.Test(reversed ? second : first, reversed ? first : second, Zero);
            ASSERT_EQ(cut.Hit, c.Hit);
            if (!c.Hit) continue;
            // The ends are read only after this call, and it is made only for a hit.
            cut.ChooseEnds();
            // Which end comes first is not part of what is tested, so they are sorted by x before
            // the comparison.
            if (cut.Ends[0].x > cut.Ends[1].x) std::swap(cut.Ends[0], cut.Ends[1]);
            for (int end = 0; end < 2; ++end) EXPECT_LT(Length(cut.Ends[end] - c.Ends[end]), 1e-5);
        }
    }
}

// The box has already fallen 0.1 m into the ground, which consists of two triangles.
TEST(Contacts, GroundStopsAFallingBoxAndPushesItOut) {
    RigidWorld world;
    Cpu& cpu = world.Machine;
    const Ptr<SimBody> box = world.Add(SimBody::Dynamic, 2);
    world.SetBox(box, Point(1, 1, 1));
    // The two triangles share the diagonal x = y, which runs below the box, so contacts can come
    // from both of them.
    world.AddTerrain({{Point(-9, -9, 0), Point(9, -9, 0), Point(9, 9, 0)}}, 0x121);
    world.AddTerrain({{Point(-9, -9, 0), Point(9, 9, 0), Point(-9, 9, 0)}}, 0x121);
    // The first point is the present place and the second the previous one. The bottom of the box
    // was 0.05 above the ground and is now 0.1 below it, which fits 15 m/s for 0.01 s.
    world.Place(box, Point(0.5, 0.25, 0.9), Point(0.5, 0.25, 1.05));
    cpu.Put(box->*SimBody::LinearVelocity, Point(0, 0, -15));
    cpu.Put(box->*SimBody::ForceAccum, Point(0, 0, -20));
    cpu.Put(box->*SimBody::CorrectionRate, F32(0.1));
    // This limit of 1 m/s is the speed at which the box is pushed out, and so the +1 in the force
    // expected below.
    cpu.Put(box->*SimBody::CorrectionSpeedMax, One);

    FindTerrainContacts(cpu, box);
    EXPECT_EQ(cpu.Get(box->*SimBody::TouchedTerrain), 1);
    const u32 count = cpu.Get(ContactBuffer::Count);
    // The four lower corners need at least one contact each to hold the box level. More are
    // allowed, because the box lies across two triangles.
    ASSERT_GE(count, 4u);
    for (u32 i = 0; i < count; ++i) {
        EXPECT_EQ(cpu.Get(ContactBuffer::Normal + i).z, 1);
        EXPECT_EQ(cpu.Get(ContactBuffer::Material + i), 2);
        EXPECT_LT(std::abs(cpu.Get(ContactBuffer::Point + i).z), 0.11);
    }
    // Counting from 0 makes RowsUsed the number of rows that this response adds. It must equal the
    // number of contacts, which means one normal row for each and no friction rows on this
    // material.
    cpu.Put(world.World->*SimWorld::RowsUsed, 0);
    cpu.Put(box->*SimBody::World, world.World);
    RespondToTerrain(cpu, box);
    EXPECT_EQ(cpu.Get(world.World->*SimWorld::RowsUsed), count);
    SolveWorld(cpu, world.World);
    // The force that changes the velocity of 2 kg from -15 to +1 m/s in 0.01 s, and carries the weight of 20
    // N.
    const Vec3 force = cpu.Get(box->*SimBody::ConstraintForce);
    // That is 3220 N: 3200 to change the velocity by 16 m/s and 20 against the weight.
    EXPECT_NEAR(force.z, 2 * 16 * 100 + 20, 25);
    EXPECT_EQ(force.x, 0);
}

// On terrain of material class 1, the friction is at most as large as the normal force.
TEST(Contacts, FixedFrictionSlowsASlidingBall) {
    RigidWorld world;
    Cpu& cpu = world.Machine;
    const Ptr<SimBody> ball = world.Add(SimBody::Dynamic, 1);
    world.SetSphere(ball, 0.5);
    world.AddTerrain({{Point(-9, -9, 0), Point(9, -9, 0), Point(0, 9, 0)}}, 0x10);
    cpu.Put(ball->*SimBody::World, world.World);
    // The radius is 0.5, so a centre at 0.45 puts the ball 0.05 into the ground.
    cpu.Put(ball->*SimBody::Position, Point(0, 0, 0.45));
    cpu.Put(ball->*SimBody::LinearVelocity, Point(3, 0, 0));
    cpu.Put(ball->*SimBody::ForceAccum, Point(0, 0, -10));
    FindTerrainContacts(cpu, ball);
    ASSERT_EQ(cpu.Get(ContactBuffer::Count), 1);
    EXPECT_EQ(cpu.Get(ContactBuffer::Material), 1);
    EXPECT_NEAR(cpu.Get(ContactBuffer::Depth), 0.05, 1e-6);
    RespondToTerrain(cpu, ball);
    // One contact gives three rows here: one for the normal force and two for friction.
    EXPECT_EQ(cpu.Get(world.World->*SimWorld::RowsUsed), 3u);
    SolveWorld(cpu, world.World);
    const Vec3 force = cpu.Get(ball->*SimBody::ConstraintForce);
    EXPECT_NEAR(force.z, 10, 1e-4);
    // Stopping 1 kg at 3 m/s within a step of 0.01 s would take 300 N, but friction may not exceed
    // the normal force of 10 N, so it stays at that limit.
    EXPECT_NEAR(force.x, -10, 1e-4);
}

// The two sides of a thin wall push a body in opposite directions. Only the side that faces the body counts.
TEST(Contacts, ThinWallsPushInOneDirection) {
    struct Contact {
        double Height, Up;  // how far the point is above the body, and the z component of the normal
    };
    // Opposite normals cancel out only if the points lie on the same side of the body. At heights
    // 1 and 1.1, the normal that points down to the body remains, whichever comes first. At
    // heights 1 and -1, both contacts remain. In the last case, two equal normals merge into one.
    const struct {
        Contact First, Second;
        std::vector<double> Ups;
    } cases[] = {{{1, 1}, {1.1, -1}, {-1}},
                 {{1, -1}, {1.1, 1}, {-1}},
                 {{1, 1}, {-1, -1}, {1, -1}},
                 {{1, 1}, {-1, 0.6}, {1, 0.6}},
                 {{1, 1}, {1.1, 1}, {1}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        RigidWorld world;
        Cpu& cpu = world.Machine;
        const Ptr<SimBody> body = world.Add(SimBody::Dynamic, 1);
        u8 count = 0;
        for (const Contact& contact : {c.First, c.Second}) {
            cpu.Put(ContactBuffer::Point + count, Point(0, 0, contact.Height));
            // The x component gives the normal length 1: with Up = 0.6, it is 0.8.
            cpu.Put(ContactBuffer::Normal + count,
                    Point(std::sqrt(1 - contact.Up * contact.Up), 0, contact.Up));
            // The first contact gets material 2 and the second 1. In the first case the second
            // contact's normal survives, yet material 2 is expected, so a merge must carry over
            // the greater value.
            cpu.Put(ContactBuffer::Material + count, static_cast<u8>(2 - count));
            ++count;
        }
        cpu.Put(ContactBuffer::Count, count);
        MergeTerrainContacts(cpu, 0, body);
        ASSERT_EQ(cpu.Get(ContactBuffer::Count), c.Ups.size());
        for (u32 i = 0; i < c.Ups.size(); ++i) EXPECT_EQ(cpu.Get(ContactBuffer::Normal + i).z, F32(c.Ups[i]));
        EXPECT_EQ(cpu.Get(ContactBuffer::Material), 2);  // the greater of the two
    }
}

TEST(Contacts, SettlingBodyIsSupportedByTheGroundThatItTouches) {
    constexpr u32 MeasureSupport = 0x61D682, Support = 616;
    RigidWorld world;
    Cpu& cpu = world.Machine;
    cpu.Put(Ptr<F32>(0x108A7D0), F32(0.7));  // the least cosine for a supporting normal
    const Ptr<SimBody> ball = world.Add(SimBody::Dynamic, 1);
    world.SetSphere(ball, 0.5);
    // The ball touches a wall and two triangles of the ground. The wall does not support it.
    world.AddTerrain({{Point(0.45, -9, -9), Point(0.45, 0, 9), Point(0.45, 9, -9)}}, 0);
    // The same triangle is added twice, so the ball has two equal supporting contacts. The support
    // must still be 1, and the wall, whose normal is horizontal, must not change it.
    for (int i = 0; i < 2; ++i) world.AddTerrain({{Point(-9, -9, 0), Point(9, -9, 0), Point(0, 9, 0)}}, 0);
    cpu.Put(ball->*SimBody::Position, Point(0, 0, 0.45));
    const Ptr<SimBody> body(cpu.Alloc(Support + 4));  // Add allocates no space for Support
    cpu.Map(body.Address, cpu.Read(ball.Address, Support));
    cpu.Invoke(MeasureSupport, body.Address);
    // Three contacts prove that the wall was found as well, and was left out only when the support
    // was measured.
    ASSERT_EQ(cpu.Get(ContactBuffer::Count), 3);
    EXPECT_EQ(cpu.RF32(body.Address + Support), 1);
}

TEST(Contacts, BoxesPushEachOtherApart) {
    RigidWorld world;
    Cpu& cpu = world.Machine;
    const Ptr<SimBody> a = world.Add(SimBody::Dynamic, 1);
    const Ptr<SimBody> b = world.Add(SimBody::Dynamic, 3);
    for (Ptr<SimBody> body : {a, b}) {
        const double side = body == a ? -1 : 1;
        world.SetBox(body, Point(1, 1, 1));
        // The centres are 1.9 apart now and were 2.1 apart before, so boxes with half sizes of 1
        // overlap by 0.1 along x. The offsets in y and z make them meet off centre.
        world.Place(body, Point(side * 0.95, side * 0.3, side * 0.2),
                    Point(side * 1.05, side * 0.3, side * 0.2));
        cpu.Put(body->*SimBody::LinearVelocity, Point(side * -10, 0, 0));
        cpu.Put(body->*SimBody::World, world.World);
        cpu.Put(body->*SimBody::ForceScale, One);
    }
    FindBodyContacts(cpu, a, b);
    ASSERT_GT(cpu.Get(ContactBuffer::Count), 0);
    EXPECT_EQ(cpu.Get(a->*SimBody::TouchedBody) + cpu.Get(b->*SimBody::TouchedBody), 2);
    RespondToBody(cpu, a, b, 0);
    SolveWorld(cpu, world.World);
    const Vec3 forceA = cpu.Get(a->*SimBody::ConstraintForce);
    const Vec3 forceB = cpu.Get(b->*SimBody::ConstraintForce);
    // The boxes approach at 20 m/s. Stopping that without any turning would take 0.75 * 20 / 0.01
    // = 1500 N, where 0.75 is 1 * 3 / (1 + 3). The lower limit leaves room for the turning that
    // off-centre contacts cause.
    EXPECT_LT(forceA.x, -1000);
    // Forces between two bodies must be equal and opposite, whatever their masses.
    EXPECT_LT(Length(forceA + forceB), 0.01);
}

}  // namespace
}  // namespace Velmora::Exact::X86
