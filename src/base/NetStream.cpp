#include "base/NetStream.h"

#include <fmt/format.h>
#include <openssl/x509.h>

#include <asio/connect.hpp>
#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/post.hpp>
#include <asio/ssl.hpp>
#include <asio/write.hpp>
#include <atomic>
#include <future>
#include <optional>

#include "base/Errors.h"
#include "base/IoThreads.h"

namespace Velmora {

using asio::ip::tcp;

// Each stream runs its own context, and only while somebody waits for it.
struct NetStream::State {
    State(std::string name, const Timeouts& timeouts) : Name(std::move(name)), Limits(timeouts) {}

    // Starts an operation and runs it to its end. After a time-out the stream is closed, so nothing of it
    // goes on.
    template <class Start> std::size_t Wait(const char* what, int timeoutMs, Start start) {
        std::optional<asio::error_code> result;
        std::size_t transferred = 0;
        start([&](const asio::error_code& error, std::size_t count = 0) {
            result = error;
            transferred = count;
        });
        Context.restart();
        const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeoutMs);
        while (!result && Context.run_one_until(until) > 0) {
        }
        if (!result) {
            CloseSocket();
            while (!result) Context.run_one();
            throw TimeoutException(fmt::format("{}: {} timed out", Name, what));
        }
        if (Closed) throw IoException(Name + ": closed");
        const bool isEnd = *result == asio::error::eof || *result == asio::ssl::error::stream_truncated;
        if (*result && !isEnd) throw IoException(fmt::format("{}: {}", Name, result->message()));
        return transferred;
    }

    void CloseSocket() {
        asio::error_code ignored;
        Socket().close(ignored);
    }

    tcp::socket& Socket() { return Tls ? Tls->next_layer() : *Plain; }

    // Looked up elsewhere: a look-up cannot be ended, only left alone.
    tcp::resolver::results_type LookUp(const std::string& host, int port) {
        auto found = std::make_shared<std::promise<tcp::resolver::results_type>>();
        auto resolver = std::make_shared<tcp::resolver>(IoThreads::Context());
        resolver->async_resolve(
            host, std::to_string(port),
            [found, resolver, name = Name](const asio::error_code& error, auto addresses) {
                if (error)
                    found->set_exception(
                        std::make_exception_ptr(IoException(fmt::format("{}: {}", name, error.message()))));
                else
                    found->set_value(std::move(addresses));
            });
        auto answer = found->get_future();
        if (answer.wait_for(std::chrono::milliseconds(Limits.ConnectMs)) != std::future_status::ready)
            throw TimeoutException(Name + ": looking up the server timed out");
        return answer.get();
    }

    void Open(const std::string& host, int port) {
        const auto addresses = LookUp(host, port);
        Wait("connecting", Limits.ConnectMs, [&](auto done) {
            asio::async_connect(Socket(), addresses,
                                [done](const asio::error_code& error, const tcp::endpoint&) { done(error); });
        });
        Socket().set_option(tcp::no_delay(true));
    }

    const std::string Name;
    const Timeouts Limits;
    asio::io_context Context;
    std::optional<asio::ssl::context> TlsContext;
    std::optional<asio::ssl::stream<tcp::socket>> Tls;
    std::optional<tcp::socket> Plain;
    std::atomic<bool> Closed = false;
};

NetStream::NetStream(std::shared_ptr<State> state) : _state(std::move(state)) {}
NetStream::NetStream(NetStream&&) noexcept = default;
NetStream& NetStream::operator=(NetStream&&) noexcept = default;
NetStream::~NetStream() = default;

NetStream NetStream::Connect(const std::string& host, int port, const Timeouts& timeouts) {
    auto state = std::make_shared<State>(fmt::format("{}:{}", host, port), timeouts);
    state->Plain.emplace(state->Context);
    state->Open(host, port);
    return NetStream(std::move(state));
}

NetStream NetStream::ConnectTls(const std::string& host, int port, const Timeouts& timeouts,
                                const KeyCheck& check) {
    auto state = std::make_shared<State>(fmt::format("{}:{}", host, port), timeouts);
    state->TlsContext.emplace(asio::ssl::context::tls_client);
    state->TlsContext->set_options(asio::ssl::context::default_workarounds | asio::ssl::context::no_tlsv1 |
                                   asio::ssl::context::no_tlsv1_1);
    if (!check) state->TlsContext->set_default_verify_paths();
    state->Tls.emplace(state->Context, *state->TlsContext);
    state->Tls->set_verify_mode(asio::ssl::verify_peer);
    if (check)
        state->Tls->set_verify_callback([&check](bool, asio::ssl::verify_context& context) {
            // The server's own certificate decides; who signed it does not matter.
            if (X509_STORE_CTX_get_error_depth(context.native_handle()) > 0) return true;
            const X509* certificate = X509_STORE_CTX_get_current_cert(context.native_handle());
            const ASN1_BIT_STRING* key = certificate ? X509_get0_pubkey_bitstr(certificate) : nullptr;
            return key &&
                   check({ASN1_STRING_get0_data(key), static_cast<std::size_t>(ASN1_STRING_length(key))});
        });
    else
        state->Tls->set_verify_callback(asio::ssl::host_name_verification(host));
    SSL_set_tlsext_host_name(state->Tls->native_handle(), host.c_str());

    state->Open(host, port);
    state->Wait("the TLS handshake", timeouts.ConnectMs, [&](auto done) {
        state->Tls->async_handshake(asio::ssl::stream_base::client,
                                    [done](const asio::error_code& error) { done(error); });
    });
    return NetStream(std::move(state));
}

std::size_t NetStream::Read(std::span<std::uint8_t> into) {
    const auto buffer = asio::buffer(into.data(), into.size());
    return _state->Wait("reading", _state->Limits.ReadMs, [&](auto done) {
        if (_state->Tls)
            _state->Tls->async_read_some(buffer, done);
        else
            _state->Plain->async_read_some(buffer, done);
    });
}

void NetStream::Write(std::span<const std::uint8_t> bytes) {
    const auto buffer = asio::buffer(bytes.data(), bytes.size());
    const std::size_t written = _state->Wait("writing", _state->Limits.WriteMs, [&](auto done) {
        if (_state->Tls)
            asio::async_write(*_state->Tls, buffer, done);
        else
            asio::async_write(*_state->Plain, buffer, done);
    });
    if (written < bytes.size()) throw IoException(_state->Name + ": the server closed the connection");
}

void NetStream::Close() {
    _state->Closed = true;
    asio::post(_state->Context, [state = _state.get()] { state->CloseSocket(); });
}

}  // namespace Velmora
