/*
 * Writes HTTP requests to a connection and takes the responses apart. A caller sends a request,
 * reads the head, looks up numbers such as the body length in it, and then reads the body, in this
 * order, because both parts come from the same stream. The reading methods all rely on Read, where
 * 0 bytes mean that the connection has ended. ReadFully, ReadHead and ReadBody turn this into an
 * exception, while ReadPieces returns the number of missing bytes.
 */
#include "data/delivery/HttpStream.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/Numbers.h"
#include "base/Text.h"

namespace Velmora::World {

namespace {

// The value of a header line, if the header has this name and its value is a number.
std::optional<std::int64_t> NumberOf(std::string_view line, std::string_view name) {
    // The length check comes first, so that the index stays inside the line.
    if (line.size() <= name.size() || line[name.size()] != ':' ||
        !EqualsIgnoreCase(line.substr(0, name.size()), name))
        return std::nullopt;
    // The line still ends with \r, which ToNumber skips as white space.
    return ToNumber<std::int64_t>(line.substr(name.size() + 1));
}

}  // namespace

std::string_view HttpHead::StatusLine() const { return std::string_view(Text).substr(0, Text.find('\r')); }

int HttpHead::Status() const {
    const std::string_view line = StatusLine();
    // In "HTTP/1.1 404 Not Found", the code starts at 9 and ends before 12. Without a space, start
    // is the end of the line. For an empty line, size() - 1 wraps around and adding 1 gives 0.
    const std::size_t start = std::min(line.find(' '), line.size() - 1) + 1;
    return ToNumber<int>(line.substr(start, line.find(' ', start) - start)).value_or(0);
}

std::optional<std::int64_t> HttpHead::FirstNumber(std::string_view name) const {
    for (const std::string_view line : Split(Text, '\n'))
        if (const auto number = NumberOf(line, name)) return number;
    return std::nullopt;
}

std::optional<std::int64_t> HttpHead::LastNumber(std::string_view name) const {
    std::optional<std::int64_t> last;
    for (const std::string_view line : Split(Text, '\n'))
        if (const auto number = NumberOf(line, name)) last = number;
    return last;
}

bool HttpHead::HasLineStartingWith(std::string_view start) const {
    return std::ranges::any_of(Split(Text, '\n'), [start](std::string_view line) {
        return EqualsIgnoreCase(line.substr(0, start.size()), start);
    });
}

void HttpStream::Send(std::string_view head, std::span<const std::uint8_t> body) {
    ByteBuffer request(head.begin(), head.end());
    request.insert(request.end(), body.begin(), body.end());
    _stream.Write(request);
}

void HttpStream::ReadFully(std::span<std::uint8_t> into) {
    while (!into.empty()) {
        const std::size_t count = Read(into);
        if (count == 0) throw ClosedException();
        into = into.subspan(count);
    }
}

HttpHead HttpStream::ReadHead(const HttpLimits& limits) {
    HttpHead head;
    std::size_t completeLines = 0, lineStart = 0;
    for (std::uint8_t byte;;) {
        // Reads single bytes, so that no byte of the body is taken from the stream.
        if (Read({&byte, 1}) == 0) throw IoException(limits.Closed);
        head.Text += static_cast<char>(byte);
        if (head.Text.ends_with("\r\n")) {
            // Only a line break since lineStart: this is the empty line that ends the head.
            if (head.Text.size() - lineStart == 2) return head;
            if (++completeLines > limits.Lines) throw IoException(limits.HeadTooLong);
            lineStart = head.Text.size();
        }
        if (head.Text.size() > limits.HeadBytes) throw IoException(limits.HeadTooLong);
        if (head.Text.size() - lineStart > limits.LineBytes) throw IoException(limits.LineTooLong);
    }
}

// Reuses one buffer, so `use` must copy what it wants to keep. If only 60 of 100 bytes arrive, the
// result is 40.
std::int64_t HttpStream::ReadPieces(std::int64_t length, const UsePiece& use) {
    ByteBuffer piece(static_cast<std::size_t>(std::min<std::int64_t>(length, 65536)));
    while (length > 0) {
        const auto most = static_cast<std::size_t>(std::min<std::int64_t>(length, 65536));
        const std::size_t count = Read(std::span(piece).first(most));
        if (count == 0) break;
        use(std::span(piece).first(count));
        length -= static_cast<std::int64_t>(count);
    }
    return length;
}

ByteBuffer HttpStream::ReadBody(std::int64_t length) {
    if (length < 0 || length > LargestBody) throw IoException(fmt::format("bad answer length {}", length));
    // Do not reserve memory for `length` bytes, because the server may promise more than it sends.
    ByteBuffer body;
    if (ReadPieces(length, [&body](auto piece) { body.insert(body.end(), piece.begin(), piece.end()); }) > 0)
        throw ClosedException();
    return body;
}

}  // namespace Velmora::World
