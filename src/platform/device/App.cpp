#include "platform/device/App.h"

namespace Velmora::Platform {

std::string App::ResourceFolder = RESOURCE_FOLDER;

}  // namespace Velmora::Platform
