// Reads and writes numbers in UTF-16 texts. Every parser returns the address after the number, or null if the
// text does not start with a valid number.
#pragma once

#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

// Returns the address of the first character that is not white space.
Ptr<u16> SkipWhiteSpace(Cpu& cpu, Ptr<u16> text);
// Returns the address of the first character after leading white space, or null if the text does not start
// with any.
Ptr<u16> SkipRequiredSpace(Cpu& cpu, Ptr<u16> text);

// Parses a decimal, octal (0...) or hexadecimal (0x...) number after optional white space. After the point of
// a decimal number, everything up to the next white space is skipped. 0.5 counts as octal, and ends before
// the point. Stores the absolute value at `magnitude`, and 1 at `negative` if there is a minus sign, else 0.
Ptr<u16> ParseInteger(Cpu& cpu, Ptr<u16> text, Ptr<u8> negative, Ptr<u32> magnitude);
Ptr<u16> ParseDouble(Cpu& cpu, Ptr<u16> text, Ptr<double> out);

Ptr<WideString> FormatInteger(Cpu& cpu, Ptr<WideString> out, u32 value);
// Formats a text like printf, with arguments in emulated memory. The result has at most 1024 characters.
Ptr<WideString> FormatText(Cpu& cpu, Ptr<WideString> out, Ptr<u16> format, Ptr<void> arguments);

}  // namespace Velmora::Exact::X86
