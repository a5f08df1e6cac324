// How the model finds what lies behind a PC address.
#include <fmt/format.h>

#include <array>
#include <cfenv>
#ifdef __SSE2__
#include <xmmintrin.h>
#endif

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

namespace {

struct Routine {
    u32 Address = 0;
    void (Cpu::*Run)() = nullptr;
};

constexpr Routine Routines[] = {
#define ROUTINE_ADDRESS(address) {0x##address, &Cpu::F_##address},
#include "physics/runtime/cpu/Routines.def"
#undef ROUTINE_ADDRESS
};
static_assert(std::size(Routines) == 707);

constexpr u32 TableBits = 11;
constexpr u32 Slot(u32 address) { return address * 0x9E3779B1u >> (32 - TableBits); }

// Open addressing: an entry stands at its slot or in the next free one after it.
constexpr auto Table = [] {
    std::array<Routine, 1u << TableBits> table{};
    for (const Routine& routine : Routines) {
        u32 i = Slot(routine.Address);
        while (table[i].Address) i = (i + 1) % table.size();
        table[i] = routine;
    }
    return table;
}();

// Host engines may run their threads with other rounding; the model's results depend on the standard one.
class StandardArithmetic {
  public:
    StandardArithmetic() : _isStandard(IsStandard()) {
        if (_isStandard) return;
        std::fegetenv(&_before);
        std::fesetenv(FE_DFL_ENV);
    }
    ~StandardArithmetic() {
        if (!_isStandard) std::fesetenv(&_before);
    }
    StandardArithmetic(const StandardArithmetic&) = delete;
    StandardArithmetic& operator=(const StandardArithmetic&) = delete;

  private:
    // On x86 a look costs little, and saving and setting much.
    static bool IsStandard() {
#ifdef __SSE2__
        constexpr unsigned standard = 0x1F80, flags = 0x3F;  // the flags only tell what happened
        return (_mm_getcsr() & ~flags) == standard;
#else
        return false;
#endif
    }

    const bool _isStandard;
    std::fenv_t _before;
};

}  // namespace

MissingCallException::MissingCallException(u32 target)
    : Exception(fmt::format("call to 0x{:08X}: not recompiled and no helper", target)), Target(target) {}

bool Cpu::CallTranslated(u32 target) {
    for (u32 i = Slot(target); Table[i].Address; i = (i + 1) % Table.size()) {
        if (Table[i].Address != target) continue;
        (this->*Table[i].Run)();
        return true;
    }
    return false;
}

void Cpu::Call(u32 target) {
    if (CallTranslated(target)) return;
    if (auto helper = Helpers().find(target); helper != Helpers().end()) return helper->second(*this);
    MissingCall(target);
}

void Cpu::MissingCall(u32 target) {
    if (!OnMissingCall || !OnMissingCall(*this, target)) throw MissingCallException(target);
}

void Cpu::Invoke(u32 target, u32 thisPtr, std::span<const u32> args) {
    const StandardArithmetic arithmetic;
    for (std::size_t i = args.size(); i-- > 0;) W32(esp -= 4, args[i]);
    ecx = thisPtr;
    W32(esp -= 4, 0xDEAD0000);
    Call(target);
}

}  // namespace Velmora::Exact::X86
