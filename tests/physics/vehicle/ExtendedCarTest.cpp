// Tests that the variant of the car that stores its position and velocity in entries behaves like a SimBody.
#include <gtest/gtest.h>

#include <cmath>

#include "physics/runtime/cpu/Cpu.h"
#include "physics/runtime/layout/Routines.h"

namespace Velmora::Exact::X86 {
namespace {

// Runs pairs of routines, one for an ordinary body and one for the car variant, with the same
// input. Both calls must give the same return value and output vector, and afterwards the
// position, previous position and velocity of the two objects must agree bit for bit.
TEST(ExtendedCar, MovesLikeAnOrdinaryBody) {
    constexpr u32 body = 0x10000, car = 0x20000, out = 0x30000, input = 0x30100;
    enum Arguments { None, Vector, Out, OutVector, Number, OutNumber };
    const struct {
        u32 Body, Car;
        Arguments Takes;
    } routines[] = {
        // Give both objects the same position and velocity.
        {Routines::SetPosition, 0xE7ECDB, Vector},
        {Routines::SetPrevPosition, 0xE7ECF9, Vector},
        {Routines::SetLinearVelocity, 0xE7EE07, Vector},

        {Routines::GetPosition, 0xE7EBCD, Out},
        {Routines::GetPrevPosition, 0xE7EC09, Out},
        {Routines::GetLinearVelocity, 0xE7EC45, Out},
        {Routines::CopyPosition, 0xE7EC81, Out},
        {Routines::CopyPrevPosition, 0xE7EC9F, Out},
        {Routines::CopyLinearVelocity, 0xE7ECBD, Out},
        {Routines::PositionPlus, 0xE7ED5B, OutVector},
        {Routines::PositionMinus, 0xE7ED9A, OutVector},
        {Routines::MinusPosition, 0xE7EDBB, OutVector},
        {Routines::Move, 0xE7ED7C, Vector},
        {Routines::Advance, 0xE7EDDC, Number},
        {Routines::Speed, 0xE7EE25, None},
        {Routines::SquaredSpeed, 0xE7EE3E, None},
        {Routines::SpeedAlong, 0xE7EE57, Vector},
        {Routines::VelocityTimes, 0xE7EE75, OutNumber},
        {Routines::TurnVelocity, 0xE7EF11, Vector},  // The argument is a matrix that begins with the vector.
        {Routines::AddVelocity, 0xE7EF2F, Vector},
        {Routines::LimitRise, 0xE7EF4D, Number},
        {Routines::SavePosition, 0xE7ED39, None},
        {Routines::Move, 0xE7ED7C, Vector},
        {Routines::RestorePosition, 0xE7ED17, None},
    };

    Cpu cpu;
    cpu.esp = 0x0FF00000;
    int inputs = 0;
    // The rows work on the same two objects, so their order matters: the setters come first to
    // give both a common state, and the position is saved before a Move and restored after it.
    for (const auto& routine : routines) {
        SCOPED_TRACE(routine.Car);
        // The counter runs on across rows, so each routine gets nine new values between -10 and
        // 10, with mixed signs and the same in every run.
        for (u32 i = 0; i < 9; ++i) cpu.WF32(input + 4 * i, static_cast<float>(10 * std::sin(++inputs)));
        const u32 number = cpu.R32(input);
        auto results = [&](u32 address, u32 object) {
            // Clears what the previous call left, so a routine that returns or writes nothing
            // can't seem to match through old results.
            cpu.FRet = 0;
            cpu.Fill(out, 0, 12);
            switch (routine.Takes) {
                case None: cpu.Invoke(address, object); break;
                case Vector: cpu.Invoke(address, object, {input}); break;
                case Out: cpu.Invoke(address, object, {out}); break;
                case OutVector: cpu.Invoke(address, object, {out, input}); break;
                case Number: cpu.Invoke(address, object, {number}); break;
                case OutNumber: cpu.Invoke(address, object, {out, number}); break;
            }
            return std::pair(cpu.FRet, cpu.Read(out, 12));
        };
        EXPECT_EQ(results(routine.Body, body), results(routine.Car, car));
        // The body stores nine floats in a row, the car one in each 12-byte entry. For i = 3, the
        // previous x, the offsets are 580 and 21868.
        for (u32 i = 0; i < 9; ++i)  // position, previous position, velocity
            EXPECT_EQ(cpu.R32(body + 568 + 4 * i), cpu.R32(car + 21824 + 8 + 12 * i)) << i;
    }
    EXPECT_EQ(cpu.esp, 0x0FF00000u);
}

}  // namespace
}  // namespace Velmora::Exact::X86
