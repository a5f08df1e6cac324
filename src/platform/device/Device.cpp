/*
 * Reads the model and the memory size once, while static objects are initialized.
 */
#include "platform/device/Device.h"

#include <SDL_cpuinfo.h>

#if defined(__ANDROID__)
#include <sys/system_properties.h>
#elif defined(__APPLE__)
#include <sys/sysctl.h>
#endif

namespace Velmora::Platform {

static std::string ReadModel() {
    // Starts empty, so that a computer, or a phone whose model cannot be read, yields "".
    char model[256] = "";
#if defined(__ANDROID__)
    __system_property_get("ro.product.model", model);
#elif defined(__APPLE__)
    std::size_t size = sizeof model;
    sysctlbyname("hw.machine", model, &size, nullptr, 0);
#endif
    return model;
}

std::string Device::Model = ReadModel();
int Device::MemoryMb = SDL_GetSystemRAM();

}  // namespace Velmora::Platform
