#include "data/delivery/PackDownload.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "data/delivery/DataCdn.h"
#include "data/delivery/DataLink.h"
#include "data/delivery/DataUnpack.h"
#include "data/store/DataPak.h"
#include "data/store/PackIndex.h"
#include "data/store/ShortHash.h"
#include "platform/device/App.h"

namespace Velmora::World {

namespace {

std::string ListPath(const std::string& group) { return Files::Join(DataPak::Root(), group + ".list"); }

// Whether the index of a pack has all files of this list with the listed sizes, in any order, and whether all
// its files lie within the pack.
bool HasListedFiles(std::span<const std::uint8_t> index, std::string_view list, std::int64_t packSize) try {
    PackIndexReader reader(index);
    std::map<std::string_view, std::int64_t> sizes;  // by path
    for (std::int32_t i = 0; i < reader.Count(); ++i) {
        const PackIndexEntry entry = reader.Next();
        if (entry.Offset < 0 || entry.Size < 0 || entry.Size > packSize - entry.Offset) return false;
        sizes[entry.Path] = entry.Size;
    }
    return std::ranges::all_of(DataBundles::Parse(list), [&sizes](const auto& file) {
        const auto found = sizes.find(file.first);
        return found != sizes.end() && found->second == file.second.Size;
    });
} catch (const std::exception&) {
    return false;
}

// Whether the server is overloaded or broken for the moment. This does not tell whether it has the file.
bool IsBusy(const HttpHead& head) {
    const int status = head.Status();
    return status == 408 || status == 429 || status / 100 == 5;
}

}  // namespace

std::vector<PackDownload::Pack> PackDownload::ParseIndex(std::string_view text) {
    const bool hasCompressedTextures = ToLower(DataBundles::Variant()).find("kqt") != std::string::npos;
    std::vector<Pack> packs;
    for (const std::string_view line : Split(text, '\n')) {
        const auto fields = Split(line, '\t');
        const auto size = fields.size() < 6 ? std::nullopt : ToNumber<std::int64_t>(fields[1]);
        if (!size || *size < 0 || *size > LargestFile) continue;
        const std::string_view group = fields[0];
        if (!IsSafePath(group) || group.find_first_of("/\\") != group.npos || group.find("..") != group.npos)
            continue;
        // The server may also have packs for newer versions of the app. In this version, their files must be
        // loose ones, and are downloaded separately.
        if (!IsPackGroup(group)) continue;
        if (group == "field_tex" && !hasCompressedTextures) continue;
        const auto sizeAt = [&fields](std::size_t i) {
            return std::clamp<std::int64_t>(ToNumber<std::int64_t>(fields[i]).value_or(0), 0, LargestFile);
        };
        packs.push_back({std::string(group), *size, std::string(Trim(fields[2])), sizeAt(3), sizeAt(4),
                         std::string(Trim(fields[5]))});
    }
    return packs;
}

std::optional<DataList> PackDownload::FetchPacks(std::atomic<std::int64_t>& size, NeededSpace& space) {
    if (!DataPak::On()) return std::nullopt;
    std::vector<Pack> packs;
    try {
        packs = ParseIndex(GetText("/paks/index.txt"));
    } catch (const std::exception& error) {
        Log::Warning(fmt::format("data packs: {} - file by file", error.what()));
    }
    if (packs.empty()) return std::nullopt;
    Files::CreateFolders(DataPak::Root());
    _got = 0;
    size = 0;
    for (const Pack& pack : packs) size += pack.Size;
    MakeSpace(packs, space);

    std::mutex resultMutex;  // guards the next two variables
    DataList rightFiles;
    std::vector<std::string> errors;
    std::atomic<std::size_t> next = 0;
    const auto work = [&] {
        for (std::size_t i; !_stop.stop_requested() && (i = next++) < packs.size();) {
            try {
                const std::string list = FetchPack(packs[i]);
                if (!HasListedContent(packs[i], list)) continue;
                DataList files = DataBundles::Parse(list);
                std::scoped_lock lock(resultMutex);
                for (auto& [path, file] : files) rightFiles[path] = std::move(file);
            } catch (const std::exception& error) {
                Log::Warning(fmt::format("data packs: {}: {}", packs[i].Group, error.what()));
                std::scoped_lock lock(resultMutex);
                errors.emplace_back(error.what());
            }
        }
    };
    RunOnThreads({{"DataPack", std::min(DataUnpack::PackStreams, static_cast<int>(packs.size())), work}});
    ThrowIfStopped(_stop);
    Log::Info(fmt::format("data packs: {} of {} packs in place, {} files; {}", packs.size() - errors.size(),
                          packs.size(), rightFiles.size(), DataPak::Store().Summary()));
    if (errors.empty()) return rightFiles;
    const std::string text = fmt::format("{} แพ็กโหลดไม่สำเร็จ ({})", errors.size(), errors.front());
    if (_hasFailedInVain) throw WastedDownloadException(text);
    throw IoException(text);
}

void PackDownload::MakeSpace(const std::vector<Pack>& packs, NeededSpace& space) const {
    std::vector<std::string> outdated;
    std::int64_t oldSize = 0, missing = 0;
    for (const Pack& pack : packs) {
        if (IsInPlace(pack)) continue;
        outdated.push_back(pack.Group);
        const std::string pak = DataPak::Store().PakPath(pack.Group);
        oldSize += std::max<std::int64_t>(0, Files::SpaceOf(pak));
        // Subtract the part that was already received. If it is of another version, it will be deleted.
        missing += pack.Size - std::max<std::int64_t>(0, Files::Size(pak + ".part"));
        missing += pack.IdxSize + pack.ListSize;
    }
    NeededSpace all;
    all.Add(DataPak::Root(), -oldSize);
    all.Add(DataPak::Root(), missing);
    all.Add(space);
    space = all;
    if (space.Check()) return;
    for (const std::string& group : outdated) DataPak::Store().DeletePack(group);
}

void PackDownload::DeleteParts() {
    for (const std::string& name : Files::NamesIn(DataPak::Root()))
        if (name.ends_with(".part") || name.ends_with(".part.hash") || name.ends_with(".tmp"))
            Files::Delete(Files::Join(DataPak::Root(), name));
}

bool PackDownload::IsInPlace(const Pack& pack) const {
    const PackStore& store = DataPak::Store();
    // Do not compare the sizes: the store cuts off unused bytes at the end of a pack. If a pack has lost
    // files, PackStore::WriteOffLostFiles has deleted its hash.
    return Trim(DataBundles::TextOf(store.HashPath(pack.Group), _stop)) == pack.Hash &&
           Files::Exists(store.PakPath(pack.Group)) && Files::Exists(store.IdxPath(pack.Group)) &&
           Files::Exists(ListPath(pack.Group));
}

bool PackDownload::HasListedContent(const Pack& pack, const std::string& list) const {
    const PackStore& store = DataPak::Store();
    const auto bytesOf = [](const std::string& text) {
        return std::span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
    };
    // Read the index first, because TextOf waits as long as the disk does not answer.
    const std::string index = DataBundles::TextOf(store.IdxPath(pack.Group), _stop);
    return Files::Size(store.PakPath(pack.Group)) == pack.Size && ShortHash(bytesOf(list)) == pack.ListHash &&
           DataCdn::IdxMatches(bytesOf(index), list, pack.Size);
}

std::string PackDownload::FetchPack(const Pack& pack) {
    const PackStore& store = DataPak::Store();
    const std::string hash = store.HashPath(pack.Group);
    const std::string list = ListPath(pack.Group);
    const std::string part = store.PakPath(pack.Group) + ".part";
    const std::string partHash = part + ".hash";
    if (IsInPlace(pack)) {
        _got += pack.Size;
        return DataBundles::TextOf(list, _stop);
    }
    const bool isFirstTry = Trim(DataBundles::TextOf(partHash, _stop)) != pack.Hash;
    if (isFirstTry) Files::Delete(part);
    Files::Replace(partHash, pack.Hash);
    // Create the file now, because nothing is downloaded for an empty pack.
    FileHandle(part, FileHandle::Mode::Append);
    // If the server is far away, it saves time to download the list and the index at the same time as the
    // pack. But on a slow connection, large ones would slow the packs down so much that the CDN seems to be
    // at fault. And after a failure, the server may have published a new version. The list or the index then
    // shows it before the player pays for this pack in vain.
    constexpr std::int64_t mostParallelBytes = 64 << 10;
    const bool isParallel =
        isFirstTry && !_hasFailedInVain && pack.ListSize + pack.IdxSize <= mostParallelBytes;
    Contents contents;
    const auto fetchContents = [&] { contents = FetchContents(pack); };
    if (!isParallel) fetchContents();
    RunOnThreads({{"PackBytes", 1, [&] { DownloadPack(pack, part); }},
                  {"PackIndex", isParallel ? 1 : 0, fetchContents}});

    // The hash file gets its final name last, because a pack without it counts as missing. Everything that
    // needs disk space is written before the new pack replaces the old one, so that a full disk causes no
    // second download.
    Files::Delete(hash);
    Files::Replace(list, contents.List);
    FileHandle file(part, FileHandle::Mode::Append);
    try {
        file.Sync();
    } catch (const IoException& error) {
        // The disk may have lost bytes, but a second sync would succeed.
        Files::Delete(part);
        FailInVain(error.what());
    }
    DataPak::Store().InstallPack(pack.Group, part, contents.Index);
    Files::Rename(partHash, hash);
    Files::SyncFolder(store.Folder());
    return contents.List;
}

void PackDownload::DownloadPack(const Pack& pack, const std::string& part) {
    const std::string path = fmt::format("/paks/{}.pak", pack.Group);
    const std::string name = pack.Group + ".pak";
    // Downloads the missing rest of the pack from the data server, and returns the hash of the whole pack.
    const auto complete = [&] {
        DownloadRange(path, pack.Size - 1, part);
        const std::int64_t length = std::max<std::int64_t>(0, Files::Size(part));
        if (length != pack.Size) {
            Files::Delete(part);
            throw IoException(fmt::format("{}: {} of {} bytes", name, length, pack.Size));
        }
        // If the disk does not answer, wait for it, because the pack would be downloaded again otherwise.
        std::string hash;
        Files::ReadWhenAnswered(Platform::App::DataFolder, _stop,
                                [&] { hash = DataBundles::HashOf(part, _stop); });
        return hash;
    };

    _got += std::max<std::int64_t>(0, Files::Size(part));
    int fromCdn = DataCdn::Miss;
    if (DataCdn::Usable(_host, _stop))
        fromCdn = DataCdn::Fetch(
            _host, DataCdn::Key(pack.Hash, pack.Size, name), pack.Size, part,
            [this](std::int64_t count) { _got += count; }, _stop);
    std::string hash = complete();
    if (hash != pack.Hash && fromCdn != DataCdn::Miss) {
        DataCdn::Bad(name, fmt::format("wrong content ({})", hash));
        Files::Delete(part);
        _got -= pack.Size;
        hash = complete();
    }
    if (hash != pack.Hash) {
        Files::Delete(part);
        FailInVain(fmt::format("{} came wrong ({}, server {})", name, hash, pack.Hash));
    }
    if (fromCdn == DataCdn::Ok) DataCdn::Good();
}

PackDownload::Contents PackDownload::FetchContents(const Pack& pack) {
    // Downloads a file from the content delivery network if possible, otherwise from the data server.
    const auto get = [&](const std::string& name, const std::string& key, std::int64_t size,
                         auto isRightFromCdn, auto isRight, const char* fault) {
        if (size > 0 && DataCdn::Usable(_host, _stop))
            if (auto bytes = DataCdn::GetSmall(_host, key, size, _stop)) {
                if (isRightFromCdn(*bytes)) {
                    DataCdn::Good();
                    return std::move(*bytes);
                }
                DataCdn::Bad(name, fault);
            }
        ByteBuffer bytes = GetBytes("/paks/" + name);
        if (!isRight(bytes)) FailInVain(fmt::format("{}: {}", name, fault));
        return bytes;
    };
    const std::string listName = pack.Group + ".list";
    const std::string indexName = pack.Group + ".idx";
    const bool hasListHash = pack.ListHash.size() == 16;
    const auto isList = [&](const ByteBuffer& bytes) {
        return !hasListHash || ShortHash(bytes) == pack.ListHash;
    };
    const ByteBuffer list = get(listName, DataCdn::Key(pack.ListHash, pack.ListSize, listName),
                                hasListHash ? pack.ListSize : 0, isList, isList, "wrong content");
    Contents contents{{list.begin(), list.end()}, {}};
    contents.Index = get(
        indexName, DataCdn::Key(pack.Hash, pack.Size, indexName), pack.IdxSize,
        [&](const ByteBuffer& bytes) { return DataCdn::IdxMatches(bytes, contents.List, pack.Size); },
        [&](const ByteBuffer& bytes) { return HasListedFiles(bytes, contents.List, pack.Size); },
        "does not match its list");
    return contents;
}

void PackDownload::FailInVain(const std::string& error) {
    _hasFailedInVain = true;
    throw WastedDownloadException(error);
}

// ---- Plain downloads

void PackDownload::DownloadRange(const std::string& path, std::int64_t last, const std::string& file) {
    constexpr int maxRetries = 20;  // in a row without receiving anything
    std::int64_t previousSize = -1;
    for (int tries = 0;; ++tries) {
        const std::int64_t size = std::max<std::int64_t>(0, Files::Size(file));
        if (size > last) return;
        if (previousSize >= 0 && size > previousSize) tries = 0;
        try {
            return DownloadOnce(path, size, last, file);
        } catch (const WastedDownloadException&) {
            throw;
        } catch (const std::exception& error) {
            ThrowIfStopped(_stop);
            previousSize = size;
            if (tries >= maxRetries) throw;
            Log::Warning(fmt::format("data download: {}, again", error.what()));
            SleepUnlessStopped(_stop, std::chrono::seconds(3));
        }
    }
}

void PackDownload::DownloadOnce(const std::string& path, std::int64_t first, std::int64_t last,
                                const std::string& file) {
    HttpStream stream(DataLink::Open(_host, {30'000, 30'000, 30'000}, _stop));
    stream.Send(fmt::format("GET {} HTTP/1.1\r\nHost: {}\r\nRange: bytes={}-{}\r\nConnection: close\r\n\r\n",
                            path, _host, first, last));
    const HttpHead head = stream.ReadHead();
    // The server no longer has the pack, or it has a shorter one.
    if (head.Status() / 100 == 4 && !IsBusy(head)) FailInVain(std::string(head.StatusLine()));
    // Some servers ignore the range and send the whole pack, so skip the bytes that the file already has. A
    // response of any other length is not the pack, but for example a page about maintenance.
    const bool isWhole = head.IsOk() && head.LastNumber("Content-Length") == last + 1;
    if (!isWhole && !head.Text.starts_with("HTTP/1.1 206")) throw IoException(std::string(head.StatusLine()));
    try {
        if (isWhole && stream.ReadPieces(first, [](auto) {}) > 0) throw IoException("download broke");
    } catch (const IoException& error) {
        // Each further try must skip the same bytes again, and the player pays for them. So pause first.
        FailInVain(error.what());
    }
    FileHandle target(file, FileHandle::Mode::Append);
    const std::int64_t missing = stream.ReadPieces(last - first + 1, [&](auto piece) {
        target.Write(piece);
        _got += static_cast<std::int64_t>(piece.size());
    });
    if (missing > 0) throw IoException("download broke");
}

ByteBuffer PackDownload::GetBytes(const std::string& path) {
    HttpStream stream(DataLink::Open(_host, {15'000, 15'000, 15'000}, _stop));
    stream.Send(fmt::format("GET {} HTTP/1.1\r\nHost: {}\r\nConnection: close\r\n\r\n", path, _host));
    const HttpHead head = stream.ReadHead();
    if (!head.IsOk()) {
        const std::string error = fmt::format("{}: {}", path, head.StatusLine());
        if (IsBusy(head)) throw IoException(error);
        FailInVain(error);
    }
    try {
        return stream.ReadBody(head.LastNumber("Content-Length").value_or(0));
    } catch (const HttpStream::ClosedException&) {
        throw IoException(path + ": cut short");
    }
}

std::string PackDownload::GetText(const std::string& path) {
    const ByteBuffer bytes = GetBytes(path);
    return {bytes.begin(), bytes.end()};
}

}  // namespace Velmora::World
