// The engine's meshes. A mesh has its vertices and indices in separate source arrays, and writes them into
// buffers from which the graphics device draws.
#pragma once

#include "physics/translated/engine/Buffers.h"

namespace Velmora::Exact::X86 {

struct MeshVertexData {
    enum BufferKind : u32 {
        Managed = 0,      // device buffer in the managed pool; the source arrays are freed once it is filled
        DefaultPool = 1,  // device buffer in the default pool; values above 5 mean the same
        Dynamic = 2,      // device buffer for vertices that change often
        Shared = 3,       // a buffer that several meshes use
        PlainMemory = 4,  // no buffer, but a block of memory with all vertices
        CallersMemory = 5,  // memory of the caller of UseCallersVertices
    };

    static constexpr Field<MeshVertexData, u32> Format{0};
    // Bytes per vertex, or 0 until the format is computed.
    static constexpr Field<MeshVertexData, u32> Stride{4};
    static constexpr Field<MeshVertexData, u16> Count{8};
    static constexpr Field<MeshVertexData, Ptr<Vec3>> Positions{12};
    static constexpr Field<MeshVertexData, Ptr<Vec3>> Normals{16};
    static constexpr Field<MeshVertexData, Ptr<u32>> Colours{20};
    static constexpr Field<MeshVertexData, u16> CoordinateSets{24};
    static constexpr Field<MeshVertexData, Ptr<Vec2>> Coordinates{28};  // one set after the other
    static constexpr Field<MeshVertexData, u32> Kind{32};
    static constexpr Field<MeshVertexData, Ptr<VertexBufferResource>> Buffer{36};
    static constexpr Field<MeshVertexData, u32> Interleaved{40};      // only for the kind PlainMemory
    static constexpr Field<MeshVertexData, u32> CallersVertices{44};  // only for the kind CallersMemory
    // Index of the mesh's first vertex, if the vertices are shared or the caller's.
    static constexpr Field<MeshVertexData, u32> FirstVertex{48};
    static constexpr Field<MeshVertexData, u32> Changed{52};      // not 0: the buffer has to be written again
    static constexpr Field<MeshVertexData, u8> KeepsSources{56};  // 1: the source arrays are never freed
};

struct IndexedMesh : RefCounted {
    static constexpr Field<IndexedMesh, MeshVertexData> Vertices{8};
    static constexpr Field<IndexedMesh, u16> IndexCount{68};
    static constexpr Field<IndexedMesh, Ptr<u16>> Indices{72};
    static constexpr Field<IndexedMesh, u32> CallersIndices{76};
    static constexpr Field<IndexedMesh, u8> Changed{80};
    static constexpr Field<IndexedMesh, Ptr<IndexBufferResource>> IndexBuffer{84};
    // Position of the mesh's first index, if the indices are shared or the caller's.
    static constexpr Field<IndexedMesh, u32> FirstIndex{88};
};

// Creates the mesh's buffers if necessary, and writes them if they are new or the mesh has changed.
void PrepareMesh(Cpu& cpu, Ptr<IndexedMesh> mesh);
// Makes the graphics device draw from the mesh's buffers.
void BindMesh(Cpu& cpu, Ptr<IndexedMesh> mesh);

// The next four functions make a mesh use vertices or indices that do not belong to it: a shared buffer, to
// which they take over the caller's reference, or memory of the caller. If the last argument is 1, they free
// the mesh's own source arrays, unless KeepsSources is set.
void ShareVertexBuffer(Cpu& cpu, Ptr<MeshVertexData> vertices, Handle buffer, u32 firstVertex,
                       u8 freeSources);
void UseCallersVertices(Cpu& cpu, Ptr<MeshVertexData> vertices, u32 data, u32 format, u32 stride,
                        u32 firstVertex, u8 freeSources);
void ShareIndexBuffer(Cpu& cpu, Ptr<IndexedMesh> mesh, Handle buffer, u32 firstIndex, u8 freeSource);
void UseCallersIndices(Cpu& cpu, Ptr<IndexedMesh> mesh, u32 data, u32 firstIndex, u8 freeSource);

}  // namespace Velmora::Exact::X86
