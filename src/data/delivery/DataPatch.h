// Brings the game data up to date before the game starts. If this fails, the game starts with the data that
// the device has.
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
#include "platform/device/Screen.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::World {

// The work runs on a thread of its own. Meanwhile, this component draws the progress screen.
class DataPatch : public Platform::Component {
  public:
    // Whether the app should call Begin at this start. On a computer, only the start words "-patch" and
    // "-patchdemo" make it do so. Throws an IoException if the disk cannot tell right now.
    static bool Wanted();
    // Whether the start word "-patchdemo" asks for a demonstration, which shows the screens without patching.
    static bool Demo();
    // Starts the patch and does not wait for it. Calls `done` on the main thread when the patch has ended,
    // successfully or not, and its screen has closed. For the main thread.
    static void Begin(std::function<void()> done);
    // Like Begin, but checks the content of every file. This also finds files that were damaged on the disk.
    static void Repair(std::function<void()> done);

    // Sends a line about a download to the data server, and waits for the reply. `what` is "patch" or
    // "firstdata". Ignores errors.
    static void Send(const std::string& host, std::string_view what, std::string_view device,
                     std::string_view line, const std::stop_token& stop = {});
    // Like Send, but returns immediately. The report is sent while the game runs, and is lost if the app ends
    // before that. Any thread may call this function.
    static void SendInBackground(const std::string& host, const std::string& what, const std::string& device,
                                 const std::string& line);

    // Use Begin or Repair instead.
    explicit DataPatch(std::function<void()> done);

    void Update() override;
    void DrawGui() override { ProgressScreen::Draw(Screen()); }
    // What the progress screen shows now.
    ProgressScreen Screen();

  private:
    // The steps before a download: waiting for the data server, reading its reply, and comparing the files.
    enum Phase { Asking, Answered, Understood };

    // ---- On the patch's own thread (DataPatch.cpp)

    // Does the whole patch, and notes whether it failed.
    void Run(const std::stop_token& stop);
    void RunDemo(const std::stop_token& stop);
    // Deletes leftovers of interrupted downloads. If packs or files of packs are lost, makes the patch check
    // every file.
    void CleanUpDisk();
    // Moves loose files into the packs. Older versions of the app stored all files as loose ones.
    void Migrate();
    // Compares the server's list with the device, and downloads what has changed.
    void RunBundles(const std::stop_token& stop);
    // Returns the listed files that the device lacks or has in another version.
    DataPaths FindChanged(const DataList& list, const std::stop_token& stop);
    // Returns the files that could not be downloaded. `text` is the text of the server's list.
    DataPathSet Download(const DataPaths& need, const DataList& list, const std::string& text);
    // Deletes files whose content the device now has in another format, and returns their number.
    int DeleteReplacedFormats(const DataList& list, const DataPathSet& failed);
    // Creates the folders of packed files, and compacts the packs. Also runs after a patch that has failed.
    void Tidy(const std::stop_token& stop);

    // ---- On the main thread (DataPatchScreen.cpp)

    // Saves a screenshot if the start words "-bootshot FILE SECONDS" ask for it.
    void TakeBootShot();

    // Sets one of the fields that _mutex guards.
    template <class T> void Set(T& field, T value) {
        std::scoped_lock lock(_mutex);
        field = std::move(value);
    }

    const std::string _host;
    std::function<void()> _done;
    std::atomic<bool> _finished = false, _downloaded = false, _failed = false;
    std::atomic<std::int64_t> _missingSpace = 0;  // in bytes, if the patch failed because the disk is full
    std::atomic<int> _phase = Asking;
    std::atomic<int> _count = 0;           // the number of files to download
    std::atomic<std::int64_t> _bytes = 0;  // the size of these files
    // The progress of a long step on the device, in files. The total is 0 if there is no such step.
    std::atomic<int> _checkDone = 0, _checkTotal = 0;

    std::mutex _mutex;  // guards the next three fields
    std::string _stage = "กำลังตรวจสอบการอัปเดต";
    std::string _dataVer;
    std::shared_ptr<DataBundles> _bundles;

    // The following fields belong to the main thread.

    float _shown = 0;               // the progress that the screen shows, from 0 to 1
    std::optional<double> _doneAt;  // when the shown progress reached 1
    std::optional<double> _shotAt;  // when to save the screenshot; infinite if there is none to save
    std::string _shotFile;
    Speed _speed;
    const Platform::Screen::AwakeLock _awake;

    std::string _report;   // belongs to the patch's thread
    std::jthread _thread;  // the last field, so that the thread has ended before the others are destroyed
};

}  // namespace Velmora::World
