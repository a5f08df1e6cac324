// What the start check has found out, and what its screens show. For the sources of the check.
#pragma once

#include "boot/update/UpdateV2.h"

namespace Velmora::Boot {

struct UpdateV2::State {
    // Written by the check, for the main thread once Done is set.
    std::atomic<bool> Done = false;
    std::string GateStop;
    std::optional<V2Core::Answer> Answer;
    std::string AppState, Channel, DataVersion, DeviceId, RunningCode, Report;
    int StartTimeoutSeconds = 120;
    std::vector<std::string> Switches;
    std::optional<std::string> CodeFile;
    std::string CodeSha256;  // of that file, from the signed list

    // Of the check while it runs.
    std::atomic<const char*> Stage = "";
    std::atomic<std::int64_t> Got = 0, Total = 0;  // bytes of game code

    // Of the main thread.
    bool HasBegun = false;
    Platform::Ref<UpdateV2> Runner;
    std::optional<Ctx> Context;
    bool ShowsWait = false;
    bool RequiredIsUp = false, RecommendedIsUp = false, RecommendedWasShown = false;
    std::function<void()> AfterRecommended, Again;
    enum class StoreFlow { None, Optional, Forced } Flow = StoreFlow::None;
    enum class Box { None, Stop, Forced, Optional } Shown = Box::None;
    bool WantsRetry = false;
};

// One run, on its own thread.
class UpdateV2::Check {
  public:
    static constexpr const char* NoServerText =
        "ไม่สามารถเชื่อมต่อเซิร์ฟเวอร์ VMZ ได้\nกรุณาตรวจสอบอินเทอร์เน็ต แล้วกด ลองใหม่";
    static constexpr const char* FirstStage = "กำลังตรวจสอบเวอร์ชันเกม";

    Check(Ctx context, std::stop_token stop);
    void Run();

  private:
    void Steps();
    void Prepare();
    std::optional<V2Core::Answer> AskServer();
    void TakeIndex(const V2Core::Answer& answer);
    void Publish(const V2Core::Answer& answer);
    void ChooseCode(const V2Core::Answer& answer);
    bool DownloadCode(const std::string& id, std::string& why);

    const Ctx _context;
    const std::stop_token _stop;
    const std::string _folder, _codeFolder, _stateFile;
    V2Core::State _device;
    std::optional<V2Core::Index> _index;
    std::optional<std::string> _storageFault;  // why nothing can be kept
    std::string _log;
};

}  // namespace Velmora::Boot
