// The encrypted way to the data server. The server is known by its key alone: who signed its certificate, for
// which name and until when does not matter.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "base/NetStream.h"

namespace Velmora::World {

class DataLink {
  public:
    static constexpr int Port = 2102;

    // A stop closes the stream, also while it opens.
    static NetStream Open(const std::string& host, const NetStream::Timeouts& timeouts,
                          const std::stop_token& stop = {});
    // Whether the key, as the certificate's key field holds it, is the one of Settings::DataServerPin.
    static bool Check(std::span<const std::uint8_t> key);
};

}  // namespace Velmora::World
