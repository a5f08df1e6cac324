// Properties of a node as typed values. An absent property, or a text that is no clean number, gives the
// default.
#pragma once

#include "physics/translated/lib/PropertyNode.h"

namespace Velmora::Exact::X86 {

// A copy of the value's text, empty where there is none.
Ptr<WideString> PropertyText(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> out, Ptr<WideString> name);

u32 PropertyU32(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name, Ptr<u32> fallback);
u32 PropertyU16(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name, Ptr<u16> fallback);
F32 PropertyFloat(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name, Ptr<F32> fallback);
Ptr<Vec3> PropertyVector(Cpu& cpu, Ptr<PropertyNode> node, Ptr<Vec3> out, Ptr<WideString> name,
                         Ptr<Vec3> fallback);

}  // namespace Velmora::Exact::X86
