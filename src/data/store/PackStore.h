// Stores tens of thousands of game files in a few large files, the packs. Each group of files has one pack.
//
// The folder has two files for a group G: "G.pak" contains the files of the group one after the other, and
// "G.idx", the index, lists their paths, offsets and sizes. New files are appended to the pack. If a file is
// replaced or deleted, its old bytes stay in the pack as *dead bytes* until Compact removes them. If the disk
// has no space for that, or if the app is closed too early, the next start turns them into holes: the pack
// keeps its length, but its dead bytes no longer take disk space.
//
// Flush saves the indexes, and only after the bytes that they refer to are safe on the disk. So the index
// always matches its pack, even if the app is killed or the phone loses power.
//
// Compact writes a new pack "G.pak.new" with its index "G.idx.new", and then removes ".new" from both names,
// the pack's first. So if the app is killed, "G.idx.new" is the index of "G.pak" if there is no "G.pak.new";
// otherwise "G.idx" is. A pack is only changed after such leftovers are gone.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <stop_token>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/Bytes.h"
#include "base/Files.h"
#include "data/store/DataStream.h"

namespace Velmora::World {

// Any thread may read and write.
class PackStore {
  public:
    using Groups = std::vector<std::string>;

    // Loads the indexes of all packs in the folder. Throws an IoException if the disk cannot read one of them
    // right now, so a store always has all files of its packs. Only the packs of `damaged` files, and those
    // that only newer versions of the app use, count as lost. If the folder itself is damaged, the store
    // stays empty, and Write throws an IoException. An empty folder name switches the store off: it stays
    // empty, and Write returns false.
    explicit PackStore(std::string folder, const DamagedFiles& damaged = {});

    const std::string& Folder() const { return _folder; }
    std::string PakPath(std::string_view group) const;
    std::string IdxPath(std::string_view group) const;
    // The path of a file with the hash that the pack had on the server. This file only exists as long as the
    // server's files are still at their places: patches may have appended new versions, and the old ones may
    // be holes, but the pack was not compacted.
    std::string HashPath(std::string_view group) const;
    // A line for the log, with the numbers of packs, files, megabytes and dead megabytes. Holes count, too.
    std::string Summary() const;

    // ---- Reading

    bool Has(std::string_view path) const { return SizeOf(path) >= 0; }
    // Returns -1 if the store does not have the file.
    std::int64_t SizeOf(std::string_view path) const;
    // Whether any group whose name starts with the prefix has files.
    bool AnyGroup(std::string_view prefix) const;
    // The paths of all files in a group.
    std::vector<std::string> Names(std::string_view group) const;
    // Reads a whole file. Returns false if the store does not have it. Throws an IoException if the disk
    // cannot read it or if the pack ends too early.
    bool Read(std::string_view path, ByteBuffer& into) const;
    // Returns nothing if the store does not have the file.
    std::optional<DataStream> Open(std::string_view path) const;

    // ---- Writing

    // Adds or replaces a file. Returns false if files with this path are not stored in packs. Throws an
    // IoException if the disk cannot write the bytes, or if the pack has lost files; an older version of the
    // file is then kept.
    bool Write(std::string_view path, std::span<const std::uint8_t> bytes);
    // Like Write, with the content of another file on the disk, which is deleted afterwards.
    bool WriteFile(std::string_view path, const std::string& file);
    // Whether files can be added to this group right now. Creates its pack if there is none. If the disk does
    // not let the app change the pack, or if that has lost files that were not written off, logs the reason
    // and returns false.
    bool CanWriteTo(const std::string& group);
    // Returns false if the store does not have the file.
    bool Delete(std::string_view path);

    // Saves all changes, so that they survive a loss of power. Returns the groups for which this failed.
    Groups Flush();
    // Calls Flush if the last flush was at least this many milliseconds ago.
    void FlushEvery(std::int64_t milliseconds);
    // If the disk has failed to sync a pack, it may have lost the last files, and Flush no longer saves this
    // pack. This function makes such packs usable again: they return to their saved index, so the files that
    // were written since then are missing. Throws an IoException if the disk cannot read a pack right now.
    void ForgetUnsafeFiles();

