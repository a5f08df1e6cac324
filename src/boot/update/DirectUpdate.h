// For game logics: updates the app on phones that did not install it from a store. The start check does not
// use this, but opens the address of the package in the browser.
#pragma once

#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <string_view>

#include "platform/device/Download.h"
#include "platform/device/Screen.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Boot {

// Downloads a package of the app, checks it, and opens it in the system's installer. A banner shows the
// progress. For the main thread.
class DirectUpdate : public Platform::Component {
  public:
    using Result = std::function<void(const std::string& result)>;

    // Starts an update, and calls `done` with the result when it has ended. If an argument is not acceptable,
    // such as an address outside of Settings::PackageAddress, calls `done` with "refused" and returns false.
    // If another update is still running, or its banner is still visible, calls `done` with "running" and
    // returns true.
    static bool Start(const std::string& url, std::int64_t size, std::string_view sha256, int build,
                      Result done);
    // The path to which the package is downloaded.
    static std::string ApkPath();

    struct Package {
        std::string Url, Sha256;
        std::int64_t Size;
        int Build;
    };
    DirectUpdate(Package package, Result done);

    void Update() override;
    void DrawGui() override;  // draws the banner

  private:
    // The steps after the download. Each of them starts the next one, or ends the update with an error.
    void HashIfComplete();
    void InstallIfHashMatches();
    void Install();

    void Cancel();
    // Ends the update: passes `result` to the caller of Start, and shows `status` for some seconds.
    void Finish(const std::string& result, std::string status, double seconds);
    // Deletes the package, then calls Finish.
    void Fail(const std::string& result, std::string status);

    const Package _package;
    Result _done;
    std::string _status;                            // the banner's text
    std::unique_ptr<Platform::Download> _download;  // null when the download has ended
    std::future<std::string> _hash;                 // valid while a worker thread computes the package's hash
    double _hideAt;                                 // when the banner disappears, as Time::Real()
    const Platform::Screen::AwakeLock _awake;
};

}  // namespace Velmora::Boot
