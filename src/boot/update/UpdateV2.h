// The start check: asks the data server which app and which game code may run, downloads newer game code, and
// stops the start of the app if the server does not allow it or cannot be asked. There is one exception: if
// the device cannot save files, the app starts without an answer, and runs its own game code.
//
// The check runs on a thread of its own, once for each process and again after Retry(). Its results are valid
// once Done() returns true. All public functions are for the main thread.
#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "boot/update/CodeSets.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Boot {

class UpdateV2 : public Platform::Component {
  public:
    // Starts the check, at the first call in this process.
    static void Begin();
    // Runs the check again, unless it is still running.
    static void Retry();

    // ---- Results

    static bool Done();
    // Not empty if the start has stopped because no trusted answer came. A required update stops the start,
    // too, but is not mentioned here: see Required().
    static const std::string& GateStop();
    // The server's answer, or nothing if it did not come or cannot be trusted.
    static const std::optional<V2Core::Answer>& Answer();
    // The functions from AppState to Switches repeat parts of the answer, for the game logic.
    static const std::string& AppState();
    static const std::string& Channel();
    static int StartTimeoutSeconds();         // from 15 to 1800
    static const std::string& DataVersion();  // version of the server's game data
    static const std::vector<std::string>& Switches();

    static const std::string& DeviceId();  // a random id, made at the first start on this device
    // The id of the downloaded game code that was chosen to run, or an empty text for the app's own code.
    // Computers download the chosen code, too, but run the app's own nevertheless.
    static const std::string& RunningCode();
    // Whether the answer comes from an earlier start: never, because each start needs a new one.
    static bool Offline() { return false; }
    // A summary of the check in one line, for the log.
    static const std::string& Report();
    // Whether the player must update the app before playing.
    static bool Required();
    static bool IsIos();
    // The name of the app store for this kind of phone.
    static const char* StoreWord();

    // ---- For Loader

    // If no trusted answer came, shows a box that lets the player try again, and returns true. `retried` is
    // called each time the check has been started again. If no server is configured, there is no box: the
    // start just ends here.
    static bool HoldWithoutAnswer(std::function<void()> retried);
    // If the app must be updated, shows a box that the player cannot close, and returns true.
    static bool HoldForRequiredUpdate();
    // If an update is recommended, shows a box once in this process, and returns true. `closed` is called
    // when the box is closed.
    static bool HoldForRecommendedUpdate(std::function<void()> closed);

    // Shows the loading screen with the check's progress until the check is done.
    static void ShowProgress();
    // The path of the downloaded game code to run, or nothing if the app's own code should run. The file may
    // have been replaced since the check: load it only if its SHA-256 is CodeSha256().
    static std::optional<std::string> CodeFileToRun();
    static const std::string& CodeSha256();  // the code list's hash of the file to run
    // Records that the downloaded game code could not be loaded, and that the app's own code runs instead.
    static void UseBuiltInCode(std::string_view reason);

    void Update() override;   // shows the boxes, and reacts to their buttons
    void DrawGui() override;  // draws the loading screen, if ShowProgress was called

  private:
    class Check;
    struct State;
    static State& TheState();
    static void StartCheck();

    // ---- Parts of the check, which run on its thread (UpdateV2Check.cpp)

    struct Inputs {
        std::string Root;      // the folder that contains the check's folder "v2"
        std::string Platform;  // "iOS" or "Android"
        std::string Host, VersionName, Variant;
        std::string BuiltIn;     // id of the app's own game code
        std::string OldCodeDir;  // where earlier versions of the app kept game code
        std::string DataHash;    // version of the saved data list (DataBundles::LocalHash)
        std::int32_t Build = 0;  // the app's build number
        bool IsPhone = false;
    };
    // Opens an encrypted connection to the data server. It is closed when `stop` is requested.
    static NetStream ConnectToDataServer(const std::string& host, int readTimeoutMs,
                                         const std::stop_token& stop);
    // Reads the code list that an earlier start has saved. Returns nothing if there is none, or if it cannot
    // be trusted or has a sequence number below minSeq. Appends notes to `log`, each ending in "; ".
    static std::optional<V2Core::CodeList> LoadKeptCodeList(const std::string& dir,
                                                            const std::string& platform, std::int64_t minSeq,
                                                            std::string& log);
    // Deletes Inputs::OldCodeDir, but only on phones.
    static void DeleteOldCodeFolder(const Inputs& inputs, std::string& log);

    // ---- Boxes and app stores (UpdateV2Screens.cpp)

    static void ShowScreens();  // shows the box that the check's results require, or none
    // The line at the bottom of the screen while a box is shown: the app's version and, if `need` is not 0,
    // the oldest build that may run.
    static std::string VersionLine(int need);
    static void CloseRecommended();
    // Handles the button "update" of a box. If `forced` is true, the player cannot continue without the
    // update.
    static void StartAppUpdate(bool forced);
    // Opens the place where the player gets the new app: a store, or the address of the app's package.
    static void OpenStore(const std::string& store);
    static void OpenStorePage(const std::string& store);
    // Checks how an update through the Android store goes. If it cannot begin, opens the store's page
    // instead. When it has begun, closes the box of a recommended update.
    static void PollStoreUpdate();
    static void Quit();

    std::jthread _thread;  // runs the check; joined before this component is destroyed
};

}  // namespace Velmora::Boot
