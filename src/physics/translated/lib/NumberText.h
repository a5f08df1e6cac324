// Numbers in UTF-16 texts. Every parser gives the address after the number, or null where there is none.
#pragma once

#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

// The first character after leading white space; null where the text does not begin with any.
Ptr<u16> SkipSeparator(Cpu& cpu, Ptr<u16> text);
// The first character that is not white space.
Ptr<u16> SkipWhiteSpace(Cpu& cpu, Ptr<u16> text);

// Decimal, octal or hexadecimal; the sign goes to a byte of its own.
Ptr<u16> ParseInteger(Cpu& cpu, Ptr<u16> text, Ptr<u8> negative, Ptr<u32> magnitude);
Ptr<u16> ParseDouble(Cpu& cpu, Ptr<u16> text, Ptr<double> out);

Ptr<WideString> FormatInteger(Cpu& cpu, Ptr<WideString> out, u32 value);
// Like printf, from arguments that stand in emulated memory; at most 1024 characters.
Ptr<WideString> FormatText(Cpu& cpu, Ptr<WideString> out, Ptr<u16> format, Ptr<void> arguments);

}  // namespace Velmora::Exact::X86
