// The start words of the app. They come from the packaged file `config`, whose text is split at white space.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Velmora::World {

// The start words are read once, by the first call on the main thread. Before that, other threads see none.
class StartWords {
  public:
    static bool Has(std::string_view word);
    // Returns the word after the given one, even if it is another option such as "-pak". Returns nothing if
    // the given word is missing or the last one.
    static std::optional<std::string> After(std::string_view word);

    // The game logic calls the following functions through GameData, which explains them.

    static std::vector<std::string> Args();
    static std::vector<std::string> StoreArgs();
    static void ReloadArgs();
    static std::vector<std::string> StoreIgnored();
    static void SetStoreIgnored(std::vector<std::string> sources);
};

}  // namespace Velmora::World
