// The PC compiler's own run-time routines: array access with a bounds check, 64-bit arithmetic, and the
// allocation of large stack frames. Routines that use registers in their own way are written as members of
// Cpu.
#include "physics/translated/lib/RuntimeSupport.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 RaiseException = 0x10621C0, ArrayBoundsExceeded = 0xC000008C, ProbeStack = 0xD5BB50;

}  // namespace

Ptr<u32> ElementAt(Cpu& cpu, Ptr<CheckedArray> array, i32 index) {
    if (index < 0 || index >= cpu.Get(array->*CheckedArray::Count)) {
        CallImport(cpu, From{0xD46D69}, RaiseException, Ptr<void>(), ArrayBoundsExceeded, u32{1}, u32{0},
                   u32{0});
        throw InvalidOperationException("int3");
    }
    const Ptr<u32> first = cpu.Get(array->*CheckedArray::Elements);
    cpu.ecx = first.Address;
    return first + static_cast<u32>(index);
}
ROUTINE(00D46D43, Thiscall, ElementAt)

// Divides the unsigned 64-bit number in the first two arguments by the one in the next two. Returns the
// quotient in edx and eax. Divisors of 2^32 and more are not supported.
void Cpu::F_00D5BAE0() {
    const u32 low = Arg(0), high = Arg(1), divisor = Arg(2), divisorHigh = Arg(3);
    if (divisorHigh) {
        W32(esp -= 4, ebx);
        W32(esp -= 4, esi);
        ecx = divisorHigh >> 1;
        ebx = divisor;
        edx = high;
        eax = low;
        throw NotSupportedException("0xd5bb12: rcr ebx, 1 (rcr)");
    }
    eax = high;
    edx = 0;
    Div1(divisor, 32);
    const u32 quotientHigh = eax;
    eax = low;
    Div1(divisor, 32);
    edx = quotientHigh;
    Ret(16);
}

// Shifts the 64-bit number in edx and eax left by cl. Counts below 32 are not supported.
void Cpu::F_00D5BD80() {
    const u32 count = ecx & 0xFF;
    if (count < 32) throw NotSupportedException("0xd5bd8a: shld edx, eax, cl (shld)");
    if (count < 64) {
        edx = Shl(eax, count, 32);
        ecx &= ~0xE0u;
    } else {
        edx = 0;
    }
    eax = 0;
    Ret(0);
}

// Reserves eax bytes of stack, and a few more so that the stack pointer ends at a multiple of 16. The PC code
// jumps to ProbeStack instead of calling it, so there is no return address to push.
void Cpu::F_00D5BC50() {
    W32(esp - 4, ecx);
    const u32 grown = eax + ((esp + 4 - eax) & 15);
    eax = grown < eax ? ~0u : grown;
    Call(ProbeStack);
}

}  // namespace Velmora::Exact::X86
