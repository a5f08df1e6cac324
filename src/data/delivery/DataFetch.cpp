// The parallel download of many files: from the content delivery network what it has, the rest in batches
// from the data server.
#include <fmt/format.h>

#include <algorithm>
#include <deque>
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
constexpr std::size_t BatchFiles = 400;
constexpr std::int64_t BatchBytes = 8 << 20;
constexpr std::int64_t SaveEveryMs = 3000;
constexpr int MaxBroken = 40;          // in a row, on one thread, without a single file
constexpr int MaxTries = 3;            // for one file, in answers that were whole
constexpr int CdnSmallNoneAfter = 24;  // misses, before the first hit

class FetchRun {
  public:
    FetchRun(DataBundles& bundles, const DataList& list, const std::string& root,
             const DataBundles::Saved& saved)
        : _bundles(bundles), _list(list), _root(root), _saved(saved) {}

    DataPathSet Run(const DataPaths& paths) {
        const DataPathSet came = IsCdnUsable() ? CdnFiles(paths) : DataPathSet();
        if (!came.empty()) Save(true);
        for (const std::string& path : paths)
            if (!came.contains(path)) _queue.push_back(path);
        const auto batches = static_cast<int>((_queue.size() + BatchFiles - 1) / BatchFiles);
        RunOnThreads({{"DataBundles", std::clamp(batches, 1, Threads), [this] { AskServer(); }}});
        ThrowIfStopped(_bundles.Stop());
        Save(true);
        // A file in a pack that is not safe on the disk has not come.
        const PackStore::Groups unsafe = DataPak::Store().Flush();
        for (const std::string& path : _pending)
            if (IsIn(unsafe, path)) _failed.insert(path);
        return std::move(_failed);
    }

  private:
    static bool IsIn(const PackStore::Groups& groups, const std::string& path) {
        const auto group = DataPak::Group(path);
        return group && std::ranges::find(groups, *group) != groups.end();
    }

    // ---- Progress

    template <class Paths> void Stored(const Paths& paths) {
        {
            std::scoped_lock lock(_pendingGate);
            _pending.insert(_pending.end(), paths.begin(), paths.end());
        }
        Save(false);
    }

