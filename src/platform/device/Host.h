// What only the operating system around the app can do for it. This one is a computer's; the phone's own is
// put in its place at the start, and a test's by a test. All calls are for the main thread.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace Velmora::Platform {

enum class Permission { Granted, Denied, DeniedForGood };

class Host {
  public:
    static Host& Current();
    static void Set(std::unique_ptr<Host> host);
    virtual ~Host() = default;

    // In the browser or the store. Throws when nothing can open it.
    virtual void OpenAddress(const std::string& address);
    virtual void SetFullScreen(bool) {}
    virtual void KeepAwake() {}
    virtual void ShowKeyboard(bool) {}  // of a phone; what is typed arrives as Input

    virtual bool MayRecord() { return true; }
    // Gives exactly one answer.
    virtual void AskToRecord(std::function<void(Permission)> answer) { answer(Permission::Granted); }

    // Updates of the app on Android; all of them throw elsewhere, and there when the call fails.
    virtual void UpdateFromStore(bool immediate);
    virtual std::optional<std::string> StoreUpdateState();
    virtual void InstallDownloadedApp();
};

}  // namespace Velmora::Platform
