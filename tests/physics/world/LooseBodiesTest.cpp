// Compares how loose bodies fall onto each other with recorded results, after single changes of their
// settings.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <functional>

#include "physics/runtime/layout/Routines.h"
#include "physics/runtime/layout/SimWorld.h"
#include "tests/physics/car/TestDrive.h"
#include "tests/support/Recorded.h"

namespace Velmora::Exact::X86 {
namespace {

// Two crates on the same ground as the car. The upper one falls onto the lower one.
class Crates {
  public:
    // The template is loaded and the vtable is written before the first body is added, because Add
    // stores the address of that table. The upper crate starts 1.5 higher, a little to the side,
    // moving and turning, so that it hits the lower one off centre.
    Crates() {
        _physics.LoadAiTemplate(Images().AiBody);
        PutVtable();
        Lower = Add(300, {20, 0, 0});
        Upper = Add(100, {20.3f, 0.4f, 1.5f});
        Put(Upper, SimBody::LinearVelocity, {F32(1.5), F32(-1), F32(-2)});
        Put(Upper, SimBody::AngularVelocity, {F32(0.5), F32(1), F32(-0.3)});
        // A list with one entry, whose end and capacity are both one past it. The pair is listed
        // with the upper crate alone, and the lower one is just marked as paired.
        const Ptr<Ptr<SimBody>> pair(_cpu.Alloc(4));
        _cpu.Put(pair, Lower);
        Put(Upper, SimBody::Pairs, {pair, pair + 1, pair + 1});
        Put(Lower, SimBody::Paired, 1);
    }

    // T is deduced from the field alone, because type_identity_t keeps the value out of the
    // deduction. Calls can therefore pass a plain 1 or a list in braces, which is converted to the
    // field's type.
    template <class T>
    void Put(Ptr<SimBody> body, Field<SimBody, T> field, const std::type_identity_t<T>& value) {
        _cpu.Put(body->*field, value);
    }

    // Turns a crate into a ball.
    void MakeRound(Ptr<SimBody> body) {
        // Changes the first shape of the body, which is the one it collides with as a ball from
        // then on. This must happen before the first step to apply to the whole fall.
        const auto shape = _cpu.Get(_cpu.Get(body->*SimBody::Shapes).Begin);
        _cpu.Put(shape->*SimShape::Kind, SimShape::ShapeKind::Sphere);
        _cpu.Put(shape->*SimShape::Radius, F32(0.5));
    }

    // Advances the world as the PC program does: by times that are no multiples of its steps.
    void Advance(int frames) {
        for (int i = 0; i < frames; ++i) {
            // The argument is passed as the bits of a float, not as a rounded integer.
            const u32 arguments[] = {std::bit_cast<u32>(0.016f)};
            _physics.Invoke(0xE67DD7, _physics.World, arguments);
            // Both bodies are hashed after each frame, and the hash is never reset. A difference
            // in a single frame thus shows in all later hashes, even if the crates end up in the
            // same place.
            for (const Ptr<SimBody> body : {Upper, Lower}) Hash.Add(_cpu, body.Address, 616);
            Hash.Add(_cpu, _physics.World + SimWorld::Dt.Offset, 8);  // the length of the last step
        }
    }

    std::string PlaceOf(Ptr<SimBody> body) {
        const Vec3 p = _cpu.Get(body->*SimBody::Position);
        // The last number is the z component of the body's own z axis: 1 for a crate that stands
        // upright, 0 for one that lies on its side, and -1 for one that is upside down.
        return fmt::format("{:7.3f} {:7.3f} {:7.3f} {:6.3f}", double{p.x}, double{p.y}, double{p.z},
                           double{_cpu.Get(body->*SimBody::Rotation).m[2][2]});
    }

    Ptr<SimBody> Upper, Lower;
    StateHash Hash;

  private:
    // The vtable of bodies that have a weight.
    static constexpr u32 Vtable = 0x10E8504;

