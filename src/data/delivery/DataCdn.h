// Downloads game files from a content delivery network (CDN). This takes load off the data server, which has
// all files as well and tells the app the address of the CDN.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/Bytes.h"
#include "data/delivery/HttpStream.h"

namespace Velmora::World {

// After too many faults, the CDN is switched off until the app is restarted; all downloads then come from
// the data server. `host` is always the data server. Any thread may call these functions.
class DataCdn {
  public:
    // Files of at least this size are downloaded with Fetch, smaller ones with a Line.
    static constexpr std::int64_t MinBytes = 1 << 20;
    // A connection fails after this time without data, in milliseconds.
    static constexpr int StallMs = 15'000;
    // A download fails if it is slower than this on average after SlowAfterSec seconds.
    static constexpr int SlowBytesPerSec = 30'000, SlowAfterSec = 20;
    // The CDN is switched off after MaxFailRow faults in a row, or after MaxFailAll faults in total. In
    // Fetch, errors of the device's own disk count as well.
    static constexpr int MaxFailRow = 3, MaxFailAll = 5;

    // `Miss` means that the CDN does not have the file, or that it is not in use. This is not a fault.
    enum Outcome { Fault = -1, Miss = 0, Ok = 1 };

    // ---- Addresses

    // The address of the CDN, or an empty text if there is none. The first call asks the data server.
    static std::string Base(const std::string& host, const std::stop_token& stop = {});
    // Checks an address from the data server. Returns it without white space around it and without "/" at its
    // end. Returns an empty text if it is not an https address, if it has a query, a fragment or a user name,
    // or if it is longer than 200 characters.
    static std::string Clean(std::string_view text);
    // Whether the CDN has an address and is not switched off. The first call asks the data server, like Base.
    static bool Usable(const std::string& host, const std::stop_token& stop = {});
    // The address of a file relative to Base. `hash` is the ShortHash of its content. For the index of a
    // pack, `hash` and `size` are those of the pack itself.
    static std::string Key(std::string_view hash, std::int64_t size, std::string_view path);

    // ---- Faults

    // The functions that download files report broken transfers themselves, but they do not check the
    // content. The caller must do this with HashOf, and then call Good or Bad.

    // The ShortHash of a downloaded file.
    static std::string HashOf(std::span<const std::uint8_t> bytes);
    // Reports that a downloaded file had the right content.
    static void Good();
    // Reports a fault: `what` is the file, and `why` the reason.
    static void Bad(std::string_view what, std::string_view why);
    // The numbers of successes, misses and faults as a line for the log. Empty if there is no CDN.
    static std::string Summary();

    // ---- Downloads

    // Downloads a file of at most 64 MB into main memory. Returns nothing if this fails.
    static std::optional<ByteBuffer> GetSmall(const std::string& host, const std::string& key,
                                              std::int64_t size, const std::stop_token& stop = {});
    // Downloads a file to the disk. If `file` already has the first part of it, downloads only the rest.
    // After a fault, the received part stays there. Calls onBytes with the size of each received piece.
    static Outcome Fetch(const std::string& host, const std::string& key, std::int64_t size,
                         const std::string& file, const std::function<void(std::int64_t count)>& onBytes,
                         const std::stop_token& stop = {});

    // Whether the index of a downloaded pack has exactly the files of `list`, in this order and without gaps.
    static bool IdxMatches(std::span<const std::uint8_t> index, std::string_view list, std::int64_t packSize);

    // Downloads small files one after the other over the same connection. Each thread needs its own Line.
    //
    // If the CDN is far away, most of the time passes between a request and its response. A caller with many
    // files should therefore call Request as long as HasRoom() is true, before each call of ReadResponse.
    class Line {
      public:
        explicit Line(std::string host, std::stop_token stop = {})
            : _host(std::move(host)), _stop(std::move(stop)) {}
        struct Response {
            Outcome Result = Miss;
            ByteBuffer Bytes;
            std::string Path;  // of the requested file
        };
        // Downloads a single file. There must be no other requests without a response.
        Response Get(const std::string& key, std::int64_t size);

        // Whether another file should be requested before the next response is read.
        bool HasRoom() const;
        // Adds a file to those that will be downloaded. The request is sent by ReadResponse.
        void Request(std::string path, std::string key, std::int64_t size);
        // Waits for the response to the oldest request that has none yet. Returns nothing if there is none.
        std::optional<Response> ReadResponse();

      private:
        struct File {
            std::string Path, Key;
            std::int64_t Size;
            bool IsSentAhead = false;  // the request was sent before the response to the previous one arrived
        };
        struct Connection {
            HttpStream Stream;
            std::size_t Sent = 0;       // how many requests were sent and have no response yet
            bool HasResponded = false;  // whether any response has arrived
        };
        // How many requests may be sent before the response to the first of them has arrived.
        std::size_t MostRequests() const;
        // Sends the requests that are due, and reads the next response. Throws an exception if the connection
        // breaks or the response is wrong.
        Response TryToReadResponse();

        std::string _host;
        std::stop_token _stop;
        std::deque<File> _files;  // requested files that have not arrived yet, the oldest first
        std::optional<Connection> _connection;
        std::size_t _mostRequests = 8;
        bool _answersAhead = false;  // whether the CDN has ever responded to a request that was sent ahead
    };
};

}  // namespace Velmora::World
