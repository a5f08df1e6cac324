// A TLS server with a self-signed certificate. It runs a test's function for each connection, one after the
// other.
#pragma once

#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/read.hpp>
#include <asio/ssl.hpp>
#include <asio/write.hpp>
#include <atomic>
#include <functional>
#include <string>
#include <thread>

#include "standins/servers/SelfSigned.h"

namespace Velmora {

class TlsServer {
  public:
    using Stream = asio::ssl::stream<asio::ip::tcp::socket>;

    // Calls script(stream) for each connection, and closes it afterwards. An exception of the script only
    // ends its connection. `greeting` is sent before that, without encryption.
    explicit TlsServer(std::function<void(Stream&)> script, std::string greeting = "")
        : _greeting(std::move(greeting)),
          _tls(asio::ssl::context::tls_server),
          _acceptor(_context, {asio::ip::address_v4::loopback(), 0}) {
        _thread = std::thread([this, script = std::move(script)] { Serve(script); });
    }
    ~TlsServer() {
        _stopped = true;
        asio::error_code ignored;
        asio::ip::tcp::socket(_context).connect(_acceptor.local_endpoint(), ignored);  // wakes the thread
        _thread.join();
    }

    int Port() const { return _acceptor.local_endpoint().port(); }
    // The public key, in the form that NetStream::KeyCheck receives.
    const ByteBuffer& Key() const { return _identity.Key; }
    // The certificate for the host "data.example", in PEM format.
    const std::string& Certificate() const { return _identity.Certificate; }

  private:
    void Serve(const std::function<void(Stream&)>& script) {
        while (!_stopped) {
            try {
                Stream stream(_acceptor.accept(), _tls);
                if (_stopped) return;
                asio::write(stream.next_layer(), asio::buffer(_greeting));
                stream.handshake(asio::ssl::stream_base::server);
                script(stream);
            } catch (const std::exception&) {
                // The test sees the closed connection.
            }
        }
    }

    const std::string _greeting;
    asio::io_context _context;
    asio::ssl::context _tls;
    asio::ip::tcp::acceptor _acceptor;
    const SelfSigned _identity = SelfSigned::For(_tls.native_handle(), "data.example");
    std::atomic<bool> _stopped = false;
    std::thread _thread;
};

}  // namespace Velmora
