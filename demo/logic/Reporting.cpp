/*
 * Sends progress and error messages to the app's log under fixed prefixes, and captures
 * screenshots on request.
 */
#include "Reporting.h"

#include <cstdlib>

#include "base/Files.h"
#include "base/Log.h"
#include "platform/device/App.h"
#include "platform/device/Screen.h"

namespace Velmora::Main {

// ./run prints the log lines that begin with "game: " or "drive: ".
void ReportStep(std::string_view step) { Log::Info("game: " + std::string(step)); }
void ReportDrive(std::string_view line) { Log::Info("drive: " + std::string(line)); }

void QuitWithError(std::string_view error) {
    Log::Error("game: " + std::string(error));
    // This only sets a flag, so control returns to the caller, which must stop its own work.
    Platform::App::IsQuitting = true;
}

void SaveScreenshot(const std::string& name) {
    // A variable that is set but empty is not null, so it still leads to a capture.
    if (const char* folder = std::getenv("VELMORA_PICTURES"))
        Platform::Screen::Capture(Files::Join(folder, name + ".png"));
}

}  // namespace Velmora::Main
