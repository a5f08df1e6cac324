// One TCP connection to a game server or agent server. It sends and receives messages as network frames,
// which are encrypted from the key exchange on.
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
    std::uint32_t Address = 0;  // IPv4; 127.0.0.1 is 0x7F000001
    std::uint16_t Port = 0;

    std::string ToString() const;
    bool operator==(const Endpoint&) const = default;
};

// The socket of a connection (TcpStream.h).
struct TcpStream;

// Add the event handlers first, then call Start. A closed connection cannot be used again. Any thread may
// call the functions.
class Connection : public std::enable_shared_from_this<Connection> {
  public:
    using Message = std::shared_ptr<const Packets::Packet>;

    static constexpr std::int32_t MaxFrame = Frames::MaxLength;

    // Connects over IPv4, without a time limit of its own. If it fails, the future throws an IoException with
    // the operating system's error text, or an ArgumentException if the port is out of range.
    static std::future<std::shared_ptr<Connection>> ConnectAsync(std::string host, std::int32_t port);

    explicit Connection(std::shared_ptr<TcpStream> stream);

    // Starts to receive, and to send the messages that are already queued.
    void Start();

    // Queues the message, and returns false if the connection does not accept it. The message is written
    // later, on another thread, so it must not change after this call.
    bool Send(Message message);
    // Makes Send refuse all messages until one of this class is sent. Call it before Start.
    void BeginWith(const Packets::PacketClass& first) { _first = &first; }
    bool IsOpen() const { return !_closed.load(std::memory_order_acquire); }

    // Decrypts with this key, beginning with the next network frame whose header has not been read yet. 0
    // changes nothing.
    void SetReceiveKey(std::uint32_t key) { _pendingReceiveKey = key; }
    // Encrypts all messages that are queued after this call. 0 switches encryption off.
    void SetSendKey(std::uint32_t key);

    // Closes the connection immediately, in spite of the name, and calls the handlers of Closed on the
    // calling thread. Queued messages are not sent. A handler on another thread may still be running when
    // this function returns.
    void CloseAsync(std::exception_ptr error = nullptr);
    void DisposeAsync() { CloseAsync(); }
    // Accepts no more messages, sends the queued ones, and closes when the peer closes its side. If we closed
    // first while the peer is still sending, TCP would reset the connection, and the peer could lose our last
    // messages. Before Start, it closes immediately, and queued messages are lost.
    void CloseAfterSending();

    // A number that no other connection of this process has. Newer connections have higher numbers.
    std::int32_t Id() const { return _id; }
    // The address of the server. Empty if the operating system could not tell it.
    std::optional<Endpoint> Remote() const { return _remote; }
    // Our own address. Empty if the operating system could not tell it.
    std::optional<Endpoint> Local() const { return _local; }

    // The length of the network frame that is being handled, without its header. Only valid inside handlers
    // of PacketReceived.
    std::uint32_t FrameLength() const { return _frameLength; }

    std::any Tag;  // any value; the connection only keeps it
    // Called after each message. While it returns true, the next message is not handled, and the peer has to
    // wait. Set it before Start.
    std::function<bool()> ShouldPauseReading = [] { return false; };

    // Called for each message, in the order of arrival. The next network frame is read when all handlers have
    // returned.
    Event<Connection&, const Message&> PacketReceived;
    // Called once. The error is null if the peer closed the connection, even in the middle of a message, or
    // if CloseAsync was called without an error.
    Event<Connection&, const std::exception_ptr&> Closed;
    // Called when a message has been sent, with the length of its network frame, header included.
    Event<Connection&, const Message&, std::int32_t> PacketSent;
    // Called with the error text if a message cannot be decoded. PacketReceived then gets it as a RawPacket.
    Event<Connection&, const std::string&> DecodeFailed;

  private:
    struct Loops;
    // Marks the point in the queue where the send key changes.
    struct KeyChange {
        std::uint32_t Key;
    };
    using Item = std::variant<Message, KeyChange>;

    bool Enqueue(Item item);
    // Returns nothing if the queue is empty. The send loop must then end.
    std::optional<Item> NextItem();
    // Returns a RawPacket if the class of the message cannot read the body.
    Message Decode(std::span<const std::uint8_t> body);

    const std::int32_t _id;
    std::optional<Endpoint> _remote, _local;
    std::atomic<bool> _closed = false;
    std::atomic<bool> _closeAfterSending = false;
    std::atomic<std::uint32_t> _pendingReceiveKey = 0;  // 0 if the key does not change
    std::uint32_t _frameLength = 0;                     // only the receive loop uses it

    std::mutex _mutex;  // guards the fields below
    std::shared_ptr<TcpStream> _stream;
    std::deque<Item> _queue;
    const Packets::PacketClass* _first = nullptr;  // if set, Send refuses messages of all other classes
    bool _started = false;
    bool _sending = false;  // a send loop is running or about to start
};

}  // namespace Velmora::Core::Net
