// Which build of the app this is.
#pragma once

#include <cstdint>

namespace Velmora::UI {

class AppUpdate {
  public:
    // 0 where it has none.
    static std::int64_t Build();
    static void Check() {}
};

}  // namespace Velmora::UI
