/*
 * Shares a fixed stock of vertex and index buffers among registered objects and decides in each
 * tick which objects are drawn with them. StartRegistry clears the state, then SetUpPools creates
 * the buffer pairs and queues their ids as free. A tick pass sorts the records, gives each
 * accepted object a pair through AcquireBuffers, updates the objects and collects instances. A
 * pair's id is either in the free queue of its level or in the holder list, and LendPair and
 * ReleaseBuffers move it between them. ReleasePools undoes the setup. All lasting state is in
 * emulated memory.
 */
#include "physics/translated/world/ObjectRegistry.h"

#include <cmath>

#include "physics/translated/lib/Lists.h"
#include "physics/translated/lib/RangeSort.h"
#include "physics/translated/lib/Vectors.h"

namespace Velmora::Exact::X86 {

namespace {

// MaxInstances limits the instances gathered between two calls of ResetRegistry, counted over all
// models together.
constexpr u32 LevelCount = RegisteredObject::LevelCount, MaxInstances = 128;
constexpr u32 DiscardOnLock = 0x2000;  // the device's flag for a buffer whose old contents are not needed
// These are fixed addresses of the PC program's globals. ModeEnabled is the start of a byte array
// that is indexed by the value at ModeIndex.
constexpr Ptr<u8> RegistryStarted{0x14B4A58}, SideListStarted{0x14B4A72}, ModeEnabled{0x1188760};
constexpr Ptr<u16> ModeIndex{0x1188758}, OptionBits{0x118B280};
constexpr Ptr<u32> BudgetScale{0x118B284};
constexpr Ptr<F32> DrawRange{0x1188838}, NearRange{0x1084B5C}, InstanceRange{0x10861AC};

// Calls f with the address of a copy of the value on the emulated stack.
template <class T, class F> void WithAddressOf(Cpu& cpu, const T& value, F f) {
    // The copy exists only until Leave, so f must finish with the address before it returns and
    // must not store it.
    StackFrame frame(cpu, From{0xE68DD4});
    const Ptr<T> copy = frame.Local<T>();
    cpu.Put(copy, value);
    f(copy);
    frame.Leave();
}

Ptr<Deque> FreeIds(Ptr<ObjectRegistry> registry, u32 level) {
    return (registry->*ObjectRegistry::FreeIds) + level;
}

Ptr<VectorOf<BufferHolder>> Holders(Ptr<ObjectRegistry> registry, u32 level) {
    return (registry->*ObjectRegistry::Holders) + level;
}

// Element selects how the list code copies an entry, and T is the type of the value. The list code
// reads from an emulated address, which is why the value first goes to the stack.
template <class Element, class T> void AppendValue(Cpu& cpu, Ptr<VectorOf<T>> vector, const T& value) {
    WithAddressOf(cpu, value, [&](Ptr<T> copy) { Append<Element>(cpu, Raw(vector), copy.Address); });
}

void PushFreeId(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 level, u16 id) {
    WithAddressOf(cpu, id, [&](Ptr<u16> copy) {
        Queue<QueuedId>::Append(cpu, FreeIds(registry, level), copy.Address);
    });
}

// Clears the per-level counters as well as every row of the budget table.
void ClearBudget(Cpu& cpu, Ptr<ObjectRegistry> registry) {
    for (u32 i = 0; i < LevelCount; ++i) cpu.Put((registry->*ObjectRegistry::LevelCounters) + i, 0);
    for (u32 i = 0; i < ObjectRegistry::BudgetRows * LevelCount; ++i)
        cpu.Put((registry->*ObjectRegistry::BudgetTable) + i, 0);
}

// Each setting other than 0 to 3 shares the default. Setting 2 gives exactly 1, which lets
// SetBudget skip the scaling.
F32 ScaleOfBudget(Cpu& cpu) {
    switch (cpu.Get(BudgetScale)) {
        case 0: return cpu.Get(Ptr<F32>(0x10A09B4));
        case 1: return cpu.Get(Ptr<F32>(0x1088A00));
        case 2: return F32(1);
        case 3: return cpu.Get(Ptr<F32>(0x1077B8C));
        default: return cpu.Get(Ptr<F32>(0x1077BFC));
    }
}

// Sets how many objects may have each level of detail. This depends on the program's options.
void SetBudget(Cpu& cpu, Ptr<ObjectRegistry> registry) {
    const Ptr<u16> table = registry->*ObjectRegistry::BudgetTable;
    // Fills a row from level 0 upwards. The list must not be longer than LevelCount, or it would
    // run into the next row.
    auto setRow = [&](u32 row, std::initializer_list<u16> budget) {
        Ptr<u16> element = table + row * LevelCount;
        for (u16 count : budget) {
            cpu.Put(element, count);
            ++element;
        }
    };
    const u16 options = cpu.Get(OptionBits);
    // With this bit set the whole table is cleared first, so rows 4 and 5 become 0. The other
    // branch writes only four rows and leaves the rest as they were.
    if (options & 1) {
        ClearBudget(cpu, registry);
        setRow(0, {0, 0, 12});
        setRow(1, {1, 0, 0});
    } else {
        setRow(0, {24, 12, 2});
        setRow(1, {0, 0, 0});
        setRow(4, {20, 10, 2});
        setRow(5, {0, 3, 2});
        const F32 scale = ScaleOfBudget(cpu);
        if (scale != 1)
            for (u32 row = 0; row < ObjectRegistry::BudgetRows; ++row)
                for (u32 level : {0, 1}) {
                    const Ptr<u16> budget = table + (row * LevelCount + level);
                    // Only levels 0 and 1 are scaled; level 2 keeps its count. Fractions are
                    // dropped: a scale of 0.5 would turn 24 into 12 and 3 into 1.
                    cpu.Put(budget, static_cast<u16>(Truncated(cpu.Get(budget) * scale)));
                }
    }
    // Comes after both branches so that it overrides them. Level 1 then has no budget, and
    // SetUpPools makes an empty pool for it.
    if (options & 8)
        for (u32 row : {0, 1, 4, 5}) cpu.Put(table + (row * LevelCount + 1), 0);
}

// Allocates an array of null handles. The word before the array holds its length.
template <class Buffer> Ptr<Ptr<Buffer>> AllocatePool(Cpu& cpu, u32 count) {
    // The extra 4 bytes are for the length word: 5 handles take 24 bytes. The result points past
    // that word, so it is not the address to free.
    const u32 block = cpu.Alloc(4 * count + 4);
    cpu.W32(block, count);
    return Ptr<Ptr<Buffer>>(block + 4);
}

// Calls create, which makes a buffer, and stores the buffer in an element of a pool.
template <class Buffer, class F> void CreateBuffer(Cpu& cpu, Ptr<Ptr<Buffer>> element, F create) {
    constexpr From from{0xE68DD4};
    StackFrame frame(cpu, from);
    const auto created = frame.Local<Handle>();
    // Starts as null so that the handle never holds leftover stack contents when create receives
    // it.
    cpu.Put(created, Handle());
    create(created);
    // The pool must take the buffer before the local reference is released. In the opposite order
    // the last reference could go and free the buffer.
    AssignHandle(cpu, element.template As<Handle>(), created);
    ReleaseReference(cpu, from, cpu.Get(created));
    frame.Leave();
}

void ClearSideList(Cpu& cpu, Ptr<VectorOf<Ptr<RegisteredObject>>> list) {
    Clear<WordElement>(cpu, Raw(list));
}

void AppendToSideList(Cpu& cpu, Ptr<VectorOf<Ptr<RegisteredObject>>> list, Ptr<RegisteredObject> object) {
    AppendValue<WordElement>(cpu, list, object);
}

// The object argument is ignored, because the started flag is a single global. The result is
// always 1.
u32 StartSideList(Cpu& cpu, Ptr<void>) {
    cpu.Put(SideListStarted, 1);
    return 1;
}

void StopSideList(Cpu& cpu, Ptr<void>) { cpu.Put(SideListStarted, 0); }

void DoNothing(Cpu&, Ptr<void>) {}

// Creates no buffers; SetUpPools does that. The registry's own flag is set last, after the table,
// the instancing switch and the side list are ready.
u32 StartRegistry(Cpu& cpu, Ptr<ObjectRegistry> registry) {
    ClearBudget(cpu, registry);
    cpu.Put(registry->*ObjectRegistry::InstancingOn, 0);
    StartSideList(cpu, SideList);
    cpu.Put(RegistryStarted, 1);
    return 1;
}

// Takes the address of the field rather than its value so that it can clear it. A second call then
// finds null and frees nothing.
template <class Buffer> void DestroyPool(Cpu& cpu, Ptr<Ptr<Ptr<Buffer>>> poolField) {
    if (const auto pool = cpu.Get(poolField))
        DestroyHandles(cpu, pool.template As<Handle>(), DestroyArray | FreeStorage);
    cpu.Put(poolField, {});
}

void ReleasePools(Cpu& cpu, Ptr<ObjectRegistry> registry) {
    // The pool of level 0 stands for all levels, since SetUpPools makes them together. Even a pool
    // of length 0 has a nonzero address, because its length word is allocated.
    if (cpu.Get(registry->*ObjectRegistry::VertexPools))
        for (u32 level = 0; level < LevelCount; ++level) {
            const auto vertices = (registry->*ObjectRegistry::VertexPools) + level;
            const auto indices = (registry->*ObjectRegistry::IndexPools) + level;
            // One size serves both pools of a level, as vertex and index buffers are created in
            // pairs.
            for (u32 i = 0; i < cpu.Get((registry->*ObjectRegistry::PoolSize) + level); ++i) {
                // Gives up only the pool's reference. An object that was lent the buffer has the
                // reference that AcquireBuffers added for it.
                SetHandle(cpu, (cpu.Get(vertices) + i).As<Handle>(), Handle());
                SetHandle(cpu, (cpu.Get(indices) + i).As<Handle>(), Handle());
            }
            DestroyPool(cpu, vertices);
            DestroyPool(cpu, indices);
            // Ids and holders refer to positions in the pools just destroyed, so both have to go
            // with them.
            Clear<WordElement>(cpu, Raw(Holders(registry, level)));
            Queue<QueuedId>::Clear(cpu, FreeIds(registry, level));
        }
    ClearList(cpu, (registry->*ObjectRegistry::DrawList).As<ListNode>());
    ClearInstances(cpu, registry);
}

// The started flags are cleared before anything is released.
void StopRegistry(Cpu& cpu, Ptr<ObjectRegistry> registry) {
    cpu.Put(RegistryStarted, 0);
    StopSideList(cpu, SideList);
    ReleasePools(cpu, registry);
}

void SetUpPools(Cpu& cpu, Ptr<ObjectRegistry> registry) {
    // These are the sizes of one buffer for each level. They are also stored in the registry,
    // where AcquireBuffers uses them to limit what it copies.
    constexpr u16 Vertices[LevelCount] = {2048, 4096, 8192};
    constexpr u16 Indices[LevelCount] = {8192, 14336, 37628};
    // VertexSize must agree with the 32 bytes for each vertex that AcquireBuffers copies.
    constexpr u32 Usage = 0x208, VertexSize = 32, VertexFormat = 0x112;

    // The pool sizes below are read from the budget table, so it must be filled first.
    SetBudget(cpu, registry);
    for (u32 level = 0; level < LevelCount; ++level) {
        const u32 budget = cpu.Get((registry->*ObjectRegistry::BudgetTable) + level);
        // Uses row 0 of the table. Levels 0 and 1 get two pairs for each budgeted object: an
        // unscaled budget of 24, 12 and 2 gives 48, 24 and 2 pairs.
        const u32 count = level < 2 ? 2 * budget : budget;
        cpu.Put((registry->*ObjectRegistry::PoolSize) + level, count);
        cpu.Put((registry->*ObjectRegistry::VertexCapacity) + level, Vertices[level]);
        cpu.Put((registry->*ObjectRegistry::IndexCapacity) + level, Indices[level]);
    }
    for (u32 level = 0; level < LevelCount; ++level) {
        const u32 count = cpu.Get((registry->*ObjectRegistry::PoolSize) + level);
        const auto vertexPool = AllocatePool<VertexBufferResource>(cpu, count);
        const auto indexPool = AllocatePool<IndexBufferResource>(cpu, count);
        cpu.Put((registry->*ObjectRegistry::VertexPools) + level, vertexPool);
        cpu.Put((registry->*ObjectRegistry::IndexPools) + level, indexPool);
        // The vertex and index buffer at the same position form a pair and share one id.
        for (u32 i = 0; i < count; ++i) {
            CreateBuffer(cpu, vertexPool + i, [&](Ptr<Handle> out) {
                CreateVertexBuffer(cpu, TheRenderDevice, out, VertexSize, Vertices[level], Usage,
                                   VertexFormat, BufferResource::DefaultPool);
            });
            CreateBuffer(cpu, indexPool + i, [&](Ptr<Handle> out) {
                CreateIndexBuffer(cpu, TheRenderDevice, out, Indices[level], Usage,
                                  BufferResource::DefaultPool);
            });
        }
        Clear<WordElement>(cpu, Raw(Holders(registry, level)));
        // Every pair starts out free. The queue is emptied by ReleasePools and not here, so
        // ReleasePools must run before a second setup, or ids would be queued twice.
        for (u32 i = 0; i < count; ++i) PushFreeId(cpu, registry, level, static_cast<u16>(i));
    }
}

// Drops the records by setting their count to 0. Pools, holders and free ids are untouched, so
// lent buffers stay lent. The budget table is kept too; only the counters are cleared.
void ResetRegistry(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 /*unused*/) {
    cpu.Put(registry->*ObjectRegistry::RecordCount, 0);
    cpu.Put(registry->*ObjectRegistry::ModeIndex, cpu.Get(ModeIndex));
    for (u32 i = 0; i < LevelCount; ++i) cpu.Put((registry->*ObjectRegistry::LevelCounters) + i, 0);
    ClearSideList(cpu, SideList);
    cpu.Put(registry->*ObjectRegistry::InstanceCount, 0);
    // The entries for the models remain, and only their lists are emptied. This has to go together
    // with setting InstanceCount to 0.
    ForEachEntry(cpu, registry, [&](Ptr<InstanceEntry> entry) {
        Clear<WordElement>(cpu, Raw(entry->*InstanceEntry::Matrices));
        Clear<WordElement>(cpu, Raw(entry->*InstanceEntry::Fades));
    });
}

// The work of one tick: chooses the objects to draw and their levels of detail, updates them, and collects
// their instances.
class TickPass {
  public:
    // The number of records is read once, so a record added during the pass is not handled in it.
    TickPass(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 stamp, u32 argument)
        : _cpu(cpu),
          _registry(registry),
          _stamp(stamp),
          _argument(argument),
          _count(cpu.Get(registry->*ObjectRegistry::RecordCount)) {}

