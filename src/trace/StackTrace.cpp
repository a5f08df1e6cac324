#include "trace/StackTrace.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <fmt/format.h>
#include <unwind.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <memory>
#include <string_view>

#include "base/Log.h"

namespace {

struct Stack {
    std::array<void*, 32> Places;  // return addresses, the innermost first
    std::size_t Count;

    // Begins with the caller, as a part of it.
    [[gnu::always_inline]] void Take() {
        Count = 0;
        _Unwind_Backtrace(
            [](_Unwind_Context* context, void* self) {
                Stack& stack = *static_cast<Stack*>(self);
                const auto place = reinterpret_cast<void*>(_Unwind_GetIP(context));
                if (!place) return _URC_END_OF_STACK;
                stack.Places[stack.Count++] = place;
                return stack.Count == stack.Places.size() ? _URC_END_OF_STACK : _URC_NO_REASON;
            },
            this);
    }
};

struct Throw {
    const void* Exception;
    Stack From;
};
thread_local Throw lastThrow{};

}  // namespace

// Every "throw" calls it; the next one of that name, in the C++ library, does the work. It is weak, and what
// follows it brings in the library's own, so that this one yields where the library is part of the program:
// there the log shows where errors are reported.
[[gnu::weak]] void __cxxabiv1::__cxa_throw(void* exception, std::type_info* type, void (*destroy)(void*)) {
    lastThrow.Exception = exception;
    lastThrow.From.Take();
    using Function = void(void*, std::type_info*, void (*)(void*));
    static Function* const real = reinterpret_cast<Function*>(dlsym(RTLD_NEXT, "__cxa_throw"));
    real(exception, type, destroy);
    std::abort();  // it never returns
}
[[gnu::used]] static void (*const beside)() = &__cxxabiv1::__cxa_rethrow;

namespace Velmora {

// "    Class::Function(int) (program +0x12)", and the bare address where the function has no name.
static std::string Line(const void* place) {
    const char* const call = static_cast<const char*>(place) - 1;  // may be the function's last instruction
    Dl_info found{};
    if (!dladdr(call, &found) || !found.dli_sname) return fmt::format("    {}\n", place);
    const std::unique_ptr<char, decltype(&std::free)> plain(
        abi::__cxa_demangle(found.dli_sname, nullptr, nullptr, nullptr), &std::free);
    const std::string_view file = found.dli_fname;
    return fmt::format("    {} ({} +{:#x})\n", plain ? plain.get() : found.dli_sname,
                       file.substr(file.rfind('/') + 1), call - static_cast<const char*>(found.dli_saddr));
}

std::string StackTrace() {
    const std::exception_ptr current = std::current_exception();
    const void* exception = nullptr;  // what the pointer points to is the thrown object itself
    std::memcpy(&exception, &current, sizeof exception);
    Stack here{};
    if (exception && exception == lastThrow.Exception)
        here = lastThrow.From;
    else
        here.Take();
    std::string trace;
    for (std::size_t i = 1; i < here.Count; ++i)  // without the function that looks
        trace += Line(here.Places[i]);
    return trace;
}

void LogStackTraces() { Log::SetTrace(&StackTrace); }

}  // namespace Velmora