    // ---- Whole packs

    // Replaces the pack of a group by a downloaded one. `packPath` is the path of the new pack, which is
    // moved into the store. If the app is killed during this, the group may be empty at the next start.
    void InstallPack(const std::string& group, const std::string& packPath,
                     std::span<const std::uint8_t> index);
    // Deletes a pack with all its files.
    void DeletePack(const std::string& group);

    // ---- Lost files: an index lists them, but their pack was cut short, the pack or its index is damaged,
    // or only newer versions of the app use this pack

    // Whether any pack has lost files that were not written off. Until that is done, the store neither writes
    // to this pack nor compacts it, because only its old index shows the next start that files are missing.
    bool HasLostFiles() const;
    // Saves the indexes of the damaged packs. They no longer list the files that were already lost when the
    // pack was loaded. Deletes packs that cannot be read. Before this call, make sure that the lost files
    // will be downloaded again. Throws an IoException if an index cannot be saved; the lost files of the
    // other packs are written off all the same.
    void WriteOffLostFiles();

    // ---- Upkeep (PackUpkeep.cpp)

    // Rewrites packs without their dead bytes, if these take at least 32 MB and a quarter of the pack's disk
    // space, and if the disk has space for the copy. Holes take no disk space. Calls `stage` before each
    // pack. If a stop is requested, leaves the pack as it is. Returns the number of dead bytes that were
    // removed, including holes.
    std::int64_t Compact(const std::function<void(const std::string& group)>& stage = {},
                         const std::stop_token& stop = {});
    using IsCurrent = std::function<bool(std::string_view path, const std::string& hash)>;
    // Moves loose files from the data root into their packs, and returns how many were written to a pack. If
    // the store already has a file with the same path, the loose one replaces it. But if both have the same
    // size, or if isCurrent returns true for the path and the ShortHash of the stored file, only deletes the
    // loose one. Files that do not fit on the disk remain loose. The same applies if the disk cannot read the
    // stored file for now, or if isCurrent throws an IoException. If the disk does not answer, the rest
    // remains loose, or an IoException is thrown.
    int MigrateLoose(const std::string& root, const std::function<void(int done, int total)>& progress = {},
                     const IsCurrent& isCurrent = {});
    // Creates the folders of all stored files below the data root, because some code looks for folders there.
    // If the disk refuses one of them, logs the error and leaves out the rest.
    void EnsureDirs(const std::string& root) const;

  private:
    struct Pack;
    struct Entry {
        Pack* Owner;
        std::int64_t Offset, Size;
        std::size_t Slot;  // the index of this entry in Owner->Files
    };
    // Lets the index be searched with a string_view.
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    using Index = std::unordered_map<std::string, Entry, Hash, std::equal_to<>>;

    struct Pack {
        std::string Name;
        // Held while the pack is written, loaded or compacted. Lock it before _mutex.
        std::mutex WriteMutex;

        std::shared_ptr<FileHandle> File;  // null if the group has no pack yet, or a damaged one
        bool IsWritable = false;           // whether File can also be written
        bool MayHaveLeftovers = false;     // whether the disk may have files of an unfinished compaction
        std::atomic<bool> HasLostFiles = false;  // whether files are lost and not written off yet
        std::int64_t Length = 0;                 // the offset at which the next file will be written
        std::int64_t Dead = 0;                   // the number of dead bytes
        std::vector<Index::value_type*> Files;
        std::uint64_t Changes = 0;       // counts the changes of the index in memory
        std::uint64_t SavedChanges = 0;  // the value of Changes when the index was saved last
        bool SyncFailed = false;  // the disk may have lost some bytes of the pack, so no index is saved

