#include "base/StackTrace.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <memory>
#include <span>

namespace {

constexpr int depth = 32;

struct Throw {
    const void* Exception;
    int Count;
    std::array<void*, depth> Stack;
};
thread_local Throw lastThrow{};

}  // namespace

// Every "throw" calls it; the next one of that name, in the C++ library, does the work.
void __cxxabiv1::__cxa_throw(void* exception, std::type_info* type, void (*destroy)(void*)) {
    lastThrow.Exception = exception;
    lastThrow.Count = backtrace(lastThrow.Stack.data(), depth);
    using Function = void(void*, std::type_info*, void (*)(void*));
    static Function* const real = reinterpret_cast<Function*>(dlsym(RTLD_NEXT, "__cxa_throw"));
    real(exception, type, destroy);
    std::abort();  // it never returns
}

namespace Velmora {

// "program(_Zname+0x12) [0x34]" becomes "name (program +0x12)", and what has no name stays.
static std::string Readable(const std::string& entry) {
    const std::size_t open = entry.find('('), plus = entry.find('+', open), close = entry.find(')', open);
    if (open == entry.npos || plus == entry.npos || close < plus) return entry;
    const std::string name = entry.substr(open + 1, plus - open - 1);
    const std::unique_ptr<char, decltype(&std::free)> plain(
        abi::__cxa_demangle(name.c_str(), nullptr, nullptr, nullptr), &std::free);
    if (!plain) return entry;
    return plain.get() +
           (" (" + entry.substr(entry.rfind('/', open) + 1, open - entry.rfind('/', open) - 1)) + ' ' +
           entry.substr(plus, close - plus + 1);
}

std::string StackTrace() {
    const std::exception_ptr current = std::current_exception();
    const void* exception = nullptr;  // what the pointer points to is the thrown object itself
    std::memcpy(&exception, &current, sizeof exception);
    Throw here{};
    if (exception && exception == lastThrow.Exception)
        here = lastThrow;
    else
        here.Count = backtrace(here.Stack.data(), depth);
    const std::unique_ptr<char*, decltype(&std::free)> entries(
        backtrace_symbols(here.Stack.data(), here.Count), &std::free);
    std::string trace;
    for (int i = 1; entries && i < here.Count; ++i)  // without the function that looks
        trace += "    " + Readable(entries.get()[i]) + '\n';
    return trace;
}

}  // namespace Velmora