    void Save(bool now) {
        if (!_saved) return;
        std::scoped_lock saving(_saveGate);
        DataPaths paths;
        {
            std::scoped_lock lock(_pendingGate);
            if (_pending.empty() || (!now && Clock::Milliseconds() - _lastSave < SaveEveryMs)) return;
            paths.swap(_pending);
        }
        _lastSave = Clock::Milliseconds();
        const PackStore::Groups unsafe = DataPak::Store().Flush();
        const auto waiting =
            std::ranges::partition(paths, [&](const auto& path) { return !IsIn(unsafe, path); });
        if (!waiting.empty()) {
            std::scoped_lock lock(_pendingGate);
            _pending.insert(_pending.end(), waiting.begin(), waiting.end());
            paths.erase(waiting.begin(), waiting.end());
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
        std::scoped_lock lock(_queueGate);
        while (!_queue.empty() && batch.size() < BatchFiles) {
            bytes += _list.at(_queue.front()).Size;
            if (!batch.empty() && bytes > BatchBytes) break;
            batch.push_back(std::move(_queue.front()));
            _queue.pop_front();
        }
        return batch;
    }

    void AskServer() {
        std::unique_ptr<DataBundles::Conn> conn;
        int broken = 0;
        while (!_bundles.Stop().stop_requested()) {
            const DataPaths batch = TakeBatch();
            if (batch.empty()) return;
            DataPathSet got;
            bool broke = false;
            try {
                if (!conn) conn = std::make_unique<DataBundles::Conn>(_bundles.Host(), _bundles.Stop());
                _bundles.Bundle(*conn, batch, _list, _root, got);
                broken = 0;
            } catch (const std::exception& error) {
                if (_bundles.Stop().stop_requested()) return;
                conn.reset();
                broke = true;
                broken = got.empty() ? broken + 1 : 1;
                Log::Warning(fmt::format("data: bundle broke ({}): {} - again", broken, error.what()));
            }
            if (!got.empty()) Stored(got);
            if (!PutBack(batch, got, broke, broken >= MaxBroken)) return;
            if (broke) SleepUnlessStopped(_bundles.Stop(), std::chrono::seconds(std::min(broken, 5)));
        }
    }

    // False when the server is given up on.
    bool PutBack(const DataPaths& batch, const DataPathSet& got, bool broke, bool tooOften) {
        std::scoped_lock lock(_queueGate);
        const bool givesUp = broke && (_isDead || tooOften);
        if (givesUp) _isDead = true;
        for (const std::string& path : batch) {
            if (got.contains(path)) continue;
            if (givesUp || (!broke && ++_tries[path] >= MaxTries))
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

    DataPathSet CdnFiles(const DataPaths& paths) {
        for (const std::string& path : paths)
            (_list.at(path).Size < DataCdn::MinBytes ? _small : _big).Push(path);
        const auto small = static_cast<int>(_small.Size()), big = static_cast<int>(_big.Size());
        RunOnThreads({{"DataCdnS", std::min(CdnSmallThreads, small), [this] { TakeSmallFiles(); }},
                      {"DataCdn", std::min(CdnBigThreads, big), [this] { TakeBigFiles(); }}});
        ThrowIfStopped(_bundles.Stop());
        const int came = static_cast<int>(_fromCdn.size());
        Log::Info(fmt::format("cdn: {} of {} files from the CDN ({} of {} big, {} of {} small{}; {})", came,
                              paths.size(), came - _smallDone, big, _smallDone.load(), small,
                              HasNoSmallOnes() ? ", small ones not on the CDN - from our server" : "",
                              DataCdn::Summary()));
        return _fromCdn;
    }

    bool HasNoSmallOnes() const { return _smallOk == 0 && _smallMisses >= CdnSmallNoneAfter; }
    bool IsCdnUsable() const {
        return !_bundles.Stop().stop_requested() && DataCdn::Usable(_bundles.Host(), _bundles.Stop());
    }
    std::string KeyOf(const std::string& path) const {
        const DataFile& file = _list.at(path);
        return DataCdn::Key(file.Hash, file.Size, path);
    }

    void CameFromCdn(const std::string& path) {
        {
            std::scoped_lock lock(_fromCdnGate);
            _fromCdn.insert(path);
        }
        ++_bundles.Done;
        Stored(DataPaths{path});
    }

    void TakeSmallFiles() {
        DataCdn::Line line(_bundles.Host(), _bundles.Stop());
        while (IsCdnUsable() && !HasNoSmallOnes()) {
            const auto path = _small.Pop();
            if (!path) return;
            try {
                TakeSmallFile(line, *path);
            } catch (const std::exception& error) {
                Log::Warning(fmt::format("cdn: {}: {} - from our server", *path, error.what()));
            }
        }
    }

    void TakeSmallFile(DataCdn::Line& line, const std::string& path) {
        const DataFile& file = _list.at(path);
        const auto [outcome, bytes] = line.Get(KeyOf(path), file.Size);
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
        CameFromCdn(path);
    }

    void TakeBigFiles() {
        while (IsCdnUsable()) {
            const auto path = _big.Pop();
            if (!path) return;
            const std::string part = Files::Join(_root, *path) + ".part";
            std::atomic<std::int64_t> counted = 0;
            bool isGood = false;
            try {
                isGood = TakeBigFile(*path, part, counted);
            } catch (const std::exception& error) {
                Log::Warning(fmt::format("cdn: {}: {} - from our server", *path, error.what()));
            }
            if (isGood) continue;
            _bundles.Got -= counted;
            try {
                Files::Delete(part);
            } catch (const IoException&) {
                // The data server's copy overwrites it.
            }
        }
    }

    bool TakeBigFile(const std::string& path, const std::string& part, std::atomic<std::int64_t>& counted) {
        const DataFile& file = _list.at(path);
        // Several come at once, and a pack takes a copy of each. The data server's need less room.
        if (Files::FreeSpace(_root) < 2 * CdnBigThreads * file.Size) return false;
        Files::CreateFolders(Files::Parent(part));
        Files::Delete(part);
        const auto count = [&](std::int64_t bytes) {
            _bundles.Got += bytes;
            counted += bytes;
        };
        if (DataCdn::Fetch(_bundles.Host(), KeyOf(path), file.Size, part, count, _bundles.Stop()) !=
                DataCdn::Ok ||
            Files::Size(part) != file.Size)
            return false;
        if (DataBundles::HashOf(part) != file.Hash) {
            DataCdn::Bad(path, "wrong content");
            return false;
        }
        DataCdn::Good();
        if (!DataPak::WriteFile(path, part)) DataBundles::Replace(part, Files::Join(_root, path));
        CameFromCdn(path);
        return true;
    }

    DataBundles& _bundles;
    const DataList& _list;
    const std::string& _root;
    const DataBundles::Saved& _saved;

    std::mutex _queueGate;  // for the four below
    std::deque<std::string> _queue;
    std::unordered_map<std::string, int> _tries;
    DataPathSet _failed;
    bool _isDead = false;

    std::mutex _saveGate, _pendingGate;  // taken in this order
    DataPaths _pending;                  // stored, and not yet reported as saved
    std::int64_t _lastSave = Clock::Milliseconds();

    Queue<std::string> _small, _big;
    std::mutex _fromCdnGate;
    DataPathSet _fromCdn;
    std::atomic<int> _smallOk = 0, _smallMisses = 0, _smallDone = 0;
};

}  // namespace

DataPathSet DataBundles::Fetch(const DataPaths& paths, const DataList& list, const std::string& root,
                               const Saved& saved) {
    return FetchRun(*this, list, root, saved).Run(paths);
}

}  // namespace Velmora::World
