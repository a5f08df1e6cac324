// The tree of named nodes with text properties from which the PC program reads its settings.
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

// The first of that name, or null.
Ptr<PropertyRecord> FindRecord(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name);
// The first child of that name, with a reference, or null.
Ptr<Ptr<PropertyNode>> FindChild(Cpu& cpu, Ptr<PropertyNode> node, Ptr<Ptr<PropertyNode>> out,
                                 Ptr<WideString> name);
bool HasChild(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name);
Ptr<VectorOf<Ptr<PropertyNode>>> ChildrenOf(Cpu& cpu, Ptr<PropertyNode> node);
// Takes over the string.
Ptr<StringAndValue> ConstructStringAndValue(Cpu& cpu, Ptr<StringAndValue> pair, Ptr<u16> text, u32 value);

}  // namespace Velmora::Exact::X86
