// The client's connection to the relay, a UDP server that passes the states of cars on to other players.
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

#include "net/client/RateLimitedLog.h"
#include "net/codec/Packet.h"
#include "net/transport/Connection.h"

namespace Velmora::Protocol::GameServer {

// Uses one slot of the relay. A slot is a port and a token that the game server assigns to the client with
// MobileUdp. Any thread may call it.
class UdpRelay : public std::enable_shared_from_this<UdpRelay> {
  public:
    // The relay counts as lost after this many milliseconds without a valid datagram.
    static constexpr std::int64_t SilenceMs = 5000;

    // Functions of the client that this object calls, on several threads.
    struct Owner {
        std::function<std::uint32_t()> AccountId;
        std::function<void(const std::string&)> WriteLog;
        // Receives each message from other players, with the length of its datagram.
        std::function<void(const std::shared_ptr<const Core::Packets::Packet>&, std::size_t length)> Deliver;
    };

    // Opens the socket. Throws a std::system_error on failure.
    UdpRelay(Core::Net::Endpoint slot, std::uint32_t token, Owner owner);

    // Starts to receive, and to send the echo requests that keep the slot open.
    void Start();
    // Ends the receive loop and the echo requests. A message may still arrive shortly after this call.
    void Stop();

    // Sends the message immediately, on the calling thread.
    void Send(const Core::Packets::Packet& message);
    // Whether the relay has replied and has not been silent since then.
    bool IsOn() const;
    // The number of car states received from other players.
    std::int32_t ReceivedStates() const { return _receivedStates; }

  private:
    bool IsSilent() const;
    // The loops that Start begins. Their argument keeps this object alive while they run.
    asio::awaitable<void> KeepAlive(std::shared_ptr<UdpRelay> self);
    asio::awaitable<void> Receive(std::shared_ptr<UdpRelay> self);
    void HandleDatagram(std::span<std::uint8_t> datagram);

    const Core::Net::Endpoint _slot;
    const std::uint32_t _token;
    const Owner _owner;
    RateLimitedLog _decodeErrors;
    asio::strand<asio::io_context::executor_type> _strand;
    // Only the strand may use the socket object. Send uses its file descriptor, which any thread may do.
    asio::ip::udp::socket _socket;
    asio::steady_timer _keepAliveTimer;
    asio::steady_timer _retryTimer;
    std::atomic<bool> _stopped = false;
    std::atomic<bool> _confirmed = false;      // the relay has replied since it was last lost
    std::atomic<std::int64_t> _lastHeard = 0;  // the time of the last valid datagram
    std::atomic<std::int32_t> _receivedStates = 0;
    std::array<std::uint8_t, 65536> _datagram;  // the receive buffer
};

}  // namespace Velmora::Protocol::GameServer
