// HTTP/1.1 as the data servers speak it: one answer after the other, each body of a stated length.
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

struct HttpHead {
    std::string Text;

    std::string_view StatusLine() const;
    int Status() const;  // 0 when it is no number
    bool IsOk() const { return Text.starts_with("HTTP/1.1 200"); }
    // The header's whole number; of several the first or the last that is one.
    std::optional<std::int64_t> FirstNumber(std::string_view name) const;
    std::optional<std::int64_t> LastNumber(std::string_view name) const;
    // Whether a line begins so, in whatever letter case.
    bool HasLineStartingWith(std::string_view start) const;
};

// How long an answer's head may be, and what is said of one that is longer or ends too early.
struct HttpLimits {
    std::size_t HeadBytes = 16384, Lines = 16384, LineBytes = 16384;
    const char *HeadTooLong = "no answer head", *LineTooLong = HeadTooLong, *Closed = "server closed";
};

// Every failure is an IoException.
class HttpStream {
  public:
    explicit HttpStream(NetStream stream) : _stream(std::move(stream)) {}

    // The connection ended too early.
    class ClosedException : public IoException {
      public:
        ClosedException() : IoException("server closed") {}
    };

    void Send(std::string_view head, std::span<const std::uint8_t> body = {});
    HttpHead ReadHead(const HttpLimits& limits = {});
    // At least one byte; 0 at the end of the connection.
    std::size_t Read(std::span<std::uint8_t> into) { return _stream.Read(into); }
    void ReadFully(std::span<std::uint8_t> into);
    // Hands on so many bytes as they come. Gives the count of those that are missing where the connection
    // ends.
    using Take = std::function<void(std::span<const std::uint8_t> piece)>;
    std::int64_t ReadPieces(std::int64_t length, const Take& take);
    // A whole body; refuses a length that nobody should hold in memory.
    ByteBuffer ReadBody(std::int64_t length);

    static constexpr std::int64_t LargestBody = 256 << 20;

  private:
    NetStream _stream;
};

}  // namespace Velmora::World
