// Connects translated routines, which are ordinary C++ functions, with the calling conventions of the PC
// program: ROUTINE makes a routine callable by its address, and CallAddress, CallSlot and CallImport call by
// address.
//
// A routine works on typed addresses. Other routines call it directly:
//
//     // Stores the cross product of a and b in out, which may be the same vector as a or b.
//     Ptr<Vec3> CrossProduct(Cpu& cpu, Ptr<Vec3> out, Ptr<Vec3> a, Ptr<Vec3> b) {
//         cpu.Put(out, Cross(cpu.Get(a), cpu.Get(b)));
//         return out;
//     }
//     ROUTINE(00559638, Cdecl, CrossProduct)
//
// ROUTINE defines Cpu::F_00559638, which is called for the address 0x559638. It reads the arguments from the
// emulated stack, calls CrossProduct, stores the result in a register, and removes the return address and,
// depending on the convention, the arguments from the stack.
//
// Parameters can be Ptr<T>, integers, bool, F32, double, and structures passed by value. The first parameter
// of a Thiscall routine is its object. Results can be of the same types, except structures: F32 and double
// are returned in FRet, all others in eax, or in edx and eax if they have 64 bits. See also ByteInAl and
// FRetAndEax.
#pragma once

#include <cassert>
#include <tuple>
#include <utility>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

// The result type of a routine that returns a byte in al, the low byte of eax, and leaves the other bytes
// unchanged.
struct ByteInAl {
    u8 Value;
    constexpr operator u8() const { return Value; }
};

// The result type of a routine that returns a number in FRet and also sets eax.
struct FRetAndEax {
    double FRet;
    u32 Eax;
};

// The calling convention of a routine. With Stdcall and Thiscall, the routine itself removes its arguments
// from the stack; with Cdecl, the caller does. Thiscall passes the first parameter, the object, in ecx.
enum class Convention { Cdecl, Stdcall, Thiscall };

