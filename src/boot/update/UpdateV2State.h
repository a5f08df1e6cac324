// The state that the files of the start check share: its results, its progress, and the boxes on the screen.
#pragma once

#include "boot/update/UpdateV2.h"

namespace Velmora::Boot {

struct UpdateV2::State {
    // The results. The check's thread writes them before it sets Done; then only the main thread uses them.
    std::atomic<bool> Done = false;
    std::string GateStop;
    std::optional<V2Core::Answer> Answer;
    std::string AppState, Channel, DataVersion, DeviceId, RunningCode, Report;
    int StartTimeoutSeconds = 120;
    std::vector<std::string> Switches;
    std::optional<std::string> CodeFile;  // path of the downloaded game code to run
    std::string CodeSha256;               // hash of CodeFile, from the code list

    // The progress, which the check's thread writes while the main thread shows it.
    std::atomic<const char*> Stage = "";                // title of the loading screen
    std::atomic<std::int64_t> Received = 0, Total = 0;  // bytes of the game code that is being downloaded

    // Only for the main thread.
    bool HasBegun = false;
    Platform::Ref<UpdateV2> Runner;
    std::optional<Inputs> CheckInputs;  // nothing if no server is configured
    bool ShowsProgress = false;
    bool RequiredIsUp = false, RecommendedIsUp = false;  // whether the box for such an update must be shown
    bool RecommendedWasShown = false;
    std::function<void()> AfterRecommended, AfterRetry;
    // The update through the app store that is under way.
    enum class StoreFlow { None, Optional, Forced } Flow = StoreFlow::None;
    // The box on the screen: no trusted answer came (Stop), or the app must (Forced) or should (Optional) be
    // updated.
    enum class Box { None, Stop, Forced, Optional } Shown = Box::None;
    bool WantsRetry = false;  // whether the player has pressed the button for another try
};

// One run of the start check, on its own thread (UpdateV2Check.cpp).
class UpdateV2::Check {
  public:
    static constexpr const char* NoServerText =
        "ไม่สามารถเชื่อมต่อเซิร์ฟเวอร์ VMZ ได้\nกรุณาตรวจสอบอินเทอร์เน็ต แล้วกด ลองใหม่";
    static constexpr const char* FirstStage = "กำลังตรวจสอบเวอร์ชันเกม";

    Check(Inputs inputs, std::stop_token stop);
    void Run();

  private:
    // Runs the steps of the check. If one of them throws, the check ends, and the app's own code runs.
    void RunSteps();

    // ---- The steps, in their order

    // Reads what earlier starts have saved, and creates the device id at the first start.
    void Prepare();
    // Returns nothing if the server does not answer, or if the answer cannot be trusted.
    std::optional<V2Core::Answer> AskServer();
    // Copies the answer to the results, from which the main thread reads it.
    void Publish(const V2Core::Answer& answer);
    // If the disk has too little space for the game code that the answer names, or for the files of this
    // check, deletes all other downloaded code.
    void MakeSpaceForCode(const V2Core::Answer& answer);
    // Checks the code list in the answer, and saves it if it is valid.
    void AcceptCodeList(const V2Core::Answer& answer);
    void ChooseAndFetchGameCode(const V2Core::Answer& answer);

    // ---- Functions that the steps use

    // Calls DownloadCode for this code set, and shows its progress on the loading screen.
    bool FetchCode(const std::string& id, std::string& why);
    // Returns when the disk can read the state file, or it is certain that this file is missing or damaged.
    // The disk may still be full.
    void WaitUntilStateIsReadable();
    // Calls save(), which must write files. If that fails, waits for the disk and calls save() once more.
    void Save(const std::function<void()>& save);
    void SaveState() {
        Save([this] { _device.Save(_stateFile); });
    }

    const Inputs _inputs;
    const std::stop_token _stop;
    const std::string _folder, _codeFolder, _stateFile;
    V2Core::DeviceState _device;
    std::optional<V2Core::CodeList> _codeList;  // the newest valid code list
    std::optional<std::string> _storageFault;   // the error text if the device cannot save files
    std::string _log;                           // notes for Report, each ending in "; "
};

}  // namespace Velmora::Boot
