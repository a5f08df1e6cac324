// One start of the app on a phone, in a process of its own: first run or patch pass, as the boot would
// choose.
#pragma once

#include <cstdint>
#include <string>

#include "demo/data/DataServer.h"

namespace Velmora::Testing {

struct DeviceStart {
    long KillAt = 0;         // ends half-way through this change to the disk
    std::int64_t Room = -1;  // bytes that fit on the disk
    bool Repairs = false;
    bool IsPhone = true;  // a computer keeps all files loose
};

struct DeviceEnd {
    bool IsKilled = false;
    std::string Log;
};

// Gives up after a minute. `folder` is the phone's memory.
DeviceEnd StartDevice(const std::string& folder, const Demo::DataServer& server,
                      const DeviceStart& start = {});

}  // namespace Velmora::Testing
