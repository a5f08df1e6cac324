// Files with the paths of real game files, but random contents, to test how the game data is stored and
// downloaded.
#pragma once

#include <string>

#include "standins/servers/DataServer.h"

namespace Velmora::Demo {

// Returns random bytes that are always the same for the same seed.
inline ByteBuffer MadeUpBytes(const std::string& seed, std::size_t size) {
    ByteBuffer bytes(size);
    std::uint64_t state = size;
    for (const char c : seed) state = (state ^ static_cast<unsigned char>(c)) * 1099511628211u;
    for (auto& byte : bytes) {
        state = state * 6364136223846793005u + 1442695040888963407u;
        byte = static_cast<std::uint8_t>(state >> 56);
    }
    return bytes;
}

// Returns loose files and files of different packs; some are empty. `largest` is the size of the two largest
// files, one of each kind.
inline DataServer::FileMap RandomGameFiles(std::size_t largest = 2'000'000) {
    DataServer::FileMap files;
    for (const auto& [path, size] : std::map<std::string, std::size_t>{{"cars.txt", 100},
                                                                       {"sound/fx.json", 3000},
                                                                       {"sound/bgm/1.mp3", largest},
                                                                       {"cars/a.kqm", 20'000},
                                                                       {"cars/b.kqm", 0},
                                                                       {"field/kr/1.zvt", 50'000},
                                                                       {"field/kr/2.zvt", largest},
                                                                       {"field/tex/a.kqt", 9000},
                                                                       {"tree/empty.txt", 0}})
        files[path] = MadeUpBytes(path, size);
    return files;
}

}  // namespace Velmora::Demo
