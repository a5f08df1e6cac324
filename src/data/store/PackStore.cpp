#include "data/store/PackStore.h"

#include <fmt/format.h>

#include <algorithm>
#include <exception>
#include <set>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "data/store/PackIndex.h"
#include "data/store/PathRules.h"

namespace Velmora::World {

// The index of a pack that has neither files nor dead bytes.
static ByteBuffer EmptyIndex() { return PackIndexWriter(0, 0).Bytes(); }

// Calls change(), which changes the disk. If the disk refuses that, only logs the error and returns false,
// because the store works without this change.
template <class F> static bool Try(F change) {
    try {
        change();
        return true;
    } catch (const IoException& error) {
        Log::Warning(fmt::format("pak: {}", error.what()));
        return false;
    }
}

PackStore::PackStore(std::string folder, const DamagedFiles& damaged)
    : _folder(std::move(folder)), _lastFlush(INT64_MIN / 2) {
    if (_folder.empty()) return;
    std::vector<std::string> names;
    if (!damaged.TryRead([&] { names = Files::NamesIn(_folder); })) return;
    _isListed = true;
    std::set<std::string> groups;
    for (const std::string& name : names)
        if (name.ends_with(".idx") || name.ends_with(".pak")) groups.insert(name.substr(0, name.size() - 4));
    for (const std::string& group : groups) LoadPack(group, names, damaged);
    if (names.empty()) Try([this] { Files::CreateFolders(_folder); });
}

std::string PackStore::PakPath(std::string_view group) const {
    return Files::Join(_folder, fmt::format("{}.pak", group));
}
std::string PackStore::IdxPath(std::string_view group) const {
    return Files::Join(_folder, fmt::format("{}.idx", group));
}
std::string PackStore::HashPath(std::string_view group) const {
    return Files::Join(_folder, fmt::format("{}.pakhash", group));
}

// ---- Loading

// Whether a compaction was interrupted after renaming the new pack, and before renaming its index.
//
// `names` must come from a list of the folder. Files::Exists would guess if the disk cannot tell, and a wrong
// index would damage all files of the pack.
static bool IsIndexStillNew(const std::string& group, const std::vector<std::string>& names) {
    return std::ranges::binary_search(names, group + ".idx.new") &&
           !std::ranges::binary_search(names, group + ".pak.new");
}

void PackStore::LoadPack(const std::string& group, const std::vector<std::string>& names,
                         const DamagedFiles& damaged) {
    const auto has = [&](const char* ending) { return std::ranges::binary_search(names, group + ending); };
    Pack& pack = GetOrAddPack(group);
    const std::scoped_lock writing(pack.WriteMutex);
    pack.MayHaveLeftovers = has(".pak.new") || has(".idx.new");
    const char* const indexEnding = IsIndexStillNew(group, names) ? ".idx.new" : ".idx";
    ByteBuffer index;  // stays empty, and therefore invalid, if the index is missing or damaged
    if (has(indexEnding))
        damaged.TryRead([&] { index = Files::ReadAll(Files::Join(_folder, group + indexEnding)); });
    std::shared_ptr<FileHandle> file;
    std::int64_t length = 0;
    const auto open = [&] {
        // Only for reading: the disk may refuse changes, and the game can start all the same.
        auto opened = std::make_shared<FileHandle>(PakPath(group), FileHandle::Mode::Read);
        length = opened->Size();
        file = std::move(opened);
    };
    // If only newer versions of the app use this pack, this version needs its files as loose ones. So the
    // pack is not opened, and the files count as lost.
    const bool isUsed = has(".pak") && IsPackGroup(group);
    if (index == EmptyIndex()) {
        // The pack has no files, so delete it without opening it: it may be a damaged one that the disk could
        // not delete before.
        if (has(".pak")) Try([&] { Files::Delete(PakPath(group)); });
    } else if (isUsed && !damaged.TryRead(open)) {
        pack.HasLostFiles = true;
    }
    TryFinishCompaction(pack);
    UsePack(pack, std::move(file), length, index);
    // If the last start did not remove the dead bytes, gives at least their disk space back. This must not
    // happen later: somebody may then be reading an old version of a file, whose bytes are dead.
    if (!pack.HasLostFiles && pack.HasManyDeadBytes()) Try([&] { MakeHoles(pack); });
}

void PackStore::UsePack(Pack& pack, std::shared_ptr<FileHandle> file, std::int64_t length,
                        std::span<const std::uint8_t> index) {
    try {
        std::unique_lock lock(_mutex);
        // Set these first: even if the index is damaged, files can be added to the pack after
        // WriteOffLostFiles.
        pack.File = std::move(file);
        pack.Length = length;
        ReadIndex(pack, index);
    } catch (const std::exception& error) {
        pack.HasLostFiles = true;
        return Log::Warning(fmt::format("pak: index {}: {} - its files come again with the next patch",
                                        pack.Name, error.what()));
    }
    if (pack.Length < length && !pack.HasLostFiles) TryTruncate(pack);
}

void PackStore::PrepareChange(Pack& pack) {
    if (pack.HasLostFiles) throw IoException(fmt::format("pack {} has lost files", pack.Name));
    FinishCompaction(pack);
}

void PackStore::OpenForWriting(Pack& pack) {
    PrepareChange(pack);
    if (pack.IsWritable) return;
    if (!_isListed) throw IoException(fmt::format("cannot tell which packs are in {}", _folder));
    const bool isNew = !pack.File;
    // Save an empty index before creating the pack. If the app were killed now, a pack without an index would
    // count as damaged, and the index of a deleted pack would return the wrong bytes.
    if (isNew) Files::Replace(IdxPath(pack.Name), EmptyIndex());
    auto file = std::make_shared<FileHandle>(PakPath(pack.Name),
                                             isNew ? FileHandle::Mode::Write : FileHandle::Mode::Append);
    std::unique_lock lock(_mutex);
    pack.File = std::move(file);
    pack.IsWritable = true;
}

// If this fails, no stored file is damaged, because the next file overwrites the bytes after Pack::Length.
// But on a full disk, these bytes may take the space that the index needs, so that Flush cannot save the
// pack.
void PackStore::TryTruncate(Pack& pack) {
    Try([&] {
        OpenForWriting(pack);
        pack.File->Truncate(pack.Length);
    });
}

void PackStore::FinishCompaction(Pack& pack) {
    if (!pack.MayHaveLeftovers) return;
    const std::string index = IdxPath(pack.Name);
    if (IsIndexStillNew(pack.Name, Files::NamesIn(_folder))) {
        Files::SyncFolder(_folder);  // the pack's new name must be safe on the disk first
        Files::Rename(index + ".new", index);
    } else {
        // As long as the new pack exists, its index does not count, so delete the pack last.
        Files::Delete(index + ".new");
        Files::SyncFolder(_folder);
        Files::Delete(PakPath(pack.Name) + ".new");
    }
    Files::SyncFolder(_folder);
    pack.MayHaveLeftovers = false;
}

void PackStore::TryFinishCompaction(Pack& pack) {
    Try([&] { FinishCompaction(pack); });
}

void PackStore::ReadIndex(Pack& pack, std::span<const std::uint8_t> bytes) {
    PackIndexReader index(bytes);
    int unsafePaths = 0;
    std::int64_t end = 0;
    for (std::int32_t i = 0; i < index.Count(); ++i) {
        const PackIndexEntry entry = index.Next();
        if (!IsSafePath(entry.Path))
            ++unsafePaths;
        else if (!pack.File || entry.Offset < 0 || entry.Size < 0 || entry.Size > pack.Length - entry.Offset)
            pack.HasLostFiles = true;  // the pack is missing, or too short for this file
        else {
            AddEntry(entry.Path, pack, entry.Offset, entry.Size);
            end = std::max(end, entry.Offset + entry.Size);
        }
        // The saved index has this entry already. Remember that now, and not only after the last entry: if
        // the rest of the index is damaged, this loop ends with an exception, and each Flush would otherwise
        // try in vain to save the index.
        pack.SavedChanges = pack.Changes;
    }
    const std::int64_t dead = std::clamp<std::int64_t>(index.Dead(), 0, pack.Length);
    // If the app was killed after writing files and before saving the index, the pack is longer than its
    // index says. The bytes at its end are unused, so the next file overwrites them.
    pack.Length = std::min(pack.Length, std::max(end, BytesOfFiles(pack) + dead));
    RecountDeadBytes(pack);
    if (unsafePaths > 0)
        Log::Warning(fmt::format("pak: index {}: {} path(s) lead outside, left out", pack.Name, unsafePaths));
}

PackStore::Pack& PackStore::GetOrAddPack(const std::string& group) {
    std::unique_lock lock(_mutex);
    auto& pack = _packs[group];
    if (!pack) {
        pack = std::make_unique<Pack>();
        pack->Name = group;
    }
    return *pack;
}

std::vector<PackStore::Pack*> PackStore::AllPacks() const {
    std::shared_lock lock(_mutex);
    std::vector<Pack*> packs;
    for (const auto& [name, pack] : _packs) packs.push_back(pack.get());
    return packs;
}

// ---- The index in memory

void PackStore::AddEntry(std::string_view path, Pack& pack, std::int64_t offset, std::int64_t size) {
    if (const auto old = _index.find(path); old != _index.end()) RemoveEntry(old);
    const auto [file, isNew] = _index.emplace(path, Entry{&pack, offset, size, pack.Files.size()});
    pack.Files.push_back(&*file);
    ++pack.Changes;
}

void PackStore::RemoveEntry(Index::iterator file) {
    const Entry& entry = file->second;
    Pack& pack = *entry.Owner;
    pack.Dead += entry.Size;
    ++pack.Changes;
    pack.Files[entry.Slot] = pack.Files.back();
    pack.Files[entry.Slot]->second.Slot = entry.Slot;
    pack.Files.pop_back();
    _index.erase(file);
}

std::int64_t PackStore::BytesOfFiles(const Pack& pack) {
    std::int64_t bytes = 0;
    for (const auto* file : pack.Files) bytes += file->second.Size;
    return bytes;
}

void PackStore::RecountDeadBytes(Pack& pack) {
    pack.Dead = std::max<std::int64_t>(0, pack.Length - BytesOfFiles(pack));
}

void PackStore::UnloadPack(Pack& pack) {
    for (const auto* file : pack.Files) _index.erase(_index.find(std::string_view(file->first)));
    pack.Files.clear();
    pack.File.reset();
    pack.Length = pack.Dead = 0;
    pack.SavedChanges = pack.Changes;
    pack.SyncFailed = pack.IsWritable = pack.MayHaveLeftovers = false;
    pack.HasLostFiles = false;
}

// ---- Reading

std::optional<PackStore::Location> PackStore::Locate(std::string_view path) const {
    std::shared_lock lock(_mutex);
    const auto found = _index.find(path);
    if (found == _index.end()) return std::nullopt;
    const Entry& entry = found->second;
    // The file handle and the offset must be read under the same lock, because a compaction changes both.
    return Location{entry.Owner->File, entry.Owner, entry.Offset, entry.Size, entry.Owner->Length};
}

std::int64_t PackStore::SizeOf(std::string_view path) const {
    std::shared_lock lock(_mutex);
    const auto found = _index.find(path);
    return found == _index.end() ? -1 : found->second.Size;
}

bool PackStore::AnyGroup(std::string_view prefix) const {
    std::shared_lock lock(_mutex);
    return std::ranges::any_of(_packs, [prefix](const auto& pack) {
        return pack.first.starts_with(prefix) && !pack.second->Files.empty();
    });
}

std::vector<std::string> PackStore::Names(std::string_view group) const {
    std::shared_lock lock(_mutex);
    std::vector<std::string> names;
    if (const auto pack = _packs.find(group); pack != _packs.end())
        for (const auto* file : pack->second->Files) names.push_back(file->first);
    return names;
}

bool PackStore::Read(std::string_view path, ByteBuffer& into) const {
    const auto found = Locate(path);
    if (!found) return false;
    into.resize(static_cast<std::size_t>(found->Size));
    if (found->File->ReadAt(found->Offset, into) < into.size()) {
        found->Owner->HasLostFiles = true;
        throw IoException(fmt::format("{}: pack {} ends at {} before {}", path, found->Owner->Name,
                                      found->PackLength, found->Offset + found->Size));
    }
    return true;
}

std::optional<DataStream> PackStore::Open(std::string_view path) const {
    const auto found = Locate(path);
    if (!found) return std::nullopt;
    return DataStream(found->File, found->Offset, found->Size);
}

// ---- Writing

std::optional<std::string> PackStore::GroupFor(std::string_view path) const {
    return _folder.empty() ? std::nullopt : PackGroup(path);
}

bool PackStore::Write(std::string_view path, std::span<const std::uint8_t> bytes) {
    const auto group = GroupFor(path);
    if (!group) return false;
    Pack& pack = GetOrAddPack(*group);
    std::scoped_lock writing(pack.WriteMutex);
    OpenForWriting(pack);
    const std::int64_t offset = pack.Length;
    const auto size = static_cast<std::int64_t>(bytes.size());
    try {
        pack.File->WriteAt(offset, bytes);
    } catch (const IoException&) {
        TryTruncate(pack);
        throw;
    }
    std::unique_lock lock(_mutex);
    AddEntry(path, pack, offset, size);
    pack.Length = offset + size;
    return true;
}

bool PackStore::WriteFile(std::string_view path, const std::string& file) {
    if (!GroupFor(path) || !Write(path, Files::ReadAll(file))) return false;
    Try([&] { Files::Delete(file); });
    return true;
}

bool PackStore::CanWriteTo(const std::string& group) {
    Pack& pack = GetOrAddPack(group);
    const std::scoped_lock writing(pack.WriteMutex);
    return Try([&] { OpenForWriting(pack); });
}

bool PackStore::Delete(std::string_view path) {
    std::unique_lock lock(_mutex);
    const auto found = _index.find(path);
    if (found == _index.end()) return false;
    RemoveEntry(found);
    return true;
}

// ---- Flushing

PackStore::Groups PackStore::Flush() {
    Groups unsafe;
    for (Pack* pack : AllPacks()) {
        std::scoped_lock writing(pack->WriteMutex);
        if (!SaveIndex(*pack)) unsafe.push_back(pack->Name);
    }
    _lastFlush = Clock::Milliseconds();
    return unsafe;
}

void PackStore::FlushEvery(std::int64_t milliseconds) {
    std::int64_t last = _lastFlush;
    const std::int64_t now = Clock::Milliseconds();
    if (now - last >= milliseconds && _lastFlush.compare_exchange_strong(last, now)) Flush();
}

bool PackStore::SaveIndex(Pack& pack) {
    std::uint64_t changes;
    ByteBuffer index;
    {
        std::shared_lock lock(_mutex);
        changes = pack.Changes;
        if (changes == pack.SavedChanges) return true;
        PackIndexWriter writer(pack.Files.size(), pack.Dead);
        for (const auto* file : pack.Files) writer.Add({file->first, file->second.Offset, file->second.Size});
        index = writer.Bytes();
    }
    try {
        PrepareChange(pack);
        if (pack.SyncFailed) throw IoException("the disk lost bytes of its pack");
        if (pack.File) {
            // Stays true if Sync throws: a second sync would succeed although the first one has lost bytes.
            pack.SyncFailed = true;
            pack.File->Sync();
            pack.SyncFailed = false;
        }
        Files::Replace(IdxPath(pack.Name), index);
    } catch (const IoException& error) {
        Log::Warning(fmt::format("pak: index {}: {}", pack.Name, error.what()));
        return false;
    }
    std::unique_lock lock(_mutex);
    pack.SavedChanges = changes;
    return true;
}

void PackStore::ForgetUnsafeFiles() {
    for (Pack* pack : AllPacks()) {
        std::scoped_lock writing(pack->WriteMutex);
        if (!pack->SyncFailed) continue;
        FinishCompaction(*pack);
        // If the pack has lost files, its index may be missing or damaged, so all its files count as lost.
        const ByteBuffer index = pack->HasLostFiles ? ByteBuffer() : Files::ReadAll(IdxPath(pack->Name));
        auto file = std::make_shared<FileHandle>(PakPath(pack->Name), FileHandle::Mode::Read);
        const std::int64_t length = file->Size();
        {
            std::unique_lock lock(_mutex);
            UnloadPack(*pack);
        }
        UsePack(*pack, std::move(file), length, index);
    }
}

void PackStore::InstallPack(const std::string& group, const std::string& packPath,
                            std::span<const std::uint8_t> index) {
    // Write the index before anything else, because the disk may be full, and a pack without its index is
    // lost.
    const std::string newIndex = IdxPath(group) + ".part";
    Files::Replace(newIndex, index);
    auto file = std::make_shared<FileHandle>(packPath, FileHandle::Mode::Read);  // stays open when renamed
    const std::int64_t length = file->Size();
    Pack& pack = GetOrAddPack(group);
    std::scoped_lock writing(pack.WriteMutex);
    DeleteFilesOf(pack);
    Files::Rename(packPath, PakPath(group));
    Files::Rename(newIndex, IdxPath(group));
    Files::SyncFolder(_folder);
    UsePack(pack, std::move(file), length, index);
}

void PackStore::DeletePack(const std::string& group) {
    Pack& pack = GetOrAddPack(group);
    std::scoped_lock writing(pack.WriteMutex);
    DeleteFilesOf(pack);
}

void PackStore::DeleteFilesOf(Pack& pack) {
    {
        // If the disk deletes the index but not the pack, the next Flush saves the index again.
        std::unique_lock lock(_mutex);
        ++pack.Changes;
    }
    const std::string pak = PakPath(pack.Name);
    const std::string index = IdxPath(pack.Name);
    // In this order, there is never an index that belongs to another pack.
    for (const std::string& file : {HashPath(pack.Name), index, index + ".new", pak + ".new", pak})
        Files::Delete(file);
    Files::SyncFolder(_folder);
    std::unique_lock lock(_mutex);
    UnloadPack(pack);
}

// ---- Lost files

bool PackStore::HasLostFiles() const {
    std::shared_lock lock(_mutex);
    return std::ranges::any_of(_packs, [](const auto& pack) { return pack.second->HasLostFiles.load(); });
}

void PackStore::WriteOffLostFiles() {
    std::exception_ptr lastError;
    for (Pack* pack : AllPacks()) {
        std::scoped_lock writing(pack->WriteMutex);
        if (!pack->HasLostFiles.exchange(false)) continue;
        try {
            // The pack no longer has the bytes of the server's pack, even if it gets the same length again.
            Files::Delete(HashPath(pack->Name));
            {
                std::unique_lock lock(_mutex);
                RecountDeadBytes(*pack);
                ++pack->Changes;
            }
            if (!SaveIndex(*pack))
                throw IoException(fmt::format("pack {} is not safe on the disk", pack->Name));
            if (!pack->File) Try([&] { Files::Delete(PakPath(pack->Name)); });
        } catch (const IoException&) {
            pack->HasLostFiles = true;
            lastError = std::current_exception();
        }
    }
    if (lastError) std::rethrow_exception(lastError);
}

std::string PackStore::Summary() const {
    if (_folder.empty()) return "pak: off";
    std::shared_lock lock(_mutex);
    std::int64_t length = 0, dead = 0;
    for (const auto& [name, pack] : _packs) {
        length += pack->Length;
        dead += pack->Dead;
    }
    return fmt::format("pak: {} packs, {} files, {} MB ({} MB dead) in {}", _packs.size(),
                       WithCommas(static_cast<double>(_index.size())), Megabytes(length, 0),
                       Megabytes(dead, 0), _folder);
}

}  // namespace Velmora::World
