// The first download: gets the whole game data when the device has none. Tries again until it succeeds, and
// resumes where an earlier try or an earlier start of the app has stopped.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "data/delivery/DataBundles.h"
#include "data/delivery/DataLink.h"
#include "data/delivery/NeededSpace.h"
#include "data/delivery/ProgressScreen.h"
#include "data/delivery/Speed.h"
#include "platform/device/Screen.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::World {

// The work runs on a thread of its own. Meanwhile, this component draws the progress screen.
class DataUnpack : public Platform::Component {
  public:
    static constexpr int Port = DataLink::Port;
    static constexpr int PackStreams = 3;  // how many packs are downloaded at the same time

    // The address of the data server: the start word after "-online" or, without "-online", after "-server".
    static std::optional<std::string> Host();
    // Whether the app must call Start_: it has no game data, but knows a data server. Throws an IoException
    // if the disk cannot tell right now.
    static bool Pending();
    // Starts the download and does not wait for it. When the data is complete, loads the active scene again.
    // For the main thread.
    static void Start_();
    // Deletes the game data that a download has replaced, and unfinished packs. Only call this if the device
    // has its game data.
    static void DeleteLeftovers();

    // Use Start_ instead.
    DataUnpack();

    void Update() override;
    void DrawGui() override { ProgressScreen::Draw(Screen()); }
    // What the progress screen shows now.
    ProgressScreen Screen();
    // How many bytes of free space the last try lacked, or 0 if it did not fail for that reason.
    std::int64_t MissingSpace() const { return _missingSpace; }

  private:
    // Runs on the download's own thread, until the download has succeeded or the stop is requested.
    void Run(const std::stop_token& stop);
    // Tries once to download everything. Throws an exception if it fails.
    void FetchAll(const std::string& host, const std::stop_token& stop);
    // Replaces the data root by the folder `part`, and saves the text of the data list.
    void PutInPlace(const std::string& part, const std::string& list);

    // Sets one of the fields that _mutex guards.
    template <class T> void Set(T& field, T value) {
        std::scoped_lock lock(_mutex);
        field = std::move(value);
    }

    std::atomic<std::int64_t> _got = 0;   // received bytes of packs
    std::atomic<std::int64_t> _size = 0;  // the size of the packs at first, then of all files
    // The progress of the check of files on the device. The total is 0 if no check is running.
    std::atomic<int> _checkDone = 0, _checkTotal = 0;
    std::atomic<int> _fileCount = 0;
    std::atomic<std::int64_t> _missingSpace = 0;  // in bytes, if the last try failed because the disk is full
    std::atomic<bool> _finished = false;
    Speed _speed;
    const Platform::Screen::AwakeLock _awake;

    std::mutex _mutex;  // guards the next three fields
    std::string _stage = "กำลังต่อ server";
    std::optional<std::string> _error;      // why the last try failed; empty while the next one is running
    std::shared_ptr<DataBundles> _bundles;  // null until the download of files outside of the packs begins

    NeededSpace _neededSpace;  // must be free before the next try
    std::string _report;       // about the current try, for the data server
    std::jthread _thread;      // the last field, so that the thread has ended before the others are destroyed
};

}  // namespace Velmora::World
