/*
 * Fetches the server's list of game data, downloads batches of files, and compares stored files
 * with the list. Manifest gets the list as text, and Parse turns it into the map that Bundle and
 * Verify use to judge sizes and hashes. Bundle reads one response as a row of records and passes
 * the content piece by piece to an IncomingFile, which hashes it on arrival and puts it in its
 * final place in Store. The progress counters are atomic, so that other threads can read them
 * during a transfer.
 */
#include "data/delivery/DataBundles.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <mutex>

#include "base/Compression.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "data/delivery/DataLink.h"
#include "data/store/DataPak.h"
#include "data/store/ShortHash.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"

namespace Velmora::World {

std::string DataBundles::LocalList() { return Files::Join(Platform::App::DataFolder, "manifest2.txt"); }
std::string DataBundles::LocalHash() { return Files::Join(Platform::App::DataFolder, "manifest2.hash"); }

// Deletes the version before the list, so that an interruption between the two steps cannot leave
// a version without its list. Syncing the folder makes both deletions last.
void DataBundles::ForgetList() {
    Files::Delete(LocalHash());
    Files::Delete(LocalList());
    Files::SyncFolder(Platform::App::DataFolder);
}

std::string DataBundles::Variant() {
    static const std::string& variant = Forever<std::string>(Platform::Device::HasAstc ? "kqt,zvt" : "zvt");
    return variant;
}

// ---- The list

DataList DataBundles::Parse(std::string_view text) {
    // A line has a path, a size and a hash, separated by tabs, such as "cars.txt", "120" and the
    // hash. Further fields are ignored, and if a path occurs twice, the later line wins.
    DataList list;
    int codeFiles = 0;  // game code that older versions of the app downloaded as data
    for (const std::string_view line : Split(text, '\n')) {
        if (line.starts_with("code/")) {
            ++codeFiles;
            continue;
        }
        const auto fields = Split(line, '\t');
        if (fields.size() < 3 || !IsSafePath(fields[0])) continue;
        if (const auto size = ToNumber<std::int64_t>(fields[1]); size && *size >= 0 && *size <= LargestFile)
            list[std::string(fields[0])] = {*size, std::string(Trim(fields[2]))};
    }
    if (codeFiles > 0)
        Log::Info(
            fmt::format("data list: {} code file(s) of the old system left out - never downloaded, never "
                        "loaded ({} files kept)",
                        codeFiles, list.size()));
    return list;
}

std::optional<std::string> DataBundles::Manifest(std::string_view have) {
    Conn conn(_host, _stop);
    std::string path = "/manifest2?v=" + Variant();
    if (!have.empty()) path += fmt::format("&have={}", have);
    const Conn::Response response = conn.Send("GET", path);
    if (!response.Head.IsOk()) return std::nullopt;
    // The body is read at its transferred length and unpacked afterwards, with a limit on the
    // unpacked size.
    ByteBuffer body = conn.Stream.ReadBody(response.Length);
    if (response.Head.HasLineStartingWith("Content-Encoding: gzip"))
        body = Gunzip(body, HttpStream::LargestBody);
    return std::string(body.begin(), body.end());
}

// ---- Requests

namespace {

// A file that is being received. If the disk cannot store it, the rest is received all the same, because
// other files follow over the same connection. Adds the received bytes to `got`, and subtracts them again if
// the file is not stored in the end: it will be downloaded again.
class IncomingFile {
  public:
    IncomingFile(const std::string& path, std::int64_t size, const std::string& root,
                 std::atomic<std::int64_t>& got, const std::stop_token& stop)
        : _got(got),
          _stop(stop),
          _path(path),
          _target(Files::Join(root, path)),
          _isPacked(DataPak::On() && DataPak::Group(path)),
          _inMemory(_isPacked && size <= DataBundles::LargestInMemory) {
        // A file for a pack collects in memory if it is small enough. Any other file needs its
        // folder first, and then grows under the temporary name, so the final name never shows a
        // half-received file.
        Try([&] {
            if (_inMemory) return _bytes.reserve(static_cast<std::size_t>(size));
            Files::CreateFolders(Files::Parent(_target));
            _file = FileHandle(PartPath(), FileHandle::Mode::Write);
        });
    }

