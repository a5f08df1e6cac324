// Reports how the game is going. ./run prints these reports on the terminal, and every app writes them to its
// log.
#pragma once

#include <string>
#include <string_view>

namespace Velmora::Main {

// Reports that the game has reached its next step, such as the login.
void ReportStep(std::string_view step);
// Reports how the drive is going.
void ReportDrive(std::string_view line);
// Reports an error and ends the app.
void QuitWithError(std::string_view error);

// Saves a screenshot of the current frame as NAME.png in the folder that the environment variable
// VELMORA_PICTURES names. Does nothing if the variable is not set.
void SaveScreenshot(const std::string& name);

}  // namespace Velmora::Main