    void Run() {
        // Reads the global mode, not the copy that ResetRegistry stored. Returning here leaves the
        // draw list of the previous pass in place.
        if (_count == 0 || !_cpu.Get(ModeEnabled + _cpu.Get(ModeIndex))) return;
        // Must come before the buffers are given out: records are served in sorted order, so the
        // order decides who gets a pair when there are too few.
        Sort();
        // Buffers that are still wanted count as used in the last tick, so that others are taken away first.
        for (u32 i = 0; i < _count; ++i) {
            const auto record = Record(i);
            const u8 level = WantedLevel(record);
            // In tick 100 a wanted pair gets stamp 99. One last used in tick 90 is then taken
            // before it, while a pair already confirmed in this tick has 100 and can't be taken.
            if (_cpu.Get((record->*RegistryRecord::Pooled) + level))
                _cpu.Put((record->*RegistryRecord::Stamps) + level, _stamp - 1);
        }
        ClearList(_cpu, (_registry->*ObjectRegistry::DrawList).As<ListNode>());
        for (u32 i = 0; i < _count; ++i) AddToDrawList(Record(i));

        const auto anchor = _registry->*ObjectRegistry::DrawList;
        // The list is circular, so the walk ends when it is back at the anchor. Listed was set
        // when the node was added; testing it again skips a record whose flag has been cleared
        // since, for example during another object's Update.
        for (auto node = _cpu.Get(anchor->*RecordNode::Next); node != anchor;
             node = _cpu.Get(node->*RecordNode::Next))
            if (const auto record = _cpu.Get(node->*RecordNode::Record);
                _cpu.Get(record->*RegistryRecord::Listed))
                Update(record);
    }

