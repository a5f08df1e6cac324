#include "net/transport/Connection.h"

#include <fmt/format.h>

#include <asio/read.hpp>
#include <asio/redirect_error.hpp>
#include <asio/steady_timer.hpp>
#include <asio/use_awaitable.hpp>
#include <asio/write.hpp>

#include "base/IoThreads.h"
#include "base/Spawn.h"
#include "net/codec/PacketRegistry.h"
#include "net/transport/Frames.h"
#include "net/transport/TcpStream.h"

namespace Velmora::Core::Net {

using Packets::PacketRegistry;
using Serialization::PacketFormatException;
using Serialization::PacketWriter;

namespace {

std::optional<Endpoint> EndpointOf(const asio::ip::tcp::endpoint& endpoint, const asio::error_code& error) {
    if (error || !endpoint.address().is_v4()) return std::nullopt;
    return Endpoint{endpoint.address().to_v4().to_uint(), endpoint.port()};
}

std::atomic<std::int32_t> lastId = 0;

// Reads as much as the socket has to offer, so that many small network frames need only one system call.
class SocketBuffer {
  public:
    explicit SocketBuffer(asio::ip::tcp::socket& socket) : _socket(socket) {}

    // Waits until at least `count` bytes are in the buffer. Returns false if the stream ends first.
    asio::awaitable<bool> WaitFor(std::size_t count) {
        if (_end - _start >= count) co_return true;
        std::copy(_bytes.begin() + _start, _bytes.begin() + _end, _bytes.begin());
        _end -= std::exchange(_start, 0);
        if (_bytes.size() < count) _bytes.resize(count);
        asio::error_code error;
        _end += co_await asio::async_read(_socket, asio::buffer(&_bytes[_end], _bytes.size() - _end),
                                          asio::transfer_at_least(count - _end),
                                          asio::redirect_error(asio::use_awaitable, error));
        if (error == asio::error::eof) co_return false;
        if (error) throw IoException(error.message());
        co_return true;
    }
    // Removes the next `count` bytes, which WaitFor must have awaited. The result is valid until the next
    // WaitFor.
    std::span<std::uint8_t> Take(std::size_t count) {
        return std::span(_bytes).subspan(std::exchange(_start, _start + count), count);
    }

