#include "base/TcpConnector.h"

#include <algorithm>
#include <asio/co_spawn.hpp>
#include <asio/post.hpp>
#include <asio/redirect_error.hpp>
#include <asio/use_awaitable.hpp>
#include <mutex>

#include "base/Errors.h"
#include "base/Forever.h"
#include "base/IoThreads.h"
#include "base/WorkerPool.h"

namespace Velmora {

using asio::ip::tcp;

namespace {

// The addresses for which TryLast was called, in the order of the last calls.
struct LastAddresses {
    std::mutex Mutex;
    std::vector<asio::ip::address> List;
};

LastAddresses& TheLastAddresses() {
    static LastAddresses& addresses = Forever<LastAddresses>();
    return addresses;
}

// Moves the addresses for which TryLast was called to the end.
void MoveLastToEnd(std::vector<tcp::endpoint>& endpoints) {
    auto& [mutex, list] = TheLastAddresses();
    const std::scoped_lock lock(mutex);
    for (const auto& last : list)
        std::ranges::stable_partition(endpoints, [&](const auto& each) { return each.address() != last; });
}

}  // namespace

void TcpConnector::TryLast() const {
    auto& [mutex, list] = TheLastAddresses();
    const std::scoped_lock lock(mutex);
    std::erase(list, _connectedAddress);
    list.push_back(_connectedAddress);
}

TcpConnector::TcpConnector() : _strand(asio::make_strand(IoThreads::Context())), _wakeUp(_strand) {}

asio::awaitable<TcpConnector::Socket> TcpConnector::Connect(std::string host, std::uint16_t port,
                                                            Addresses kind) {
    // This function is not a coroutine itself, so that shared_from_this() is called, and the connector kept
    // alive, from the call on. A coroutine's body would only run when it is awaited.
    return asio::co_spawn(_strand, Run(shared_from_this(), std::move(host), port, kind), asio::use_awaitable);
}

void TcpConnector::Abort(asio::error_code reason) {
    asio::post(_strand, [self = shared_from_this(), reason] {
        self->_abortReason = reason;
        self->_wakeUp.cancel();
    });
}

asio::awaitable<TcpConnector::Socket> TcpConnector::Run(std::shared_ptr<TcpConnector>, std::string host,
                                                        std::uint16_t port, Addresses kind) {
    LookUp(host, port, kind);
    if (kind == Addresses::All && _runningLookUps > 0 && !_abortReason) {
        // Some routers never answer questions about IPv6 addresses, and the system waits 5 s or longer for
        // the answer before it returns the IPv4 addresses. So if the look-up takes long, also look up only
        // those.
        _wakeUp.expires_after(std::chrono::seconds(1));
        asio::error_code cancelled;
        co_await _wakeUp.async_wait(asio::redirect_error(asio::use_awaitable, cancelled));
        if (!cancelled) LookUp(host, port, Addresses::V4);
    }
    Socket connected = co_await Race();
    for (const Socket& socket : _attempts) {
        asio::error_code ignored;
        if (socket != connected) socket->close(ignored);
    }
    if (!connected) throw IoException(_lastError.message());
    co_return connected;
}

// Starts the attempts one after the other until one of them has a connection, and returns its socket. Returns
// null, and leaves the reason in _lastError, if all attempts have failed or Abort was called.
asio::awaitable<TcpConnector::Socket> TcpConnector::Race() {
    constexpr std::chrono::milliseconds timeUntilNextAttempt(250);
    for (;;) {
        if (_abortReason) {
            _lastError = _abortReason;
            co_return nullptr;
        }
        if (_connected) co_return _connected;
        const auto hasUntriedAddress = [this] { return _attempts.size() < _addresses.size(); };
        if (hasUntriedAddress())
            Try(_addresses[_attempts.size()]);
        else if (_runningLookUps == 0 && _failedAttempts == _attempts.size())
            co_return nullptr;
        _wakeUp.expires_at(hasUntriedAddress() ? std::chrono::steady_clock::now() + timeUntilNextAttempt
                                               : asio::steady_timer::time_point::max());
        asio::error_code ignored;
        co_await _wakeUp.async_wait(asio::redirect_error(asio::use_awaitable, ignored));
    }
}

// Looks up the host on a thread of its own, because the operating system's function blocks and cannot be
// cancelled. If the result is not needed any more, the thread still runs to its end. An IP address needs no
// look-up.
void TcpConnector::LookUp(const std::string& host, std::uint16_t port, Addresses kind) {
    asio::error_code notAnAddress;
    const auto address = asio::ip::make_address(host, notAnAddress);
    if (!notAnAddress && (address.is_v4() || kind == Addresses::All)) {
        _addresses = {{address, port}};
        return;
    }
    ++_runningLookUps;
    StartThread("LookUp", [self = shared_from_this(), host, port, kind](const std::stop_token&) {
        tcp::resolver resolver(self->_strand);
        asio::error_code error;
        const std::string service = std::to_string(port);
        // `address_configured` leaves out IPv6 addresses if this machine has none itself. It must not be used
        // for IPv4 addresses alone: without a network, not even "localhost" would be found.
        const auto found = kind == Addresses::V4
                               ? resolver.resolve(tcp::v4(), host, service, error)
                               : resolver.resolve(host, service, tcp::resolver::address_configured, error);
        Endpoints addresses(found.begin(), found.end());
        MoveLastToEnd(addresses);
        asio::post(self->_strand, [self, error, addresses = std::move(addresses)] {
            --self->_runningLookUps;
            for (const tcp::endpoint& endpoint : addresses)
                if (std::ranges::find(self->_addresses, endpoint) == self->_addresses.end())
                    self->_addresses.push_back(endpoint);
            // If the other look-up has found addresses, the errors of the attempts to connect say more.
            if (self->_addresses.empty()) self->_lastError = error;
            self->_wakeUp.cancel();
        });
    }).detach();
}

void TcpConnector::Try(const tcp::endpoint& address) {
    const auto socket = std::make_shared<tcp::socket>(_strand);
    _attempts.push_back(socket);
    const auto onEnd = [self = shared_from_this(), socket, address](const asio::error_code& error) {
        if (error) {
            ++self->_failedAttempts;
            self->_lastError = error;
        } else if (!self->_connected) {
            self->_connected = socket;
            self->_connectedAddress = address.address();
        }
        self->_wakeUp.cancel();
    };
    socket->async_connect(address, onEnd);
}

}  // namespace Velmora
