// The stand-in relay. The real one passes messages on between players, over UDP. This one receives the
// messages of a client, and sends it messages that seem to come from another player.
#pragma once

#include <array>
#include <asio/awaitable.hpp>
#include <asio/ip/udp.hpp>
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "net/codec/Packet.h"

namespace Velmora::Demo {

class Relay : public std::enable_shared_from_this<Relay> {
  public:
    using Handler = std::function<void(const std::shared_ptr<const Core::Packets::Packet>&)>;

    // Listens on this address. `received` is called for each message from a client.
    Relay(const std::string& address, Handler received);
    // Starts to receive. Releases `running` when the receive loop has ended.
    void Start(std::shared_ptr<void> running);
    void Stop();

    std::uint16_t Port() const { return _port; }
    // Sends a message from another player to the client from which the relay heard last.
    void Send(const Core::Packets::Packet& message, std::uint32_t sender);

    std::atomic<bool> Silent = false;  // ignore all datagrams

  private:
    asio::awaitable<void> Receive(std::shared_ptr<Relay> self, std::shared_ptr<void> running);

    Handler _received;
    asio::ip::udp::socket _socket;
    std::uint16_t _port;
    std::atomic<bool> _stopped = false;
    // The client that sent the last datagram. Only the executor of the socket uses this field.
    std::optional<asio::ip::udp::endpoint> _client;
    std::array<std::uint8_t, 65536> _datagram;
};

}  // namespace Velmora::Demo
