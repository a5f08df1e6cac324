// A server on loopback that says exactly the bytes it is told, to a peer that expects a protocol.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <stdexcept>
#include <string>

#include "base/Bytes.h"

namespace Velmora::Testing {

class RawServer {
  public:
    RawServer() : _listener(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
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
    void Accept() {
        Close();
        _peer = accept(_listener, nullptr, nullptr);
    }
    void Send(const ByteBuffer& bytes) { (void)!::send(_peer, bytes.data(), bytes.size(), MSG_NOSIGNAL); }
    // Exactly so many bytes, fewer when the peer ends.
    ByteBuffer Receive(std::size_t count) {
        ByteBuffer bytes(count);
        std::size_t done = 0;
        while (done < count) {
            const ssize_t got = recv(_peer, &bytes[done], count - done, 0);
            if (got <= 0) break;
            done += static_cast<std::size_t>(got);
        }
        bytes.resize(done);
        return bytes;
    }
    void Close() {
        if (_peer >= 0) close(_peer);
        _peer = -1;
    }

  private:
    int _listener;
    int _peer = -1;
    int _port = 0;
};

}  // namespace Velmora::Testing
