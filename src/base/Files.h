// Files and folders of the device. Every failure throws an IoException that names the path. An empty folder
// name stands for the current folder.
//
// A disk has three answers: the file is there, it is missing, or the disk cannot tell right now. (On phones,
// another process serves the shared storage, and may restart.) Functions that read or look up files repeat a
// failed attempt for about 60 ms if its cause may be temporary. If that does not help, the main thread does
// not wait again until a second has passed without such a failure, so that frames continue.
//
// Code that needs more than that has three choices:
// - Work that can be done later fails, and is tried again every now and then. Files::Impatience makes these
//   attempts cheap.
// - Work that cannot be repeated waits in the background until the disk answers, with Files::Patience.
// - Code that would delete, replace or download files does the same, but is slower to call a file damaged,
//   and tells the player about the disk, with Files::AskUntilAnswered.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/Bytes.h"

namespace Velmora {

// Finds out for Files::AskUntilAnswered whether a file is damaged, or the whole disk does not answer.
class DamagedFiles {
  public:
    // Calls read(), which must use only one file or folder. Returns false if that is damaged: it cannot be
    // read, although the disk has answered for other files for 10 s. Until then, throws the error. An object
    // that does not come from AskUntilAnswered always throws it.
    bool TryRead(const std::function<void()>& read) const;

  private:
    friend class Files;
    // Contains other files on the same disk. Empty if this object does not come from AskUntilAnswered.
    std::optional<std::string> _folder;
    std::stop_token _stop;
    bool _isAskedAgain = false;  // whether an earlier ask() has failed
};

class Files {
  public:
    // Calls ask() every 0.1 s until it throws no IoException, which means that the disk has answered. ask()
    // must do the work itself, and only read: a disk that is full or read-only may never accept a change.
    //
    // A single file can also be damaged for good. Therefore ask() should read each file in damaged.TryRead,
    // and do without those for which that returns false. `folder` must contain further files on the same
    // disk, also in folders below it. If one of them can be read, the disk answers. If none can, it
    // must accept and read new files, in `folder` and in each folder directly in it. They are deleted
    // immediately.
    //
    // Throws an IoException if a stop is requested. For background threads.
    static void AskUntilAnswered(const std::string& folder, const std::stop_token& stop,
                                 const std::function<void(const DamagedFiles& damaged)>& ask);
    // AskUntilAnswered for a single file: calls read() until the disk has answered, or until it is certain
    // that the file is damaged.
    static void ReadWhenAnswered(const std::string& folder, const std::stop_token& stop,
                                 const std::function<void()>& read);
    // An error of the disk for the player, if AskUntilAnswered has been waiting for 10 s. Otherwise empty.
    static std::string LastingError();
    // While an object of this class exists, functions that look up, list, open or read files wait for a
    // silent disk on the thread that created it, until the disk answers or a stop is requested. After that
    // request, they fail immediately.
    //
    // `folder` must contain further files on the same disk, also in folders below it. If the disk can read
    // one of them, a file that it cannot read is damaged, and the functions soon fail.
    class Patience {
      public:
        Patience(const std::string& folder, const std::stop_token& stop);
        ~Patience();
        Patience(const Patience&) = delete;
        Patience& operator=(const Patience&) = delete;
    };
    // While an object of this class exists, the functions of Files do not wait on the thread that created it:
    // if the disk does not answer, they fail immediately. This has no effect on a thread with a Patience.
    class Impatience {
      public:
        Impatience();
        ~Impatience();
        Impatience(const Impatience&) = delete;
        Impatience& operator=(const Impatience&) = delete;
        // Whether the functions of Files never wait on the calling thread.
        static bool IsOnThisThread();
    };
    // Whether the disk can read at least one file in the folder or below it right now. Empty files do not
    // count. Gives up after `most` files, because a failing disk can take long for each, and if a stop is
    // requested.
    static bool DiskAnswers(const std::string& folder, int most = 200, const std::stop_token& stop = {});

    // Exists looks for a regular file, FolderExists for a folder. Both also return true if the disk cannot
    // tell right now: a file must not count as missing because of that. An attempt to read it then throws.
    static bool Exists(const std::string& path);
    static bool FolderExists(const std::string& path);
    // Returns -1 if there is no such file. Throws if the disk cannot tell right now.
    static std::int64_t Size(const std::string& path);
    // The number of bytes of a file that take disk space: less than Size if the file has holes. Returns -1 if
    // there is no such file. Throws if the disk cannot tell right now.
    static std::int64_t SpaceOf(const std::string& path);
    static ByteBuffer ReadAll(const std::string& path);
    static std::string ReadText(const std::string& path);

