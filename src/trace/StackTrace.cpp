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
    std::array<void*, 32> Addresses;  // return addresses, the innermost first
    std::size_t Count;

    // Stores the current stack. The first address is in the calling function, because this function is
    // inlined there.
    [[gnu::always_inline]] void Capture() {
        Count = 0;
        _Unwind_Backtrace(
            [](_Unwind_Context* context, void* self) {
                Stack& stack = *static_cast<Stack*>(self);
                const auto address = reinterpret_cast<void*>(_Unwind_GetIP(context));
                if (!address) return _URC_END_OF_STACK;
                stack.Addresses[stack.Count++] = address;
                return stack.Count == stack.Addresses.size() ? _URC_END_OF_STACK : _URC_NO_REASON;
            },
            this);
    }
};

struct Throw {
    const void* Exception;  // the address of the thrown object
    Stack Origin;
};
thread_local Throw lastThrow{};

}  // namespace

// The compiler turns each "throw" into a call of __cxa_throw. This version notes where the exception is
// thrown, and then calls the C++ library's own version. It is weak: in a program that contains the C++
// library (static linking), the library's version replaces it, and the log shows where errors are reported
// instead. The reference to __cxa_rethrow below makes the linker load the library's version in that case.
[[gnu::weak]] void __cxxabiv1::__cxa_throw(void* exception, std::type_info* type, void (*destroy)(void*)) {
    lastThrow.Exception = exception;
    lastThrow.Origin.Capture();
    using Function = void(void*, std::type_info*, void (*)(void*));
    static Function* const libraryThrow = reinterpret_cast<Function*>(dlsym(RTLD_NEXT, "__cxa_throw"));
    libraryThrow(exception, type, destroy);
    std::abort();  // never reached; tells the compiler that this function does not return
}
[[gnu::used]] static void (*const libraryReference)() = &__cxxabiv1::__cxa_rethrow;

namespace Velmora {

// Returns a line such as "    Class::Function(int) (program +0x7639c7)", or only "    program +0x7639c7" if
// the file does not export the function. The number is the address in the file, for which addr2line finds the
// source line. If the address belongs to no file, returns only the address in memory.
static std::string FormatLine(const void* returnAddress) {
    // One byte less, because a call at the end of a function returns to the address after the function.
    const char* const call = static_cast<const char*>(returnAddress) - 1;
    Dl_info found{};
    if (!dladdr(call, &found) || !found.dli_fname) return fmt::format("    {}\n", returnAddress);
    const std::string_view path = found.dli_fname;
    const std::string place = fmt::format("{} +{:#x}", path.substr(path.rfind('/') + 1),
                                          call - static_cast<const char*>(found.dli_fbase));
    if (!found.dli_sname) return fmt::format("    {}\n", place);
    const std::unique_ptr<char, decltype(&std::free)> readableName(
        abi::__cxa_demangle(found.dli_sname, nullptr, nullptr, nullptr), &std::free);
    return fmt::format("    {} ({})\n", readableName ? readableName.get() : found.dli_sname, place);
}

std::string TraceOfThrowOrHere() {
    const std::exception_ptr current = std::current_exception();
    // A std::exception_ptr contains nothing but the address of the thrown object.
    const void* exception = nullptr;
    std::memcpy(&exception, &current, sizeof exception);
    Stack stack{};
    if (exception && exception == lastThrow.Exception)
        stack = lastThrow.Origin;
    else
        stack.Capture();
    std::string trace;
    for (std::size_t i = 1; i < stack.Count; ++i)  // index 0 is in __cxa_throw or in this function
        trace += FormatLine(stack.Addresses[i]);
    return trace;
}

void LogStackTraces() { Log::SetStackTracer(&TraceOfThrowOrHere); }

}  // namespace Velmora
