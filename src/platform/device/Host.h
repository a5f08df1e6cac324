// Functions that need the operating system. This class implements them for a computer; the native app of a
// phone derives its own class from it, and installs it with Host::Set before the start. The functions are
// only called on the main thread.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/device/Screen.h"

namespace Velmora::Platform {

// DeniedPermanently means that the system will not ask the player again.
enum class Permission { Granted, Denied, DeniedPermanently };

class Host {
  public:
    static Host& Current();
    static void Set(std::unique_ptr<Host> host);
    virtual ~Host() = default;

    // Opens a web address in the browser. On a phone, also opens links to apps, such as the app store. Throws
    // if that is not possible.
    virtual void OpenAddress(const std::string& address);
    virtual void SetFullScreen(bool on);  // does nothing without a window
    virtual void KeepAwake();             // keeps the display from switching off
    virtual void AllowSleep();            // undoes KeepAwake; override both or neither
    // Tells the phone where the field is in which the player types, so that it can move the image up if its
    // keyboard would cover the field. Called before ShowKeyboard(true), and in every frame until the player
    // stops typing. `area` is in pixels, counted from the lower left corner of the screen (Screen::Size).
    virtual void SetTypingArea(const Rect& area);
    // Shows or hides a phone's keyboard. The typed text arrives as Input::Typed. `show` is also true if the
    // keyboard is already open and the player goes on in another field, or taps the same one again. On
    // Android, call InputMethodManager.restartInput then. Otherwise, after a chat has sent a line and emptied
    // its field, the word correction may take the next line for the rest of the last word.
    // If `show` is true, TextInput::Current() is the field. If its Mask is not 0, the player types a
    // password. Android then needs the input type TYPE_TEXT_VARIATION_PASSWORD. Otherwise, the keyboard may
    // learn the password, and suggest it in other apps. Read the mask in this call, because Android asks for
    // the type on another thread.
    virtual void ShowKeyboard(bool show);
    // The part of a display of that size that notches and rounded corners do not cover.
    virtual Rect SafeArea(PixelSize display);

    // Whether the app may use the microphone.
    virtual bool MayRecord() { return true; }
    // Asks the player for that permission, and calls `answer` exactly once, on the main thread.
    virtual void AskToRecord(std::function<void(Permission)> answer) { answer(Permission::Granted); }

    // ---- Updates of the app on Android. There, the native app overrides these functions. They call static
    // methods of the app's Java classes, and throw if the call fails. On all other systems they always throw.

    // Calls com.vmzqa.gate.KqGate.update(boolean immediate), which updates the app from the app store.
    virtual void UpdateFromStore(bool immediate);
    // Calls com.vmzqa.gate.KqGate.updateState(). Until the player has answered the store, it returns "" or
    // null (no value). After that, it returns "started", "none" if there is no update, a text that begins
    // with "fail", or any other text if the player has declined.
    virtual std::optional<std::string> StoreUpdateState();
    // Calls com.velmora.update.ApkInstall.install(the current activity), which installs "update.apk" from
    // App::DataFolder.
    virtual void InstallDownloadedApp();
};

}  // namespace Velmora::Platform
