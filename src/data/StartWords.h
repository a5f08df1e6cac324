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

    // ---- GameData offers these functions to the game logic, and explains them in more detail

    // The path of the program, followed by all start words.
    static std::vector<std::string> Args();
    // Reads the start words again, keeps them for Args, and returns them.
    static std::vector<std::string> StoreArgs();
    // Makes the next call that needs the start words read them again.
    static void ReloadArgs();
    // Returns the start words that were found outside of the packaged file and therefore ignored.
    static std::vector<std::string> StoreIgnored();
    static void SetStoreIgnored(std::vector<std::string> sources);
};

}  // namespace Velmora::World
