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
    DataList list;
    int code = 0;
    for (const std::string_view line : Split(text, '\n')) {
        if (line.starts_with("code/")) {
            ++code;
            continue;
        }
        const auto fields = Split(line, '\t');
        if (fields.size() < 3 || !IsSafePath(fields[0])) continue;
        if (const auto size = ToNumber<std::int64_t>(fields[1]); size && *size >= 0 && *size <= LargestFile)
            list[std::string(fields[0])] = {*size, std::string(Trim(fields[2]))};
    }
    if (code > 0)
        Log::Info(
            fmt::format("data list: {} code file(s) of the old system left out - never downloaded, never "
                        "loaded ({} files kept)",
                        code, list.size()));
    return list;
}

std::optional<std::string> DataBundles::Manifest(std::string_view have) {
    Conn conn(_host, _stop);
    std::string path = "/manifest2?v=" + Variant();
    if (!have.empty()) path += fmt::format("&have={}", have);
    const Conn::Answer answer = conn.Send("GET", path);
    if (!answer.Head.IsOk()) return std::nullopt;
    ByteBuffer body = conn.Stream.ReadBody(answer.Length);
    if (answer.Head.HasLineStartingWith("Content-Encoding: gzip"))
        body = Gunzip(body, HttpStream::LargestBody);
    return std::string(body.begin(), body.end());
}

// ---- Requests

namespace {

// Where a file goes while it arrives. A fault of the disk costs this file alone, not the connection. Bytes of
// a file that is not stored in the end are taken off `got`: they come again.
class Landing {
  public:
    Landing(const std::string& path, std::int64_t size, const std::string& root,
            std::atomic<std::int64_t>& got)
        : _got(got),
          _path(path),
          _target(Files::Join(root, path)),
          _isPacked(DataPak::On() && DataPak::Group(path)),
          _inMemory(_isPacked && size <= DataBundles::LargestInMemory) {
        Try([&] {
            if (_inMemory) return _bytes.reserve(static_cast<std::size_t>(size));
            Files::CreateFolders(Files::Parent(_target));
            _file = FileHandle(Part(), FileHandle::Mode::Write);
        });
    }

    ~Landing() {
        if (!_isStored) _got -= _count;
    }
    Landing(const Landing&) = delete;
    Landing& operator=(const Landing&) = delete;

    void Take(std::span<const std::uint8_t> piece) {
        _count += static_cast<std::int64_t>(piece.size());
        _got += static_cast<std::int64_t>(piece.size());
        _hasher.Add(piece);
        if (_inMemory)
            _bytes.insert(_bytes.end(), piece.begin(), piece.end());
        else
            Try([&] { _file.Write(piece); });
    }
    std::string Hash() { return ShortHash(_hasher.Finish()); }

    // False when the disk refuses it.
    bool Store() {
        Try([&] {
            if (_inMemory)
                DataPak::Write(_path, _bytes);
            else if (!_isPacked || !DataPak::WriteFile(_path, Part()))
                DataBundles::Replace(Part(), _target);
            if (_isPacked) DataPak::Store().FlushEvery(5000);
        });
        _isStored = !_hasFailed;
        if (_hasFailed) Drop();
        return _isStored;
    }
    void Drop() {
        if (_inMemory) return;
        _hasFailed = false;
        Try([&] { Files::Delete(Part()); });
    }

  private:
    std::string Part() const { return _target + ".part"; }
    template <class F> void Try(F work) {
        if (_hasFailed) return;
        try {
            work();
        } catch (const IoException& error) {
            Log::Warning(fmt::format("data: {}: {}", _path, error.what()));
            _hasFailed = true;
        }
    }

    std::atomic<std::int64_t>& _got;
    std::int64_t _count = 0;
    const std::string _path, _target;
    const bool _isPacked, _inMemory;
    bool _hasFailed = false, _isStored = false;
    ByteBuffer _bytes;
    FileHandle _file;
    Md5Hasher _hasher;
};

}  // namespace

