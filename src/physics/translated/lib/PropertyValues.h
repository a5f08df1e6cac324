// Reads the properties of a PropertyNode as numbers and vectors. The functions return `fallback` if the
// property is missing, or if its text is anything else than such a value.
#pragma once

#include "physics/translated/lib/PropertyNode.h"

namespace Velmora::Exact::X86 {

// Stores a copy of the property's text at `out`, or an empty string if the property is missing.
Ptr<WideString> PropertyText(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> out, Ptr<WideString> name);

u32 PropertyU32(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name, Ptr<u32> fallback);
u32 PropertyU16(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name, Ptr<u16> fallback);
F32 PropertyFloat(Cpu& cpu, Ptr<PropertyNode> node, Ptr<WideString> name, Ptr<F32> fallback);
Ptr<Vec3> PropertyVector(Cpu& cpu, Ptr<PropertyNode> node, Ptr<Vec3> out, Ptr<WideString> name,
                         Ptr<Vec3> fallback);

}  // namespace Velmora::Exact::X86