    void PutVtable() {
        // Copies the table of the ordinary bodies together with the word in front of it, 44 words
        // in all, then replaces two entries. The other calls of a crate thus go to the same
        // routines as before.
        _cpu.Map(Vtable - 4, _cpu.Read(SimBody::Vtable - 4, 4 * 44));
        for (const auto& [slot, routine] : {std::pair{SimBody::BeginStep, Routines::SetForces},
                                            {SimBody::Integrate, Routines::MoveWhenAwake}})
            _cpu.W32(Vtable + 4 * slot, routine);
    }

    // The crates have the hull of the car and start without rotation. AddAiBody builds the body
    // first, and the vtable and kind are set afterwards, so that they replace what it wrote.
    Ptr<SimBody> Add(float mass, const std::array<float, 3>& place) {
        const Demo::Hull hull = Demo::MakeCarHull();
        const std::array<float, 9> rotation{1, 0, 0, 0, 1, 0, 0, 0, 1};
        const Ptr<SimBody> body(_physics.AddAiBody(mass, hull.Vertices, hull.Triangles, place, rotation,
                                                   std::array{0.0f, 0.0f, 0.0f}, true));
        Put(body, SimBody::VtablePointer, Vtable);
        Put(body, SimBody::Kind, SimBody::Dynamic);
        return body;
    }

