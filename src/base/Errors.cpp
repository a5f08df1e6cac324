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

std::string TypeNameOf(const std::exception& error) {
    int status = 0;
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(typeid(error).name(), nullptr, nullptr, &status), std::free);
    const std::string_view whole = name ? name.get() : "Exception";
    return std::string(whole.substr(whole.rfind(':') + 1));
}

}  // namespace Velmora
