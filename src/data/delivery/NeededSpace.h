// The free room that a download needs, asked for before it begins: what finds no room is fetched in vain, and
// again at every start.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/Errors.h"
#include "data/delivery/DataBundles.h"

namespace Velmora::World {

class NoSpaceException : public IoException {
  public:
    NoSpaceException(std::int64_t needed, std::int64_t free);
    const std::int64_t Missing;  // bytes

    static std::string Advice(std::int64_t missing);  // for the player
};

class NeededSpace {
  public:
    // In the order in which things come into the folders; less than 0 is what goes. What each replaces goes
    // once it is there.
    void Add(const std::string& folder, std::int64_t size, std::int64_t replaced = 0);
    void Add(const NeededSpace& next);
    void AddFiles(const DataPaths& paths, const DataList& list, const std::string& root);

    // Throws a NoSpaceException where a disk has less. Where there is room, nothing is needed any more; false
    // when it is there only once the old things have gone.
    bool Ask();

  private:
    struct Disk {
        std::string Folder;  // one of those on it
        std::int64_t Taken = 0, Most = 0, WithOld = 0;
    };
    std::map<std::uint64_t, Disk> _disks;  // packs may have their own
};

}  // namespace Velmora::World
