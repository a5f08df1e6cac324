// For files of the game data without which the game can continue.
#pragma once

#include <exception>
#include <string>

#include "base/Log.h"

namespace Velmora::World {

// Returns the result of read(). If read() throws, logs the error with this path and returns an empty value.
template <class F> auto ReadOrNothing(const std::string& path, F read) -> decltype(read()) try {
    return read();
} catch (const std::exception& error) {
    Log::Warning(path + ": " + error.what());
    return {};
}

}  // namespace Velmora::World
