// Upkeep of the packs: removes their dead bytes, and moves loose files into them.
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <set>

#include "base/Errors.h"
#include "base/Log.h"
#include "base/WorkerPool.h"
#include "data/store/PackIndex.h"
#include "data/store/PackStore.h"
#include "data/store/PathRules.h"
#include "data/store/ShortHash.h"

namespace Velmora::World {

// The disk space that a file takes. Returns 0 if the disk cannot tell right now.
static std::int64_t SpaceOrZero(const std::string& file) {
    try {
        return Files::SpaceOf(file);
    } catch (const IoException&) {
        return 0;
    }
}

std::int64_t PackStore::Compact(const std::function<void(const std::string& group)>& stage,
                                const std::stop_token& stop) {
    std::int64_t saved = 0;
    for (Pack* pack : AllPacks()) {
        if (pack->HasLostFiles) continue;
        std::int64_t bytesOfFiles, neededSpace;
        {
            std::shared_lock lock(_mutex);
            if (!pack->HasManyDeadBytes()) continue;
            neededSpace = bytesOfFiles = pack->Length - pack->Dead;
            for (const auto* file : pack->Files) neededSpace += PackIndexWriter::LargestEntry(file->first);
        }
        // If the start of the app has turned the dead bytes into holes, a copy would free nothing.
        const std::int64_t space = SpaceOrZero(PakPath(pack->Name));
        if (!Pack::IsTooMuch(space - bytesOfFiles, space)) continue;
        if (Files::FreeSpace(_folder) < neededSpace) continue;
        if (stage) stage(pack->Name);
        std::scoped_lock writing(pack->WriteMutex);
        if (pack->SyncFailed) continue;  // the copy would contain lost bytes, and count as safe
        try {
            saved += CompactPack(*pack, stop);
        } catch (const std::exception& error) {
            Log::Warning(fmt::format("pak: compact {}: {}", pack->Name, error.what()));
            // Deletes the copy. But if the disk has renamed it, although it reported an error, completes the
            // compaction.
            TryFinishCompaction(*pack);
            break;
        }
    }
    return saved;
}

// Copies the files to a new pack with a temporary name, and writes its index, also under a temporary name.
// Renaming the new pack is the moment that counts: before it, the old pack and the old index are valid; after
// it, the new ones are, even if the app is killed before the index is renamed.
std::int64_t PackStore::CompactPack(Pack& pack, const std::stop_token& stop) {
    OpenForWriting(pack);  // also finishes an earlier compaction, whose index may be the only valid one
    pack.MayHaveLeftovers = true;
    struct Move {
        std::string Path;
        std::int64_t From, To, Size;
    };
    std::vector<Move> moves;
    {
        std::shared_lock lock(_mutex);
        for (const auto* file : pack.Files)
            moves.push_back({file->first, file->second.Offset, 0, file->second.Size});
    }
    std::ranges::sort(moves, {}, &Move::From);

    const std::string path = PakPath(pack.Name);
    const std::string newPath = path + ".new";
    auto copy = std::make_shared<FileHandle>(newPath, FileHandle::Mode::Write);
    PackIndexWriter index(moves.size(), 0);
    ByteBuffer buffer(1 << 20);
    std::int64_t length = 0;
    for (Move& move : moves) {
        move.To = length;
        for (std::int64_t done = 0; done < move.Size;) {
            ThrowIfStopped(stop);
            const auto wanted =
                std::min<std::int64_t>(move.Size - done, static_cast<std::int64_t>(buffer.size()));
            const std::size_t count = pack.File->ReadAt(
                move.From + done, std::span(buffer).first(static_cast<std::size_t>(wanted)));
            if (count == 0) {
                pack.HasLostFiles = true;
                throw IoException(fmt::format("pack {} cut short at {}", pack.Name, move.Path));
            }
            copy->Write(std::span(buffer).first(count));
            done += static_cast<std::int64_t>(count);
        }
        length += move.Size;
        index.Add({move.Path, move.To, move.Size});
    }
    copy->Sync();
    Files::Delete(HashPath(pack.Name));
    // After a loss of power, the new index must not be there without the new pack.
    Files::SyncFolder(_folder);
    Files::Replace(IdxPath(pack.Name) + ".new", index.Bytes());
    try {
        Files::Rename(newPath, path);
    } catch (const IoException&) {
        // The disk may have renamed the pack all the same. The index in memory would then be wrong, so it
        // must not be saved any more.
        pack.SyncFailed = true;
        throw;
    }

    const std::int64_t saved = pack.Length - length;
    {
        std::unique_lock lock(_mutex);
        pack.File = std::move(copy);
        pack.Length = pack.Dead = length;
        for (const Move& move : moves) {
            const auto file = _index.find(move.Path);
            if (file == _index.end() || file->second.Owner != &pack) continue;  // deleted in the meantime
            file->second.Offset = move.To;
            pack.Dead -= move.Size;
        }
        ++pack.Changes;
    }
    SaveIndex(pack);
    return saved;
}

// Keeps the pack's hash, although the server's pack has no holes. Without the hash, a first download that was
// interrupted would get the whole pack again, and then all files that are newer than the pack.
void PackStore::MakeHoles(Pack& pack) {
    OpenForWriting(pack);
    // If the last start was killed just after saving the index, a loss of power could still bring the older
    // index back. That may list files whose bytes are dead now.
    Files::SyncFolder(_folder);
    struct Range {
        std::int64_t From, To;
    };
    std::vector<Range> used = {{pack.Length, pack.Length}};
    {
        std::shared_lock lock(_mutex);
        for (const auto* file : pack.Files)
            used.push_back({file->second.Offset, file->second.Offset + file->second.Size});
    }
    std::ranges::sort(used, {}, &Range::From);
    std::int64_t end = 0;  // of all files so far; those of a damaged index may overlap
    for (const auto& [from, to] : used) {
        if (!pack.File->MakeHole(end, from)) return;
        end = std::max(end, to);
    }
}

int PackStore::MigrateLoose(const std::string& root, const std::function<void(int done, int total)>& progress,
                            const IsCurrent& isCurrent) {
    constexpr std::array<const char*, 13> folders = {"field",  "cars",  "ui",    "ui4x",   "wheels",
                                                     "decals", "lamps", "glass", "effect", "plates",
                                                     "person", "xref",  "tree"};
    constexpr std::size_t maxBatchFiles = 500;
    constexpr std::int64_t maxBatchSize = 64 << 20;

    std::vector<std::string> candidates;
    for (const char* folder : folders)
        for (const std::string& name : Files::FilesBelow(Files::Join(root, folder))) {
            std::string path = Files::Join(folder, name);
            if (GroupFor(path) && !path.ends_with(".part") && !path.ends_with(".patch"))
                candidates.push_back(std::move(path));
        }
    if (candidates.empty()) return 0;

    std::vector<std::string> batch;  // files that are in their packs now, but still exist as loose files
    std::int64_t batchSize = 0;
    // Deletes the loose copies of the batch, after making sure that their packs are safe on the disk.
    const auto finishBatch = [&] {
        const Groups unsafeGroups = Flush();
        for (const std::string& path : batch) {
            if (std::ranges::find(unsafeGroups, *PackGroup(path)) != unsafeGroups.end()) continue;
            try {
                Files::Delete(Files::Join(root, path));
            } catch (const IoException&) {
                // The loose copy could not be deleted. This does no harm, because the packed file is read.
            }
        }
        batch.clear();
        batchSize = 0;
    };

    // Keep space for one copy of all indexes, with the new files: a new index is written next to its old one.
    std::int64_t indexSpace = 0;
    for (const std::string& path : candidates) indexSpace += PackIndexWriter::LargestEntry(path);
    {
        std::shared_lock lock(_mutex);
        for (const auto& [path, entry] : _index) indexSpace += PackIndexWriter::LargestEntry(path);
    }
    // Whether the disk has space for a file of this size. If not, deletes the loose copies of the batch
    // early, provided that this frees enough for the file and for the indexes that are saved with it.
    const auto findSpaceFor = [&](std::int64_t size) {
        const std::int64_t space = Files::FreeSpace(_folder) - indexSpace;
        if (space >= size) return true;
        if (space + batchSize < size + indexSpace) return false;
        finishBatch();
        return Files::FreeSpace(_folder) - indexSpace >= size;
    };

    // Throws if the disk cannot tell right now. The loose file is then neither packed, because it may be
    // older than the stored one, nor deleted, because it may be newer.
    const auto storedIsCurrent = [&](const std::string& path) {
        ByteBuffer stored;
        return isCurrent && Read(path, stored) && isCurrent(path, ShortHash(stored));
    };

    const int total = static_cast<int>(candidates.size());
    int written = 0;
    for (int i = 1; i <= total; ++i) {
        const std::string& path = candidates[static_cast<std::size_t>(i - 1)];
        const std::string file = Files::Join(root, path);
        try {
            const std::int64_t size = Files::Size(file);
            const std::int64_t storedSize = SizeOf(path);
            const bool isStored = size == storedSize || (storedSize >= 0 && storedIsCurrent(path));
            if (isStored || findSpaceFor(size)) {
                if (!isStored && Write(path, Files::ReadAll(file))) ++written;
                batch.push_back(path);
                batchSize += size;
            }
        } catch (const std::exception& error) {
            Log::Warning(fmt::format("pak: {}: {}", path, error.what()));
            // One damaged file does not matter, but a disk that does not answer would delay every file.
            if (!Files::DiskAnswers(root)) break;
        }
        if (batch.size() >= maxBatchFiles || batchSize >= maxBatchSize) finishBatch();
        if (progress && i % 64 == 0) progress(i, total);
    }
    finishBatch();
    if (progress) progress(total, total);
    return written;
}

void PackStore::EnsureDirs(const std::string& root) const {
    std::set<std::string, std::less<>> folders;
    {
        std::shared_lock lock(_mutex);
        for (const auto& [path, entry] : _index) {
            const std::string_view folder = std::string_view(path).substr(0, path.rfind('/'));
            if (folder.size() < path.size() && !folders.contains(folder)) folders.emplace(folder);
        }
    }
    try {
        for (const std::string& folder : folders) Files::CreateFolders(Files::Join(root, folder));
    } catch (const IoException& error) {
        // Code that looks for these folders must cope without them.
        Log::Warning(fmt::format("pak: {}", error.what()));
    }
}

}  // namespace Velmora::World
