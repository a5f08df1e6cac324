// Until a routine is written, its weak entry takes the path of a missing call. Gone when the last one stands.
#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

#define ROUTINE_ADDRESS(address) \
    __attribute__((weak)) void Cpu::F_##address() { MissingCall(0x##address); }
#include "physics/runtime/cpu/Routines.def"
#undef ROUTINE_ADDRESS

}  // namespace Velmora::Exact::X86
