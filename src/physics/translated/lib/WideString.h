// The PC program's reference-counted UTF-16 string: one word that holds the address of the text, with a
// header just before it. Storage comes from a string manager in the memory images; copies share it until one
// of them writes.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

struct StringManager {
    enum Slot : u32 { Allocate = 0, Free = 1, Reallocate = 2, EmptyString = 3, Clone = 4 };
};

struct StringHeader {
    static constexpr u32 Size = 16;

    static constexpr Field<StringHeader, Ptr<StringManager>> Manager{0};
    static constexpr Field<StringHeader, i32> Length{4};  // in units, without the terminator
    static constexpr Field<StringHeader, i32> Capacity{8};
    static constexpr Field<StringHeader, i32> RefCount{12};  // above 1 when shared, below 0 when locked

    static constexpr Ptr<u16> TextOf(Ptr<StringHeader> header) { return Ptr<u16>(header.Address + Size); }
    static constexpr Ptr<StringHeader> Of(Ptr<u16> text) { return Ptr<StringHeader>(text.Address - Size); }
};

// A string object.
struct WideString {
    Ptr<u16> Text;
};

inline constexpr Ptr<StringManager> DefaultStringManager{0x11A8D68};

inline Ptr<StringHeader> HeaderOf(Cpu& cpu, Ptr<WideString> string) {
    return StringHeader::Of(cpu.Get(string).Text);
}

Ptr<WideString> ConstructString(Cpu& cpu, Ptr<WideString> string, Ptr<StringManager> manager);
Ptr<WideString> AssignString(Cpu& cpu, Ptr<WideString> string, Ptr<WideString> source);
void AssignText(Cpu& cpu, Ptr<WideString> string, Ptr<u16> text, i32 count);
void EmptyString(Cpu& cpu, Ptr<WideString> string);
Ptr<u16> WritableText(Cpu& cpu, Ptr<WideString> string, i32 length);
void SetStringLength(Cpu& cpu, Ptr<WideString> string, i32 length);
// The header that a copy of a string is to use.
Ptr<StringHeader> ShareHeader(Cpu& cpu, Ptr<StringHeader> header);
// A copy of the string object at `string`.
Ptr<WideString> CopyString(Cpu& cpu, Ptr<WideString> out, Ptr<u16> text);
// Drops a reference, which frees nothing.
void ReleaseString(Cpu& cpu, From from, Ptr<u16> text);
// 0 when equal, else the order of the first difference.
i32 CompareText(Cpu& cpu, Ptr<WideString> string, Ptr<u16> text);
Ptr<WideString> JoinText(Cpu& cpu, Ptr<WideString> out, Ptr<WideString> string, Ptr<u16> text);
Ptr<WideString> JoinStrings(Cpu& cpu, Ptr<WideString> out, Ptr<WideString> first, Ptr<WideString> second);
// From 8-bit text, or from a string table of the program's resources when the address is a small number.
Ptr<WideString> ConstructFromText8(Cpu& cpu, Ptr<WideString> string, Ptr<u8> text);

// A string of its own, made from a text that may be gone soon or has no header, as literals of the images
// have none.
Ptr<WideString> ConstructFromCopy(Cpu& cpu, Ptr<WideString> string, Ptr<u16> text);

// Calls f with a string object over a literal of the images, which has no storage of its own.
template <class F> auto WithLiteral(Cpu& cpu, From from, Ptr<u16> text, F f) {
    constexpr u32 constructFromLiteral = 0x45710D;
    StackFrame frame(cpu, from);
    const auto string = frame.Local<WideString>();
    CallAddress(cpu, from, constructFromLiteral, string, text);
    const auto result = f(string);
    ReleaseString(cpu, from, text);
    frame.Leave();
    return result;
}

// Units before the first 0; 0 for no text.
i32 LengthOfText(Cpu& cpu, Ptr<u16> text);

enum class StringError : u32 { InvalidArgument = 0x80070057, Failure = 0x80004005, OutOfMemory = 0x8007000E };
// Raises the PC program's exception; comes back only when a handler says so.
void RaiseStringError(Cpu& cpu, StringError error);

}  // namespace Velmora::Exact::X86