    // The order of these three members matters: each reference is taken from the member before it,
    // and members are initialised in the order of their declaration.
    TestDrive _drive;
    CarPhysics& _physics = _drive.Car;
    Cpu& _cpu = _physics.Machine();
};

// All values are written even if their flags are off, so the three changes that use this differ in
// nothing but the flags. The direction has length 1, as 0.36 + 0.64 = 1.
void PutFriction(Crates& crates, bool hasDirection, bool hasSecond) {
    crates.Put(crates.Upper, SimBody::HasFriction, 1);
    crates.Put(crates.Upper, SimBody::Friction, F32(0.4));
    crates.Put(crates.Upper, SimBody::HasFrictionDirection, hasDirection);
    crates.Put(crates.Upper, SimBody::FrictionDirection, {F32(0.6), F32(0.8), F32()});
    crates.Put(crates.Upper, SimBody::HasSecondFriction, hasSecond);
    crates.Put(crates.Upper, SimBody::SecondFriction, F32(0.2));
}

TEST(LooseBodies, FallAsRecorded) {
    struct Change {
        const char* Name;
        std::function<void(Crates&)> Apply;
    };
    // The first entry changes nothing and serves as the baseline for the others. The names and
    // their order are part of the recorded text, so adding, renaming or moving an entry changes
    // the record.
    const Change changes[] = {
        {"nothing", [](Crates&) {}},
        {"bounces off the ground",
         [](Crates& c) {
             c.Put(c.Upper, SimBody::Bounces, 1);
             c.Put(c.Upper, SimBody::Restitution, F32(0.8));
         }},
        {"bounces off bodies, too",
         [](Crates& c) {
             c.Put(c.Upper, SimBody::Bounces, 1);
             c.Put(c.Upper, SimBody::BouncesOffBodies, 1);
             c.Put(c.Upper, SimBody::BounceSpeedMin, F32(3));
         }},
        {"both bounce off bodies",
         [](Crates& c) {
             // Both crates get the flags here, whereas the change before sets them for the upper
             // one alone.
             for (const auto body : {c.Upper, c.Lower}) {
                 c.Put(body, SimBody::Bounces, 1);
                 c.Put(body, SimBody::BouncesOffBodies, 1);
             }
         }},
        {"friction", [](Crates& c) { PutFriction(c, false, false); }},
        {"friction in one direction", [](Crates& c) { PutFriction(c, true, false); }},
        {"friction in two directions", [](Crates& c) { PutFriction(c, true, true); }},
        {"friction at rest",
         [](Crates& c) {
             c.Put(c.Lower, SimBody::HasFriction, 1);
             c.Put(c.Lower, SimBody::Friction, F32(0.4));
         }},
        {"upward friction",
         [](Crates& c) {
             // This call has to come first, because it writes a horizontal direction, which the
             // next line replaces by one along the ground's normal.
             PutFriction(c, true, true);
             c.Put(c.Upper, SimBody::FrictionDirection, {F32(), F32(), F32(1)});
         }},
        {"soft contacts", [](Crates& c) { c.Put(c.Upper, SimBody::ContactSoftness, F32(0.01)); }},
        {"fast correction",
         [](Crates& c) {
             c.Put(c.Upper, SimBody::CorrectionRate, F32(0.5));
             c.Put(c.Upper, SimBody::CorrectionSpeedMax, F32(10));
         }},
        {"half the forces", [](Crates& c) { c.Put(c.Upper, SimBody::ForceScale, F32(0.5)); }},
        {"does not push the other one", [](Crates& c) { c.Put(c.Upper, SimBody::RespondsAlone, 1); }},
        {"ignores the other one", [](Crates& c) { c.Put(c.Upper, SimBody::NoResponse, 1); }},
        {"is a sensor", [](Crates& c) { c.Put(c.Lower, SimBody::Kind, SimBody::Sensor); }},
        {"hits traffic", [](Crates& c) { c.Put(c.Lower, SimBody::Kind, SimBody::Traffic); }},
        {"is traffic", [](Crates& c) { c.Put(c.Upper, SimBody::Kind, SimBody::Traffic); }},
        {"cannot be pushed upwards",
         [](Crates& c) {
             // The factor for z is 0 and the others are 1, so just the vertical part differs from
             // the baseline.
             c.Put(c.Upper, SimBody::LinearFactors, {F32(1), F32(1), F32()});
         }},
        {"cannot be turned", [](Crates& c) { c.Put(c.Upper, SimBody::AngularFactors, {}); }},
        {"slow", [](Crates& c) { c.Put(c.Upper, SimBody::MaxSpeed, F32(1)); }},
        {"turns slowly", [](Crates& c) { c.Put(c.Upper, SimBody::MaxAngularSpeed, F32(0.2)); }},
        {"gravity",
         [](Crates& c) {
             c.Put(c.Upper, SimBody::Gravity, {F32(), F32(), F32(-0.1)});
         }},
        {"ball on crate", [](Crates& c) { c.MakeRound(c.Upper); }},
        {"crate on ball", [](Crates& c) { c.MakeRound(c.Lower); }},
        {"falls out of the world",
         [](Crates& c) {
             // The crate starts far to the side and far below the ground, but keeps its speed and
             // its entry in the list of pairs.
             c.Put(c.Upper, SimBody::Position, {F32(900), F32(), F32(-999)});
         }},
    };
    std::string text = "            upper crate              lower crate              hash\n";
    for (const Change& change : changes) {
        // Each change gets a new world, so no change can affect the next, and the hash starts
        // afresh.
        Crates crates;
        change.Apply(crates);
        text += change.Name + std::string("\n");
        for (int i = 1; i <= 3; ++i) {
            // Thirty frames of 0.016 s are 0.48 s. The same world goes on each time, so the three
            // lines show 0.48, 0.96 and 1.44 s.
            crates.Advance(30);
            text += fmt::format("{:6.2f}  {}  {}  {:016X}\n", 0.48 * i, crates.PlaceOf(crates.Upper),
                                crates.PlaceOf(crates.Lower), crates.Hash.Value());
        }
    }
    // The whole table is compared at once, after all changes have run, so one difference does not
    // hide the results of the others.
    EXPECT_TRUE(Testing::IsAsRecorded("physics/world/LooseBodies.txt", text));
}

}  // namespace
}  // namespace Velmora::Exact::X86
