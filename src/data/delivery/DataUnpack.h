// The first run: downloads the whole game data beside the old, and puts it in its place. It tries until it
// succeeds, and goes on where an earlier try or start has stopped.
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
#include "platform/scene/SceneObject.h"

namespace Velmora::World {

class DataUnpack : public Platform::Component {
  public:
    static constexpr int Port = DataLink::Port;
    static constexpr int PackStreams = 3;

    // The data server: the word after "-online", or without that word the one after "-server".
    static std::optional<std::string> Host();
    // Whether the base data is missing and there is a server to ask.
    static bool Pending();
    // Main thread. Loads the active scene anew once the data is there.
    static void Start_();
    // What a first run has taken the place of, and packs that it has begun and not needed. For a device that
    // has its data.
    static void DeleteLeftovers();

    DataUnpack();

    void Update() override;
    void DrawGui() override { ProgressScreen::Draw(Screen()); }
    ProgressScreen Screen();

  private:
    void Run(const std::stop_token& stop);
    void FetchAll(const std::string& host, const std::stop_token& stop);
    void PutInPlace(const std::string& part, const std::string& list);

    template <class T> void Set(T& field, T value) {
        std::scoped_lock lock(_gate);
        field = std::move(value);
    }

    std::atomic<std::int64_t> _got = 0, _size = 0;
    std::atomic<int> _checkDone = 0, _checkTotal = 0;  // of the local check; a total above 0 while it runs
    std::atomic<int> _total = 0;
    std::atomic<std::int64_t> _missingRoom = 0;  // bytes, where the last try failed for that
    std::atomic<bool> _finished = false;
    Speed _speed;

    std::mutex _gate;  // for the three below
    std::string _stage = "กำลังต่อ server";
    std::optional<std::string> _error;  // of the last try, until the next begins
    std::shared_ptr<DataBundles> _bundles;

    NeededSpace _room;     // that the last try has not found
    std::string _report;   // of this try
    std::jthread _thread;  // last: ends before the rest goes
};

}  // namespace Velmora::World
