// The PC compiler's run-time routines that get their arguments in registers.
#include <gtest/gtest.h>

#include <tuple>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {
namespace {

// Calls two run-time routines by address and checks the registers they leave: a left shift of the
// 64-bit value in edx:eax, and a stack reservation of eax bytes.
TEST(RuntimeSupport, ShiftsLeftByAtLeast32Bits) {
    Cpu cpu;
    auto shifted = [&](u32 count) {
        cpu.esp = 0xFF00;
        cpu.edx = 0x12345678;
        cpu.eax = 0x9ABCDEF1;
        cpu.ecx = 0x100 + count;  // only the lowest byte counts
        cpu.Call(0xD5BD80);
        EXPECT_EQ(cpu.esp, 0xFF04u);
        return u64{cpu.edx} << 32 | cpu.eax;
    };
    EXPECT_EQ(shifted(32), 0x9ABCDEF1'00000000u);
    // The low half moves up by 32 bits and then by 4, which drops its top digit 9.
    EXPECT_EQ(shifted(36), 0xABCDEF10'00000000u);
    EXPECT_EQ(shifted(63), 0x80000000'00000000u);
    EXPECT_EQ(shifted(64), 0u);
    EXPECT_THROW(shifted(31), NotSupportedException);
}

TEST(RuntimeSupport, ReservesStackUpToAnAlignedAddress) {
    Cpu cpu;
    // Third case: 0xFF08 + 4 for the return address - 40 = 0xFEE4, rounded down to a multiple of
    // 16: 0xFEE0.
    for (const auto& [before, size, after] :
         {std::tuple{0xFF00u, 16u, 0xFEF0u}, {0xFF00u, 1u, 0xFF00u}, {0xFF08u, 40u, 0xFEE0u}}) {
        cpu.esp = before;
        cpu.eax = size;
        cpu.ecx = 7;
        cpu.Call(0xD5BC50);
        EXPECT_EQ(cpu.esp, after) << size;
        EXPECT_EQ(cpu.ecx, 7u);
    }
}

}  // namespace
}  // namespace Velmora::Exact::X86
