// The emulated floating-point units (x87 and SSE), and the conversion of numbers to integers.
#include <cmath>
#include <limits>

#include <fmt/format.h>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

namespace {

// Keeps up to eight x87 values as doubles in a ring: _base is the index of the top value and
// _depth the number of values, so a push moves _base down and a pop moves it up. FCom leaves its
// result in _status, which FStatus combines with a stack pointer derived from _depth. SSE
// registers hold raw 32-bit words that become floats only for arithmetic. While Pc is set, values
// pushed or replaced on the x87 stack also pass through RecordFirstBad.
constexpr u16 C0 = 0x100, C2 = 0x400, C3 = 0x4000;

template <class I> I Convert(double v) {
    // NaN must be caught first: it fails both range comparisons below and would reach the cast,
    // which is undefined for it.
    if (std::isnan(v)) return 0;
    if (std::isinf(v)) return std::numeric_limits<I>::min();
    // `end` is one more than the largest integer. Unlike that integer, it is exact as a double.
    const double end = std::ldexp(1.0, std::numeric_limits<I>::digits);
    if (v >= end) return std::numeric_limits<I>::max();
    if (v < -end) return std::numeric_limits<I>::min();
    return static_cast<I>(v);
}

}  // namespace

i32 ToI32(double v) { return Convert<i32>(v); }
i64 ToI64(double v) { return Convert<i64>(v); }

void Cpu::FPush(double v) {
    if (Pc) RecordFirstBad(v);
    if (_depth == 8) throw InvalidOperationException("x87 stack overflow");
    ++_depth;
    _base = (_base - 1) & 7;
    _st[_base] = v;
}

void Cpu::FPop() {
    if (_depth == 0) throw InvalidOperationException("x87 stack underflow");
    --_depth;
    _base = (_base + 1) & 7;
}

double Cpu::ST(i32 i) const {
    if (i < 0 || i >= _depth) throw InvalidOperationException(fmt::format("x87 st({}) empty", i));
    return _st[(_base + i) & 7];
}

void Cpu::SetST(i32 i, double v) {
    if (i < 0 || i >= _depth) throw InvalidOperationException(fmt::format("x87 st({}) empty", i));
    if (Pc) RecordFirstBad(v);
    _st[(_base + i) & 7] = v;
}

void Cpu::FCom(double a, double b) {
    _status &= static_cast<u16>(~(C0 | C2 | C3));
    if (std::isunordered(a, b))
        _status |= C0 | C2 | C3;
    else if (a < b)
        _status |= C0;
    else if (a == b)
        _status |= C3;
}

// Bits 11 to 13 hold the stack top, counted down from 0: one value gives -1 & 7 = 7, so 0x3800. It
// comes from _depth because FClear does not reset _base.
u32 Cpu::FStatus() const { return (_status & 0xC7FFu) | static_cast<u32>(-_depth & 7) << 11; }

void Cpu::FistpValue(u32 a, int size, double v) {
    const double rounded = std::nearbyint(v);
    if (size == 4)
        W32(a, static_cast<u32>(ToI32(rounded)));
    else if (size == 2)
        W16(a, static_cast<u32>(ToI32(rounded)));
    else
        Put(Ptr<i64>(a), ToI64(rounded));
}

void Cpu::Fistp(u32 a, int size) {
    FistpValue(a, size, ST(0));
    FPop();
}

// Remembers where the first value that is not finite was calculated, and the return addresses on the emulated
// stack.
void Cpu::RecordFirstBad(double v) {
    // A nonzero FirstBadPc means that a value was already recorded; set it back to 0 to record
    // again.
    if (FirstBadPc || std::isfinite(v)) return;
    FirstBadPc = Pc;
    FirstBadChain.clear();
    u32 frame = ebp;
    // Each frame holds the caller's ebp, with the return address 4 bytes above it. The limits end
    // the walk when ebp does not hold a frame address.
    for (int depth = 0; depth < 8 && frame > 0x1000 && frame < 0x10000000; ++depth) {
        FirstBadChain += fmt::format(" <- 0x{:X}", R32(frame + 4));
        frame = R32(frame);
    }
}

void Cpu::LoadXmm(int r, u32 a) {
    for (u32 i = 0; i < 4; ++i) _xmm[r * 4 + i] = R32(a + 4 * i);
}

void Cpu::StoreXmm(int r, u32 a) {
    for (u32 i = 0; i < 4; ++i) W32(a + 4 * i, _xmm[r * 4 + i]);
}

void Cpu::CopyXmm(int d, int s) {
    for (int i = 0; i < 4; ++i) _xmm[d * 4 + i] = _xmm[s * 4 + i];
}

void Cpu::XmmOp(int d, int s, char op) {
    for (int i = 0; i < 4; ++i) {
        const float a = Lane(d, i);
        const float b = Lane(s, i);
        SetLane(d, i, op == '*' ? a * b : op == '+' ? a + b : op == '-' ? a - b : a / b);
    }
}

void Cpu::Shufps(int d, int s, int imm) {
    // All four words are read before any is written, since d and s can be the same register. With
    // d == s and imm = 0x1B, the indices are 3, 2, 1, 0, which reverses the register.
    const u32 lanes[4] = {_xmm[d * 4 + (imm & 3)], _xmm[d * 4 + (imm >> 2 & 3)], _xmm[s * 4 + (imm >> 4 & 3)],
                          _xmm[s * 4 + (imm >> 6 & 3)]};
    for (int i = 0; i < 4; ++i) _xmm[d * 4 + i] = lanes[i];
}

}  // namespace Velmora::Exact::X86
