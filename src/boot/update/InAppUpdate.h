// The store's own update flow. Neither call throws.
#pragma once

#include <string>

namespace Velmora::Boot {

class InAppUpdate {
  public:
    static bool PlayUpdateStart(bool immediate);
    // "" for nothing yet, "started", "none", or a text that begins with "fail".
    static std::string PlayUpdateState();
};

}  // namespace Velmora::Boot
