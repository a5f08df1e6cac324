// Stands in for the data server and the content delivery network. Serves made-up game data over TLS, and can
// be told to send wrong or broken responses.
#pragma once

#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/ssl.hpp>
#include <atomic>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/Bytes.h"
#include "data/store/PathRules.h"
#include "standins/servers/SelfSigned.h"
#include "standins/servers/UpdateServer.h"

namespace Velmora::Demo {

class DataServer {
  public:
    using FileMap = std::map<std::string, ByteBuffer>;

    // Listens on this address of the computer, such as "127.0.0.2", and on the port of the data server.
    explicit DataServer(std::string address);
    // Listens on an address of its own, which depends on the id of this process, so that tests can run at the
    // same time.
    DataServer() : DataServer(UnusedAddress()) {}
    ~DataServer();

    // Replaces the files that the server offers, both separately and, if hasPacks is set, as whole packs. The
    // version that devices see also depends on the files, so it changes with them even if `version` is the
    // same.
    void Publish(FileMap files, std::string version, bool hasPacks = true);
    // Returns the name of the pack that contains a file, or nothing if it is in no pack. Set it before
    // Publish, for packs that only newer versions of the app know.
    std::function<std::optional<std::string>(std::string_view path)> PackOf = World::PackGroup;
    // Whether the packs have their files in reverse order, with unused bytes after each, and a line "#hash"
    // in their lists. Set it before Publish. Devices accept their indices only from the data server itself.
    bool HasUnsortedPacks = false;
    // Whether the server also acts as a content delivery network with all files. Devices use it only if they
    // trust the Certificate.
    std::atomic<bool> HasCdn = false;

    struct Response {
        int Status = 404;
        ByteBuffer Body;
        bool IsGzip = false;
        // Additional headers, each with its line end. If the first one is "Connection: close", the server
        // closes the connection after the response.
        std::string Headers;
        std::string Head;               // replaces the whole head unless it is empty
        bool IgnoresRange = false;      // sends the whole body even if only a part was requested
        std::size_t CutAt = SIZE_MAX;   // closes the connection after this many bytes of the body
        std::int64_t BytesPerMs = 1e9;  // how fast the body is sent
        // Sends the response only after the next request has arrived over the same connection.
        bool WaitsForNext = false;
    };
    using ResponseChange = std::function<void(const std::string& path, Response& response)>;
    // Sets a function that may change each response before it is sent, or throw an exception to close the
    // connection. `path` is the path of the request. The function is also called for each file in a
    // response to "/bundle", with the path of the file; the status is 404 if the server does not have it.
    void ChangeResponses(ResponseChange change);

    // Replies to the update check of apps that start.
    UpdateServer Updates;

    const std::string& Address() const { return _address; }
    // The value of Settings::DataServerPin with which apps accept this server.
    std::string Pin() const;
    // In PEM form.
    const std::string& Certificate() const { return _identity.Certificate; }

    // Returns the paths that were requested since the last call. A report is returned as "/perf " and its
    // text.
    std::vector<std::string> TakeRequests();
    // Returns the complete requests since the last call, with their headers and bodies. Their paths are
    // decoded.
    std::vector<std::string> TakeFullRequests();
    // Returns how many bytes of response bodies were sent since the last call.
    std::int64_t TakeSentBytes() { return _sent.exchange(0); }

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

    // Accepts connections, and starts a thread for each.
    void Listen();
    // Replies to all requests of one connection.
    void Serve(Stream& stream);
    Response Respond(const Request& request);
    Response Manifest(const std::string& query);
    ByteBuffer Bundle(const std::string& paths);
    // Applies the function that ChangeResponses has set.
    void ApplyChange(const std::string& path, Response& response);
    void Send(Stream& stream, const Response& response, std::span<const std::uint8_t> body);

    const std::string _address;
    asio::io_context _context;
    asio::ssl::context _tls{asio::ssl::context::tls_server};
    const SelfSigned _identity;

    std::mutex _mutex;  // guards the fields up to _fullRequests
    FileMap _files;
    FileMap _static;  // packs and files of the content delivery network, by the path of their request
    std::string _version, _list;
    ResponseChange _change;
    std::vector<std::string> _requests, _fullRequests;

    std::atomic<std::int64_t> _sent = 0;

    asio::ip::tcp::acceptor _acceptor;
    std::atomic<bool> _isStopped = false;
    std::list<Connection> _connections;
    std::thread _listener;
};

}  // namespace Velmora::Demo
