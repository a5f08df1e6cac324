// What the player chose, kept between starts. For the main thread.
#pragma once

#include <string>
#include <string_view>

namespace Velmora::Platform {

class Preferences {
  public:
    static bool Has(std::string_view key);
    // The value kept under the key if it is of that type, else the other one.
    static float Float(std::string_view key, float otherwise);
    static int Int(std::string_view key, int otherwise);
    static std::string Text(std::string_view key, std::string_view otherwise);

    static void SetFloat(std::string_view key, float value);
    static void SetInt(std::string_view key, int value);
    static void SetText(std::string_view key, std::string_view value);

    // Brings them to the disk while the frame goes on. Where it has no room they hold until the app ends, and
    // a warning tells of it.
    static void Save();
    static void WaitUntilSaved();  // returns when that is done
    // Forgets them all, on the disk too.
    static void Clear();
};

}  // namespace Velmora::Platform
