/*
 * Builds the start check's request as JSON, sends it over an HTTP/1.1 stream and splits what comes
 * back into status, headers and body. SendRequest writes the whole request, lets ReadHead consume
 * the head, and only then collects the body until the connection ends. Broken or oversized
 * responses throw an IoException, while the text helpers report bad input by returning false or
 * nothing. No function keeps state between calls.
 */
#include "boot/update/V2Core.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <ranges>

#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Numbers.h"
#include "base/Random.h"
#include "base/Text.h"

namespace Velmora::Boot::V2Core {

// ---- Files and texts

void WriteAtomic(const std::string& path, std::span<const std::uint8_t> bytes) {
    Files::CreateFolders(Files::Parent(path));
    Files::Replace(path, bytes);
}

void WriteAtomic(const std::string& path, std::string_view text) {
    WriteAtomic(path, std::span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size()));
}

std::string RandomHex(std::size_t bytes) {
    // The size counts bytes, not digits: 8 random bytes give a text of 16 digits, which is as long
    // as a code id.
    ByteBuffer random(bytes);
    Random::Secure(random);
    return ToHex(random);
}

bool IsHex(std::string_view text, std::size_t min, std::size_t max) {
    // Capital digits fail, so "AB" is refused where "ab" passes. An empty text passes only if min
    // is 0.
    return text.size() >= min && text.size() <= max &&
           text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

bool IsCodeId(std::string_view text) { return IsHex(text, 16, 16); }

std::string JsonString(std::string_view text) {
    std::string quoted = "\"";
    for (const char c : text)
        if (static_cast<unsigned char>(c) < 32)
            quoted += fmt::format("\\u{:04x}", c);
        else if (c == '"' || c == '\\')
            quoted += {'\\', c};
        else
            quoted += c;
    return quoted + '"';
}

std::optional<Utc> ParseTime(std::string_view text) {
    constexpr std::string_view pattern = "dddd-dd-ddTdd:dd:ddZ";  // d is any digit
    const auto fits = [](char c, char wanted) { return wanted == 'd' ? c >= '0' && c <= '9' : c == wanted; };
    // This also compares the lengths, so from here on each offset is inside the text and each
    // number consists of digits. That is why number() can ignore the result of from_chars.
    if (!std::ranges::equal(text, pattern, fits)) return std::nullopt;
    const auto number = [text](std::size_t offset, std::size_t digits) {
        int value = 0;
        std::from_chars(&text[offset], &text[offset] + digits, value);
        return value;
    };
    using namespace std::chrono;
    const year_month_day date{year(number(0, 4)), month(static_cast<unsigned>(number(5, 2))),
                              day(static_cast<unsigned>(number(8, 2)))};
    const int hour = number(11, 2);
    const int minute = number(14, 2);
    const int second = number(17, 2);
    // date.ok() refuses days such as February 30, but it accepts the year 0, which needs its own
    // test. A leap second, written as 60, is refused.
    if (!date.ok() || number(0, 4) < 1 || hour > 23 || minute > 59 || second > 59) return std::nullopt;
    return sys_days(date) + hours(hour) + minutes(minute) + seconds(second);
}

// ---- The request

std::string HelloJson(const Hello& hello) {
    // The view is lazy: the ids are quoted only while fmt::join runs below, so hello must still
    // exist then. An empty list gives "bad":[].
    const auto failed = hello.FailedCodes | std::views::take(32) | std::views::transform(JsonString);
    return fmt::format(
        R"({{"v":1,"p":{},"b":{},"vn":{},"code":{},"prev":{},"bad":[{}],"data":{},"dv":{},"dev":{},"n":{},"ix":{}}})",
        JsonString(hello.Platform), hello.Build, JsonString(hello.VersionName), JsonString(hello.CurrentCode),
        JsonString(hello.PreviousCode), fmt::join(failed.begin(), failed.end(), ","),
        JsonString(IsHex(hello.DataHash, 8, 32) ? hello.DataHash : ""), JsonString(hello.Variant),
        JsonString(hello.DeviceId), JsonString(hello.Nonce), hello.IndexSeq);
}

// ---- HTTP

Response SendRequest(World::HttpStream& stream, std::string_view method, std::string_view target,
                     std::string_view host, std::string_view body, std::string_view extraHeaders,
                     std::size_t maxBody) {
    // SendRequest takes the end of the connection for the end of the body, so it must ask the
    // server to close it.
    std::string request =
        fmt::format("{} {} HTTP/1.1\r\nHost: {}\r\nConnection: close\r\n", method, target, host);
    if (!body.empty())
        request += fmt::format("Content-Type: application/json\r\nContent-Length: {}\r\n", body.size());
    // The empty line ends the head, so it must come after the last header and before the body,
    // even if there is no body.
    stream.Send(request.append(extraHeaders).append("\r\n").append(body));

    Response response = ReadHead(stream);
    stream.ReadPieces(INT64_MAX, [&](auto piece) {
        response.Body.insert(response.Body.end(), piece.begin(), piece.end());
        if (response.Body.size() > maxBody) throw IoException(fmt::format("answer over {} bytes", maxBody));
    });
    // A broken connection looks like the normal end of the response, so check the length.
    if (const auto length = response.Headers.find("Content-Length"); length != response.Headers.end())
        if (ToNumber<std::size_t>(length->second).value_or(0) > response.Body.size())
            throw IoException("connection closed in the answer's body");
    // The status is not judged here: a complete 404 response returns normally, and the caller must
    // look at Status.
    return response;
}

Response ReadHead(World::HttpStream& stream) {
    const World::HttpHead head = stream.ReadHead({.HeadBytes = SIZE_MAX,
                                                  .Lines = 64,
                                                  .LineBytes = 8192,
                                                  .HeadTooLong = "head too long",
                                                  .LineTooLong = "head line too long",
                                                  .Closed = "connection closed in the answer's head"});
    Response response{head.Status(), {}, {}};
    if (response.Status <= 0) throw IoException("no status line");
    // The first line is the status line. Lines without a name before a colon are skipped, and if a
    // header occurs twice, the later value wins.
    for (const std::string_view line : Split(head.Text, '\n') | std::views::drop(1))
        if (const std::size_t colon = line.find(':'); colon != line.npos && colon > 0)
            response.Headers.insert_or_assign(std::string(Trim(line.substr(0, colon))),
                                              std::string(Trim(line.substr(colon + 1))));
    return response;
}

}  // namespace Velmora::Boot::V2Core
