// Compaction of packs, and the move of loose files into them.
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "base/Errors.h"
#include "base/Log.h"
#include "data/store/PackIndex.h"
#include "data/store/PackStore.h"
#include "data/store/PathRules.h"
#include "data/store/ShortHash.h"

namespace Velmora::World {

std::int64_t PackStore::Compact(const std::function<void(const std::string& group)>& stage) {
    constexpr std::int64_t worthwhile = 32 << 20;
    std::int64_t saved = 0;
    for (Pack* pack : Packs()) {
        std::int64_t copy;
        {
            std::shared_lock lock(_gate);
            if (pack->Dead < worthwhile || pack->Dead * 4 < pack->Length) continue;
            copy = pack->Length - pack->Dead;
            for (const auto* file : pack->Files) copy += PackIndexWriter::LargestEntry(file->first);
        }
        if (Files::FreeSpace(_folder) < copy) continue;
        if (stage) stage(pack->Name);
        std::scoped_lock writing(pack->WriteGate);
        try {
            saved += CompactPack(*pack);
        } catch (const std::exception& error) {
            Log::Warning(fmt::format("pak: compact {}: {}", pack->Name, error.what()));
            try {
                FinishCompaction(pack->Name);
            } catch (const IoException&) {
                // The next start finishes it.
            }
            break;
        }
    }
    return saved;
}

// Until the new pack takes the old one's name, the old pair is whole. From then on the new index, which waits
// beside it, is the right one.
std::int64_t PackStore::CompactPack(Pack& pack) {
    struct Move {
        std::string Path;
        std::int64_t From, To, Size;
    };
    std::vector<Move> moves;
    {
        std::shared_lock lock(_gate);
        for (const auto* file : pack.Files)
            moves.push_back({file->first, file->second.Offset, 0, file->second.Size});
    }
    std::ranges::sort(moves, {}, &Move::From);

    const std::string path = PakPath(pack.Name), newPath = path + ".new";
    auto copy = std::make_shared<FileHandle>(newPath, FileHandle::Mode::Write);
    PackIndexWriter index(moves.size(), 0);
    ByteBuffer buffer(1 << 20);
    std::int64_t length = 0;
    for (Move& move : moves) {
        move.To = length;
        for (std::int64_t done = 0; done < move.Size;) {
            const auto wanted =
                std::min<std::int64_t>(move.Size - done, static_cast<std::int64_t>(buffer.size()));
            const std::size_t count = pack.File->ReadAt(
                move.From + done, std::span(buffer).first(static_cast<std::size_t>(wanted)));
            if (count == 0) {
                NoteLoss(pack.Name);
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
    Files::Replace(IdxPath(pack.Name) + ".new", index.Bytes());
    if (std::rename(newPath.c_str(), path.c_str()) != 0)
        throw IoException(fmt::format("cannot rename to {}: {}", path, std::strerror(errno)));

    const std::int64_t saved = pack.Length - length;
    {
        std::unique_lock lock(_gate);
        pack.File = std::move(copy);
        pack.Length = pack.Dead = length;
        for (const Move& move : moves) {
            const auto file = _index.find(move.Path);
            if (file == _index.end() || file->second.Owner != &pack) continue;  // deleted meanwhile
            file->second.Offset = move.To;
            pack.Dead -= move.Size;
        }
        ++pack.Changes;
        pack.SyncFailed = false;
    }
    Save(pack);
    return saved;
}

int PackStore::MigrateLoose(const std::string& root, const std::function<void(int done, int total)>& progress,
                            const IsCurrent& isCurrent) {
    constexpr std::array<const char*, 13> tops = {"field",  "cars",  "ui",    "ui4x",   "wheels",
                                                  "decals", "lamps", "glass", "effect", "plates",
                                                  "person", "xref",  "tree"};
    constexpr std::size_t batchFiles = 500;
    constexpr std::int64_t batchBytes = 64 << 20;

    std::vector<std::string> candidates;
    for (const char* top : tops)
        for (const std::string& name : Files::FilesBelow(Files::Join(root, top))) {
            std::string path = Files::Join(top, name);
            if (GroupFor(path) && !path.ends_with(".part") && !path.ends_with(".patch"))
                candidates.push_back(std::move(path));
        }
    if (candidates.empty()) return 0;

    std::vector<std::string> batch;
    std::int64_t bytes = 0;
    // The loose copies go once their packs are safe on the disk.
    const auto finishBatch = [&] {
        const Groups unsafe = Flush();
        for (const std::string& path : batch) {
            if (std::ranges::find(unsafe, *PackGroup(path)) != unsafe.end()) continue;
            try {
                Files::Delete(Files::Join(root, path));
            } catch (const IoException&) {
                // It stays loose; reads are served by the pack.
            }
        }
        batch.clear();
        bytes = 0;
    };

    // All indexes together, with everything in them. None that is written beside its old one needs more.
    std::int64_t indexes = 0;
    for (const std::string& path : candidates) indexes += PackIndexWriter::LargestEntry(path);
    {
        std::shared_lock lock(_gate);
        for (const auto& [path, entry] : _index) indexes += PackIndexWriter::LargestEntry(path);
    }
    // Where room is short, the batch ends early and gives back that of its loose copies, if that is worth its
    // indexes.
    const auto hasRoom = [&](std::int64_t size) {
        const std::int64_t room = Files::FreeSpace(_folder) - indexes;
        if (room >= size) return true;
        if (room + bytes < size + indexes) return false;
        finishBatch();
        return Files::FreeSpace(_folder) - indexes >= size;
    };

    const auto storedIsCurrent = [&](const std::string& path) {
        try {
            ByteBuffer stored;
            return isCurrent && Read(path, stored) && isCurrent(path, ShortHash(stored));
        } catch (const IoException&) {
            return false;
        }
    };

    const int total = static_cast<int>(candidates.size());
    int written = 0;
    for (int i = 1; i <= total; ++i) {
        const std::string& path = candidates[static_cast<std::size_t>(i - 1)];
        try {
            const std::string file = Files::Join(root, path);
            const std::int64_t size = Files::Size(file), stored = SizeOf(path);
            // An equal size is taken for the same file.
            const bool isStored = size == stored || (stored >= 0 && storedIsCurrent(path));
            if (isStored || hasRoom(size)) {
                if (!isStored && Write(path, Files::ReadAll(file))) ++written;
                batch.push_back(path);
                bytes += size;
            }
        } catch (const std::exception& error) {
            Log::Warning(fmt::format("pak: {}: {}", path, error.what()));
        }
        if (batch.size() >= batchFiles || bytes >= batchBytes) finishBatch();
        if (progress && i % 64 == 0) progress(i, total);
    }
    finishBatch();
    if (progress) progress(total, total);
    return written;
}

void PackStore::EnsureDirs(const std::string& root) const {
    std::set<std::string, std::less<>> folders;
    {
        std::shared_lock lock(_gate);
        for (const auto& [path, entry] : _index) {
            const std::string_view folder = std::string_view(path).substr(0, path.rfind('/'));
            if (folder.size() < path.size() && !folders.contains(folder)) folders.emplace(folder);
        }
    }
    for (const std::string& folder : folders) try {
            Files::CreateFolders(Files::Join(root, folder));
        } catch (const IoException&) {
            // Who looks for the folder does without it.
        }
}

}  // namespace Velmora::World