  private:
    // The array holds pointers, so sorting swaps pointers only. The records don't move, and
    // addresses kept in the holder lists stay valid.
    Ptr<Ptr<RegistryRecord>> Records() const {
        return (_registry->*ObjectRegistry::Records).As<Ptr<RegistryRecord>>();
    }
    Ptr<RegistryRecord> Record(u32 i) const { return _cpu.Get(Records() + i); }
    // Keeps only the low byte of the stored 32-bit level.
    u8 WantedLevel(Ptr<RegistryRecord> record) const {
        return static_cast<u8>(_cpu.Get(record->*RegistryRecord::Level));
    }

    void Sort() {
        // Both ends of the range are inclusive, hence the count minus 1. Run has already returned
        // if there are no records.
        SortRange(
            0, static_cast<i32>(_count) - 1,
            [this](i32 i) {
                // The key is read through the record's object at each call, so it follows the
                // pointers as they are swapped.
                return _cpu.Get(
                    _cpu.Get(Record(static_cast<u32>(i))->*RegistryRecord::Owner)->*SceneModel::Priority);
            },
            [this](i32 i, i32 j) {
                const auto a = Records() + static_cast<u32>(i);
                const auto b = Records() + static_cast<u32>(j);
                const auto held = _cpu.Get(a);
                _cpu.Put(a, _cpu.Get(b));
                _cpu.Put(b, held);
            });
    }

