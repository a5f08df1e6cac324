/*
 * Serves files, packs and update replies over HTTP and TLS, with one thread that accepts
 * connections and one more for each connection. Publish prepares the lists, packs and delivery
 * network files in advance and swaps them in under _mutex, so that a request sees either the old
 * or the new set. In Serve, a request passes through Respond, then through the change function of
 * the test, then through the choice of a byte range, and last through Send. The change function
 * runs without the lock, so it may call methods of the server that take it.
 */
#include "standins/servers/DataServer.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <asio/read.hpp>
#include <asio/read_until.hpp>
#include <asio/write.hpp>

#include "base/Compression.h"
#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Numbers.h"
#include "base/Text.h"
#include "data/delivery/DataCdn.h"
#include "data/delivery/DataLink.h"
#include "data/store/PackIndex.h"
#include "data/store/ShortHash.h"

namespace Velmora::Demo {

using asio::ip::tcp;
using World::DataCdn;
using World::ShortHash;

namespace {

ByteBuffer BytesOf(std::string_view text) { return {text.begin(), text.end()}; }

// Makes one line of a list: path, size in bytes and short hash, separated by tabs. Manifest and
// pack lists share this form.
std::string LineOf(const std::string& path, const ByteBuffer& bytes) {
    return fmt::format("{}\t{}\t{}\n", path, bytes.size(), ShortHash(bytes));
}

// Turns "%2F" into "/". A % with fewer than two characters after it stays as it is, and a plus
// sign is not changed. If no hex digit follows the %, std::stoi throws, which ends the connection.
std::string PercentDecoded(std::string_view text) {
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i)
        if (text[i] == '%' && i + 2 < text.size()) {
            decoded += static_cast<char>(std::stoi(std::string(text.substr(i + 1, 2)), nullptr, 16));
            i += 2;
        } else {
            decoded += text[i];
        }
    return decoded;
}

// Opens the port for connections. If it is in use, the error names the address and the port, which the
// exception of asio does not.
tcp::acceptor ListenAt(asio::io_context& context, const std::string& address) try {
    return {context, {asio::ip::make_address(address), World::DataLink::Port}};
} catch (const asio::system_error& error) {
    throw IoException(fmt::format("The stand-in data server cannot listen on {}:{}: {}.", address,
                                  World::DataLink::Port, error.code().message()));
}

}  // namespace

std::string DataServer::UnusedAddress() {
    // Tells apart several servers in one process, while the process id tells apart processes.
    // Process 12345 gives 12345 / 250 % 250 + 1 = 50 as the second part and 95 as the third. Ids
    // that are 62500 apart share an address.
    static std::atomic<int> count = 0;
    const int process = getpid();
    return fmt::format("127.{}.{}.{}", process / 250 % 250 + 1, process % 250, ++count);
}

// Fields are initialised in the order of their declaration. _identity needs _tls and _address, and
// _listener comes last, because its thread uses the other fields at once.
DataServer::DataServer(std::string address)
    : _address(std::move(address)),
      _identity(SelfSigned::For(_tls.native_handle(), "Stand-in data server", ("IP:" + _address).c_str())),
      _acceptor(ListenAt(_context, _address)),
      _listener([this] { Listen(); }) {}

DataServer::~DataServer() {
    // Must be set before the connection below, because the listener tests it as soon as accept
    // returns.
    _isStopped = true;
    asio::error_code ignored;
    tcp::socket(_context).connect(_acceptor.local_endpoint(), ignored);  // wakes the listener
    // After this, no other thread changes _connections, so the loop below needs no lock.
    _listener.join();
    // Makes blocked reads and writes fail, so that the threads of the connections end. The
    // destructor of _connections then joins them while the fields they use still exist.
    for (Connection& connection : _connections)
        connection.Tls.next_layer().shutdown(tcp::socket::shutdown_both, ignored);
}

std::string DataServer::Pin() const { return ToBase64(Sha256(_identity.Key)); }

void DataServer::ChangeResponses(ResponseChange change) {
    std::scoped_lock lock(_mutex);
    _change = std::move(change);
}

std::vector<std::string> DataServer::TakeRequests() {
    std::scoped_lock lock(_mutex);
    // Takes and empties the list in one step under the lock, so no request is lost or returned
    // twice.
    return std::exchange(_requests, {});
}

std::vector<std::string> DataServer::TakeFullRequests() {
    std::scoped_lock lock(_mutex);
    return std::exchange(_fullRequests, {});
}

