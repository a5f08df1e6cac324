// Finds the translated routine or the helper for an address of the PC program, and calls it.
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
constexpr u32 HashOf(u32 address) { return address * 0x9E3779B1u >> (32 - TableBits); }

// A hash table of the routines with open addressing: a routine is stored at the index HashOf(its address), or
// at the next free one.
constexpr auto Table = [] {
    std::array<Routine, 1u << TableBits> table{};
    for (const Routine& routine : Routines) {
        u32 i = HashOf(routine.Address);
        while (table[i].Address) i = (i + 1) % table.size();
        table[i] = routine;
    }
    return table;
}();

// While an object of this class exists, the thread rounds floating-point numbers to nearest and keeps
// denormals. The app's threads can have other settings, with which the physics would give other results.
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
    // On x86, checking the settings is much faster than saving and changing them.
    static bool IsStandard() {
#ifdef __SSE2__
        constexpr unsigned standard = 0x1F80,
                           flags = 0x3F;  // The flags record exceptions, and do not matter here.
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
    for (u32 i = HashOf(target); Table[i].Address; i = (i + 1) % Table.size()) {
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
