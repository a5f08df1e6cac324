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

PackStore::PackStore(std::string folder) : _folder(std::move(folder)), _lastFlush(INT64_MIN / 2) { Load(); }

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

void PackStore::Load() {
    if (_folder.empty()) return;
    try {
        Files::CreateFolders(_folder);
    } catch (const IoException& error) {
        Log::Warning(fmt::format("pak: {}", error.what()));  // the folder may exist all the same
    }
    std::set<std::string> groups;
    for (const std::string& name : Files::FilesIn(_folder))
        if (name.ends_with(".idx") || name.ends_with(".pak")) groups.insert(name.substr(0, name.size() - 4));
    for (const Pack* pack : Packs()) groups.insert(pack->Name);
    for (const std::string& group : groups) {
        Pack& pack = PackOf(group);
        std::scoped_lock writing(pack.WriteGate);
        LoadPack(pack);
    }
}

void PackStore::LoadPack(Pack& pack) {
    {
        std::unique_lock lock(_gate);
        Clear(pack);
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
        // Nothing says that its files are damaged, so they stay as they are.
        pack.IsUnread = true;
        return Log::Warning(fmt::format("pak: {}: {} - left alone", pack.Name, error.what()));
    }
    try {
        std::unique_lock lock(_gate);
        // Whatever its index holds, the pack can be written to.
        pack.File = file;
        pack.Length = length;
        ReadIndex(pack, index);
    } catch (const std::exception& error) {
        NoteLoss(pack.Name);
        return Log::Warning(fmt::format("pak: index {}: {} - its files come again with the next patch",
                                        pack.Name, error.what()));
    }
    if (pack.Length < length) CutTo(pack.Length, *file);
}

void PackStore::LoadUnreadPacks() {
    for (Pack* pack : Packs()) {
        std::scoped_lock writing(pack->WriteGate);
        if (pack->IsUnread) LoadPack(*pack);
    }
}

// Gives room back. Where the disk refuses that, the next write goes over the rest.
void PackStore::CutTo(std::int64_t length, FileHandle& file) {
    try {
        file.Truncate(length);
    } catch (const IoException& error) {
        Log::Warning(fmt::format("pak: {}", error.what()));
    }
}

// A compaction that was interrupted has either changed nothing yet, or lacks only the new name of its index.
// FilesIn throws if the disk does not say which of the two it is; Exists would guess, and the wrong index
// would damage all files of the pack.
void PackStore::FinishCompaction(const std::string& group) const {
    const std::string pack = group + ".pak.new", index = group + ".idx.new";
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
    int outside = 0;
    std::int64_t end = 0;
    for (std::int32_t i = 0; i < index.Count(); ++i) {
        const PackIndexEntry entry = index.Next();
        if (!IsSafePath(entry.Path))
            ++outside;
        else if (entry.Offset < 0 || entry.Size < 0 || entry.Size > pack.Length - entry.Offset)
            NoteLoss(pack.Name);  // the pack was cut short
        else {
            Put(entry.Path, pack, entry.Offset, entry.Size);
            end = std::max(end, entry.Offset + entry.Size);
        }
        pack.Saved = pack.Changes;
    }
    // What the index does not account for was written after the last flush of a process that was killed.
    const std::int64_t dead = std::clamp<std::int64_t>(index.Dead(), 0, pack.Length);
    pack.Length = std::min(pack.Length, std::max(end, LivingBytes(pack) + dead));
    CountDead(pack);
    if (outside > 0)
        Log::Warning(fmt::format("pak: index {}: {} path(s) lead outside, left out", pack.Name, outside));
}

PackStore::Pack& PackStore::PackOf(const std::string& group) {
    std::unique_lock lock(_gate);
    auto& pack = _packs[group];
    if (!pack) {
        pack = std::make_unique<Pack>();
        pack->Name = group;
    }
    return *pack;
}

std::vector<PackStore::Pack*> PackStore::Packs() const {
    std::shared_lock lock(_gate);
    std::vector<Pack*> packs;
    for (const auto& [name, pack] : _packs) packs.push_back(pack.get());
    return packs;
}

void PackStore::Reload() {
    Flush();
    Load();
}

// ---- The index in memory

