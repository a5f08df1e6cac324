// Texts from the string tables in the PC program's resources.
#pragma once

#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

// An address below 65536 is the number of a text; then it is loaded, if there is one, and the answer is 1.
ByteInAl LoadIfResource(Cpu& cpu, Ptr<WideString> string, u32 address);

}  // namespace Velmora::Exact::X86
