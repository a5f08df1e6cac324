#include "net/transport/Connection.h"

#include <fmt/format.h>

#include <asio/co_spawn.hpp>
#include <asio/detached.hpp>
#include <asio/read.hpp>
#include <asio/redirect_error.hpp>
#include <asio/use_awaitable.hpp>
#include <asio/use_future.hpp>
#include <asio/write.hpp>

#include "base/IoThreads.h"
#include "net/codec/PacketRegistry.h"
#include "net/transport/PacketCipher.h"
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

}  // namespace

std::string Endpoint::ToString() const {
    return fmt::format("{}.{}.{}.{}:{}", Address >> 24, Address >> 16 & 255, Address >> 8 & 255,
                       Address & 255, Port);
}

// The loops keep the connection alive while they run.
struct Connection::Loops {
    static asio::awaitable<void> Receive(std::shared_ptr<Connection> self, std::shared_ptr<TcpStream> stream);
    static asio::awaitable<void> Send(std::shared_ptr<Connection> self, std::shared_ptr<TcpStream> stream);
    static void Frame(const Packets::Packet& message, std::uint32_t& key, PacketWriter& frame);
    static asio::awaitable<bool> Fill(TcpStream& stream, std::span<std::uint8_t> bytes);
};

std::future<std::shared_ptr<Connection>> Connection::ConnectAsync(std::string host, std::int32_t port) {
    return asio::co_spawn(
        IoThreads::Context(),
        [](std::string to, std::int32_t at) -> asio::awaitable<std::shared_ptr<Connection>> {
            Connector connector(co_await asio::this_coro::executor);
            co_return std::make_shared<Connection>(co_await connector.Connect(std::move(to), at));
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
        std::scoped_lock lock(_gate);
        if (_started || !_stream) return;
        _started = true;
        _sending = true;
        stream = _stream;
    }
    asio::co_spawn(IoThreads::Context(), Loops::Receive(shared_from_this(), stream), asio::detached);
    asio::co_spawn(IoThreads::Context(), Loops::Send(shared_from_this(), stream), asio::detached);
}

bool Connection::Send(Message message) { return Enqueue(std::move(message)); }

void Connection::SetSendKey(std::uint32_t key) { Enqueue(KeyChange{key}); }

bool Connection::Enqueue(Item item) {
    std::shared_ptr<TcpStream> stream;
    {
        std::scoped_lock lock(_gate);
        if (!_stream) return false;
        _queue.push_back(std::move(item));
        if (_sending || !_started) return true;
        _sending = true;
        stream = _stream;
    }
    asio::co_spawn(IoThreads::Context(), Loops::Send(shared_from_this(), stream), asio::detached);
    return true;
}

// None when the queue is empty; the send loop has then ended.
std::optional<Connection::Item> Connection::NextItem() {
    std::scoped_lock lock(_gate);
    if (_queue.empty()) {
        _sending = false;
        return std::nullopt;
    }
    Item item = std::move(_queue.front());
    _queue.pop_front();
    return item;
}

void Connection::CloseAsync(std::exception_ptr error) {
    if (_closed.exchange(true)) return;
    std::shared_ptr<TcpStream> stream;
    std::deque<Item> unsent;  // goes after the lock
    {
        std::scoped_lock lock(_gate);
        stream.swap(_stream);
        _queue.swap(unsent);
    }
    stream->ShutDown();
    Closed(*this, error);
    // Handlers often hold the connection's owner, who holds the connection.
    PacketReceived.Clear();
    Closed.Clear();
    PacketSent.Clear();
    DecodeFailed.Clear();
}

// Fills the span; false when the stream ended first.
asio::awaitable<bool> Connection::Loops::Fill(TcpStream& stream, std::span<std::uint8_t> bytes) {
    asio::error_code error;
    co_await asio::async_read(stream.Reader, asio::buffer(bytes.data(), bytes.size()),
                              asio::redirect_error(asio::use_awaitable, error));
    if (error == asio::error::eof) co_return false;
    if (error) throw IoException(error.message());
    co_return true;
}

asio::awaitable<void> Connection::Loops::Receive(std::shared_ptr<Connection> self,
                                                 std::shared_ptr<TcpStream> stream) {
    std::exception_ptr failure;
    try {
        std::uint32_t key = 0;
        std::uint8_t header[4];
        while (self->IsOpen() && co_await Fill(*stream, header)) {
            if (const std::uint32_t pending = self->_pendingReceiveKey.exchange(0)) key = pending;
            auto length = LoadLittle<std::uint32_t>(header);
            if (key) length ^= key ^ PacketCipher::LengthMask;
            if (length < 4 || length > static_cast<std::uint32_t>(MaxFrame))
                throw PacketFormatException(fmt::format("bad frame length {}", length));

            const auto buffer = std::make_unique_for_overwrite<std::uint8_t[]>(length);
            std::span<std::uint8_t> body(buffer.get(), length);
            if (!co_await Fill(*stream, body)) break;
            if (key) {
                const auto trailer = LoadLittle<std::uint32_t>(&body[length - 4]);
                body = body.first(length - 4);
                if ((PacketCipher::Decrypt(body, key) ^ key ^ trailer) != PacketCipher::TrailerMask)
                    throw PacketFormatException("packet wrap checksum mismatch");
                key = PacketCipher::Advance(key);
            }
            self->PacketReceived(*self, self->Decode(body));
        }
    } catch (...) {
        failure = std::current_exception();
    }
    self->CloseAsync(failure);
}

// A body that its class cannot read is handed on raw.
Connection::Message Connection::Decode(std::span<const std::uint8_t> body) {
    auto raw = [&](const std::exception& error) {
        DecodeFailed(*this, error.what());
        const bool hasId = body.size() >= 4;
        auto packet =
            std::make_shared<Packets::RawPacket>(hasId ? LoadLittle<std::uint32_t>(body.data()) : 0);
        if (hasId) packet->Body.assign(body.begin() + 4, body.end());
        return packet;
    };
    try {
        return PacketRegistry::Deserialize(body);
    } catch (const PacketFormatException& error) {
        return raw(error);
    } catch (const ArgumentException& error) {
        return raw(error);
    } catch (const IndexException& error) {
        return raw(error);
    } catch (const NotSupportedException& error) {
        return raw(error);
    } catch (const std::logic_error& error) {
        return raw(error);
    }
}

asio::awaitable<void> Connection::Loops::Send(std::shared_ptr<Connection> self,
                                              std::shared_ptr<TcpStream> stream) {
    std::exception_ptr failure;
    try {
        while (auto item = self->NextItem()) {
            if (const auto* change = std::get_if<KeyChange>(&*item)) {
                stream->SendKey = change->Key;
                continue;
            }
            const Message& message = std::get<Message>(*item);
            PacketWriter frame(256);
            Frame(*message, stream->SendKey, frame);
            const auto bytes = frame.Written();
            asio::error_code error;
            co_await asio::async_write(stream->Writer, asio::buffer(bytes.data(), bytes.size()),
                                       asio::redirect_error(asio::use_awaitable, error));
            if (error) throw IoException(error.message());
            self->PacketSent(*self, message, frame.Length());
        }
        co_return;
    } catch (...) {
        failure = std::current_exception();
    }
    self->CloseAsync(failure);
}

// Length word, body, and in a keyed frame a checksum; the key steps with each keyed frame.
void Connection::Loops::Frame(const Packets::Packet& message, std::uint32_t& key, PacketWriter& frame) {
    frame.U32(0);
    PacketRegistry::Serialize(message, frame);
    if (key) {
        const std::uint32_t checksum = PacketCipher::Encrypt(frame.Written().subspan(4), key);
        frame.U32(checksum ^ key ^ PacketCipher::TrailerMask);
    }
    std::uint32_t length = static_cast<std::uint32_t>(frame.Length()) - 4;
    if (key) {
        length ^= key ^ PacketCipher::LengthMask;
        key = PacketCipher::Advance(key);
    }
    StoreLittle(frame.Written().data(), length);
}

}  // namespace Velmora::Core::Net
