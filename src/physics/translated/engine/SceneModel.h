// A model in the scene, with a pose, bones, and three levels of detail, each of which has up to six parts
// with a mesh.
#pragma once

#include "physics/translated/lib/Handles.h"

namespace Velmora::Exact::X86 {

struct RefNode;

struct SceneModel : RefCounted {
    static constexpr u32 LevelCount = 3, PartCount = 6, NoLevel = 255;

    // One level of detail. Its parts share one array of vertices and one array of indices.
    struct Level {
        static constexpr u32 Size = 400;

        static constexpr Field<Level, Ptr<RefNode>> Parts{16};  // array of PartCount; elements can be null
        static constexpr Field<Level, u16> VertexCount{40};
        static constexpr Field<Level, u32> Vertices{44};  // address of the vertices, 32 bytes each
        static constexpr Field<Level, u16> IndexCount{48};
        static constexpr Field<Level, u32> Indices{52};        // address of the indices, 2 bytes each
        static constexpr Field<Level, u16> FirstVertices{56};  // for each part, where its vertices start
        static constexpr Field<Level, u16> FirstIndices{68};   // for each part, where its indices start
        static constexpr Field<Level, Handle> Target{84};  // a texture that the level is drawn to, or null
    };

    static constexpr Field<SceneModel, Pose> WorldPose{264};
    static constexpr Field<SceneModel, u32> DrawnLevel{416};  // a level whose Target is in use, or NoLevel
    static constexpr Field<SceneModel, Level> Levels{444};    // array of LevelCount
    static constexpr Field<SceneModel, u8> BoneCount{2750};
    static constexpr Field<SceneModel, Pose> Bones{2752};        // pose of each bone in the model
    static constexpr Field<SceneModel, u16> BoneModels{3136};    // id of the model drawn at each bone, or 0
    static constexpr Field<SceneModel, u8> SharesBuffers{4146};  // 1 for each level with shared buffers
    static constexpr Field<SceneModel, u32> Priority{4168};      // objects with a lower number come first
    // The number of borrowed render targets. As in the PC game, it stays the same when another model takes
    // one away.
    static constexpr Field<SceneModel, u32> LeaseCount{4172};
};

inline Ptr<SceneModel::Level> LevelOf(Ptr<SceneModel> model, u32 level) {
    return Ptr<SceneModel::Level>((model->*SceneModel::Levels).Address + SceneModel::Level::Size * level);
}

// Asks the collision world that the handle holds where a ray meets the ground. `hit` is the address of the
// point that the collision world may write. The last two arguments are passed on; their meaning is unknown.
// The low byte of the result is 0 without a collision world, else the collision world's result.
u32 CastRay(Cpu& cpu, Ptr<Handle> collisionWorld, u32 hit, Vec3 start, Vec3 direction, u32 one, u32 zero);

// The number of bones. Only the low byte of the result is valid.
u32 BoneCount(Cpu& cpu, Ptr<SceneModel> model);

// Whether the model has a bone with this index, at which another model is drawn. The first bone (index 0)
// counts even without another model. Only the low byte of the result is valid.
u32 HasBone(Cpu& cpu, Ptr<SceneModel> model, u8 bone);

// The id of the model that is drawn at a bone, or 0.
u32 ModelAtBone(Cpu& cpu, Ptr<SceneModel> model, u8 bone);

// Stores the pose of a bone in world space.
Ptr<Pose> WorldPoseOfBone(Cpu& cpu, Ptr<SceneModel> model, Ptr<Pose> out, u8 bone);

// The following functions decide from where a level of detail takes its vertices and indices.

// Uses buffers that other meshes use, too. Releases the caller's references to them.
void UseSharedBuffers(Cpu& cpu, Ptr<SceneModel> model, u32 level, Handle vertices, u32 firstVertex,
                      Handle indices, u32 firstIndex);

// Uses the level's own arrays in memory.
void UseOwnMemory(Cpu& cpu, Ptr<SceneModel> model, u32 level);

// Stops using shared buffers. The level then has no vertices.
void ReleaseSharedBuffers(Cpu& cpu, Ptr<SceneModel> model, u32 level);

// Removes a render target from all levels that use it.
void RemoveTarget(Cpu& cpu, Ptr<SceneModel> model, Handle target);

}  // namespace Velmora::Exact::X86