    // Adds the record to the draw list if its object accepts the wanted level of detail. Otherwise also tries
    // the lower levels, unless FixedLevel is set.
    void AddToDrawList(Ptr<RegistryRecord> record) {
        constexpr u32 acceptsLevel = 0xE24A54;
        const u32 wanted = _cpu.Get(record->*RegistryRecord::Level);
        const auto owner = _cpu.Get(record->*RegistryRecord::Owner);
        // Both fields are set before the object is asked, so they are updated even if the record
        // ends up not being listed.
        _cpu.Put(record->*RegistryRecord::LevelCopy, wanted);
        _cpu.Put(record->*RegistryRecord::BoundLevel, wanted);
        const u8 level = WantedLevel(record);
        u32 accepted = level;
        // If level 2 is wanted and refused, levels 1 and 0 are tried in turn, and a refusal at 0
        // ends the method. With FixedLevel set, the first refusal ends it.
        while (!CallAddress<bool>(_cpu, From{0xE69768}, acceptsLevel, owner, accepted))
            if (accepted-- == 0 || _cpu.Get(record->*RegistryRecord::FixedLevel)) return;
        // The accepted level can be lower than the wanted one. The buffers below are still
        // requested for the wanted level.
        _cpu.Put(record->*RegistryRecord::AcceptedLevel, accepted);

        if (_cpu.Get((record->*RegistryRecord::Pooled) + level)) {
            _cpu.Put(record->*RegistryRecord::BoundLevel, level);
            // The object already has its pair, so nothing is copied. The current stamp keeps
            // LendPair from giving the pair away later in this tick.
            _cpu.Put((record->*RegistryRecord::Stamps) + level, _stamp);
        } else {
            const bool acquired = AcquireBuffers(_cpu, _registry, _stamp, record, level);
            _cpu.Put(record->*RegistryRecord::BoundLevel, level);
            // Getting no pair doesn't drop the object: it falls back to its own memory and is
            // still listed.
            if (!acquired) UseOwnMemory(_cpu, owner, level);
        }
        _cpu.Put(record->*RegistryRecord::Listed, 1);
        WithAddressOf(_cpu, record.Address, [&](Ptr<u32> copy) {
            AppendToList(_cpu, (_registry->*ObjectRegistry::DrawList).As<ListNode>(), copy);
        });
    }

