// The way to the game data and the start words, for every other library.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/Bytes.h"
#include "data/DataStream.h"

namespace Velmora::World {

// Paths are relative to the data root, with "/" between the parts, and compared exactly. A file of the pack
// store comes before a loose one. Any thread may ask.
class GameData {
  public:
    static std::string Root();
    static void SetRoot(std::string root);
    static std::string Path(std::string_view path);

    static bool Exists(std::string_view path);
    // Both throw an IoException for a file that is not there.
    static ByteBuffer Bytes(std::string_view path);
    static DataStream Open(std::string_view path);

    // Whether the base data is there.
    static bool Ready();

    // The program's path, then the words of the packaged text "config". They stay as they are until the next
    // ReloadArgs. Before the main thread has asked, other threads get the program's path alone.
    static std::vector<std::string> Args();
    static std::vector<std::string> StoreArgs();
    static void ReloadArgs();
    // Sources of start words that were there and not read.
    static std::vector<std::string> StoreIgnored();
    static void SetStoreIgnored(std::vector<std::string> sources);
};

class StartWords {
  public:
    static bool Has(std::string_view word);
    // The word that follows, whatever it is.
    static std::optional<std::string> After(std::string_view word);
};

}  // namespace Velmora::World
