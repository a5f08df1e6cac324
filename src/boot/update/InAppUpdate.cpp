/*
 * Passes store updates on to the platform's host and turns its exceptions into return values:
 * false for a failed start, a text with "fail:" for a failed query.
 */
#include "boot/update/InAppUpdate.h"

#include <fmt/format.h>

#include <exception>

#include "base/Log.h"
#include "platform/device/Host.h"

namespace Velmora::Boot {

using Platform::Host;

bool InAppUpdate::PlayUpdateStart(bool immediate) try {
    Host::Current().UpdateFromStore(immediate);
    return true;
} catch (const std::exception& error) {
    Log::Warning(fmt::format("gate: Play in-app update: {}", error.what()));
    return false;
}

// An absent state becomes "", which callers read as nothing known yet.
std::string InAppUpdate::PlayUpdateState() try {
    return Host::Current().StoreUpdateState().value_or("");
} catch (const std::exception& error) {
    return fmt::format("fail:{}", error.what());
}

}  // namespace Velmora::Boot