// Works without the lock until the new data is complete, so requests are still answered from the
// old data meanwhile.
void DataServer::Publish(FileMap files, std::string version, bool hasPacks) {
    FileMap served;
    const auto addToCdn = [&](const std::string& hash, std::int64_t size, const std::string& name,
                              const ByteBuffer& bytes) {
        served["/net/" + DataCdn::Key(hash, size, name)] = bytes;
    };
    std::string list;
    // Both maps are sorted, so the same files lead to the same order of packs and paths, and thus
    // to the same hashes.
    std::map<std::string, std::vector<std::string>> groups;
    for (const auto& [path, bytes] : files) {
        list += LineOf(path, bytes);
        addToCdn(ShortHash(bytes), static_cast<std::int64_t>(bytes.size()), path, bytes);
        if (const auto group = PackOf(path)) groups[*group].push_back(path);
    }
    std::string packs;
    for (auto& [group, paths] : groups) {
        // Without a gap, files of 3 and 5 bytes start at 0 and 3. With unsorted packs, the 5-byte
        // file comes first, and the other starts at 5 + 10 = 15.
        const std::size_t gap = HasUnsortedPacks ? 10 : 0;  // unused bytes after each file
        std::string packList = HasUnsortedPacks ? "#hash of a list\n" : "";
        for (const std::string& path : paths) packList += LineOf(path, files.at(path));
        // Comes after the list is written, so the list keeps its sorted order while pack and index
        // are reversed.
        if (HasUnsortedPacks) std::ranges::reverse(paths);
        ByteBuffer pack;
        World::PackIndexWriter index(paths.size(), 0);
        for (const std::string& path : paths) {
            const ByteBuffer& bytes = files.at(path);
            // The current size of the pack is the offset of the file, so this must come before its
            // bytes are appended.
            index.Add(
                {path, static_cast<std::int64_t>(pack.size()), static_cast<std::int64_t>(bytes.size())});
            pack.insert(pack.end(), bytes.begin(), bytes.end());
            pack.resize(pack.size() + gap);
        }
        const std::string hash = ShortHash(pack);
        const std::string listHash = ShortHash(BytesOf(packList));
        const auto size = static_cast<std::int64_t>(pack.size());
        // One line for each pack: name, size and hash of the pack, size of its index, then size
        // and hash of its list.
        packs += fmt::format("{}\t{}\t{}\t{}\t{}\t{}\n", group, size, hash, index.Bytes().size(),
                             packList.size(), listHash);
        addToCdn(hash, size, group + ".pak", pack);
        // The index is stored under the hash and size of its pack, whereas the list has a key of
        // its own hash and size.
        addToCdn(hash, size, group + ".idx", index.Bytes());
        addToCdn(listHash, static_cast<std::int64_t>(packList.size()), group + ".list", BytesOf(packList));
        // Moves the pack, so it must come after the last use of its bytes.
        served["/paks/" + group + ".pak"] = std::move(pack);
        served["/paks/" + group + ".idx"] = index.Bytes();
        served["/paks/" + group + ".list"] = BytesOf(packList);
    }
    // Without hasPacks, just this index is left out. The packs are still served at their own
    // paths.
    if (hasPacks) served["/paks/index.txt"] = BytesOf(packs);

    version += "-" + ShortHash(BytesOf(list));
    // From here on the fields are replaced together, so a manifest never has the version of one
    // set and the list of another.
    std::scoped_lock lock(_mutex);
    _files = std::move(files);
    _static = std::move(served);
    _list = fmt::format("#hash {}\n{}", version, list);
    _version = std::move(version);
}

void DataServer::Listen() {
    while (!_isStopped) {
        try {
            tcp::socket socket = _acceptor.accept();
            // Ends the loop when the connection came from the destructor.
            if (_isStopped) return;
            // Head and body are written separately. Without this, the second write could wait for
            // an acknowledgement of the first.
            socket.set_option(tcp::no_delay(true));
            // Erasing a connection joins its thread, which is short because IsDone is the last
            // thing the thread sets. While the server runs, just the listener touches this list,
            // so it needs no lock.
            std::erase_if(_connections,
                          [](const Connection& connection) { return connection.IsDone.load(); });
            // A std::list keeps its elements in place, so the reference that the thread captures
            // stays valid when others are added or erased.
            Connection& connection = _connections.emplace_back(std::move(socket), _tls);
            connection.Thread = std::jthread([this, &connection] {
                try {
                    connection.Tls.handshake(asio::ssl::stream_base::server);
                    Serve(connection.Tls);
                } catch (const std::exception&) {
                    // The device has closed the connection, or the test wants it to break.
                }
                asio::error_code ignored;
                connection.Tls.next_layer().shutdown(tcp::socket::shutdown_both, ignored);
                connection.IsDone = true;
            });
        } catch (const std::exception&) {
            // This connection failed. Wait for the next one.
        }
    }
}

