// Lends render targets, which are textures that a model is drawn to. There are three sizes (levels). If all
// textures of a size are lent, a model with a lower priority number gets the texture of the one with the
// highest.
#include "physics/translated/engine/EngineTexture.h"
#include "physics/translated/engine/SceneModel.h"
#include "physics/translated/lib/Deques.h"
#include "physics/translated/lib/HashTables.h"
#include "physics/translated/lib/NewAndDelete.h"

namespace Velmora::Exact::X86 {

namespace {

// One lent texture.
struct RenderTargetLease {
    u16 Texture, Unused;    // Texture is an index in RenderTargetPool::Textures
    Ptr<SceneModel> Owner;  // the model that has the texture; the lease keeps a reference to it
    Ptr<u32> Priority;      // address of the owner's priority
};

// Describes a lease as an element of Queue.
struct QueuedLease {
    static constexpr u32 Size = 12, PerBlock = 10;
    static constexpr u32 Owner = 4;

    static void Copy(Cpu& cpu, u32 to, u32 from) {
        cpu.W16(to, cpu.R16(from));
        CopyHandle(cpu, Ptr<Handle>(to + Owner), Ptr<Handle>(from + Owner));
        cpu.W32(to + 8, cpu.R32(from + 8));
    }
    static void Assign(Cpu& cpu, u32 to, u32 from) {
        cpu.W16(to, cpu.R16(from));
        AssignHandle(cpu, Ptr<Handle>(to + Owner), Ptr<Handle>(from + Owner));
        cpu.W32(to + 8, cpu.R32(from + 8));
    }
    static void Destroy(Cpu& cpu, u32 lease) {
        ReleaseReference(cpu, From{0x4E7F72}, Handle(cpu.R32(lease + Owner)));
    }
};

using Leases = Queue<QueuedLease>;
using Entries = QueueRoutines<QueuedLease>;
using Ids = Queue<QueuedId>;

Ptr<RenderTargetLease> ConstructLease(Cpu& cpu, Ptr<RenderTargetLease> lease, Ptr<RenderTargetLease> source) {
    QueuedLease::Copy(cpu, lease.Address, source.Address);
    return lease;
}

// Advances an iterator. Returns the address of the new element, or, if that is in another block, the address
// of the iterator.
u32 AdvanceLease(Cpu& cpu, Ptr<DequeIterator> iterator, i32 count) {
    const u32 node = cpu.Get(iterator).Node;
    const u32 element = Entries::Advance(cpu, iterator, count);
    return cpu.Get(iterator).Node == node ? element : iterator.Address;
}

void DestroyLeases(Cpu& cpu, u32 first, u32 last) {
    for (; first != last; first += QueuedLease::Size) QueuedLease::Destroy(cpu, first);
}

}  // namespace

ROUTINE(00F10FF0, Thiscall, Entries::StepForward)
ROUTINE(00E83C59, Thiscall, Entries::StepBack)
ROUTINE(00E8382F, Thiscall, Entries::Distance)
ROUTINE(00E83875, Thiscall, AdvanceLease)
ROUTINE(00E8378C, Thiscall, ConstructLease)
ROUTINE(00E83C03, Cdecl, DestroyLeases)
ROUTINE(00E832B0, Thiscall, Leases::Append)
ROUTINE(00E83645, Thiscall, Leases::AppendAndAddBlock)
ROUTINE(00E837E5, Thiscall, Leases::RemoveLast)
ROUTINE(00E8392A, Thiscall, Leases::LeaveLastBlock)
ROUTINE(00E834FF, Thiscall, Leases::Clear)
ROUTINE(00E83313, Thiscall, Entries::Erase)
ROUTINE(00E833AD, Thiscall, Entries::EraseTagged)
// The PC program has several versions of these functions, some with additional arguments that have no effect.
ROUTINE(00E8399D, Cdecl, Entries::CopyBackward)
ROUTINE(00E83A51, Cdecl, Entries::CopyBackward)
ROUTINE(00E83AF1, Cdecl, Entries::CopyBackward)
ROUTINE(00E839F7, Cdecl, Entries::CopyForward)
ROUTINE(00E83AA1, Cdecl, Entries::CopyForward)
ROUTINE(00E83B7A, Cdecl, Entries::CopyForward)

namespace {

struct RenderTargetPool {
    static constexpr u32 LevelCount = 3, Never = ~0u;

