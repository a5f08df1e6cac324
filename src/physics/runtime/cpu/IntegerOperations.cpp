// The emulated processor's integer arithmetic with its flags, its string instructions, and the emulated heap.
#include <algorithm>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

namespace {

// Computes each result from the low `bits` bits of the operands and updates the flags that later
// routines' code tests. Add, Sub, Inc, Dec and Neg all end in Adc or Sbb, so the rules for carry
// and overflow are in those two. The one-operand multiplications and divisions work on the pair
// edx:eax and call this check before they change any register. Movs and Stos go through emulated
// memory with esi, edi and ecx, and Alloc hands out blocks upwards from HeapNext.
void Need32Bits(const char* operation, int bits) {
    if (bits != 32) throw NotSupportedException(operation + std::to_string(bits));
}

}  // namespace

void Cpu::SetSignZeroParity(u32 r, int bits) {
    r &= Mask(bits);
    ZF = r == 0;
    SF = Sign(r, bits);
    // Parity looks at the low byte only, even for 16 and 32 bits.
    PF = Parity(r);
}

u32 Cpu::SetLogic(u32 r, int bits) {
    CF = OF = false;
    SetSignZeroParity(r, bits);
    return r & Mask(bits);
}

u32 Cpu::Add(u32 a, u32 b, int bits) {
    CF = false;
    return Adc(a, b, bits);
}

u32 Cpu::Adc(u32 a, u32 b, int bits) {
    a &= Mask(bits);
    b &= Mask(bits);
    const u64 sum = u64{a} + b + CF;
    const u32 r = static_cast<u32>(sum) & Mask(bits);
    // The 64-bit sum keeps the carry: with 8 bits, 0xFF + 1 gives 0x100, so r is 0 and CF is set.
    CF = sum > Mask(bits);
    // Signed overflow needs operands of equal sign and a result of the other: with 8 bits, 0x7F +
    // 1 = 0x80.
    OF = Sign(a, bits) == Sign(b, bits) && Sign(r, bits) != Sign(a, bits);
    SetSignZeroParity(r, bits);
    return r;
}

u32 Cpu::Sub(u32 a, u32 b, int bits) {
    CF = false;
    return Sbb(a, b, bits);
}

u32 Cpu::Sbb(u32 a, u32 b, int bits) {
    a &= Mask(bits);
    b &= Mask(bits);
    const u32 r = (a - b - CF) & Mask(bits);
    // The old CF is still needed here, so r is calculated first. In 64 bits, b = 0xFFFFFFFF plus a
    // borrow does not wrap to 0.
    CF = a < u64{b} + CF;
    OF = Sign(a, bits) != Sign(b, bits) && Sign(r, bits) != Sign(a, bits);
    SetSignZeroParity(r, bits);
    return r;
}

u32 Cpu::Inc(u32 a, int bits) {
    // On x86, inc and dec leave the carry flag alone, but Add and Sub overwrite it.
    const bool carry = CF;
    const u32 r = Add(a, 1, bits);
    CF = carry;
    return r;
}

u32 Cpu::Dec(u32 a, int bits) {
    const bool carry = CF;
    const u32 r = Sub(a, 1, bits);
    CF = carry;
    return r;
}

u32 Cpu::Neg(u32 a, int bits) { return Sub(0, a, bits); }

u32 Cpu::Shl(u32 a, u32 n, int bits) {
    a &= Mask(bits);
    n &= 31;
    // A shift by 0 leaves all flags as they were.
    if (n == 0) return a;
    const u64 shifted = u64{a} << n;
    const u32 r = static_cast<u32>(shifted) & Mask(bits);
    // Bit `bits` is the last one shifted out. With 8 bits, 0x81 << 1 = 0x102, so r is 2, and CF
    // and OF are set.
    CF = shifted >> bits & 1;
    SetSignZeroParity(r, bits);
    OF = CF != Sign(r, bits);
    return r;
}

u32 Cpu::Shr(u32 a, u32 n, int bits) {
    a &= Mask(bits);
    n &= 31;
    if (n == 0) return a;
    CF = a >> (n - 1) & 1;
    SetSignZeroParity(a >> n, bits);
    OF = Sign(a, bits);
    return a >> n;
}

