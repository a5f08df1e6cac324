// Game files from the content delivery network, which the data server names once a run. After too many faults
// it stays off until the process ends; the data server then gives everything. Any thread may ask.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/Bytes.h"
#include "data/delivery/HttpStream.h"

namespace Velmora::World {

class DataCdn {
  public:
    static constexpr std::int64_t MinBytes = 1 << 20;  // files from this size on are big ones
    static constexpr int StallMs = 15'000;
    static constexpr int SlowBytesPerSec = 30'000, SlowAfterSec = 20;
    static constexpr int MaxFailRow = 3, MaxFailAll = 5;

    enum Outcome { Fault = -1, Miss = 0, Ok = 1 };

    // The network's address; empty when there is none.
    static std::string Base(const std::string& host, const std::stop_token& stop = {});
    // The text as such an address; empty when it is not acceptable.
    static std::string Clean(std::string_view text);
    static bool Usable(const std::string& host, const std::stop_token& stop = {});

    static std::string Key(std::string_view hash, std::int64_t size, std::string_view path);
    static std::string HashOf(std::span<const std::uint8_t> bytes);

    // The caller checks what arrives, and reports here whether it was right.
    static void Good();
    static void Bad(std::string_view what, std::string_view why);
    static std::string Summary();

    static std::optional<ByteBuffer> GetSmall(const std::string& host, const std::string& key,
                                              std::int64_t size, const std::stop_token& stop = {});
    // Appends to the file what it lacks of the object.
    static Outcome Fetch(const std::string& host, const std::string& key, std::int64_t size,
                         const std::string& file, const std::function<void(std::int64_t count)>& onBytes,
                         const std::stop_token& stop = {});
    // Whether the index describes exactly the listed files, one behind the other in a pack of that size.
    static bool IdxMatches(std::span<const std::uint8_t> index, std::string_view list, std::int64_t packSize);

    // A connection that stays open between small files, for one thread.
    class Line {
      public:
        explicit Line(std::string host, std::stop_token stop = {})
            : _host(std::move(host)), _stop(std::move(stop)) {}
        struct Answer {
            Outcome Result;
            ByteBuffer Bytes;
        };
        Answer Get(const std::string& key, std::int64_t size);

      private:
        Answer Ask(const std::string& key, std::int64_t size);

        std::string _host;
        std::stop_token _stop;
        std::unique_ptr<HttpStream> _stream;
    };
};

}  // namespace Velmora::World
