// Keeps tens of thousands of data files in a few big ones: an append-only pack and its index for each group.
// Any thread may read and write.
//
// In the folder, for a group G: "G.pak" holds the files' bytes back to back, "G.idx" says which and where.
// The index is written by a flush, and never names bytes that are not on the disk yet. What a crash leaves is
// always a pack with an index that fits it.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/Bytes.h"
#include "base/Files.h"
#include "data/store/DataStream.h"

namespace Velmora::World {

class PackStore {
  public:
    using Groups = std::vector<std::string>;

    // Without a folder it is off: it stays empty, and takes nothing.
    explicit PackStore(std::string folder);

    const std::string& Folder() const { return _folder; }
    std::string PakPath(std::string_view group) const;
    std::string IdxPath(std::string_view group) const;
    // Where the hash stands that the server's pack had. It is there only while the pack begins with those
    // bytes.
    std::string HashPath(std::string_view group) const;

    // ---- Reading

    bool Has(std::string_view path) const { return SizeOf(path) >= 0; }
    std::int64_t SizeOf(std::string_view path) const;  // -1 where there is none
    // Whether a group whose name begins so holds any file.
    bool AnyGroup(std::string_view prefix) const;
    std::vector<std::string> Names(std::string_view group) const;
    // False where there is no such file. Throws an IoException when the pack is shorter than its index says.
    bool Read(std::string_view path, ByteBuffer& into) const;
    std::optional<DataStream> Open(std::string_view path) const;

    // ---- Writing

    // False for a path without a group. Throws when the bytes cannot be written; the store is then as before.
    bool Write(std::string_view path, std::span<const std::uint8_t> bytes);
    // Takes the file in and deletes it.
    bool WriteFile(std::string_view path, const std::string& file);
    bool Delete(std::string_view path);

    // ---- Upkeep

    // Loads the packs that the disk could not read when the store was opened. Until then their files are
    // missing.
    void LoadUnreadPacks();

    // Brings packs and indexes to the disk, and names the groups that are not safe there.
    Groups Flush();
    void FlushEvery(std::int64_t milliseconds);
    // Forgets everything and reads the indexes anew.
    void Reload();
    // Takes a finished pack in place of a group's own. A crash on the way leaves the group empty.
    void InstallPack(const std::string& group, const std::string& pack, std::span<const std::uint8_t> index);

    // Deletes a group with all its files.
    void DeletePack(const std::string& group);

    // Rewrites the packs in which much is dead; gives the bytes saved. Tells which group is next.
    std::int64_t Compact(const std::function<void(const std::string& group)>& stage = {});
    // Moves loose files of the root into their packs and gives the number written. Where a stored file
    // differs in size from its loose copy, `isCurrent` may say that the stored one is right.
    using IsCurrent = std::function<bool(std::string_view path, const std::string& hash)>;
    int MigrateLoose(const std::string& root, const std::function<void(int done, int total)>& progress = {},
                     const IsCurrent& isCurrent = {});
    // Makes the folders of all stored files below the root, for those who look for folders there.
    void EnsureDirs(const std::string& root) const;
    std::string Summary() const;

    // Whether stored files were found missing or cut short since the last settling.
    bool HasLostFiles() const;
    // Counts the bytes of lost files as dead; from then on they are simply not there. To be done before
    // anything is written: the old index would find a lost file again in what comes to lie in its place.
    // Throws where the disk takes no new index.
    void WriteOffLostFiles();

  private:
    struct Pack;
    struct Entry {
        Pack* Owner;
        std::int64_t Offset, Size;
        std::size_t Slot;  // in Owner->Files
    };
    // Finds by string_view.
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    using Index = std::unordered_map<std::string, Entry, Hash, std::equal_to<>>;

    struct Pack {
        std::string Name;
        std::mutex WriteGate;  // for appending and upkeep; taken before _gate

        std::shared_ptr<FileHandle> File;  // none before the group's first file
        std::int64_t Length = 0;           // the next file goes here
        std::int64_t Dead = 0;             // bytes that no entry names
        std::vector<Index::value_type*> Files;
        std::uint64_t Changes = 0, Saved = 0;  // the index on the disk knows the first Saved changes
        bool SyncFailed = false;               // the disk lost bytes, and nobody knows which
        bool IsUnread = false;                 // the disk could not read it when it was loaded
    };
    struct Found {
        std::shared_ptr<const FileHandle> File;
        std::string_view Group;
        std::int64_t Offset, Size, PackLength;
    };

    // None for a path that is not to be stored here.
    std::optional<std::string> GroupFor(std::string_view path) const;

    void Load();
    void FinishCompaction(const std::string& group) const;
    std::optional<Found> Find(std::string_view path) const;
    void NoteLoss(std::string_view group) const;
    Pack& PackOf(const std::string& group);
    std::vector<Pack*> Packs() const;

    // With the pack's WriteGate held.
    void LoadPack(Pack& pack);
    static void CutTo(std::int64_t length, FileHandle& file);
    void DropIndex(Pack& pack);
    bool Save(Pack& pack);
    std::int64_t CompactPack(Pack& pack);

    // With _gate held as well.
    void ReadIndex(Pack& pack, std::span<const std::uint8_t> bytes);
    void Put(std::string_view path, Pack& pack, std::int64_t offset, std::int64_t size);
    void Remove(Index::iterator file);
    void Clear(Pack& pack);
    static std::int64_t LivingBytes(const Pack& pack);
    static void CountDead(Pack& pack);

    const std::string _folder;
    mutable std::shared_mutex _gate;  // for everything but the bytes of the files
    Index _index;
    std::map<std::string, std::unique_ptr<Pack>, std::less<>> _packs;  // none ever goes
    mutable std::mutex _lostGate;
    mutable std::set<std::string, std::less<>> _lost;
    std::atomic<std::int64_t> _lastFlush;
};

}  // namespace Velmora::World
