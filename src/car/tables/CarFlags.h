// Start words with which developers change how cars are built.
#pragma once

#include "data/StartWords.h"

namespace Velmora::World {

struct CarFlags {
    // If a part list has several rows for the same part, use the first one instead of the last.
    bool FirstRow = StartWords::Has("-partfirstrow");
    // Compose a car's paint while the car is built, instead of later on a worker thread.
    bool SyncAtlas = StartWords::Has("-synccar");
    bool StandardGlass = StartWords::Has("-standardglass");  // windows do not reflect the surroundings
    bool PartLog = StartWords::Has("-partlog");              // log the movable parts of each model
    bool MountLog = StartWords::Has("-mountlog");            // log the mounts of cars that get exhaust pipes
    // Scale each wheel to a radius of 0.34 m, times the scale of its mount.
    bool OldWheelSize = StartWords::Has("-oldwheelsize");

    // The start words are read at the first call. Tests and demos change the flags.
    static CarFlags& Current() {
        static CarFlags flags;
        return flags;
    }
};

}  // namespace Velmora::World