u32 Cpu::Sar(u32 a, u32 n, int bits) {
    n &= 31;
    if (n == 0) return a & Mask(bits);
    // Sign extension makes counts beyond the operand's width work: with 8 bits, 0x80 shifted by 9
    // gives 0xFF.
    const i32 v = bits == 32   ? static_cast<i32>(a)
                  : bits == 16 ? static_cast<i16>(a)
                               : static_cast<std::int8_t>(a);
    CF = v >> (n - 1) & 1;
    const u32 r = static_cast<u32>(v >> n) & Mask(bits);
    SetSignZeroParity(r, bits);
    OF = false;
    return r;
}

u32 Cpu::Imul(u32 a, u32 b) {
    const i64 product = i64{static_cast<i32>(a)} * static_cast<i32>(b);
    const i32 r = static_cast<i32>(product);
    // Both flags tell that the product does not fit in 32 signed bits.
    CF = OF = product != r;
    SetSignZeroParity(static_cast<u32>(r), 32);
    return static_cast<u32>(r);
}

void Cpu::Imul1(u32 b, int bits) {
    Need32Bits("imul r/m", bits);
    const i64 product = i64{static_cast<i32>(eax)} * static_cast<i32>(b);
    eax = static_cast<u32>(product);
    edx = static_cast<u32>(static_cast<u64>(product) >> 32);
    CF = OF = product != static_cast<i32>(product);
}

void Cpu::Mul1(u32 b, int bits) {
    Need32Bits("mul r/m", bits);
    const u64 product = u64{eax} * b;
    eax = static_cast<u32>(product);
    edx = static_cast<u32>(product >> 32);
    CF = OF = edx != 0;
}

void Cpu::Div1(u32 b, int bits) {
    Need32Bits("div r/m", bits);
    const u64 n = u64{edx} << 32 | eax;
    const u32 quotient = b ? static_cast<u32>(n / b) : 0;
    // The remainder needs the old eax, so it comes before the quotient is stored. Low halves
    // suffice, modulo 2^32: for edx = 1, eax = 0 and b = 3, the quotient is 0x55555555 and the
    // remainder 1.
    edx = eax - quotient * b;
    eax = quotient;
}

void Cpu::Idiv1(u32 b, int bits) {
    Need32Bits("idiv r/m", bits);
    const i64 n = static_cast<i64>(u64{edx} << 32 | eax);
    const i32 d = static_cast<i32>(b);
    // Dividing the smallest integer by -1 would overflow; the result is the dividend.
    const i64 wide = d == 0 ? 0 : d == -1 ? static_cast<i64>(0 - static_cast<u64>(n)) : n / d;
    const u32 quotient = static_cast<u32>(wide);
    // The quotient is rounded towards zero, so the remainder has the dividend's sign: -7 / 2 gives
    // -3 and -1.
    edx = eax - quotient * b;
    eax = quotient;
}

void Cpu::Movs(int size, bool rep) {
    if (size != 2 && size != 4) size = 1;
    const u32 step = DF ? 0u - static_cast<u32>(size) : static_cast<u32>(size);
    // Elements are copied one at a time, in order. With overlapping blocks, later reads see
    // earlier writes, which a block copy would change.
    for (u32 count = rep ? ecx : 1; count > 0; --count, esi += step, edi += step) {
        if (size == 4)
            W32(edi, R32(esi));
        else if (size == 2)
            W16(edi, R16(esi));
        else
            W8(edi, R8(esi));
    }
    if (rep) ecx = 0;
}

void Cpu::Stos(int size, bool rep) {
    if (size != 2 && size != 4) size = 1;
    const u32 step = DF ? 0u - static_cast<u32>(size) : static_cast<u32>(size);
    for (u32 count = rep ? ecx : 1; count > 0; --count, edi += step) {
        if (size == 4)
            W32(edi, eax);
        else if (size == 2)
            W16(edi, eax);
        else
            W8(edi, eax);
    }
    if (rep) ecx = 0;
}

u32 Cpu::Alloc(u32 size) {
    const u32 block = HeapNext;
    // A size of 0 counts as 4, so that each block gets its own address. The 15 rounds up to a
    // multiple of 16: from 0x70000000, 20 bytes move HeapNext to 0x70000020.
    const u64 end = u64{block} + std::max(size, 4u) + 15;
    // Thrown before HeapNext changes, so a smaller request can still succeed.
    if (end >= u64{1} << 32) throw OutOfMemoryException("emulated heap is full");
    HeapNext = static_cast<u32>(end) & ~15u;
    Fill(block, 0, size);
    return block;
}

}  // namespace Velmora::Exact::X86
