/*
 * Turns errors and types into readable text, with a fallback where no message or demangled name is
 * available.
 */
#include "base/Errors.h"

#include <cxxabi.h>

#include <cstdlib>
#include <memory>

namespace Velmora {

std::string MessageOf(const std::exception_ptr& error) {
    try {
        std::rethrow_exception(error);
    } catch (const std::exception& known) {
        return known.what();
    } catch (...) {
        return "unknown error";
    }
}

std::string TypeNameOf(const std::type_info& type) {
    const std::unique_ptr<char, decltype(&std::free)> demangled(
        abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr), std::free);
    // This view points into the buffer that `demangled` frees on return, so the result must be a
    // copy.
    const std::string_view whole = demangled ? demangled.get() : type.name();
    // Do not cut the name of a template at the namespaces of its arguments.
    std::size_t start = 0;
    int openBrackets = 0;
    for (std::size_t i = 0; i < whole.size(); ++i) {
        if (whole[i] == '<') ++openBrackets;
        if (whole[i] == '>') --openBrackets;
        // The last match outside brackets wins: "Velmora::Event<std::string>" has one at 7, so
        // start becomes 9 and "Event<std::string>" remains.
        if (openBrackets == 0 && whole.substr(i).starts_with("::")) start = i + 2;
    }
    return std::string(whole.substr(start));
}

// std::exception is polymorphic, so typeid finds the class of the actual object behind the
// reference.
std::string TypeNameOf(const std::exception& error) { return TypeNameOf(typeid(error)); }

}  // namespace Velmora
