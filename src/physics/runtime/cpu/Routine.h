// Makes the entry point of a translated routine from its C++ signature, and calls what lies behind an
// address.
//
// A routine is an ordinary function on typed addresses; other routines call it directly:
//
//     // Cross product; out may be a or b.
//     Ptr<Vec3> CrossProduct(Cpu& cpu, Ptr<Vec3> out, Ptr<Vec3> a, Ptr<Vec3> b) {
//         cpu.Put(out, Cross(cpu.Get(a), cpu.Get(b)));
//         return out;
//     }
//     ROUTINE(00559638, Cdecl, CrossProduct)
//
// ROUTINE defines Cpu::F_00559638, through which class tables and host code reach it: `this` (Thiscall) and
// the stack arguments are read by the parameter types, the result goes where its type says, and the right
// number of bytes is popped. A routine never touches esp, ebx, esi or edi itself.
//
// Parameter types: Ptr<T>, integers, bool, F32 (4 bytes), double and 64-bit integers (8 bytes), and records
// by value. Results: void leaves eax as it was; F32 and double go to FRet; Low8 sets only al.
#pragma once

#include <cassert>
#include <tuple>
#include <utility>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

// A truth value or byte in al; the upper bits of eax keep what they held.
struct Low8 {
    u8 Value;
    constexpr operator u8() const { return Value; }
};

// A number in FRet and a word in eax.
struct NumberAndWord {
    double Number;
    u32 Word;
};

// Where the callee removes its arguments; Thiscall takes its first parameter in ecx.
enum class Convention { Cdecl, Stdcall, Thiscall };

namespace Detail {

template <class T> inline constexpr u32 StackBytes = (sizeof(T) + 3) & ~3u;

template <class T> T ReadArgument(Cpu& cpu, u32 at) {
    if constexpr (std::is_same_v<T, bool>)
        return cpu.R8(at) != 0;
    else
        return cpu.Get(Ptr<T>(at));
}

template <class T> void WriteArgument(Cpu& cpu, u32 at, T value) {
    if constexpr (sizeof(T) < 4)
        cpu.W32(at, static_cast<u32>(value));
    else
        cpu.Put(Ptr<T>(at), value);
}

template <class R> void SetResult(Cpu& cpu, const R& result) {
    if constexpr (std::is_same_v<R, Low8>)
        cpu.eax = (cpu.eax & ~0xFFu) | result.Value;
    else if constexpr (std::is_same_v<R, NumberAndWord>)
        cpu.FRet = result.Number, cpu.eax = result.Word;
    else if constexpr (std::is_same_v<R, F32> || std::is_floating_point_v<R>)
        cpu.FRet = result;
    else if constexpr (std::is_integral_v<R> && sizeof(R) == 8)
        cpu.eax = static_cast<u32>(result), cpu.edx = static_cast<u32>(static_cast<u64>(result) >> 32);
    else if constexpr (std::is_integral_v<R>)
        cpu.eax = static_cast<u32>(result);
    else
        cpu.eax = result.Address;
}

template <class R> R TakeResult(Cpu& cpu) {
    if constexpr (std::is_void_v<R>)
        return;
    else if constexpr (std::is_same_v<R, Low8>)
        return Low8{static_cast<u8>(cpu.eax)};
    else if constexpr (std::is_same_v<R, bool>)
        return (cpu.eax & 0xFF) != 0;
    else if constexpr (std::is_same_v<R, F32>)
        return F32(cpu.FRet);
    else if constexpr (std::is_floating_point_v<R>)
        return cpu.FRet;
    else if constexpr (std::is_integral_v<R> && sizeof(R) == 8)
        return static_cast<R>(u64{cpu.edx} << 32 | cpu.eax);
    else if constexpr (std::is_integral_v<R>)
        return static_cast<R>(cpu.eax);
    else
        return R(cpu.eax);
}

// Reads the parameters in order from where the first one stands.
template <class... P> std::tuple<P...> ReadArguments(Cpu& cpu, u32 at) {
    [[maybe_unused]] auto next = [&at](u32 size) { return std::exchange(at, at + size); };
    return std::tuple<P...>{ReadArgument<P>(cpu, next(StackBytes<P>))...};
}

template <class R, class F, class Tuple> void Run(Cpu& cpu, F function, Tuple&& arguments) {
    auto call = [&](auto... a) { return function(cpu, a...); };
    if constexpr (std::is_void_v<R>)
        std::apply(call, arguments);
    else
        SetResult(cpu, std::apply(call, arguments));
}

template <Convention C, class R, class... P> void Enter(Cpu& cpu, R (*function)(Cpu&, P...)) {
    static_assert(C != Convention::Thiscall);
    Run<R>(cpu, function, ReadArguments<P...>(cpu, cpu.esp + 4));
    cpu.esp += 4 + (C == Convention::Cdecl ? 0 : (StackBytes<P> + ... + 0));
}

template <Convention C, class R, class T, class... P>
requires(C == Convention::Thiscall) void Enter(Cpu& cpu, R (*function)(Cpu&, Ptr<T>, P...)) {
    Run<R>(cpu, function, std::tuple_cat(std::tuple(Ptr<T>(cpu.ecx)), ReadArguments<P...>(cpu, cpu.esp + 4)));
    cpu.esp += 4 + (StackBytes<P> + ... + 0);
}

}  // namespace Detail

