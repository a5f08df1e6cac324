// Container and engine routines that the object registry calls by address.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86::Registry {

// Queues of ids.
inline constexpr u32 PushId = 0xE6AD5D, PopId = 0xE6B01C, CountIds = 0xE6AE50, ClearIds = 0xE6AE8C;
// The map of instances.
inline constexpr u32 ClearMap = 0x63D4E5, FindInMap = 0xE6BBD8, MakeRoomInMap = 0xE6B5D3,
                     InsertInMap = 0xE6B0A0, EraseFromMap = 0xE6ADC2, CopyMatrices = 0x4EEA4C,
                     CopyFades = 0xE30BC1;
// Buffers of the device.
inline constexpr u32 CreateVertexBuffer = 0xDB082B, CreateIndexBuffer = 0xDB0896, LockVertices = 0xE066DF,
                     LockIndices = 0xE06506, UnlockVertices = 0xE06750, UnlockIndices = 0xE06569;
// Registered objects.
inline constexpr u32 BindBuffers = 0xE2B80B, UnbindBuffers = 0xE2BCDC, UseOwnGeometry = 0xE2BAB6,
                     PartCount = 0xE26FA6, HasPart = 0xE27001, PartModel = 0xE27047, PartMatrix = 0xE27061;
// Not part of this program: asks whether an object takes a detail class; adds to the side list.
inline constexpr u32 TakesLevel = 0xE24A54, AddToSideList = 0xE8EC24;

template <class R = void, class... A> R Call(Cpu& cpu, u32 routine, Ptr<void> self, A... arguments) {
    return CallAddress<R>(cpu, From{routine}, routine, self, arguments...);
}

// Calls f with the address of a copy of the value.
template <class T, class F> void ByAddress(Cpu& cpu, const T& value, F f) {
    Frame frame(cpu, From{0});
    const Ptr<T> at = frame.Local<T>();
    cpu.Put(at, value);
    f(at);
    frame.Leave();
}

}  // namespace Velmora::Exact::X86::Registry
