// Tests the two halves of a world step: which functions of the bodies are called, and which forces the
// constraint rows cause.
#include "physics/translated/world/World.h"

#include <gtest/gtest.h>

#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/world/ConstraintRows.h"
#include "standins/physics/RigidWorld.h"

namespace Velmora::Exact::X86 {
namespace {

// The largest finite float, for rows whose force has no upper limit.
const F32 Limitless = F32(3.4028234663852886e38);
// A row acts on its two bodies in opposite directions, so what lifts the upper one presses on the
// lower one.
const Vec3 Up{F32(), F32(), F32(1)}, Down{F32(), F32(), F32(-1)};

TEST(WorldSolve, LowerBodiesCarryTheWeightOfUpperOnes) {
    RigidWorld world;
    Cpu& cpu = world.Machine;
    // A lies on the ground and carries B, which carries C. D is alone; a row pushes it up with a force of at
    // most 3.
    Ptr<SimBody> bodies[4];
    for (int i = 0; i < 4; ++i) {
        bodies[i] = world.Add(SimBody::Dynamic, i + 1);
        // The bodies are pulled down with 10, 22, 36 and 52.
        cpu.Put(bodies[i]->*SimBody::ForceAccum, {F32(), F32(), F32(-(10 + i) * (i + 1))});
    }
    // An empty lower body stands for the ground. The rows are appended out of order below, so the
    // solver cannot rely on neighbouring rows belonging together.
    auto row = [&](Ptr<SimBody> upper, Ptr<SimBody> lower, F32 most) {
        return AppendRow(cpu, world.World, {.A = {upper, Up, {}}, .B = {lower, Down, {}}, .Hi = most});
    };
    // AppendRow returns the index of the new row.
    EXPECT_EQ(row(bodies[3], {}, F32(3)), 0);
    EXPECT_EQ(row(bodies[1], bodies[0], Limitless), 1);
    EXPECT_EQ(row(bodies[0], {}, Limitless), 2);
    EXPECT_EQ(row(bodies[2], bodies[1], Limitless), 3);
    SolveWorld(cpu, world.World);

    // The total force on each body. The ground pushes A with 68 and B presses on it with 58, which
    // leaves 10. D needs 52 but gets no more than the 3 its row allows.
    const double carried[] = {10, 22, 36, 3};
    for (int i = 0; i < 4; ++i) {
        EXPECT_NEAR(cpu.Get(bodies[i]->*SimBody::ConstraintForce).z, carried[i], 1e-4) << i;
        // The collected forces are used up by the step, so they do not act again in the next one.
        EXPECT_EQ(cpu.Get(bodies[i]->*SimBody::ForceAccum).z, 0);
    }
    // Islands are counted from 1. D has a row of its own and so an island of its own.
    EXPECT_EQ(cpu.Get(bodies[0]->*SimBody::Island), 1u);
    EXPECT_EQ(cpu.Get(bodies[3]->*SimBody::Island), 2u);
    // Row 2 holds A on the ground and carries the weight of the three bodies: 10 + 22 + 36.
    EXPECT_NEAR(cpu.Get(cpu.Get(world.World->*SimWorld::RowForce) + 2), 68, 1e-4);
    // Each entry is the letter of a body and the slot of the function. Slot 6 is called for all
    // four bodies before slot 7 is called for the first.
    EXPECT_EQ(world.Calls, "A6 B6 C6 D6 A7 B7 C7 D7 ");
}

// The PC program goes over the rows only once, and finds row 2, which connects rows 0 and 1, too late for
// row 1.
TEST(WorldSolve, RowsThatOnlyALaterRowConnectAreSeparateIslands) {
    RigidWorld world;
    Cpu& cpu = world.Machine;
    Ptr<SimBody> b[4];
    for (auto& body : b) body = world.Add(SimBody::Traffic, 1);
    // Row 0 connects bodies 0 and 1, row 1 bodies 2 and 3, and row 2 bodies 1 and 2.
    for (auto [first, second] : {std::pair{0, 1}, {2, 3}, {1, 2}})
        AppendRow(cpu, world.World, {.A = {b[first], Up, {}}, .B = {b[second], Down, {}}, .Hi = Limitless});
    SolveWorld(cpu, world.World);
    const Ptr<i32> group = cpu.Get(world.World->*SimWorld::RowIsland);
    EXPECT_EQ(cpu.Get(group), 1);
    EXPECT_EQ(cpu.Get(group + 1), 2);
    // Row 2 joins the island of row 0 through body 1. Row 1 keeps its number 2 although it shares
    // body 2 with this row.
    EXPECT_EQ(cpu.Get(group + 2), 1);
    // Solving calls none of the recorded functions for Traffic bodies.
    EXPECT_EQ(world.Calls, "");
}

TEST(ConstraintRows, AWorldHasAtMost512Rows) {
    RigidWorld world;
    const Ptr<SimBody> body = world.Add(SimBody::Dynamic, 1);
    // ASSERT ends the test at the first wrong index instead of reporting hundreds of them.
    for (i32 i = 0; i < 512; ++i) ASSERT_EQ(AppendRow(world.Machine, world.World, {.A = {body, Up, {}}}), i);
    // A full world refuses the row with -1 and leaves the count at 512.
    EXPECT_EQ(AppendRow(world.Machine, world.World, {.A = {body, Up, {}}}), -1);
    EXPECT_EQ(world.Machine.Get(world.World->*SimWorld::RowsUsed), 512u);
}

// A and B form one pair, and each case lists the calls that their kinds lead to. Without contacts
// the list ends with A10B, and with an inactive B that call is not made either.
TEST(WorldUpdate, CallsTheFunctionsThatTheKindsOfTheBodiesNeed) {
    struct Case {
        i32 KindA, KindB;
        bool Paired, Contacts;
        const char* Calls;  // see RigidWorld::Calls
        bool IsActiveB = true;
    };
    for (const Case& c :
         {Case{2, 2, false, true, "A5 B5 A8 A9 A10B A11B B12A B8 B9 "},
          Case{2, 1, true, true, "A5 B5 A8 A9 A10B A11B B12A "}, Case{2, 1, false, false, "A5 A8 A9 A10B "},
          Case{2, 4, false, true, "A5 A8 A9 A10B A11B! B12A! "}, Case{2, 3, false, true, "A5 A8 A9 A10B A9 "},
          Case{3, 2, false, true, "B5 A10B B9 B8 B9 "}, Case{0, 6, true, true, ""},
          Case{2, 2, false, true, "A5 B5 A8 A9 ", false}}) {
        // Each case needs a fresh world, as the recorded calls and the contacts would otherwise
        // carry over.
        RigidWorld world;
        Cpu& cpu = world.Machine;
        const Ptr<SimBody> a = world.Add(c.KindA, 1);
        const Ptr<SimBody> b = world.Add(c.KindB, 1);
        cpu.Put(b->*SimBody::Paired, c.Paired);
        cpu.Put(b->*SimBody::Active, c.IsActiveB);
        // The type information (RTTI) from which a cast sees that B is a body.
        const u32 typeInfo = 0x6000;
        // The layout is that of Microsoft C++: the word before the vtable leads to the locator of
        // the class, which holds the address of the class hierarchy at offset 16.
        cpu.W32(RigidWorld::BodyVtable - 4, typeInfo);
        cpu.W32(typeInfo + 16, typeInfo + 32);
        // The hierarchy has one entry. Its array, at typeInfo + 64, leads to the base class
        // descriptor at typeInfo + 80, which names the type.
        cpu.W32(typeInfo + 40, 1);
        cpu.W32(typeInfo + 44, typeInfo + 64);
        cpu.W32(typeInfo + 64, typeInfo + 80);
        cpu.W32(typeInfo + 80, 0x1163A7C);
        // In this field, -1 says that the base is not a virtual one, so a cast needs no further
        // table.
        cpu.W32(typeInfo + 92, ~0u);
        const u32 pairs = cpu.Alloc(4);
        cpu.W32(pairs, b.Address);
        // Only the list of A gets the pair.
        cpu.Put(a->*SimBody::Pairs, {Ptr<Ptr<SimBody>>(pairs), Ptr<Ptr<SimBody>>(pairs + 4), {}});
        // Contacts appear at the moment the collision function is called, as they would from a
        // real one.
        world.OnSlot = [&](u32 slot) {
            if (slot == SimBody::Collide) cpu.Put(ContactBuffer::Count, c.Contacts);
        };
        cpu.Put(ContactBuffer::Normal, Up);
        UpdateWorld(cpu, world.World);
        EXPECT_EQ(world.Calls, c.Calls);
        // For a Traffic body A the normal is turned round.
        EXPECT_EQ(cpu.Get(ContactBuffer::Normal).z, c.KindA == SimBody::Traffic ? -1 : 1);
        // The stack pointer is back where it started, so the arguments of each call were removed
        // exactly once.
        EXPECT_EQ(cpu.esp, RigidWorld::Stack);
    }
}

TEST(World, ForgetsItsPairsAndItsBodies) {
    constexpr u32 resetPairs = 0xE67CA2, deleteWorld = 0xE68118;
    RigidWorld world;
    Cpu& cpu = world.Machine;
    const std::array bodies{world.Add(SimBody::Dynamic, 1), world.Add(SimBody::Traffic, 1)};
    for (const auto body : bodies) {
        // Both bodies get a list with one element, so an emptied list differs from one that was
        // never filled.
        const Ptr<Ptr<SimBody>> pair(cpu.Alloc(4));
        cpu.Put(pair, bodies[0]);
        cpu.Put(body->*SimBody::Pairs, {pair, pair + 1, pair + 1});
        cpu.Put(body->*SimBody::Paired, 1);
    }
    // The address belongs to no body of the world. The routine must search its list, find nothing
    // and return false in the lowest byte.
    cpu.Invoke(Routines::RemoveBody, world.World.Address, {cpu.Alloc(616)});
    EXPECT_EQ(cpu.eax & 0xFF, 0u) << "removed a body that it does not have";
    cpu.Invoke(resetPairs, world.World.Address);
    for (const auto body : bodies) {
        EXPECT_EQ(cpu.Get(body->*SimBody::Pairs).Count(), 0u);
        EXPECT_EQ(cpu.Get(body->*SimBody::Paired), 0);
    }

    // The pointer is cleared first, so that the check below can only succeed if the destructor
    // writes it.
    cpu.Put(world.World->*SimWorld::VtablePointer, 0);
    cpu.Invoke(deleteWorld, world.World.Address, {1});
    EXPECT_EQ(cpu.eax, world.World.Address);
    EXPECT_EQ(cpu.Get(world.World->*SimWorld::VtablePointer), SimWorld::Vtable);
    // An empty list of bodies is an anchor that points to itself in both directions.
    const auto anchor = world.World->*SimWorld::Bodies;
    EXPECT_EQ(cpu.Get(anchor->*BodyNode::Next), anchor);
    EXPECT_EQ(cpu.Get(anchor->*BodyNode::Prev), anchor);
}

TEST(World, StartsEmptyInMemoryThatWasUsedBefore) {
    RigidWorld other;
    Cpu& cpu = other.Machine;
    cpu.Put(Ptr<F32>(0x107F940), F32(0.25));  // the length of a step
    const Ptr<SimWorld> world(cpu.Alloc(140));
    // A field that the constructor forgets would keep 0x55 in each byte and could not pass for
    // zero.
    cpu.Fill(world.Address, 0x55, 140);
    cpu.Invoke(Routines::ConstructWorld, world.Address);
    EXPECT_EQ(cpu.Get(world->*SimWorld::VtablePointer), SimWorld::Vtable);
    // The length of the step is read from the constant above when the world is constructed.
    EXPECT_EQ(cpu.Get(world->*SimWorld::FixedStep), 0.25);
    EXPECT_EQ(cpu.Get(world->*SimWorld::StepRemainder), 0);
    EXPECT_EQ(cpu.Get(world->*SimWorld::RowsUsed), 0u);
    SolveWorld(cpu, world);  // has no bodies
    EXPECT_EQ(other.Calls, "");
}

}  // namespace
}  // namespace Velmora::Exact::X86
