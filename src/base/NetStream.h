// A connection over TCP, plain or under TLS, for threads that wait for it. Every failure is an IoException,
// and a server that keeps silent for too long a TimeoutException.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>

namespace Velmora {

class NetStream {
  public:
    struct Timeouts {
        int ConnectMs = 10'000;  // with the TLS handshake
        int ReadMs = 30'000;
        int WriteMs = 30'000;
    };

    // Gets the public key of the server's certificate, as its key field holds it (for RSA modulus and
    // exponent), and says whether that is the right server.
    using KeyCheck = std::function<bool(std::span<const std::uint8_t> key)>;

    static NetStream Connect(const std::string& host, int port, const Timeouts& timeouts);
    // Without a check of its own the certificate must be one that the system trusts, made out to the host.
    static NetStream ConnectTls(const std::string& host, int port, const Timeouts& timeouts,
                                const KeyCheck& check = {});

    ~NetStream();
    NetStream(NetStream&&) noexcept;
    NetStream& operator=(NetStream&&) noexcept;

    // At least one byte; 0 when the server has closed the connection.
    std::size_t Read(std::span<std::uint8_t> into);
    void Write(std::span<const std::uint8_t> bytes);
    // Ends a Read or Write that waits in another thread.
    void Close();

  private:
    struct State;
    explicit NetStream(std::shared_ptr<State> state);
    std::shared_ptr<State> _state;
};

}  // namespace Velmora
