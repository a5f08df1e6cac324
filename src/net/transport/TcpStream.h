// The socket of a connection. Include it only where Asio may be seen.
#pragma once

#include <asio/awaitable.hpp>
#include <asio/ip/tcp.hpp>
#include <memory>
#include <string>

namespace Velmora::Core::Net {

// Reading and writing have a descriptor each, so that the two loops share no object. Shutting down wakes
// both; the descriptors close when the last holder lets go.
struct TcpStream {
    explicit TcpStream(asio::ip::tcp::socket socket);

    void ShutDown();

    asio::ip::tcp::socket Reader, Writer;
    std::uint32_t SendKey = 0;  // of the next frame; 0 for plain ones. The send loop's own.
};

// A connection in the making. Abort on the executor of the coroutine that connects.
class Connector {
  public:
    explicit Connector(asio::any_io_executor executor) : _socket(executor), _resolver(executor) {}

    asio::awaitable<std::shared_ptr<TcpStream>> Connect(std::string host, std::int32_t port);
    void Abort();

  private:
    asio::ip::tcp::socket _socket;
    asio::ip::tcp::resolver _resolver;
    bool _aborted = false;
};

}  // namespace Velmora::Core::Net
