// The data server's file service: the list of all game data, batches of files, and the check of local files
// against the list.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "data/delivery/HttpStream.h"

namespace Velmora::World {

// Nothing that is listed as larger is taken, so sums of sizes stay in range.
inline constexpr std::int64_t LargestFile = std::int64_t{1} << 40;

struct DataFile {
    std::int64_t Size = 0;
    std::string Hash;  // a short hash
    bool operator==(const DataFile&) const = default;
};
using DataList = std::map<std::string, DataFile, std::less<>>;
using DataPaths = std::vector<std::string>;
using DataPathSet = std::set<std::string, std::less<>>;

// One for each pass. A stop ends its transfers and waits, which then throw.
class DataBundles {
  public:
    explicit DataBundles(std::string host, std::stop_token stop = {})
        : _host(std::move(host)), _stop(std::move(stop)) {}

    // Bytes received and files stored in this pass.
    std::atomic<std::int64_t> Got = 0;
    std::atomic<int> Done = 0;

    // A larger file of a pack lies beside it as well while it comes.
    static constexpr std::int64_t LargestInMemory = 256 << 20;

    // The kept list, whose lines stand for files that are on the device, and the hash of its version, there
    // only when the list is complete.
    static std::string LocalList();
    static std::string LocalHash();
    // From then on the device claims to have nothing, so the next pass looks at every file.
    static void ForgetList();

    // Words by which the server chooses the textures and meshes for this device.
    static std::string Variant();
    static void Prepare() { Variant(); }

    static DataList Parse(std::string_view text);
    // The list's text, or one that begins with "SAME" when the version the caller has is the current one;
    // nothing when the server has none.
    std::optional<std::string> Manifest(std::string_view have);

    // A connection that stays open between requests, for one thread.
    class Conn {
      public:
        Conn(const std::string& host, const std::stop_token& stop);
        // The caller reads the body, of Length bytes.
        struct Answer {
            HttpHead Head;
            std::int64_t Length;
        };
        Answer Send(std::string_view method, std::string_view path, std::string_view body = {});

        HttpStream Stream;

      private:
        std::string _host;
    };

    // Asks for all files of the batch in one request, and adds those that came right and are stored to `got`.
    void Bundle(Conn& conn, const DataPaths& batch, const DataList& list, const std::string& root,
                DataPathSet& got);

    // Downloads the files on several threads, first from the content delivery network. Gives those that did
    // not come. `saved` hears now and then of files that are safe on the disk, of some more than once.
    using Saved = std::function<void(const DataPaths&)>;
    DataPathSet Fetch(const DataPaths& paths, const DataList& list, const std::string& root,
                      const Saved& saved);

    static void Replace(const std::string& part, const std::string& target);
    // Deletes what a killed download has left below the root. Listed files may have such names, too.
    static void DeleteUnfinished(const std::string& root, const DataList& list);
    static std::string HashOf(const std::string& file);
    // The listed files that the device lacks or has otherwise.
    static DataPaths Verify(const DataList& list, const std::string& root,
                            const std::function<void(int done)>& progress, const std::stop_token& stop = {});
    // Lower ones are downloaded first.
    static int Order(std::string_view path);
    static void SortByOrder(DataPaths& paths);

    const std::string& Host() const { return _host; }
    const std::stop_token& Stop() const { return _stop; }

  private:
    const std::string _host;
    const std::stop_token _stop;
};

}  // namespace Velmora::World
