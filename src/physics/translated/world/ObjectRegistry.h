// The registry of drawable scene objects: it lends the nearest ones pooled vertex and index buffers, and
// collects instances of shared models.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/engine/Buffers.h"
#include "physics/translated/engine/SceneModel.h"
#include "physics/translated/lib/Deques.h"
#include "physics/translated/lib/HashTables.h"

namespace Velmora::Exact::X86 {

struct RegistryRecord;

struct RegisteredObject : SceneModel {
    static constexpr u32 ClassCount = LevelCount;  // of detail, 0 the coarsest

    static constexpr Field<RegisteredObject, RegistryRecord> Record{4104};
    static constexpr Field<RegisteredObject, VectorOf<u32>> Extras{4184};
    static constexpr Field<RegisteredObject, F32> Fade{4196};

    enum Slot : u32 { Update = 6 };  // (tick stamp, argument of the pass)
};

struct RegistryRecord {
    static constexpr Field<RegistryRecord, Ptr<RegisteredObject>> Owner{0};
    static constexpr Field<RegistryRecord, u32> Level{8};  // the wanted detail class
    static constexpr Field<RegistryRecord, u8> FixedLevel{12};
    static constexpr Field<RegistryRecord, u32> BoundLevel{16};
    static constexpr Field<RegistryRecord, u32> LevelCopy{20};
    static constexpr Field<RegistryRecord, u32> AcceptedLevel{24};
    static constexpr Field<RegistryRecord, F32> Range{28};
    static constexpr Field<RegistryRecord, u8> Listed{40};
    static constexpr Field<RegistryRecord, u8> Band{41};
    static constexpr Field<RegistryRecord, u8> Pooled{42};   // by class: a pair of buffers is lent
    static constexpr Field<RegistryRecord, u32> Stamps{48};  // by class: the tick of its last use
};

struct InstanceRenderer;

// The instances of one model.
struct InstanceEntry {
    static constexpr u32 Size = 32;
    static constexpr Field<InstanceEntry, Ptr<InstanceRenderer>> Renderer{0};
    static constexpr Field<InstanceEntry, u32> Uses{4};
    static constexpr Field<InstanceEntry, VectorOf<Pose>> Matrices{8};
    static constexpr Field<InstanceEntry, VectorOf<F32>> Fades{20};
};

// The map from model ids to entries; its elements form a list.
struct InstanceNode {
    static constexpr Field<InstanceNode, Ptr<InstanceNode>> Next{0};
    static constexpr Field<InstanceNode, u16> Model{4};
    static constexpr Field<InstanceNode, InstanceEntry> Entry{8};
};

// A pair of buffers lent to an object.
struct BufferHolder {
    u16 Id;
    u16 Unused;
    Ptr<RegistryRecord> Record;
};

struct RecordNode {
    static constexpr Field<RecordNode, Ptr<RecordNode>> Next{0};
    static constexpr Field<RecordNode, Ptr<RegistryRecord>> Record{8};
};

struct ObjectRegistry {
    static constexpr u32 BudgetRows = 6;

    static constexpr Field<ObjectRegistry, Ptr<RegistryRecord>> Records{8};
    static constexpr Field<ObjectRegistry, u16> RecordCount{4008};

    // By detail class.
    static constexpr Field<ObjectRegistry, u32> PoolSize{4012};
    static constexpr Field<ObjectRegistry, u16> VertexCapacity{4024};
    static constexpr Field<ObjectRegistry, Ptr<Ptr<VertexBufferResource>>> VertexPools{4032};
    static constexpr Field<ObjectRegistry, u16> IndexCapacity{4044};
    static constexpr Field<ObjectRegistry, Ptr<Ptr<IndexBufferResource>>> IndexPools{4052};
    static constexpr Field<ObjectRegistry, VectorOf<BufferHolder>> Holders{4064};
    static constexpr Field<ObjectRegistry, Deque> FreeIds{4100};

    static constexpr Field<ObjectRegistry, RecordNode> DrawList{4220};  // anchor of a ring
    static constexpr Field<ObjectRegistry, u16> ModeIndex{4228};
    static constexpr Field<ObjectRegistry, u16> ClassCounters{4230};
    static constexpr Field<ObjectRegistry, u16> BudgetTable{4236};  // 6 rows by class; row 0 sizes the pools
    static constexpr Field<ObjectRegistry, u8> InstancingOn{4272};
    static constexpr Field<ObjectRegistry, HashTable> Instances{4276};
    static constexpr Field<ObjectRegistry, u16> InstanceCount{4304};
};

// The objects that bring further content.
inline constexpr Ptr<VectorOf<Ptr<RegisteredObject>>> SideList{0x14B4A5C};

Ptr<InstanceEntry> CopyEntry(Cpu& cpu, Ptr<InstanceEntry> entry, Ptr<InstanceEntry> from);
void DestroyEntry(Cpu& cpu, Ptr<InstanceEntry> entry);

// The entry of a model, or null.
Ptr<InstanceNode> FindInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, u16 model);
void AddInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, u16 model, Ptr<InstanceEntry> entry);
void EraseInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, Ptr<InstanceNode> node);
template <class F> void ForEachEntry(Cpu& cpu, Ptr<ObjectRegistry> registry, F f) {
    const auto map = registry->*ObjectRegistry::Instances;
    for (Ptr<InstanceNode> node(cpu.Get((map->*HashTable::Chain)->*ChainNode::Next).Address); node;
         node = cpu.Get(node->*InstanceNode::Next))
        f(node->*InstanceNode::Entry);
}
void ClearInstances(Cpu& cpu, Ptr<ObjectRegistry> registry);

// Lends an object a pair of buffers of a detail class, if need be from the one that used its pair longest
// ago.
bool AcquireBuffers(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 stamp, Ptr<RegistryRecord> record, u8 level);

}  // namespace Velmora::Exact::X86
