// The public keys by which the app trusts the data server's answers and the list of game code.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "boot/update/V2Core.h"

namespace Velmora::Boot {

class UpdateV2Keys {
  public:
    static std::vector<V2Core::Key> All();
    static bool VerifyIndex(std::span<const std::uint8_t> data, std::span<const std::uint8_t> signature);
    // Whether both answer keys are there, as a build for the stores needs; `why` says what is missing.
    static bool LiveReady(std::string& why);
    static bool DevAllowed() { return false; }
};

}  // namespace Velmora::Boot