    void Update(Ptr<RegistryRecord> record) {
        const auto owner = _cpu.Get(record->*RegistryRecord::Owner);
        // Reads Range at each call, because the object's Update may change it.
        auto isWithin = [&](Ptr<F32> range) {
            // The comparison is strict, so an object exactly at the limit counts as outside.
            return _cpu.Get(range) > _cpu.Get(record->*RegistryRecord::Range);
        };
        // Band is 1 inside NearRange and 2 from there up to DrawRange. Farther out it keeps its
        // earlier value.
        if (isWithin(DrawRange)) _cpu.Put(record->*RegistryRecord::Band, isWithin(NearRange) ? 1 : 2);
        // Must come before the tests below, which use the Extras and the Range as this call leaves
        // them.
        CallSlot(_cpu, From{0xE69768}, owner, RegisteredObject::Update, _stamp, _argument);
        if (_cpu.Get(owner->*RegisteredObject::Extras).Count()) AppendToSideList(_cpu, SideList, owner);
        // The limit is checked only once for each object, so the instances of the last one may exceed it.
        if (_cpu.Get(_registry->*ObjectRegistry::InstancingOn) && isWithin(InstanceRange) &&
            _cpu.Get(_registry->*ObjectRegistry::InstanceCount) < MaxInstances)
            CollectInstances(owner);
    }

