// The public keys that the app trusts: for the data server's answers, and for the list of game code.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "boot/update/V2Core.h"

namespace Velmora::Boot {

class UpdateV2Keys {
  public:
    // The keys that may sign answers.
    static std::vector<V2Core::Key> All();
    // Checks the signature of a code list.
    static bool VerifyIndex(std::span<const std::uint8_t> data, std::span<const std::uint8_t> signature);
    // Whether both answer keys are set, as an app for the stores needs. Otherwise `why` says what is missing.
    static bool LiveReady(std::string& why);
    // Whether keys of developers are trusted, too: never.
    static bool DevAllowed() { return false; }
};

}  // namespace Velmora::Boot
