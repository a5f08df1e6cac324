// All that an app talks to, made up and in this process: the data server with the game's files and code, and
// the game server.
#pragma once

#include "standins/files/GameFiles.h"
#include "standins/servers/DataServer.h"
#include "standins/servers/GameServer.h"

namespace Velmora::Demo {

class Servers {
  public:
    // The game logic is published sealed, for apps of that build. This process trusts the servers from then
    // on.
    Servers(const CarImages& images, std::span<const std::uint8_t> gameLogic, std::int32_t build);

    DataServer Data;
    GameServer Game;
};

}  // namespace Velmora::Demo