        // Whether a pack of this size has so many dead bytes that it is worth removing them.
        static bool IsTooMuch(std::int64_t dead, std::int64_t size) {
            return dead >= 32 << 20 && dead * 4 >= size;
        }
        // Whether it may be worth removing the dead bytes of this pack. Some of them may be holes already,
        // which take no disk space.
        bool HasManyDeadBytes() const { return IsTooMuch(Dead, Length); }
    };
    struct Location {
        std::shared_ptr<const FileHandle> File;
        Pack* Owner;
        std::int64_t Offset, Size, PackLength;
    };

    // The group of a file, or nothing if files with this path are not stored here.
    std::optional<std::string> GroupFor(std::string_view path) const;

    // Loads the index of a pack and opens the pack. `names` are the files in the folder, in order.
    void LoadPack(const std::string& group, const std::vector<std::string>& names,
                  const DamagedFiles& damaged);
    // Where the bytes of a file are, or nothing if the store does not have it.
    std::optional<Location> Locate(std::string_view path) const;
    Pack& GetOrAddPack(const std::string& group);
    std::vector<Pack*> AllPacks() const;

    // The following functions need the pack's WriteMutex to be locked.

    // Makes the store use a pack file that is open for reading, with this index. `length` is the size of the
    // file.
    void UsePack(Pack& pack, std::shared_ptr<FileHandle> file, std::int64_t length,
                 std::span<const std::uint8_t> index);
    // Completes or undoes an interrupted compaction. Afterwards, "G.idx" is the index of "G.pak", also after
    // a loss of power. Throws an IoException if the disk refuses this.
    void FinishCompaction(Pack& pack);
    // Like FinishCompaction, but only logs errors.
    void TryFinishCompaction(Pack& pack);
    // Call this before writing to a pack or saving its index. Throws an IoException if the pack has lost
    // files, or an interrupted compaction that cannot be finished now.
    void PrepareChange(Pack& pack);
    // Makes sure that the pack can be written. Creates it if the group has none.
    void OpenForWriting(Pack& pack);
    // Cuts off the bytes after Pack::Length to free disk space.
    void TryTruncate(Pack& pack);
    // Deletes a pack with its index from the disk and from the store. If the disk refuses this, throws an
    // IoException, and the store keeps the pack.
    void DeleteFilesOf(Pack& pack);
    // Returns false if the disk could not save the pack or its index.
    bool SaveIndex(Pack& pack);
    // Rewrites a pack without its dead bytes, and returns their number. Throws an IoException if the disk
    // does not allow that, or if a stop is requested.
    std::int64_t CompactPack(Pack& pack, const std::stop_token& stop);
    // Turns the dead bytes of a pack into holes, if the disk supports that. Throws an IoException if the disk
    // refuses a change. Call this before anybody can read the pack.
    void MakeHoles(Pack& pack);

    // The following functions need _mutex to be locked for writing.

    // Adds the files of an index file to the index in memory.
    void ReadIndex(Pack& pack, std::span<const std::uint8_t> bytes);
    // Adds a file to the index in memory, in place of an older one with the same path.
    void AddEntry(std::string_view path, Pack& pack, std::int64_t offset, std::int64_t size);
    // Removes a file from the index in memory. Its bytes become dead bytes of its pack.
    void RemoveEntry(Index::iterator file);
    // Removes all files of a pack from the index in memory, and closes the pack.
    void UnloadPack(Pack& pack);
    // The sum of the sizes of all files in a pack.
    static std::int64_t BytesOfFiles(const Pack& pack);
    // Sets Dead to the bytes of the pack that belong to no file.
    static void RecountDeadBytes(Pack& pack);

    const std::string _folder;
    bool _isListed = false;            // if not, there may be packs that this store does not know
    mutable std::shared_mutex _mutex;  // guards the index and the packs, but not the content of the files
    Index _index;
    // Packs are never removed from this map, so pointers to them stay valid.
    std::map<std::string, std::unique_ptr<Pack>, std::less<>> _packs;
    std::atomic<std::int64_t> _lastFlush;  // when Flush ran last, by Clock::Milliseconds
};

}  // namespace Velmora::World
