// What a file of the game data that cannot be read costs: itself, and one line in the log.
#pragma once

#include <exception>
#include <string>

#include "base/Log.h"

namespace Velmora::World {

// What read() gives, or an empty value.
template <class F> auto ReadOrNothing(const std::string& path, F read) -> decltype(read()) try {
    return read();
} catch (const std::exception& error) {
    Log::Warning(path + ": " + error.what());
    return {};
}

}  // namespace Velmora::World
