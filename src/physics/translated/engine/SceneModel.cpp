/*
 * Answers questions about a model's bones, passes a ray on to a collision world, and switches
 * where a level of detail gets its vertices and indices. The switching functions visit the parts
 * of one level that are not null and change the mesh that each part holds. A byte per level in
 * SharesBuffers records whether shared buffers are in use, and ReleaseSharedBuffers does nothing
 * without it. UseOwnMemory calls ReleaseSharedBuffers first, so a change from shared buffers to
 * the level's arrays needs no extra call.
 */
#include "physics/translated/engine/SceneModel.h"

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/translated/engine/EngineMesh.h"
#include "physics/translated/engine/SceneNode.h"

namespace Velmora::Exact::X86 {

u32 CastRay(Cpu& cpu, Ptr<Handle> collisionWorld, u32 hit, Vec3 start, Vec3 direction, u32 one, u32 zero) {
    constexpr u32 castSlot = 0;
    const Handle object = cpu.Get(collisionWorld);
    // Only the low byte means "no". The upper bytes are those of the handle's address, so
    // 0x00A41234 gives 0x00A41200, and a test of the whole word would see a hit.
    if (!object) return collisionWorld.Address & ~0xFFu;
    return CallSlot<u32>(cpu, From{0xE2F5DB}, object, castSlot, hit, start, direction, one, zero);
}
ROUTINE(00E2F5DB, Thiscall, CastRay)

u32 BoneCount(Cpu& cpu, Ptr<SceneModel> model) {
    // The model's address fills the upper bytes: a model at 0x00A41234 with 20 bones gives
    // 0x00A41214.
    return (model.Address & ~0xFFu) | cpu.Get(model->*SceneModel::BoneCount);
}
ROUTINE(00E26FA6, Thiscall, BoneCount)

u32 ModelAtBone(Cpu& cpu, Ptr<SceneModel> model, u8 bone) {
    // The index is not compared with BoneCount here; HasBone does that before it calls this
    // function.
    return cpu.Get((model->*SceneModel::BoneModels) + bone);
}
ROUTINE(00E27047, Thiscall, ModelAtBone)

u32 HasBone(Cpu& cpu, Ptr<SceneModel> model, u8 bone) {
    // This test comes before the one for bone 0, so a model without bones does not have bone 0
    // either.
    if (bone >= cpu.Get(model->*SceneModel::BoneCount)) return 0;
    if (bone == 0) return 1;
    const u32 drawnModel = ModelAtBone(cpu, model, bone);
    // The low byte is forced to 1 because an id can end in a zero byte: id 0x0300 gives 0x0301,
    // where the bare id would read as "no bone" in its low byte.
    return drawnModel ? (drawnModel & 0xFF00) | 1 : 0;
}
ROUTINE(00E27001, Thiscall, HasBone)

Ptr<Pose> WorldPoseOfBone(Cpu& cpu, Ptr<SceneModel> model, Ptr<Pose> out, u8 bone) {
    cpu.Put(out,
            Compose(cpu.Get(model->*SceneModel::WorldPose), cpu.Get((model->*SceneModel::Bones) + bone)));
    return out;
}
ROUTINE(00E27061, Thiscall, WorldPoseOfBone)

namespace {

// Calls f(part, index of the part) for each part of a level that is not null.
template <class F> void ForEachPart(Cpu& cpu, Ptr<SceneModel::Level> level, F f) {
    // The index counts null parts too, since FirstVertices and FirstIndices are looked up with it.
    for (u32 i = 0; i < SceneModel::PartCount; ++i)
        if (const auto node = cpu.Get((level->*SceneModel::Level::Parts) + i)) f(node, i);
}

// Calls f with the mesh of a part. A reference keeps the mesh alive during the call.
template <class F> void WithMesh(Cpu& cpu, Ptr<RefNode> part, F f) {
    const Ptr<IndexedMesh> mesh(cpu.Get(part->*RefNode::Held).Address);
    AddReference(cpu, mesh);
    f(mesh);
    ReleaseReference(cpu, From{0xE2B80B}, mesh);
}

void SetKind(Cpu& cpu, Ptr<RefNode> part, u32 kind) {
    WithMesh(cpu, part, [&](Ptr<IndexedMesh> mesh) {
        cpu.Put((mesh->*IndexedMesh::Vertices)->*MeshVertexData::Kind, kind);
    });
}

// Makes a part use these buffers, and adds references to them. With null handles, the part has no buffers.
void UseBuffers(Cpu& cpu, Ptr<RefNode> part, Handle vertices, u32 firstVertex, Handle indices,
                u32 firstIndex) {
    // One reference is added for each part. UseSharedBuffers later releases only the one that its
    // own caller passed in.
    AddReference(cpu, vertices);
    WithMesh(cpu, part, [&](Ptr<IndexedMesh> mesh) {
        ShareVertexBuffer(cpu, mesh->*IndexedMesh::Vertices, vertices, firstVertex, 1);
    });
    AddReference(cpu, indices);
    WithMesh(cpu, part, [&](Ptr<IndexedMesh> mesh) { ShareIndexBuffer(cpu, mesh, indices, firstIndex, 1); });
}

}  // namespace

void UseSharedBuffers(Cpu& cpu, Ptr<SceneModel> model, u32 level, Handle vertices, u32 firstVertex,
                      Handle indices, u32 firstIndex) {
    constexpr From from{0xE2B80B};
    const auto levelData = LevelOf(model, level);
    cpu.Put((model->*SceneModel::SharesBuffers) + level, 1);
    ForEachPart(cpu, levelData, [&](Ptr<RefNode> part, u32 i) {
        SetKind(cpu, part, MeshVertexData::Shared);
        // The level's data starts at firstVertex in the shared buffer, and each part's start is
        // relative to that: 1000 and 200 give vertex 1200. Indices work the same way.
        UseBuffers(cpu, part, vertices,
                   firstVertex + cpu.Get((levelData->*SceneModel::Level::FirstVertices) + i), indices,
                   firstIndex + cpu.Get((levelData->*SceneModel::Level::FirstIndices) + i));
        cpu.Put(part->*RefNode::Flag, 0);
    });
    // The caller's references go last, since one of them may be all that keeps a buffer alive
    // until the parts have added theirs. They are released even if the level has no parts.
    ReleaseReference(cpu, from, vertices);
    ReleaseReference(cpu, from, indices);
}
ROUTINE(00E2B80B, Thiscall, UseSharedBuffers)

void ReleaseSharedBuffers(Cpu& cpu, Ptr<SceneModel> model, u32 level) {
    const auto shares = (model->*SceneModel::SharesBuffers) + level;
    // Level 3 returns before its flag is read, because || stops at the first true test.
    if (static_cast<i32>(level) >= static_cast<i32>(SceneModel::LevelCount) || !cpu.Get(shares)) return;
    cpu.Put(shares, 0);
    ForEachPart(cpu, LevelOf(model, level), [&](Ptr<RefNode> part, u32) {
        // Null handles detach the buffers, but the mesh keeps the kind Shared until SetKind
        // changes it.
        UseBuffers(cpu, part, {}, 0, {}, 0);
        cpu.Put(part->*RefNode::Flag, 1);
    });
}
ROUTINE(00E2BCDC, Thiscall, ReleaseSharedBuffers)

void UseOwnMemory(Cpu& cpu, Ptr<SceneModel> model, u32 level) {
    constexpr u32 format = 0x112, stride = 32;
    // This must precede the loop: it sets each part's Flag to 1, and the loop sets it back to 0
    // once the part has its new arrays.
    ReleaseSharedBuffers(cpu, model, level);
    const auto levelData = LevelOf(model, level);
    ForEachPart(cpu, levelData, [&](Ptr<RefNode> part, u32 i) {
        SetKind(cpu, part, MeshVertexData::CallersMemory);
        WithMesh(cpu, part, [&](Ptr<IndexedMesh> mesh) {
            UseCallersVertices(cpu, mesh->*IndexedMesh::Vertices,
                               cpu.Get(levelData->*SceneModel::Level::Vertices), format, stride,
                               cpu.Get((levelData->*SceneModel::Level::FirstVertices) + i), 1);
        });
        WithMesh(cpu, part, [&](Ptr<IndexedMesh> mesh) {
            UseCallersIndices(cpu, mesh, cpu.Get(levelData->*SceneModel::Level::Indices),
                              cpu.Get((levelData->*SceneModel::Level::FirstIndices) + i), 0);
        });
        cpu.Put(part->*RefNode::Flag, 0);
    });
}
ROUTINE(00E2BAB6, Thiscall, UseOwnMemory)

void RemoveTarget(Cpu& cpu, Ptr<SceneModel> model, Handle target) {
    const auto drawn = model->*SceneModel::DrawnLevel;
    for (u32 level = 0; level < SceneModel::LevelCount; ++level) {
        const auto levelTarget = LevelOf(model, level)->*SceneModel::Level::Target;
        // Without the null test, a null target would match each level that has no target, and
        // could reset DrawnLevel.
        if (!cpu.Get(levelTarget) || cpu.Get(levelTarget) != target) continue;
        SetHandle(cpu, levelTarget, Handle());
        // If DrawnLevel is 1 and only level 2 used the target, DrawnLevel stays 1.
        if (level == cpu.Get(drawn)) cpu.Put(drawn, SceneModel::NoLevel);
    }
}
ROUTINE(00E2BEBC, Thiscall, RemoveTarget)

}  // namespace Velmora::Exact::X86
