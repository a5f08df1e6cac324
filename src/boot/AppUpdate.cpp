/*
 * Reads and parses the packaged text at each call; text that does not parse counts as 0.
 */
#include "boot/AppUpdate.h"

#include "base/Numbers.h"
#include "platform/assets/Resources.h"

namespace Velmora::UI {

std::int64_t AppUpdate::Build() {
    return ToNumber<std::int64_t>(Platform::Resources::Text("buildstamp").value_or("")).value_or(0);
}

}  // namespace Velmora::UI
