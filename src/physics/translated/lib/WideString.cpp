/*
 * Implements copy-on-write strings in the emulated program's memory. A change takes three steps:
 * WritableText makes the storage unshared and large enough, the caller writes the units, and
 * SetStringLength stores the length and the final 0. Copies go through ShareHeader, which either
 * counts one more reference or makes new storage with CopyStorage. The storage can be replaced by
 * WritableText, PrepareWrite or a release, so a header or text address read before them must be
 * read again afterwards. Failures end in RaiseStringError, and the code after it still runs if a
 * handler continues.
 */
#include "physics/translated/lib/WideString.h"

#include <algorithm>

#include "physics/translated/lib/StringResources.h"

namespace Velmora::Exact::X86 {

// The first three are passed to CallImport, but ReleaseRoutine is called directly through
// CallAddress.
constexpr u32 RaiseException = 0x10621C0, CopySafely = 0x10622B0, MoveSafely = 0x10622B4,
              ReleaseRoutine = 0x40C245;
// Where the memory images hold the addresses of two routines: one returns the code page of 8-bit text, the
// other converts such text to UTF-16.
constexpr Ptr<u32> CodePageRoutine{0x116BEC4}, ConversionRoutine{0x11870C0};

// Copies UTF-16 units with the imported function CopySafely or, for ranges that may overlap, MoveSafely.
static void CopyUnits(Cpu& cpu, From from, u32 import, Ptr<u16> to, Ptr<u16> source, i32 count) {
    // Both sizes are in bytes: 5 units give 10. The size of the destination is given as exactly
    // the size copied, so the caller must have made room before.
    const u32 size = 2 * static_cast<u32>(count);
    CallImport(cpu, from, import, Ptr<void>(), to, size, source, size);
}

static void RaiseOutOfMemory(Cpu& cpu) { RaiseStringError(cpu, StringError::OutOfMemory); }

// ShareHeader compares the result with the header's own manager: if they differ, the storage
// cannot be shared.
static Ptr<StringManager> CloneManager(Cpu& cpu, From from, Ptr<StringHeader> header) {
    return CallSlot<Ptr<StringManager>>(cpu, from, cpu.Get(header->*StringHeader::Manager),
                                        StringManager::Clone);
}

// Allocates new storage and copies the old text into it, as far as it fits.
static Ptr<StringHeader> CopyStorage(Cpu& cpu, From from, Ptr<StringManager> manager, Ptr<StringHeader> old,
                                     i32 capacity) {
    // The manager gets the capacity in units and the size of a unit, 2 bytes.
    const auto fresh =
        CallSlot<Ptr<StringHeader>>(cpu, from, manager, StringManager::Allocate, capacity, u32{2});
    // If a handler continues after the exception, the null header is returned, and MakeUnshared
    // then leaves its string as it was.
    if (!fresh) {
        RaiseOutOfMemory(cpu);
        return fresh;
    }
    // The extra unit is the final 0: length 5 with capacity 8 copies 6 units. The full old length
    // is stored, so the capacity must not be below it. PrepareWrite and ShareHeader both keep to
    // this.
    const i32 length = cpu.Get(old->*StringHeader::Length);
    CopyUnits(cpu, from, CopySafely, StringHeader::TextOf(fresh), StringHeader::TextOf(old),
              WrappingSum(std::min(length, capacity), 1));
    cpu.Put(fresh->*StringHeader::Length, length);
    return fresh;
}

// Gives a string that shares its storage a copy of its own.
static void MakeUnshared(Cpu& cpu, Ptr<WideString> string, i32 capacity) {
    constexpr From from{0x40C5AC};
    const auto old = HeaderOf(cpu, string);
    // The text is copied before the old storage is released, since the copy reads from it.
    const auto fresh = CopyStorage(cpu, from, CloneManager(cpu, from, old), old, capacity);
    if (!fresh) return;
    ReleaseString(cpu, from, StringHeader::TextOf(old));
    cpu.Put(string, {StringHeader::TextOf(fresh)});
}
ROUTINE(0040C5AC, Thiscall, MakeUnshared)

// Reallocates the storage. Raises the out-of-memory exception if the new capacity is not larger than the old
// one.
static void GrowString(Cpu& cpu, Ptr<WideString> string, i32 capacity) {
    const auto header = HeaderOf(cpu, string);
    // Equal capacities count as a failure too: a request for 8 units with a capacity of 8 raises
    // the exception.
    if (cpu.Get(header->*StringHeader::Capacity) >= capacity || capacity <= 0) return RaiseOutOfMemory(cpu);
    const auto grown =
        CallSlot<Ptr<StringHeader>>(cpu, From{0x40C658}, cpu.Get(header->*StringHeader::Manager),
                                    StringManager::Reallocate, header, capacity, u32{2});
    if (!grown) return RaiseOutOfMemory(cpu);
    // The reallocated header may have another address, so the string must be pointed to its text
    // again. After a failure the string keeps its old address.
    cpu.Put(string, {StringHeader::TextOf(grown)});
}
ROUTINE(0040C658, Thiscall, GrowString)

// Gives the string storage of its own with room for `length` units. Unshared storage that is too small at
// least doubles, or grows by at least 1024 units if it is larger than that.
static void PrepareWrite(Cpu& cpu, Ptr<WideString> string, i32 length) {
    const auto header = HeaderOf(cpu, string);
    // Never prepares for less than the present text, so the old units survive the move. AssignText
    // relies on this when its source lies in the string itself.
    length = std::max(length, cpu.Get(header->*StringHeader::Length));
    // A shared string gets exactly `length` units, without the extra room that growing adds.
    if (cpu.Get(header->*StringHeader::RefCount) > 1) return MakeUnshared(cpu, string, length);
    const i32 capacity = cpu.Get(header->*StringHeader::Capacity);
    // Capacity 100 and length 101 give 200, capacity 5000 and length 5001 give 6024, and capacity
    // 10 and length 50 give 50.
    if (capacity < length)
        GrowString(cpu, string, std::max(WrappingSum(capacity, std::min(capacity, 1024)), length));
}
ROUTINE(0040C3E7, Thiscall, PrepareWrite)

// The manager for a string that is made from this one.
static Ptr<StringManager> ManagerForResult(Cpu& cpu, Ptr<WideString> string) {
    constexpr From from{0x4482FE};
    // Falls back to a clone of the default manager if the string has no manager or its manager
    // returns null for the clone.
    const auto manager = cpu.Get(HeaderOf(cpu, string)->*StringHeader::Manager);
    if (manager)
        if (const auto clone = CallSlot<Ptr<StringManager>>(cpu, from, manager, StringManager::Clone))
            return clone;
    return CallSlot<Ptr<StringManager>>(cpu, from, DefaultStringManager, StringManager::Clone);
}
ROUTINE(004482FE, Thiscall, ManagerForResult)

static void Join(Cpu& cpu, Ptr<WideString> out, Ptr<u16> first, i32 firstLength, Ptr<u16> second,
                 i32 secondLength) {
    constexpr From from{0x4A10D8};
    // `out` must already be a constructed string, and neither text may lie in its storage, because
    // WritableText can replace that before the texts are copied. For lengths 2 and 3 the second
    // text starts at unit 2, and SetStringLength puts the final 0 at unit 5.
    const i32 length = WrappingSum(firstLength, secondLength);
    const Ptr<u16> text = WritableText(cpu, out, length);
    CopyUnits(cpu, from, CopySafely, text, first, firstLength);
    CopyUnits(cpu, from, CopySafely, text + static_cast<u32>(firstLength), second, secondLength);
    SetStringLength(cpu, out, length);
}
ROUTINE(004A10D8, Cdecl, Join)

static Ptr<WideString> JoinTo(Cpu& cpu, From from, Ptr<WideString> out, Ptr<WideString> string, Ptr<u16> text,
                              i32 length) {
    // The result is built in a temporary string on the emulated stack, and `out` is written only
    // at the end. CopyString takes its reference before the temporary one is released. The former
    // content of `out` is not released, so it must not hold a string that still needs that.
    StackFrame frame(cpu, from);
    const auto joined = frame.Local<WideString>();
    ConstructString(cpu, joined, ManagerForResult(cpu, string));
    Join(cpu, joined, cpu.Get(string).Text, cpu.Get(HeaderOf(cpu, string)->*StringHeader::Length), text,
         length);
    CopyString(cpu, out, cpu.Get(joined).Text);
    ReleaseString(cpu, from, cpu.Get(joined).Text);
    frame.Leave();
    return out;
}

// The length that an 8-bit text will have as UTF-16.
static i32 LengthOfText8(Cpu& cpu, Ptr<u8> text) {
    constexpr From from{0x49043D};
    const auto codePage = CallAddress<u32>(cpu, from, cpu.Get(CodePageRoutine), Ptr<void>());
    // An input length of -1 means that the text ends with 0, and an output size of 0 asks only for
    // the size needed. That includes the final 0, so a text of 3 ASCII characters gives 4 - 1 = 3.
    // A result of 0 becomes -1, which AssignText8 treats like an empty text.
    return CallAddress<i32>(cpu, from, cpu.Get(ConversionRoutine), Ptr<void>(), codePage, u32{0}, text,
                            i32{-1}, u32{0}, u32{0}) -
           1;
}
ROUTINE(0049043D, Cdecl, LengthOfText8)

static void RaiseCode(Cpu& cpu, u32 code) {
    // Only OutOfMemory has a code of its own here. InvalidArgument and Failure both raise the
    // second one, so a handler cannot tell them apart by it.
    constexpr u32 noMemory = 0xC0000017, illegalInstruction = 0xC000001D;
    CallImport(cpu, From{0x40C2FA}, RaiseException, Ptr<void>(),
               code == static_cast<u32>(StringError::OutOfMemory) ? noMemory : illegalInstruction, u32{1},
               u32{0}, u32{0});
}
ROUTINE(0040C2FA, Stdcall, RaiseCode)
ROUTINE(0040C59D, Cdecl, RaiseOutOfMemory)

void RaiseStringError(Cpu& cpu, StringError error) { RaiseCode(cpu, static_cast<u32>(error)); }

// The routine receives the header's address, 16 bytes before the text. The string's own word is
// not changed, so a string that lives on must be given a new text address.
void ReleaseString(Cpu& cpu, From from, Ptr<u16> text) {
    CallAddress(cpu, from, ReleaseRoutine, StringHeader::Of(text));
}

i32 LengthOfText(Cpu& cpu, Ptr<u16> text) {
    i32 length = 0;
    if (text)
        while (cpu.Get(text + static_cast<u32>(length))) ++length;
    return length;
}

Ptr<u16> WritableText(Cpu& cpu, Ptr<WideString> string, i32 length) {
    const auto header = HeaderOf(cpu, string);
    // Unsigned arithmetic lets the differences wrap, and the sign bit of either one asks for
    // PrepareWrite. With 1 reference, capacity 8 and length 5, the values 0 and 3 leave the
    // storage alone. With 2 references the first is -1, and with capacity 3 the second is -2. A
    // negative count, such as -1, gives 2, so storage that must not be shared is written in place
    // if it is large enough.
    const u32 refs = static_cast<u32>(cpu.Get(header->*StringHeader::RefCount));
    const u32 capacity = static_cast<u32>(cpu.Get(header->*StringHeader::Capacity));
    // True if the storage is shared (refs above 1) or too small.
    if (static_cast<i32>((1 - refs) | (capacity - static_cast<u32>(length))) < 0)
        PrepareWrite(cpu, string, length);
    // Read again, because PrepareWrite may have replaced the storage.
    return cpu.Get(string).Text;
}
ROUTINE(0040C272, Thiscall, WritableText)

void SetStringLength(Cpu& cpu, Ptr<WideString> string, i32 length) {
    const auto header = HeaderOf(cpu, string);
    // A length equal to the capacity is valid, as the final 0 has a unit beyond it.
    if (length < 0 || length > cpu.Get(header->*StringHeader::Capacity))
        return RaiseStringError(cpu, StringError::InvalidArgument);
    // This writes to the storage without looking at the reference count, so WritableText must have
    // been called first.
    cpu.Put(header->*StringHeader::Length, length);
    cpu.Put(StringHeader::TextOf(header) + static_cast<u32>(length), 0);
}
ROUTINE(0040C2BA, Thiscall, SetStringLength)

void EmptyString(Cpu& cpu, Ptr<WideString> string) {
    constexpr From from{0x40C534};
    const auto header = HeaderOf(cpu, string);
    // Nothing is written in this case, so even shared storage can stay.
    if (cpu.Get(header->*StringHeader::Length) == 0) return;
    // Storage with a negative count is kept and emptied in place instead of being exchanged for
    // the manager's empty string.
    if (cpu.Get(header->*StringHeader::RefCount) < 0) return SetStringLength(cpu, string, 0);
    // Read before the release, after which the header may no longer be valid.
    const auto manager = cpu.Get(header->*StringHeader::Manager);
    ReleaseString(cpu, from, StringHeader::TextOf(header));
    const auto empty = CallSlot<Ptr<StringHeader>>(cpu, from, manager, StringManager::EmptyString);
    cpu.Put(string, {StringHeader::TextOf(empty)});
}
ROUTINE(0040C534, Thiscall, EmptyString)

Ptr<StringHeader> ShareHeader(Cpu& cpu, Ptr<StringHeader> header) {
    constexpr From from{0x40C47E};
    const auto manager = CloneManager(cpu, from, header);
    const Ptr<i32> refs = header->*StringHeader::RefCount;
    // The copy has no spare room: its capacity is the length of the text.
    if (cpu.Get(refs) < 0 || manager != cpu.Get(header->*StringHeader::Manager))
        return CopyStorage(cpu, from, manager, header, cpu.Get(header->*StringHeader::Length));
    // Raising the count from 1 to 2 is what makes WritableText separate the strings before the
    // next change.
    cpu.Put(refs, cpu.Get(refs) + 1);
    return header;
}
ROUTINE(0040C47E, Cdecl, ShareHeader)

Ptr<WideString> CopyString(Cpu& cpu, Ptr<WideString> out, Ptr<u16> text) {
    // `text` must belong to a string, since the header is looked up in front of it. The old
    // content of `out` is overwritten without a release.
    cpu.Put(out, {StringHeader::TextOf(ShareHeader(cpu, StringHeader::Of(text)))});
    return out;
}

Ptr<WideString> ConstructFromCopy(Cpu& cpu, Ptr<WideString> string, Ptr<u16> text) {
    const i32 length = LengthOfText(cpu, text);
    // Includes the final 0: 3 units need 8 bytes, and 24 with the header.
    const u32 bytes = 2 * (static_cast<u32>(length) + 1);
    const Ptr<StringHeader> header(cpu.Alloc(StringHeader::Size + bytes));
    cpu.Put(header->*StringHeader::Manager, DefaultStringManager);
    cpu.Put(header->*StringHeader::Length, length);
    cpu.Put(header->*StringHeader::Capacity, length);
    cpu.Put(header->*StringHeader::RefCount, 1);
    // A null address has length 0 and is therefore never read.
    if (length)
        cpu.Map(StringHeader::TextOf(header).Address, cpu.Read(text.Address, static_cast<i32>(bytes)));
    cpu.Put(string, {StringHeader::TextOf(header)});
    return string;
}

Ptr<WideString> ConstructString(Cpu& cpu, Ptr<WideString> string, Ptr<StringManager> manager) {
    if (!manager) RaiseStringError(cpu, StringError::Failure);
    // The new string points to the header that the manager supplies for empty strings. No release
    // is made for the word's former content.
    const auto empty = CallSlot<Ptr<StringHeader>>(cpu, From{0x40CBBE}, manager, StringManager::EmptyString);
    cpu.Put(string, {StringHeader::TextOf(empty)});
    return string;
}
ROUTINE(0040CBBE, Thiscall, ConstructString)

Ptr<WideString> AssignString(Cpu& cpu, Ptr<WideString> string, Ptr<WideString> source) {
    const auto header = HeaderOf(cpu, string), other = HeaderOf(cpu, source);
    // The strings already share their storage, or are the same one.
    if (header == other) return string;
    // The text itself is copied if the target's storage must not be shared or the managers differ.
    // Otherwise only the address changes.
    if (cpu.Get(header->*StringHeader::RefCount) < 0 ||
        cpu.Get(other->*StringHeader::Manager) != cpu.Get(header->*StringHeader::Manager)) {
        AssignText(cpu, string, StringHeader::TextOf(other), cpu.Get(other->*StringHeader::Length));
        return string;
    }
    // The new reference is taken before the old storage is released. If the source's storage
    // cannot be shared, ShareHeader returns a copy.
    const auto shared = ShareHeader(cpu, other);
    ReleaseString(cpu, From{0x40C1B6}, StringHeader::TextOf(header));
    cpu.Put(string, {StringHeader::TextOf(shared)});
    return string;
}
ROUTINE(0040C1B6, Thiscall, AssignString)

void AssignText(Cpu& cpu, Ptr<WideString> string, Ptr<u16> text, i32 count) {
    constexpr From from{0x40C333};
    // Comes before the test for null, so a null text with a count of 0 is a valid way to empty the
    // string.
    if (count == 0) return EmptyString(cpu, string);
    if (!text) return RaiseStringError(cpu, StringError::InvalidArgument);
    const auto length = static_cast<u32>(cpu.Get(HeaderOf(cpu, string)->*StringHeader::Length));
    // Must be computed before WritableText moves the text. With the string's text at 1000, a
    // source at 1004 gives offset 2. A source at 990 gives -5, which as an unsigned number is far
    // above the length and so counts as foreign text.
    const u32 offset = static_cast<u32>(static_cast<i32>(text.Address - cpu.Get(string).Text.Address) >> 1);
    const Ptr<u16> to = WritableText(cpu, string, count);
    // If the text is a part of the string's own text, it may have moved together with the storage.
    if (offset <= length)
        CopyUnits(cpu, from, MoveSafely, to, to + offset, count);
    else
        CopyUnits(cpu, from, CopySafely, to, text, count);
    SetStringLength(cpu, string, count);
}
ROUTINE(0040C333, Thiscall, AssignText)

i32 CompareText(Cpu& cpu, Ptr<WideString> string, Ptr<u16> text) {
    if (!text) RaiseStringError(cpu, StringError::Failure);
    for (Ptr<u16> own = cpu.Get(string).Text;; ++own, ++text) {
        // Units are compared as unsigned numbers, without regard to language: "Z" (90) comes
        // before "a" (97). The final 0 takes part, so "ab" comes before "abc".
        const u16 a = cpu.Get(own), b = cpu.Get(text);
        if (a != b) return a < b ? -1 : 1;
        if (a == 0) return 0;
    }
}
ROUTINE(00447D37, Thiscall, CompareText)

Ptr<WideString> JoinText(Cpu& cpu, Ptr<WideString> out, Ptr<WideString> string, Ptr<u16> text) {
    return JoinTo(cpu, From{0x4A101A}, out, string, text, LengthOfText(cpu, text));
}
ROUTINE(004A101A, Cdecl, JoinText)

Ptr<WideString> JoinStrings(Cpu& cpu, Ptr<WideString> out, Ptr<WideString> first, Ptr<WideString> second) {
    // Uses the stored length and does not search for a 0, unlike JoinText. The manager of the
    // result comes from `first`.
    return JoinTo(cpu, From{0x4C96E7}, out, first, cpu.Get(second).Text,
                  cpu.Get(HeaderOf(cpu, second)->*StringHeader::Length));
}
ROUTINE(004C96E7, Cdecl, JoinStrings)

static Ptr<WideString> AssignText8(Cpu& cpu, Ptr<WideString> string, Ptr<u8> text) {
    constexpr From from{0x48FDC8};
    const i32 length = text ? LengthOfText8(cpu, text) : 0;
    // Covers a null address, an empty text and a failed measurement.
    if (length <= 0) {
        EmptyString(cpu, string);
        return string;
    }
    const Ptr<u16> to = WritableText(cpu, string, length);
    const auto codePage = CallAddress<u32>(cpu, from, cpu.Get(CodePageRoutine), Ptr<void>());
    // The output size is `length`, which does not count the final 0. SetStringLength adds that
    // below.
    CallAddress(cpu, from, cpu.Get(ConversionRoutine), Ptr<void>(), codePage, u32{0}, text, i32{-1}, to,
                length);
    SetStringLength(cpu, string, length);
    return string;
}
ROUTINE(0048FDC8, Thiscall, AssignText8)

Ptr<WideString> ConstructFromText8(Cpu& cpu, Ptr<WideString> string, Ptr<u8> text) {
    // The string must be valid first, because AssignText8 reads its header. The address is used as
    // 8-bit text only if LoadIfResource returns false.
    ConstructString(cpu, string, DefaultStringManager);
    if (!LoadIfResource(cpu, string, text.Address)) AssignText8(cpu, string, text);
    return string;
}
ROUTINE(004C850D, Thiscall, ConstructFromText8)

}  // namespace Velmora::Exact::X86
