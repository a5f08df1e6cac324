// The relay that carries car states between players as scrambled datagrams.
#pragma once

#include <array>
#include <asio/awaitable.hpp>
#include <asio/io_context.hpp>
#include <asio/ip/udp.hpp>
#include <asio/steady_timer.hpp>
#include <asio/strand.hpp>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "net/client/Complaints.h"
#include "net/codec/Packet.h"
#include "net/transport/Connection.h"

namespace Velmora::Protocol::GameServer {

// One slot of the relay, from the server's notice until it is stopped or another notice comes.
class UdpRelay : public std::enable_shared_from_this<UdpRelay> {
  public:
    static constexpr std::int64_t SilenceMs = 5000;

    struct Owner {
        std::function<std::uint32_t()> AccountId;
        std::function<void(const std::string&)> Say;
        std::function<void(const std::shared_ptr<const Core::Packets::Packet>&, std::size_t length)> Deliver;
    };

    // Opens the socket.
    UdpRelay(Core::Net::Endpoint slot, std::uint32_t token, Owner owner);

    void Start();
    // Ends both loops soon; never waits for them.
    void Stop();

    // At once, on the calling thread.
    void Send(const Core::Packets::Packet& message);
    // Whether the relay answers.
    bool IsOn() const;
    // Car states received.
    std::int32_t States() const { return _states; }

  private:
    bool IsSilent() const;
    // The argument keeps the relay alive while the loop runs.
    asio::awaitable<void> KeepAlive(std::shared_ptr<UdpRelay> self);
    asio::awaitable<void> Receive(std::shared_ptr<UdpRelay> self);
    void Take(std::span<std::uint8_t> datagram);

    const Core::Net::Endpoint _slot;
    const std::uint32_t _token;
    const Owner _owner;
    Complaints _damaged;  // datagrams
    asio::strand<asio::io_context::executor_type> _strand;
    asio::ip::udp::socket _socket;  // the strand's, but for its descriptor
    asio::steady_timer _pause;
    asio::steady_timer _retry;
    std::atomic<bool> _stopped = false;
    std::atomic<bool> _confirmed = false;
    std::atomic<std::int64_t> _heard = 0;
    std::atomic<std::int32_t> _states = 0;
    std::array<std::uint8_t, 65536> _datagram;
};

}  // namespace Velmora::Protocol::GameServer
