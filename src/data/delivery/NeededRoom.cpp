/*
 * Adds up the bytes that the steps of a download put on the disk, and compares them with its free
 * room. One sum follows the peak when replaced bytes go after each step, another counts as if
 * nothing went. Ask must come last, since it clears both.
 */
#include "data/delivery/NeededRoom.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Numbers.h"
#include "data/store/DataPak.h"
#include "data/store/PackIndex.h"

namespace Velmora::World {

void NeededRoom::Add(std::int64_t size, std::int64_t replaced) {
    _taken += size;
    _atOnce += size;
    _most = std::max(_most, _taken);
    _taken -= std::max<std::int64_t>(0, replaced);
}

void NeededRoom::AddFiles(const DataPaths& paths, const DataList& list, const std::string& root) {
    constexpr std::int64_t block = 4096;  // a loose file takes whole ones
    // Rounds up: 1 becomes 4096, 4097 becomes 8192, and 0 stays 0.
    const auto onDisk = [](std::int64_t size) { return (size + block - 1) / block * block; };
    std::int64_t growth = 0, largest = 0;
    for (const std::string& path : paths) {
        const std::int64_t size = list.at(path).Size;
        if (DataPak::On() && DataPak::Group(path)) {
            growth += size + PackIndexWriter::LargestEntry(path);  // what it replaces stays in the pack
            continue;
        }
        const std::int64_t next = onDisk(size), old = onDisk(Files::Size(Files::Join(root, path)));
        growth += next - old;
        largest = std::max(largest, std::min(next, old));
    }
    // Each file that is replaced is there twice for a moment.
    const std::int64_t most = std::max<std::int64_t>(0, growth) + largest;
    // The second argument brings the net change back to growth, even below zero: 8192 bytes
    // replaced by 4096 give most = 4096 and 8192 to subtract.
    Add(most, most - growth);
}

bool NeededRoom::Ask(const std::string& folder) {
    const std::int64_t room = Files::FreeRoom(folder);
    if (room < _most)
        throw IoException(fmt::format("{} MB of room are missing on the disk ({} MB needed, {} MB free)",
                                      Megabytes(_most - room, 1), Megabytes(_most, 1), Megabytes(room, 1)));
    // The sums are reset only here, so they survive the exception.
    return room >= std::exchange(*this, {})._atOnce;
}

}  // namespace Velmora::World
