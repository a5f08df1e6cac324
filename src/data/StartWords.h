// The words with which the app was started: the program's path, then those of the packaged text "config".
// They stay as they are until they are reloaded. Before the main thread has asked, other threads get the
// program's path alone.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Velmora::World {

class StartWords {
  public:
    static bool Has(std::string_view word);
    // The word that follows, whatever it is.
    static std::optional<std::string> After(std::string_view word);

    // GameData gives these to the game logic, under the same names.
    static std::vector<std::string> Args();
    static std::vector<std::string> StoreArgs();
    static void ReloadArgs();
    static std::vector<std::string> StoreIgnored();
    static void SetStoreIgnored(std::vector<std::string> sources);
};

}  // namespace Velmora::World
