// Opens the game data at the start of the app, and finds out what it needs before the game can start.
#pragma once

#include <future>
#include <stop_token>
#include <thread>

namespace Velmora::World {

// The work runs on a thread of its own. If the disk does not answer, the thread waits for it: files that the
// disk cannot find right now must not count as missing, because the app would download or delete them.
class DataStart {
  public:
    enum class Step {
        Download,  // the device has no game data: call DataUnpack::Start_
        Patch,     // call DataPatch::Begin
        Play,
    };

    // Starts the thread. For the main thread.
    DataStart();
    // Whether Next() returns immediately. If this takes more than a moment, show WaitingTitle.
    bool IsDone() const;
    // What to do next. Throws an InvalidOperationException if another process uses the packs.
    Step Next() const { return _next.get(); }

    static constexpr const char* WaitingTitle = "กำลังตรวจสอบไฟล์เกม";

  private:
    static Step FindNext(const std::stop_token& stop);

    std::promise<Step> _result;
    std::shared_future<Step> _next = _result.get_future();
    std::jthread _thread;  // the last field, so that the thread has ended before the others are destroyed
};

}  // namespace Velmora::World
