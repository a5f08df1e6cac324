// Opens a TCP connection to a host. Include this file only in .cpp files, because Asio is slow to compile.
#pragma once

#include <asio/awaitable.hpp>
#include <asio/error.hpp>
#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/steady_timer.hpp>
#include <asio/strand.hpp>
#include <memory>
#include <string>
#include <vector>

namespace Velmora {

// Tries all addresses of a host and returns the first connection that succeeds. The attempts overlap: the
// next one starts when the previous one has failed or has taken 250 ms, or when a look-up has found more
// addresses. Each look-up runs on a thread of its own, so a slow one does not delay other connections.
class TcpConnector : public std::enable_shared_from_this<TcpConnector> {
  public:
    using Socket = std::shared_ptr<asio::ip::tcp::socket>;
    enum class Addresses { All, V4 };

    static std::shared_ptr<TcpConnector> Make() { return std::make_shared<TcpConnector>(); }
    TcpConnector();

    // Connects to the host. Call this only once for each connector, from any executor. Throws an IoException
    // with the operating system's message on failure. There is no time limit: use Abort.
    asio::awaitable<Socket> Connect(std::string host, std::uint16_t port, Addresses kind);
    // Makes Connect fail immediately with this error. Any thread may call it.
    void Abort(asio::error_code reason = asio::error::operation_aborted);

    // Makes all later connections try the address of this one after the other addresses of its host. Call it
    // if the connection has ended without a reply: if some servers behind a load balancer are down, others
    // may work. Any thread may call it after Connect has returned a connection.
    void TryLast() const;

  private:
    using Endpoints = std::vector<asio::ip::tcp::endpoint>;

    asio::awaitable<Socket> Run(std::shared_ptr<TcpConnector> self, std::string host, std::uint16_t port,
                                Addresses kind);
    asio::awaitable<Socket> Race();
    void LookUp(const std::string& host, std::uint16_t port, Addresses kind);
    void Try(const asio::ip::tcp::endpoint& address);

    const asio::strand<asio::io_context::executor_type> _strand;
    // Until Connect has returned, only handlers on the strand use the fields below.
    asio::steady_timer _wakeUp;  // cancelled to wake Run or Race after a look-up, an attempt or Abort
    int _runningLookUps = 0;
    Endpoints _addresses;           // those that the look-ups have found so far
    std::vector<Socket> _attempts;  // one socket for each address that was tried, in the same order
    std::size_t _failedAttempts = 0;
    Socket _connected;
    asio::ip::address _connectedAddress;  // the system forgets it if the server resets the connection
    asio::error_code _lastError;
    asio::error_code _abortReason;  // no error until Abort is called
};

}  // namespace Velmora
