// The PC program's UTF-16 strings. A string is one word: the address of its text, which follows a header.
// Copies of a string share their storage until one of them is changed. The memory images contain the string
// managers that allocate storage.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// Allocates storage for strings. Only its vtable is used here.
struct StringManager {
    enum Slot : u32 { Allocate = 0, Free = 1, Reallocate = 2, EmptyString = 3, Clone = 4 };
};

struct StringHeader {
    static constexpr u32 Size = 16;

    static constexpr Field<StringHeader, Ptr<StringManager>> Manager{0};
    static constexpr Field<StringHeader, i32> Length{4};     // in UTF-16 units, without the final 0
    static constexpr Field<StringHeader, i32> Capacity{8};   // the greatest possible length
    static constexpr Field<StringHeader, i32> RefCount{12};  // above 1: shared; below 0: must not be shared

    static constexpr Ptr<u16> TextOf(Ptr<StringHeader> header) { return Ptr<u16>(header.Address + Size); }
    static constexpr Ptr<StringHeader> Of(Ptr<u16> text) { return Ptr<StringHeader>(text.Address - Size); }
};

struct WideString {
    Ptr<u16> Text;
};

inline constexpr Ptr<StringManager> DefaultStringManager{0x11A8D68};

inline Ptr<StringHeader> HeaderOf(Cpu& cpu, Ptr<WideString> string) {
    return StringHeader::Of(cpu.Get(string).Text);
}

// Constructs an empty string.
Ptr<WideString> ConstructString(Cpu& cpu, Ptr<WideString> string, Ptr<StringManager> manager);
Ptr<WideString> AssignString(Cpu& cpu, Ptr<WideString> string, Ptr<WideString> source);
// Assigns `count` UTF-16 units. They may be a part of the string's own text.
void AssignText(Cpu& cpu, Ptr<WideString> string, Ptr<u16> text, i32 count);
void EmptyString(Cpu& cpu, Ptr<WideString> string);
// Makes sure that the string does not share its storage and has room for `length` units, and returns its
// text. Call SetStringLength after writing to it.
Ptr<u16> WritableText(Cpu& cpu, Ptr<WideString> string, i32 length);
void SetStringLength(Cpu& cpu, Ptr<WideString> string, i32 length);
// Returns the header for a copy of a string: the same one with another reference, or a new one if the storage
// cannot be shared.
Ptr<StringHeader> ShareHeader(Cpu& cpu, Ptr<StringHeader> header);
// Constructs a copy of the string that has this text.
Ptr<WideString> CopyString(Cpu& cpu, Ptr<WideString> out, Ptr<u16> text);
// Calls the PC program's release routine for the string with this text. Under emulation it does nothing.
void ReleaseString(Cpu& cpu, From from, Ptr<u16> text);
// Returns 0 if the texts are equal, -1 if the string comes before `text`, and 1 if it comes after it.
i32 CompareText(Cpu& cpu, Ptr<WideString> string, Ptr<u16> text);
// JoinText and JoinStrings construct a string that consists of two texts.
Ptr<WideString> JoinText(Cpu& cpu, Ptr<WideString> out, Ptr<WideString> string, Ptr<u16> text);
Ptr<WideString> JoinStrings(Cpu& cpu, Ptr<WideString> out, Ptr<WideString> first, Ptr<WideString> second);
// Constructs a string from 8-bit text, or an empty one for a null address. An address from 1 to 65535 is the
// id of a text in the PC program's resources.
Ptr<WideString> ConstructFromText8(Cpu& cpu, Ptr<WideString> string, Ptr<u8> text);

// Constructs a string with its own copy of a text. The text needs no header and may be overwritten
// afterwards.
Ptr<WideString> ConstructFromCopy(Cpu& cpu, Ptr<WideString> string, Ptr<u16> text);

// Calls f with a temporary string that points directly to a literal in the memory images. A literal has no
// header, so f may only read the text.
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

// Returns the number of units before the first 0, or 0 for a null address.
i32 LengthOfText(Cpu& cpu, Ptr<u16> text);

enum class StringError : u32 { InvalidArgument = 0x80070057, Failure = 0x80004005, OutOfMemory = 0x8007000E };
// Raises the PC program's exception. Returns only if a handler lets the program continue.
void RaiseStringError(Cpu& cpu, StringError error);

}  // namespace Velmora::Exact::X86
