#include "net/transport/TcpStream.h"

#include <sys/socket.h>
#include <unistd.h>

#include <system_error>

#include "base/Errors.h"
#include "base/IoThreads.h"

namespace Velmora::Core::Net {

TcpStream::TcpStream(asio::ip::tcp::socket socket)
    : Reader(IoThreads::Context()), Writer(IoThreads::Context()) {
    asio::error_code ignored;
    socket.set_option(asio::ip::tcp::no_delay(true), ignored);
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
