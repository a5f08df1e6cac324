// The engine's queue of textures to load. They are loaded in the order of their priorities, and only as fast
// as a budget of bytes per second allows.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/engine/EngineTexture.h"
#include "physics/translated/engine/LogSink.h"
#include "physics/translated/lib/Locks.h"

namespace Velmora::Exact::X86 {

// An element of the queue.
struct ManagedObject : RefCounted {
    enum Status : u8 { TextureToLoad = 3 };  // in this state, the object is a TextureRequest

    static constexpr Field<ManagedObject, u8> State{12};
    static constexpr Field<ManagedObject, u32> SortKey{16};  // the lowest one is loaded first
    static constexpr Field<ManagedObject, u32> Priority{20};
    // An object whose 4-byte word at offset 12 is added to Priority to give SortKey, or null.
    static constexpr Field<ManagedObject, Ptr<void>> Parent{24};

    enum Slot : u32 { IsFinished = 5 };  // returns whether the object can leave the queue
};

struct TextureRequest : ManagedObject {
    static constexpr Field<TextureRequest, Handle> Texture{28};
    static constexpr Field<TextureRequest, Handle> Source{36};
    // An object whose 4-byte word at offset 4 is cleared when the request is retired, or null. Refused
    // requests leave the queue without being retired.
    static constexpr Field<TextureRequest, Ptr<void>> Link{40};
    static constexpr Field<TextureRequest, u8> Flag{44};  // passed on to the texture factory

    enum SourceSlot : u32 { ByteCount = 3 };  // returns how many bytes will be loaded
};

struct ObjectManager : EngineObject {
    static constexpr u32 Vtable = 0x10E87F0, Never = ~0u, MaxBudget = 0x500000;

    static constexpr Field<ObjectManager, VectorOf<Ptr<ManagedObject>>> Requests{12};
    static constexpr Field<ObjectManager, VectorOf<Ptr<ManagedObject>>> Others{24};  // not used
    static constexpr Field<ObjectManager, CriticalSection> Lock{36};

    // When the manager last started requests (or Never), and the least time until it does so again. Then the
    // same for retiring requests. All in milliseconds.
    static constexpr Field<ObjectManager, u32> LastStart{60};
    static constexpr Field<ObjectManager, u32> StartInterval{64};
    static constexpr Field<ObjectManager, u32> LastRetire{68};
    static constexpr Field<ObjectManager, u32> RetireInterval{72};

    static constexpr Field<ObjectManager, u32> Budget{76};  // how many bytes may be loaded now
    static constexpr Field<ObjectManager, u32> BytesPerSecond{80};
    static constexpr Field<ObjectManager, u32> PausedUntil{84};  // a time, or Never if loading is not paused
    static constexpr Field<ObjectManager, Ptr<LogSink>> Log{88};
};

void WriteManagerLog(Cpu& cpu, Ptr<ObjectManager> manager, Ptr<u16> text);

// Removes the finished requests from the queue, and sorts the others by SortKey.
void RetireRequests(Cpu& cpu, Ptr<ObjectManager> manager);
// Starts to load the first requests of the queue, as long as the budget allows.
void StartRequests(Cpu& cpu, Ptr<ObjectManager> manager, u32 now);

}  // namespace Velmora::Exact::X86
