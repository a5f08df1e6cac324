// The build number of the app.
#pragma once

#include <cstdint>

namespace Velmora::UI {

class AppUpdate {
  public:
    // The number in the packaged file "buildstamp", or 0 if there is none.
    static std::int64_t Build();
    // Does nothing: UpdateV2 looks for newer versions of the app. Game logics may still call it.
    static void Check() {}
};

}  // namespace Velmora::UI
