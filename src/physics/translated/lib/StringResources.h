// Loads texts from the string tables in the PC program's resources.
#pragma once

#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

// The PC program's text functions accept the id of a text in place of an address. If `address` is such an id
// (1 to 65535), loads the text into the string, if it exists, and returns 1. Returns 0 for any other address.
ByteInAl LoadIfResource(Cpu& cpu, Ptr<WideString> string, u32 address);

}  // namespace Velmora::Exact::X86
