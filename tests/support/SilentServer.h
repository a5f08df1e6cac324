// A local address that neither accepts a connection nor refuses one, like a server behind a broken network,
// until AcceptConnections is called.
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <stdexcept>

namespace Velmora::Testing {

class SilentServer {
  public:
    // Listens, but accepts nothing. After one connection, the queue of the listener is full, and the system
    // ignores all further attempts to connect. The object's own connections fill the queue.
    explicit SilentServer(const char* host = "127.0.0.1", int port = 0) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = inet_addr(host);
        address.sin_port = htons(static_cast<std::uint16_t>(port));
        socklen_t size = sizeof address;
        auto* const socketAddress = reinterpret_cast<sockaddr*>(&address);
        if (bind(_listener, socketAddress, size) != 0 || listen(_listener, 0) != 0 ||
            getsockname(_listener, socketAddress, &size) != 0)
            throw std::runtime_error("no port to listen on");
        _port = ntohs(address.sin_port);
        for (const int client : _clients) connect(client, socketAddress, size);
    }
    ~SilentServer() {
        close(_listener);
        for (const int client : _clients) close(client);
    }
    SilentServer(const SilentServer&) = delete;
    SilentServer& operator=(const SilentServer&) = delete;

    int Port() const { return _port; }
    // From now on, the system accepts connections, but nothing answers. Clients that are already trying to
    // connect succeed when the system tries again for them: after 1 s, 3 s, 7 s and so on.
    void AcceptConnections() { listen(_listener, 16); }

  private:
    static int NewClient() { return socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0); }

    int _listener = socket(AF_INET, SOCK_STREAM, 0);
    std::array<int, 3> _clients = {NewClient(), NewClient(), NewClient()};
    int _port;
};

}  // namespace Velmora::Testing
