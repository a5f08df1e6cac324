// The socket of a connection. Include it only where Asio may be seen.
#pragma once

#include <asio/awaitable.hpp>
#include <asio/ip/tcp.hpp>
#include <memory>
#include <string>

#include "base/TcpConnector.h"

namespace Velmora::Core::Net {

// Reading and writing have a descriptor each, so that the two loops share no object. Shutting down wakes
// both; the descriptors close when the last holder lets go.
struct TcpStream {
    explicit TcpStream(asio::ip::tcp::socket socket);

    void ShutDown();
    void EndSending();  // the peer may still finish what it says

    asio::ip::tcp::socket Reader, Writer;
    std::uint32_t SendKey = 0;  // of the next frame; 0 for plain ones. The send loop's own.
};

// Over IPv4. Fails with the platform's error.
asio::awaitable<std::shared_ptr<TcpStream>> ConnectStream(std::shared_ptr<TcpConnector> connector,
                                                          std::string host, std::int32_t port);

}  // namespace Velmora::Core::Net
