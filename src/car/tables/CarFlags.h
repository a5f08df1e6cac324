// Start words of developers that change how cars are built.
#pragma once

#include "data/StartWords.h"

namespace Velmora::World {

struct CarFlags {
    bool FirstRow = StartWords::Has("-partfirstrow");        // the first of several rows for a part counts
    bool SyncAtlas = StartWords::Has("-synccar");            // paint is ready when the car is
    bool StandardGlass = StartWords::Has("-standardglass");  // windows don't mirror
    bool PartLog = StartWords::Has("-partlog");
    bool MountLog = StartWords::Has("-mountlog");
    bool OldWheelSize = StartWords::Has("-oldwheelsize");

    // Read at the first use. Tests change them.
    static CarFlags& Current() {
        static CarFlags flags;
        return flags;
    }
};

}  // namespace Velmora::World
