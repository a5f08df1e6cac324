/*
 * Connects first, then starts TLS on the same stream, passing Check to judge the server's key.
 */
#include "data/delivery/DataLink.h"

#include "base/Crypto.h"
#include "base/Settings.h"

namespace Velmora::World {

NetStream DataLink::Open(const std::string& host, const NetStream::Timeouts& timeouts,
                         const std::stop_token& stop) {
    NetStream stream = NetStream::Connect(host, Port, timeouts, stop);
    stream.StartTls(host, Check);
    return stream;
}

bool DataLink::Check(std::span<const std::uint8_t> key) {
    // The pin must be the Base64 text of the key's SHA-256 hash, not the key itself.
    return ToBase64(Sha256(key)) == Settings::DataServerPin;
}

}  // namespace Velmora::World
