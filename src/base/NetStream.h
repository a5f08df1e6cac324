// A connection over TCP, plain at first and under TLS on request, for threads that wait for it. Every failure
// is an IoException, and a server that keeps silent for too long a TimeoutException.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>

namespace Velmora {

// One thread at a time uses it, but any may close it.
class NetStream {
  public:
    struct Timeouts {
        int ConnectMs = 10'000;  // with the look-up of the host's name
        int ReadMs = 30'000;
        int WriteMs = 30'000;
    };

    // A stop closes the stream, also while it connects.
    static NetStream Connect(const std::string& host, int port, const Timeouts& timeouts,
                             const std::stop_token& stop = {});

    ~NetStream();
    NetStream(NetStream&&) noexcept;
    NetStream& operator=(NetStream&&) noexcept;

    // Gets the public key of the server's certificate, as its key field holds it (for RSA modulus and
    // exponent), and says whether that is the right server.
    using KeyCheck = std::function<bool(std::span<const std::uint8_t> key)>;

    // From here on all goes through TLS. With a check of the key nothing else about the certificate counts;
    // without one it must be valid, from an authority that the system trusts, and made out to the host.
    void StartTls(const std::string& host, const KeyCheck& isRightKey = {});

    // At least one byte; 0 when the server has closed the connection.
    std::size_t Read(std::span<std::uint8_t> into);
    void Write(std::span<const std::uint8_t> bytes);
    // Ends a Read or Write that waits in another thread.
    void Close();

  private:
    struct State;
    explicit NetStream(std::unique_ptr<State> state);
    std::unique_ptr<State> _state;
};

}  // namespace Velmora
