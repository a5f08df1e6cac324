// The start-up's music where the game data has it, so that a game can take the song over.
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
