// The nodes of the engine's scene. The parts of the PC program's car model are derived from them.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/engine/StreamState.h"
#include "physics/translated/lib/Handles.h"
#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

struct MaterialState;

struct NamedObject : EngineObject {
    static constexpr Field<NamedObject, WideString> Name{12};
};

struct SceneNode : NamedObject {
    static constexpr Field<SceneNode, StreamState> Stream{16};
    static constexpr Field<SceneNode, VectorOf<Ptr<SceneNode>>> Children{32};
    static constexpr Field<SceneNode, Handle> Handles{164};  // array of twelve; their meaning is unknown
    static constexpr Field<SceneNode, Ptr<SceneNode>> Owner{212};
    static constexpr Field<SceneNode, Ptr<void>> States{340};  // seven state objects (RenderStates.h)
    static constexpr Field<SceneNode, Ptr<MaterialState>> Material{356};

    enum Slot : u32 {
        GotOwner = 16,     // called after Owner was set
        LosingOwner = 17,  // called before Owner changes
        Content = 18,      // returns what the node draws, or 0
    };
};

struct DrawableNode : SceneNode {
    // A second vtable pointer. The queue for drawing contains the address of this field, not that of the
    // node.
    static constexpr Field<DrawableNode, u32> DrawInterface{400};

    // Copies of some values of the state objects.
    static constexpr Field<DrawableNode, u8> StateFlag{408};
    static constexpr Field<DrawableNode, u8> HasMaterialHandle{409};
    static constexpr Field<DrawableNode, u8> HasMatrixUpdate{410};

    // The queue is sorted by SortKey, which consists of SortLayer, SortValue and the key of the material.
    static constexpr Field<DrawableNode, F32> SortValue{412};
    static constexpr Field<DrawableNode, std::int8_t> SortLayer{420};
    static constexpr Field<DrawableNode, u64> SortKey{424};
};

struct DrawablePart : DrawableNode {};

// A part that refers to another object. In a SceneModel, this object is the part's mesh.
struct RefNode : DrawablePart {
    static constexpr Field<RefNode, Handle> Held{440};
    static constexpr Field<RefNode, u8> Flag{444};  // in a SceneModel, 1 if the mesh has no vertices to draw
};

void DestroyEngineObject(Cpu& cpu, Ptr<EngineObject> object);

// Sets the vtables of the node, of its stream state, and of its draw interface. The draw interface keeps its
// vtable if `draw` is 0.
void SetVtables(Cpu& cpu, Ptr<SceneNode> node, u32 own, u32 stream, u32 draw = 0);

Ptr<RefNode> ConstructRefNode(Cpu& cpu, Ptr<RefNode> node);
void DestroyRefNode(Cpu& cpu, Ptr<RefNode> node);

// Appends the part's draw interface to the queue if the part has something to draw. Returns 0.
u32 CollectForDrawing(Cpu& cpu, Ptr<DrawablePart> part, u32 time, Ptr<VectorOf<Ptr<u32>>> queue);

}  // namespace Velmora::Exact::X86