void DataServer::Serve(Stream& stream) {
    for (std::string buffer; !_isStopped;) {
        Request request;
        // May read beyond the end of the head. The excess stays in the buffer, as the start of the
        // body or of the next request.
        const std::size_t headSize = asio::read_until(stream, asio::dynamic_buffer(buffer), "\r\n\r\n");
        const World::HttpHead head{buffer.substr(0, headSize)};
        buffer.erase(0, headSize);
        const auto length = static_cast<std::size_t>(head.FirstNumber("Content-Length").value_or(0));
        // Reads just what is missing: with a length of 100 and 30 bytes in the buffer, 70 more.
        if (buffer.size() < length)
            asio::read(stream, asio::dynamic_buffer(buffer), asio::transfer_exactly(length - buffer.size()));
        request.Head = head.Text;
        request.Body = buffer.substr(0, length);
        buffer.erase(0, length);
        const auto words = Split(head.StatusLine(), ' ');
        // A request line with fewer than two words makes `at` throw, which ends the connection.
        request.Method = words.at(0);
        request.Path = words.at(1);

        Response response = Respond(request);
        ApplyChange(request.Path, response);
        std::span<const std::uint8_t> body = response.Body;
        // The line break at the start makes it match only at the beginning of a header line.
        constexpr std::string_view range = "\r\nRange: bytes=";
        // Looks at the status after the change function has run, so a response that was changed to
        // an error keeps its status and whole body.
        if (const std::size_t rangeStart = request.Head.find(range);
            rangeStart != std::string::npos && response.Status == 200 && !response.IgnoresRange) {
            const std::size_t valueStart = rangeStart + range.size();
            const std::size_t valueEnd = request.Head.find('\r', valueStart);
            const auto ends =
                Split(std::string_view(request.Head).substr(valueStart, valueEnd - valueStart), '-');
            const auto from = static_cast<std::size_t>(ToNumber<std::int64_t>(ends.at(0)).value());
            // Both ends count: "10-19" asks for 19 - 10 + 1 = 10 bytes. An open range such as
            // "10-" goes to the end of the body. For a body of 15 bytes, both give the last 5 with
            // status 206, while a start at 15 gives 416 and no bytes.
            const auto to = static_cast<std::size_t>(ToNumber<std::int64_t>(ends.at(1)).value_or(INT64_MAX));
            response.Status = from < body.size() ? 206 : 416;
            body = body.subspan(std::min(from, body.size()));
            body = body.first(std::min(body.size(), to - from + 1));
        }
        // Returns at once if the buffer already holds another head. The head stays in the buffer,
        // so the next round of the loop answers it.
        if (response.WaitsForNext) asio::read_until(stream, asio::dynamic_buffer(buffer), "\r\n\r\n");
        Send(stream, response, body);
        constexpr const char* close = "Connection: close";
        // After a cut body the device still expects bytes, so the connection has to end. If CutAt
        // equals the size of the body, nothing is cut and the connection stays open.
        if (response.CutAt < body.size() || response.Headers.starts_with(close) ||
            head.HasLineStartingWith(close))
            return;
    }
}

void DataServer::Send(Stream& stream, const Response& response, std::span<const std::uint8_t> body) {
    // A replaced head is sent exactly as given, so it must bring its own empty line at the end.
    // The usual head states the full size even if CutAt stops the body earlier.
    const std::string head =
        !response.Head.empty()
            ? response.Head
            : fmt::format("HTTP/1.1 {} {}\r\nContent-Length: {}\r\n{}{}\r\n", response.Status,
                          response.Status < 300 ? "OK" : "Not here", body.size(),
                          response.IsGzip ? "Content-Encoding: gzip\r\n" : "", response.Headers);
    asio::write(stream, asio::buffer(head));
    for (body = body.first(std::min(body.size(), response.CutAt)); !body.empty();) {
        // A piece holds at most 100 ms of data: at 50 bytes per ms, 5000 bytes and then a pause of
        // 100 ms. At the default speed the limit of 65536 applies and the pause is 0. BytesPerMs
        // must be at least 1, because it also divides.
        const auto piece = body.first(
            std::min<std::size_t>({body.size(), 65536, static_cast<std::size_t>(100 * response.BytesPerMs)}));
        asio::write(stream, asio::buffer(piece.data(), piece.size()));
        _sent += static_cast<std::int64_t>(piece.size());
        std::this_thread::sleep_for(
            std::chrono::milliseconds(static_cast<std::int64_t>(piece.size()) / response.BytesPerMs));
        body = body.subspan(piece.size());
    }
}

