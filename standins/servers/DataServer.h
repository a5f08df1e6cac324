// Stands in for the data server and the content delivery network: serves made-up game data over TLS, and
// fails on demand.
#pragma once

#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/ssl.hpp>
#include <atomic>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "base/Bytes.h"
#include "standins/servers/SelfSigned.h"
#include "standins/servers/UpdateServer.h"

namespace Velmora::Demo {

class DataServer {
  public:
    using FileMap = std::map<std::string, ByteBuffer>;

    // Listens on that address of this machine, on the port that data servers have.
    explicit DataServer(std::string address);
    // On an address that no other has, in whatever process.
    DataServer() : DataServer(UnusedAddress()) {}
    ~DataServer();

    // What devices get from now on; other files make another version, whatever its name. Whole packs are made
    // of it, too, unless there are to be none.
    void Publish(FileMap files, std::string version, bool hasPacks = true);
    // Whether the content delivery network has all of it as well. Devices must trust the certificate for
    // that.
    std::atomic<bool> HasCdn = false;

    struct Response {
        int Status = 404;
        ByteBuffer Body;
        bool IsGzip = false;
        std::string Headers;            // further ones, with their line ends
        std::string Head;               // sent as it is, in place of the right one
        std::size_t CutAt = SIZE_MAX;   // the connection ends after so many bytes of the body
        std::int64_t BytesPerMs = 1e9;  // how fast the body goes
    };
    // May change every response before it is sent, or throw to end the connection. The path is the request's;
    // for each file in a bundle it is the file's, and the status says whether the server has it.
    using ResponseChange = std::function<void(const std::string& path, Response& response)>;
    void ChangeResponses(ResponseChange change);

    // Answers apps that start.
    UpdateServer Updates;

    const std::string& Address() const { return _address; }
    std::string Pin() const;
    const std::string& Certificate() const { return _identity.Certificate; }

    // The paths asked for since the last call, reports decoded as "/perf " and their text.
    std::vector<std::string> TakeRequests();
    // Bytes of all answers since the last call, without their heads.
    std::int64_t TakeSent() { return _sent.exchange(0); }

  private:
    static std::string UnusedAddress();

    using Stream = asio::ssl::stream<asio::ip::tcp::socket>;
    struct Request {
        std::string Method, Path, Head, Body;
    };
    struct Connection {
        explicit Connection(asio::ip::tcp::socket socket, asio::ssl::context& tls)
            : Tls(std::move(socket), tls) {}
        Stream Tls;
        std::atomic<bool> IsDone = false;
        std::jthread Thread;
    };

    void Listen();
    void Serve(Stream& stream);
    Response Respond(const Request& request);
    Response Manifest(const std::string& query);
    ByteBuffer Bundle(const std::string& paths);
    void ChangeResponse(const std::string& path, Response& response);
    void Send(Stream& stream, const Response& response, std::span<const std::uint8_t> body);

    const std::string _address;
    asio::io_context _context;
    asio::ssl::context _tls{asio::ssl::context::tls_server};
    const SelfSigned _identity;

    std::mutex _gate;  // for the content, the fault and the requests
    FileMap _files;
    FileMap _static;  // packs and objects by request path
    std::string _version, _list;
    ResponseChange _change;
    std::vector<std::string> _requests;

    std::atomic<std::int64_t> _sent = 0;

    asio::ip::tcp::acceptor _acceptor;
    std::atomic<bool> _isStopped = false;
    std::list<Connection> _connections;
    std::thread _listener;
};

}  // namespace Velmora::Demo
