// The relay's side of the datagrams that carry car states.
#pragma once

#include <array>
#include <asio/awaitable.hpp>
#include <asio/ip/udp.hpp>
#include <atomic>
#include <functional>
#include <memory>
#include <optional>

#include "net/codec/Packet.h"

namespace Velmora::Demo {

class Relay : public std::enable_shared_from_this<Relay> {
  public:
    using Handler = std::function<void(const std::shared_ptr<const Core::Packets::Packet>&)>;

    explicit Relay(Handler received);
    // Lets go of `running` when its loop has ended.
    void Start(std::shared_ptr<void> running);
    void Stop();

    std::uint16_t Port() const { return _port; }
    // To the client that it heard last, in the name of another player.
    void Send(const Core::Packets::Packet& message, std::uint32_t sender);

    std::atomic<bool> Silent = false;

  private:
    asio::awaitable<void> Receive(std::shared_ptr<Relay> self, std::shared_ptr<void> running);

    Handler _received;
    asio::ip::udp::socket _socket;
    std::uint16_t _port;
    std::atomic<bool> _stopped = false;
    std::optional<asio::ip::udp::endpoint> _client;  // the executor's, as the socket
    std::array<std::uint8_t, 65536> _datagram;
};

}  // namespace Velmora::Demo
