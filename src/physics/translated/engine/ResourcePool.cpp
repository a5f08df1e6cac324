#include "physics/translated/engine/ResourcePool.h"

#include "physics/translated/engine/RenderDevice.h"
#include "physics/translated/lib/NewAndDelete.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 DynamicCast = 0xD5BACC;
// Type information (RTTI) of the pool's entries, for DynamicCast.
constexpr u32 EntryType = 0x116D970, VertexType = 0x116D994, IndexType = 0x116D9C0, TextureType = 0x116D9E8;

// A device object in the pool.
struct PoolEntry : EngineObject {
    static constexpr u32 Size = 48;

    static constexpr Field<PoolEntry, u32> Stamp{12};
    static constexpr Field<PoolEntry, u8> IsDefaultPool{16};
    static constexpr Field<PoolEntry, u32> Object{20};  // the device buffer or texture

    enum Slot : u32 { Dispose = 5 };
};

// The arguments with which a pooled buffer was created. A buffer can be used again if all of them but the
// capacity are equal to the wanted ones, and the capacity is sufficient.
struct VertexParameters {
    u32 Stride, Capacity, Usage, Format, Pool;
};
struct IndexParameters {
    u32 Capacity, Usage, Pool;
};
template <class P> constexpr Field<PoolEntry, P> Parameters{24};

bool Matches(const VertexParameters& a, const VertexParameters& b) {
    return a.Format == b.Format && a.Usage == b.Usage && a.Pool == b.Pool && a.Stride == b.Stride;
}
bool Matches(const IndexParameters& a, const IndexParameters& b) {
    return a.Usage == b.Usage && a.Pool == b.Pool;
}

struct TextureBucket {
    static constexpr Field<TextureBucket, CriticalSection> Lock{0};
    static constexpr Field<TextureBucket, Deque> Textures{24};
};

// Returns the entry behind a handle if it has this type, or null.
Ptr<PoolEntry> CastEntry(Cpu& cpu, From from, u32 handle, u32 type) {
    return CallAddress<Ptr<PoolEntry>>(cpu, from, DynamicCast, Ptr<void>(), cpu.R32(handle), u32{0},
                                       EntryType, type, u32{0});
}

// Creates an object with a function of the Direct3D device. Returns its address, or 0 if the device failed.
template <class... A> u32 CreateOnDevice(Cpu& cpu, From from, GraphicsDevice::Slot slot, A... arguments) {
    StackFrame frame(cpu, from);
    const auto result = frame.Local<u32>();
    cpu.Put(result, 0);
    const bool failed = CallDevice<u32>(cpu, from, slot, arguments..., result, u32{0}) != 0;
    const u32 object = failed ? 0 : cpu.Get(result);
    frame.Leave();
    return object;
}

// Casts the entry behind a handle to its type, and stores it in `holder` with a reference added. The second
// reference, which is released at once, is that of a temporary handle in the PC program.
Ptr<PoolEntry> CastAndHold(Cpu& cpu, From from, Ptr<Handle> holder, u32 handle, u32 type) {
    const auto entry = CastEntry(cpu, from, handle, type);
    AddReference(cpu, entry);
    SetHandle(cpu, holder, entry);
    ReleaseReference(cpu, from, entry);
    return entry;
}

// Removes the smallest sufficient buffer from the pool and returns it. If there is none, or if it is much too
// large, returns the result of `create` instead.
template <class P, class F>
u32 AcquireBuffer(Cpu& cpu, From from, Ptr<CriticalSection> lock, Ptr<Deque> deque, u32 type, const P& wanted,
                  F create) {
    EnterSection(cpu, lock);
    StackFrame frame(cpu, from);
    const auto current = frame.Local<Handle>();
    const auto best = frame.Local<Handle>();
    cpu.Put(current, {});
    cpu.Put(best, {});
    const Deque d = cpu.Get(deque);
    DequeIterator bestIterator{};
    u32 leastSpare = ~0u;
    for (DequeIterator iterator = d.Start; iterator.Cur != d.Finish.Cur;
         Queue<QueuedHandle>::StepForward(cpu, iterator)) {
        const auto entry = CastAndHold(cpu, from, current, iterator.Cur, type);
        const P offered = cpu.Get(entry->*Parameters<P>);
        if (!Matches(offered, wanted) || offered.Capacity < wanted.Capacity) continue;
        const u32 spare = offered.Capacity - wanted.Capacity;
        if (cpu.Get(best) && spare >= leastSpare) continue;
        AssignHandle(cpu, best, current);
        bestIterator = iterator;
        leastSpare = spare;
    }
    u32 buffer = 0;
    if (cpu.Get(best) && leastSpare < std::max(wanted.Capacity / 3, 300u)) {
        Queue<QueuedHandle>::Erase(cpu, deque, bestIterator);
        buffer = cpu.Get(cpu.Get(best.As<Ptr<PoolEntry>>())->*PoolEntry::Object);
    } else {
        buffer = create();
    }
    ReleaseReference(cpu, from, cpu.Get(current));
    ReleaseReference(cpu, from, cpu.Get(best));
    frame.Leave();
    LeaveSection(cpu, lock);
    return buffer;
}

// Returns the bucket with this key, or null.
Ptr<TextureBucket> BucketOf(Cpu& cpu, Ptr<ResourcePool> pool, u32 key) {
    StackFrame frame(cpu, From{0xDE6D37});
    const auto keyAddress = frame.Local<u32>();
    cpu.Put(keyAddress, key);
    const auto tree = pool->*ResourcePool::TextureBuckets;
    const auto node = FindInTree(cpu, tree, keyAddress);
    frame.Leave();
    return node == Ptr<TreeNode>(tree) ? Ptr<TextureBucket>()
                                       : Ptr<TextureBucket>(cpu.Get(node->*TreeNode::Value));
}

}  // namespace

