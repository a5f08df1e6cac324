// The PC program's registry of drawable scene objects. In every tick, it lends vertex and index buffers from
// its pools to the objects with the lowest priority numbers, and collects the poses of models that are drawn
// several times (instances).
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
    static constexpr Field<RegisteredObject, RegistryRecord> Record{4104};
    // Unknown content. Objects that have any are added to SideList.
    static constexpr Field<RegisteredObject, VectorOf<u32>> Extras{4184};
    static constexpr Field<RegisteredObject, F32> Fade{4196};  // square root of its instances' opacity

    enum Slot : u32 {
        Update =
            6,  // (number of the tick, argument of RunTickPass) called in each tick if the object is drawn
    };
};

// What the registry stores about an object. Level 0 is the coarsest level of detail.
struct RegistryRecord {
    static constexpr Field<RegistryRecord, Ptr<RegisteredObject>> Owner{0};
    static constexpr Field<RegistryRecord, u32> Level{8};           // the wanted level of detail
    static constexpr Field<RegistryRecord, u8> FixedLevel{12};      // 1 to allow no lower level than Level
    static constexpr Field<RegistryRecord, u32> BoundLevel{16};     // a copy of Level from the last tick
    static constexpr Field<RegistryRecord, u32> LevelCopy{20};      // another copy of Level
    static constexpr Field<RegistryRecord, u32> AcceptedLevel{24};  // the level that the object agreed to
    // The object's distance, which is compared with DrawRange, NearRange and InstanceRange.
    static constexpr Field<RegistryRecord, F32> Range{28};
    static constexpr Field<RegistryRecord, u8> Listed{40};  // 1 if the object is drawn in this tick
    static constexpr Field<RegistryRecord, u8> Band{41};    // 1 for a near object, 2 for a far one

    // Arrays with one element for each level of detail.
    static constexpr Field<RegistryRecord, u8> Pooled{42};  // 1 while the object has borrowed buffers
    // The tick in which these buffers were last used. If the object still wants them, it is at least the last
    // tick.
    static constexpr Field<RegistryRecord, u32> Stamps{48};
};

struct InstanceRenderer;

// A model that is drawn several times, with the instances that were collected in this tick.
struct InstanceEntry {
    static constexpr u32 Size = 32;
    static constexpr Field<InstanceEntry, Ptr<InstanceRenderer>> Renderer{0};
    static constexpr Field<InstanceEntry, u32> Uses{4};  // number of objects that use the model
    static constexpr Field<InstanceEntry, VectorOf<Pose>> Matrices{8};  // the pose of each instance
    static constexpr Field<InstanceEntry, VectorOf<F32>> Fades{20};  // the opacity of each instance, 0 to 1
};

// An element of the hash map ObjectRegistry::Instances. All elements form a linked list.
struct InstanceNode {
    static constexpr Field<InstanceNode, Ptr<InstanceNode>> Next{0};
    static constexpr Field<InstanceNode, u16> Model{4};
    static constexpr Field<InstanceNode, InstanceEntry> Entry{8};
};

// A vertex buffer and an index buffer that are lent to an object.
struct BufferHolder {
    u16 Id;  // the index of both buffers in their pools
    u16 Unused;
    Ptr<RegistryRecord> Record;
};

struct RecordNode {
    static constexpr Field<RecordNode, Ptr<RecordNode>> Next{0};
    static constexpr Field<RecordNode, Ptr<RegistryRecord>> Record{8};
};

struct ObjectRegistry {
    static constexpr u32 BudgetRows = 6;

    static constexpr Field<ObjectRegistry, Ptr<RegistryRecord>> Records{8};  // array of up to 1000
    static constexpr Field<ObjectRegistry, u16> RecordCount{4008};

    // Arrays with one element for each level of detail.
    static constexpr Field<ObjectRegistry, u32> PoolSize{4012};        // number of buffers in each pool
    static constexpr Field<ObjectRegistry, u16> VertexCapacity{4024};  // vertices in each buffer
    static constexpr Field<ObjectRegistry, Ptr<Ptr<VertexBufferResource>>> VertexPools{4032};
    static constexpr Field<ObjectRegistry, u16> IndexCapacity{4044};
    static constexpr Field<ObjectRegistry, Ptr<Ptr<IndexBufferResource>>> IndexPools{4052};
    static constexpr Field<ObjectRegistry, VectorOf<BufferHolder>> Holders{4064};
    static constexpr Field<ObjectRegistry, Deque> FreeIds{4100};

    // The objects to draw in this tick: the head of a circular list, without a record.
    static constexpr Field<ObjectRegistry, RecordNode> DrawList{4220};
    static constexpr Field<ObjectRegistry, u16> ModeIndex{4228};
    static constexpr Field<ObjectRegistry, u16> LevelCounters{4230};  // always 0 here

    // BudgetRows rows with a number of objects for each level of detail. Only row 0 is used here: it decides
    // PoolSize.
    static constexpr Field<ObjectRegistry, u16> BudgetTable{4236};

    static constexpr Field<ObjectRegistry, u8> InstancingOn{4272};
    static constexpr Field<ObjectRegistry, HashTable> Instances{4276};
    static constexpr Field<ObjectRegistry, u16> InstanceCount{4304};  // number of instances of all models
};

// The objects of this tick whose Extras are not empty.
inline constexpr Ptr<VectorOf<Ptr<RegisteredObject>>> SideList{0x14B4A5C};

Ptr<InstanceEntry> CopyEntry(Cpu& cpu, Ptr<InstanceEntry> entry, Ptr<InstanceEntry> from);
void DestroyEntry(Cpu& cpu, Ptr<InstanceEntry> entry);

// Returns the map element of a model, or null.
Ptr<InstanceNode> FindInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, u16 model);

// Adds a copy of the entry for a model that has none yet.
void AddInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, u16 model, Ptr<InstanceEntry> entry);
void EraseInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, Ptr<InstanceNode> node);

// Calls f for the entry of each model.
template <class F> void ForEachEntry(Cpu& cpu, Ptr<ObjectRegistry> registry, F f) {
    const auto map = registry->*ObjectRegistry::Instances;
    for (Ptr<InstanceNode> node(cpu.Get((map->*HashTable::Chain)->*ChainNode::Next).Address); node;
         node = cpu.Get(node->*InstanceNode::Next))
        f(node->*InstanceNode::Entry);
}

// Removes the entries of all models.
void ClearInstances(Cpu& cpu, Ptr<ObjectRegistry> registry);

// Lends an object a vertex buffer and an index buffer for a level of detail, and fills them. If none are
// free, takes them from the object that used its own longest ago. Returns false if all of them were used in
// this tick, `stamp`, or cannot be locked.
bool AcquireBuffers(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 stamp, Ptr<RegistryRecord> record, u8 level);

}  // namespace Velmora::Exact::X86
