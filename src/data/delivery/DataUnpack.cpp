#include "data/delivery/DataUnpack.h"

#include <fmt/format.h>

#include <cstdlib>
#include <filesystem>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "data/delivery/DataCdn.h"
#include "data/delivery/DataPatch.h"
#include "data/delivery/PackDownload.h"
#include "data/store/DataPak.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Screen.h"

namespace Velmora::World {

namespace {

// Throws an InvalidOperationException if the data root contains the user's home folder, the app's folder or
// the packs. The download replaces the root and deletes its old content, so a wrong setting would delete
// them, too.
void CheckDataRoot(const std::string& root) {
    namespace fs = std::filesystem;
    const auto normalised = [](const std::string& path) {
        const std::string whole = fs::weakly_canonical(fs::absolute(path)).string();
        return whole.ends_with('/') ? whole : whole + '/';
    };
    const char* home = std::getenv("HOME");
    for (const std::string& kept :
         {std::string("/"), std::string(home ? home : "/"), DataPak::Root(), Platform::App::DataFolder})
        if (normalised(kept).starts_with(normalised(root)))
            throw InvalidOperationException(
                fmt::format("{} is no folder for game data: it holds {}", root, kept));
}

std::int64_t SumOfSizes(const DataPaths& paths, const DataList& list) {
    std::int64_t sum = 0;
    for (const std::string& path : paths) sum += list.at(path).Size;
    return sum;
}

}  // namespace

std::optional<std::string> DataUnpack::Host() {
    const auto host = StartWords::After(StartWords::Has("-online") ? "-online" : "-server");
    return host && !host->starts_with("-") ? host : std::nullopt;
}

bool DataUnpack::Pending() { return !GameData::Ready() && Host(); }

void DataUnpack::Start_() {
    DataBundles::Prepare();
    DataPak::Prepare();
    Platform::SceneObject::Create("DataUnpack")->Add<DataUnpack>();
}

DataUnpack::DataUnpack()
    : _thread(StartThread("DataUnpack", [this](const std::stop_token& stop) { Run(stop); })) {}

void DataUnpack::Run(const std::stop_token& stop) {
    const auto host = Host();
    if (!host) return Set<std::optional<std::string>>(_error, "no server (-online) in config.txt");
    const std::string& device = Platform::Device::Model;
    const std::int64_t start = Clock::Milliseconds();
    const auto seconds = [start] { return (Clock::Milliseconds() - start) / 1000; };
    constexpr std::chrono::seconds shortestPause{5}, longestPause{600};
    std::chrono::seconds nextLongPause = shortestPause;
    for (int attempt = 1;; ++attempt) {
        std::chrono::seconds pause = shortestPause;
        _report.clear();
        // After about a minute, the server may have another version that needs less space, so ask it again.
        if (attempt % 12 == 0) _neededSpace = {};
        try {
            FetchAll(*host, stop);
            const std::string cdn = DataCdn::Summary();
            DataPatch::SendInBackground(*host, "firstdata", device,
                                        fmt::format("{}, try {}, {} s{}{}", _report, attempt, seconds(),
                                                    cdn.empty() ? "" : ", ", cdn));
            _finished = true;
            return;
        } catch (const std::exception& error) {
            if (stop.stop_requested()) return;
            Log::Warning(fmt::format("game data: {}", error.what()));
            const auto* noSpace = dynamic_cast<const NoSpaceException*>(&error);
            _missingSpace = noSpace ? noSpace->Missing : 0;
            Set<std::optional<std::string>>(_error, error.what());
            DataPatch::Send(
                *host, "firstdata", device,
                fmt::format("try {} FAILED after {} s: {} | {}", attempt, seconds(), error.what(), _report),
                stop);
            // The server may lack the same files for hours, or send wrong ones, so wait twice as long each
            // time.
            if (dynamic_cast<const WastedDownloadException*>(&error)) {
                pause = nextLongPause;
                nextLongPause = std::min(2 * nextLongPause, longestPause);
            }
        }
        if (!SleepUnlessStopped(stop, pause)) return;
        Set<std::optional<std::string>>(_error, std::nullopt);
        Set<std::shared_ptr<DataBundles>>(_bundles, nullptr);
        _got = _size = 0;
    }
}

void DataUnpack::FetchAll(const std::string& host, const std::stop_token& stop) {
    // Check the disk first: if it is still full, the server need not send its whole list again.
    _neededSpace.Check();
    const auto bundles = std::make_shared<DataBundles>(host, stop);
    const auto text = bundles->Manifest("");
    if (!text) throw IoException("เซิร์ฟเวอร์ไม่มีรายการข้อมูล (/manifest2)");
    const DataList list = DataBundles::Parse(*text);
    if (list.empty()) throw InvalidDataException("empty manifest2");

    const std::string root = GameData::Root();
    const std::string part = root + ".part";  // receives the loose files
    CheckDataRoot(root);
    // GameData::Ready needs these files. Without them, the app would download everything again and again.
    const auto city = list.lower_bound("field/");
    if (!list.contains("cars.txt") || city == list.end() || !city->first.starts_with("field/"))
        throw WastedDownloadException("manifest2 without cars.txt or without a city");
    DataBundles::ForgetList();
    DataPak::Store().ForgetUnsafeFiles();  // of the last try
    DataPak::Store().WriteOffLostFiles();
    DataBundles::DeleteUnfinished(part, list);
    const bool isResumed = !Files::FilesBelow(part).empty() || DataPak::AnyGroup("");
    Files::CreateFolders(part);
    Set<std::string>(_stage, "กำลังโหลดข้อมูลเกม (ครั้งแรกครั้งเดียว)");

    const auto spaceFor = [&](const DataPaths& files) {
        NeededSpace space;
        space.AddFiles(files, list, part);
        // The list needs space twice, because the patch at the next start replaces it by a new one.
        space.Add(Platform::App::DataFolder, 2 * static_cast<std::int64_t>(text->size()));
        return space;
    };
    DataPaths loose;
    for (const auto& [path, file] : list)
        if (!DataPak::Group(path) && Files::Size(Files::Join(part, path)) != file.Size) loose.push_back(path);
    _neededSpace = spaceFor(loose);
    const auto packs = PackDownload(host, _got, stop).FetchPacks(_size, _neededSpace);
    DataList rest = list;
    if (packs) {
        std::erase_if(rest, [&](const auto& file) {
            const auto packed = packs->find(file.first);
            return packed != packs->end() && packed->second == file.second &&
                   DataPak::SizeOf(file.first) == file.second.Size;
        });
        Log::Info(fmt::format("game data: {} files came in the packs, {} to check file by file",
                              list.size() - rest.size(), rest.size()));
    }

    _checkTotal = static_cast<int>(rest.size());
    DataPaths need = DataBundles::Verify(
        rest, part, [this](int done) { _checkDone = done; }, stop);
    _checkTotal = 0;
    DataBundles::SortByOrder(need);
    const std::int64_t needBytes = SumOfSizes(need, list);
    std::int64_t total = 0;
    for (const auto& [path, file] : list) total += file.Size;
    bundles->Got = total - needBytes;
    Set(_bundles, bundles);
    _size = total;

    const std::string megabytes = Megabytes(needBytes, 0);
    Log::Info(fmt::format("game data: {} files ({}), {} to download ({} MB)", list.size(),
                          DataBundles::Variant(), need.size(), megabytes));
    _report = fmt::format("{} files, {} in packs, {}, {} file by file ({} MB)", list.size(),
                          packs ? list.size() - rest.size() : 0, isResumed ? "resumed" : "fresh", need.size(),
                          megabytes);
    _neededSpace = spaceFor(need);
    _neededSpace.Check();
    if (const auto failed = bundles->Fetch(need, list, part, {}); !failed.empty()) {
        const std::string error = fmt::format("{} ไฟล์โหลดไม่สำเร็จ", failed.size());
        if (bundles->HasWastedFiles) throw WastedDownloadException(error);
        throw IoException(error);
    }
    PutInPlace(part, *text);
    _fileCount = static_cast<int>(list.size());
}

// The old data root gets this name before the new one replaces it, and is then deleted. The name is unusual
// so that no folder of the user has it.
static std::string ReplacedRoot() { return GameData::Root() + ".replaced-by-download"; }

void DataUnpack::DeleteLeftovers() {
    Files::DeleteTree(ReplacedRoot());
    if (Platform::Device::IsPhone()) Files::DeleteTree(GameData::Root() + ".old");  // from older apps
    if (DataPak::On()) PackDownload::DeleteParts();
}

// Replaces the data root by the downloaded folder, and saves the list. If the app is killed during this, the
// game data is either complete, or it counts as missing and the download is resumed.
void DataUnpack::PutInPlace(const std::string& part, const std::string& list) {
    DataPak::Store().WriteOffLostFiles();  // they have been downloaded again
    if (const auto unsafe = DataPak::Store().Flush(); !unsafe.empty())
        throw IoException(fmt::format("pack {} is not safe on the disk", unsafe.front()));
    const std::string root = GameData::Root();
    DeleteLeftovers();
    if (Files::FolderExists(root)) Files::Rename(root, ReplacedRoot());
    Files::Replace(DataBundles::LocalList(), list);
    Files::Rename(part, root);
    try {
        DeleteLeftovers();
    } catch (const IoException& error) {
        // The download is complete all the same. The next patch tries again to delete the leftovers.
        Log::Warning(fmt::format("game data: {}", error.what()));
    }
    DataPak::Store().EnsureDirs(root);
    Log::Info(DataPak::Store().Summary());
}

// ---- Main thread

void DataUnpack::Update() {
    if (!_finished.exchange(false)) return;
    Log::Info(fmt::format("game data in: {} files", _fileCount.load()));
    Platform::Scenes::Load(Platform::Scenes::Active());
}

ProgressScreen DataUnpack::Screen() {
    std::scoped_lock lock(_mutex);
    const auto grouped = [](std::int64_t number) { return WithCommas(static_cast<double>(number)); };
    if (const std::int64_t missing = _missingSpace; _error && missing > 0)
        return {"พื้นที่ว่างในเครื่องไม่พอ - กำลังลองใหม่ (โหลดต่อจากเดิม)", -1, NoSpaceException::Advice(missing)};
    if (_error) return {"การเชื่อมต่อขัดข้อง - กำลังลองใหม่ (โหลดต่อจากเดิม)", -1, "กรุณาตรวจสอบการเชื่อมต่ออินเทอร์เน็ต"};
    if (const int total = _checkTotal; total > 0)
        return {"กำลังตรวจไฟล์ที่โหลดไว้แล้ว", static_cast<double>(_checkDone) / total,
                fmt::format("{} / {} ไฟล์", grouped(_checkDone), grouped(total))};
    const std::int64_t size = _size, got = _bundles ? _bundles->Got : _got;
    if (size < 1) return {"กำลังเชื่อมต่อเซิร์ฟเวอร์", -1, ""};
    const std::string files = _bundles ? fmt::format("  ·  {} ไฟล์", grouped(_bundles->Done)) : "";
    return {_stage, static_cast<double>(got) / static_cast<double>(size),
            fmt::format("{} / {} MB{}  ·  {}", grouped(got >> 20), grouped(size >> 20), files,
                        _speed.Line(got, size, Platform::Time::Real()))};
}

}  // namespace Velmora::World
