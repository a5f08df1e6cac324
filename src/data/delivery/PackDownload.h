// The first run's fast road: whole packs, as the data server keeps them ready, in place of single files.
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
    // Adds to `got` as bytes arrive.
    PackDownload(std::string host, std::atomic<std::int64_t>& got, std::stop_token stop)
        : _host(std::move(host)), _got(got), _stop(std::move(stop)) {}

    // All files that came in packs; nothing where there are no packs to be had. Throws when a pack fails,
    // after it has tried the others. `size` gets the sum of all. `room` says what is needed beside the packs:
    // without room for it all, nothing is fetched.
    std::optional<DataList> FetchPacks(std::atomic<std::int64_t>& size, NeededSpace& room);

    // What has come of packs that were not finished.
    static void DeleteParts();

  private:
    struct Pack {
        std::string Group;
        std::int64_t Size;
        std::string Hash;
        std::int64_t IdxSize, ListSize;
        std::string ListHash;
    };
    static std::vector<Pack> ParseIndex(std::string_view text);

    static bool IsInPlace(const Pack& pack);
    // Throws where there is none for the packs and for what `room` says. Where it is short, those that will
    // be replaced go first.
    static void MakeRoom(const std::vector<Pack>& packs, NeededSpace& room);
    // Gives the text of the pack's file list.
    std::string FetchPack(const Pack& pack);
    void DownloadPack(const Pack& pack, const std::string& part);
    struct Contents {
        std::string List;
        ByteBuffer Index;
    };
    Contents FetchContents(const Pack& pack);

    // Appends to the file what it lacks up to the position `to`.
    void DownloadRange(const std::string& path, std::int64_t to, const std::string& file);
    void DownloadOnce(const std::string& path, std::int64_t from, std::int64_t to, const std::string& file);
    ByteBuffer GetBytes(const std::string& path);
    std::string GetText(const std::string& path);

    const std::string _host;
    std::atomic<std::int64_t>& _got;
    const std::stop_token _stop;
};

}  // namespace Velmora::World
