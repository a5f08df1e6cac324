// What a deployment sets once, before anything else runs.
#pragma once

#include <string>

namespace Velmora {

struct Settings {
    // Base64 of the SHA-256 of the data server's public key; an empty one refuses every server.
    static inline std::string DataServerPin;
    // Where the game data lies on a computer; phones keep it in the app's own folder.
    static inline std::string DevelopmentDataRoot = "gamedata";
};

}  // namespace Velmora
