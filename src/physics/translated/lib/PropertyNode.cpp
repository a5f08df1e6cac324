/*
 * Looks up properties and children of a settings node by walking its arrays from the front, so the
 * first of several equal names wins. Records come back as plain addresses inside the node's array,
 * while a child comes back as a counted handle that the receiver must release.
 */
#include "physics/translated/lib/PropertyNode.h"

namespace Velmora::Exact::X86 {

Ptr<PropertyRecord> FindRecord(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name) {
    StackFrame frame(cpu, From{0xD61A8E});
    const auto copy = frame.Local<WideString>();
    const auto records = cpu.Get(node->*PropertyNode::Records);
    Ptr<PropertyRecord> found;
    for (auto record = records.Begin; !found && record != records.End; ++record) {
        // The copy belongs to one pass only: it is released below even on a match, before the loop
        // condition ends the search.
        CopyString(cpu, copy, cpu.Get(record).Name.Text);
        if (CompareText(cpu, copy, cpu.Get(name).Text) == 0) found = record;
        ReleaseString(cpu, From{0xD61B08}, cpu.Get(copy).Text);
    }
    frame.Leave();
    return found;
}
ROUTINE(00D61A8E, Thiscall, FindRecord)

Ptr<Ptr<PropertyNode>> FindChild(Cpu& cpu, Ptr<PropertyNode> node, Ptr<Ptr<PropertyNode>> out,
                                 Ptr<WideString> name) {
    const auto children = cpu.Get(node->*PropertyNode::Children);
    for (auto entry = children.Begin; entry != children.End; ++entry) {
        const Ptr<PropertyNode> child = cpu.Get(entry);
        if (CompareText(cpu, child->*PropertyNode::Name, cpu.Get(name).Text) != 0) continue;
        cpu.Put(out, child);
        // The handle at `out` owns this reference, so each successful call needs a matching
        // release.
        AddReference(cpu, child);
        return out;
    }
    cpu.Put(out, Ptr<PropertyNode>());
    return out;
}
ROUTINE(00D61DE4, Thiscall, FindChild)
ROUTINE(00D61E99, Thiscall, FindChild)

bool HasChild(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name) {
    StackFrame frame(cpu, From{0xD6207A});
    const auto found = frame.Local<Ptr<PropertyNode>>();
    const Ptr<PropertyNode> child = cpu.Get(FindChild(cpu, node, found, name));
    // Gives back the reference from FindChild. Afterwards `child` is only compared with null,
    // never followed.
    ReleaseReference(cpu, From{0xD620C0}, child);
    frame.Leave();
    return static_cast<bool>(child);
}

// HasChild for the PC program, which expects the result only in al.
static ByteInAl HasChildInAl(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name) {
    return {HasChild(cpu, node, name)};
}
ROUTINE(00D6207A, Thiscall, HasChildInAl)

Ptr<VectorOf<Ptr<PropertyNode>>> ChildrenOf(Cpu&, Ptr<PropertyNode> node) {
    return node->*PropertyNode::Children;
}
ROUTINE(00D62346, Thiscall, ChildrenOf)

Ptr<StringAndValue> ConstructStringAndValue(Cpu& cpu, Ptr<StringAndValue> pair, Ptr<u16> text, u32 value) {
    // Share before releasing: the caller's reference may be the last one, and releasing it first
    // could free the text.
    const Ptr<StringHeader> copy = ShareHeader(cpu, StringHeader::Of(text));
    cpu.Put(pair, {{StringHeader::TextOf(copy)}, value});
    ReleaseString(cpu, From{0xD70587}, text);
    return pair;
}
ROUTINE(00D70544, Thiscall, ConstructStringAndValue)

}  // namespace Velmora::Exact::X86
