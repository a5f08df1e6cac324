// A small HTTP/1.1 client for the data server and the content delivery network.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/Bytes.h"
#include "base/Errors.h"
#include "base/NetStream.h"

namespace Velmora::World {

// The head of an HTTP message: the status line (or request line) and the headers.
struct HttpHead {
    std::string Text;

    std::string_view StatusLine() const;
    // The status code, or 0 if there is none.
    int Status() const;
    bool IsOk() const { return Text.starts_with("HTTP/1.1 200"); }
    // The value of the first header with this name whose value is a whole number.
    std::optional<std::int64_t> FirstNumber(std::string_view name) const;
    // The value of the last header with this name whose value is a whole number.
    std::optional<std::int64_t> LastNumber(std::string_view name) const;
    // Ignores the letter case.
    bool HasLineStartingWith(std::string_view start) const;
};

// How large the head of a response may be, and the error texts for one that is too large or incomplete.
struct HttpLimits {
    std::size_t HeadBytes = 16384, Lines = 16384, LineBytes = 16384;
    const char *HeadTooLong = "no answer head", *LineTooLong = HeadTooLong, *Closed = "server closed";
};

// Sends requests and reads their responses over one connection. All errors are IoExceptions.
class HttpStream {
  public:
    explicit HttpStream(NetStream stream) : _stream(std::move(stream)) {}

    // Thrown by ReadFully and ReadBody if the connection ends too early.
    class ClosedException : public IoException {
      public:
        ClosedException() : IoException("server closed") {}
    };

    // `head` is the complete head of the request, with the empty line at its end.
    void Send(std::string_view head, std::span<const std::uint8_t> body = {});
    // Reads the head of the next response. Read its body afterwards.
    HttpHead ReadHead(const HttpLimits& limits = {});
    // Waits for at least one byte, and returns the number of bytes read: 0 if the connection has ended.
    std::size_t Read(std::span<std::uint8_t> into) { return _stream.Read(into); }
    // Fills `into`. Throws a ClosedException if the connection ends before that.
    void ReadFully(std::span<std::uint8_t> into);
    using UsePiece = std::function<void(std::span<const std::uint8_t> piece)>;
    // Passes the next `length` bytes to `use`, piece by piece as they arrive. Returns how many bytes are
    // missing because the connection has ended.
    std::int64_t ReadPieces(std::int64_t length, const UsePiece& use);
    // Reads a whole body into main memory. Throws an IoException if it is longer than LargestBody.
    ByteBuffer ReadBody(std::int64_t length);

    static constexpr std::int64_t LargestBody = 256 << 20;

  private:
    NetStream _stream;
};

}  // namespace Velmora::World
