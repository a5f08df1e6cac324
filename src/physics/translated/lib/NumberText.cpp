#include "physics/translated/lib/NumberText.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 IsSpace = 0x1062624, IsDigit = 0x10625FC, TextOfNumber = 0x1062618, TextToDouble = 0x1062608,
              ErrorNumber = 0x106260C, FormatWide = 0x1062380;
constexpr i32 RangeError = 34;

// Calls one of the C library's character tests, such as iswspace. As in the PC code, the character is only in
// the lower half of the argument; the upper half is left over from the text's address.
bool TestCharacter(Cpu& cpu, From from, u32 test, Ptr<u16> position) {
    return CallImport<u32>(cpu, from, test, Ptr<void>(),
                           (position.Address & 0xFFFF0000) | cpu.Get(position)) != 0;
}

// Appends a digit to a number. Returns false if that does not make the number larger, because it no longer
// fits into 32 bits. As on the PC, this test misses some numbers that are too large.
bool AppendDigit(u32& value, u32 base, u32 digit) {
    const u32 next = value * base + digit;
    if (value != 0 && next <= value) return false;
    value = next;
    return true;
}

// The value of a hexadecimal digit, or 16 for any other character.
u32 HexDigit(u16 c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return 16;
}

// ParseHexadecimal, ParseOctal and ParseDecimal parse the digits after a sign and prefix. They return the end
// of the number, or null.
Ptr<u16> ParseHexadecimal(Cpu& cpu, Ptr<u16> position, u32& value) {
    const Ptr<u16> first = position;
    for (u32 digit; (digit = HexDigit(cpu.Get(position))) < 16; ++position)
        if (!AppendDigit(value, 16, digit)) return {};
    return position == first ? Ptr<u16>() : position;
}

Ptr<u16> ParseOctal(Cpu& cpu, Ptr<u16> position, u32& value) {
    for (u16 c; (c = cpu.Get(position)) >= '0' && c <= '7'; ++position)
        if (!AppendDigit(value, 8, c - '0')) return {};
    return position;
}

Ptr<u16> ParseDecimal(Cpu& cpu, Ptr<u16> position, u32& value) {
    const Ptr<u16> first = position;
    while (true) {
        const u16 c = cpu.Get(position);
        if (c == '.') {
            // Skip the fraction, and everything else up to the next white space.
            while (cpu.Get(position) && !TestCharacter(cpu, From{0xD6676E}, IsSpace, position)) ++position;
            return position;
        }
        if (!TestCharacter(cpu, From{0xD66792}, IsDigit, position))
            return position == first ? Ptr<u16>() : position;
        if (!AppendDigit(value, 10, c - '0')) return {};
        ++position;
    }
}

}  // namespace

Ptr<u16> SkipWhiteSpace(Cpu& cpu, Ptr<u16> text) {
    while (text && cpu.Get(text) && TestCharacter(cpu, From{0xD658DC}, IsSpace, text)) ++text;
    return text;
}
ROUTINE(00D658DC, Cdecl, SkipWhiteSpace)

Ptr<u16> SkipRequiredSpace(Cpu& cpu, Ptr<u16> text) {
    if (!text || !TestCharacter(cpu, From{0xD65930}, IsSpace, text)) return {};
    do ++text;
    while (cpu.Get(text) && TestCharacter(cpu, From{0xD65964}, IsSpace, text));
    return text;
}
ROUTINE(00D65916, Cdecl, SkipRequiredSpace)

Ptr<u16> ParseInteger(Cpu& cpu, Ptr<u16> text, Ptr<u8> negative, Ptr<u32> magnitude) {
    Ptr<u16> position = SkipWhiteSpace(cpu, text);
    if (!cpu.Get(position)) return {};
    if (cpu.Get(position) == '+' && !cpu.Get(++position)) return {};
    const bool minus = cpu.Get(position) == '-';
    cpu.Put(negative, minus);
    if (minus && !cpu.Get(++position)) return {};

    u32 value = 0;
    if (cpu.Get(position) != '0')
        position = ParseDecimal(cpu, position, value);
    else if (cpu.Get(position + 1) == 'x')
        position = ParseHexadecimal(cpu, position + 2, value);
    else
        position = ParseOctal(cpu, position + 1, value);
    if (position) cpu.Put(magnitude, value);
    return position;
}
ROUTINE(00D66607, Cdecl, ParseInteger)

Ptr<u16> ParseDouble(Cpu& cpu, Ptr<u16> text, Ptr<double> out) {
    StackFrame frame(cpu, From{0xD660B8});
    const auto endAddress = frame.Local<Ptr<u16>>();
    const auto value = CallImport<double>(cpu, From{0xD660CB}, TextToDouble, Ptr<void>(), text, endAddress);
    Ptr<u16> end = cpu.Get(endAddress);
    if (end == text) end = {};
    if (end && value == 0 &&
        cpu.Get(CallImport<Ptr<i32>>(cpu, From{0xD660EA}, ErrorNumber, Ptr<void>())) == RangeError)
        end = {};
    if (end) cpu.Put(out, value);
    frame.Leave();
    return end;
}
ROUTINE(00D660B8, Cdecl, ParseDouble)

Ptr<WideString> FormatInteger(Cpu& cpu, Ptr<WideString> out, u32 value) {
    StackFrame frame(cpu, From{0xD65DC3});
    const auto buffer = frame.Local<u32>(6).As<u16>();
    const auto error =
        CallImport<u32>(cpu, From{0xD65DDA}, TextOfNumber, Ptr<void>(), value, buffer, u32{12}, u32{10});
    // The buffer is on the stack, so the string gets its own copy of the text.
    if (error)
        cpu.Put(out, {});
    else
        ConstructFromCopy(cpu, out, buffer);
    frame.Leave();
    return out;
}
ROUTINE(00D65DC3, Cdecl, FormatInteger)

Ptr<WideString> FormatText(Cpu& cpu, Ptr<WideString> out, Ptr<u16> format, Ptr<void> arguments) {
    constexpr u32 longest = 1024;
    StackFrame frame(cpu, From{0xD691CC});
    const auto buffer = frame.Local<u32>((longest + 2) / 2).As<u16>();
    CallImport(cpu, From{0xD691F3}, FormatWide, Ptr<void>(), buffer, longest, format, arguments);
    cpu.Put(buffer + longest, 0);
    ConstructFromCopy(cpu, out, buffer);
    frame.Leave();
    return out;
}

// FormatText for the PC program: the arguments follow the format on the stack.
void Cpu::F_00D691CC() {
    eax = FormatText(*this, Ptr<WideString>(Arg(0)), Ptr<u16>(Arg(1)), Ptr<void>(esp + 12)).Address;
    Ret(0);
}

}  // namespace Velmora::Exact::X86
