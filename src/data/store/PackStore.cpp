#include "data/store/PackStore.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "data/store/PackIndex.h"
#include "data/store/PathRules.h"

namespace Velmora::World {

PackStore::PackStore(std::string folder) : _folder(std::move(folder)), _lastFlush(INT64_MIN / 2) {
    LoadAllPacks();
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

void PackStore::LoadAllPacks() {
    if (_folder.empty()) return;
    try {
        Files::CreateFolders(_folder);
    } catch (const IoException& error) {
        Log::Warning(fmt::format("pak: {}", error.what()));  // the folder may exist all the same
    }
    std::set<std::string> groups;
    for (const std::string& name : Files::FilesIn(_folder))
        if (name.ends_with(".idx") || name.ends_with(".pak")) groups.insert(name.substr(0, name.size() - 4));
    for (const Pack* pack : AllPacks()) groups.insert(pack->Name);
    for (const std::string& group : groups) {
        Pack& pack = GetOrAddPack(group);
        std::scoped_lock writing(pack.WriteMutex);
        LoadPack(pack);
    }
}

void PackStore::LoadPack(Pack& pack) {
    {
        std::unique_lock lock(_mutex);
        UnloadPack(pack);
    }
    std::shared_ptr<FileHandle> file;
    std::int64_t length = 0;
    ByteBuffer index;
    try {
        FinishCompaction(pack.Name);
        index = Files::Exists(IdxPath(pack.Name)) ? Files::ReadAll(IdxPath(pack.Name)) : ByteBuffer();
        file = std::make_shared<FileHandle>(PakPath(pack.Name), FileHandle::Mode::Append);
        length = file->Size();
    } catch (const IoException& error) {
        // The files of the pack may be undamaged, so they do not count as lost.
        pack.IsUnread = true;
        return Log::Warning(fmt::format("pak: {}: {} - left alone", pack.Name, error.what()));
    }
    try {
        std::unique_lock lock(_mutex);
        // Set these first: even if the index is damaged, new files can be added to the pack.
        pack.File = file;
        pack.Length = length;
        ReadIndex(pack, index);
    } catch (const std::exception& error) {
        NoteLostFiles(pack.Name);
        return Log::Warning(fmt::format("pak: index {}: {} - its files come again with the next patch",
                                        pack.Name, error.what()));
    }
    if (pack.Length < length) TryTruncate(*file, pack.Length);
}

void PackStore::LoadUnreadPacks() {
    for (Pack* pack : AllPacks()) {
        std::scoped_lock writing(pack->WriteMutex);
        if (pack->IsUnread) LoadPack(*pack);
    }
}

// Cuts off unused bytes to free disk space. It does no harm if this fails, because the next file overwrites
// them.
void PackStore::TryTruncate(FileHandle& file, std::int64_t length) {
    try {
        file.Truncate(length);
    } catch (const IoException& error) {
        Log::Warning(fmt::format("pak: {}", error.what()));
    }
}

// Repairs a pack whose compaction was interrupted. While the new pack still has its temporary name, the old
// pack and index are valid, so the new ones are deleted. If only the new index has a temporary name, the new
// pack is already in place, and the new index must replace the old one.
//
// This lists the folder, which often works even while the disk cannot look up single files. Files::Size would
// throw then, and the pack would not be loaded. Files::Exists would guess, and a wrong index would damage all
// files of the pack.
void PackStore::FinishCompaction(const std::string& group) const {
    const std::string pack = group + ".pak.new";
    const std::string index = group + ".idx.new";
    const std::vector<std::string> names = Files::FilesIn(_folder);
    const auto has = [&names](const std::string& name) { return std::ranges::binary_search(names, name); };
    if (has(pack)) {
        Files::Delete(Files::Join(_folder, index));
        Files::SyncFolder(_folder);
        Files::Delete(Files::Join(_folder, pack));
    } else if (has(index)) {
        Files::Rename(Files::Join(_folder, index), IdxPath(group));
    }
}

void PackStore::ReadIndex(Pack& pack, std::span<const std::uint8_t> bytes) {
    PackIndexReader index(bytes);
    int unsafePaths = 0;
    std::int64_t end = 0;
    for (std::int32_t i = 0; i < index.Count(); ++i) {
        const PackIndexEntry entry = index.Next();
        if (!IsSafePath(entry.Path))
            ++unsafePaths;
        else if (entry.Offset < 0 || entry.Size < 0 || entry.Size > pack.Length - entry.Offset)
            NoteLostFiles(pack.Name);  // the pack is too short for this file
        else {
            AddEntry(entry.Path, pack, entry.Offset, entry.Size);
            end = std::max(end, entry.Offset + entry.Size);
        }
        pack.SavedChanges = pack.Changes;
    }
    // The pack may be longer than its index says, if the app was killed after writing files and before saving
    // the index. These bytes are unused, so new files will overwrite them.
    const std::int64_t dead = std::clamp<std::int64_t>(index.Dead(), 0, pack.Length);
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

void PackStore::Reload() {
    Flush();
    LoadAllPacks();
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
    pack.SyncFailed = pack.IsUnread = false;
}

// ---- Reading

std::optional<PackStore::Location> PackStore::Locate(std::string_view path) const {
    std::shared_lock lock(_mutex);
    const auto found = _index.find(path);
    if (found == _index.end()) return std::nullopt;
    const Entry& entry = found->second;
    const Pack& pack = *entry.Owner;
    // The file handle and the offset must be read under the same lock, because a compaction changes both.
    return Location{pack.File, pack.Name, entry.Offset, entry.Size, pack.Length};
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
        NoteLostFiles(found->Group);
        throw IoException(fmt::format("{}: pack {} ends at {} before {}", path, found->Group,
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
    if (!pack.File) {
        // Create an empty index before the pack. A pack without an index would count as damaged if the app
        // were killed now.
        if (Files::Size(PakPath(pack.Name)) < 0)
            Files::Replace(IdxPath(pack.Name), PackIndexWriter(0, 0).Bytes());
        LoadPack(pack);
        if (!pack.File) throw IoException(fmt::format("pack {} cannot be opened", pack.Name));
    }
    const std::int64_t offset = pack.Length;
    const auto size = static_cast<std::int64_t>(bytes.size());
    try {
        pack.File->WriteAt(offset, bytes);
    } catch (const IoException&) {
        TryTruncate(*pack.File, offset);
        throw;
    }
    std::unique_lock lock(_mutex);
    AddEntry(path, pack, offset, size);
    pack.Length = offset + size;
    return true;
}

bool PackStore::WriteFile(std::string_view path, const std::string& file) {
    if (!GroupFor(path) || !Write(path, Files::ReadAll(file))) return false;
    try {
        Files::Delete(file);
    } catch (const IoException&) {
        // The file could not be deleted. It only wastes disk space.
    }
    return true;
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
        if (pack.SyncFailed) throw IoException("the disk lost bytes of its pack");
        if (pack.File) {
            // Stays true if Sync throws: a second sync would succeed although the first one has lost bytes.
            pack.SyncFailed = true;
            pack.File->Sync();
            pack.SyncFailed = false;
        }
        const std::string path = IdxPath(pack.Name);
        const std::string compacted = path + ".new";
        // If a compaction could not rename its new index, the old index does not match the pack any more.
        if (Files::Exists(compacted)) {
            Files::Replace(compacted, index);
            Files::Rename(compacted, path);
        } else {
            Files::Replace(path, index);
        }
    } catch (const IoException& error) {
        Log::Warning(fmt::format("pak: index {}: {}", pack.Name, error.what()));
        return false;
    }
    std::unique_lock lock(_mutex);
    pack.SavedChanges = changes;
    return true;
}

void PackStore::InstallPack(const std::string& group, const std::string& packPath,
                            std::span<const std::uint8_t> index) {
    // Write the index before anything else, because the disk may be full, and a pack without its index is
    // lost.
    const std::string newIndex = IdxPath(group) + ".part";
    Files::Replace(newIndex, index);
    Pack& pack = GetOrAddPack(group);
    std::scoped_lock writing(pack.WriteMutex);
    DeleteIndex(pack);
    Files::Rename(packPath, PakPath(group));
    Files::Rename(newIndex, IdxPath(group));
    Files::SyncFolder(_folder);
    LoadPack(pack);
}

void PackStore::DeletePack(const std::string& group) {
    Pack& pack = GetOrAddPack(group);
    std::scoped_lock writing(pack.WriteMutex);
    DeleteIndex(pack);
    Files::Delete(PakPath(group));
}

// Call this before replacing or deleting a pack, so that an old index can never refer to a new pack.
void PackStore::DeleteIndex(Pack& pack) {
    {
        std::unique_lock lock(_mutex);
        UnloadPack(pack);
    }
    for (const std::string& file :
         {HashPath(pack.Name), IdxPath(pack.Name), IdxPath(pack.Name) + ".new", PakPath(pack.Name) + ".new"})
        Files::Delete(file);
    Files::SyncFolder(_folder);
}

// ---- Lost files

void PackStore::NoteLostFiles(std::string_view group) const {
    std::scoped_lock lock(_lostMutex);
    _packsWithLostFiles.emplace(group);
}

bool PackStore::HasLostFiles() const {
    std::scoped_lock lock(_lostMutex);
    return !_packsWithLostFiles.empty();
}

void PackStore::WriteOffLostFiles() {
    std::set<std::string, std::less<>> lost;
    {
        std::scoped_lock lock(_lostMutex);
        lost.swap(_packsWithLostFiles);
    }
    try {
        for (const std::string& group : lost) {
            Pack& pack = GetOrAddPack(group);
            std::scoped_lock writing(pack.WriteMutex);
            // The pack no longer has the bytes of the server's pack, even if it gets the same length again.
            Files::Delete(HashPath(group));
            {
                std::unique_lock lock(_mutex);
                RecountDeadBytes(pack);
                ++pack.Changes;
            }
            if (!SaveIndex(pack)) throw IoException(fmt::format("pack {} is not safe on the disk", group));
        }
    } catch (const IoException&) {
        std::scoped_lock lock(_lostMutex);
        _packsWithLostFiles.merge(lost);
        throw;
    }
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
