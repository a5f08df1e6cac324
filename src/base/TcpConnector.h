// A TCP connection in the making, by the name of a host. Include it only where Asio may be seen.
#pragma once

#include <asio/awaitable.hpp>
#include <asio/error.hpp>
#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/steady_timer.hpp>
#include <asio/strand.hpp>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace Velmora {

// Tries the host's addresses in their order, the next one as soon as one fails or has kept silent for a
// while, and takes the first that answers. Nobody waits for another's look-up.
class TcpConnector : public std::enable_shared_from_this<TcpConnector> {
  public:
    using Socket = std::shared_ptr<asio::ip::tcp::socket>;
    enum class Addresses { All, V4 };

    static std::shared_ptr<TcpConnector> Make() { return std::make_shared<TcpConnector>(); }
    TcpConnector();

    // Once, from any executor. Fails with an IoException, whose text is the platform's; never times out.
    asio::awaitable<Socket> Connect(std::string host, std::uint16_t port, Addresses kind);
    // From any thread: ends Connect at once, with this error.
    void Abort(asio::error_code why = asio::error::operation_aborted);

  private:
    using Endpoints = std::vector<asio::ip::tcp::endpoint>;

    asio::awaitable<Socket> Run(std::shared_ptr<TcpConnector> self, std::string host, std::uint16_t port,
                                Addresses kind);
    asio::awaitable<Socket> Race();
    void LookUp(const std::string& host, std::uint16_t port, Addresses kind);
    void Try(const asio::ip::tcp::endpoint& address);

    // All below belongs to the strand.
    const asio::strand<asio::io_context::executor_type> _strand;
    asio::steady_timer _news;  // cancelled when there are any
    std::optional<Endpoints> _found;
    std::vector<Socket> _tried;
    std::size_t _failed = 0;
    Socket _connected;
    asio::error_code _error, _aborted;
};

}  // namespace Velmora
