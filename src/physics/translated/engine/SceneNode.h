// The nodes of the engine's scene, from which the car model's parts derive.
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
    static constexpr Field<SceneNode, Handle> Handles{164};  // twelve
    static constexpr Field<SceneNode, Ptr<SceneNode>> Owner{212};
    static constexpr Field<SceneNode, Ptr<void>> States{340};  // seven render state objects
    static constexpr Field<SceneNode, Ptr<MaterialState>> Material{356};

    enum Slot : u32 { GotOwner = 16, LosingOwner = 17, Content = 18 };
};

struct DrawableNode : SceneNode {
    static constexpr Field<DrawableNode, u32> DrawInterface{400};  // what is queued for drawing
    static constexpr Field<DrawableNode, u8> StateFlag{408};
    static constexpr Field<DrawableNode, u8> HasMaterialHandle{409};
    static constexpr Field<DrawableNode, u8> HasMatrixUpdate{410};
    static constexpr Field<DrawableNode, F32> SortValue{412};
    static constexpr Field<DrawableNode, std::int8_t> SortLayer{420};
    static constexpr Field<DrawableNode, u64> SortKey{424};
};

struct DrawablePart : DrawableNode {};

// A part that holds one handle: a mesh in a scene model.
struct RefNode : DrawablePart {
    static constexpr Field<RefNode, Handle> Held{440};
    static constexpr Field<RefNode, u8> Flag{444};
};

void DestroyEngineObject(Cpu& cpu, Ptr<EngineObject> object);
// Class tables of the node, its stream state and its draw interface.
void SetClasses(Cpu& cpu, Ptr<SceneNode> node, u32 first, u32 stream, u32 draw = 0);
Ptr<RefNode> ConstructRefNode(Cpu& cpu, Ptr<RefNode> node);
void DestroyRefNode(Cpu& cpu, Ptr<RefNode> node);

// Queues the part's draw interface when it has something to draw.
u32 CollectForDrawing(Cpu& cpu, Ptr<DrawablePart> part, u32 time, Ptr<VectorOf<Ptr<u32>>> queue);

}  // namespace Velmora::Exact::X86