void PackStore::Put(std::string_view path, Pack& pack, std::int64_t offset, std::int64_t size) {
    if (const auto old = _index.find(path); old != _index.end()) Remove(old);
    const auto [file, isNew] = _index.emplace(path, Entry{&pack, offset, size, pack.Files.size()});
    pack.Files.push_back(&*file);
    ++pack.Changes;
}

void PackStore::Remove(Index::iterator file) {
    const Entry& entry = file->second;
    Pack& pack = *entry.Owner;
    pack.Dead += entry.Size;
    ++pack.Changes;
    pack.Files[entry.Slot] = pack.Files.back();
    pack.Files[entry.Slot]->second.Slot = entry.Slot;
    pack.Files.pop_back();
    _index.erase(file);
}

std::int64_t PackStore::LivingBytes(const Pack& pack) {
    std::int64_t bytes = 0;
    for (const auto* file : pack.Files) bytes += file->second.Size;
    return bytes;
}

void PackStore::CountDead(Pack& pack) {
    pack.Dead = std::max<std::int64_t>(0, pack.Length - LivingBytes(pack));
}

void PackStore::Clear(Pack& pack) {
    for (const auto* file : pack.Files) _index.erase(_index.find(std::string_view(file->first)));
    pack.Files.clear();
    pack.File.reset();
    pack.Length = pack.Dead = 0;
    pack.Saved = pack.Changes;
    pack.SyncFailed = pack.IsUnread = false;
}

// ---- Reading

std::optional<PackStore::Found> PackStore::Find(std::string_view path) const {
    std::shared_lock lock(_gate);
    const auto found = _index.find(path);
    if (found == _index.end()) return std::nullopt;
    const Entry& entry = found->second;
    const Pack& pack = *entry.Owner;
    // File and offset belong together: a compaction changes both in one step.
    return Found{pack.File, pack.Name, entry.Offset, entry.Size, pack.Length};
}

std::int64_t PackStore::SizeOf(std::string_view path) const {
    std::shared_lock lock(_gate);
    const auto found = _index.find(path);
    return found == _index.end() ? -1 : found->second.Size;
}

bool PackStore::AnyGroup(std::string_view prefix) const {
    std::shared_lock lock(_gate);
    return std::ranges::any_of(_packs, [prefix](const auto& pack) {
        return pack.first.starts_with(prefix) && !pack.second->Files.empty();
    });
}

std::vector<std::string> PackStore::Names(std::string_view group) const {
    std::shared_lock lock(_gate);
    std::vector<std::string> names;
    if (const auto pack = _packs.find(group); pack != _packs.end())
        for (const auto* file : pack->second->Files) names.push_back(file->first);
    return names;
}

bool PackStore::Read(std::string_view path, ByteBuffer& into) const {
    const auto found = Find(path);
    if (!found) return false;
    into.resize(static_cast<std::size_t>(found->Size));
    if (found->File->ReadAt(found->Offset, into) < into.size()) {
        NoteLoss(found->Group);
        throw IoException(fmt::format("{}: pack {} ends at {} before {}", path, found->Group,
                                      found->PackLength, found->Offset + found->Size));
    }
    return true;
}

std::optional<DataStream> PackStore::Open(std::string_view path) const {
    const auto found = Find(path);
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
    Pack& pack = PackOf(*group);
    std::scoped_lock writing(pack.WriteGate);
    if (!pack.File) {
        // A pack without an index would look like one that lost it.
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
        CutTo(offset, *pack.File);
        throw;
    }
    std::unique_lock lock(_gate);
    Put(path, pack, offset, size);
    pack.Length = offset + size;
    return true;
}

bool PackStore::WriteFile(std::string_view path, const std::string& file) {
    if (!GroupFor(path) || !Write(path, Files::ReadAll(file))) return false;
    try {
        Files::Delete(file);
    } catch (const IoException&) {
        // Migration takes it later.
    }
    return true;
}

bool PackStore::Delete(std::string_view path) {
    std::unique_lock lock(_gate);
    const auto found = _index.find(path);
    if (found == _index.end()) return false;
    Remove(found);
    return true;
}

// ---- Flushing