namespace Detail {

template <class T> inline constexpr u32 StackBytes = (sizeof(T) + 3) & ~3u;

template <class T> T ReadArgument(Cpu& cpu, u32 address) {
    if constexpr (std::is_same_v<T, bool>)
        return cpu.R8(address) != 0;
    else
        return cpu.Get(Ptr<T>(address));
}

template <class T> void WriteArgument(Cpu& cpu, u32 address, T value) {
    if constexpr (sizeof(T) < 4)
        cpu.W32(address, static_cast<u32>(value));
    else
        cpu.Put(Ptr<T>(address), value);
}

template <class R> void SetResult(Cpu& cpu, const R& result) {
    if constexpr (std::is_same_v<R, ByteInAl>)
        cpu.eax = (cpu.eax & ~0xFFu) | result.Value;
    else if constexpr (std::is_same_v<R, FRetAndEax>) {
        cpu.FRet = result.FRet;
        cpu.eax = result.Eax;
    } else if constexpr (std::is_same_v<R, F32> || std::is_floating_point_v<R>)
        cpu.FRet = result;
    else if constexpr (std::is_integral_v<R> && sizeof(R) == 8) {
        cpu.eax = static_cast<u32>(result);
        cpu.edx = static_cast<u32>(static_cast<u64>(result) >> 32);
    } else if constexpr (std::is_integral_v<R>)
        cpu.eax = static_cast<u32>(result);
    else
        cpu.eax = result.Address;
}

template <class R> R ReadResult(Cpu& cpu) {
    if constexpr (std::is_void_v<R>)
        return;
    else if constexpr (std::is_same_v<R, ByteInAl>)
        return ByteInAl{static_cast<u8>(cpu.eax)};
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

// Reads all arguments from the emulated stack. The first one is at `address`.
template <class... P> std::tuple<P...> ReadArguments(Cpu& cpu, u32 address) {
    [[maybe_unused]] auto next = [&address](u32 size) { return std::exchange(address, address + size); };
    return std::tuple<P...>{ReadArgument<P>(cpu, next(StackBytes<P>))...};
}

// Calls the C++ function and stores its result.
template <class R, class F, class Tuple> void CallFunction(Cpu& cpu, F function, Tuple&& arguments) {
    auto call = [&](auto... a) { return function(cpu, a...); };
    if constexpr (std::is_void_v<R>)
        std::apply(call, arguments);
    else
        SetResult(cpu, std::apply(call, arguments));
}

// Does what ROUTINE promises: reads the arguments, calls the function, and returns to the caller on the
// emulated stack.
template <Convention C, class R, class... P> void RunRoutine(Cpu& cpu, R (*function)(Cpu&, P...)) {
    static_assert(C != Convention::Thiscall);
    CallFunction<R>(cpu, function, ReadArguments<P...>(cpu, cpu.esp + 4));
    cpu.esp += 4 + (C == Convention::Cdecl ? 0 : (StackBytes<P> + ... + 0));
}

template <Convention C, class R, class T, class... P>
requires(C == Convention::Thiscall) void RunRoutine(Cpu& cpu, R (*function)(Cpu&, Ptr<T>, P...)) {
    CallFunction<R>(cpu, function,
                    std::tuple_cat(std::tuple(Ptr<T>(cpu.ecx)), ReadArguments<P...>(cpu, cpu.esp + 4)));
    cpu.esp += 4 + (StackBytes<P> + ... + 0);
}

}  // namespace Detail

#define ROUTINE(address, convention, function) \
    void Cpu::F_##address() { Detail::RunRoutine<Convention::convention>(*this, &function); }

// The return address that a translated routine pushes when it calls by address. Only hooks and
// Cpu::FirstBadChain read it. If the address of the call in the PC program is unknown, use that of the
// calling routine, or 0 in shared functions.
struct From {
    u32 ReturnAddress;
};

namespace Detail {

// Pushes the arguments and the return address, and calls `call`. Afterwards esp has its old value, whether
// the callee has removed the arguments or not. If the call throws, the registers stay as they were at that
// moment.
template <class R, class Call, class... A>
R CallWithArguments(Cpu& cpu, From from, Ptr<void> self, Call call, A... a) {
    const u32 esp = cpu.esp;
    u32 address = esp - (StackBytes<A> + ... + 0);
    cpu.esp = address - 4;
    (WriteArgument(cpu, std::exchange(address, address + StackBytes<A>), a), ...);
    cpu.W32(cpu.esp, from.ReturnAddress);
    cpu.ecx = self.Address;
    call();
#ifndef __OPTIMIZE__  // true in one of CI's builds
    // The callee must have removed all arguments or none. Otherwise it expects other arguments than these.
    assert(cpu.esp == esp || cpu.esp == esp - (StackBytes<A> + ... + 0));
#endif
    cpu.esp = esp;
    return ReadResult<R>(cpu);
}

}  // namespace Detail

// Calls the routine at an address of the PC program. `self` is the object of a Thiscall routine, otherwise
// Ptr<void>().
template <class R = void, class... A> R CallAddress(Cpu& cpu, From from, u32 target, Ptr<void> self, A... a) {
    return Detail::CallWithArguments<R>(
        cpu, from, self, [&] { cpu.Call(target); }, a...);
}

// Calls the function in a slot of the object's vtable.
template <class R = void, class... A> R CallSlot(Cpu& cpu, From from, Ptr<void> object, u32 slot, A... a) {
    return CallAddress<R>(cpu, from, cpu.R32(cpu.R32(object.Address) + 4 * slot), object, a...);
}

// Calls a function that the PC program imports from a system library. `slot` is the address of the import.
// `self` is the object if it is a member function, otherwise Ptr<void>().
template <class R = void, class... A> R CallImport(Cpu& cpu, From from, u32 slot, Ptr<void> self, A... a) {
    return Detail::CallWithArguments<R>(
        cpu, from, self, [&] { cpu.CallImport(slot); }, a...);
}

// Space on the emulated stack for local variables whose addresses are passed to a callee. Call Leave before
// returning. There is no destructor that does this, because the stack must stay unchanged after an exception.
class StackFrame {
  public:
    StackFrame(Cpu& cpu, From routine) : _cpu(cpu), _esp(cpu.esp) {
        cpu.W32(cpu.esp -= 4, routine.ReturnAddress);
        cpu.W32(cpu.esp -= 4, cpu.ebp);
        cpu.ebp = cpu.esp;
    }

    // Returns the address of `count` uninitialised variables.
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
