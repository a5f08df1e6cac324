// The socket of a Connection. Include this file only in .cpp files, because it includes Asio.
#pragma once

#include <asio/awaitable.hpp>
#include <asio/ip/tcp.hpp>
#include <chrono>
#include <memory>
#include <string>

#include "base/TcpConnector.h"

namespace Velmora::Core::Net {

// Reading and writing use separate file descriptors of the same socket, so that the receive loop and the send
// loop share no object. ShutDown wakes both loops. The descriptors close when this object is destroyed.
struct TcpStream {
    // Takes over a connected socket. If the peer's system acknowledges nothing for `maxSilence`, the
    // connection fails with "Connection timed out". It also fails if the peer's program stops reading and
    // its buffer has been full for `maxSilence`.
    explicit TcpStream(asio::ip::tcp::socket socket,
                       std::chrono::seconds maxSilence = std::chrono::seconds(60));

    // The socket option TCP_RTO_MAX_MS: the longest time before lost data is sent again, at least 1000 ms.
    // Linux has it since version 6.15, but older headers do not define it.
    static constexpr int MaxResendDelayOption = 44;

    void ShutDown();
    void EndSending();  // we send no more, but the peer still can

    asio::ip::tcp::socket Reader, Writer;
    std::uint32_t SendKey = 0;  // the key of the next network frame, 0 for none; only the send loop uses it
};

// Connects over IPv4. Throws an IoException with the error text of the operating system, or an
// ArgumentException if the port is out of range.
asio::awaitable<std::shared_ptr<TcpStream>> ConnectStream(std::shared_ptr<TcpConnector> connector,
                                                          std::string host, std::int32_t port);

}  // namespace Velmora::Core::Net