void DataServer::ApplyChange(const std::string& path, Response& response) {
    ResponseChange change;
    {
        std::scoped_lock lock(_mutex);
        // Copies the function, so that it runs without the lock and ChangeResponses may replace it
        // meanwhile. What it throws ends the connection.
        change = _change;
    }
    if (change) change(path, response);
}

DataServer::Response DataServer::Respond(const Request& request) {
    std::unique_lock lock(_mutex);
    // For "GET /a HTTP/1.1" this is 3 + 1 + 2 = 6, where " HTTP/1.1" begins. The method and the
    // decoded path replace what comes before.
    const std::size_t rest = request.Method.size() + 1 + request.Path.size();  // of the head, after the path
    _fullRequests.push_back(fmt::format("{} {}{}{}", request.Method, PercentDecoded(request.Path),
                                        request.Head.substr(rest), request.Body));
    constexpr std::string_view report = "/perf?d=", manifest = "/manifest2?";
    if (request.Path.starts_with(report)) {
        _requests.push_back("/perf " + PercentDecoded(std::string_view(request.Path).substr(report.size())));
        return {200, BytesOf("ok")};
    }
    _requests.push_back(request.Path);
    // Manifest reads _version and _list without locking, so it relies on the lock that is held
    // here.
    if (request.Path.starts_with(manifest)) return Manifest(request.Path.substr(manifest.size()));
    if (request.Path == "/cdnbase" && HasCdn)
        return {200, BytesOf(fmt::format(" https://{}:{}/net/\n", _address, World::DataLink::Port))};
    if (request.Path == "/bundle") {
        // Bundle locks _mutex itself for each file, and a std::mutex must not be locked twice by
        // one thread.
        lock.unlock();
        return {200, Bundle(request.Body)};
    }
    if (request.Path == "/v2/hello") {
        lock.unlock();
        UpdateServer::Answer answer = Updates.AnswerHello(request.Body);
        return {200, std::move(answer.Body), false, std::move(answer.Headers)};
    }
    if (request.Path.starts_with("/v2/code?")) {
        if (const ByteBuffer* code = Updates.FindCode(request.Path)) return {200, *code};
        return {};
    }
    // Copies the bytes under the lock, so a later Publish does not affect a response that is being
    // sent.
    if (const auto found = _static.find(request.Path); found != _static.end()) return {200, found->second};
    return {};
}

DataServer::Response DataServer::Manifest(const std::string& query) {
    // The device already has this version, so it gets a short reply instead of the list.
    if (query.ends_with("&have=" + _version)) return {200, BytesOf("SAME")};
    return {200, Gzip(BytesOf(_list)), true};
}

ByteBuffer DataServer::Bundle(const std::string& paths) {
    ByteBuffer body;
    // Appends a number in little-endian order: grows the body by the size of its type, then writes
    // into the new bytes at the end.
    const auto put = [&body](auto value) {
        body.resize(body.size() + sizeof value);
        StoreLittle(body.data() + body.size() - sizeof value, value);
    };
    for (const std::string_view view : Split(paths, '\n')) {
        const std::string path(view);
        Response file;
        {
            std::scoped_lock lock(_mutex);
            if (const auto found = _files.find(path); found != _files.end()) file = {200, found->second};
        }
        // Runs outside the lock for the same reason as in Serve. A changed status other than 200
        // makes the file count as missing.
        ApplyChange(path, file);
        const bool isThere = file.Status == 200;
        put(static_cast<std::uint16_t>(path.size()));
        body.insert(body.end(), path.begin(), path.end());
        // Each entry is a 2-byte path length, the path, an 8-byte size and the bytes. Path "a"
        // with 3 bytes takes 2 + 1 + 8 + 3 = 14 bytes. A missing file has size -1 and no bytes,
        // which tells it apart from an empty one.
        put(isThere ? static_cast<std::int64_t>(file.Body.size()) : std::int64_t{-1});
        if (isThere) body.insert(body.end(), file.Body.begin(), file.Body.end());
    }
    return body;
}

}  // namespace Velmora::Demo
