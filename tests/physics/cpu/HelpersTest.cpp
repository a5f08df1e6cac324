// Tests the C++ functions that replace routines of the PC program's run-time library and of system libraries.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <limits>
#include <map>

#include "physics/runtime/cpu/Routine.h"
#include "tests/support/Recorded.h"

namespace Velmora::Exact::X86 {
namespace {

// Calls a function with an object, two overlapping memory areas and a length, and describes everything that
// it changes. Before the call, each word of the memory contains a quarter of its address plus 1.
std::string EffectsOf(const std::function<void(Cpu&)>& call, double x87 = -2.75) {
    // The areas share 8 of their 12 bytes. If a function copies from the second argument to the
    // first, the target starts 4 bytes above the source, and a plain forward copy would overwrite
    // bytes before reading them.
    constexpr u32 object = 0x1100, area = 0x1200, overlapping = 0x11FC, length = 12, end = 0x1300,
                  stack = 0xFF00;
    Cpu cpu;
    // Every word differs from the others, for example 0x441 at 0x1100, so a copied word shows
    // where it came from.
    for (u32 address = object; address < end; address += 4) cpu.W32(address, address / 4 + 1);
    cpu.eax = 0x20;
    cpu.ecx = object;
    cpu.esp = stack;
    cpu.TickCount = 77;
    cpu.FPush(7);
    cpu.FPush(x87);
    cpu.Put(Ptr<std::array<u32, 4>>(stack),
            {0, area, overlapping, length});  // The first word is the return address.
    try {
        call(cpu);
    } catch (const MissingCallException&) {
        return "missing";
    }

    // 4 means that only the return address was removed, and 16 that the function also removed its
    // three arguments.
    std::string text = fmt::format("pops {}", static_cast<i32>(cpu.esp - stack));
    // Only differences from the start are listed. A function that returns 0x20 in eax looks as if
    // it had left eax alone.
    if (cpu.eax != 0x20) text += fmt::format(", eax = {:X}", cpu.eax);
    if (cpu.edx != 0) text += fmt::format(", edx = {:X}", cpu.edx);
    // The top value is also read when the depth has changed, so a function must leave at least one
    // value on the x87 stack.
    if (cpu.FDepth() != 2 || cpu.ST(0) != x87)
        text += fmt::format(", {} x87 values with {:.6g} on top", cpu.FDepth(), cpu.ST(0));
    if (cpu.HeapNext != 0x70000000) text += fmt::format(", heap up to {:X}", cpu.HeapNext);
    // Only the words from 0x1100 up to 0x1300 are compared. Writes to the stack or into heap
    // blocks do not appear in the text.
    for (u32 address = object; address < end; address += 4)
        if (cpu.R32(address) != address / 4 + 1)
            text += fmt::format(", [{:X}] = {:X}", address, cpu.R32(address));
    return text;
}

TEST(CpuHelpers, HaveTheRecordedEffects) {
    std::string text = "Effects of the helpers on registers and memory, by their addresses\n";
    for (const u32 address :
         {0x40A9E1u, 0x40C245u, 0x448351u, 0x45710Du, 0x4A4B4Cu, 0x4A4BCBu, 0x4B5A89u, 0x4B5AB5u,
          0x4B5B34u, 0x5B8620u, 0xD467ECu, 0xD5B99Au, 0xD5BAA0u, 0xD5BAB2u, 0xD5BAC0u, 0xD5BB50u,
          0xD5BB80u, 0xD5BBB6u, 0xD5BC2Cu, 0xD5BE74u, 0xD5BE7Au, 0xD6C72Cu, 0xD6C754u, 0x1045446u})
        text += fmt::format("{:7X}  {}\n", address, EffectsOf([address](Cpu& cpu) { cpu.Call(address); }));
    // The usual top value of -2.75 has no real root, so this one gets 6.25, whose root is exactly
    // 2.5.
    constexpr u32 squareRoot = 0xD5BCBE;
    text += fmt::format("{:7X}  {}\n", squareRoot, EffectsOf([](Cpu& cpu) { cpu.Call(squareRoot); }, 6.25));

    text += "\nEffects of the functions that the PC program imports\n";
    // The map sorts the imports by slot, which keeps the order of the lines the same whatever the
    // order of ImportNames. Both calls of it must refer to the same container, or the two
    // iterators would not match.
    for (const auto& [slot, name] : std::map(Cpu::ImportNames().begin(), Cpu::ImportNames().end()))
        text += fmt::format("{:X}  {}: {}\n", slot, name,
                            EffectsOf([slot = slot](Cpu& cpu) { cpu.CallImport(slot); }));
    EXPECT_TRUE(Testing::IsAsRecorded("physics/cpu/Helpers.txt", text));
}

TEST(CpuHelpers, RecogniseNumbersThatAreNotFinite) {
    Cpu cpu;
    cpu.esp = 0xFF00;
    // The object pointer is null, and the number is passed on the stack as a double.
    const auto test = [&](u32 slot, double value) {
        return CallImport<u32>(cpu, From{0}, slot, Ptr<void>(), value);
    };
    constexpr double infinity = std::numeric_limits<double>::infinity();
    // Infinity is neither nan nor finite, so neither function is just the opposite of the other.
    for (const auto& [value, isNan, isFinite] :
         {std::tuple{1.5, 0u, 1u}, {-infinity, 0u, 0u}, {std::nan(""), 1u, 0u}}) {
        EXPECT_EQ(test(0x1062350, value), isNan) << value;
        EXPECT_EQ(test(0x1062374, value), isFinite) << value;
    }
}

// The type information is stored as the PC program's compiler did.
TEST(CpuHelpers, CastObjectsToTheirBaseClasses) {
    constexpr u32 object = 0x1010, vtable = 0x2004, locator = 0x3000, hierarchy = 0x4000, bases = 0x5000,
                  firstBase = 0x6000, secondBase = 0x6100, virtualBase = 0x6200;
    constexpr u32 firstType = 0x7000, secondType = 0x7100, virtualType = 0x7200, otherType = 0x7300;
    Cpu cpu;
    cpu.W32(object, vtable);
    // The word before the vtable points to the locator, which leads to the class hierarchy and its
    // list of three base classes.
    cpu.W32(vtable - 4, locator);
    cpu.W32(locator + 4, 16);  // The vtable pointer is at this offset in the complete object.
    cpu.W32(locator + 16, hierarchy);
    cpu.W32(hierarchy + 8, 3);
    cpu.W32(hierarchy + 12, bases);
    u32 next = bases;
    // Each description has its type at 0, its offset in the complete object at 8, and at 12 a
    // value of -1 unless the base is virtual.
    for (const auto& [base, type, offset, virtualOffset] : {std::tuple{firstBase, firstType, 0u, ~0u},
                                                            {secondBase, secondType, 40u, ~0u},
                                                            {virtualBase, virtualType, 0u, 4u}}) {
        cpu.W32(next, base);
        next += 4;
        cpu.W32(base, type);
        cpu.W32(base + 8, offset);
        cpu.W32(base + 12, virtualOffset);
    }
    const auto cast = [&](u32 from, u32 type) {
        cpu.esp = 0xFF00;
        cpu.Invoke(0xD5BACC, 0, {from, 0, 0, type, 0});
        EXPECT_EQ(cpu.esp, 0xFF00u - 20);  // The caller removes the arguments.
        return cpu.eax;
    };
    // The complete object starts at 0x1010 - 16 = 0x1000. The second base is 40 bytes further, at
    // 0x1028.
    EXPECT_EQ(cast(object, firstType), 0x1000u);
    EXPECT_EQ(cast(object, secondType), 0x1028u);
    // A type that is not in the list gives 0, and so does a null object, whose vtable must not be
    // read.
    EXPECT_EQ(cast(object, otherType), 0u);
    EXPECT_EQ(cast(0, firstType), 0u);
    // This type is in the list, but its base is virtual, which the function refuses instead of
    // returning an address.
    EXPECT_THROW(cast(object, virtualType), NotSupportedException);
}

}  // namespace
}  // namespace Velmora::Exact::X86
