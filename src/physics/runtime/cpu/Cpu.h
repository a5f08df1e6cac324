// The processor model on which the PC game's own physics routines run: a 32-bit x86 without an instruction
// decoder. Each routine of the PC program that the physics needs stands here as an operation F_ + its
// address.
#pragma once

#include <any>
#include <initializer_list>
#include <map>
#include <span>
#include <string>
#include <unordered_map>

#include "base/Errors.h"
#include "physics/runtime/cpu/PagedMemory.h"

namespace Velmora::Exact::X86 {

class Cpu;

// Stands in for a PC routine: does its work on the model, and returns by Ret.
using Helper = void (*)(Cpu&);

// A call that no routine, helper or handler serves.
class MissingCallException : public Exception {
  public:
    explicit MissingCallException(u32 target);
    const u32 Target;
};

// One thread at a time. The model expects the host's floating point to round to nearest with denormals on;
// Invoke sees to that.
class Cpu : public PagedMemory {
  public:
    u32 eax = 0, ebx = 0, ecx = 0, edx = 0, esi = 0, edi = 0, ebp = 0, esp = 0;
    std::map<u32, i64> Prof;  // for the caller's own counts
    bool CF = false, ZF = false, SF = false, OF = false, PF = false, DF = false;
    std::any Owner;  // who drives this model
    u32 HeapNext = 0x70000000;
    u32 TickCount = 0;  // what the timer imports answer

    // Integer operations of 8, 16 or 32 bits.
    u32 SetLogic(u32 r, int bits);
    u32 Add(u32 a, u32 b, int bits);
    u32 Adc(u32 a, u32 b, int bits);
    u32 Sub(u32 a, u32 b, int bits);
    u32 Sbb(u32 a, u32 b, int bits);
    u32 And(u32 a, u32 b, int bits) { return SetLogic(a & b, bits); }
    u32 Or(u32 a, u32 b, int bits) { return SetLogic(a | b, bits); }
    u32 Xor(u32 a, u32 b, int bits) { return SetLogic(a ^ b, bits); }
    u32 Inc(u32 a, int bits);
    u32 Dec(u32 a, int bits);
    u32 Neg(u32 a, int bits);
    u32 Not(u32 a, int bits) { return ~a & Mask(bits); }
    u32 Shl(u32 a, u32 n, int bits);
    u32 Shr(u32 a, u32 n, int bits);
    u32 Sar(u32 a, u32 n, int bits);
    u32 Imul(u32 a, u32 b);
    void Imul1(u32 b, int bits);
    void Mul1(u32 b, int bits);
    void Div1(u32 b, int bits);
    void Idiv1(u32 b, int bits);
    void Movs(int size, bool rep);
    void Stos(int size, bool rep);

    // A zero-filled block of the emulated heap, which never frees.
    u32 Alloc(u32 size);
    // What the program's node allocator makes of a size: a multiple of 8. One too large for that stays, for
    // Alloc to refuse.
    static constexpr u32 NodeSize(u32 size) { return size > ~7u ? size : (size + 7) & ~7u; }

    // The x87 stack serves only the helpers that take or give values on it; routines answer in FRet.
    double FRet = 0;
    u32 Pc = 0;  // when set, the first value that is not finite is noted below
    u32 FirstBadPc = 0;
    std::string FirstBadChain;
    void FPush(double v);
    void FPop();
    double ST(i32 i) const;
    void SetST(i32 i, double v);
    i32 FDepth() const { return _top; }
    void FClear() { _top = 0; }
    void FCom(double a, double b);
    u32 FStatus() const;
    void FistpValue(u32 a, int size, double v);
    void Fistp(u32 a, int size);

    // Registers xmm0 to xmm7 of four lanes.
    void LoadXmm(int r, u32 a);
    void StoreXmm(int r, u32 a);
    void CopyXmm(int d, int s);
    void XmmOp(int d, int s, char op);
    void Shufps(int d, int s, int imm);

    // Calls by PC address. Arguments and return address are already pushed.
    void Call(u32 target);
    void CallImport(u32 slot);
    // Entry from host code: pushes the arguments and a return sentinel, then calls.
    void Invoke(u32 target, u32 thisPtr, std::span<const u32> args);
    void Invoke(u32 target, u32 thisPtr, std::initializer_list<u32> args = {}) {
        Invoke(target, thisPtr, std::span(args.begin(), args.size()));
    }

    // For helpers: the stack arguments at entry, and the return with the bytes to remove.
    u32 Arg(u32 i) { return R32(esp + 4 + 4 * i); }
    float ArgF(u32 i) { return RF32(esp + 4 + 4 * i); }
    void Ret(u32 argBytes) { esp += 4 + argBytes; }

    // For all models, and without a lock: to be called before the first car drives.
    static void AddHelper(u32 address, Helper helper) { Helpers()[address] = helper; }
    static std::unordered_map<u32, Helper>& Helpers();
    static const std::unordered_map<u32, const char*>& ImportNames();
    // Asked for what nothing else serves; true when it did the work, pops included.
    std::function<bool(Cpu&, u32 target)> OnMissingCall;

#define ROUTINE_ADDRESS(address) void F_##address();
#include "physics/runtime/cpu/Routines.def"
#undef ROUTINE_ADDRESS

  private:
    static u32 Mask(int bits) { return bits == 32 ? ~0u : (1u << bits) - 1; }
    static bool Sign(u32 v, int bits) { return v >> (bits - 1) & 1; }
    static bool Parity(u32 v) { return !(std::popcount(v & 0xFF) & 1); }
    void SZP(u32 r, int bits);
    void CheckBad(double v);
    float X(int r, int i) const { return std::bit_cast<float>(_xmm[r * 4 + i]); }
    void SetX(int r, int i, float f) { _xmm[r * 4 + i] = std::bit_cast<u32>(f); }
    bool CallTranslated(u32 target);
    void MissingCall(u32 target);

    double _st[8] = {};
    i32 _top = 0;   // depth
    i32 _base = 0;  // slot of ST(0)
    u16 _sw = 0;
    u32 _xmm[32] = {};
};

// The one conversion of numbers to integers, for a value that is already integral.
i32 ToI32(double v);
i64 ToI64(double v);
// The PC program's cut to an integer, towards zero. It takes the low half where it wants 32 bits.
inline i64 Truncated(double v) { return ToI64(std::trunc(v)); }

}  // namespace Velmora::Exact::X86
