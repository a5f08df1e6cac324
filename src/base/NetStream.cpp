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
#include "base/Spawn.h"
#include "base/TcpConnector.h"

namespace Velmora {

using asio::ip::tcp;

namespace {

using Time = std::chrono::steady_clock::time_point;

Time After(int milliseconds) {
    return std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
}

// Shared, because reading the list of authorities takes some 20 ms.
asio::ssl::context& TlsContext() {
    static asio::ssl::context& context = Forever<asio::ssl::context>([] {
        asio::ssl::context made(asio::ssl::context::tls_client);
        made.set_options(asio::ssl::context::default_workarounds | asio::ssl::context::no_tlsv1 |
                         asio::ssl::context::no_tlsv1_1 | SSL_OP_NO_RENEGOTIATION);
        asio::error_code none;  // then no server passes
        made.add_certificate_authority(asio::buffer(TrustedAuthorities()), none);
        return made;
    }());
    return context;
}

// The content of the key field of the server's certificate; empty where there is none.
std::span<const std::uint8_t> PublicKeyOf(const SSL* connection) {
    const X509* certificate = SSL_get0_peer_certificate(connection);
    const ASN1_BIT_STRING* key = certificate ? X509_get0_pubkey_bitstr(certificate) : nullptr;
    if (!key) return {};
    return {ASN1_STRING_get0_data(key), static_cast<std::size_t>(ASN1_STRING_length(key))};
}

}  // namespace

// Each stream runs its own context, and only while somebody waits for it.
struct NetStream::State {
    State(std::string name, const Timeouts& timeouts, const std::stop_token& stop)
        : Name(std::move(name)), Limits(timeouts), OnStop(stop, [this] { Close(); }) {}

    void Close() {
        Closed = true;
        Connector->Abort();
        asio::post(Context, [this] { CloseSocket(); });
    }

    // Starts an operation and runs it to its end. After a time-out the stream is closed, so nothing of it
    // goes on.
    template <class Start> std::size_t Wait(const char* what, Time until, Start start) {
        std::optional<asio::error_code> result;
        std::size_t transferred = 0;
        Context.restart();
        start([&](const asio::error_code& error, std::size_t count = 0) {
            result = error;
            transferred = count;
        });
        while (!result && Context.run_one_until(until) > 0) {
        }
        if (!result) {
            CloseSocket();
            while (!result) Context.run_one();
            throw TimeoutException(fmt::format("{}: {} timed out", Name, what));
        }
        if (Closed) throw IoException(Name + ": closed");
        if (*result) throw IoException(fmt::format("{}: {}", Name, result->message()));
        return transferred;
    }

    void CloseSocket() {
        asio::error_code ignored;
        Socket.close(ignored);
    }

    template <class Buffer> std::size_t ReadSome(const Buffer& buffer) {
        return Wait("reading", After(Limits.ReadMs), [&](auto done) {
            auto read = [done](const asio::error_code& error, std::size_t count) {
                const bool isEnd = error == asio::error::eof || error == asio::ssl::error::stream_truncated;
                done(isEnd ? asio::error_code() : error, count);
            };
            Tls ? Tls->async_read_some(buffer, read) : Socket.async_read_some(buffer, read);
        });
    }

    const std::string Name;
    const Timeouts Limits;
    const std::shared_ptr<TcpConnector> Connector = TcpConnector::Make();
    asio::io_context Context{1};
    tcp::socket Socket{Context};
    std::optional<asio::ssl::stream<tcp::socket&>> Tls;
    std::atomic<bool> Closed = false;

    // Received and not yet read; so an answer's head can be read byte by byte.
    std::array<std::uint8_t, 4096> Ahead;
    std::span<const std::uint8_t> Waiting;

    std::stop_callback<std::function<void()>> OnStop;  // last: may run as soon as it is there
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
        const tcp protocol = socket->local_endpoint().protocol();
        state->Socket.assign(protocol, socket->release());
    } catch (const std::exception& error) {
        throw IoException(fmt::format("{}: {}", state->Name, state->Closed ? "closed" : error.what()));
    }
    state->Socket.set_option(tcp::no_delay(true));
    return NetStream(std::move(state));
}

void NetStream::StartTls(const std::string& host, const KeyCheck& isRightKey) {
    _state->Waiting = {};  // came unprotected
    auto& tls = _state->Tls.emplace(_state->Socket, TlsContext());
    asio::error_code isName;
    asio::ip::make_address(host, isName);
    if (isName) SSL_set_tlsext_host_name(tls.native_handle(), host.c_str());  // for names alone
    if (isRightKey) {
        tls.set_verify_mode(asio::ssl::verify_none);
    } else {
        tls.set_verify_mode(asio::ssl::verify_peer);
        tls.set_verify_callback(asio::ssl::host_name_verification(host));
    }
    _state->Wait("the TLS handshake", After(_state->Limits.ReadMs), [&](auto done) {
        tls.async_handshake(asio::ssl::stream_base::client,
                            [done](const asio::error_code& error) { done(error); });
    });
    if (isRightKey && !isRightKey(PublicKeyOf(tls.native_handle()))) {
        _state->CloseSocket();
        throw IoException(_state->Name + ": the server does not have the expected key");
    }
}

std::size_t NetStream::Read(std::span<std::uint8_t> into) {
    std::span<const std::uint8_t>& waiting = _state->Waiting;
    if (waiting.empty()) {
        if (into.size() >= _state->Ahead.size())
            return _state->ReadSome(asio::buffer(into.data(), into.size()));
        waiting = std::span(_state->Ahead).first(_state->ReadSome(asio::buffer(_state->Ahead)));
    }
    const auto taken = waiting.first(std::min(into.size(), waiting.size()));
    std::ranges::copy(taken, into.begin());
    waiting = waiting.subspan(taken.size());
    return taken.size();
}

void NetStream::Write(std::span<const std::uint8_t> bytes) {
    const auto buffer = asio::buffer(bytes.data(), bytes.size());
    _state->Wait("writing", After(_state->Limits.WriteMs), [&](auto done) {
        _state->Tls ? asio::async_write(*_state->Tls, buffer, done)
                    : asio::async_write(_state->Socket, buffer, done);
    });
}

void NetStream::Close() { _state->Close(); }

}  // namespace Velmora
