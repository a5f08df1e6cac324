#include "base/TcpConnector.h"

#include <asio/co_spawn.hpp>
#include <asio/post.hpp>
#include <asio/redirect_error.hpp>
#include <asio/use_awaitable.hpp>

#include "base/Errors.h"
#include "base/IoThreads.h"
#include "base/WorkerPool.h"

namespace Velmora {

using asio::ip::tcp;

TcpConnector::TcpConnector() : _strand(asio::make_strand(IoThreads::Context())), _news(_strand) {}

asio::awaitable<TcpConnector::Socket> TcpConnector::Connect(std::string host, std::uint16_t port,
                                                            Addresses kind) {
    // No coroutine itself: that would keep this alive only from the moment that it runs.
    return asio::co_spawn(_strand, Run(shared_from_this(), std::move(host), port, kind), asio::use_awaitable);
}

void TcpConnector::Abort(asio::error_code why) {
    asio::post(_strand, [self = shared_from_this(), why] {
        self->_aborted = why;
        self->_news.cancel();
    });
}

asio::awaitable<TcpConnector::Socket> TcpConnector::Run(std::shared_ptr<TcpConnector>, std::string host,
                                                        std::uint16_t port, Addresses kind) {
    LookUp(host, port, kind);
    Socket connected = co_await Race();
    for (const Socket& socket : _tried) {
        asio::error_code ignored;
        if (socket != connected) socket->close(ignored);
    }
    if (!connected) throw IoException(_error.message());
    co_return connected;
}

// The winner, or none with its reason in _error.
asio::awaitable<TcpConnector::Socket> TcpConnector::Race() {
    constexpr std::chrono::milliseconds patience(250);
    for (;;) {
        if (_aborted) {
            _error = _aborted;
            co_return nullptr;
        }
        if (_connected) co_return _connected;
        const auto isMore = [this] { return _found && _tried.size() < _found->size(); };
        if (isMore())
            Try((*_found)[_tried.size()]);
        else if (_found && _failed == _tried.size())
            co_return nullptr;
        _news.expires_at(isMore() ? std::chrono::steady_clock::now() + patience
                                  : asio::steady_timer::time_point::max());
        asio::error_code cancelled;
        co_await _news.async_wait(asio::redirect_error(asio::use_awaitable, cancelled));
    }
}

// On a thread of its own, since the system's look-up can neither be ended nor shared; it is left behind when
// nobody needs it any more.
void TcpConnector::LookUp(const std::string& host, std::uint16_t port, Addresses kind) {
    asio::error_code noAddress;
    const auto address = asio::ip::make_address(host, noAddress);
    if (!noAddress && (address.is_v4() || kind == Addresses::All)) {
        _found = {{address, port}};
        return;
    }
    StartThread("LookUp", [self = shared_from_this(), host, port, kind](const std::stop_token&) {
        tcp::resolver resolver(self->_strand);
        asio::error_code error;
        const auto flags = tcp::resolver::address_configured;
        const std::string service = std::to_string(port);
        const auto found = kind == Addresses::V4 ? resolver.resolve(tcp::v4(), host, service, flags, error)
                                                 : resolver.resolve(host, service, flags, error);
        asio::post(self->_strand, [self, error, addresses = Endpoints(found.begin(), found.end())] {
            self->_found = addresses;
            self->_error = error;
            self->_news.cancel();
        });
    }).detach();
}

void TcpConnector::Try(const tcp::endpoint& address) {
    const auto socket = std::make_shared<tcp::socket>(_strand);
    _tried.push_back(socket);
    socket->async_connect(address, [self = shared_from_this(), socket](const asio::error_code& error) {
        if (error) {
            ++self->_failed;
            self->_error = error;
        } else if (!self->_connected) {
            self->_connected = socket;
        }
        self->_news.cancel();
    });
}

}  // namespace Velmora
