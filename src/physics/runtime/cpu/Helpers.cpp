// C++ functions that replace small routines of the PC program: those of its run-time library, and simple
// accessors.
#include <cmath>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

namespace {

void Return(Cpu& cpu) { cpu.Ret(0); }

void ReturnThis(Cpu& cpu) {
    cpu.eax = cpu.ecx;
    cpu.Ret(0);
}

// Stands for releasing a reference to an object. Emulated objects are never freed, so there is nothing to do.
void ReleaseObject(Cpu& cpu) {
    cpu.eax = 1;
    cpu.Ret(0);
}

void CopyWordFrom(Cpu& cpu) {
    cpu.W32(cpu.ecx, cpu.R32(cpu.Arg(0)));
    cpu.eax = cpu.ecx;
    cpu.Ret(4);
}

void SetWord(Cpu& cpu) {
    cpu.W32(cpu.ecx, cpu.Arg(0));
    cpu.eax = cpu.ecx;
    cpu.Ret(4);
}

// GetValue, SetValue, ClearValue and PushFloatValue are accessors of small objects that store a value at
// offset 8.
void GetValue(Cpu& cpu) {
    cpu.eax = cpu.R32(cpu.ecx + 8);
    cpu.Ret(0);
}

void SetValue(Cpu& cpu) {
    cpu.W32(cpu.ecx + 8, cpu.Arg(0));
    cpu.Ret(4);
}

void ClearValue(Cpu& cpu) {
    cpu.W32(cpu.ecx + 8, 0);
    ReturnThis(cpu);
}

void PushFloatValue(Cpu& cpu) {
    cpu.FPush(cpu.RF32(cpu.ecx + 8));
    cpu.Ret(0);
}

void SetTwoValues(Cpu& cpu) {
    cpu.W32(cpu.ecx + 8, cpu.Arg(0));
    cpu.W32(cpu.ecx + 12, cpu.Arg(1));
    cpu.Ret(8);
}

void Allocate(Cpu& cpu) {
    cpu.eax = cpu.Alloc(cpu.Arg(0));
    cpu.Ret(0);
}

void CopyMemory(Cpu& cpu) {
    const u32 to = cpu.Arg(0);
    cpu.Map(to, cpu.Read(cpu.Arg(1), static_cast<i32>(cpu.Arg(2))));
    cpu.eax = to;
    cpu.Ret(0);
}

void FillMemory(Cpu& cpu) {
    cpu.Fill(cpu.Arg(0), static_cast<u8>(cpu.Arg(1)), cpu.Arg(2));
    cpu.eax = cpu.Arg(0);
    cpu.Ret(0);
}

// Reads the type information (RTTI) whose address the PC compiler stored in front of each vtable.
void DynamicCast(Cpu& cpu) {
    const u32 object = cpu.Arg(0), wanted = cpu.Arg(3);
    cpu.eax = 0;
    if (object) {
        const u32 locator = cpu.R32(cpu.R32(object) - 4);
        const u32 offset = cpu.R32(locator + 4);
        const u32 hierarchy = cpu.R32(locator + 16);
        const u32 count = cpu.R32(hierarchy + 8);
        const u32 bases = cpu.R32(hierarchy + 12);
        for (u32 k = 0; k < count; ++k) {
            const u32 base = cpu.R32(bases + 4 * k);
            if (cpu.R32(base) != wanted) continue;
            if (static_cast<i32>(cpu.R32(base + 12)) >= 0)
                throw NotSupportedException("dynamic_cast to a virtual base");
            cpu.eax = object - offset + cpu.R32(base + 8);
            break;
        }
    }
    cpu.Ret(0);
}

// Reserves eax bytes on the stack, and removes the return address.
void ProbeStack(Cpu& cpu) { cpu.esp += 4 - cpu.eax; }

void TruncateToInteger(Cpu& cpu) {
    const u64 integer = static_cast<u64>(Truncated(cpu.ST(0)));
    cpu.eax = static_cast<u32>(integer);
    cpu.edx = static_cast<u32>(integer >> 32);
    cpu.FPop();
    cpu.Ret(0);
}

template <double (*Function)(double)> void Calculate(Cpu& cpu) {
    cpu.SetST(0, Function(cpu.ST(0)));
    cpu.Ret(0);
}

}  // namespace

std::unordered_map<u32, Helper>& Cpu::Helpers() {
    static std::unordered_map<u32, Helper> helpers = {
        {0x40A9E1, ReleaseObject},
        {0x40C245, Return},
        {0x448351, CopyWordFrom},
        {0x45710D, SetWord},
        {0x4A4B4C, GetValue},
        {0x4A4BCB, SetValue},
        {0x4B5A89, ClearValue},
        {0x4B5B34, ClearValue},
        {0x4B5AB5, PushFloatValue},
        {0x5B8620, SetTwoValues},
        {0xD467EC, Allocate},
        {0xD5BAA0, Allocate},
        {0xD5B99A, Return},
        {0xD5BAB2, CopyMemory},
        {0xD5BAC0, FillMemory},
        {0xD5BACC, DynamicCast},
        {0xD5BB50, ProbeStack},
        {0xD5BB80, TruncateToInteger},
        {0xD5BBB6, TruncateToInteger},
        {0xD5BC2C, Return},
        {0xD5BCBE, Calculate<std::sqrt>},
        {0xD5BE74, Calculate<std::sin>},
        {0xD5BE7A, Calculate<std::cos>},
        {0xD6C72C, ReturnThis},
        {0xD6C754, Return},
        {0x1045446, Calculate<std::exp>},
    };
    return helpers;
}

}  // namespace Velmora::Exact::X86
