#include "data/delivery/DataPatch.h"

#include <fmt/chrono.h>
#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <limits>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "data/delivery/DataLink.h"
#include "data/delivery/DataUnpack.h"
#include "data/delivery/NeededSpace.h"
#include "data/store/DataPak.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Screen.h"

namespace Velmora::World {

namespace {

// This file exists once DeleteReplacedFormats has run.
std::string SweptMark() { return Files::Join(Platform::App::DataFolder, "patch_swept.txt"); }

// Calls `use` with the path and the whole line of each file in the text of a data list.
template <class F> void ForEachFileLine(std::string_view text, F use) {
    for (const std::string_view line : Split(text, '\n'))
        if (const std::size_t tab = line.find('\t'); tab != line.npos && tab > 0)
            use(line.substr(0, tab), line);
}

std::string LinesWithout(std::string_view text, const DataPathSet& paths) {
    std::string lines;
    ForEachFileLine(text, [&](std::string_view path, std::string_view line) {
        if (!paths.contains(path)) lines.append(line) += '\n';
    });
    return lines;
}

std::string NewListPath() { return DataBundles::LocalList() + ".new"; }

// Replaces the saved list. Deletes its version first, because that is only valid for the old list. If the
// disk is full, nothing changes.
void SaveList(std::string_view lines) {
    Files::Replace(NewListPath(), lines);
    Files::Delete(DataBundles::LocalHash());
    Files::Rename(NewListPath(), DataBundles::LocalList());
    Files::SyncFolder(Platform::App::DataFolder);
}

// The text of the saved list. Empty if there is none. Throws an IoException if it cannot be read.
std::string ReadSavedText() {
    const std::string file = DataBundles::LocalList();
    return Files::Exists(file) ? Files::ReadText(file) : "";
}

DataList ReadSavedList() { return DataBundles::Parse(ReadSavedText()); }

// Saves the list if the device has none, so that the next start need not hash all files again. An existing
// list stays as it is.
void SaveFirstList(std::string_view lines) {
    try {
        if (ReadSavedList().empty()) SaveList(lines);
    } catch (const IoException& error) {
        Log::Warning(fmt::format("patch: {}", error.what()));
    }
}

// On a computer, the data root may be a developer's own folder, so files are only deleted there if a start
// word, "-patchdelete", allows it.
bool MayDeleteUnused() { return Platform::Device::IsPhone() || StartWords::Has("-patchdelete"); }

// Deletes the temporary files of a patch that was interrupted.
void DeleteUnfinished() {
    Files::Delete(NewListPath());
    Files::Delete(NewListPath() + ".tmp");
    // If the saved list has a version, the last patch was complete and left no temporary files in the data
    // root.
    if (!MayDeleteUnused() || Files::Exists(DataBundles::LocalHash())) return;
    DataBundles::DeleteUnfinished(GameData::Root(), ReadSavedList());
}

// Whether the saved list names a packed file that the device has neither in a pack nor as a loose file. This
// happens if the phone was restored from a backup without the packs. Ignores invalid lines, because their
// files are never downloaded.
bool LacksListedFiles() {
    bool lacksFile = false;
    ForEachFileLine(ReadSavedText(), [&lacksFile](std::string_view path, std::string_view line) {
        if (lacksFile || DataPak::Has(path) || !DataPak::Group(path)) return;
        lacksFile = !Files::Exists(GameData::Path(path)) && !DataBundles::Parse(line).empty();
    });
    return lacksFile;
}

// The path of the same texture or mesh in the other format: .png for .kqt, and .kqf for .zvt. Empty for all
// other files.
std::string OtherFormatOf(const std::string& path) {
    const std::string stem = path.substr(0, path.size() - std::min<std::size_t>(path.size(), 4));
    return path.ends_with(".kqt") ? stem + ".png" : path.ends_with(".zvt") ? stem + ".kqf" : "";
}

}  // namespace

// ---- Start

bool DataPatch::Demo() { return StartWords::Has("-patchdemo"); }

bool DataPatch::Wanted() {
    return Demo() || ((Platform::Device::IsPhone() || StartWords::Has("-patch")) && GameData::Ready() &&
                      DataUnpack::Host());
}

void DataPatch::Begin(std::function<void()> done) {
    DataBundles::Prepare();
    DataPak::Prepare();
    Platform::SceneObject::Create("DataPatch")->Add<DataPatch>(std::move(done));
}

void DataPatch::Repair(std::function<void()> done) {
    try {
        DataBundles::ForgetList();
    } catch (const IoException& error) {
        Log::Warning(fmt::format("repair: {}", error.what()));
    }
    Begin(std::move(done));
}

DataPatch::DataPatch(std::function<void()> done)
    : _host(DataUnpack::Host().value_or("")),
      _done(std::move(done)),
      _thread(StartThread("DataPatch", [this](const std::stop_token& stop) { Run(stop); })) {}

// ---- The patch

void DataPatch::Run(const std::stop_token& stop) {
    if (Demo()) {
        RunDemo(stop);
        _finished = true;
        return;
    }
    try {
        CleanUpDisk();
        Migrate();
        RunBundles(stop);
    } catch (const std::exception& error) {
        if (stop.stop_requested()) return;
        Log::Warning(fmt::format("patch: {} - playing with the data as it is", error.what()));
        _report += fmt::format(" | FAILED: {}", error.what());
        if (const auto* noSpace = dynamic_cast<const NoSpaceException*>(&error))
            _missingSpace = noSpace->Missing;
        _failed = true;
    }
    Tidy(stop);
    SendInBackground(_host, "patch", Platform::Device::Model, _report);
    _finished = true;
}

void DataPatch::RunDemo(const std::stop_token& stop) {
    using std::chrono::milliseconds;
    SleepUnlessStopped(stop, milliseconds(600));
    _phase = Answered;
    SleepUnlessStopped(stop, milliseconds(500));
    Set<std::string>(_dataVer, "3f9a1c07e2b4d5a6");
    _phase = Understood;
    SleepUnlessStopped(stop, milliseconds(500));
}

void DataPatch::CleanUpDisk() {
    bool lacksFiles = DataPak::Store().HasLostFiles();
    try {
        // Throws if the disk cannot list the packs. Their files must not count as missing then.
        DataUnpack::DeleteLeftovers();
        DeleteUnfinished();
        lacksFiles |= DataPak::On() && LacksListedFiles();
    } catch (const IoException& error) {
        Log::Warning(fmt::format("patch: {}", error.what()));
    }
    if (!lacksFiles) return;
    DataBundles::ForgetList();
    try {
        DataPak::Store().WriteOffLostFiles();
    } catch (const IoException& error) {
        // The store does not change this pack, but all other files can be patched.
        Log::Warning(fmt::format("patch: {}", error.what()));
    }
}

void DataPatch::Migrate() {
    if (!DataPak::On()) return;
    try {
        Set<std::string>(_stage, "กำลังจัดระเบียบไฟล์เกม (ครั้งแรกเท่านั้น)");
        const std::int64_t start = Clock::Milliseconds();
        std::optional<DataList> savedList;
        const int moved = DataPak::Store().MigrateLoose(
            GameData::Root(),
            [this](int done, int total) {
                _checkDone = done;
                _checkTotal = total;
            },
            [&savedList](std::string_view path, const std::string& hash) {
                if (!savedList) savedList = ReadSavedList();
                const auto listed = savedList->find(path);
                return listed != savedList->end() && listed->second.Hash == hash;
            });
        if (moved > 0)
            Log::Info(fmt::format("pak: {} loose files moved into the packs in {} ms", moved,
                                  Clock::Milliseconds() - start));
        Set<std::string>(_stage, "กำลังตรวจสอบการอัปเดต");
    } catch (const std::exception& error) {
        Log::Warning(fmt::format("pak: migrate: {}", error.what()));
    }
    _checkTotal = 0;
}

void DataPatch::RunBundles(const std::stop_token& stop) {
    const std::int64_t start = Clock::Milliseconds();
    const auto elapsed = [start] { return Clock::Milliseconds() - start; };
    const std::string hashFile = DataBundles::LocalHash();
    const bool hasList = Files::Exists(DataBundles::LocalList());

    const std::string have(hasList ? Trim(DataBundles::TextOf(hashFile, stop)) : "");
    const auto bundles = std::make_shared<DataBundles>(_host, stop);
    const auto text = bundles->Manifest(have);
    if (!text) throw IoException("เซิร์ฟเวอร์ไม่มีรายการข้อมูล (/manifest2)");
    _phase = Answered;
    if (text->starts_with("SAME")) {
        Set(_dataVer, have);
        _phase = Understood;
        Log::Info(fmt::format("patch: data up to date ({}), checked in {} ms", have, elapsed()));
        _report = fmt::format("up to date ({}) in {} ms", have, elapsed());
        return;
    }
    const std::int64_t listed = elapsed();
    constexpr std::string_view hashMark = "#hash ";
    const std::string version(
        text->starts_with(hashMark)
            ? Trim(std::string_view(*text).substr(hashMark.size(), text->find('\n') - hashMark.size()))
            : "");
    Set(_dataVer, version);
    _phase = Understood;
    const DataList list = DataBundles::Parse(*text);
    if (list.empty()) throw InvalidDataException("empty manifest2");

    DataPaths need = FindChanged(list, stop);
    std::int64_t bytes = 0;
    for (const std::string& path : need) bytes += list.at(path).Size;
    const std::int64_t compared = elapsed();
    DataBundles::SortByOrder(need);
    Set(_bundles, bundles);
    _bytes = bytes;
    _count = static_cast<int>(need.size());
    Log::Info(fmt::format("patch: {} files on the server ({}), {} to download ({} MB)", list.size(),
                          DataBundles::Variant(), need.size(), Megabytes(bytes, 1)));

    Set<std::string>(_stage, "กำลังดาวน์โหลดข้อมูลเกม");
    const std::int64_t downloadStart = elapsed();
    const DataPathSet failed = need.empty() ? DataPathSet() : Download(need, list, *text);
    const std::int64_t downloaded = elapsed();

    SaveList(LinesWithout(*text, failed));
    if (!failed.empty())
        Log::Warning(fmt::format("patch: {} file(s) did not come, asked again next start", failed.size()));
    if (failed.empty() && !version.empty()) {
        try {
            Files::Replace(hashFile, version);
        } catch (const IoException&) {
            // Without the version, the next patch gets the server's whole list and compares it.
        }
    }
    const bool sweeps = MayDeleteUnused() && (!need.empty() || !Files::Exists(SweptMark()));
    const int deleted = sweeps ? DeleteReplacedFormats(list, failed) : 0;
    Log::Info(fmt::format("patch: list checked and patched in {} ms", elapsed()));
    _report = fmt::format(
        "list {} files in {} ms, {} in {} ms, {} to download ({} MB) in {} ms, {} failed, {} old deleted, "
        "total {} ms",
        list.size(), listed, hasList ? "lists compared" : "every file hashed", compared - listed, need.size(),
        Megabytes(bytes, 1), downloaded - downloadStart, failed.size(), deleted, elapsed());
}

DataPaths DataPatch::FindChanged(const DataList& list, const std::stop_token& stop) {
    DataList changed = list;
    if (const DataList old = DataBundles::Parse(DataBundles::TextOf(DataBundles::LocalList(), stop));
        !old.empty()) {
        std::erase_if(changed, [&old](const auto& line) {
            const auto saved = old.find(line.first);
            return saved != old.end() && saved->second.Hash == line.second.Hash;
        });
    } else {
        Set<std::string>(_stage, "กำลังตรวจสอบไฟล์ในเครื่อง (ครั้งแรกเท่านั้น)");
    }
    // Some of these files may be up to date all the same: if the disk was full, an earlier patch may have
    // stored them without adding them to the saved list.
    _checkTotal = static_cast<int>(changed.size());
    DataPaths need = DataBundles::Verify(
        changed, GameData::Root(), [this](int done) { _checkDone = done; }, stop);
    _checkTotal = 0;
    return need;
}

// Before the download, removes the changed files from the saved list. Each file is added again once it is
// stored, so that an interrupted patch resumes there.
DataPathSet DataPatch::Download(const DataPaths& need, const DataList& list, const std::string& text) {
    const auto length = static_cast<std::int64_t>(text.size());
    NeededSpace space;
    space.Add(Platform::App::DataFolder, length, NeededSpace::SizeOfReplaced(DataBundles::LocalList()));
    space.AddFiles(need, list, GameData::Root());
    space.Add(Platform::App::DataFolder, length, length);  // the complete list, which is saved at the end
    const std::string unchangedLines = LinesWithout(text, DataPathSet(need.begin(), need.end()));
    try {
        space.Check();
    } catch (const NoSpaceException&) {
        SaveFirstList(unchangedLines);
        throw;
    }

    std::map<std::string, std::string, std::less<>> lines;
    ForEachFileLine(text, [&](std::string_view path, std::string_view line) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        lines[std::string(path)] = std::string(line) + '\n';
    });
    const auto saved = [&lines](const DataPaths& paths) {
        std::string added;
        for (const std::string& path : paths)
            if (const auto line = lines.find(path); line != lines.end()) added += line->second;
        FileHandle file(DataBundles::LocalList(), FileHandle::Mode::Append);
        file.Write({reinterpret_cast<const std::uint8_t*>(added.data()), added.size()});
        file.Sync();
    };
    SaveList(unchangedLines);
    _downloaded = true;
    return _bundles->Fetch(need, list, GameData::Root(), saved);
}

