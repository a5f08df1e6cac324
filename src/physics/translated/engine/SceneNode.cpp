/*
 * Constructs and destroys the classes of scene nodes, keeps the link from a child to its owner,
 * and puts parts with content into the queue for drawing. Construction runs from the base class to
 * the derived one, and each layer writes its vtables over those of its base. Destruction runs the
 * other way, down to DestroyEngineObject, and frees what each layer holds. For drawing,
 * CollectForDrawing refreshes a part's sort key and then appends the address of its draw
 * interface.
 */
#include "physics/translated/engine/SceneNode.h"

#include <cmath>

#include "physics/translated/engine/RawFields.h"
#include "physics/translated/engine/RenderStates.h"
#include "physics/translated/lib/Vectors.h"

namespace Velmora::Exact::X86 {

void SetVtables(Cpu& cpu, Ptr<SceneNode> node, u32 own, u32 stream, u32 draw) {
    cpu.Put(node->*RefCounted::VtablePointer, own);
    cpu.Put((node->*SceneNode::Stream)->*StreamState::VtablePointer, stream);
    // The draw interface belongs to DrawableNode. ConstructSceneNode and DestroySceneNode pass no
    // value for it, so the word is left alone there.
    if (draw) cpu.Put(node.As<DrawableNode>()->*DrawableNode::DrawInterface, draw);
}

void DestroyEngineObject(Cpu& cpu, Ptr<EngineObject> object) {
    // Only the vtable changes. The memory of the object is not freed here.
    cpu.Put(object->*RefCounted::VtablePointer, RefCounted::Vtable);
}
ROUTINE(00D5E880, Thiscall, DestroyEngineObject)

static Ptr<NamedObject> ConstructNamedObject(Cpu& cpu, Ptr<NamedObject> object) {
    ConstructEngineObject(cpu, object);
    cpu.Put(object->*RefCounted::VtablePointer, 0x10AE580);
    ConstructString(cpu, object->*NamedObject::Name, DefaultStringManager);
    return object;
}
ROUTINE(00D6C238, Thiscall, ConstructNamedObject)

static void ClearStates(Cpu& cpu, Ptr<Ptr<void>> states) {
    // The offsets count from the start of States, not from the node. Material is at 340 + 16 =
    // 356, so it is one of these seven pointers and becomes null too.
    SetWords(cpu, states, {0, 4, 8, 12, 16, 20, 24}, 0);
}
ROUTINE(00D9BAE1, Thiscall, ClearStates)

static Ptr<SceneNode> ConstructSceneNode(Cpu& cpu, Ptr<SceneNode> node) {
    ConstructNamedObject(cpu, node);
    ConstructStreamState(cpu, node->*SceneNode::Stream);
    SetVtables(cpu, node, 0x10E4E4C, 0x10E4E3C);
    cpu.Put(node->*SceneNode::Children, {});
    // These are plain writes that release nothing, because the memory of a new node holds no
    // references yet.
    for (u32 i = 0; i < 12; ++i) cpu.Put((node->*SceneNode::Handles) + i, Handle());
    ClearStates(cpu, node->*SceneNode::States);
    // The initial values are read from emulated memory. Fifteen words fill offsets 44 to 103, so
    // the next block starts at 104; the last two blocks get the same six words.
    CopyWords(cpu, node, 44, 0x12A9AC8, 15);
    CopyWords(cpu, node, 104, 0x12A9A68, 6);
    CopyWords(cpu, node, 132, 0x12A9A68, 6);
    // Offset 212 is Owner. It must be null before the first SetOwner, which would otherwise call
    // LosingOwner for an owner that never existed.
    SetWords(cpu, node, {156, 212, 380, 392}, 0);
    SetWords(cpu, node, {376, 388}, 1);
    SetBytes(cpu, node, {128, 397}, 0);
    SetBytes(cpu, node, {160, 372, 373, 384, 396, 398}, 1);
    return node;
}
ROUTINE(00D96530, Thiscall, ConstructSceneNode)

static void SetOwner(Cpu& cpu, Ptr<SceneNode> node, Ptr<SceneNode> owner) {
    const auto current = node->*SceneNode::Owner;
    // Setting the same owner again, or null on a node without an owner, calls neither slot. Only
    // the node's own field changes here; the Children lists of the old and the new owner are left
    // to the caller.
    if (owner == cpu.Get(current)) return;
    if (cpu.Get(current)) CallSlot(cpu, From{0xD9B3A3}, node, SceneNode::LosingOwner);
    cpu.Put(current, owner);
    if (owner) CallSlot(cpu, From{0xD9B3C6}, node, SceneNode::GotOwner);
}
ROUTINE(00D9B375, Thiscall, SetOwner)

static void DropChildren(Cpu& cpu, Ptr<SceneNode> node) {
    const auto children = node->*SceneNode::Children;
    if (cpu.Get(children).Count() == 0) return;
    // End is read again in each round, since SetOwner calls virtual functions of the child. The
    // list is cleared only after each child has lost its owner.
    for (auto child = cpu.Get(children).Begin; child != cpu.Get(children).End; ++child)
        SetOwner(cpu, cpu.Get(child), {});
    ClearVector(cpu, children);
}
ROUTINE(00D9B4B6, Thiscall, DropChildren)

static void DestroySceneNode(Cpu& cpu, Ptr<SceneNode> node) {
    SetVtables(cpu, node, 0x10E4E4C, 0x10E4E3C);
    // This needs the list of children, so it must run before DestroyVector.
    DropChildren(cpu, node);
    // Counts from 11 down to 0, so the handles are released in reverse order.
    for (u32 i = 12; i-- > 0;)
        ReleaseReference(cpu, From{0xD96721}, cpu.Get((node->*SceneNode::Handles) + i));
    DestroyVector(cpu, node->*SceneNode::Children);
    DestroyStreamState(cpu, node->*SceneNode::Stream);
    // The name is released here because DestroyEngineObject does not touch it.
    ReleaseString(cpu, From{0xD9699D}, cpu.Get(node->*NamedObject::Name).Text);
    DestroyEngineObject(cpu, node);
}
ROUTINE(00D96721, Thiscall, DestroySceneNode)

static Ptr<DrawableNode> ConstructDrawableNode(Cpu& cpu, Ptr<DrawableNode> node) {
    ConstructSceneNode(cpu, node);
    SetVtables(cpu, node, 0x10E68A4, 0x10E6894, 0x10E688C);
    // SortKey and the copied state values get nothing here; UpdateSortKey writes them before a
    // part enters the queue.
    cpu.Put(node->*DrawableNode::SortValue, F32());
    cpu.Put(node->*DrawableNode::SortLayer, 0);
    CopyWords(cpu, node, 416, 0x1084178, 1);
    return node;
}
ROUTINE(00DFE444, Thiscall, ConstructDrawableNode)

static void DestroyDrawableNode(Cpu& cpu, Ptr<DrawableNode> node) {
    SetVtables(cpu, node, 0x10E68A4, 0x10E6894, 0x10E688C);
    DestroySceneNode(cpu, node);
}
ROUTINE(00DFE4B1, Thiscall, DestroyDrawableNode)

static Ptr<DrawablePart> ConstructDrawablePart(Cpu& cpu, Ptr<DrawablePart> part) {
    ConstructDrawableNode(cpu, part);
    SetVtables(cpu, part, 0x10E4F34, 0x10E4F24, 0x10E4F1C);
    SetBytes(cpu, part, {432}, 0xFF);
    SetBytes(cpu, part, {433, 434}, 0);
    SetWords(cpu, part, {436}, 0);
    return part;
}
ROUTINE(00D9C990, Thiscall, ConstructDrawablePart)

static void DestroyDrawablePart(Cpu& cpu, Ptr<DrawablePart> part) {
    SetVtables(cpu, part, 0x10E4F34, 0x10E4F24, 0x10E4F1C);
    DestroyDrawableNode(cpu, part);
}
ROUTINE(00D9C9ED, Thiscall, DestroyDrawablePart)

Ptr<RefNode> ConstructRefNode(Cpu& cpu, Ptr<RefNode> node) {
    ConstructDrawablePart(cpu, node);
    SetVtables(cpu, node, 0x10E4F9C, 0x10E4F8C, 0x10E4F84);
    cpu.Put(node->*RefNode::Held, Handle());
    // A new node holds no mesh, so it starts as one without vertices to draw.
    cpu.Put(node->*RefNode::Flag, 1);
    return node;
}
ROUTINE(00D9CD83, Thiscall, ConstructRefNode)

void DestroyRefNode(Cpu& cpu, Ptr<RefNode> node) {
    // Held is not set to null afterwards, so the node must not be used again before it is
    // constructed anew.
    ReleaseReference(cpu, From{0xD9DFBB}, cpu.Get(node->*RefNode::Held));
    DestroyDrawablePart(cpu, node);
}
ROUTINE(00D9DFBB, Thiscall, DestroyRefNode)

// Copies some values of the state objects to the node. Computes its sort key from its layer, its sort value
// and the key of its material.
static void UpdateSortKey(Cpu& cpu, Ptr<DrawableNode> node) {
    const Ptr<StateBlock> state(cpu.Get(node->*SceneNode::States).Address);
    const Ptr<MaterialState> material = cpu.Get(node->*SceneNode::Material);
    // Only the lowest byte of the value is copied.
    cpu.Put(node->*DrawableNode::StateFlag, cpu.Get((state->*StateBlock::Value).As<u8>()));
    const Handle held = cpu.Get(material->*MaterialState::Held);
    AddReference(cpu, held);
    cpu.Put(node->*DrawableNode::HasMaterialHandle, static_cast<bool>(held));
    ReleaseReference(cpu, From{0xDFE67B}, held);
    cpu.Put(node->*DrawableNode::HasMatrixUpdate, cpu.Get(material->*MaterialState::UpdateCount) != 0);

    const auto value = static_cast<u64>(Truncated(cpu.Get(node->*DrawableNode::SortValue)));
    const auto layer = static_cast<u64>(i64{cpu.Get(node->*DrawableNode::SortLayer)});
    // The layer takes bits 56 to 63 and the sort value bits 48 to 55. Layer 1 with value 5 gives
    // 0x0105000000000000. Only the low byte of the value counts, so 300 acts like 44, and layer -1
    // puts 0xFF on top, above layer 1 in an unsigned comparison. A material key with more than 48
    // bits would mix into both.
    u64 key = layer << 56 | (value & 0xFF) << 48;
    if (material) key |= cpu.Get(material->*MaterialState::SortKey);
    cpu.Put(node->*DrawableNode::SortKey, key);
}
ROUTINE(00DFE5F8, Thiscall, UpdateSortKey)

// Fills a vtable slot for a function with one argument that has nothing to do.
static void IgnoreArgument(Cpu&, Ptr<void>, u32) {}
ROUTINE(00DBE958, Thiscall, IgnoreArgument)

u32 CollectForDrawing(Cpu& cpu, Ptr<DrawablePart> part, u32, Ptr<VectorOf<Ptr<u32>>> queue) {
    if (!CallSlot<u32>(cpu, From{0xD9CA32}, part, SceneNode::Content)) return 0;
    CallSlot<u32>(cpu, From{0xD9CA44}, part, SceneNode::Content);
    // The key must be fresh before the part is queued, since the queue is sorted by it. It lies 24
    // bytes after the draw interface, whose address is what the queue holds.
    UpdateSortKey(cpu, part);
    StackFrame frame(cpu, From{0xD9CA1E});
    // AppendWord reads the word from emulated memory, so the address is first stored in a local of
    // the emulated stack. A part at 0x1000 is queued as 0x1190.
    const auto interface = frame.Local<Ptr<u32>>();
    cpu.Put(interface, part->*DrawableNode::DrawInterface);
    AppendWord(cpu, queue.As<VectorOf<u32>>(), interface.As<u32>());
    frame.Leave();
    return 0;
}
ROUTINE(00D9CA1E, Thiscall, CollectForDrawing)

}  // namespace Velmora::Exact::X86