#define ROUTINE(address, convention, function) \
    void Cpu::F_##address() { Detail::Enter<Convention::convention>(*this, &function); }

// The return address of a call out of a routine: data that only hooks and stack walks see. Where the PC
// address is not known, the routine's own.
struct From {
    u32 ReturnAddress;
};

namespace Detail {

// Pushes arguments and return address, and leaves esp as it was, whatever the callee removed. After an
// exception the model stands as it did at the failing call.
template <class R, class Enter, class... A>
R CallWith(Cpu& cpu, From from, Ptr<void> self, Enter enter, A... a) {
    const u32 esp = cpu.esp;
    u32 at = esp - (StackBytes<A> + ... + 0);
    cpu.esp = at - 4;
    (WriteArgument(cpu, std::exchange(at, at + StackBytes<A>), a), ...);
    cpu.W32(cpu.esp, from.ReturnAddress);
    cpu.ecx = self.Address;
    enter();
#ifndef __OPTIMIZE__  // as one of CI's builds is
    // The callee removed all arguments or none; else it takes others than it was given.
    assert(cpu.esp == esp || cpu.esp == esp - (StackBytes<A> + ... + 0));
#endif
    cpu.esp = esp;
    return TakeResult<R>(cpu);
}

}  // namespace Detail

// Calls a PC address with the full convention.
template <class R = void, class... A> R CallAddress(Cpu& cpu, From from, u32 target, Ptr<void> self, A... a) {
    return Detail::CallWith<R>(
        cpu, from, self, [&] { cpu.Call(target); }, a...);
}

// Calls a routine through the object's class table, whose address is the object's first word.
template <class R = void, class... A> R CallSlot(Cpu& cpu, From from, Ptr<void> object, u32 slot, A... a) {
    return CallAddress<R>(cpu, from, cpu.R32(cpu.R32(object.Address) + 4 * slot), object, a...);
}

// Calls a function that the PC program imports. `self` is for members; pass Ptr<void>() else.
template <class R = void, class... A> R CallImport(Cpu& cpu, From from, u32 slot, Ptr<void> self, A... a) {
    return Detail::CallWith<R>(
        cpu, from, self, [&] { cpu.CallImport(slot); }, a...);
}

// Stack room for temporaries whose address goes to such a callee; a routine that passes none needs no frame.
// Leave by hand on the normal way out: after an exception the stack stays as it was at the failing call.
class StackFrame {
  public:
    StackFrame(Cpu& cpu, From routine) : _cpu(cpu), _esp(cpu.esp) {
        cpu.W32(cpu.esp -= 4, routine.ReturnAddress);
        cpu.W32(cpu.esp -= 4, cpu.ebp);
        cpu.ebp = cpu.esp;
    }

    template <class T> Ptr<T> Local(u32 count = 1) {
        return Ptr<T>(_cpu.esp -= Detail::StackBytes<T> * count);
    }

    void Leave() {
        _cpu.ebp = _cpu.R32(_cpu.ebp);
        _cpu.esp = _esp;
    }

  private:
    Cpu& _cpu;
    u32 _esp;
};

}  // namespace Velmora::Exact::X86
