#include "physics/translated/lib/NumberText.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 IsSpace = 0x1062624, IsDigit = 0x10625FC, TextOfNumber = 0x1062618, TextToDouble = 0x1062608,
              ErrorNumber = 0x106260C, FormatWide = 0x1062380;
constexpr i32 RangeError = 34;

// The PC code loads only the low half of the register that held the text's address.
bool Is(Cpu& cpu, From from, u32 test, Ptr<u16> at) {
    return CallImport<u32>(cpu, from, test, Ptr<void>(), (at.Address & 0xFFFF0000) | cpu.Get(at)) != 0;
}

// Adds a digit; false when the sum shows that it has wrapped around.
bool Append(u32& value, u32 base, u32 digit) {
    const u32 next = value * base + digit;
    if (value != 0 && next <= value) return false;
    value = next;
    return true;
}

// 16 for a character that is no hexadecimal digit.
u32 HexDigit(u16 c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return 16;
}

// What stands in front of the digits is gone. Gives the end, or null.
Ptr<u16> ParseHexadecimal(Cpu& cpu, Ptr<u16> at, u32& value) {
    const Ptr<u16> first = at;
    for (u32 digit; (digit = HexDigit(cpu.Get(at))) < 16; ++at)
        if (!Append(value, 16, digit)) return {};
    return at == first ? Ptr<u16>() : at;
}

Ptr<u16> ParseOctal(Cpu& cpu, Ptr<u16> at, u32& value) {
    for (u16 c; (c = cpu.Get(at)) >= '0' && c <= '7'; ++at)
        if (!Append(value, 8, c - '0')) return {};
    return at;
}

Ptr<u16> ParseDecimal(Cpu& cpu, Ptr<u16> at, u32& value) {
    const Ptr<u16> first = at;
    while (true) {
        const u16 c = cpu.Get(at);
        if (c == '.') {
            // The fraction, and whatever hangs on it, is skipped.
            while (cpu.Get(at) && !Is(cpu, From{0xD6676E}, IsSpace, at)) ++at;
            return at;
        }
        if (!Is(cpu, From{0xD66792}, IsDigit, at)) return at == first ? Ptr<u16>() : at;
        if (!Append(value, 10, c - '0')) return {};
        ++at;
    }
}

}  // namespace

Ptr<u16> SkipWhiteSpace(Cpu& cpu, Ptr<u16> text) {
    while (text && cpu.Get(text) && Is(cpu, From{0xD658DC}, IsSpace, text)) ++text;
    return text;
}
ROUTINE(00D658DC, Cdecl, SkipWhiteSpace)

Ptr<u16> SkipSeparator(Cpu& cpu, Ptr<u16> text) {
    if (!text || !Is(cpu, From{0xD65930}, IsSpace, text)) return {};
    do ++text;
    while (cpu.Get(text) && Is(cpu, From{0xD65964}, IsSpace, text));
    return text;
}
ROUTINE(00D65916, Cdecl, SkipSeparator)

Ptr<u16> ParseInteger(Cpu& cpu, Ptr<u16> text, Ptr<u8> negative, Ptr<u32> magnitude) {
    Ptr<u16> at = SkipWhiteSpace(cpu, text);
    if (!cpu.Get(at)) return {};
    if (cpu.Get(at) == '+' && !cpu.Get(++at)) return {};
    const bool minus = cpu.Get(at) == '-';
    cpu.Put(negative, minus);
    if (minus && !cpu.Get(++at)) return {};

    u32 value = 0;
    if (cpu.Get(at) != '0')
        at = ParseDecimal(cpu, at, value);
    else if (cpu.Get(at + 1) == 'x')
        at = ParseHexadecimal(cpu, at + 2, value);
    else
        at = ParseOctal(cpu, at + 1, value);
    if (at) cpu.Put(magnitude, value);
    return at;
}
ROUTINE(00D66607, Cdecl, ParseInteger)

Ptr<u16> ParseDouble(Cpu& cpu, Ptr<u16> text, Ptr<double> out) {
    StackFrame frame(cpu, From{0xD660B8});
    const auto endSlot = frame.Local<Ptr<u16>>();
    const auto value = CallImport<double>(cpu, From{0xD660CB}, TextToDouble, Ptr<void>(), text, endSlot);
    Ptr<u16> end = cpu.Get(endSlot);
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
    // The buffer goes with this frame, so the string gets a text of its own.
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

// The format's arguments follow it on the stack.
void Cpu::F_00D691CC() {
    eax = FormatText(*this, Ptr<WideString>(Arg(0)), Ptr<u16>(Arg(1)), Ptr<void>(esp + 12)).Address;
    Ret(0);
}

}  // namespace Velmora::Exact::X86
