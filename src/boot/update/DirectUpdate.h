// Updates of the app for installs without a store.
#pragma once

#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <string_view>

#include "platform/device/Download.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Boot {

// Downloads a package of the app, checks it and hands it to the system's
// installer, with a banner that tells about it.
class DirectUpdate : public Platform::Component {
  public:
    using Result = std::function<void(const std::string& result)>;

    // Whether a download runs; `done` gets exactly one result.
    static bool Start(const std::string& url, std::int64_t size, std::string_view sha256, int build,
                      Result done);
    static std::string ApkPath();

    struct Package {
        std::string Url, Sha256;
        std::int64_t Size;
        int Build;
    };
    DirectUpdate(Package package, Result done);

    void Update() override;
    void DrawGui() override;

  private:
    void CheckDownload();
    void CheckHash();
    void Install();
    void Cancel();
    void Finish(const std::string& result, std::string status, double seconds);
    void Fail(const std::string& result, std::string status);

    const Package _package;
    Result _done;
    std::string _status;
    std::unique_ptr<Platform::Download> _download;  // while it runs
    std::future<std::string> _hash;                 // while the file is being checked
    double _hideAt;
};

}  // namespace Velmora::Boot
