// What only the operating system around the app can do for it. This one is a computer's; the phone's own is
// derived from it and put in its place at the start, and a test's by a test. All calls are for the main
// thread.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/device/Screen.h"

namespace Velmora::Platform {

enum class Permission { Granted, Denied, DeniedForGood };

class Host {
  public:
    static Host& Current();
    static void Set(std::unique_ptr<Host> host);
    virtual ~Host() = default;

    // In the browser or the store. Throws when nothing can open it.
    virtual void OpenAddress(const std::string& address);
    virtual void SetFullScreen(bool on);  // of the window, if there is one
    virtual void KeepAwake();
    virtual void ShowKeyboard(bool show);  // of a phone; what is typed arrives as Input
    // What notches and rounded corners leave of a display of that size; origin bottom-left.
    virtual Rect SafeArea(PixelSize display);

    virtual bool MayRecord() { return true; }
    // Gives exactly one answer.
    virtual void AskToRecord(std::function<void(Permission)> answer) { answer(Permission::Granted); }

    // Updates of the app on Android, by static methods of the app's own Java classes. All of them throw
    // elsewhere, and there when the call fails.

    // com.vmzqa.gate.KqGate.update(boolean immediate)
    virtual void UpdateFromStore(bool immediate);
    // com.vmzqa.gate.KqGate.updateState(): "", "started", "none", or a text that begins with "fail".
    virtual std::optional<std::string> StoreUpdateState();
    // com.velmora.update.ApkInstall.install(the current activity), which finds "update.apk" in
    // App::DataFolder.
    virtual void InstallDownloadedApp();
};

}  // namespace Velmora::Platform
