// The engine's queue of textures to load, worked off by priority as fast as a budget of bytes allows.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/engine/EngineTexture.h"
#include "physics/translated/engine/LogSink.h"
#include "physics/translated/lib/Locks.h"

namespace Velmora::Exact::X86 {

struct ManagedObject : RefCounted {
    enum Phase : u8 { TextureToLoad = 3 };  // the object is a TextureRequest

    static constexpr Field<ManagedObject, u8> State{12};
    static constexpr Field<ManagedObject, u32> SortKey{16};
    static constexpr Field<ManagedObject, u32> Priority{20};
    static constexpr Field<ManagedObject, Ptr<void>> Parent{24};  // its word 12 adds to the priority

    enum Slot : u32 { IsFinished = 5 };
};

struct TextureRequest : ManagedObject {
    static constexpr Field<TextureRequest, Handle> Texture{28};
    static constexpr Field<TextureRequest, Handle> Source{36};
    static constexpr Field<TextureRequest, Ptr<void>> Link{40};  // its word 4 is cleared at the end
    static constexpr Field<TextureRequest, u8> Flag{44};

    enum SourceSlot : u32 { ByteCount = 3 };
};

struct ObjectManager : EngineObject {
    static constexpr u32 Vtable = 0x10E87F0, Never = ~0u, MostBudget = 0x500000;

    static constexpr Field<ObjectManager, VectorOf<Ptr<ManagedObject>>> Requests{12};
    static constexpr Field<ObjectManager, VectorOf<Ptr<ManagedObject>>> Others{24};
    static constexpr Field<ObjectManager, CriticalSection> Lock{36};
    static constexpr Field<ObjectManager, u32> LastStart{60};  // times are in milliseconds
    static constexpr Field<ObjectManager, u32> StartInterval{64};
    static constexpr Field<ObjectManager, u32> LastRetire{68};
    static constexpr Field<ObjectManager, u32> RetireInterval{72};
    static constexpr Field<ObjectManager, u32> Budget{76};  // bytes that may be loaded now
    static constexpr Field<ObjectManager, u32> BytesPerSecond{80};
    static constexpr Field<ObjectManager, u32> PausedUntil{84};
    static constexpr Field<ObjectManager, Ptr<LogSink>> Log{88};
};

void WriteManagerLog(Cpu& cpu, Ptr<ObjectManager> manager, Ptr<u16> text);

// Takes finished requests out and sorts the others.
void RetireRequests(Cpu& cpu, Ptr<ObjectManager> manager);
// Starts requests from the front while the budget allows.
void StartRequests(Cpu& cpu, Ptr<ObjectManager> manager, u32 now);

}  // namespace Velmora::Exact::X86
