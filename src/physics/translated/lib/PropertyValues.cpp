#include "physics/translated/lib/PropertyValues.h"

#include "physics/translated/lib/NumberText.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<WideString> Empty{0x11871B0};

}  // namespace

// Parses a number that fits into T. A minus sign is only valid before a zero.
template <class T> static Ptr<u16> ParseUnsigned(Cpu& cpu, Ptr<u16> text, Ptr<T> out) {
    StackFrame frame(cpu, From{0xD65DFB});
    const auto sign = frame.Local<u32>().As<u8>();
    const auto magnitude = frame.Local<u32>();
    Ptr<u16> end = ParseInteger(cpu, text, sign, magnitude);
    const u32 value = end ? cpu.Get(magnitude) : 0;
    if (value != 0 && (cpu.Get(sign) || value != static_cast<T>(value))) end = {};
    if (end) cpu.Put(out, static_cast<T>(value));
    frame.Leave();
    return end;
}
ROUTINE(00D65DFB, Cdecl, ParseUnsigned<u32>)
ROUTINE(00D65CB7, Cdecl, ParseUnsigned<u16>)

static Ptr<u16> ParseFloat(Cpu& cpu, Ptr<u16> text, Ptr<F32> out) {
    StackFrame frame(cpu, From{0xD66029});
    const auto wide = frame.Local<double>();
    const Ptr<u16> end = ParseDouble(cpu, text, wide);
    if (end) cpu.Put(out, F32(cpu.Get(wide)));
    frame.Leave();
    return end;
}
ROUTINE(00D66029, Cdecl, ParseFloat)

// Parses three numbers with white space between them.
static Ptr<u16> ParseVector(Cpu& cpu, Ptr<u16> text, Ptr<Vec3> out) {
    const Ptr<F32> component = out.As<F32>();
    for (u32 i = 0; i < 2; ++i) {
        text = SkipRequiredSpace(cpu, ParseFloat(cpu, text, component + i));
        if (!text) return text;
    }
    return ParseFloat(cpu, text, component + 2);
}
ROUTINE(00D6BA71, Cdecl, ParseVector)

static bool HasProperty(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name) {
    return static_cast<bool>(FindRecord(cpu, node, name));
}
ROUTINE(00D61B1D, Thiscall, HasProperty)

Ptr<WideString> PropertyText(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> out, Ptr<WideString> name) {
    const Ptr<PropertyRecord> record = FindRecord(cpu, node, name);
    return CopyString(cpu, out, record ? cpu.Get(record).Value.Text : cpu.Get(Empty).Text);
}
ROUTINE(00D61B39, Thiscall, PropertyText)

// Parses a property. Returns false and leaves `parsed` unchanged if the property is missing, if its text does
// not start with a valid value, or if anything but white space follows.
template <class T>
static bool ParseProperty(Cpu& cpu, From routine, Ptr<PropertyNode> node, Ptr<WideString> name,
                          Ptr<u16> (*parse)(Cpu&, Ptr<u16>, Ptr<T>), T& parsed) {
    if (!HasProperty(cpu, node, name)) return false;
    StackFrame frame(cpu, routine);
    const auto value = frame.Local<T>();
    const auto text = frame.Local<WideString>();
    PropertyText(cpu, node, text, name);
    const Ptr<u16> end = parse(cpu, cpu.Get(text).Text, value);
    ReleaseString(cpu, routine, cpu.Get(text).Text);
    const bool isValid = end && cpu.Get(SkipWhiteSpace(cpu, end)) == 0;
    if (isValid) parsed = cpu.Get(value);
    frame.Leave();
    return isValid;
}

u32 PropertyU32(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name, Ptr<u32> fallback) {
    u32 value;
    return ParseProperty(cpu, From{0x48A567}, node, name, ParseUnsigned<u32>, value) ? value
                                                                                     : cpu.Get(fallback);
}
ROUTINE(0048A567, Thiscall, PropertyU32)

// The fallback is returned with the upper half of its own address, because the PC code loads only the lower
// half of the register that holds this address.
u32 PropertyU16(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name, Ptr<u16> fallback) {
    u16 value;
    if (ParseProperty(cpu, From{0x4EE06E}, node, name, ParseUnsigned<u16>, value)) return value;
    return (fallback.Address & 0xFFFF0000) | cpu.Get(fallback);
}
ROUTINE(004EE06E, Thiscall, PropertyU16)

F32 PropertyFloat(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name, Ptr<F32> fallback) {
    F32 value;
    return ParseProperty(cpu, From{0x4BFF00}, node, name, ParseFloat, value) ? value : cpu.Get(fallback);
}
ROUTINE(004BFF00, Thiscall, PropertyFloat)

Ptr<Vec3> PropertyVector(Cpu& cpu, Ptr<PropertyNode> node, Ptr<Vec3> out, Ptr<WideString> name,
                         Ptr<Vec3> fallback) {
    Vec3 value;
    if (!ParseProperty(cpu, From{0x50415D}, node, name, ParseVector, value)) value = cpu.Get(fallback);
    cpu.Put(out, value);
    return out;
}
ROUTINE(0050415D, Thiscall, PropertyVector)

}  // namespace Velmora::Exact::X86
