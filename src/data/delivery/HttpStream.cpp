#include "data/delivery/HttpStream.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/Text.h"
#include "data/delivery/DataText.h"

namespace Velmora::World {

namespace {

std::optional<std::int64_t> Number(std::string_view line, std::string_view name) {
    if (line.size() <= name.size() || line[name.size()] != ':' ||
        !EqualsIgnoreCase(line.substr(0, name.size()), name))
        return std::nullopt;
    return ParseNumber(line.substr(name.size() + 1));
}

}  // namespace

std::string_view HttpHead::StatusLine() const { return std::string_view(Text).substr(0, Text.find('\r')); }

int HttpHead::Status() const {
    const std::string_view line = StatusLine();
    const std::size_t start = std::min(line.find(' '), line.size() - 1) + 1;
    return static_cast<int>(ParseNumber(line.substr(start, line.find(' ', start) - start)).value_or(0));
}

std::optional<std::int64_t> HttpHead::First(std::string_view name) const {
    for (const std::string_view line : Split(Text, '\n'))
        if (const auto number = Number(line, name)) return number;
    return std::nullopt;
}

std::optional<std::int64_t> HttpHead::Last(std::string_view name) const {
    std::optional<std::int64_t> last;
    for (const std::string_view line : Split(Text, '\n'))
        if (const auto number = Number(line, name)) last = number;
    return last;
}

bool HttpHead::HasLine(std::string_view start) const {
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

HttpHead HttpStream::ReadHead() {
    constexpr std::size_t longest = 16384;
    HttpHead head;
    while (!head.Text.ends_with("\r\n\r\n")) {
        if (head.Text.size() == longest) throw IoException("no answer head");
        std::uint8_t byte;
        ReadFully({&byte, 1});
        head.Text += static_cast<char>(byte);
    }
    return head;
}

ByteBuffer HttpStream::ReadBody(std::int64_t length) {
    if (length < 0 || length > LargestBody) throw IoException(fmt::format("bad answer length {}", length));
    ByteBuffer body;
    // Grows with what really comes.
    for (std::size_t whole = static_cast<std::size_t>(length); body.size() < whole;) {
        const std::size_t old = body.size();
        body.resize(std::min(whole, old + std::max<std::size_t>(old, 65536)));
        ReadFully(std::span(body).subspan(old));
    }
    return body;
}

}  // namespace Velmora::World
