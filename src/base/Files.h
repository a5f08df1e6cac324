// Files and folders of the device. Every failure throws an IoException that names the path; a read that fails
// for a reason that may pass is tried again for some 60 ms, but not frame after frame. An empty folder name
// stands for the current folder.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/Bytes.h"

namespace Velmora {

class Files {
  public:
    // Whether there is a regular file, or a folder, with this name. Both also return true if the disk does
    // not answer: a file must not count as missing because of that. Reading it then throws.
    static bool Exists(const std::string& path);
    static bool FolderExists(const std::string& path);
    // Returns -1 if there is no such file. Throws if the disk does not answer.
    static std::int64_t Size(const std::string& path);
    static ByteBuffer ReadAll(const std::string& path);
    static std::string ReadText(const std::string& path);

    // All or nothing: writes beside the file under ".tmp", renames that over the file, and has both on the
    // disk on return.
    static void Replace(const std::string& path, std::span<const std::uint8_t> bytes);
    static void Replace(const std::string& path, std::string_view text);

    // Over an existing file in one step. SyncFolder brings the new name to the disk.
    static void Rename(const std::string& from, const std::string& to);
    static void Delete(const std::string& path);      // nothing happens where there is none
    static void DeleteTree(const std::string& path);  // the same, also for an empty name
    static void CreateFolders(const std::string& path);
    static void SyncFolder(const std::string& path);

    // Names in the folder, sorted; empty where there is no folder.
    static std::vector<std::string> FilesIn(const std::string& folder);
    static std::vector<std::string> FoldersIn(const std::string& folder);
    // Paths of all files below the folder, relative to it, with "/" between the parts; sorted.
    static std::vector<std::string> FilesBelow(const std::string& folder);
    // How many bytes the folder's disk still takes; INT64_MAX where it does not tell.
    static std::int64_t FreeRoom(const std::string& folder);
    // The same number for all folders of one disk.
    static std::uint64_t DiskOf(const std::string& folder);

    static std::string Join(std::string_view folder, std::string_view name);
    static std::string Parent(const std::string& path);
};

// An open file. Reads name their position, so one handle serves many threads.
class FileHandle {
  public:
    enum class Mode { Read, Write, Append };  // Write makes the file anew; Append keeps it

    FileHandle() = default;
    FileHandle(const std::string& path, Mode mode);
    ~FileHandle();
    FileHandle(FileHandle&& other) noexcept;
    FileHandle& operator=(FileHandle&& other) noexcept;

    explicit operator bool() const { return _descriptor >= 0; }
    std::int64_t Size() const;
    // Gives the count of bytes read, less than asked for only at the file's end.
    std::size_t ReadAt(std::int64_t position, std::span<std::uint8_t> into) const;
    void Write(std::span<const std::uint8_t> bytes);  // after the last write, or at the end
    void WriteAt(std::int64_t position, std::span<const std::uint8_t> bytes);
    void Truncate(std::int64_t size);
    void Sync();  // to the disk
    void Close();

  private:
    [[noreturn]] void Fail(const char* what) const;

    int _descriptor = -1;
    std::string _path;
};

// Keeps a folder, made where there is none, for one process: throws an InvalidOperationException while
// another has it. The system lets go of it however the process ends.
class FolderLock {
  public:
    explicit FolderLock(const std::string& name);
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

  private:
    int _descriptor;
};

}  // namespace Velmora
