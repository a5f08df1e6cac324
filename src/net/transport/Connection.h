// One TCP connection to a game server or agent server: messages in frames, plain at first and keyed after the
// key exchange.
#pragma once

#include <any>
#include <atomic>
#include <cstdint>
#include <deque>
#include <exception>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <variant>

#include "base/Event.h"
#include "net/codec/Packet.h"
#include "net/transport/Frames.h"

namespace Velmora::Core::Net {

struct Endpoint {
    std::uint32_t Address = 0;  // first octet highest
    std::uint16_t Port = 0;

    std::string ToString() const;
    bool operator==(const Endpoint&) const = default;
};

// The two directions of a socket; what the loops hold while they run.
struct TcpStream;

// Attach the handlers, then start. A connection closes once and is not used again. Any thread may call it.
class Connection : public std::enable_shared_from_this<Connection> {
  public:
    using Message = std::shared_ptr<const Packets::Packet>;

    static constexpr std::int32_t MaxFrame = Frames::MaxLength;

    // IPv4, without a time-out of its own. The future carries the platform's error.
    static std::future<std::shared_ptr<Connection>> ConnectAsync(std::string host, std::int32_t port);

    explicit Connection(std::shared_ptr<TcpStream> stream);

    void Start();

    // False once the close has begun. The message is serialized when its turn comes, so it must not change
    // any more.
    bool Send(Message message);
    bool IsOpen() const { return !_closed.load(std::memory_order_acquire); }

    // Takes effect with the first frame whose length word is read from now on; 0 changes nothing.
    void SetReceiveKey(std::uint32_t key) { _pendingReceiveKey = key; }
    // Takes effect after the messages that are queued now; 0 goes back to plain frames.
    void SetSendKey(std::uint32_t key);

    // Ends both directions; messages still queued are not sent. Done on return, though a handler may still
    // run.
    void CloseAsync(std::exception_ptr error = nullptr);
    void DisposeAsync() { CloseAsync(); }
    // Takes no more messages, sends those that are queued, and closes when the peer does. To close at once
    // would reset the connection of a peer that is talking, and it would lose what it has not read.
    void Finish();

    std::int32_t Id() const { return _id; }
    std::optional<Endpoint> Remote() const { return _remote; }
    std::optional<Endpoint> Local() const { return _local; }

    // Of the frame whose message the receiving handlers have now; for them alone.
    std::uint32_t FrameLength() const { return _frameLength; }

    std::any Tag;  // for the owner
    // While it gives true nothing more is read, and the peer has to wait. Set it before the start.
    std::function<bool()> IsOwnerBehind = [] { return false; };

    // In order of arrival; the next frame is read when the handlers have returned.
    Event<Connection&, const Message&> PacketReceived;
    // Once; without an error when the stream ended in order or was disposed of.
    Event<Connection&, const std::exception_ptr&> Closed;
    // With the length of the whole frame.
    Event<Connection&, const Message&, std::int32_t> PacketSent;
    Event<Connection&, const std::string&> DecodeFailed;

  private:
    struct Loops;
    struct KeyChange {
        std::uint32_t Key;
    };
    using Item = std::variant<Message, KeyChange>;

    bool Enqueue(Item item);
    std::optional<Item> NextItem();
    Message Decode(std::span<const std::uint8_t> body);

    const std::int32_t _id;
    std::optional<Endpoint> _remote, _local;
    std::atomic<bool> _closed = false;
    std::atomic<bool> _finishing = false;
    std::atomic<std::uint32_t> _pendingReceiveKey = 0;
    std::uint32_t _frameLength = 0;  // the receive loop's

    std::mutex _gate;  // for all below
    std::shared_ptr<TcpStream> _stream;
    std::deque<Item> _queue;
    bool _started = false;
    bool _sending = false;  // a send loop runs
};

}  // namespace Velmora::Core::Net