DataBundles::Conn::Conn(const std::string& host, const std::stop_token& stop)
    : Stream(DataLink::Open(host, {30'000, 30'000, 30'000}, stop)), _host(host) {}

DataBundles::Conn::Answer DataBundles::Conn::Send(std::string_view method, std::string_view path,
                                                  std::string_view body) {
    Stream.Send(fmt::format("{} {} HTTP/1.1\r\nHost: {}\r\nAccept-Encoding: gzip\r\nContent-Length: {}\r\n"
                            "Connection: keep-alive\r\n\r\n",
                            method, path, _host, body.size()),
                std::span(reinterpret_cast<const std::uint8_t*>(body.data()), body.size()));
    Answer answer{Stream.ReadHead(), 0};
    answer.Length = answer.Head.LastNumber("Content-Length").value_or(0);
    if (answer.Length < 0) throw IoException(fmt::format("bad answer length {}", answer.Length));
    return answer;
}

// The answer is a row of records: length of the path (2 bytes), path, size (8 bytes), bytes of the file.
void DataBundles::Bundle(Conn& conn, const DataPaths& batch, const DataList& list, const std::string& root,
                         DataPathSet& got) {
    const auto answer = conn.Send("POST", "/bundle", fmt::format("{}", fmt::join(batch, "\n")));
    if (!answer.Head.IsOk()) throw IoException(fmt::format("/bundle: {}", answer.Head.StatusLine()));

    std::int64_t left = answer.Length;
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
        if (size < 0) {
            Log::Warning(fmt::format("data: {} is not on the server", path));
            continue;
        }
        if (size > left) throw IoException("/bundle: a record is larger than the answer");
        left -= size;
        const auto receive = [&](const HttpStream::Take& take) {
            if (conn.Stream.ReadPieces(size, take) > 0)
                throw IoException(fmt::format("server closed in {}", path));
        };
        if (!IsSafePath(path)) {
            receive([](auto) {});
            continue;
        }

        Landing landing(path, size, root, Got);
        receive([&landing](auto piece) { landing.Take(piece); });
        const std::string hash = landing.Hash();
        if (const auto listed = list.find(path);
            listed != list.end() && listed->second != DataFile{size, hash}) {
            Log::Warning(fmt::format("data: {} came wrong ({} bytes, {}; list {}, {})", path, size, hash,
                                     listed->second.Size, listed->second.Hash));
            landing.Drop();
            continue;
        }
        if (!landing.Store()) continue;
        got.insert(std::move(path));
        ++Done;
    }
}

void DataBundles::Replace(const std::string& part, const std::string& target) {
    FileHandle(part, FileHandle::Mode::Append).Sync();
    Files::Rename(part, target);
    Files::SyncFolder(Files::Parent(target));  // or a list that is written next could outlive the new name
}

// ---- Local files

void DataBundles::DeleteUnfinished(const std::string& root, const DataList& list) {
    for (const std::string& path : Files::FilesBelow(root))
        if ((path.ends_with(".part") || path.ends_with(".tmp")) && !list.contains(path))
            Files::Delete(Files::Join(root, path));
}

std::string DataBundles::HashOf(const std::string& file) { return ShortHashOfFile(file); }

DataPaths DataBundles::Verify(const DataList& list, const std::string& root,
                              const std::function<void(int done)>& progress, const std::stop_token& stop) {
    std::vector<const DataList::value_type*> files;
    for (const auto& file : list) files.push_back(&file);
    std::atomic<std::size_t> next = 0;
    std::atomic<int> done = 0;
    std::mutex gate;
    DataPaths need;

    const auto isGood = [&](const std::string& path, const DataFile& file, ByteBuffer& buffer) {
        try {
            const std::int64_t stored = DataPak::SizeOf(path);
            if (stored >= 0)
                return stored == file.Size && DataPak::TryRead(path, buffer) &&
                       ShortHash(buffer) == file.Hash;
            const std::string loose = Files::Join(root, path);
            return Files::Size(loose) == file.Size && HashOf(loose) == file.Hash;
        } catch (const std::exception&) {
            return false;
        }
    };
    const int threads = std::clamp(static_cast<int>(std::thread::hardware_concurrency()), 2, 6);
    RunOnThreads({{"DataVerify", threads, [&] {
                       ByteBuffer buffer;
                       DataPaths bad;
                       for (std::size_t i; !stop.stop_requested() && (i = next++) < files.size();) {
                           const auto& [path, file] = *files[i];
                           if (!isGood(path, file, buffer)) bad.push_back(path);
                           if (const int count = ++done; count % 128 == 0) progress(count);
                       }
                       std::scoped_lock lock(gate);
                       need.insert(need.end(), bad.begin(), bad.end());
                   }}});
    ThrowIfStopped(stop);
    progress(done);
    return need;
}

int DataBundles::Order(std::string_view path) {
    if (path.starts_with("code/")) return 0;
    if (!path.starts_with("field/")) return 1;
    if (path.starts_with("field/kr/")) return 2;
    return path.starts_with("field/tex/") ? 3 : 4;
}

void DataBundles::SortByOrder(DataPaths& paths) {
    // Among equals loose files come first: they give back the room of those that they replace.
    std::ranges::stable_partition(paths, [](const std::string& path) { return !DataPak::Group(path); });
    std::ranges::stable_sort(paths, {}, Order);
}

}  // namespace Velmora::World
