// Adds the music of the app's start to the game data, so that the game logic can also play it later.
#pragma once

#include <map>
#include <string>

#include "boot/BootMusic.h"
#include "platform/assets/Resources.h"

namespace Velmora::Demo {

inline void AddBootSong(std::map<std::string, ByteBuffer>& files) {
    files[std::string(World::BootMusic::Rel)] = Platform::Resources::Bytes("bootmusic").value();
}

}  // namespace Velmora::Demo
