// Keeps the graphics driver in memory, for tests that draw.
#pragma once

#include <dlfcn.h>
#include <link.h>

#include <string>
#include <vector>

namespace Velmora::Testing {

// Call this after a graphics context was created. Otherwise, the driver leaves the memory together with the
// context, and the leak sanitizer could not tell that a leak is the driver's.
inline void KeepGraphicsDriver() {
    std::vector<std::string> drivers;
    const auto add = [](dl_phdr_info* library, std::size_t, void* list) {
        const std::string name = library->dlpi_name;
        if (name.ends_with("_dri.so")) static_cast<std::vector<std::string>*>(list)->push_back(name);
        return 0;
    };
    dl_iterate_phdr(add, &drivers);
    for (const std::string& driver : drivers) dlopen(driver.c_str(), RTLD_LAZY | RTLD_NODELETE);
}

}  // namespace Velmora::Testing
