// The patch pass: brings the game data up to date before the game starts. When it fails, the game starts with
// the data as it is.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "data/delivery/DataBundles.h"
#include "data/delivery/ProgressScreen.h"
#include "data/delivery/Speed.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::World {

class DataPatch : public Platform::Component {
  public:
    static bool Wanted();
    static bool Demo();  // a pass that only shows its screens
    // Main thread. `done` runs there once the pass has ended and its screen has closed.
    static void Begin(std::function<void()> done);
    // The same, but looks into every file.
    static void Repair(std::function<void()> done);

    // Reports how a download went to the data server. Never fails.
    static void Send(const std::string& host, std::string_view what, std::string_view device,
                     std::string_view line, const std::stop_token& stop = {});

    explicit DataPatch(std::function<void()> done);

    void Update() override;
    void DrawGui() override { ProgressScreen::Draw(Screen()); }
    ProgressScreen Screen();

  private:
    enum Phase { Asking, Answered, Understood };

    void Run(const std::stop_token& stop);
    void RunDemo(const std::stop_token& stop);
    void HealLosses();
    void Migrate();
    void RunBundles(const std::stop_token& stop);
    DataPaths FindChanged(const DataList& list, const std::stop_token& stop);
    DataPathSet Download(const DataPaths& need, const DataList& list, const std::string& text);
    int Sweep(const DataList& list, const DataPathSet& failed);
    void Tidy();
    void TakeBootShot();

    template <class T> void Set(T& field, T value) {
        std::scoped_lock lock(_gate);
        field = std::move(value);
    }

    const std::string _host;
    std::function<void()> _done;
    std::atomic<bool> _finished = false, _downloaded = false, _failed = false;
    std::atomic<std::int64_t> _missingRoom = 0;  // bytes, where it failed for that
    std::atomic<int> _phase = Asking;
    std::atomic<int> _count = 0;  // files to download, and their bytes
    std::atomic<std::int64_t> _bytes = 0;
    std::atomic<int> _checkDone = 0, _checkTotal = 0;  // of a long local step; a total above 0 while it runs

    std::mutex _gate;  // for the three below
    std::string _stage = "กำลังตรวจสอบการอัปเดต";
    std::string _dataVer;
    std::shared_ptr<DataBundles> _bundles;

    // Of the main thread: what the bar shows, and when it was full and the screenshot is due.
    float _shown = 0;
    std::optional<double> _doneAt, _shotAt;
    std::string _shotFile;
    Speed _speed;

    std::string _report;
    std::jthread _thread;  // last: ends before the rest goes
};

}  // namespace Velmora::World
