#include "net/transport/TcpStream.h"

#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <system_error>

#include "base/Errors.h"
#include "base/IoThreads.h"

namespace Velmora::Core::Net {

// A connection can become silent without closing, for example if the phone gets a new address. By default,
// the system only notices this after many minutes, or never if there is nothing to send.
static void LimitSilence(int socket, std::chrono::seconds limit) {
    const auto set = [socket](int level, int option, std::int64_t value) {
        const int number = static_cast<int>(value);
        ::setsockopt(socket, level, option, &number, sizeof number);
    };
    const std::int64_t seconds = limit.count();
    // If nothing was sent or received for a quarter of the time, the system asks the peer for a sign of life,
    // every second until it gets one. A few lost packets must not end the connection.
    const std::int64_t idleSeconds = seconds / 4;
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPINTVL, 1);
#ifdef __APPLE__
    set(IPPROTO_TCP, TCP_KEEPALIVE, idleSeconds);
    set(IPPROTO_TCP, TCP_KEEPCNT, seconds - idleSeconds);
    set(IPPROTO_TCP, TCP_RXT_CONNDROPTIME, seconds);
#else
    set(IPPROTO_TCP, TCP_KEEPIDLE, idleSeconds);
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, seconds * 1000);  // also limits the probes, in place of TCP_KEEPCNT
    // By default, the system doubles the delay each time it sends lost data again. After an interruption, the
    // next attempt could come so late that the connection ends although the network has returned.
    set(IPPROTO_TCP, TcpStream::MaxResendDelayOption, seconds * 1000 / 12);
#endif
}

TcpStream::TcpStream(asio::ip::tcp::socket socket, std::chrono::seconds maxSilence)
    : Reader(IoThreads::Context()), Writer(IoThreads::Context()) {
    asio::error_code ignored;
    socket.set_option(asio::ip::tcp::no_delay(true), ignored);
    LimitSilence(socket.native_handle(), maxSilence);
    const int reader = socket.release();
    Reader.assign(asio::ip::tcp::v4(), reader);
    const int writer = ::dup(reader);
    if (writer < 0) throw IoException(std::system_category().message(errno));
    Writer.assign(asio::ip::tcp::v4(), writer);
}

void TcpStream::ShutDown() { ::shutdown(Reader.native_handle(), SHUT_RDWR); }
void TcpStream::EndSending() { ::shutdown(Writer.native_handle(), SHUT_WR); }

asio::awaitable<std::shared_ptr<TcpStream>> ConnectStream(std::shared_ptr<TcpConnector> connector,
                                                          std::string host, std::int32_t port) {
    if (port < 0 || port > 65535)
        throw ArgumentException("port " + std::to_string(port) + " is out of range");
    const auto socket = co_await connector->Connect(std::move(host), static_cast<std::uint16_t>(port),
                                                    TcpConnector::Addresses::V4);
    co_return std::make_shared<TcpStream>(std::move(*socket));
}

}  // namespace Velmora::Core::Net
