#include "standins/servers/Relay.h"

#include <asio/post.hpp>
#include <asio/redirect_error.hpp>
#include <asio/strand.hpp>
#include <asio/use_awaitable.hpp>

#include "base/IoThreads.h"
#include "base/Spawn.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/Relay.h"
#include "net/transport/Datagrams.h"

namespace Velmora::Demo {

using Core::Net::Datagrams;
using Core::Packets::PacketRegistry;
using namespace Protocol::GameServer;

Relay::Relay(const std::string& address, Handler received)
    : _received(std::move(received)),
      _socket(asio::make_strand(IoThreads::Context()),
              asio::ip::udp::endpoint(asio::ip::make_address(address), 0)),
      _port(_socket.local_endpoint().port()) {}

void Relay::Start(std::shared_ptr<void> running) {
    Spawn(_socket.get_executor(), Receive(shared_from_this(), std::move(running)), asio::detached);
}

void Relay::Stop() {
    _stopped = true;
    asio::post(_socket.get_executor(), [self = shared_from_this()] {
        asio::error_code ignored;
        self->_socket.cancel(ignored);
    });
}

void Relay::Send(const Packet& message, std::uint32_t sender) {
    PacketWriter datagram(256);
    Datagrams::Write(message, sender, datagram);
    asio::post(_socket.get_executor(), [self = shared_from_this(), bytes = datagram.ToArray()] {
        asio::error_code ignored;
        if (self->_client) self->_socket.send_to(asio::buffer(bytes), *self->_client, 0, ignored);
    });
}

asio::awaitable<void> Relay::Receive(std::shared_ptr<Relay>, std::shared_ptr<void>) {
    while (!_stopped) {
        asio::ip::udp::endpoint sender;
        asio::error_code error;
        const std::size_t size = co_await _socket.async_receive_from(
            asio::buffer(_datagram), sender, asio::redirect_error(asio::use_awaitable, error));
        if (error || Silent) continue;
        const auto content = Datagrams::Decrypt(std::span(_datagram).first(size));
        if (!content) continue;
        _client = sender;
        const auto message = PacketRegistry::Deserialize(content->Body);
        _received(message);
        if (const auto* echo = dynamic_cast<const PqUdpEcho*>(message.get())) {
            PrUdpEcho answer;
            answer.F10 = echo->F10;
            Send(answer, 0);
        }
    }
}

}  // namespace Velmora::Demo