int DataPatch::DeleteReplacedFormats(const DataList& list, const DataPathSet& failed) {
    Set<std::string>(_stage, "กำลังลบไฟล์ที่ไม่ใช้แล้ว");
    int deleted = 0;
    for (const auto& [path, file] : list) {
        const std::string other = OtherFormatOf(path);
        if (other.empty() || list.contains(other) || failed.contains(path)) continue;
        try {
            if (const std::string loose = GameData::Path(other); Files::Exists(loose)) {
                Files::Delete(loose);
                ++deleted;
            }
        } catch (const IoException&) {
            // The old file could not be deleted. It only wastes disk space.
        }
        if (DataPak::Delete(other)) ++deleted;
    }
    try {
        using namespace std::chrono;
        const auto now = floor<duration<std::int64_t, std::ratio<1, 10'000'000>>>(system_clock::now());
        const auto second = floor<seconds>(now);
        Files::Replace(SweptMark(), fmt::format("{:%Y-%m-%dT%H:%M:%S}.{:07}Z", fmt::gmtime(second),
                                                (now - second).count()));
    } catch (const IoException&) {
        // Without this file, the next patch searches for such files again.
    }
    if (deleted > 0) Log::Info(fmt::format("patch: {} files this device does not use deleted", deleted));
    return deleted;
}

void DataPatch::Tidy(const std::stop_token& stop) {
    if (!DataPak::On()) return;
    try {
        // After the download, because new cars may have come: their parts are found by their folders.
        DataPak::Store().EnsureDirs(GameData::Root());
        const std::int64_t start = Clock::Milliseconds();
        const std::int64_t freed = DataPak::Store().Compact(
            [this](const std::string& group) { Set(_stage, "กำลังจัดเก็บข้อมูล " + group); }, stop);
        DataPak::Store().Flush();
        std::string summary = DataPak::Store().Summary();
        if (freed > 0)
            summary +=
                fmt::format(", {} MB freed in {} ms", Megabytes(freed, 0), Clock::Milliseconds() - start);
        Log::Info(summary);
        _report += " | " + summary;
    } catch (const std::exception& error) {
        Log::Warning(fmt::format("pak: tidy: {}", error.what()));
    }
}

}  // namespace Velmora::World
