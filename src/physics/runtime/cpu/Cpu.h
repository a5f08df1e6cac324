// The emulated processor on which the PC game's own physics routines run: the registers, flags and calls of a
// 32-bit x86. It does not decode instructions: each routine of the PC program that the physics needs was
// translated to C++, and is the member function F_ + its address in the PC program.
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

// A C++ function that replaces a routine of the PC program: it reads its arguments with Arg, does the work on
// the emulated processor, and returns with Ret.
using Helper = void (*)(Cpu&);

// Thrown for a call to an address that has no translated routine and no helper, or to an import that is not
// implemented, unless OnMissingCall handles it.
class MissingCallException : public Exception {
  public:
    explicit MissingCallException(u32 target);
    const u32 Target;  // the address that was called, or that of the import (Cpu::ImportNames)
};

// Use it from one thread at a time. Results are only right while the host's floating-point unit rounds to
// nearest and keeps denormals; Invoke ensures this for the routines that it calls.
class Cpu : public PagedMemory {
  public:
    u32 eax = 0, ebx = 0, ecx = 0, edx = 0, esi = 0, edi = 0, ebp = 0, esp = 0;
    std::map<u32, i64> Prof;  // for counters of the game logic; nothing here uses it
    bool CF = false, ZF = false, SF = false, OF = false, PF = false, DF = false;
    std::any Owner;             // the CarPhysics that this processor belongs to
    u32 HeapNext = 0x70000000;  // next free address of the emulated heap
    u32 TickCount = 0;          // the time in milliseconds that the PC program's timer functions return

    // IntegerOperations.cpp
    //
    // Instructions of the x86, with its names and its effects on the flags. The numbers have 8, 16 or 32
    // bits. The functions whose names end in 1 are the variants with one operand: they use eax and edx, too,
    // and only support 32 bits. SetLogic sets the flags for the result of And, Or or Xor.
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
    // Copy memory from esi to edi, or fill it with eax: one element of `size` bytes or, with `rep`, ecx
    // elements.
    void Movs(int size, bool rep);
    void Stos(int size, bool rep);

    // Allocates a zero-filled block on the emulated heap. Blocks are never freed.
    u32 Alloc(u32 size);
    // Rounds a size up to a multiple of 8, as the PC program's node allocator does. A size too close to 4 GiB
    // is returned unchanged; Alloc throws for it.
    static constexpr u32 NodeSize(u32 size) { return size > ~7u ? size : (size + 7) & ~7u; }

    // FloatingPoint.cpp
    //
    // Translated routines return floating-point numbers in FRet. Only some helpers use the emulated x87
    // register stack, for arguments and results that the PC program passes there.
    double FRet = 0;
    // For debugging: while Pc is not 0, the first NaN or infinity that reaches the x87 stack is recorded.
    // FirstBadChain then gets the return addresses on the emulated stack, and FirstBadPc gets Pc.
    u32 Pc = 0;
    u32 FirstBadPc = 0;
    std::string FirstBadChain;

    // The x87 register stack. ST(0) is the top value, ST(1) the one below it.
    void FPush(double v);
    void FPop();
    double ST(i32 i) const;
    void SetST(i32 i, double v);
    i32 FDepth() const { return _depth; }  // number of values on the stack
    void FClear() { _depth = 0; }          // removes all values
    void FCom(double a, double b);         // compares two numbers, and sets flags in the status word
    u32 FStatus() const;                   // the status word
    // Stores v as an integer of `size` bytes, rounded to the nearest; halves go to the even neighbour.
    void FistpValue(u32 a, int size, double v);
    void Fistp(u32 a, int size);  // stores ST(0) like FistpValue, and removes it from the stack

    // The SSE registers xmm0 to xmm7, each with four floats. XmmOp combines the floats of two registers by
    // `op`: '+', '-', '*' or '/'.
    void LoadXmm(int r, u32 a);
    void StoreXmm(int r, u32 a);
    void CopyXmm(int d, int s);
    void XmmOp(int d, int s, char op);
    void Shufps(int d, int s, int imm);

    // Calls.cpp, Imports.cpp
    //
    // Call calls the routine at an address of the PC program, CallImport a function that the PC program
    // imports from a system library. The caller has already pushed the arguments and the return address.
    void Call(u32 target);
    void CallImport(u32 slot);
    // Calls a routine from ordinary C++ code: pushes the arguments and a return address that is never used.
    void Invoke(u32 target, u32 thisPtr, std::span<const u32> args);
    void Invoke(u32 target, u32 thisPtr, std::initializer_list<u32> args = {}) {
        Invoke(target, thisPtr, std::span(args.begin(), args.size()));
    }

    // For helpers: Arg and ArgF read the stack argument with index i. Ret returns to the caller and removes
    // that many bytes of arguments from the stack.
    u32 Arg(u32 i) { return R32(esp + 4 + 4 * i); }
    float ArgF(u32 i) { return RF32(esp + 4 + 4 * i); }
    void Ret(u32 argBytes) { esp += 4 + argBytes; }

    // Helpers.cpp, Imports.cpp
    //
    // All emulated processors share these tables, without a lock: add helpers before the first processor
    // runs.
    static void AddHelper(u32 address, Helper helper) { Helpers()[address] = helper; }
    static std::unordered_map<u32, Helper>& Helpers();
    static const std::unordered_map<u32, const char*>& ImportNames();
    // Called for an address that has neither a translated routine nor a helper, and for an import that is not
    // implemented; then `target` is the address of the import (ImportNames). OnMissingCall can do the work of
    // the missing routine, return to the caller with Ret, and return true. If it returns false,
    // MissingCallException is thrown.
    std::function<bool(Cpu&, u32 target)> OnMissingCall;

    // The translated routines. Their code is in physics/translated/.
#define ROUTINE_ADDRESS(address) void F_##address();
#include "physics/runtime/cpu/Routines.def"
#undef ROUTINE_ADDRESS

  private:
    static u32 Mask(int bits) { return bits == 32 ? ~0u : (1u << bits) - 1; }
    static bool Sign(u32 v, int bits) { return v >> (bits - 1) & 1; }
    static bool Parity(u32 v) { return !(std::popcount(v & 0xFF) & 1); }
    void SetSignZeroParity(u32 r, int bits);
    void RecordFirstBad(double v);
    // Read and write one of the four floats in an SSE register.
    float Lane(int r, int i) const { return std::bit_cast<float>(_xmm[r * 4 + i]); }
    void SetLane(int r, int i, float f) { _xmm[r * 4 + i] = std::bit_cast<u32>(f); }
    bool CallTranslated(u32 target);  // returns false if there is no translated routine at the address
    void MissingCall(u32 target);     // calls OnMissingCall, or throws

    double _st[8] = {};
    i32 _depth = 0;  // number of values on the x87 stack
    i32 _base = 0;   // index of ST(0) in _st
    u16 _status = 0;
    u32 _xmm[32] = {};
};

// ToI32 and ToI64 convert a whole number to an integer. Numbers that are too large or too small give the
// nearest integer, NaN gives 0, and infinities give the smallest integer.
i32 ToI32(double v);
i64 ToI64(double v);
// Rounds towards zero, as the PC program does. For a 32-bit integer it uses the low half of the result.
inline i64 Truncated(double v) { return ToI64(std::trunc(v)); }

}  // namespace Velmora::Exact::X86
