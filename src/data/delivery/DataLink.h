// Opens encrypted connections to the data server.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "base/NetStream.h"

namespace Velmora::World {

// The app recognises the data server only by its public key (Settings::DataServerPin). The issuer, the name
// and the expiry date of its certificate do not matter.
class DataLink {
  public:
    static constexpr int Port = 2102;

    // Connects to the data server. A stop request closes the connection, even while it is being opened.
    static NetStream Open(const std::string& host, const NetStream::Timeouts& timeouts,
                          const std::stop_token& stop = {});
    // Whether this is the data server's public key, in the form in which certificates contain it.
    static bool Check(std::span<const std::uint8_t> key);
};

}  // namespace Velmora::World
