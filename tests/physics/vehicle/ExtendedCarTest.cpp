// A car that keeps its motion in parameter entries answers as a plain body does.
#include <gtest/gtest.h>

#include <cmath>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {
namespace {

TEST(ExtendedCar, AnswersAsABodyDoes) {
    constexpr u32 body = 0x10000, car = 0x20000, out = 0x30000, input = 0x30100;
    enum Arguments { None, Vector, Out, OutVector, Number, OutNumber };
    const struct {
        u32 Body, Car;
        Arguments Takes;
    } routines[] = {
        // These give both their motion.
        {0xE64714, 0xE7ECDB, Vector},    {0xE64732, 0xE7ECF9, Vector},    {0xE64987, 0xE7EE07, Vector},

        {0xE64606, 0xE7EBCD, Out},       {0xE64642, 0xE7EC09, Out},       {0xE6467E, 0xE7EC45, Out},
        {0xE646BA, 0xE7EC81, Out},       {0xE646D8, 0xE7EC9F, Out},       {0xE646F6, 0xE7ECBD, Out},
        {0xE64794, 0xE7ED5B, OutVector}, {0xE64840, 0xE7ED9A, OutVector}, {0xE648A2, 0xE7EDBB, OutVector},
        {0xE647F6, 0xE7ED7C, Vector},    {0xE64904, 0xE7EDDC, Number},    {0xE649A5, 0xE7EE25, None},
        {0xE649BD, 0xE7EE3E, None},      {0xE649D4, 0xE7EE57, Vector},    {0xE64A11, 0xE7EE75, OutNumber},
        {0xE64AD5, 0xE7EF11, Vector},  // a matrix, of which the vector is the first row
        {0xE64B0C, 0xE7EF2F, Vector},    {0xE64B56, 0xE7EF4D, Number},    {0xE64772, 0xE7ED39, None},
        {0xE647F6, 0xE7ED7C, Vector},    {0xE64750, 0xE7ED17, None},
    };

    Cpu cpu;
    cpu.esp = 0x0FF00000;
    int inputs = 0;
    for (const auto& routine : routines) {
        SCOPED_TRACE(routine.Car);
        for (u32 i = 0; i < 9; ++i) cpu.WF32(input + 4 * i, static_cast<float>(10 * std::sin(++inputs)));
        const u32 number = cpu.R32(input);
        auto results = [&](u32 address, u32 object) {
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
        for (u32 i = 0; i < 9; ++i)  // position, previous position, velocity
            EXPECT_EQ(cpu.R32(body + 568 + 4 * i), cpu.R32(car + 21824 + 8 + 12 * i)) << i;
    }
    EXPECT_EQ(cpu.esp, 0x0FF00000u);
}

}  // namespace
}  // namespace Velmora::Exact::X86
