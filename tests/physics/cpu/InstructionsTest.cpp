// Compares the instructions of the emulated processor with recorded tables of their results.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "physics/runtime/cpu/Cpu.h"
#include "tests/support/Recorded.h"

namespace Velmora::Exact::X86 {
namespace {

// Runs an instruction twice, first with all flags clear and then with all flags set. Returns the letters of
// the flags that it sets, a minus for those that it clears, and an equals sign for those that it does not
// change.
std::string FlagsOf(Cpu& cpu, const std::function<void()>& instruction) {
    // The result has one character per flag, in this order.
    constexpr std::pair<char, bool Cpu::*> flags[] = {
        {'C', &Cpu::CF}, {'Z', &Cpu::ZF}, {'S', &Cpu::SF}, {'O', &Cpu::OF}, {'P', &Cpu::PF}};
    const auto run = [&](bool before) {
        for (const auto& [letter, flag] : flags) cpu.*flag = before;
        instruction();
    };
    // A flag that ends the same in both runs was decided by the instruction. One that ends clear
    // here and set in the second run kept its starting value, and its minus becomes an equals
    // sign. As the instruction runs twice, it must set up its own inputs each time.
    run(false);
    std::string text;
    for (const auto& [letter, flag] : flags) text += cpu.*flag ? letter : '-';
    run(true);
    for (std::size_t i = 0; i < std::size(flags); ++i)
        if (cpu.*flags[i].second != (text[i] != '-')) text[i] = '=';
    return text;
}

// An instruction with a fixed second operand. It gets the first one, and returns its result.
struct Column {
    std::string Name;
    // Results of fewer than 64 bits are widened. The second operand is stored inside the function.
    std::function<u64(u64)> Instruction;
};

// Returns a table with a line for each first operand. `bits` is the size of the results.
std::string TableOf(Cpu& cpu, const std::string& title, int bits, const std::vector<u64>& operands,
                    const std::vector<Column>& columns) {
    // A hexadecimal digit stands for 4 bits. A cell has these digits, a space and five flag
    // letters, hence the column width of digits + 6.
    const int digits = bits / 4;
    std::string text = fmt::format("\n{:16}", title);
    for (const Column& column : columns) text += fmt::format("  {:<{}}", column.Name, digits + 6);
    for (const u64 operand : operands) {
        text += fmt::format("\n{:<16X}", operand);
        for (const Column& column : columns) {
            u64 result = 0;
            // This is a statement of its own because the result must be calculated before it is
            // formatted. It is the result of the second run, in which all flags were set at the
            // start.
            const std::string flags = FlagsOf(cpu, [&] { result = column.Instruction(operand); });
            text += fmt::format("  {:0{}X} {}", result, digits, flags);
        }
    }
    return text + '\n';
}

TEST(CpuInstructions, CalculateWithIntegersAsRecorded) {
    Cpu cpu;
    std::string text =
        "Results and flags of each instruction. Lines have the first operand, columns the second one.\n"
        "C carry, Z zero, S sign, O overflow, P even parity, - clear, = not changed\n";
    using Binary = u32 (Cpu::*)(u32, u32, int);
    using Unary = u32 (Cpu::*)(u32, int);
    for (const int bits : {8, 16, 32}) {
        // For 8 bits this is 0x80, and the operands are 0, 1, 3A, 7F, 80 and FF: both sides of the
        // signed and of the unsigned limit.
        const u64 sign = u64{1} << (bits - 1);
        const std::vector<u64> edges = {0, 1, 0x3A, sign - 1, sign, 2 * sign - 1};
        // An instruction must ignore the bits above those of its operands.
        const auto withMore = [bits](u64 operand) {
            // With 8 bits, 0x3A becomes 0xA5A5A53A. With 32 bits the pattern is shifted out
            // completely and the operand stays as it is. The shift needs 64 bits, as shifting a
            // 32-bit number by 32 is undefined.
            return static_cast<u32>(operand | 0xA5A5A5A5ull << bits);
        };
        const auto add = [&](const char* name, const std::vector<Column>& columns) {
            text += TableOf(cpu, fmt::format("{} {}", name, bits), bits, edges, columns);
        };
        const auto addBinary = [&](const char* name, Binary instruction, bool withCarry = false) {
            std::vector<Column> columns;
            // The function is called after this loop has ended, so it must hold a copy of b and
            // not a reference.
            for (const u64 b : edges)
                columns.push_back({fmt::format("{:X}", b), [&, instruction, b, withCarry](u64 a) {
                                       // The carry is set inside the instruction because FlagsOf
                                       // clears it before the first run. Both runs then calculate
                                       // the same, such as 1 + 1 + 1 = 3 for Adc.
                                       if (withCarry) cpu.CF = true;
                                       return (cpu.*instruction)(withMore(a), withMore(b), bits);
                                   }});
            add(name, columns);
        };
        addBinary("Add", &Cpu::Add);
        addBinary("Adc after C", &Cpu::Adc, true);
        addBinary("Sub", &Cpu::Sub);
        addBinary("Sbb after C", &Cpu::Sbb, true);
        addBinary("And", &Cpu::And);
        addBinary("Or", &Cpu::Or);
        addBinary("Xor", &Cpu::Xor);

        std::vector<Column> columns;
        for (const auto& [name, instruction] : {std::pair<const char*, Unary>{"Inc", &Cpu::Inc},
                                                {"Dec", &Cpu::Dec},
                                                {"Neg", &Cpu::Neg},
                                                {"Not", &Cpu::Not}})
            columns.push_back({name, [&, i = instruction](u64 a) { return (cpu.*i)(withMore(a), bits); }});
        add("", columns);
        for (const auto& [name, instruction] :
             {std::pair<const char*, Binary>{"Shl", &Cpu::Shl}, {"Shr", &Cpu::Shr}, {"Sar", &Cpu::Sar}}) {
            // The list still holds the columns of the previous table.
            columns.clear();
            // These counts cover no shift, the last count that still moves a bit within the
            // operand, and counts at or above its size. The x86 uses only the lowest five bits, so
            // 33 shifts by 1. With 32 bits, 31 appears twice.
            for (const int count : {0, 1, 5, bits - 1, bits, 31, 33})
                columns.push_back({fmt::format("by {}", count), [&, i = instruction, count](u64 a) {
                                       return (cpu.*i)(withMore(a), static_cast<u32>(count), bits);
                                   }});
            add(name, columns);
        }
    }

    // These use eax and edx. The first operand and the result have 64 bits if the instruction uses both.
    const auto addWide = [&](const char* name, void (Cpu::*instruction)(u32, int),
                             const std::vector<u64>& operands) {
        std::vector<Column> columns;
        // Read as signed numbers, the last two are -5 and -1. The zero shows what a division by
        // zero leaves in the registers.
        for (const u32 b : {0u, 1u, 2u, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFBu, 0xFFFFFFFFu})
            columns.push_back({fmt::format("{:X}", b), [&, instruction, b](u64 a) {
                                   // The instruction overwrites both registers, so they are loaded
                                   // again for each of the two runs.
                                   cpu.eax = static_cast<u32>(a);
                                   cpu.edx = static_cast<u32>(a >> 32);
                                   (cpu.*instruction)(b, 32);
                                   // After a multiplication this is the whole product. After a
                                   // division the upper 8 digits are the remainder and the lower 8
                                   // the quotient: 17 / 2 gives 0000000100000008.
                                   return u64{cpu.edx} << 32 | cpu.eax;
                               }});
        text += TableOf(cpu, name, 64, operands, columns);
    };
    const std::vector<u64> factors = {0, 1, 0x12345, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
    // Some quotients do not fit in 32 bits, such as 0x100000005 / 1. Divided by 2, the same number
    // gives 0x80000002, which fits only without a sign.
    const std::vector<u64> dividends = {0, 17, 0x1'00000005, u64(-17), u64{1} << 63, ~u64{0}};
    addWide("Mul1", &Cpu::Mul1, factors);
    addWide("Imul1", &Cpu::Imul1, factors);
    addWide("Div1", &Cpu::Div1, dividends);
    addWide("Idiv1", &Cpu::Idiv1, dividends);
    std::vector<Column> columns;
    // This form returns only the low 32 bits of the product, so its table has 32-bit results.
    for (const u64 b : factors)
        columns.push_back({fmt::format("{:X}", b),
                           [&, b](u64 a) { return cpu.Imul(static_cast<u32>(a), static_cast<u32>(b)); }});
    text += TableOf(cpu, "Imul", 32, factors, columns);
    EXPECT_TRUE(Testing::IsAsRecorded("physics/cpu/Integers.txt", text));
}

TEST(CpuInstructions, CalculateWithFloatsAsRecorded) {
    Cpu cpu;
    constexpr u32 place = 0x5000;
    constexpr double infinity = std::numeric_limits<double>::infinity();
    constexpr double nan = std::numeric_limits<double>::quiet_NaN();

    std::string text = "Numbers, stored as integers of 2, 4 and 8 bytes and truncated to 8 bytes\n";
    // The numbers lie around the points where the result changes. 2147483647.4 still rounds to the
    // largest 32-bit integer, and 2147483647.5 goes past it. -2147483648.5 rounds to the even
    // -2147483648, which fits, but -2147483648.6 does not. 65541 is too large for 2 bytes.
    for (const double value : {0.5,          1.5,           2.5,           2.6,      -0.5,
                               -1.5,         -2.5,          -2.6,          65541.0,  2147483647.4,
                               2147483647.5, -2147483648.5, -2147483648.6, 3e9,      0x1.fffffffffffffp62,
                               0x1p63,       -0x1p63,       -1e19,         infinity, -infinity,
                               nan}) {
        text += fmt::format("{:20.13g}", value);
        for (const int size : {2, 4, 8}) {
            // All 8 bytes are cleared first, because a store of 2 or 4 bytes leaves the others
            // alone and all 8 are read back.
            cpu.WF64(place, 0);
            cpu.FistpValue(place, size, value);
            text += fmt::format("  {:0{}X}", static_cast<u64>(cpu.RI64(place)), 2 * size);
        }
        text += fmt::format("  {:016X}\n", static_cast<u64>(Truncated(value)));
    }

    text += "\nThe status word after comparing a number with -1, -0, 0, 1 and nan\n";
    for (const double a : {-infinity, -1.0, 0.0, 1.0, nan}) {
        text += fmt::format("{:4}", a);
        // -0 and 0 are both here because they must compare as equal. A nan is unordered with
        // everything, itself included.
        for (const double b : {-1.0, -0.0, 0.0, 1.0, nan}) {
            cpu.FCom(a, b);
            text += fmt::format("  {:04X}", cpu.FStatus());
        }
        text += '\n';
    }

    text += "\nTwo SSE registers, and what the first one contains after an instruction with the second\n";
    // These values reach the special cases: 3e38 * 2 is too large for a float and becomes
    // infinity, and 0 / 0 is nan.
    const std::array<float, 4> first = {1.5f, -2, 3e38f, 0}, second = {0.1f, 3, 2, 0};
    const auto add = [&](const char* name, const auto& instruction) {
        // Both registers are loaded again for each line, so no instruction sees the result of the
        // one before.
        for (u32 i = 0; i < 4; ++i) {
            cpu.WF32(place + 4 * i, first[i]);
            cpu.WF32(place + 16 + 4 * i, second[i]);
        }
        cpu.LoadXmm(6, place);
        cpu.LoadXmm(7, place + 16);
        instruction();
        cpu.StoreXmm(6, place);
        text += fmt::format("{:11}", name);
        for (u32 i = 0; i < 4; ++i) {
            const float value = cpu.RF32(place + 4 * i);
            // Nine digits are enough to tell any two floats apart. A nan is written without its
            // sign, which may differ between the computers that run the test.
            text += fmt::format("  {:14}", std::isnan(value) ? "nan" : fmt::format("{:.9g}", value));
        }
        text += '\n';
    };
    add("first", [] {});
    add("second", [&] { cpu.CopyXmm(6, 7); });
    add("+", [&] { cpu.XmmOp(6, 7, '+'); });
    add("-", [&] { cpu.XmmOp(6, 7, '-'); });
    add("*", [&] { cpu.XmmOp(6, 7, '*'); });
    add("/", [&] { cpu.XmmOp(6, 7, '/'); });
    // Each two bits choose an element, from the lowest bits up: 0 and 3 of the first register,
    // then 1 and 2 of the second. The result is 1.5, 0, 3, 2.
    add("shuffle 9C", [&] { cpu.Shufps(6, 7, 0x9C); });
    // The register is both source and target here, so all elements must be read before any is
    // written.
    add("reverse", [&] { cpu.Shufps(6, 6, 0x1B); });
    EXPECT_TRUE(Testing::IsAsRecorded("physics/cpu/Floats.txt", text));
}

TEST(CpuInstructions, MoveAndFillMemoryAsRecorded) {
    std::string text =
        "Memory after Movs from its 9th byte to its 10th one, and after Stos to its 9th one.\n"
        "ecx is 3. Lines have the size of an element in bytes, columns the change of the registers.\n\n"
        "                              memory                esi  edi  ecx\n";
    for (const bool moves : {true, false})
        for (const int size : {1, 2, 4})
            for (const bool isBackward : {false, true})
                for (const bool repeats : {false, true}) {
                    constexpr u32 start = 0x4FF8, esi = start + 8;  // across the end of a page
                    // The target of Movs starts one byte after its source. Repeating forward with
                    // size 1 therefore copies the same letter on and on: the three bytes after the
                    // "i" all become "i".
                    const u32 edi = moves ? start + 9 : start + 8;
                    Cpu cpu;
                    for (u32 i = 0; i < 20; ++i) cpu.W8(start + i, 'a' + i);
                    // In memory this is the text 1234, of which Stos writes the first 1, 2 or 4
                    // characters per element.
                    cpu.eax = 0x34333231;
                    // Without the repeat prefix, only one element is moved and ecx keeps its 3.
                    // With it, ecx counts down to 0 and esi and edi move by three elements, for
                    // example by -12 for size 4 backward.
                    cpu.ecx = 3;
                    cpu.esi = esi;
                    cpu.edi = edi;
                    cpu.DF = isBackward;
                    moves ? cpu.Movs(size, repeats) : cpu.Stos(size, repeats);
                    const ByteBuffer memory = cpu.Read(start, 20);
                    text += fmt::format("{} {} {:8} {:6}  {}  {:3}  {:3}  {:3}\n", moves ? "Movs" : "Stos",
                                        size, isBackward ? "backward" : "forward", repeats ? "repeat" : "",
                                        std::string(memory.begin(), memory.end()),
                                        static_cast<i32>(cpu.esi - esi), static_cast<i32>(cpu.edi - edi),
                                        static_cast<i32>(cpu.ecx - 3));
                }
    EXPECT_TRUE(Testing::IsAsRecorded("physics/cpu/StringInstructions.txt", text));
}

}  // namespace
}  // namespace Velmora::Exact::X86