    // Arrays with one element for each level.
    static constexpr Field<RenderTargetPool, u16> TextureSize{0};  // width and height in pixels
    static constexpr Field<RenderTargetPool, u16> Count{6};        // number of textures
    // The address of an array of handles. The word before that array is its length.
    static constexpr Field<RenderTargetPool, Ptr<Handle>> Textures{12};
    static constexpr Field<RenderTargetPool, Deque> Lent{24};   // queue of RenderTargetLease
    static constexpr Field<RenderTargetPool, Deque> Free{144};  // queue of the indices of free textures

    static constexpr Field<RenderTargetPool, u32> LastSweep{264};  // a time in milliseconds, or Never
    static constexpr Field<RenderTargetPool, u8> SweepIsDue{268};  // 1: SweepPool does not wait next time
};

constexpr Ptr<u16> Options{0x118B280};
constexpr Ptr<u32> Quality{0x118B284}, HalvesSizes{0x118B288};
constexpr Ptr<u8> IsReady{0x14B4A6F};
constexpr Ptr<void> TheTextureFactory{0x1191548};
constexpr Ptr<HashTable> PixelFormats{0x12AA3E0};

u32 ReferencesOf(Cpu& cpu, Handle object) { return cpu.Get(object->*RefCounted::RefCount); }

template <class F> void ForEachLevel(F f) {
    for (u32 level = 0; level < RenderTargetPool::LevelCount; ++level) f(level);
}

// Sets the size and the number of the textures of each level.
void SetLevels(Cpu& cpu, Ptr<RenderTargetPool> pool, std::initializer_list<u16> sizes,
               std::initializer_list<u16> counts) {
    ForEachLevel([&](u32 level) {
        cpu.Put((pool->*RenderTargetPool::TextureSize) + level, sizes.begin()[level]);
        cpu.Put((pool->*RenderTargetPool::Count) + level, counts.begin()[level]);
        cpu.Put((pool->*RenderTargetPool::Textures) + level, {});
    });
}

void DestroyTextures(Cpu& cpu, Ptr<RenderTargetPool> pool) {
    ForEachLevel([&](u32 level) {
        const auto textures = (pool->*RenderTargetPool::Textures) + level;
        if (const auto array = cpu.Get(textures)) DestroyHandles(cpu, array, DestroyArray | FreeStorage);
        cpu.Put(textures, {});
    });
}

void CreateTextures(Cpu& cpu, Ptr<RenderTargetPool> pool, u32 level) {
    constexpr From from{0xE82775};
    constexpr u32 formatKey = 21;
    const u32 size = cpu.Get((pool->*RenderTargetPool::TextureSize) + level);
    for (u32 i = 0; i < cpu.Get((pool->*RenderTargetPool::Count) + level); ++i) {
        StackFrame frame(cpu, from);
        const auto key = frame.Local<u32>();
        const auto texture = frame.Local<Handle>();
        cpu.Put(key, formatKey);
        const Ptr<PixelFormat> format(cpu.Get(FindOrInsertInTable(cpu, PixelFormats, key)));
        CreateTexture(cpu, TheTextureFactory, texture, size, size, 1, 1, format, 0);
        AssignHandle(cpu, cpu.Get((pool->*RenderTargetPool::Textures) + level) + i, texture);
        ReleaseReference(cpu, from, cpu.Get(texture));
        frame.Leave();
    }
}

void ClearQueues(Cpu& cpu, Ptr<RenderTargetPool> pool, u32 level) {
    Leases::Clear(cpu, (pool->*RenderTargetPool::Lent) + level);
    Ids::Clear(cpu, (pool->*RenderTargetPool::Free) + level);
}

// Calls f with the address of a copy of the id on the emulated stack, because the queues read elements from
// memory.
template <class F> void WithAddressOf(Cpu& cpu, u16 id, F f) {
    StackFrame frame(cpu, From{0xE82775});
    const auto copy = frame.Local<u32>();
    cpu.W16(copy.Address, id);
    f(copy.Address);
    frame.Leave();
}

}  // namespace

// Creates the textures of all levels. All of them are free afterwards.
static void BuildPool(Cpu& cpu, Ptr<RenderTargetPool> pool) {
    DestroyTextures(cpu, pool);
    ForEachLevel([&](u32 level) {
        const u32 count = cpu.Get((pool->*RenderTargetPool::Count) + level);
        const u32 block = NewArray(cpu, From{0xE82775}, 4 * count + 4).Address;
        if (!block) return;
        cpu.W32(block, count);
        for (u32 i = 1; i <= count; ++i) cpu.W32(block + 4 * i, 0);
        cpu.Put((pool->*RenderTargetPool::Textures) + level, Ptr<Handle>(block + 4));
    });
    ForEachLevel([&](u32 level) { CreateTextures(cpu, pool, level); });
    ForEachLevel([&](u32 level) {
        ClearQueues(cpu, pool, level);
        const auto free = (pool->*RenderTargetPool::Free) + level;
        for (u16 id = 0; id < cpu.Get((pool->*RenderTargetPool::Count) + level); ++id)
            WithAddressOf(cpu, id, [&](u32 address) { Ids::Append(cpu, free, address); });
    });
}
ROUTINE(00E82775, Thiscall, BuildPool)

// Chooses the sizes and numbers of the textures from the program's options, and creates them.
static void ConfigurePool(Cpu& cpu, Ptr<RenderTargetPool> pool) {
    constexpr u16 fixedLayout = 1, noMiddleLevel = 8;
    constexpr u16 counts[][2] = {{32, 14}, {28, 12}, {24, 10}, {20, 8}, {16, 6}};
    const u16 options = cpu.Get(Options);
    const bool halves = cpu.Get(HalvesSizes) != 0;
    const auto [small, middle] = counts[std::min<u32>(cpu.Get(Quality), std::size(counts) - 1)];
    if (options & fixedLayout)
        SetLevels(cpu, pool, {128, 256, 512}, {0, 0, 16});
    else if (halves)
        SetLevels(cpu, pool, {64, 128, 256}, {small, middle, 2});
    else
        SetLevels(cpu, pool, {128, 256, 512}, {small, middle, 2});
    if (options & noMiddleLevel) cpu.Put((pool->*RenderTargetPool::Count) + 1, 0);
    BuildPool(cpu, pool);
}
ROUTINE(00E825B8, Thiscall, ConfigurePool)

static void ReleasePool(Cpu& cpu, Ptr<RenderTargetPool> pool) {
    ForEachLevel([&](u32 level) { ClearQueues(cpu, pool, level); });
    DestroyTextures(cpu, pool);
}
ROUTINE(00E82A16, Thiscall, ReleasePool)

static void StopPool(Cpu& cpu, Ptr<RenderTargetPool> pool) {
    cpu.Put(IsReady, 0);
    ReleasePool(cpu, pool);
}
ROUTINE(00E825A0, Thiscall, StopPool)

static u32 StartPool(Cpu& cpu, Ptr<RenderTargetPool> pool) {
    cpu.Put(pool->*RenderTargetPool::LastSweep, RenderTargetPool::Never);
    cpu.Put(pool->*RenderTargetPool::SweepIsDue, 0);
    cpu.Put(IsReady, 1);
    return (pool.Address & ~0xFFu) | 1;
}
ROUTINE(00E8257A, Thiscall, StartPool)

namespace {

Handle TextureOf(Cpu& cpu, Ptr<RenderTargetPool> pool, u32 level, u16 id) {
    return cpu.Get(cpu.Get((pool->*RenderTargetPool::Textures) + level) + id);
}

// Finds the lease to end if another model needs a texture: the last one whose owner or texture is not used by
// anything else, or, if there is none, the one whose owner has the highest priority number.
struct WeakestLease {
    DequeIterator Iterator{};
    u32 Priority = 0;  // the owner's priority number, or ~0 if nothing else uses the owner or the texture

