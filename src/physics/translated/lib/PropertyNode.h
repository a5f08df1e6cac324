// The PC program reads its settings from a tree of named nodes. Each node has properties, which are pairs of
// texts.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/lib/Handles.h"
#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

struct PropertyRecord {
    WideString Name, Value;
};

struct PropertyNode : RefCounted {
    static constexpr Field<PropertyNode, WideString> Name{8};
    static constexpr Field<PropertyNode, VectorOf<Ptr<PropertyNode>>> Children{20};
    static constexpr Field<PropertyNode, VectorOf<PropertyRecord>> Records{32};
};

struct StringAndValue {
    WideString Text;
    u32 Value;
};

// Returns the node's first property with this name, or null.
Ptr<PropertyRecord> FindRecord(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name);
// Stores a handle to the node's first child with this name at `out`, or null if there is none.
Ptr<Ptr<PropertyNode>> FindChild(Cpu& cpu, Ptr<PropertyNode> node, Ptr<Ptr<PropertyNode>> out,
                                 Ptr<WideString> name);
bool HasChild(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name);
Ptr<VectorOf<Ptr<PropertyNode>>> ChildrenOf(Cpu& cpu, Ptr<PropertyNode> node);
// Constructs the pair, and takes over the caller's reference to the string with this text.
Ptr<StringAndValue> ConstructStringAndValue(Cpu& cpu, Ptr<StringAndValue> pair, Ptr<u16> text, u32 value);

}  // namespace Velmora::Exact::X86
