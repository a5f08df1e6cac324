// A model of the scene: its place, its bones, and three levels of detail of six mesh parts each.
#pragma once

#include "physics/translated/lib/Handles.h"

namespace Velmora::Exact::X86 {

struct RefNode;

struct SceneModel : RefCounted {
    static constexpr u32 LevelCount = 3, PartCount = 6, NoLevel = 255;

    struct Level {
        static constexpr u32 Size = 400;

        static constexpr Field<Level, Ptr<RefNode>> Parts{16};  // each may be null
        static constexpr Field<Level, u16> VertexCount{40};
        static constexpr Field<Level, u32> Vertices{44};  // 32 bytes each
        static constexpr Field<Level, u16> IndexCount{48};
        static constexpr Field<Level, u32> Indices{52};        // 2 bytes each
        static constexpr Field<Level, u16> FirstVertices{56};  // by part
        static constexpr Field<Level, u16> FirstIndices{68};
        static constexpr Field<Level, Handle> Target{84};  // a texture that the level is drawn to
    };

    static constexpr Field<SceneModel, Pose> Place{264};
    static constexpr Field<SceneModel, u32> DrawnLevel{416};
    static constexpr Field<SceneModel, Level> Levels{444};
    static constexpr Field<SceneModel, u8> BoneCount{2750};
    static constexpr Field<SceneModel, Pose> Bones{2752};
    static constexpr Field<SceneModel, u16> BoneLinks{3136};
    static constexpr Field<SceneModel, u8> SharesBuffers{4146};  // by level
    static constexpr Field<SceneModel, u32> Priority{4168};
    static constexpr Field<SceneModel, u32> LeaseCount{4172};  // of render targets
};

inline Ptr<SceneModel::Level> LevelOf(Ptr<SceneModel> model, u32 level) {
    return Ptr<SceneModel::Level>((model->*SceneModel::Levels).Address + SceneModel::Level::Size * level);
}

// Asks the collision world that the handle holds where a ray meets the ground. `hit` is the address of the
// point that the collision world may write. The last two arguments are passed on; their meaning is unknown.
// The low byte of the result is 0 without a collision world, else the collision world's result.
u32 CastRay(Cpu& cpu, Ptr<Handle> collisionWorld, u32 hit, Vec3 start, Vec3 direction, u32 one, u32 zero);

u32 BoneCount(Cpu& cpu, Ptr<SceneModel> model);
// In the low byte.
u32 HasBone(Cpu& cpu, Ptr<SceneModel> model, u8 bone);
u32 BoneLink(Cpu& cpu, Ptr<SceneModel> model, u8 bone);
Ptr<Pose> BonePlace(Cpu& cpu, Ptr<SceneModel> model, Ptr<Pose> out, u8 bone);

// Draws a level from shared buffers, whose handles come with a reference.
void UseSharedBuffers(Cpu& cpu, Ptr<SceneModel> model, u32 level, Handle vertices, u32 firstVertex,
                      Handle indices, u32 firstIndex);
// Draws a level from its own memory.
void UseOwnMemory(Cpu& cpu, Ptr<SceneModel> model, u32 level);
void DropSharedBuffers(Cpu& cpu, Ptr<SceneModel> model, u32 level);
void TakeTargetAway(Cpu& cpu, Ptr<SceneModel> model, Handle target);

}  // namespace Velmora::Exact::X86
