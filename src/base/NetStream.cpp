#include "base/NetStream.h"

#include <fmt/format.h>
#include <openssl/x509.h>

#include <algorithm>
#include <array>
#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/post.hpp>
#include <asio/ssl.hpp>
#include <asio/write.hpp>
#include <atomic>
#include <optional>

#include "base/Authorities.h"
#include "base/Errors.h"
#include "base/Forever.h"
#include "base/IoThreads.h"
#include "base/Once.h"
#include "base/Spawn.h"
#include "base/TcpConnector.h"

namespace Velmora {

using asio::ip::tcp;

namespace {

using TimePoint = std::chrono::steady_clock::time_point;

TimePoint After(int milliseconds) {
    return std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
}

// All streams share one context, because reading the list of certificate authorities takes about 20 ms.
// LoadAuthorities adds them.
asio::ssl::context& TlsContext() {
    static asio::ssl::context& context = Forever<asio::ssl::context>([] {
        asio::ssl::context made(asio::ssl::context::tls_client);
        made.set_options(asio::ssl::context::default_workarounds | asio::ssl::context::no_tlsv1 |
                         asio::ssl::context::no_tlsv1_1 | SSL_OP_NO_RENEGOTIATION);
        return made;
    }());
    return context;
}

// Must have been called before a server's certificate is checked. Throws an IoException if the disk cannot
// read the authorities for now.
void LoadAuthorities() {
    static auto& loaded = Forever<Once<bool>>();
    loaded.Get([] {
        // If this fails, no server's certificate will be trusted.
        asio::error_code ignored;
        TlsContext().add_certificate_authority(asio::buffer(TrustedAuthorities()), ignored);
        return true;
    });
}

// Returns the content of the field subjectPublicKey of the server's certificate. Empty if there is no
// certificate.
std::span<const std::uint8_t> PublicKeyOf(const SSL* connection) {
    const X509* certificate = SSL_get0_peer_certificate(connection);
    const ASN1_BIT_STRING* key = certificate ? X509_get0_pubkey_bitstr(certificate) : nullptr;
    if (!key) return {};
    return {ASN1_STRING_get0_data(key), static_cast<std::size_t>(ASN1_STRING_length(key))};
}

}  // namespace

// Each stream has its own io_context, which runs only during a call of Wait, on the calling thread.
struct NetStream::State {
    State(std::string name, const Timeouts& timeouts, const std::stop_token& stop)
        : Name(std::move(name)), TimeLimits(timeouts), OnStop(stop, [this] { Close(); }) {}
    ~State() {
        if (IsSilent) Connector->TryLast();
    }

    void Close() {
        Closed = true;
        Connector->Abort();
        asio::post(Context, [this] { CloseSocket(); });
    }

    // Starts an asynchronous operation with start(done), and waits until it calls done(error, byteCount).
    // Returns the number of bytes. If the operation has not ended at `deadline`, closes the stream and
    // throws.
    template <class Start> std::size_t Wait(const char* action, TimePoint deadline, Start start) {
        std::optional<asio::error_code> result;
        std::size_t transferred = 0;
        Context.restart();
        start([&](const asio::error_code& error, std::size_t count = 0) {
            result = error;
            transferred = count;
        });
        while (!result && Context.run_one_until(deadline) > 0) {
        }
        if (!result) {
            CloseSocket();
            while (!result) Context.run_one();
            throw TimeoutException(fmt::format("{}: {} timed out", Name, action));
        }
        if (Closed) throw IoException(Name + ": closed");
        if (*result) throw IoException(fmt::format("{}: {}", Name, result->message()));
        return transferred;
    }

    void CloseSocket() {
        asio::error_code ignored;
        Socket.close(ignored);
    }

    // Returns 0 if the server has closed the connection.
    template <class Buffer> std::size_t ReadSome(const Buffer& buffer) {
        const std::size_t received = Wait("reading", After(TimeLimits.ReadMs), [&](auto done) {
            auto onRead = [done](const asio::error_code& error, std::size_t count) {
                const bool isEnd = error == asio::error::eof || error == asio::ssl::error::stream_truncated;
                done(isEnd ? asio::error_code() : error, count);
            };
            Tls ? Tls->async_read_some(buffer, onRead) : Socket.async_read_some(buffer, onRead);
        });
        if (received > 0) IsSilent = false;
        return received;
    }

