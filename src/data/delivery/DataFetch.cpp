// Downloads many files on several threads: first from the content delivery network (CDN), then the remaining
// ones in batches from the data server.
#include <fmt/format.h>

#include <algorithm>
#include <deque>
#include <map>
#include <mutex>
#include <unordered_map>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"
#include "base/Queue.h"
#include "base/WorkerPool.h"
#include "data/delivery/DataBundles.h"
#include "data/delivery/DataCdn.h"
#include "data/store/DataPak.h"

namespace Velmora::World {

namespace {

constexpr int Threads = 4, CdnSmallThreads = 6, CdnBigThreads = 3;
// The largest batch that is requested from the data server at once.
constexpr std::size_t BatchFiles = 400;
constexpr std::int64_t BatchBytes = 8 << 20;
// How often stored files are reported to the caller.
constexpr std::int64_t SaveEveryMs = 3000;
// If this many connections of one thread break in a row without delivering a file, all remaining files count
// as failed.
constexpr int MaxBroken = 40;
// A file counts as failed if it is missing from this many complete responses of the data server.
constexpr int MaxTries = 3;
// If the CDN lacks the first 24 small files, it probably has none. The others are not requested from it.
constexpr int CdnSmallNoneAfter = 24;

// One call of DataBundles::Fetch.
class FetchRun {
  public:
    FetchRun(DataBundles& bundles, const DataList& list, const std::string& root,
             const DataBundles::Saved& saved)
        : _bundles(bundles), _list(list), _root(root), _saved(saved) {}

    DataPathSet Run(const DataPaths& allPaths) {
        const DataPaths paths = StorableFiles(allPaths);
        const DataPathSet fromCdn = IsCdnUsable() ? FetchFromCdn(paths) : DataPathSet();
        if (!fromCdn.empty()) ReportSaved(true);
        for (const std::string& path : paths)
            if (!fromCdn.contains(path)) _queue.push_back(path);
        const auto batches = static_cast<int>((_queue.size() + BatchFiles - 1) / BatchFiles);
        RunOnThreads({{"DataBundles", std::clamp(batches, 1, Threads), [this] { FetchFromServer(); }}});
        ThrowIfStopped(_bundles.StopToken());
        ReportSaved(true);
        // A file counts as failed if its pack is not safe on the disk.
        const PackStore::Groups unsafeGroups = DataPak::Store().Flush();
        for (const std::string& path : _unsaved)
            if (IsIn(unsafeGroups, path)) _failed.insert(path);
        return std::move(_failed);
    }

  private:
    static bool IsIn(const PackStore::Groups& groups, const std::string& path) {
        const auto group = DataPak::Group(path);
        return group && std::ranges::find(groups, *group) != groups.end();
    }

    // Returns the files that the app can store. If the disk does not let it change a pack, the files of this
    // pack count as failed. Otherwise they would be downloaded in vain, and again at each start.
    DataPaths StorableFiles(DataPaths paths) {
        if (!DataPak::On()) return paths;
        std::map<std::string, bool> canWriteTo;  // by group
        std::erase_if(paths, [&](const std::string& path) {
            const auto group = DataPak::Group(path);
            if (!group) return false;
            if (!canWriteTo.contains(*group)) {
                PackStore& store = DataPak::Store();
                DataBundles::WaitBeforeChanging(store.PakPath(*group), _bundles.StopToken());
                canWriteTo[*group] = store.CanWriteTo(*group);
            }
            if (canWriteTo[*group]) return false;
            _failed.insert(path);
            return true;
        });
        return paths;
    }

    // ---- Reports to the caller

    template <class Paths> void AddStored(const Paths& paths) {
        {
            std::scoped_lock lock(_unsavedMutex);
            _unsaved.insert(_unsaved.end(), paths.begin(), paths.end());
        }
        ReportSaved(false);
    }

    // Makes the stored files safe on the disk, and reports them to the caller. Does nothing if the last
    // report was less than SaveEveryMs ago, unless `now` is set.
    void ReportSaved(bool now) {
        if (!_saved) return;
        std::scoped_lock saving(_reportMutex);
        DataPaths paths;
        {
            std::scoped_lock lock(_unsavedMutex);
            if (_unsaved.empty() || (!now && Clock::Milliseconds() - _lastReport < SaveEveryMs)) return;
            paths.swap(_unsaved);
        }
        _lastReport = Clock::Milliseconds();
        const PackStore::Groups unsafeGroups = DataPak::Store().Flush();
        const auto unsafePaths =
            std::ranges::partition(paths, [&](const auto& path) { return !IsIn(unsafeGroups, path); });
        if (!unsafePaths.empty()) {
            std::scoped_lock lock(_unsavedMutex);
            _unsaved.insert(_unsaved.end(), unsafePaths.begin(), unsafePaths.end());
            paths.erase(unsafePaths.begin(), unsafePaths.end());
        }
        try {
            if (!paths.empty()) _saved(paths);
        } catch (const std::exception& error) {
            Log::Warning(fmt::format("data: progress not saved: {}", error.what()));
        }
    }

