/*
 * Keeps one relay slot open over UDP and passes the messages that arrive there to the owner. Start
 * runs two loops on one strand: KeepAlive sends an echo request every second, and Receive decodes
 * datagrams. A valid datagram renews _lastHeard and an echo reply sets _confirmed, while KeepAlive
 * clears _confirmed after too long a silence. The object must belong to a shared_ptr before Start
 * or Stop is called, since both use shared_from_this.
 */
#include "net/client/UdpRelay.h"

#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <asio/post.hpp>
#include <asio/redirect_error.hpp>
#include <asio/use_awaitable.hpp>
#include <system_error>

#include "base/Clock.h"
#include "base/IoThreads.h"
#include "base/Spawn.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/CarStates.h"
#include "net/messages/Relay.h"
#include "net/transport/Datagrams.h"

namespace Velmora::Protocol::GameServer {

using Core::Net::Datagrams;
using Core::Packets::ClassOf;
using Core::Packets::PacketRegistry;

// The member order in the class matters here: _owner must exist before _decodeErrors copies its
// log function, and _strand before the socket and the timers.
UdpRelay::UdpRelay(Core::Net::Endpoint slot, std::uint32_t token, Owner owner)
    : _slot(slot),
      _token(token),
      _owner(std::move(owner)),
      _decodeErrors(_owner.WriteLog),
      _strand(asio::make_strand(IoThreads::Context())),
      _socket(_strand, asio::ip::udp::endpoint(asio::ip::udp::v4(), 0)),
      _keepAliveTimer(_strand),
      _retryTimer(_strand) {}

void UdpRelay::Start() {
    _owner.WriteLog(fmt::format("udp: relay slot {}, keepalive every 1 s from local port {}",
                                _slot.ToString(), _socket.local_endpoint().port()));
    Spawn(_strand, Receive(shared_from_this()), asio::detached);
    Spawn(_strand, KeepAlive(shared_from_this()), asio::detached);
}

void UdpRelay::Stop() {
    // Set before the cancel is posted: if the cancel runs while a loop is between two waits, there
    // is no operation to cancel, and the loop ends by this flag.
    _stopped = true;
    asio::post(_strand, [self = shared_from_this()] {
        asio::error_code ignored;
        self->_socket.cancel(ignored);
        self->_keepAliveTimer.cancel();
        self->_retryTimer.cancel();
    });
}

// _confirmed stays true until the next round of KeepAlive notices the silence, which can take
// about a second, so the time is checked here too.
bool UdpRelay::IsOn() const { return !_stopped && _confirmed && !IsSilent(); }

// If the last valid datagram came at 10000, the relay is silent from 15000 on, but not yet at
// 14999.
bool UdpRelay::IsSilent() const {
    return Clock::Milliseconds() - _lastHeard.load(std::memory_order_acquire) >= SilenceMs;
}

void UdpRelay::Send(const Packet& message) {
    PacketWriter datagram(256);
    Datagrams::Write(message, _owner.AccountId(), datagram);

    // Only the strand may use the socket object, but any thread may send through its file descriptor.
    sockaddr_in to{};
    to.sin_family = AF_INET;
    to.sin_addr.s_addr = htonl(_slot.Address);
    to.sin_port = htons(_slot.Port);
    const auto bytes = datagram.Written();
    if (::sendto(_socket.native_handle(), bytes.data(), bytes.size(), 0, reinterpret_cast<sockaddr*>(&to),
                 sizeof to) < 0)
        _owner.WriteLog(fmt::format("udp send: {}", std::generic_category().message(errno)));
}

asio::awaitable<void> UdpRelay::KeepAlive(std::shared_ptr<UdpRelay>) {
    PqUdpEcho echo;
    echo.F14 = _token;
    while (!_stopped) {
        echo.F10 = _owner.AccountId();
        Send(echo);
        // Testing _confirmed first logs each loss only once. The echo requests go on, so a later
        // reply can turn the relay on again.
        if (_confirmed && IsSilent()) {
            _confirmed = false;
            _owner.WriteLog("udp: nothing from the relay for 5 s - states over tcp until it answers again");
        }
        asio::error_code ignored;
        _keepAliveTimer.expires_after(std::chrono::seconds(1));
        if (!_stopped)
            co_await _keepAliveTimer.async_wait(asio::redirect_error(asio::use_awaitable, ignored));
    }
}

asio::awaitable<void> UdpRelay::Receive(std::shared_ptr<UdpRelay>) {
    while (!_stopped) {
        asio::ip::udp::endpoint sender;
        asio::error_code error;
        const std::size_t size = co_await _socket.async_receive_from(
            asio::buffer(_datagram), sender, asio::redirect_error(asio::use_awaitable, error));
        // The cancel in Stop makes the receive fail with an error, so this test comes before the
        // error branch, which would start another wait first.
        if (_stopped) break;
        if (error) {
            // Wait a moment, so that a permanent error does not keep a processor core busy.
            _retryTimer.expires_after(std::chrono::milliseconds(100));
            co_await _retryTimer.async_wait(asio::redirect_error(asio::use_awaitable, error));
            continue;
        }
        if (sender.address().to_v4().to_uint() != _slot.Address) continue;  // the port may differ
        try {
            HandleDatagram(std::span(_datagram).first(size));
        } catch (const std::exception& failure) {
            _decodeErrors.Write(fmt::format("udp datagram: {}", failure.what()));
        }
    }
}

void UdpRelay::HandleDatagram(std::span<std::uint8_t> datagram) {
    const auto content = Datagrams::Decrypt(datagram);
    if (!content) return;
    const std::shared_ptr<const Packet> message = PacketRegistry::Deserialize(content->Body);
    // Reached only if decryption and decoding succeeded, so garbage does not count as a sign of
    // life. Other valid messages renew the time too, but after a loss only an echo reply sets
    // _confirmed again.
    _lastHeard.store(Clock::Milliseconds(), std::memory_order_release);
    if (&message->Class() == &ClassOf<PrUdpEcho>) {
        if (!_confirmed.exchange(true))
            _owner.WriteLog(
                fmt::format("udp: the relay answered at {} - states by udp from now", _slot.ToString()));
        return;
    }
    if (&message->Class() == &ClassOf<GopCarStatus> && ++_receivedStates == 1)
        _owner.WriteLog(fmt::format("first udp state from {}", content->Sender));
    _owner.Deliver(message, datagram.size());
}

}  // namespace Velmora::Protocol::GameServer
