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
    disk.Used += size;
    disk.Written += std::max<std::int64_t>(0, size);
    disk.MostUsed = std::max(disk.MostUsed, disk.Used);
    disk.Used -= std::max<std::int64_t>(0, replaced);
}

void NeededSpace::Add(const NeededSpace& next) {
    for (const auto& [id, disk] : next._disks) Add(disk.Folder, disk.MostUsed);
}

void NeededSpace::AddFiles(const DataPaths& paths, const DataList& list, const std::string& root) {
    constexpr std::int64_t block = 4096;  // disks store a loose file in whole blocks
    const auto sizeOnDisk = [](std::int64_t size) { return (size + block - 1) / block * block; };
    std::int64_t packed = 0;   // bytes that are appended to packs
    std::int64_t growth = 0;   // by how much the loose files become larger
    std::int64_t largest = 0;  // the size of the largest file that exists twice for a moment
    std::set<std::string> groups;
    for (const std::string& path : paths) {
        const std::int64_t size = list.at(path).Size;
        if (const auto group = DataPak::Group(path); DataPak::On() && group) {
            groups.insert(*group);
            // The old version of the file stays in the pack, so the whole size is needed.
            packed += size + PackIndexWriter::LargestEntry(path);
            if (size > DataBundles::LargestInMemory) largest = std::max(largest, size);
            continue;
        }
        const std::int64_t newSize = sizeOnDisk(size);
        const std::int64_t oldSize = sizeOnDisk(SizeOfReplaced(Files::Join(root, path)));
        // Files that become smaller are not subtracted, because they may be downloaded last.
        growth += std::max<std::int64_t>(0, newSize - oldSize);
        largest = std::max(largest, std::min(newSize, oldSize));
    }
    Add(root, growth);
    if (packed > 0) Add(DataPak::Root(), packed);
    // The new index of a pack is written next to the old one. The loop above has counted its new entries.
    for (const std::string& group : groups) {
        std::int64_t oldIndex = 0;
        for (const std::string& name : DataPak::Names(group)) oldIndex += PackIndexWriter::LargestEntry(name);
        Add(DataPak::Root(), oldIndex, oldIndex);
    }
    // For a moment, a file exists twice: in its old and new version, or as a temporary file and in its pack.
    Add(root, largest, largest);
}

std::int64_t NeededSpace::SizeOfReplaced(const std::string& file) {
    try {
        return std::max<std::int64_t>(0, Files::Size(file));
    } catch (const IoException&) {
        return 0;
    }
}

bool NeededSpace::Check() {
    bool canKeepOldFiles = true;
    for (const auto& [id, disk] : _disks) {
        const std::int64_t free = Files::FreeSpace(disk.Folder);
        if (free < disk.MostUsed) throw NoSpaceException(disk.MostUsed, free);
        if (free < disk.Written) canKeepOldFiles = false;
    }
    _disks.clear();
    return canKeepOldFiles;
}

}  // namespace Velmora::World