    // ---- Data server

    DataPaths TakeBatch() {
        DataPaths batch;
        std::int64_t bytes = 0;
        std::scoped_lock lock(_queueMutex);
        while (!_queue.empty() && batch.size() < BatchFiles) {
            bytes += _list.at(_queue.front()).Size;
            if (!batch.empty() && bytes > BatchBytes) break;
            batch.push_back(std::move(_queue.front()));
            _queue.pop_front();
        }
        return batch;
    }

    // Runs on each thread for the data server, until the queue is empty.
    void FetchFromServer() {
        std::unique_ptr<DataBundles::Conn> conn;
        int broken = 0;  // broken connections in a row
        while (!_bundles.StopToken().stop_requested()) {
            const DataPaths batch = TakeBatch();
            if (batch.empty()) return;
            DataPathSet got;
            bool hasBroken = false;
            try {
                if (!conn) conn = std::make_unique<DataBundles::Conn>(_bundles.Host(), _bundles.StopToken());
                _bundles.Bundle(*conn, batch, _list, _root, got);
                broken = 0;
            } catch (const std::exception& error) {
                if (_bundles.StopToken().stop_requested()) return;
                conn.reset();
                hasBroken = true;
                broken = got.empty() ? broken + 1 : 1;
                Log::Warning(fmt::format("data: bundle broke ({}): {} - again", broken, error.what()));
            }
            if (!got.empty()) AddStored(got);
            if (!RequeueMissing(batch, got, hasBroken, broken >= MaxBroken)) return;
            if (hasBroken)
                SleepUnlessStopped(_bundles.StopToken(), std::chrono::seconds(std::min(broken, 5)));
        }
    }

    // Puts the files of a batch that did not arrive back into the queue. After too many broken connections,
    // lets all remaining files fail instead, and returns false.
    bool RequeueMissing(const DataPaths& batch, const DataPathSet& got, bool hasBroken, bool tooOften) {
        std::scoped_lock lock(_queueMutex);
        const bool givesUp = hasBroken && (_hasGivenUp || tooOften);
        if (givesUp) _hasGivenUp = true;
        for (const std::string& path : batch) {
            if (got.contains(path)) continue;
            if (givesUp || (!hasBroken && ++_tries[path] >= MaxTries))
                _failed.insert(path);
            else
                _queue.push_back(path);
        }
        if (!givesUp) return true;
        _failed.insert(_queue.begin(), _queue.end());
        _queue.clear();
        return false;
    }

    // ---- Content delivery network

    // Returns the files that the CDN delivered.
    DataPathSet FetchFromCdn(const DataPaths& paths) {
        for (const std::string& path : paths)
            (_list.at(path).Size < DataCdn::MinBytes ? _small : _big).Push(path);
        const auto small = static_cast<int>(_small.Size());
        const auto big = static_cast<int>(_big.Size());
        RunOnThreads({{"DataCdnS", std::min(CdnSmallThreads, small), [this] { FetchSmallFiles(); }},
                      {"DataCdn", std::min(CdnBigThreads, big), [this] { FetchBigFiles(); }}});
        ThrowIfStopped(_bundles.StopToken());
        const int fetched = static_cast<int>(_fromCdn.size());
        Log::Info(fmt::format("cdn: {} of {} files from the CDN ({} of {} big, {} of {} small{}; {})",
                              fetched, paths.size(), fetched - _smallDone, big, _smallDone.load(), small,
                              LacksSmallFiles() ? ", small ones not on the CDN - from our server" : "",
                              DataCdn::Summary()));
        return _fromCdn;
    }

    // Whether the CDN seems to have no small files.
    bool LacksSmallFiles() const { return _smallOk == 0 && _smallMisses >= CdnSmallNoneAfter; }
    bool IsCdnUsable() const {
        return !_bundles.StopToken().stop_requested() &&
               DataCdn::Usable(_bundles.Host(), _bundles.StopToken());
    }
    std::string KeyOf(const std::string& path) const {
        const DataFile& file = _list.at(path);
        return DataCdn::Key(file.Hash, file.Size, path);
    }