    ~IncomingFile() {
        // Also runs when an exception ends the transfer in the middle of a file, so Got loses
        // exactly the bytes that this object has added.
        if (!_isStored) _got -= _count;
    }
    IncomingFile(const IncomingFile&) = delete;
    IncomingFile& operator=(const IncomingFile&) = delete;

    void Append(std::span<const std::uint8_t> piece) {
        // Counting and hashing go on after a disk error, while Try skips the writing. The count
        // must cover all pieces, since the destructor subtracts it.
        _count += static_cast<std::int64_t>(piece.size());
        _got += static_cast<std::int64_t>(piece.size());
        _hasher.Add(piece);
        if (_inMemory)
            _bytes.insert(_bytes.end(), piece.begin(), piece.end());
        else
            Try([&] { _file.Write(piece); });
    }
    // Call this once, when the file is complete.
    std::string Hash() { return ShortHash(_hasher.Finish()); }

    // Stores the complete file in its pack or as a loose file. Returns false if the disk could not do this.
    // If the disk does not answer, waits for it, because the file would have to be downloaded again.
    bool Store() {
        // Waits for the file that is about to change: the pack of this path, or the temporary
        // file.
        DataBundles::WaitBeforeChanging(
            _isPacked ? DataPak::Store().PakPath(*DataPak::Group(_path)) : PartPath(), _stop);
        Try([&] {
            if (_inMemory)
                DataPak::Write(_path, _bytes);
            else if (!_isPacked || !DataPak::WriteFile(_path, PartPath()))
                DataBundles::Replace(PartPath(), _target);
            if (_isPacked) DataPak::Store().FlushEvery(5000);
        });
        // The result is saved before DeletePart runs, because DeletePart clears _hasFailed.
        _isStored = !_hasFailed;
        if (_hasFailed) DeletePart();
        return _isStored;
    }
    void DeletePart() {
        if (_inMemory) return;
        // Without this reset, Try would skip the deletion after an earlier failure, and the
        // temporary file would stay.
        _hasFailed = false;
        Try([&] { Files::Delete(PartPath()); });
    }

  private:
    std::string PartPath() const { return _target + ".part"; }
    // Does the work, unless an earlier step has already failed. Logs an error of the disk.
    template <class F> void Try(F work) {
        // After the first failure, later steps are skipped, so a file with a gap is never stored.
        // Exceptions other than IoException pass through to the caller.
        if (_hasFailed) return;
        try {
            work();
        } catch (const IoException& error) {
            Log::Warning(fmt::format("data: {}: {}", _path, error.what()));
            _hasFailed = true;
        }
    }

