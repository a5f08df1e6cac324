// Starts stand-ins for all servers that the app needs, inside of this process: the data server, with made-up
// game data and the game logic, and the game server.
#pragma once

#include "standins/files/GameFiles.h"
#include "standins/servers/DataServer.h"
#include "standins/servers/GameServer.h"

namespace Velmora::Demo {

class Servers {
  public:
    // Publishes the game logic, encrypted and signed, for apps with this build number. Changes Settings so
    // that apps in this process trust the servers.
    Servers(const CarImages& images, std::span<const std::uint8_t> gameLogic, std::int32_t build,
            CityPlace city = {});

    DataServer Data;
    GameServer Game;
};

}  // namespace Velmora::Demo
