// The start check: asks the data server what this app may run, fetches newer game code, and holds the start
// where it may not go on. The check runs on a thread of its own, once for each process and again on request;
// without a verified answer the start stops. All else here is for the main thread, which reads the results
// once Done.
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
    static void Begin();
    // After a stop.
    static void Retry();

    // ---- Results

    static bool Done();
    // Why the start may not go on; empty where it may.
    static const std::string& GateStop();
    static const std::optional<V2Core::Answer>& Answer();
    static const std::string& AppState();
    static const std::string& Channel();
    static int StartTimeoutSeconds();
    static const std::string& DataVersion();
    static const std::vector<std::string>& Switches();
    static const std::string& DeviceId();
    // The id of the downloaded game code that runs; empty for the app's own.
    static const std::string& RunningCode();
    static bool Offline() { return false; }  // no answer is ever taken from the device
    static const std::string& Report();
    static bool Required();
    static bool IsIos();
    static const char* StoreWord();

    // ---- For the boot: each hold shows its box

    // `again` runs after each retry.
    static bool HoldGate(std::function<void()> again);
    static bool HoldRequired();
    // Once; `then` runs when the box closes.
    static bool HoldRecommended(std::function<void()> then);
    static void ShowWait();
    // The file of the downloaded game code to run; none for the app's own. Since the check another one may
    // have taken its place: only bytes with the hash that the signed list gives may run.
    static std::optional<std::string> CodeToRun();
    static const std::string& CodeSha256();
    static void CodeFailed(std::string_view reason);

    // ---- The check

    struct Ctx {
        std::string Root;      // for the files of the check
        std::string Platform;  // "iOS" or "Android"
        std::string Host, VersionName, Variant;
        std::string BuiltIn;  // id of the app's own game code
        std::string OldCodeDir, DataHash;
        std::int32_t Build = 0;
        bool Mobile = false;
    };
    // The connection to the data server; a stop closes it.
    static NetStream Open(const std::string& host, int readTimeoutMs, const std::stop_token& stop);
    // The list of game code that the device keeps. `log` takes short notes, each ending in "; ".
    static std::optional<V2Core::Index> LoadIndex(const std::string& dir, const std::string& platform,
                                                  std::int64_t seq, std::string& log);
    static void CleanOldCode(const Ctx& context, std::string& log);

    void Update() override;
    void DrawGui() override;

  private:
    class Check;
    struct State;
    static State& The();
    static void StartCheck();

    static void ShowScreens();
    static std::string VersionLine(int need);
    static void CloseRecommended();
    static void DoUpdate(bool forced);
    static void OpenFor(const std::string& store);
    static void OpenPage(const std::string& store);
    static void PollUpdate();
    static void Quit();

    std::jthread _thread;  // ends before the component does
};

}  // namespace Velmora::Boot
