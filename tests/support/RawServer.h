// A local server without any protocol, with which a test sends and receives exact bytes.
#pragma once

#include <arpa/inet.h>
#include <linux/filter.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>
#include <string>

#include "base/Bytes.h"

namespace Velmora::Testing {

// Has one connection at a time. All functions block.
class RawServer {
  public:
    explicit RawServer(const char* host = "127.0.0.1", int port = 0)
        : _listener(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = inet_addr(host);
        address.sin_port = htons(static_cast<std::uint16_t>(port));
        socklen_t size = sizeof address;
        if (bind(_listener, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(_listener, 5) != 0 ||
            getsockname(_listener, reinterpret_cast<sockaddr*>(&address), &size) != 0)
            throw std::runtime_error("no port to listen on");
        _port = ntohs(address.sin_port);
    }
    ~RawServer() {
        Close();
        close(_listener);
    }

    int Port() const { return _port; }
    // Waits for the next client, and closes the connection to the previous one.
    void Accept() {
        Close();
        _client = accept(_listener, nullptr, nullptr);
        const timeval limit{60, 0};
        setsockopt(_client, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    }
    void Send(const ByteBuffer& bytes) { (void)!::send(_client, bytes.data(), bytes.size(), MSG_NOSIGNAL); }
    // Waits for this number of bytes. Returns fewer if the client closes the connection, or if nothing
    // arrives for a minute.
    ByteBuffer Receive(std::size_t count) {
        ByteBuffer bytes(count);
        std::size_t done = 0;
        while (done < count) {
            const ssize_t received = recv(_client, &bytes[done], count - done, 0);
            if (received <= 0) break;
            done += static_cast<std::size_t>(received);
        }
        bytes.resize(done);
        return bytes;
    }
    // Until Recover is called, the connection ignores everything that arrives, as if the network had lost it.
    // Returns false if the system does not allow this. Some systems only allow it to root.
    [[nodiscard]] bool FallSilent() {
        sock_filter dropAll{BPF_RET, 0, 0, 0};
        const sock_fprog program{1, &dropAll};
        return setsockopt(_client, SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program) == 0;
    }
    void Recover() {
        const int unused = 0;
        setsockopt(_client, SOL_SOCKET, SO_DETACH_FILTER, &unused, sizeof unused);
    }
    void Close() {
        if (_client >= 0) close(_client);
        _client = -1;
    }

  private:
    int _listener;
    int _client = -1;
    int _port = 0;
};

}  // namespace Velmora::Testing
