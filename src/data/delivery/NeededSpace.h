// Checks before a download whether the disk has enough free space for it. Otherwise the app would download
// files in vain, and again at every start.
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

    // The text that asks the player to free this many bytes. It says how many megabytes these are.
    static std::string Advice(std::int64_t missing);
};

// Adds up the space that the steps of a download need, for each disk separately: the packs may be on another
// disk than the loose files. Add the steps in the order in which they will happen.
class NeededSpace {
  public:
    // Adds a step that writes `size` bytes to the folder, and afterwards deletes `replaced` bytes there. A
    // negative size stands for old files that can be deleted first.
    void Add(const std::string& folder, std::int64_t size, std::int64_t replaced = 0);
    // Adds another download, which happens after all steps that were added before.
    void Add(const NeededSpace& next);
    // Adds the download of files. `root` is the folder of the loose ones.
    void AddFiles(const DataPaths& paths, const DataList& list, const std::string& root);

    // The size of a file that a download will replace. 0 if there is none, or if the disk cannot tell, so
    // that the download needs more space rather than less.
    static std::int64_t SizeOfReplaced(const std::string& file);

    // Throws a NoSpaceException if a disk has too little free space. Otherwise removes all steps that were
    // added, and returns whether the space is enough without deleting old files first.
    bool Check();

  private:
    struct Disk {
        std::string Folder;         // any folder on this disk
        std::int64_t Used = 0;      // by how many bytes the steps so far make the files larger
        std::int64_t MostUsed = 0;  // the highest value that Used has had
        std::int64_t Written = 0;   // all bytes that the steps write: the space needed if nothing is deleted
    };
    std::map<std::uint64_t, Disk> _disks;  // by Files::DiskId
};

}  // namespace Velmora::World
