// Downloads whole packs, as the data server keeps them ready. This makes the first download much faster than
// fetching each file separately.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "data/delivery/DataBundles.h"
#include "data/delivery/NeededSpace.h"

namespace Velmora::World {

class PackDownload {
  public:
    // FetchPacks counts in `got` how many bytes of the packs the device has. `got` must exist as long as this
    // object.
    PackDownload(std::string host, std::atomic<std::int64_t>& got, std::stop_token stop)
        : _host(std::move(host)), _got(got), _stop(std::move(stop)) {}

    // Downloads all packs that are missing or outdated. Returns the files of those packs that nobody needs to
    // check (HasListedContent); the caller must check all other files. Returns nothing if the server's list
    // of packs is empty or cannot be fetched, or if this device does not use packs. Throws an IoException if
    // a pack could not be downloaded, after trying the others: a WastedDownloadException if any of them has
    // failed in vain.
    //
    // Sets `size` to the size of all packs. `space` is the space that the caller needs for other files. If
    // the disk does not have enough for everything, throws a NoSpaceException and downloads nothing; `space`
    // then includes the packs, so that the caller can check the disk before the next try.
    std::optional<DataList> FetchPacks(std::atomic<std::int64_t>& size, NeededSpace& space);

    // Deletes what was received of packs whose download was interrupted.
    static void DeleteParts();

  private:
    struct Pack {
        std::string Group;
        std::int64_t Size;
        std::string Hash;
        std::int64_t IdxSize, ListSize;
        std::string ListHash;
    };
    // Reads the server's list of packs.
    static std::vector<Pack> ParseIndex(std::string_view text);

    // Whether the device has this pack, possibly with files that patches have appended.
    bool IsInPlace(const Pack& pack) const;
    // Whether the files of a pack on the device have the listed content, so that nobody needs to read them.
    // Returns false if this is not certain: if a patch has changed the pack, if the server has no hash of the
    // list, or if the files are not in the order of the list. Their index may then belong to another version
    // of the pack, in which the files have the same sizes, but other places: while somebody copies a new
    // version to the server, it may have the new index and the old pack. This function cannot notice that if
    // the new version is in the order of the list, and only the old one is not.
    bool HasListedContent(const Pack& pack, const std::string& list) const;
    // Checks the disk as FetchPacks describes. If the packs fit only in place of their old versions, deletes
    // these first.
    void MakeSpace(const std::vector<Pack>& packs, NeededSpace& space) const;
    // Downloads a pack unless it is in place, and returns the text of its file list.
    std::string FetchPack(const Pack& pack);
    // Downloads the pack itself to the file `part`, and checks its hash.
    void DownloadPack(const Pack& pack, const std::string& part);
    struct Contents {
        std::string List;
        ByteBuffer Index;
    };
    // Downloads the file list and the index of a pack. Throws a WastedDownloadException if the server lacks
    // one of them, or if they do not match the pack, for example because the server has published a new
    // version in the meantime.
    Contents FetchContents(const Pack& pack);

    // Throws a WastedDownloadException, and makes FetchPacks throw one, even if it gets the error of another
    // thread instead.
    [[noreturn]] void FailInVain(const std::string& error);

    // Appends the missing bytes to a partly downloaded file, up to and including the one at the offset
    // `last`. Tries again if the connection breaks.
    void DownloadRange(const std::string& path, std::int64_t last, const std::string& file);
    // Appends the bytes from the offset `first` to the offset `last`, both included, with a single request.
    void DownloadOnce(const std::string& path, std::int64_t first, std::int64_t last,
                      const std::string& file);
    // Downloads a small file from the data server into main memory.
    ByteBuffer GetBytes(const std::string& path);
    // Downloads a small text file from the data server.
    std::string GetText(const std::string& path);

    const std::string _host;
    std::atomic<std::int64_t>& _got;
    const std::stop_token _stop;
    std::atomic<bool> _hasFailedInVain = false;
};

}  // namespace Velmora::World