PackStore::Groups PackStore::Flush() {
    Groups unsafe;
    for (Pack* pack : Packs()) {
        std::scoped_lock writing(pack->WriteGate);
        if (!Save(*pack)) unsafe.push_back(pack->Name);
    }
    _lastFlush = Clock::Milliseconds();
    return unsafe;
}

void PackStore::FlushEvery(std::int64_t milliseconds) {
    std::int64_t last = _lastFlush;
    const std::int64_t now = Clock::Milliseconds();
    if (now - last >= milliseconds && _lastFlush.compare_exchange_strong(last, now)) Flush();
}

bool PackStore::Save(Pack& pack) {
    std::uint64_t changes;
    ByteBuffer index;
    {
        std::shared_lock lock(_gate);
        changes = pack.Changes;
        if (changes == pack.Saved) return true;
        PackIndexWriter writer(pack.Files.size(), pack.Dead);
        for (const auto* file : pack.Files) writer.Add({file->first, file->second.Offset, file->second.Size});
        index = writer.Bytes();
    }
    try {
        if (pack.SyncFailed) throw IoException("the disk lost bytes of its pack");
        if (pack.File) {
            pack.SyncFailed = true;  // a second sync would succeed without the bytes that the first one lost
            pack.File->Sync();
            pack.SyncFailed = false;
        }
        const std::string path = IdxPath(pack.Name), unfinished = path + ".new";
        if (Files::Exists(unfinished)) {
            Files::Replace(unfinished, index);
            Files::Rename(unfinished, path);
        } else {
            Files::Replace(path, index);
        }
    } catch (const IoException& error) {
        Log::Warning(fmt::format("pak: index {}: {}", pack.Name, error.what()));
        return false;
    }
    std::unique_lock lock(_gate);
    pack.Saved = changes;
    return true;
}

void PackStore::InstallPack(const std::string& group, const std::string& file,
                            std::span<const std::uint8_t> index) {
    // First, since the disk may be full: without an index the whole pack would be lost.
    const std::string newIndex = IdxPath(group) + ".part";
    Files::Replace(newIndex, index);
    Pack& pack = PackOf(group);
    std::scoped_lock writing(pack.WriteGate);
    DropIndex(pack);
    Files::Rename(file, PakPath(group));
    Files::Rename(newIndex, IdxPath(group));
    Files::SyncFolder(_folder);
    LoadPack(pack);
}

void PackStore::DeletePack(const std::string& group) {
    Pack& pack = PackOf(group);
    std::scoped_lock writing(pack.WriteGate);
    DropIndex(pack);
    Files::Delete(PakPath(group));
}

// Must be gone before anything else becomes of the pack.
void PackStore::DropIndex(Pack& pack) {
    {
        std::unique_lock lock(_gate);
        Clear(pack);
    }
    for (const std::string& file :
         {HashPath(pack.Name), IdxPath(pack.Name), IdxPath(pack.Name) + ".new", PakPath(pack.Name) + ".new"})
        Files::Delete(file);
    Files::SyncFolder(_folder);
}

// ---- Losses

void PackStore::NoteLoss(std::string_view group) const {
    std::scoped_lock lock(_lostGate);
    _lost.emplace(group);
}

bool PackStore::HasLostFiles() const {
    std::scoped_lock lock(_lostGate);
    return !_lost.empty();
}

void PackStore::WriteOffLostFiles() {
    std::set<std::string, std::less<>> lost;
    {
        std::scoped_lock lock(_lostGate);
        lost.swap(_lost);
    }
    try {
        for (const std::string& group : lost) {
            Pack& pack = PackOf(group);
            std::scoped_lock writing(pack.WriteGate);
            // What comes to lie in a lost file's place may be just as long.
            Files::Delete(HashPath(group));
            {
                std::unique_lock lock(_gate);
                CountDead(pack);
                ++pack.Changes;
            }
            if (!Save(pack)) throw IoException(fmt::format("pack {} is not safe on the disk", group));
        }
    } catch (const IoException&) {
        std::scoped_lock lock(_lostGate);
        _lost.merge(lost);
        throw;
    }
}

std::string PackStore::Summary() const {
    if (_folder.empty()) return "pak: off";
    std::shared_lock lock(_gate);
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