    void AddFromCdn(const std::string& path) {
        {
            std::scoped_lock lock(_fromCdnMutex);
            _fromCdn.insert(path);
        }
        ++_bundles.Done;
        AddStored(DataPaths{path});
    }

    // Runs on each thread for small files.
    void FetchSmallFiles() {
        DataCdn::Line line(_bundles.Host(), _bundles.StopToken());
        while (IsCdnUsable() && !LacksSmallFiles()) {
            while (line.HasRoom()) {
                const auto path = _small.Pop();
                if (!path) break;
                line.Request(*path, KeyOf(*path), _list.at(*path).Size);
            }
            const auto response = line.ReadResponse();
            if (!response) return;
            try {
                StoreSmallFile(*response);
            } catch (const std::exception& error) {
                Log::Warning(fmt::format("cdn: {}: {} - from our server", response->Path, error.what()));
            }
        }
    }

    void StoreSmallFile(const DataCdn::Line::Response& response) {
        const auto& [outcome, bytes, path] = response;
        const DataFile& file = _list.at(path);
        if (outcome == DataCdn::Miss) ++_smallMisses;
        if (outcome != DataCdn::Ok) return;
        if (DataCdn::HashOf(bytes) != file.Hash) return DataCdn::Bad(path, "wrong content");
        DataCdn::Good();
        ++_smallOk;
        if (!DataPak::Write(path, bytes)) {
            const std::string target = Files::Join(_root, path);
            Files::CreateFolders(Files::Parent(target));
            Files::Replace(target, bytes);
        }
        _bundles.Got += file.Size;
        ++_smallDone;
        AddFromCdn(path);
    }

    // Runs on each thread for big files.
    void FetchBigFiles() {
        while (IsCdnUsable()) {
            const auto path = _big.Pop();
            if (!path) return;
            const std::string part = Files::Join(_root, *path) + ".part";
            std::atomic<std::int64_t> received = 0;
            bool isStored = false;
            try {
                isStored = FetchBigFile(*path, part, received);
            } catch (const std::exception& error) {
                Log::Warning(fmt::format("cdn: {}: {} - from our server", *path, error.what()));
            }
            if (isStored) continue;
            _bundles.Got -= received;
            try {
                Files::Delete(part);
            } catch (const IoException&) {
                // The download from the data server overwrites this file.
            }
        }
    }

    // Adds the received bytes to `received`. Returns false if the file was not stored.
    bool FetchBigFile(const std::string& path, const std::string& part, std::atomic<std::int64_t>& received) {
        const DataFile& file = _list.at(path);
        // Each thread may need space for a temporary file and for the copy in its pack. The data server is
        // asked instead if there is too little, because its downloads need less.
        if (Files::FreeSpace(_root) < 2 * CdnBigThreads * file.Size) return false;
        Files::CreateFolders(Files::Parent(part));
        Files::Delete(part);
        const auto count = [&](std::int64_t bytes) {
            _bundles.Got += bytes;
            received += bytes;
        };
        if (DataCdn::Fetch(_bundles.Host(), KeyOf(path), file.Size, part, count, _bundles.StopToken()) !=
                DataCdn::Ok ||
            Files::Size(part) != file.Size)
            return false;
        if (DataBundles::HashOf(part) != file.Hash) {
            DataCdn::Bad(path, "wrong content");
            return false;
        }
        DataCdn::Good();
        if (!DataPak::WriteFile(path, part)) DataBundles::Replace(part, Files::Join(_root, path));
        AddFromCdn(path);
        return true;
    }

    DataBundles& _bundles;
    const DataList& _list;
    const std::string& _root;
    const DataBundles::Saved& _saved;

    std::mutex _queueMutex;  // guards the next four fields
    std::deque<std::string> _queue;
    std::unordered_map<std::string, int> _tries;
    DataPathSet _failed;
    bool _hasGivenUp = false;  // the data server's connections broke too often

    std::mutex _reportMutex, _unsavedMutex;  // lock them in this order
    DataPaths _unsaved;                      // stored files that were not yet reported to the caller
    std::int64_t _lastReport = Clock::Milliseconds();

    Queue<std::string> _small, _big;  // files to fetch from the CDN
    std::mutex _fromCdnMutex;
    DataPathSet _fromCdn;
    // How many small files the CDN delivered undamaged, how many it lacked, and how many were stored.
    std::atomic<int> _smallOk = 0, _smallMisses = 0, _smallDone = 0;
};

}  // namespace

DataPathSet DataBundles::Fetch(const DataPaths& paths, const DataList& list, const std::string& root,
                               const Saved& saved) {
    return FetchRun(*this, list, root, saved).Run(paths);
}

}  // namespace Velmora::World