    // Both references belong to the DataBundles object that runs the download, which must outlive
    // this one.
    std::atomic<std::int64_t>& _got;
    const std::stop_token& _stop;
    std::int64_t _count = 0;  // received bytes
    const std::string _path, _target;
    // Must be declared before _inMemory, whose initial value is computed from it.
    const bool _isPacked;
    const bool _inMemory;  // collects the file in _bytes, otherwise in _file
    bool _hasFailed = false, _isStored = false;
    ByteBuffer _bytes;
    FileHandle _file;
    Md5Hasher _hasher;
};

}  // namespace

DataBundles::Conn::Conn(const std::string& host, const std::stop_token& stop)
    : Stream(DataLink::Open(host, {30'000, 30'000, 30'000}, stop)), _host(host) {}

DataBundles::Conn::Response DataBundles::Conn::Send(std::string_view method, std::string_view path,
                                                    std::string_view body) {
    Stream.Send(fmt::format("{} {} HTTP/1.1\r\nHost: {}\r\nAccept-Encoding: gzip\r\nContent-Length: {}\r\n"
                            "Connection: keep-alive\r\n\r\n",
                            method, path, _host, body.size()),
                std::span(reinterpret_cast<const std::uint8_t*>(body.data()), body.size()));
    Response response{Stream.ReadHead(), 0};
    // Without a length in the head, the body counts as empty, and Bundle then finds no records.
    response.Length = response.Head.LastNumber("Content-Length").value_or(0);
    if (response.Length < 0) throw IoException(fmt::format("bad answer length {}", response.Length));
    return response;
}

// The body of the response has a record for each file: the length of the path (2 bytes), the path, the size
// of the file (8 bytes, negative if the server does not have it), and the content.
void DataBundles::Bundle(Conn& conn, const DataPaths& batch, const DataList& list, const std::string& root,
                         DataPathSet& got) {
    // The paths are separated by line breaks, so none may contain one. Paths from Parse cannot,
    // because it splits the list there.
    const auto response = conn.Send("POST", "/bundle", fmt::format("{}", fmt::join(batch, "\n")));
    if (!response.Head.IsOk()) throw IoException(fmt::format("/bundle: {}", response.Head.StatusLine()));

    // The bytes of the response that are not yet accounted for. A record for "field/a.txt" with
    // 100 bytes of content takes 2 + 11 + 8 + 100 = 121 bytes, so `left` goes from 121 to 119,
    // 108, 100 and 0.
    std::int64_t left = response.Length;
    const auto read = [&](std::span<std::uint8_t> into) {
        left -= static_cast<std::int64_t>(into.size());
        if (left < 0) throw IoException("/bundle: a record is larger than the answer");
        conn.Stream.ReadFully(into);
    };
    while (left > 0) {
        std::array<std::uint8_t, 8> number;
        read(std::span(number).first(2));
        std::string path(LoadLittle<std::uint16_t>(number.data()), '\0');
        read({reinterpret_cast<std::uint8_t*>(path.data()), path.size()});
        read(number);
        const auto size = LoadLittle<std::int64_t>(number.data());
        // No content follows a negative size, so the next record begins right here.
        if (size < 0) {
            Log::Warning(fmt::format("data: {} is not on the server", path));
            HasWastedFiles = true;
            continue;
        }
        // Checked before any content is read, because reading past the end of this response would
        // wait for bytes that do not belong to it.
        if (size > left) throw IoException("/bundle: a record is larger than the answer");
        left -= size;
        const auto receive = [&](const HttpStream::UsePiece& use) {
            if (conn.Stream.ReadPieces(size, use) > 0)
                throw IoException(fmt::format("server closed in {}", path));
        };
        // The content must be read even though it is not wanted, or the loop would take its first
        // bytes for the next record.
        if (!IsSafePath(path)) {
            receive([](auto) {});  // skips the content
            continue;
        }

        // Lives for one round of the loop, so its destructor corrects Got before the next record
        // is read.
        IncomingFile file(path, size, root, Got, _stop);
        receive([&file](auto piece) { file.Append(piece); });
        const std::string hash = file.Hash();
        const auto listed = list.find(path);
        const bool isWrong = listed != list.end() && listed->second != DataFile{size, hash};
        if (isWrong) {
            Log::Warning(fmt::format("data: {} came wrong ({} bytes, {}; list {}, {})", path, size, hash,
                                     listed->second.Size, listed->second.Hash));
            // The object stays marked as not stored, so its bytes are subtracted from Got when it
            // is destroyed.
            file.DeletePart();
        }
        if (isWrong || !file.Store()) {
            HasWastedFiles = true;
            continue;
        }
        // The path can be moved away here because IncomingFile has its own copy.
        got.insert(std::move(path));
        ++Done;
    }
}

void DataBundles::Replace(const std::string& part, const std::string& target) {
    // The content must reach the disk before the new name does. Otherwise a loss of power could
    // leave the final name on an incomplete file. Opening for appending keeps what is already
    // there.
    FileHandle(part, FileHandle::Mode::Append).Sync();
    Files::Rename(part, target);
    // The caller will note in the saved list that the file is there, so its new name must be safe on the
    // disk.
    Files::SyncFolder(Files::Parent(target));
}

// ---- Local files

void DataBundles::DeleteUnfinished(const std::string& root, const DataList& list) {
    // The paths are relative to the root, like those in the list. A leftover "field/a.txt.part" is
    // deleted, unless the list has a file with just that name.
    for (const std::string& path : Files::FilesBelow(root))
        if ((path.ends_with(".part") || path.ends_with(".tmp")) && !list.contains(path))
            Files::Delete(Files::Join(root, path));
}

std::string DataBundles::TextOf(const std::string& file, const std::stop_token& stop) {
    std::string text;
    Files::ReadWhenAnswered(Platform::App::DataFolder, stop,
                            [&] { text = Files::Size(file) < 0 ? "" : Files::ReadText(file); });
    return text;
}

void DataBundles::WaitBeforeChanging(const std::string& file, const std::stop_token& stop) {
    // Opens an existing file for reading and closes it at once, as a test of whether the disk
    // answers. A missing file needs no test.
    Files::ReadWhenAnswered(Platform::App::DataFolder, stop, [&file] {
        if (Files::Size(file) >= 0) FileHandle(file, FileHandle::Mode::Read);
    });
}

std::string DataBundles::HashOf(const std::string& file, const std::stop_token& stop) {
    return ShortHashOfFile(file, stop);
}

DataPaths DataBundles::Verify(const DataList& list, const std::string& root,
                              const std::function<void(int done)>& progress, const std::stop_token& stop) {
    // Pointers give the threads access by index without copying the entries. They stay valid
    // because the map is not changed here.
    std::vector<const DataList::value_type*> files;
    for (const auto& file : list) files.push_back(&file);
    std::atomic<std::size_t> next = 0;
    std::atomic<int> done = 0;
    std::mutex needMutex;
    DataPaths need;

    const auto isGood = [&](const std::string& path, const DataFile& file, ByteBuffer& buffer) {
        // If a pack has the file, its copy alone decides, just as GameData prefers it: a good
        // loose file does not make up for a bad packed one. The sizes are compared first, which
        // avoids reading and hashing files that cannot match.
        const std::int64_t stored = DataPak::SizeOf(path);
        const std::string loose = Files::Join(root, path);
        bool good = false;
        const auto check = [&] {
            good = stored >= 0 ? stored == file.Size && DataPak::TryRead(path, buffer) &&
                                     ShortHash(buffer) == file.Hash
                               : Files::Size(loose) == file.Size && HashOf(loose) == file.Hash;
        };
        Files::ReadWhenAnswered(DataPak::On() ? Platform::App::DataFolder : root, stop, check);
        return good;
    };
    // Uses 2 threads if the number of cores is unknown, which is reported as 0, and 6 on a device
    // with 8 cores.
    const int threads = std::clamp(static_cast<int>(std::thread::hardware_concurrency()), 2, 6);
    RunOnThreads({{"DataVerify", threads, [&] {
                       ByteBuffer buffer;
                       DataPaths bad;
                       // Each thread takes the next free index, so no file is checked twice and
                       // large files do not hold up the others. A stop request is noticed between
                       // two files.
                       for (std::size_t i; !stop.stop_requested() && (i = next++) < files.size();) {
                           const auto& [path, file] = *files[i];
                           if (!isGood(path, file, buffer)) bad.push_back(path);
                           // With 300 files, progress gets 128 and 256 here, and 300 from the call
                           // after the threads have ended.
                           if (const int count = ++done; count % 128 == 0) progress(count);
                       }
                       // The threads collect their results separately and take the lock once, at
                       // the end.
                       std::scoped_lock lock(needMutex);
                       need.insert(need.end(), bad.begin(), bad.end());
                   }}});
    // After a stop, the unchecked files are absent from `need`, so returning it would make them
    // look good.
    ThrowIfStopped(stop);
    progress(done);
    // The threads finish in varying order, so sorting is needed for a fixed result.
    std::ranges::sort(need);
    return need;
}

// The tests go from the general to the special: "cars.txt" gives 1, "field/kr/a" 2, "field/tex/a"
// 3, and "field/a" 4.
int DataBundles::Order(std::string_view path) {
    if (path.starts_with("code/")) return 0;
    if (!path.starts_with("field/")) return 1;
    if (path.starts_with("field/kr/")) return 2;
    return path.starts_with("field/tex/") ? 3 : 4;
}

void DataBundles::SortByOrder(DataPaths& paths) {
    // Of the files with the same Order, loose ones come first, because they free the space of the files that
    // they replace.
    std::ranges::stable_partition(paths, [](const std::string& path) { return !DataPak::Group(path); });
    // This sort must be stable to keep loose files first within the same Order. If "field/a" is
    // packed and "field/b" and "cars.txt" are loose, the result is "cars.txt", "field/b",
    // "field/a".
    std::ranges::stable_sort(paths, {}, Order);
}

}  // namespace Velmora::World
