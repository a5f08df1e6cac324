// The free room that a download needs, asked for before it begins: what finds no room is fetched in vain, and
// again at every start.
#pragma once

#include <cstdint>
#include <string>

#include "data/delivery/DataBundles.h"

namespace Velmora::World {

class NeededRoom {
  public:
    // In the order in which things come. What each replaces goes once it is there.
    void Add(std::int64_t size, std::int64_t replaced = 0);
    void AddFiles(const DataPaths& paths, const DataList& list, const std::string& root);

    std::int64_t Bytes() const { return _most; }
    // Throws an IoException that says how much is missing on the folder's disk. Where there is room, nothing
    // is needed any more; false when it is there only for one thing after the other.
    bool Ask(const std::string& folder);

  private:
    std::int64_t _taken = 0, _most = 0, _atOnce = 0;
};

}  // namespace Velmora::World
