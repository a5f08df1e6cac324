// The functions that the PC program imports from system libraries. Some are implemented here; calls to the
// others go to Cpu::OnMissingCall.
#include <cmath>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

namespace {

// Maps the address of an import slot to a helper that does the function's work on the emulated
// registers and stack. CallImport looks the slot up with Find and runs the helper, which takes its
// arguments from the stack, leaves its result in eax and returns with Ret. A slot that is not in
// the table, or has no helper, goes to MissingCall. ImportNames offers the same table as a map
// from slots to names.
struct Import {
    u32 Slot;  // address at which the PC program stores the address of the function
    const char* Name;
    Helper Run = nullptr;
};

void AddTo(Cpu& cpu, u32 change) {
    const u32 address = cpu.Arg(0);
    // The sum wraps, so adding ~0u subtracts 1: 5 becomes 4. The result in eax is the new value,
    // not the old one.
    cpu.eax = cpu.R32(address) + change;
    cpu.W32(address, cpu.eax);
    // This function removes its own argument, as Windows API functions do on 32-bit x86. The C
    // library functions here use Ret(0), because there the caller removes the arguments.
    cpu.Ret(4);
}

void GetTickCount(Cpu& cpu) {
    // Time comes from the field instead of the host's clock, so the PC program sees it advance
    // only when TickCount is changed.
    cpu.eax = cpu.TickCount;
    cpu.Ret(0);
}

void MoveMemory(Cpu& cpu) {
    const u32 to = cpu.Arg(0);
    cpu.Map(to, cpu.Read(cpu.Arg(1), static_cast<i32>(cpu.Arg(2))));
    cpu.eax = to;
    cpu.Ret(0);
}

template <bool (*Test)(double)> void TestDouble(Cpu& cpu) {
    // The double takes two stack words, directly above the return address, so it is read whole
    // instead of with Arg.
    cpu.eax = Test(cpu.RF64(cpu.esp + 4));
    cpu.Ret(0);
}

bool IsNan(double v) { return std::isnan(v); }
bool IsFinite(double v) { return std::isfinite(v); }

// The argument is the address of the size, which is rounded up to a multiple of 8 there.
void AllocateNode(Cpu& cpu) {
    const u32 size = Cpu::NodeSize(cpu.R32(cpu.Arg(0)));
    // The caller gets the rounded size back through its own variable: a request for 20 bytes
    // stores 24 there, and 24 bytes are allocated.
    cpu.W32(cpu.Arg(0), size);
    cpu.eax = cpu.Alloc(size);
    cpu.Ret(0);
}

// Emulated heap blocks are never freed, so only the return is needed.
void FreeNode(Cpu& cpu) { cpu.Ret(0); }

// Entries without a helper still matter: they give ImportNames a name for a slot that reaches
// OnMissingCall. Slots must be unique, because Find and emplace both keep the first entry.
constexpr Import Imports[] = {
    {0x10620D0, "GetLocalTime"},
    {0x1062180, "GetTickCount", GetTickCount},
    {0x10621B0, "InterlockedExchange"},
    {0x10621B4, "LoadResource"},
    {0x10621B8, "LockResource"},
    {0x10621BC, "SizeofResource"},
    {0x10621C0, "RaiseException"},
    {0x10621C4, "InterlockedDecrement", [](Cpu& cpu) { AddTo(cpu, ~0u); }},
    {0x10621C8, "InterlockedIncrement", [](Cpu& cpu) { AddTo(cpu, 1); }},
    {0x10621E0, "InitializeCriticalSectionAndSpinCount"},
    {0x106221C, "DeleteCriticalSection"},
    {0x1062220, "InitializeCriticalSection"},
    {0x1062224, "LeaveCriticalSection"},
    {0x1062228, "EnterCriticalSection"},
    {0x10622A8, "exit"},
    {0x10622AC, "puts"},
    {0x10622B0, "memcpy_s"},
    {0x10622B4, "memmove_s"},
    {0x10622BC, "memmove", MoveMemory},
    {0x1062350, "_isnan", TestDouble<IsNan>},
    {0x1062374, "_finite", TestDouble<IsFinite>},
    {0x1062380, "_vsnwprintf"},
    {0x10625E0, "wcscpy_s"},
    {0x10625FC, "iswdigit"},
    {0x1062608, "wcstod"},
    {0x106260C, "_errno"},
    {0x1062618, "_ultow_s"},
    {0x1062624, "iswspace"},
    {0x106265C, "RpcStringFreeA"},
    {0x1062660, "UuidToStringA"},
    {0x1062664, "UuidCreate"},
    {0x106277C, "timeGetTime", GetTickCount},
    {0x106291C, "vector of list nodes: assign"},
    {0x1062924, "vector of list nodes: element access, read-only"},
    {0x1062928, "vector of list nodes: begin, read-only"},
    {0x106292C, "list: splice after, three nodes"},
    {0x1062930, "vector of list nodes: get allocator"},
    {0x1062934, "vector of list nodes: constructor"},
    {0x1062938, "allocator of list nodes: destructor"},
    {0x106293C, "vector of list nodes: swap"},
    {0x1062940, "vector of list nodes: destructor"},
    {0x1062944, "vector of list nodes: begin"},
    {0x1062948, "hash table: next prime size"},
    {0x106294C, "vector of list nodes: size"},
    {0x1062950, "vector of list nodes: element access"},
    {0x10629AC, "node allocator: deallocate", FreeNode},
    {0x10629B0, "node allocator: allocate", AllocateNode},
    {0x10629B4, "tree: rebalance after insert"},
    {0x10629B8, "tree: next node"},
    {0x10629BC, "tree: previous node"},
    {0x10629C4, "list: splice after, two nodes"},
};

const Import* Find(u32 slot) {
    for (const Import& import : Imports)
        if (import.Slot == slot) return &import;
    return nullptr;
}

}  // namespace

const std::unordered_map<u32, const char*>& Cpu::ImportNames() {
    static const auto names = [] {
        std::unordered_map<u32, const char*> map;
        for (const Import& import : Imports) map.emplace(import.Slot, import.Name);
        return map;
    }();
    return names;
}

void Cpu::CallImport(u32 slot) {
    const Import* import = Find(slot);
    if (import && import->Run) return import->Run(*this);
    MissingCall(slot);
}

}  // namespace Velmora::Exact::X86
