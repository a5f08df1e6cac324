#include "data/delivery/DataCdn.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Text.h"
#include "data/delivery/DataLink.h"
#include "data/store/PackIndex.h"
#include "data/store/ShortHash.h"

namespace Velmora::World {

namespace {

struct State {
    std::mutex BaseMutex;
    std::optional<std::string> Base;  // no value until the data server has been asked
    std::atomic<int> Ok = 0, Misses = 0, FaultsInRow = 0, Faults = 0;
    std::atomic<bool> IsOff = false;
};

State& TheState() {
    static State& state = Forever<State>();
    return state;
}

bool IsAsciiLetterOrDigit(char16_t c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

// The parts of an https address. Authority is the host with its port, if the address contains one.
struct Address {
    std::string_view Authority, Path;
    std::string Host;
    int Port = 443;
};

std::optional<Address> ParseAddress(std::string_view text) {
    constexpr std::string_view scheme = "https://";
    const auto isPlain = [](char c) {
        return c > ' ' && c < 127 && c != '?' && c != '#' && c != '@' && c != '\\';
    };
    if (!EqualsIgnoreCase(text.substr(0, scheme.size()), scheme) || !std::ranges::all_of(text, isPlain))
        return std::nullopt;
    text.remove_prefix(scheme.size());
    const std::size_t slash = std::min(text.find('/'), text.size());
    Address address{text.substr(0, slash), text.substr(slash), {}};
    std::string_view host = address.Authority;
    if (const std::size_t colon = host.rfind(':'); colon != host.npos && host.find(']', colon) == host.npos) {
        const auto port = ToNumber<std::int64_t>(host.substr(colon + 1));
        if (!port || *port < 1 || *port > 65535) return std::nullopt;
        address.Port = static_cast<int>(*port);
        host = host.substr(0, colon);
    }
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    if (host.empty()) return std::nullopt;
    address.Host = host;
    return address;
}

HttpStream Connect(const Address& address, const std::stop_token& stop) {
    std::optional<NetStream> stream;
    try {
        stream =
            NetStream::Connect(address.Host, address.Port, {8000, DataCdn::StallMs, DataCdn::StallMs}, stop);
    } catch (const TimeoutException&) {
        throw IoException("no connection in 8 s");
    }
    stream->StartTls(address.Host);
    return HttpStream(std::move(*stream));
}

// The log must have this exact text if a connection ends too early.
constexpr HttpLimits HeadLimits{.Closed = "closed"};

std::string RequestHead(const Address& address, std::string_view moreHeaders) {
    return fmt::format(
        "GET {} HTTP/1.1\r\nHost: {}\r\nUser-Agent: VMZ\r\nAccept-Encoding: identity\r\n{}\r\n", address.Path,
        address.Authority, moreHeaders);
}

// Reads a body of this size and passes it to `use`. Throws an IoException if the CDN is too slow, or if
// the body ends too early.
void Receive(HttpStream& stream, std::int64_t size, const HttpStream::UsePiece& use) {
    const std::int64_t start = Clock::Milliseconds();
    std::int64_t done = 0;  // received bytes
    const std::int64_t missing = stream.ReadPieces(size, [&](auto piece) {
        use(piece);
        done += static_cast<std::int64_t>(piece.size());
        const std::int64_t elapsed = Clock::Milliseconds() - start;
        if (elapsed > DataCdn::SlowAfterSec * 1000 && done * 1000 / elapsed < DataCdn::SlowBytesPerSec)
            throw IoException(fmt::format("slow ({} KB/s)", done / elapsed));
    });
    if (missing > 0) throw IoException(fmt::format("cut short, {} bytes missing", missing));
}

// Asks the data server for the address of the CDN. Returns nothing if connecting takes too long or if the
// server does not know an address, and an empty text if the address is invalid. Throws an exception after any
// other fault, for example if the server does not reply.
std::optional<std::string> AskForBase(const std::string& host, const std::stop_token& stop) {
    std::optional<NetStream> connection;
    try {
        connection = NetStream::Connect(host, DataLink::Port, {6000, 6000, 6000}, stop);
    } catch (const TimeoutException&) {
        return std::nullopt;
    }
    connection->StartTls(host, DataLink::Check);
    HttpStream stream(std::move(*connection));
    stream.Send(fmt::format("GET /cdnbase HTTP/1.1\r\nHost: {}\r\nConnection: close\r\n\r\n", host));
    const HttpHead head = stream.ReadHead(HeadLimits);
    const std::int64_t length = head.FirstNumber("Content-Length").value_or(-1);
    if (!head.IsOk() || length < 1 || length > 300) return std::nullopt;
    std::string text;
    stream.ReadPieces(length, [&text](auto piece) { text.append(piece.begin(), piece.end()); });
    return DataCdn::Clean(text);
}

}  // namespace

std::string DataCdn::Base(const std::string& host, const std::stop_token& stop) {
    State& state = TheState();
    std::scoped_lock lock(state.BaseMutex);
    if (state.Base) return *state.Base;
    state.Base = "";
    if (host.empty()) return "";
    try {
        const auto base = AskForBase(host, stop);
        if (!base) return "";
        state.Base = *base;
    } catch (const std::exception& error) {
        Log::Warning(fmt::format("cdn: not asked ({}) - our server", error.what()));
    }
    Log::Info(state.Base->empty() ? "cdn: none (our server)" : "cdn: " + *state.Base);
    return *state.Base;
}

std::string DataCdn::Clean(std::string_view text) {
    text = Trim(text);
    while (text.ends_with('/')) text.remove_suffix(1);
    return text.size() <= 200 && ParseAddress(text) ? std::string(text) : "";
}

bool DataCdn::Usable(const std::string& host, const std::stop_token& stop) {
    return !TheState().IsOff && !Base(host, stop).empty();
}

std::string DataCdn::Key(std::string_view hash, std::int64_t size, std::string_view path) {
    std::string name;
    for (const char16_t c : ToUtf16(path.substr(path.rfind('/') + 1)))
        name += IsAsciiLetterOrDigit(c) || c == '.' || c == '_' || c == '-' ? static_cast<char>(c) : '_';
    return fmt::format("ph/{}-{}/{}", ToLower(hash), size, name.empty() ? "file" : name);
}

std::string DataCdn::HashOf(std::span<const std::uint8_t> bytes) { return ShortHash(bytes); }

// ---- Faults

void DataCdn::Good() {
    TheState().FaultsInRow = 0;
    ++TheState().Ok;
}

void DataCdn::Bad(std::string_view what, std::string_view why) {
    State& state = TheState();
    const int inRow = ++state.FaultsInRow;
    const int all = ++state.Faults;
    Log::Warning(
        fmt::format("cdn: {}: {} - from our server (faults {} in a row, {} in all)", what, why, inRow, all));
    if ((inRow >= MaxFailRow || all >= MaxFailAll) && !state.IsOff.exchange(true))
        Log::Warning("cdn: off for this run - everything from our server");
}

std::string DataCdn::Summary() {
    State& state = TheState();
    {
        std::scoped_lock lock(state.BaseMutex);
        if (!state.Base || state.Base->empty()) return "";
    }
    return fmt::format("cdn {} ok, {} not there, {} faults{}", state.Ok.load(), state.Misses.load(),
                       state.Faults.load(), state.IsOff ? ", off" : "");
}

// ---- Small files

DataCdn::Line::Response DataCdn::Line::Get(const std::string& key, std::int64_t size) {
    Request("", key, size);
    return ReadResponse().value();
}

std::size_t DataCdn::Line::MostRequests() const {
    // The first request of a connection is sent alone. If it fails, this cannot be due to other requests.
    return _connection && _connection->HasResponded ? _mostRequests : 1;
}

bool DataCdn::Line::HasRoom() const {
    // Larger files keep the connection busy without further requests. If more files were requested, other
    // connections could not take them over, and the CDN would have to send more again if this one breaks.
    constexpr std::int64_t mostBytes = 512 << 10;
    std::int64_t bytes = 0;
    for (const File& file : _files) bytes += file.Size;
    return _files.size() < MostRequests() && bytes < mostBytes;
}

void DataCdn::Line::Request(std::string path, std::string key, std::int64_t size) {
    _files.push_back({std::move(path), std::move(key), size});
}

std::optional<DataCdn::Line::Response> DataCdn::Line::ReadResponse() {
    if (_files.empty()) return std::nullopt;
    Response response;
    while (Usable(_host, _stop)) {
        try {
            response = TryToReadResponse();
            break;
        } catch (const std::exception& error) {
            const auto broken = std::exchange(_connection, std::nullopt);
            // This may not be a fault: a server may close a connection at any time after a response, and some
            // do so because they have received further requests. So repeat this request alone, and send fewer
            // ahead from now on. Send none ahead if the CDN fell silent and has never responded to such a
            // request: it may ignore them, and each further try would take 15 s.
            if (broken && broken->HasResponded) {
                const bool isSilent = dynamic_cast<const TimeoutException*>(&error) != nullptr;
                if (broken->Sent > 1) _mostRequests = isSilent && !_answersAhead ? 1 : _mostRequests / 2;
                continue;
            }
            Bad(_files.front().Key, error.what());
            response.Result = Fault;
            break;
        }
    }
    response.Path = std::move(_files.front().Path);
    _files.pop_front();
    return response;
}

DataCdn::Line::Response DataCdn::Line::TryToReadResponse() {
    const std::string base = Base(_host);
    if (!_connection) _connection = Connection{Connect(ParseAddress(base).value(), _stop)};
    HttpStream& stream = _connection->Stream;
    for (std::size_t& sent = _connection->Sent; sent < std::min(_files.size(), MostRequests()); ++sent) {
        const std::string url = base + "/" + _files[sent].Key;
        stream.Send(RequestHead(ParseAddress(url).value(), "Connection: keep-alive\r\n"));
        _files[sent].IsSentAhead = sent > 0;
    }
    const std::int64_t size = _files.front().Size;
    const HttpHead head = stream.ReadHead(HeadLimits);
    const std::int64_t length = head.FirstNumber("Content-Length").value_or(-1);
    bool closes = head.HasLineStartingWith("Connection: close");

    Response response;
    if (head.Status() == 404) {
        constexpr std::int64_t maxSkippedBody = 65536;
        if (length >= 0 && length <= maxSkippedBody) {
            Receive(stream, length, [](auto) {});
        } else {
            closes = true;
            // The responses to further requests are lost. The CDN may lack many files, so send fewer ahead.
            if (_connection->Sent > 1) _mostRequests /= 2;
        }
        ++TheState().Misses;
    } else {
        if (head.Status() != 200) throw IoException(fmt::format("HTTP {}", head.Status()));
        if (length != size) throw IoException(fmt::format("length {}, wanted {}", length, size));
        Receive(stream, size,
                [&](auto piece) { response.Bytes.insert(response.Bytes.end(), piece.begin(), piece.end()); });
        response.Result = Ok;
    }
    --_connection->Sent;
    _connection->HasResponded = true;
    _answersAhead |= _files.front().IsSentAhead;
    if (closes) _connection.reset();
    return response;
}

std::optional<ByteBuffer> DataCdn::GetSmall(const std::string& host, const std::string& key,
                                            std::int64_t size, const std::stop_token& stop) {
    constexpr std::int64_t largest = 64 << 20;
    if (size < 0 || size > largest || !Usable(host, stop)) return std::nullopt;
    Line::Response response = Line(host, stop).Get(key, size);
    if (response.Result != Ok) return std::nullopt;
    return std::move(response.Bytes);
}

// ---- Big files

DataCdn::Outcome DataCdn::Fetch(const std::string& host, const std::string& key, std::int64_t size,
                                const std::string& file, const std::function<void(std::int64_t)>& onBytes,
                                const std::stop_token& stop) try {
    if (!Usable(host, stop)) return Miss;
    std::int64_t have = std::max<std::int64_t>(0, Files::Size(file));
    if (have == size) return Ok;
    if (have > size) {
        Files::Delete(file);
        have = 0;
    }
    const std::string url = Base(host) + "/" + key;
    const Address address = ParseAddress(url).value();
    HttpStream stream = Connect(address, stop);
    const std::string range = have > 0 ? fmt::format("Range: bytes={}-\r\n", have) : "";
    stream.Send(RequestHead(address, range + "Connection: close\r\n"));
    const HttpHead head = stream.ReadHead(HeadLimits);
    if (head.Status() == 404) {
        ++TheState().Misses;
        return Miss;
    }
    if (head.Status() != (have > 0 ? 206 : 200)) throw IoException(fmt::format("HTTP {}", head.Status()));
    if (const std::int64_t length = head.FirstNumber("Content-Length").value_or(-1); length != size - have)
        throw IoException(fmt::format("length {}, wanted {}", length, size - have));

    FileHandle target(file, FileHandle::Mode::Append);
    Receive(stream, size - have, [&](auto piece) {
        target.Write(piece);
        if (onBytes) onBytes(static_cast<std::int64_t>(piece.size()));
    });
    return Ok;
} catch (const std::exception& error) {
    Bad(key, error.what());
    return Fault;
}

bool DataCdn::IdxMatches(std::span<const std::uint8_t> index, std::string_view list,
                         std::int64_t packSize) try {
    PackIndexReader reader(index);
    if (reader.Dead() != 0) return false;
    std::int64_t position = 0;
    std::int32_t count = 0;
    for (const std::string_view line : Split(list, '\n')) {
        if (line.empty()) continue;
        const auto fields = Split(line, '\t');
        const auto size = fields.size() < 3 ? std::nullopt : ToNumber<std::int64_t>(fields[1]);
        if (!size || ++count > reader.Count()) return false;
        const PackIndexEntry entry = reader.Next();
        if (entry.Path != fields[0] || entry.Offset != position || entry.Size != *size || *size < 0 ||
            *size > packSize - position)
            return false;
        position += *size;
    }
    return count == reader.Count() && position == packSize && reader.AtEnd();
} catch (const std::exception&) {
    return false;
}

}  // namespace Velmora::World
