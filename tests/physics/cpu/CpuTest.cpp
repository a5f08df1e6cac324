// Tests of the emulated processor: its memory, flags, number conversions and calls.
#include "physics/runtime/cpu/Cpu.h"

#include <gtest/gtest.h>

#include <limits>

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {
namespace {

// Pages are 4096 bytes long, so a value that starts near the end of one continues in the next, and
// each access must find both pages.
TEST(CpuMemory, ReadsAndWritesValuesAcrossPages) {
    Cpu cpu;
    const u8 bytes[] = {0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77, 0x88};
    // At 0x1FFC the 4-byte read still fits in its page and only the 8-byte reads are split. The
    // next three addresses split both. At 0xFFFFFFFE two bytes lie at the end of the address space
    // and the other six from address 0 on, so addresses must wrap around at 32 bits.
    for (u32 address : {0x1FFCu, 0x1FFDu, 0x1FFEu, 0x1FFFu, 0xFFFFFEu, 0xFFFFFFFEu}) {
        cpu.Map(address, bytes);
        EXPECT_EQ(cpu.R32(address), 0x44332211u);
        EXPECT_EQ(cpu.RI64(address), static_cast<i64>(0x8877665544332211));
        EXPECT_EQ(cpu.Read(address, 8), ByteBuffer(bytes, bytes + 8));
    }
    // The low byte 0xCD goes to the last byte of one page, and the high byte 0xAB to the first
    // byte of the next.
    cpu.W16(0x2FFF, 0xABCD);
    EXPECT_EQ(cpu.R8(0x2FFF), 0xCDu);
    EXPECT_EQ(cpu.R8(0x3000), 0xABu);
}

TEST(CpuMemory, CallsItsHooksForEachAccessAndForFirstReads) {
    Cpu cpu;
    std::vector<std::pair<u32, i32>> reads, writes;
    std::vector<u32> unmapped;
    cpu.SetOnUnmapped([&](u32 a) { unmapped.push_back(a); });
    // This read maps the whole page from 0x5000 on, filled with zeros, so the read at 0x5020 is
    // not reported again. The write to 0x7000 maps its page without a report.
    EXPECT_EQ(cpu.R32(0x5010), 0u);
    cpu.R32(0x5020);
    cpu.W32(0x7000, 7);
    EXPECT_EQ(unmapped, std::vector<u32>{0x5010});
    EXPECT_TRUE(cpu.IsMapped(0x7FFF));
    EXPECT_FALSE(cpu.IsMapped(0x8000));

    cpu.SetOnRead([&](u32 a, i32 size) { reads.emplace_back(a, size); });
    cpu.SetOnWrite([&](u32 a, i32 size) { writes.emplace_back(a, size); });
    EXPECT_EQ(cpu.R32(0x7000), 7u);
    // An 8-byte number is reported as two reads of 4 bytes, the lower address first.
    cpu.RF64(0x7008);
    cpu.W8(0x7001, 1);
    // Accesses through a direct pointer would bypass the hooks, so none is given while they are
    // set.
    EXPECT_EQ(cpu.HostPointer(Ptr<u32>(0x7000), 4), nullptr);
    cpu.SetOnRead(nullptr);
    cpu.SetOnWrite(nullptr);
    // The byte write replaced the second byte of 7, which gives 0x107. The hooks are already
    // removed, so this read is not in the lists.
    EXPECT_EQ(cpu.R32(0x7000), 0x107u);
    EXPECT_EQ(reads, (std::vector<std::pair<u32, i32>>{{0x7000, 4}, {0x7008, 4}, {0x700C, 4}}));
    EXPECT_EQ(writes, (std::vector<std::pair<u32, i32>>{{0x7001, 1}}));

    // A single hook is enough. Whole areas are accessed byte by byte.
    cpu.SetOnUnmapped(nullptr);
    EXPECT_NE(cpu.HostPointer(Ptr<u32>(0x7000), 4), nullptr);
    reads.clear();
    writes.clear();
    cpu.SetOnRead([&](u32 a, i32 size) { reads.emplace_back(a, size); });
    EXPECT_EQ(cpu.Read(0x7000, 2), (ByteBuffer{7, 1}));
    cpu.SetOnRead(nullptr);
    cpu.SetOnWrite([&](u32 a, i32 size) { writes.emplace_back(a, size); });
    // Map and Fill also go through the write hook. Fill takes the address, the value and then the
    // count, so it writes two bytes of 3.
    cpu.Map(0x7000, ByteBuffer{1, 2});
    cpu.Fill(0x7002, 3, 2);
    cpu.SetOnWrite(nullptr);
    EXPECT_EQ(cpu.R32(0x7000), 0x03030201u);
    EXPECT_EQ(reads, (std::vector<std::pair<u32, i32>>{{0x7000, 1}, {0x7001, 1}}));
    EXPECT_EQ(writes, (std::vector<std::pair<u32, i32>>{{0x7000, 1}, {0x7001, 1}, {0x7002, 1}, {0x7003, 1}}));
}

TEST(CpuMemory, CopiesPartsOfABuffer) {
    Cpu cpu;
    const ByteBuffer bytes{1, 2, 3, 4};
    cpu.Map(0x1000, bytes, 1, 2);
    // A count of -1 means everything from the offset to the end of the buffer, here the bytes 3
    // and 4.
    cpu.Map(0x2000, bytes, 2, -1);
    EXPECT_EQ(cpu.Read(0x1000, 4), (ByteBuffer{2, 3, 0, 0}));
    EXPECT_EQ(cpu.Read(0x2000, 4), (ByteBuffer{3, 4, 0, 0}));
    // The first offset lies before the buffer, and the second beyond its end, which is an error
    // even with a count of 0. The last range would end at 5, but the buffer has 4 bytes.
    for (const auto& [offset, count] : {std::pair{-1, 1}, {5, 0}, {2, 3}})
        EXPECT_THROW(cpu.Map(0x1000, bytes, offset, count), IndexException) << offset << " " << count;
    EXPECT_THROW(cpu.Read(0x1000, -1), ArgumentException);
}

TEST(CpuMemory, UsesASuppliedBufferWithoutCopyingIt) {
    Cpu cpu;
    // Weak pointers do not keep the buffers alive. If the processor copied a page and dropped the
    // buffer, the pointer would have expired by the check below.
    std::vector<std::weak_ptr<ByteBuffer>> pages;
    cpu.PageSource = [&](u32 address) {
        const auto page = address < 0x6000 ? std::make_shared<ByteBuffer>(4096, u8{9}) : nullptr;
        if (page)
            page->reserve(8192);  // so that no other page directly follows this one in the computer's memory
        pages.push_back(page);
        return page;
    };
    EXPECT_EQ(cpu.R8(0x4005), 9u);
    cpu.W8(0x4006, 3);
    ASSERT_FALSE(pages[0].expired());
    EXPECT_EQ((*pages[0].lock())[6], 3);
    EXPECT_EQ(cpu.HostPointer(Ptr<u8>(0x4FFF), 2), nullptr);  // The two pages are not contiguous.
    // The source returns null from 0x6000 on, and such a page is filled with zeros.
    EXPECT_EQ(cpu.R8(0x9005), 0u);
    // A supplied buffer must be as long as a page. Address 0xA000 is in a page not used before, so
    // the new source is asked for it.
    cpu.PageSource = [](u32) { return std::make_shared<ByteBuffer>(100); };
    EXPECT_THROW(cpu.R8(0xA000), ArgumentException);
}

TEST(CpuHeap, HasEmptyBlocksUntilTheAddressesEnd) {
    Cpu cpu;
    // This puts a value where the first block will be, to show that Alloc clears the memory it
    // hands out.
    cpu.W32(0x70000010, 7);
    EXPECT_EQ(cpu.Alloc(20), 0x70000000u);
    EXPECT_EQ(cpu.R32(0x70000010), 0u);
    // Blocks start at multiples of 16, so the 20 bytes before took 32. An empty block still takes
    // 16, which gives it an address of its own.
    EXPECT_EQ(cpu.Alloc(0), 0x70000020u);
    const u32 next = cpu.HeapNext;
    EXPECT_EQ(next, 0x70000030u);
    // The end of this block would exceed 32 bits. The failed request must leave HeapNext as it
    // was.
    EXPECT_THROW(cpu.Alloc(0xFFFFFFFF), OutOfMemoryException);
    EXPECT_EQ(cpu.HeapNext, next);
}

TEST(CpuIntegers, SetsFlagsAndDividesAsTheX86) {
    Cpu cpu;
    // 0xFF + 1 is 0x100: the 8-bit result is 0 with a carry. As signed numbers it is -1 + 1, which
    // does not overflow.
    EXPECT_EQ(cpu.Add(0xFF, 1, 8), 0u);
    EXPECT_TRUE(cpu.CF && cpu.ZF && cpu.PF && !cpu.OF && !cpu.SF);
    EXPECT_EQ(cpu.Sub(0x80, 1, 8), 0x7Fu);
    EXPECT_TRUE(cpu.OF && !cpu.CF);
    // 0 - 0xFFFFFFFF - 1 is 0 in 32 bits, but with a borrow. Adding the carry to the operand in 32
    // bits first would give 0 and lose that borrow.
    cpu.CF = true;
    EXPECT_EQ(cpu.Sbb(0, ~0u, 32), 0u);
    EXPECT_TRUE(cpu.CF);
    EXPECT_EQ(cpu.Sar(0x80, 1, 8), 0xC0u);
    // The count is taken modulo 32, so a shift by 32 changes nothing.
    EXPECT_EQ(cpu.Shl(5, 32, 32), 5u);

    struct Case {
        bool Signed;
        u64 Dividend;
        u32 Divisor, Quotient, Remainder;
    };
    // Signed division rounds towards zero, so -7 / 2 is -3 with remainder -1. A zero divisor gives
    // the quotient 0 and the low half of the dividend as remainder. The quotient of -2^63 and -1
    // does not fit, and both results are 0.
    for (const Case& c :
         {Case{false, 17, 5, 3, 2}, Case{false, 17, 0, 0, 17}, Case{true, u64(-7), 2, u32(-3), ~0u},
          Case{true, u64{1} << 63, ~0u, 0, 0}, Case{true, 9, 0, 0, 9}}) {
        cpu.eax = static_cast<u32>(c.Dividend);
        cpu.edx = static_cast<u32>(c.Dividend >> 32);
        c.Signed ? cpu.Idiv1(c.Divisor, 32) : cpu.Div1(c.Divisor, 32);
        EXPECT_EQ(cpu.eax, c.Quotient);
        EXPECT_EQ(cpu.edx, c.Remainder);
    }
    for (const auto& [instruction, text] : {std::pair{&Cpu::Mul1, "mul r/m16"},
                                            {&Cpu::Imul1, "imul r/m16"},
                                            {&Cpu::Div1, "div r/m16"},
                                            {&Cpu::Idiv1, "idiv r/m16"}})
        try {
            (cpu.*instruction)(3, 16);
            // This failure does not end the test, so the remaining instructions are still tried.
            ADD_FAILURE() << text;
        } catch (const NotSupportedException& e) {
            EXPECT_STREQ(e.what(), text);
        }
}

TEST(CpuFloats, ThrowsForStackFaultsAndConvertsOutOfRangeNumbers) {
    Cpu cpu;
    EXPECT_THROW(cpu.FPop(), InvalidOperationException);
    EXPECT_THROW(cpu.SetST(0, 1), InvalidOperationException);
    cpu.FPush(1);
    cpu.FPush(2);
    cpu.FPush(7);
    cpu.Fistp(0x1000, 4);
    EXPECT_EQ(cpu.R32(0x1000), 7u);
    EXPECT_EQ(cpu.ST(0), 2);
    // Bits 11 to 13 hold the number of the top register. It starts at 0 and each push lowers it
    // modulo 8, so two values leave 6.
    EXPECT_EQ(cpu.FStatus() >> 11 & 7, 6u);
    EXPECT_THROW(cpu.ST(2), InvalidOperationException);
    // Six more values fill all eight registers, and the ninth push fails.
    for (int i = 0; i < 6; ++i) cpu.FPush(0);
    EXPECT_THROW(cpu.FPush(0), InvalidOperationException);
    const double infinity = std::numeric_limits<double>::infinity();
    // Halves round to the even neighbour. Of the numbers out of range, 3e9 gives the largest
    // integer, but infinity gives the smallest one, and nan gives 0.
    for (auto [value, integer] : std::initializer_list<std::pair<double, i32>>{{2.5, 2},
                                                                               {3.5, 4},
                                                                               {-2.5, -2},
                                                                               {3e9, 0x7FFFFFFF},
                                                                               {-3e9, i32(0x80000000)},
                                                                               {std::nan(""), 0},
                                                                               {infinity, i32(0x80000000)}}) {
        cpu.FistpValue(0x1000, 4, value);
        EXPECT_EQ(static_cast<i32>(cpu.R32(0x1000)), integer) << value;
    }
}

TEST(CpuFloats, RememberWhereTheFirstInvalidNumberCameFrom) {
    Cpu cpu;
    cpu.ebp = 0x2000;  // Each stack frame has the address of the caller's frame, and a return address.
    cpu.W32(0x2000, 0x3000);
    cpu.W32(0x2004, 0xABC);
    cpu.W32(0x3004, 0x12345);
    const double invalid = std::nan("");
    cpu.FPush(invalid);
    EXPECT_EQ(cpu.FirstBadPc, 0u);  // Recording is off while Pc is 0.
    cpu.Pc = 5;
    cpu.FPush(1);
    EXPECT_EQ(cpu.FirstBadPc, 0u);
    // SetST records too, with Pc 5. The invalid push at Pc 6 must not replace that first record.
    cpu.SetST(0, invalid);
    cpu.Pc = 6;
    cpu.FPush(invalid);
    EXPECT_EQ(cpu.FirstBadPc, 5u);
    EXPECT_EQ(cpu.FirstBadChain, " <- 0xABC <- 0x12345");
    // Setting FirstBadPc to 0 allows a new record. With ebp 0 there are no frames to follow, so
    // the old chain is replaced by an empty one. Infinity counts as invalid like nan.
    cpu.FirstBadPc = 0;
    cpu.ebp = 0;
    cpu.FPush(-1 / 0.0);
    EXPECT_EQ(cpu.FirstBadPc, 6u);
    EXPECT_EQ(cpu.FirstBadChain, "");
}

TEST(CpuCalls, PassesArgumentsToTheMissingCallHandler) {
    Cpu cpu;
    cpu.esp = 0x0FF00000;
    try {
        cpu.Invoke(0x1234, 0);
        FAIL();
    } catch (const MissingCallException& e) {
        EXPECT_EQ(e.Target, 0x1234u);
        EXPECT_STREQ(e.what(), "call to 0x00001234: not recompiled and no helper");
    }
    // The stack pointer is set again, so that the checks below do not depend on how the abandoned
    // call left it.
    cpu.esp = 0x0FF00000;
    // The result tells whether the handler took the call; for 0x1235 it is false, and Invoke
    // throws. Ret(8) removes the return address and both arguments, which brings esp back to its
    // start.
    cpu.OnMissingCall = [](Cpu& callee, u32 target) {
        callee.eax = callee.ecx + callee.Arg(0) * 10 + callee.Arg(1) * 100;
        callee.Ret(8);
        return target == 0x1234;
    };
    // The second argument goes into ecx and the list onto the stack: 7 + 1 * 10 + 2 * 100 is 217.
    cpu.Invoke(0x1234, 7, {1, 2});
    EXPECT_EQ(cpu.eax, 217u);
    EXPECT_EQ(cpu.esp, 0x0FF00000u);
    // The first argument after the target goes into ecx, here 3, and the others onto the stack: 3
    // + 50 + 600.
    EXPECT_EQ(CallAddress<u32>(cpu, From{0x99}, 0x1234, Ptr<void>(3), 5u, 6u), 653u);
    EXPECT_EQ(cpu.esp, 0x0FF00000u);
    EXPECT_THROW(cpu.Invoke(0x1235, 0), MissingCallException);
}

}  // namespace
}  // namespace Velmora::Exact::X86
