// Meshes: source arrays of vertices and indices, and the device buffers that are made from them.
#pragma once

#include "physics/translated/engine/Buffers.h"

namespace Velmora::Exact::X86 {

struct MeshVertexData {
    enum BufferKind : u32 {
        Managed = 0,      // the sources go after the first fill
        DefaultPool = 1,  // and every unknown kind
        Dynamic = 2,
        Shared = 3,  // buffers of another mesh
        PlainMemory = 4,
        CallersMemory = 5,
    };

    static constexpr Field<MeshVertexData, u32> Format{0};
    static constexpr Field<MeshVertexData, u32> Stride{4};  // 0 until the format is known
    static constexpr Field<MeshVertexData, u16> Count{8};
    static constexpr Field<MeshVertexData, Ptr<Vec3>> Positions{12};
    static constexpr Field<MeshVertexData, Ptr<Vec3>> Normals{16};
    static constexpr Field<MeshVertexData, Ptr<u32>> Colours{20};
    static constexpr Field<MeshVertexData, u16> CoordinateSets{24};
    static constexpr Field<MeshVertexData, Ptr<Vec2>> Coordinates{28};  // one set after the other
    static constexpr Field<MeshVertexData, u32> Kind{32};
    static constexpr Field<MeshVertexData, Ptr<VertexBufferResource>> Buffer{36};
    static constexpr Field<MeshVertexData, u32> Interleaved{40};
    static constexpr Field<MeshVertexData, u32> CallersVertices{44};
    static constexpr Field<MeshVertexData, u32> Value{48};  // given with a foreign source
    static constexpr Field<MeshVertexData, u32> Changed{52};
    static constexpr Field<MeshVertexData, u8> KeepsSources{56};
};

struct IndexedMesh : RefCounted {
    static constexpr Field<IndexedMesh, MeshVertexData> Vertices{8};
    static constexpr Field<IndexedMesh, u16> IndexCount{68};
    static constexpr Field<IndexedMesh, Ptr<u16>> Indices{72};
    static constexpr Field<IndexedMesh, u32> CallersIndices{76};
    static constexpr Field<IndexedMesh, u8> Changed{80};
    static constexpr Field<IndexedMesh, Ptr<IndexBufferResource>> IndexBuffer{84};
    static constexpr Field<IndexedMesh, u32> IndexValue{88};
};

// Fills the device buffers where that is due.
void PrepareMesh(Cpu& cpu, Ptr<IndexedMesh> mesh);
void BindMesh(Cpu& cpu, Ptr<IndexedMesh> mesh);

// Sources from elsewhere in place of the mesh's own. A handle comes with a reference, which is taken over.
void ShareVertexBuffer(Cpu& cpu, Ptr<MeshVertexData> vertices, Handle buffer, u32 value, u8 freeSources);
void UseCallersVertices(Cpu& cpu, Ptr<MeshVertexData> vertices, u32 data, u32 format, u32 stride, u32 value,
                        u8 freeSources);
void ShareIndexBuffer(Cpu& cpu, Ptr<IndexedMesh> mesh, Handle buffer, u32 value, u8 freeSource);
void UseCallersIndices(Cpu& cpu, Ptr<IndexedMesh> mesh, u32 data, u32 value, u8 freeSource);

}  // namespace Velmora::Exact::X86