    // Writes a file, new or existing, either completely or not at all, even if the device loses power: writes
    // `path` + ".tmp" first and renames it. On return, the data is on the disk (fsync).
    static void Replace(const std::string& path, std::span<const std::uint8_t> contents);
    static void Replace(const std::string& path, std::string_view contents);

    // Replaces an existing file with the new name in one step. The new name survives a power failure only
    // after SyncFolder.
    static void Rename(const std::string& from, const std::string& to);
    // Deletes a file. Does nothing if there is none.
    static void Delete(const std::string& path);
    // Deletes a folder with everything in it, or a file. Does nothing if there is none, or if the path is
    // empty.
    static void DeleteTree(const std::string& path);
    // Creates the folder and all missing folders above it.
    static void CreateFolders(const std::string& path);
    // Calls fsync for the folder, so that new, changed and deleted names in it survive a power failure.
    static void SyncFolder(const std::string& path);

    // NamesIn returns the sorted names of everything directly in this folder, FoldersIn those of the folders.
    // Empty if it does not exist. Throws if the disk cannot list the folder right now. If the disk cannot
    // tell what a single entry is, FoldersIn and FilesBelow include it.
    static std::vector<std::string> NamesIn(const std::string& folder);
    static std::vector<std::string> FoldersIn(const std::string& folder);
    // The sorted paths of all files in this folder and the folders below it, relative to it and with "/" as
    // the separator. Throws if the disk cannot list one of these folders right now.
    static std::vector<std::string> FilesBelow(const std::string& folder);
    // The free space of the folder's disk in bytes, or INT64_MAX if it is unknown. On iPhones, this includes
    // files that the system deletes when an app needs their space.
    static std::int64_t FreeSpace(const std::string& folder);
    // A number that is the same for all folders on the same disk.
    static std::uint64_t DiskId(const std::string& folder);

    static std::string Join(std::string_view folder, std::string_view name);
    // The path of the folder that contains this file or folder; empty if `path` is only a name.
    static std::string Parent(const std::string& path);
};

// An open file. Any number of threads may call ReadAt at the same time.
class FileHandle {
  public:
    // Write and Append create a missing file, and can also read. Write deletes the content of an existing
    // file, and Append keeps it.
    enum class Mode { Read, Write, Append };

    FileHandle() = default;
    FileHandle(const std::string& path, Mode mode);
    ~FileHandle();
    FileHandle(FileHandle&& other) noexcept;
    FileHandle& operator=(FileHandle&& other) noexcept;

    explicit operator bool() const { return _descriptor >= 0; }
    std::int64_t Size() const;
    // Returns the number of bytes read. It is smaller than `into` only at the end of the file.
    std::size_t ReadAt(std::int64_t position, std::span<std::uint8_t> into) const;
    // Writes after the bytes of the previous Write. The first call writes at the end that the file had when
    // it was opened. WriteAt does not change this position. Truncate may move it back to the new end.
    void Write(std::span<const std::uint8_t> bytes);
    void WriteAt(std::int64_t position, std::span<const std::uint8_t> bytes);
    void Truncate(std::int64_t size);
    // Gives the disk space of the bytes between two positions back, and leaves a hole, which is read as
    // zeros. The size of the file stays the same. A block of the disk with other bytes is not changed at all.
    // Returns false if the disk does not support holes.
    bool MakeHole(std::int64_t from, std::int64_t to);
    // Waits until everything that was written is on the disk (fsync).
    void Sync();
    void Close();

  private:
    [[noreturn]] void Fail(const char* action) const;

    int _descriptor = -1;
    std::string _path;
};

// Locks a folder against other FolderLocks (flock), and creates it if necessary. The constructor throws an
// InvalidOperationException if the folder is already locked, by another process or by this one. The lock ends
// with this object, or with the process, even if that crashes. If the folder cannot be created, or its disk
// does not support locks, nothing is locked.
class FolderLock {
  public:
    explicit FolderLock(const std::string& path);
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

  private:
    int _descriptor;
};

}  // namespace Velmora