    WeakestLease(Cpu& cpu, Ptr<RenderTargetPool> pool, u32 level) {
        const auto lent = (pool->*RenderTargetPool::Lent) + level;
        DequeIterator iterator = cpu.Get(lent).Start;
        for (; iterator.Cur != cpu.Get(lent).Finish.Cur; Leases::StepForward(cpu, iterator)) {
            const auto lease = cpu.Get(Ptr<RenderTargetLease>(iterator.Cur));
            const bool isUnused = ReferencesOf(cpu, lease.Owner) == 1 ||
                                  ReferencesOf(cpu, TextureOf(cpu, pool, level, lease.Texture)) == 1;
            const u32 priority = isUnused ? ~0u : cpu.Get(lease.Priority);
            if (!isUnused && priority <= Priority) continue;
            Iterator = iterator;
            Priority = priority;
        }
    }
};

constexpr u16 NoTexture = 0xFFFF;

// Returns the index of a free texture, or of one that was taken from another model. Returns NoTexture if all
// textures are lent and none of their owners has a higher priority number than the borrower.
u16 FindAvailableTexture(Cpu& cpu, Ptr<RenderTargetPool> pool, u32 level, Ptr<SceneModel> borrower) {
    const auto free = (pool->*RenderTargetPool::Free) + level;
    if (Ids::Count(cpu, free) != 0) {
        const u16 id = cpu.R16(cpu.Get(free).Start.Cur);
        Ids::DropFirst(cpu, free);
        return id;
    }
    const WeakestLease weakest(cpu, pool, level);
    if (weakest.Priority == 0 || weakest.Priority <= cpu.Get(borrower->*SceneModel::Priority))
        return NoTexture;
    const auto lease = cpu.Get(Ptr<RenderTargetLease>(weakest.Iterator.Cur));
    RemoveTarget(cpu, lease.Owner, TextureOf(cpu, pool, level, lease.Texture));
    Leases::Erase(cpu, (pool->*RenderTargetPool::Lent) + level, weakest.Iterator);
    return lease.Texture;
}

void AddLease(Cpu& cpu, Ptr<RenderTargetPool> pool, u32 level, u16 id, Ptr<SceneModel> owner) {
    const auto count = owner->*SceneModel::LeaseCount;
    cpu.Put(count, cpu.Get(count) + 1);
    StackFrame frame(cpu, From{0xE82CB1});
    const auto lease = frame.Local<RenderTargetLease>();
    cpu.Put(lease, {id, 0, owner, owner->*SceneModel::Priority});
    AddReference(cpu, owner);
    Leases::Append(cpu, (pool->*RenderTargetPool::Lent) + level, lease.Address);
    QueuedLease::Destroy(cpu, lease.Address);
    frame.Leave();
}

}  // namespace

// Ends the leases whose owner or texture is not used by anything else. Does this at most twice a second,
// unless `force` or SweepIsDue is set.
static void SweepPool(Cpu& cpu, Ptr<RenderTargetPool> pool, u32 now, u8 force) {
    constexpr u32 pause = 500;
    const auto due = pool->*RenderTargetPool::SweepIsDue;
    const auto last = pool->*RenderTargetPool::LastSweep;
    if (cpu.Get(due))
        cpu.Put(due, 0);
    else if (!force && cpu.Get(last) != RenderTargetPool::Never && now - cpu.Get(last) < pause)
        return;
    if (!cpu.Get(pool->*RenderTargetPool::Textures)) return;
    cpu.Put(last, now);
    ForEachLevel([&](u32 level) {
        const auto lent = (pool->*RenderTargetPool::Lent) + level;
        DequeIterator iterator = cpu.Get(lent).Start;
        while (iterator.Cur != cpu.Get(lent).Finish.Cur) {
            const auto lease = cpu.Get(Ptr<RenderTargetLease>(iterator.Cur));
            const auto leases = lease.Owner->*SceneModel::LeaseCount;
            if (ReferencesOf(cpu, lease.Owner) != cpu.Get(leases) &&
                ReferencesOf(cpu, TextureOf(cpu, pool, level, lease.Texture)) != 1) {
                Leases::StepForward(cpu, iterator);
                continue;
            }
            Ids::Prepend(cpu, (pool->*RenderTargetPool::Free) + level, iterator.Cur);
            cpu.Put(leases, cpu.Get(leases) - 1);
            iterator = Leases::Erase(cpu, lent, iterator);
        }
    });
}
ROUTINE(00E82AB6, Thiscall, SweepPool)

// Stores a texture of this size for the owner, with a reference added, or null if none is available. Releases
// the caller's reference to the owner.
static Ptr<Handle> LendTexture(Cpu& cpu, Ptr<RenderTargetPool> pool, Ptr<Handle> out, Ptr<SceneModel> owner,
                               u16 size) {
    u32 level = 0;
    while (level < RenderTargetPool::LevelCount &&
           cpu.Get((pool->*RenderTargetPool::TextureSize) + level) != size)
        ++level;
    const u16 id =
        level < RenderTargetPool::LevelCount ? FindAvailableTexture(cpu, pool, level, owner) : NoTexture;
    Handle texture;
    if (id != NoTexture) {
        AddLease(cpu, pool, level, id, owner);
        texture = TextureOf(cpu, pool, level, id);
        AddReference(cpu, texture);
    }
    cpu.Put(out, texture);
    ReleaseReference(cpu, From{0xE82CB1}, owner);
    return out;
}
ROUTINE(00E82CB1, Thiscall, LendTexture)

}  // namespace Velmora::Exact::X86