    void CollectInstances(Ptr<RegisteredObject> owner) {
        // The result is a byte, so only its low 8 bits are used. With at most 255 bones, the cast
        // of the index below loses nothing.
        const u32 bones = BoneCount(_cpu, owner) & 0xFF;
        for (u32 i = 0; i < bones; ++i) {
            const u8 bone = static_cast<u8>(i);
            if (!(HasBone(_cpu, owner, bone) & 0xFF)) continue;
            const auto node =
                FindInstances(_cpu, _registry, static_cast<u16>(ModelAtBone(_cpu, owner, bone)));
            // A bone whose model has no instance entry is passed over. This and the test above
            // come before the stack frame is opened, so neither can skip its Leave.
            if (!node) continue;
            const auto entry = node->*InstanceNode::Entry;
            StackFrame frame(_cpu, From{0xE69768});
            const auto matrix = frame.Local<Pose>();
            WorldPoseOfBone(_cpu, owner, matrix, bone);
            // Copies the pose out of the stack frame, so it has to happen before Leave.
            Append<PoseElement>(_cpu, Raw(entry->*InstanceEntry::Matrices), matrix.Address);
            frame.Leave();
            const F32 fade = _cpu.Get(owner->*RegisteredObject::Fade);
            // Stores the square of the fade: 0.5 becomes 0.25. Each instance adds one matrix and
            // one fade, so the same position in both lists belongs to the same instance.
            AppendValue<WordElement>(_cpu, entry->*InstanceEntry::Fades, F32(fade * fade));
            const auto count = _registry->*ObjectRegistry::InstanceCount;
            _cpu.Put(count, static_cast<u16>(_cpu.Get(count) + 1));
        }
    }