    const std::string Name;
    const Timeouts TimeLimits;
    const std::shared_ptr<TcpConnector> Connector = TcpConnector::Make();
    asio::io_context Context{1};
    tcp::socket Socket{Context};
    // Whether the server is connected, but has not replied yet. A TLS handshake is no reply, because a load
    // balancer may do it for a server that is down.
    bool IsSilent = false;
    std::optional<asio::ssl::stream<tcp::socket&>> Tls;
    std::atomic<bool> Closed = false;

    // Small reads are served from this buffer, so that a caller can read a response header byte by byte.
    std::array<std::uint8_t, 4096> Buffer;
    std::span<const std::uint8_t> Unread;  // the part of Buffer that Read has not returned yet

    // The last field, because the callback may run, and use the other fields, as soon as it is constructed.
    std::stop_callback<std::function<void()>> OnStop;
};

NetStream::NetStream(std::unique_ptr<State> state) : _state(std::move(state)) {}
NetStream::NetStream(NetStream&&) noexcept = default;
NetStream& NetStream::operator=(NetStream&&) noexcept = default;
NetStream::~NetStream() = default;

NetStream NetStream::Connect(const std::string& host, int port, const Timeouts& timeouts,
                             const std::stop_token& stop) {
    if (port < 1 || port > 65535) throw ArgumentException(fmt::format("{} is no port", port));
    auto state = std::make_unique<State>(fmt::format("{}:{}", host, port), timeouts, stop);
    auto connecting =
        Spawn(IoThreads::Context().get_executor(),
              state->Connector->Connect(host, static_cast<std::uint16_t>(port), TcpConnector::Addresses::All),
              asio::use_future);
    if (connecting.wait_for(std::chrono::milliseconds(timeouts.ConnectMs)) != std::future_status::ready) {
        state->Connector->Abort();
        throw TimeoutException(state->Name + ": connecting timed out");
    }
    try {
        const auto socket = connecting.get();
        state->IsSilent = true;
        const tcp protocol = socket->local_endpoint().protocol();
        state->Socket.assign(protocol, socket->release());
    } catch (const std::exception& error) {
        throw IoException(fmt::format("{}: {}", state->Name, state->Closed ? "closed" : error.what()));
    }
    state->Socket.set_option(tcp::no_delay(true));
    return NetStream(std::move(state));
}

void NetStream::StartTls(const std::string& host, const KeyCheck& isRightKey) {
    _state->Unread = {};  // data that arrived unencrypted cannot be trusted
    if (!isRightKey) LoadAuthorities();
    auto& tls = _state->Tls.emplace(_state->Socket, TlsContext());
    // Tells the server which host is meant (SNI). This is not allowed for IP addresses.
    asio::error_code notAnAddress;
    asio::ip::make_address(host, notAnAddress);
    if (notAnAddress) SSL_set_tlsext_host_name(tls.native_handle(), host.c_str());
    if (isRightKey) {
        tls.set_verify_mode(asio::ssl::verify_none);
    } else {
        tls.set_verify_mode(asio::ssl::verify_peer);
        tls.set_verify_callback(asio::ssl::host_name_verification(host));
    }
    _state->Wait("the TLS handshake", After(_state->TimeLimits.ReadMs), [&](auto done) {
        tls.async_handshake(asio::ssl::stream_base::client,
                            [done](const asio::error_code& error) { done(error); });
    });
    if (isRightKey && !isRightKey(PublicKeyOf(tls.native_handle()))) {
        _state->CloseSocket();
        throw IoException(_state->Name + ": the server does not have the expected key");
    }
}

std::size_t NetStream::Read(std::span<std::uint8_t> into) {
    std::span<const std::uint8_t>& unread = _state->Unread;
    if (unread.empty()) {
        if (into.size() >= _state->Buffer.size())
            return _state->ReadSome(asio::buffer(into.data(), into.size()));
        unread = std::span(_state->Buffer).first(_state->ReadSome(asio::buffer(_state->Buffer)));
    }
    const auto part = unread.first(std::min(into.size(), unread.size()));
    std::ranges::copy(part, into.begin());
    unread = unread.subspan(part.size());
    return part.size();
}

void NetStream::Write(std::span<const std::uint8_t> bytes) {
    const auto buffer = asio::buffer(bytes.data(), bytes.size());
    _state->Wait("writing", After(_state->TimeLimits.WriteMs), [&](auto done) {
        _state->Tls ? asio::async_write(*_state->Tls, buffer, done)
                    : asio::async_write(_state->Socket, buffer, done);
    });
}

void NetStream::Close() { _state->Close(); }

}  // namespace Velmora
