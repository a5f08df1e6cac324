// The client of the data server's file service. Gets the list of all game data, downloads files in batches,
// and checks the files on the device against the list.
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

// The largest size that a file may have in a list. Larger ones are ignored, so that sums cannot overflow.
inline constexpr std::int64_t LargestFile = std::int64_t{1} << 40;

struct DataFile {
    std::int64_t Size = 0;
    std::string Hash;  // the ShortHash of the content
    bool operator==(const DataFile&) const = default;
};
// A data list: the files that the server offers, by path.
using DataList = std::map<std::string, DataFile, std::less<>>;
using DataPaths = std::vector<std::string>;
using DataPathSet = std::set<std::string, std::less<>>;

// Thrown by a download that was in vain, for example because the server lacks something that it has listed,
// or has sent something else. The next try would probably end in the same way, and cost the player as much
// data again.
class WastedDownloadException : public IoException {
    using IoException::IoException;
};

// One object serves one download or patch. A stop request ends its transfers: the functions that are running
// then throw an exception.
class DataBundles {
  public:
    explicit DataBundles(std::string host, std::stop_token stop = {})
        : _host(std::move(host)), _stop(std::move(stop)) {}

    // The numbers of bytes received and of files stored so far, for the progress screen. A caller that
    // resumes a download may add the bytes that the device already has.
    std::atomic<std::int64_t> Got = 0;
    std::atomic<int> Done = 0;
    // Whether any file was requested in vain: the server lacks it, it arrived with another content than in
    // the list, or the disk did not store it.
    std::atomic<bool> HasWastedFiles = false;

    // From the data server, files for packs are received in main memory up to this size. Larger ones are
    // first written to a temporary file.
    static constexpr std::int64_t LargestInMemory = 256 << 20;

    // ---- The saved list, which says what the device has

    // The path of the saved list. A line in it means that this file is on the device, with this content.
    static std::string LocalList();
    // The path of a file with the version of the saved list. It only exists while the list is complete.
    static std::string LocalHash();
    // Deletes the saved list, so that the next patch checks every file on the device.
    static void ForgetList();

    // ---- The server's list

    // The formats of textures and meshes that this device supports, such as "kqt,zvt". The server offers
    // files in these formats.
    static std::string Variant();
    // Finds out the Variant. Call this on the main thread before other threads need it.
    static void Prepare() { Variant(); }

    // Returns the files in the text of a data list. Ignores invalid lines, and game code (paths below
    // "code/"), which only older versions of the app downloaded as data.
    static DataList Parse(std::string_view text);
    // Returns the text of the list, or a text that starts with "SAME" if `have` is the version of the current
    // list. Returns nothing if the server has no list.
    std::optional<std::string> Manifest(std::string_view have);

    // ---- Downloads

    // A connection to the data server for several requests. Only one thread may use it.
    class Conn {
      public:
        Conn(const std::string& host, const std::stop_token& stop);
        struct Response {
            HttpHead Head;
            std::int64_t Length;  // the size of the body, which the caller must read from Stream
        };
        // Sends a request and reads the head of the response.
        Response Send(std::string_view method, std::string_view path, std::string_view body = {});

        HttpStream Stream;

      private:
        std::string _host;
    };

    // Requests all files of a batch at once. Stores each file, unless its content differs from the list, and
    // adds its path to `got`. `root` is the folder of the loose files. If the connection breaks, throws an
    // IoException; `got` then has the files that were stored before.
    void Bundle(Conn& conn, const DataPaths& batch, const DataList& list, const std::string& root,
                DataPathSet& got);

    using Saved = std::function<void(const DataPaths&)>;
    // Downloads files on several threads: from the content delivery network if possible, otherwise from the
    // data server. Returns the files that could not be downloaded. Calls `saved` every few seconds, and at
    // the end, with the files that have become safe on the disk. The calls come from different threads, but
    // never at the same time.
    DataPathSet Fetch(const DataPaths& paths, const DataList& list, const std::string& root,
                      const Saved& saved);

    // ---- Files on the device

    // Moves a finished download to its final path, so that it survives a loss of power.
    static void Replace(const std::string& part, const std::string& target);
    // Deletes the temporary files of interrupted downloads below the root, recognised by their names. Files
    // in the list are kept, whatever their names.
    static void DeleteUnfinished(const std::string& root, const DataList& list);
    // The text of a file. Empty if the file is missing or damaged. Waits as long as the disk does not answer.
    static std::string TextOf(const std::string& file, const std::stop_token& stop);
    // Waits as long as the disk does not answer. Call this before changing the file, which may be missing or
    // damaged.
    static void WaitBeforeChanging(const std::string& file, const std::stop_token& stop);
    // The ShortHash of a file's content. Throws an IoException if the file cannot be read, or if a stop is
    // requested.
    static std::string HashOf(const std::string& file, const std::stop_token& stop = {});
    // Reads the listed files on the device, and returns those that are missing or damaged, or that have
    // another content, in the order of their paths. Waits as long as the disk does not answer. Calls
    // `progress` with the number of files checked so far, also from several threads at the same time.
    static DataPaths Verify(const DataList& list, const std::string& root,
                            const std::function<void(int done)>& progress, const std::stop_token& stop = {});
    // The position of a file in the order of downloads. Files with lower numbers come first.
    static int Order(std::string_view path);
    // Sorts paths into the order in which the files should be downloaded.
    static void SortByOrder(DataPaths& paths);

    const std::string& Host() const { return _host; }
    const std::stop_token& StopToken() const { return _stop; }

  private:
    const std::string _host;
    const std::stop_token _stop;
};

}  // namespace Velmora::World
