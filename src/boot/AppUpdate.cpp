#include "boot/AppUpdate.h"

#include "data/delivery/DataText.h"
#include "platform/assets/Resources.h"

namespace Velmora::UI {

std::int64_t AppUpdate::Build() {
    return World::ParseNumber(Platform::Resources::Text("buildstamp").value_or("")).value_or(0);
}

}  // namespace Velmora::UI