  private:
    asio::ip::tcp::socket& _socket;
    ByteBuffer _bytes = ByteBuffer(4096);
    std::size_t _start = 0;  // the bytes from _start to _end have been received, but not taken
    std::size_t _end = 0;
};

// Whether this error means that a message class could not read a body. Our own classes only throw
// PacketFormatException, but those of a game logic may throw the others. All other errors are faults of our
// own code and close the connection.
bool IsDecodeError(const std::exception& error) {
    return dynamic_cast<const PacketFormatException*>(&error) ||
           dynamic_cast<const ArgumentException*>(&error) || dynamic_cast<const IndexException*>(&error) ||
           dynamic_cast<const NotSupportedException*>(&error) ||
           dynamic_cast<const std::logic_error*>(&error);
}

}  // namespace

std::string Endpoint::ToString() const {
    return fmt::format("{}.{}.{}.{}:{}", Address >> 24, Address >> 16 & 255, Address >> 8 & 255,
                       Address & 255, Port);
}

// The receive loop and the send loop. Their arguments keep the connection alive while they run.
struct Connection::Loops {
    static asio::awaitable<void> Receive(std::shared_ptr<Connection> self, std::shared_ptr<TcpStream> stream);
    static asio::awaitable<void> Send(std::shared_ptr<Connection> self, std::shared_ptr<TcpStream> stream);
};

std::future<std::shared_ptr<Connection>> Connection::ConnectAsync(std::string host, std::int32_t port) {
    return Spawn(
        IoThreads::Context().get_executor(),
        [](std::string toHost, std::int32_t toPort) -> asio::awaitable<std::shared_ptr<Connection>> {
            co_return std::make_shared<Connection>(
                co_await ConnectStream(TcpConnector::Make(), std::move(toHost), toPort));
        }(std::move(host), port),
        asio::use_future);
}

Connection::Connection(std::shared_ptr<TcpStream> stream) : _id(++lastId), _stream(std::move(stream)) {
    asio::error_code error;
    const auto remote = _stream->Reader.remote_endpoint(error);
    _remote = EndpointOf(remote, error);
    const auto local = _stream->Reader.local_endpoint(error);
    _local = EndpointOf(local, error);
}

void Connection::Start() {
    std::shared_ptr<TcpStream> stream;
    {
        std::scoped_lock lock(_mutex);
        if (_started || !IsOpen()) return;
        _started = true;
        _sending = true;
        stream = _stream;
    }
    Spawn(IoThreads::Context().get_executor(), Loops::Receive(shared_from_this(), stream), asio::detached);
    Spawn(IoThreads::Context().get_executor(), Loops::Send(shared_from_this(), stream), asio::detached);
}

bool Connection::Send(Message message) { return Enqueue(std::move(message)); }

void Connection::SetSendKey(std::uint32_t key) { Enqueue(KeyChange{key}); }

bool Connection::Enqueue(Item item) {
    std::shared_ptr<TcpStream> stream;
    {
        std::scoped_lock lock(_mutex);
        if (!IsOpen() || _closeAfterSending) return false;
        if (const auto* message = std::get_if<Message>(&item); message && _first) {
            if (&(*message)->Class() != _first) return false;
            _first = nullptr;
        }
        _queue.push_back(std::move(item));
        if (_sending || !_started) return true;
        _sending = true;
        stream = _stream;
    }
    Spawn(IoThreads::Context().get_executor(), Loops::Send(shared_from_this(), stream), asio::detached);
    return true;
}

std::optional<Connection::Item> Connection::NextItem() {
    std::scoped_lock lock(_mutex);
    if (_queue.empty()) {
        _sending = false;
        return std::nullopt;
    }
    Item item = std::move(_queue.front());
    _queue.pop_front();
    return item;
}

void Connection::CloseAfterSending() {
    std::shared_ptr<TcpStream> stream;
    {
        std::scoped_lock lock(_mutex);
        _closeAfterSending = true;
        if (_sending) return;  // the send loop calls EndSending when the queue is empty
        if (_started) stream = _stream;
    }
    if (stream)
        stream->EndSending();
    else
        CloseAsync();  // no receive loop is running that would notice when the peer closes
}

void Connection::CloseAsync(std::exception_ptr error) {
    if (_closed.exchange(true)) return;
    std::shared_ptr<TcpStream> stream;
    std::deque<Item> unsent;  // destroyed after the mutex is released, because messages may hold anything
    {
        std::scoped_lock lock(_mutex);
        stream.swap(_stream);
        _queue.swap(unsent);
    }
    stream->ShutDown();
    Closed(*this, error);
    // Remove the handlers. They often hold a reference to the connection's owner, who holds the connection,
    // so neither would be destroyed.
    PacketReceived.Clear();
    Closed.Clear();
    PacketSent.Clear();
    DecodeFailed.Clear();
}

asio::awaitable<void> Connection::Loops::Receive(std::shared_ptr<Connection> self,
                                                 std::shared_ptr<TcpStream> stream) {
    std::exception_ptr failure;
    try {
        SocketBuffer buffer(stream->Reader);
        asio::steady_timer pause(IoThreads::Context());
        std::uint32_t key = 0;
        while (self->IsOpen() && co_await buffer.WaitFor(Frames::HeaderSize)) {
            if (const std::uint32_t pending = self->_pendingReceiveKey.exchange(0)) key = pending;
            const std::uint32_t length = Frames::LengthOf(buffer.Take(Frames::HeaderSize), key);
            if (!co_await buffer.WaitFor(length)) break;
            self->_frameLength = length;
            self->PacketReceived(*self, self->Decode(Frames::DecryptBody(buffer.Take(length), key)));
            while (self->IsOpen() && self->ShouldPauseReading()) {
                pause.expires_after(std::chrono::milliseconds(10));
                co_await pause.async_wait(asio::use_awaitable);
            }
        }
    } catch (...) {
        failure = std::current_exception();
    }
    self->CloseAsync(failure);
}

Connection::Message Connection::Decode(std::span<const std::uint8_t> body) {
    try {
        return PacketRegistry::Deserialize(body);
    } catch (const std::exception& error) {
        if (!IsDecodeError(error)) throw;
        DecodeFailed(*this, error.what());
    }
    const bool hasId = body.size() >= 4;
    const std::uint32_t classId = hasId ? LoadLittle<std::uint32_t>(body.data()) : 0;
    auto raw = std::make_shared<Packets::RawPacket>(classId);
    if (hasId) raw->Body.assign(body.begin() + 4, body.end());
    return raw;
}

asio::awaitable<void> Connection::Loops::Send(std::shared_ptr<Connection> self,
                                              std::shared_ptr<TcpStream> stream) {
    std::exception_ptr failure;
    try {
        PacketWriter frame(256);
        while (auto item = self->NextItem()) {
            if (const auto* change = std::get_if<KeyChange>(&*item)) {
                stream->SendKey = change->Key;
                continue;
            }
            const Message& message = std::get<Message>(*item);
            Frames::Write(*message, stream->SendKey, frame);
            const auto bytes = frame.Written();
            asio::error_code error;
            co_await asio::async_write(stream->Writer, asio::buffer(bytes.data(), bytes.size()),
                                       asio::redirect_error(asio::use_awaitable, error));
            if (error) throw IoException(error.message());
            self->PacketSent(*self, message, frame.Length());
        }
        if (self->_closeAfterSending) stream->EndSending();
        co_return;
    } catch (...) {
        failure = std::current_exception();
    }
    self->CloseAsync(failure);
}

}  // namespace Velmora::Core::Net
