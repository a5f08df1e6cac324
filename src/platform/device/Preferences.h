// Settings that are kept from one start of the app to the next. Main thread only.
#pragma once

#include <string>
#include <string_view>

namespace Velmora::Platform {

class Preferences {
  public:
    static bool Has(std::string_view key);
    // These functions return the value of the key, or `otherwise` if the key has no value of that type.
    static float Float(std::string_view key, float otherwise);
    static int Int(std::string_view key, int otherwise);
    static std::string Text(std::string_view key, std::string_view otherwise);

    static void SetFloat(std::string_view key, float value);
    static void SetInt(std::string_view key, int value);
    static void SetText(std::string_view key, std::string_view value);

    // Writes all preferences to the disk, on another thread. If the disk is full, logs a warning. The changes
    // are then lost when the app ends, unless a later call succeeds. If the old preferences could not be read
    // yet, logs a warning, too, and saves everything at the next use of this class, or when the app ends, if
    // the disk can read them by then.
    static void Save();
    // Calls Save if something has changed since the last successful one. The app does this when the player
    // leaves it and when it ends, so nothing is lost if a phone ends the app in the background.
    static void SaveChanges();
    static void WaitUntilSaved();
    // Deletes all preferences, on the disk, too.
    static void Clear();
};

}  // namespace Velmora::Platform
