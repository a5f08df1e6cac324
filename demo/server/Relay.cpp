/*
 * Exchanges encrypted packets with a UDP client through a port on the loopback address. Start runs
 * the receive loop on the socket's strand; the loop checks a datagram, remembers its sender as the
 * client and passes the packet to the handler. Send encrypts on the caller's thread, and posts
 * only the sending to that strand.
 */
#include "server/Relay.h"

#include <asio/co_spawn.hpp>
#include <asio/detached.hpp>
#include <asio/post.hpp>
#include <asio/redirect_error.hpp>
#include <asio/strand.hpp>
#include <asio/use_awaitable.hpp>

#include "base/IoThreads.h"
#include "base/Random.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/Relay.h"
#include "net/transport/PacketCipher.h"

namespace Velmora::Demo {

using Core::Net::PacketCipher;
using Core::Packets::PacketRegistry;
using namespace Protocol::GameServer;

namespace {

constexpr std::size_t HeaderSize = 9;

}  // namespace

Relay::Relay(Handler received, std::shared_ptr<void> running)
    : _received(std::move(received)),
      _running(std::move(running)),
      _socket(asio::make_strand(IoThreads::Context()),
              asio::ip::udp::endpoint(asio::ip::address_v4::loopback(), 0)),
      _port(_socket.local_endpoint().port()) {}

// The coroutine holds the pointer it is given, so the relay lives at least until the loop ends.
void Relay::Start() { asio::co_spawn(_socket.get_executor(), Receive(shared_from_this()), asio::detached); }

void Relay::Stop() {
    // Set before the cancel: the aborted receive reports an error, and the loop then tests this
    // flag before it would wait again.
    _stopped = true;
    asio::post(_socket.get_executor(), [self = shared_from_this()] {
        asio::error_code ignored;
        self->_socket.cancel(ignored);
    });
}

void Relay::Send(const Packet& message, std::uint32_t sender) {
    const std::uint32_t key = static_cast<std::uint32_t>(Random::Next()) | 1;
    PacketWriter datagram(256);
    datagram.U32(key);
    datagram.U32(sender);
    datagram.U32(sender);
    datagram.U8(0);
    PacketRegistry::Serialize(message, datagram);
    const std::uint32_t checksum = PacketCipher::Encrypt(datagram.Written().subspan(4), key);
    // Receive XORs key, checksum and trailer, which leaves exactly the mask if the datagram is
    // intact.
    datagram.U32(key ^ checksum ^ PacketCipher::UdpTrailerMask);
    asio::post(_socket.get_executor(), [self = shared_from_this(), bytes = datagram.ToArray()] {
        std::scoped_lock lock(self->_gate);
        asio::error_code ignored;
        if (self->_client) self->_socket.send_to(asio::buffer(bytes), *self->_client, 0, ignored);
    });
}

asio::awaitable<void> Relay::Receive(std::shared_ptr<Relay>) {
    while (!_stopped) {
        asio::ip::udp::endpoint sender;
        asio::error_code error;
        const std::size_t size = co_await _socket.async_receive_from(
            asio::buffer(_datagram), sender, asio::redirect_error(asio::use_awaitable, error));
        // The minimum is 21 bytes: 4 for the key, 9 for the header, 4 for the packet and 4 for the
        // trailer.
        if (error || size < 4 + HeaderSize + 8 || Silent) continue;
        const auto key = LoadLittle<std::uint32_t>(_datagram.data());
        const auto trailer = LoadLittle<std::uint32_t>(&_datagram[size - 4]);
        const auto inner = std::span(_datagram).subspan(4, size - 8);
        if ((key ^ PacketCipher::Decrypt(inner, key) ^ trailer) != PacketCipher::UdpTrailerMask) continue;
        {
            // The client changes only after the check, so a damaged datagram has no influence on
            // where Send sends.
            std::scoped_lock lock(_gate);
            _client = sender;
        }
        const auto message = PacketRegistry::Deserialize(inner.subspan(HeaderSize));
        _received(message);
        if (const auto* echo = dynamic_cast<const PqUdpEcho*>(message.get())) {
            PrUdpEcho answer;
            answer.F10 = echo->F10;
            Send(answer, 0);
        }
    }
}

}  // namespace Velmora::Demo
