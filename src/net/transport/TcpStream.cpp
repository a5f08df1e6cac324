#include "net/transport/TcpStream.h"

#include <sys/socket.h>
#include <unistd.h>

#include <asio/connect.hpp>
#include <asio/system_error.hpp>
#include <asio/use_awaitable.hpp>

#include "base/Errors.h"
#include "base/IoThreads.h"

namespace Velmora::Core::Net {

namespace {

// Asio's texts name the operation as well; players see only what went wrong.
[[noreturn]] void Fail(const asio::error_code& error) { throw IoException(error.message()); }

}  // namespace

TcpStream::TcpStream(asio::ip::tcp::socket socket)
    : Reader(IoThreads::Context()), Writer(IoThreads::Context()) {
    asio::error_code ignored;
    socket.set_option(asio::ip::tcp::no_delay(true), ignored);
    const int reader = socket.release();
    Reader.assign(asio::ip::tcp::v4(), reader);
    const int writer = ::dup(reader);
    if (writer < 0) Fail(asio::error_code(errno, asio::system_category()));
    Writer.assign(asio::ip::tcp::v4(), writer);
}

void TcpStream::ShutDown() { ::shutdown(Reader.native_handle(), SHUT_RDWR); }

asio::awaitable<std::shared_ptr<TcpStream>> Connector::Connect(std::string host, std::int32_t port) {
    if (port < 0 || port > 65535)
        throw ArgumentException("port " + std::to_string(port) + " is out of range");
    try {
        const auto found = co_await _resolver.async_resolve(asio::ip::tcp::v4(), host, std::to_string(port),
                                                            asio::use_awaitable);
        if (!_aborted) co_await asio::async_connect(_socket, found, asio::use_awaitable);
        if (_aborted) throw asio::system_error(asio::error::operation_aborted);
    } catch (const asio::system_error& error) {
        Fail(error.code());
    }
    co_return std::make_shared<TcpStream>(std::move(_socket));
}

void Connector::Abort() {
    _aborted = true;
    _resolver.cancel();
    asio::error_code ignored;
    _socket.close(ignored);
}

}  // namespace Velmora::Core::Net