u32 AcquireVertexBuffer(Cpu& cpu, Ptr<ResourcePool> pool, u32 stride, u32 count, u32 usage, u32 format,
                        u32 kind) {
    constexpr From from{0xDE64B8};
    return AcquireBuffer(cpu, from, pool->*ResourcePool::VertexLock, pool->*ResourcePool::VertexBuffers,
                         VertexType, VertexParameters{stride, count, usage, format, kind}, [&] {
                             return CreateOnDevice(cpu, from, GraphicsDevice::CreateVertexBuffer,
                                                   stride * count, usage, format, kind);
                         });
}
ROUTINE(00DE64B8, Thiscall, AcquireVertexBuffer)

u32 AcquireIndexBuffer(Cpu& cpu, Ptr<ResourcePool> pool, u32 count, u32 usage, u32 kind) {
    constexpr From from{0xDE6911};
    return AcquireBuffer(cpu, from, pool->*ResourcePool::IndexLock, pool->*ResourcePool::IndexBuffers,
                         IndexType, IndexParameters{count, usage, kind}, [&] {
                             return CreateOnDevice(cpu, from, GraphicsDevice::CreateIndexBuffer, 2 * count,
                                                   usage, GraphicsDevice::Indices16, kind);
                         });
}
ROUTINE(00DE6911, Thiscall, AcquireIndexBuffer)

u32 AcquireTexture(Cpu& cpu, Ptr<ResourcePool> pool, u32 key, TextureParameters p) {
    constexpr From from{0xDE6D37};
    const auto bucket = BucketOf(cpu, pool, key);
    if (!bucket) return 0;
    const auto textures = bucket->*TextureBucket::Textures;
    EnterSection(cpu, bucket->*TextureBucket::Lock);
    StackFrame frame(cpu, from);
    const auto held = frame.Local<Handle>();
    cpu.Put(held, {});
    const Deque d = cpu.Get(textures);
    DequeIterator iterator = d.Start;
    Ptr<PoolEntry> entry;
    for (; iterator.Cur != d.Finish.Cur; Queue<QueuedHandle>::StepForward(cpu, iterator)) {
        entry = CastAndHold(cpu, from, held, iterator.Cur, TextureType);
        if (cpu.Get(entry->*Parameters<TextureParameters>) == p) break;
    }
    u32 texture = 0;
    if (iterator.Cur != d.Finish.Cur) {
        Queue<QueuedHandle>::Erase(cpu, textures, iterator);
        texture = cpu.Get(entry->*PoolEntry::Object);
    } else {
        texture = CreateOnDevice(cpu, from, GraphicsDevice::CreateTexture, p.Width, p.Height, p.Levels,
                                 p.Usage, p.Format, p.Pool);
    }
    ReleaseReference(cpu, from, cpu.Get(held));
    frame.Leave();
    LeaveSection(cpu, bucket->*TextureBucket::Lock);
    return texture;
}
ROUTINE(00DE6D37, Thiscall, AcquireTexture)

void ReturnTexture(Cpu& cpu, Ptr<ResourcePool> pool, u32 key, u32 texture, TextureParameters parameters) {
    constexpr From from{0xDE6FB5};
    constexpr u32 notPooled = ~0u;
    const auto bucket = BucketOf(cpu, pool, key);
    if (!bucket) return;
    const auto lock = bucket->*TextureBucket::Lock;
    EnterSection(cpu, lock);
    StackFrame frame(cpu, from);
    const auto held = frame.Local<Handle>();
    const auto entry = New<PoolEntry>(cpu, from);
    if (entry) {
        ConstructEngineObject(cpu, entry);
        cpu.Put(entry->*RefCounted::VtablePointer, 0x10E603C);
    }
    cpu.Put(held, entry);
    AddReference(cpu, entry);
    const u32 stamp = cpu.Get(pool->*ResourcePool::Stamp);
    cpu.Put(entry->*PoolEntry::Stamp, stamp);
    cpu.Put(entry->*PoolEntry::Object, texture);
    cpu.Put(entry->*Parameters<TextureParameters>, parameters);
    cpu.Put(entry->*PoolEntry::IsDefaultPool, parameters.Pool == 0);
    if (stamp == notPooled) {
        CallSlot(cpu, from, entry, PoolEntry::Dispose);
    } else {
        AddReference(cpu, entry);  // for the handle that the PC program passes to Append
        Queue<QueuedHandle>::Append(cpu, bucket->*TextureBucket::Textures, held.Address);
        ReleaseReference(cpu, from, entry);
    }
    ReleaseReference(cpu, from, entry);
    frame.Leave();
    LeaveSection(cpu, lock);
}
ROUTINE(00DE6FB5, Thiscall, ReturnTexture)

// Stores the entry behind a handle if it has this type, with a reference added, or null.
template <u32 Type> static Ptr<Handle> CastHandle(Cpu& cpu, Ptr<Handle> out, Ptr<Handle> source) {
    const Handle entry = CastEntry(cpu, From{0xDE76D0}, source.Address, Type);
    cpu.Put(out, entry);
    AddReference(cpu, entry);
    return out;
}
ROUTINE(00DE76D0, Cdecl, CastHandle<VertexType>)
ROUTINE(00DE7729, Cdecl, CastHandle<IndexType>)
ROUTINE(00DE7782, Cdecl, CastHandle<TextureType>)

}  // namespace Velmora::Exact::X86
