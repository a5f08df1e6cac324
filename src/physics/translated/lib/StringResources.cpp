#include "physics/translated/lib/StringResources.h"

#include "physics/translated/lib/LockedTable.h"

namespace Velmora::Exact::X86 {

constexpr u32 LoadResource = 0x10621B4, LockResource = 0x10621B8, SizeofResource = 0x10621BC,
              CopySafely = 0x10622B0;
constexpr u32 StringTable = 6;  // the type of these resources
// Where the memory images hold the addresses of two routines that find a resource: in one language, or in
// any.
constexpr Ptr<u32> FindInLanguage{0x1187084}, Find{0x1187088};
constexpr Ptr<LockedTable> Modules{0x11A8D84};

// The id of the resource that contains a text. Each resource is a block of 16 texts. A text is stored as its
// length, followed by its characters.
constexpr u32 BlockOf(u32 id) { return ((id >> 4) + 1) & 0xFFFF; }

// Returns the address of a text's length, or null if the text is missing or empty.
static Ptr<u16> EntryInBlock(Cpu& cpu, u32 module, u32 resource, u32 id) {
    constexpr From from{0x457298};
    const auto loaded = CallImport<u32>(cpu, from, LoadResource, Ptr<void>(), module, resource);
    if (!loaded) return {};
    auto entry = CallImport<Ptr<u16>>(cpu, from, LockResource, Ptr<void>(), loaded);
    if (!entry) return {};
    const u32 end = entry.Address + CallImport<u32>(cpu, from, SizeofResource, Ptr<void>(), module, resource);
    for (u32 left = id & 15; left > 0 && entry.Address < end; --left) entry = entry + 1 + cpu.Get(entry);
    return entry.Address < end && cpu.Get(entry) ? entry : Ptr<u16>();
}
ROUTINE(00457298, Cdecl, EntryInBlock)

static Ptr<u16> EntryInLanguage(Cpu& cpu, u32 module, u32 id, u32 language) {
    const auto resource = CallAddress<u32>(cpu, From{0x45725B}, cpu.Get(FindInLanguage), Ptr<void>(), module,
                                           StringTable, BlockOf(id), language);
    return resource ? EntryInBlock(cpu, module, resource, id) : Ptr<u16>();
}
ROUTINE(0045725B, Cdecl, EntryInLanguage)

static Ptr<u16> Entry(Cpu& cpu, u32 module, u32 id) {
    const auto resource =
        CallAddress<u32>(cpu, From{0x457419}, cpu.Get(Find), Ptr<void>(), module, BlockOf(id), StringTable);
    return resource ? EntryInBlock(cpu, module, resource, id) : Ptr<u16>();
}
ROUTINE(00457419, Cdecl, Entry)

// Returns the first module that has this text, or 0.
static u32 ModuleWith(Cpu& cpu, u32 id, u32 language) {
    for (i32 i = 0;; ++i) {
        const u32 module = ReadUnderLock(cpu, Modules, i);
        if (!module || EntryInLanguage(cpu, module, id, language)) return module;
    }
}
ROUTINE(004571EB, Cdecl, ModuleWith)

// If a copy function of the C library has failed, raises the StringError that matches its result. A truncated
// copy does not count as a failure.
static u32 CheckCopied(Cpu& cpu, u32 error) {
    constexpr u32 outOfMemory = 12, invalid = 22, range = 34, truncated = 80;
    if (error == outOfMemory)
        RaiseStringError(cpu, StringError::OutOfMemory);
    else if (error == invalid || error == range)
        RaiseStringError(cpu, StringError::InvalidArgument);
    else if (error != 0 && error != truncated)
        RaiseStringError(cpu, StringError::Failure);
    return error;
}
ROUTINE(004573C6, Cdecl, CheckCopied)

// Loads a text of this module into the string. Returns 0 if the module does not have the text, else 1.
static u32 LoadString(Cpu& cpu, Ptr<WideString> string, u32 module, u32 id) {
    const Ptr<u16> entry = Entry(cpu, module, id);
    if (!entry) return 0;
    const u32 count = cpu.Get(entry);
    const Ptr<u16> text = WritableText(cpu, string, static_cast<i32>(count));
    CheckCopied(cpu, CallImport<u32>(cpu, From{0x457334}, CopySafely, Ptr<void>(), text, 2 * count, entry + 1,
                                     2 * count));
    SetStringLength(cpu, string, static_cast<i32>(count));
    return 1;
}
ROUTINE(00457334, Thiscall, LoadString)

ByteInAl LoadIfResource(Cpu& cpu, Ptr<WideString> string, u32 address) {
    if (!address || address >> 16) return {0};
    if (const u32 module = ModuleWith(cpu, address, 0)) LoadString(cpu, string, module, address);
    return {1};
}
ROUTINE(0045718B, Thiscall, LoadIfResource)

}  // namespace Velmora::Exact::X86
