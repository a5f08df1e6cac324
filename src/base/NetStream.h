// A TCP connection with blocking functions. It is unencrypted until StartTls is called. Every failure of the
// connection throws an IoException; if the server does not respond in time, this is a TimeoutException.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>

namespace Velmora {

// Only one thread at a time may use a stream, but any thread may close it.
class NetStream {
  public:
    struct Timeouts {
        int ConnectMs = 10'000;  // includes the time to look up the host's address
        int ReadMs = 30'000;
        int WriteMs = 30'000;
    };

    // Connects to a server. A stop request closes the stream at any time, even while it is connecting. Throws
    // an ArgumentException if the port is not from 1 to 65535.
    static NetStream Connect(const std::string& host, int port, const Timeouts& timeouts,
                             const std::stop_token& stop = {});

    ~NetStream();
    NetStream(NetStream&&) noexcept;
    NetStream& operator=(NetStream&&) noexcept;

    // Whether the server with this public key is the right one. `key` is the content of the certificate's
    // field subjectPublicKey. For an RSA key, this is the modulus and the exponent in DER format.
    using KeyCheck = std::function<bool(std::span<const std::uint8_t> key)>;

    // Encrypts everything from now on with TLS. If isRightKey is given, it alone decides whether the server
    // is trusted. Otherwise the server needs a valid certificate for this host from one of the
    // TrustedAuthorities.
    void StartTls(const std::string& host, const KeyCheck& isRightKey = {});

    // Waits for data and returns the number of bytes read, or 0 if the server has closed the connection.
    std::size_t Read(std::span<std::uint8_t> into);
    // Waits until all bytes have been passed to the operating system.
    void Write(std::span<const std::uint8_t> bytes);
    // Makes each waiting or later call that needs the connection throw an IoException. If no call is waiting,
    // the connection itself stays open until the next one, or until the stream is destroyed.
    void Close();

  private:
    struct State;
    explicit NetStream(std::unique_ptr<State> state);
    std::unique_ptr<State> _state;
};

}  // namespace Velmora