    Cpu& _cpu;
    Ptr<ObjectRegistry> _registry;
    u32 _stamp, _argument, _count;
};

void RunTickPass(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 stamp, u32 argument) {
    TickPass(cpu, registry, stamp, argument).Run();
}

// Lends a free pair of buffers to the record's object, or else the pair that was used longest ago. Returns
// null if all of them were used in this tick.
Ptr<BufferHolder> LendPair(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 stamp, Ptr<RegistryRecord> record,
                           u8 level) {
    const auto free = FreeIds(registry, level);
    const auto holders = Holders(registry, level);
    if (Queue<QueuedId>::Count(cpu, free) > 0) {
        // The id must be read before DropFirst removes it from the queue.
        const u16 id = cpu.R16(cpu.Get(free).Start.Cur);
        Queue<QueuedId>::DropFirst(cpu, free);
        AppendValue<PairElement>(cpu, holders, BufferHolder{id, 0, record});
        // The end is read again after the append, since growing the list can move its storage. The
        // new holder is the last element.
        return cpu.Get(holders).End - 1;
    }
    // Starts at the largest value so that each smaller stamp replaces it. If there are no holders
    // it keeps this value, and the test after the loop returns null.
    u32 oldest = ~0u;
    Ptr<BufferHolder> best;
    const auto [begin, end, capacity] = cpu.Get(holders);
    for (auto holder = begin; holder != end; ++holder) {
        // The stamp belongs to the record that holds the pair now, at this level only. Its use of
        // other levels doesn't count.
        const u32 used = cpu.Get((cpu.Get(holder).Record->*RegistryRecord::Stamps) + level);
        // Among equal stamps the first holder in the list wins.
        if (used < oldest) {
            oldest = used;
            best = holder;
        }
    }
    // In tick 100, holders with stamps 100, 99 and 97 give up the one with 97. If all have 100,
    // there is nothing to lend.
    if (oldest >= stamp || !best || !cpu.Get(best).Record) return {};
    BufferHolder holder = cpu.Get(best);
    // The previous object has to let go of the pair while the holder still names its record.
    if (const auto owner = cpu.Get(holder.Record->*RegistryRecord::Owner))
        ReleaseSharedBuffers(cpu, owner, level);
    // The id stays the same, so the same two buffers pass to the new record without going through
    // the free queue.
    holder.Record = record;
    cpu.Put(best, holder);
    return best;
}

// Adapts the result for PC callers, which expect a truth value in the low byte of eax.
ByteInAl Acquire(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 stamp, Ptr<RegistryRecord> record, u8 level) {
    return {AcquireBuffers(cpu, registry, stamp, record, level)};
}

void ReleaseBuffers(Cpu& cpu, Ptr<ObjectRegistry> registry, Ptr<RegistryRecord> record) {
    for (u32 level = 0; level < LevelCount; ++level) {
        const auto pooled = (record->*RegistryRecord::Pooled) + level;
        // Without the flag the holder list of this level is not searched.
        if (!cpu.Get(pooled)) continue;
        const auto holders = Holders(registry, level);
        const auto [begin, end, capacity] = cpu.Get(holders);
        for (auto holder = begin; holder != end; ++holder) {
            if (cpu.Get(holder).Record != record) continue;
            // The id has to be read before Erase, which moves later holders into this place.
            PushFreeId(cpu, registry, level, cpu.Get(holder).Id);
            Erase<PairElement>(cpu, Raw(holders), holder.Address);
            cpu.Put(pooled, 0);
            // After Erase the saved begin and end no longer match the list, so the loop must not
            // go on.
            break;
        }
    }
}

// Passes the object to a routine that is not translated. Only Cpu::OnMissingCall can handle this call.
void ForwardToSideList(Cpu& cpu, Ptr<void>, Ptr<RegisteredObject> object) {
    constexpr u32 addToSideList = 0xE8EC24;
    // The object on which the routine was called is ignored, and the fixed side list is passed in
    // its place.
    CallAddress(cpu, From{0xE6A9A3}, addToSideList, SideList, object);
}

}  // namespace

// Returns true only if the data was copied and the object switched to the lent pair. On false the
// caller has to supply the object's geometry in another way, as AddToDrawList does.
bool AcquireBuffers(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 stamp, Ptr<RegistryRecord> record, u8 level) {
    const auto holder = LendPair(cpu, registry, stamp, record, level);
    if (!holder) return false;
    const u32 id = cpu.Get(holder).Id;
    const auto owner = cpu.Get(record->*RegistryRecord::Owner);
    const auto levelData = LevelOf(owner, level);
    auto smaller = [&](auto count, auto capacities) {
        // Limits the copy to what the buffer can hold: a level 0 mesh with 3000 vertices has only
        // its first 2048 copied.
        return u32{std::min(cpu.Get(levelData->*count), cpu.Get((registry->*capacities) + level))};
    };
    const u32 vertexCount = smaller(SceneModel::Level::VertexCount, ObjectRegistry::VertexCapacity);
    const u32 indexCount = smaller(SceneModel::Level::IndexCount, ObjectRegistry::IndexCapacity);
    // The same id selects the vertex and the index buffer, as SetUpPools created them side by
    // side.
    const auto vertices = cpu.Get(cpu.Get((registry->*ObjectRegistry::VertexPools) + level) + id);
    const auto indices = cpu.Get(cpu.Get((registry->*ObjectRegistry::IndexPools) + level) + id);

    const u32 toVertices = LockVertices(cpu, vertices, 0, vertexCount, DiscardOnLock);
    const u32 toIndices = LockIndices(cpu, indices, 0, indexCount, DiscardOnLock);
    // A lock that fails gives 0. Both addresses are needed, because a pair with only one part
    // filled can't be drawn.
    const bool locked = toVertices && toIndices;
    if (locked) {
        auto copy = [&](u32 to, auto from, u32 bytes) {
            cpu.Map(to, cpu.Read(cpu.Get(levelData->*from), static_cast<i32>(bytes)));
        };
        copy(toVertices, SceneModel::Level::Vertices, vertexCount * 32);
        // An index takes 2 bytes, a vertex 32. The source is the object's own memory for this
        // level.
        copy(toIndices, SceneModel::Level::Indices, indexCount * 2);
        // These references are for the object. The pool keeps its own, so the buffers survive when
        // the object releases them.
        AddReference(cpu, vertices);
        AddReference(cpu, indices);
        UseSharedBuffers(cpu, owner, level, vertices, 0, indices, 0);
    }
    // Runs even if only one lock succeeded, so that the other buffer is not left locked.
    UnlockVertices(cpu, vertices);
    UnlockIndices(cpu, indices);
    // Only a successful copy counts as a use in this tick, which protects the pair from LendPair
    // until the next one.
    if (locked) cpu.Put((record->*RegistryRecord::Stamps) + level, stamp);
    return locked;
}

// DoNothing serves two addresses. Acquire is registered instead of AcquireBuffers, since the
// latter returns a plain bool to its C++ callers.
ROUTINE(00E68D24, Thiscall, StartRegistry)
ROUTINE(00E68DB2, Thiscall, StopRegistry)
ROUTINE(00E68DD4, Thiscall, SetUpPools)
ROUTINE(00E69484, Thiscall, ReleasePools)
ROUTINE(00E69640, Thiscall, ResetRegistry)
ROUTINE(00E69768, Thiscall, RunTickPass)
ROUTINE(00E69FAC, Thiscall, Acquire)
ROUTINE(00E6A401, Thiscall, ReleaseBuffers)
ROUTINE(00E6A9A3, Thiscall, ForwardToSideList)
ROUTINE(00E8EBBC, Thiscall, StartSideList)
ROUTINE(00E8EBCE, Thiscall, StopSideList)
ROUTINE(00E8EBE6, Thiscall, DoNothing)
ROUTINE(00E8EBEF, Thiscall, DoNothing)
ROUTINE(00E8EBF8, Thiscall, ClearSideList)
ROUTINE(00E8EC0B, Thiscall, AppendToSideList)

}  // namespace Velmora::Exact::X86
