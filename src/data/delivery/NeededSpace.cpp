#include "data/delivery/NeededSpace.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/Files.h"
#include "base/Numbers.h"
#include "data/store/DataPak.h"
#include "data/store/PackIndex.h"

namespace Velmora::World {

NoSpaceException::NoSpaceException(std::int64_t needed, std::int64_t free)
    : IoException(fmt::format("{} MB of room are missing on the disk ({} MB needed, {} MB free)",
                              Megabytes(needed - free, 1), Megabytes(needed, 1), Megabytes(free, 1))),
      Missing(needed - free) {}

std::string NoSpaceException::Advice(std::int64_t missing) {
    constexpr std::int64_t megabyte = 1 << 20;
    const std::int64_t rounded = (missing + megabyte - 1) / megabyte;
    return fmt::format("กรุณาเพิ่มพื้นที่ว่างอีก {} MB", WithCommas(static_cast<double>(rounded)));
}

void NeededSpace::Add(const std::string& folder, std::int64_t size, std::int64_t replaced) {
    Disk& disk = _disks[Files::DiskId(folder)];
    disk.Folder = folder;
    disk.Taken += size;
    disk.WithOld += std::max<std::int64_t>(0, size);
    disk.Most = std::max(disk.Most, disk.Taken);
    disk.Taken -= std::max<std::int64_t>(0, replaced);
}

void NeededSpace::Add(const NeededSpace& next) {
    for (const auto& [id, disk] : next._disks) Add(disk.Folder, disk.Most);
}

void NeededSpace::AddFiles(const DataPaths& paths, const DataList& list, const std::string& root) {
    constexpr std::int64_t block = 4096;  // a loose file takes whole ones
    const auto onDisk = [](std::int64_t size) { return (size + block - 1) / block * block; };
    std::int64_t packed = 0, growth = 0, largest = 0;
    std::set<std::string> groups;
    for (const std::string& path : paths) {
        const std::int64_t size = list.at(path).Size;
        if (const auto group = DataPak::Group(path); DataPak::On() && group) {
            groups.insert(*group);
            packed += size + PackIndexWriter::LargestEntry(path);  // what it replaces stays in the pack
            if (size > DataBundles::LargestInMemory) largest = std::max(largest, size);
            continue;
        }
        const std::int64_t next = onDisk(size), old = onDisk(Files::Size(Files::Join(root, path)));
        growth += std::max<std::int64_t>(0, next - old);  // one that shrinks may come last
        largest = std::max(largest, std::min(next, old));
    }
    Add(root, growth);
    if (packed > 0) Add(DataPak::Root(), packed);
    // The new index of a pack is written next to the old one. Its new entries are already counted above.
    for (const std::string& group : groups) {
        std::int64_t oldIndex = 0;
        for (const std::string& name : DataPak::Names(group)) oldIndex += PackIndexWriter::LargestEntry(name);
        Add(DataPak::Root(), oldIndex, oldIndex);
    }
    Add(root, largest, largest);  // each of these is there twice for a moment
}

bool NeededSpace::Ask() {
    bool canOldStay = true;
    for (const auto& [id, disk] : _disks) {
        const std::int64_t room = Files::FreeSpace(disk.Folder);
        if (room < disk.Most) throw NoSpaceException(disk.Most, room);
        if (room < disk.WithOld) canOldStay = false;
    }
    _disks.clear();
    return canOldStay;
}

}  // namespace Velmora::World
