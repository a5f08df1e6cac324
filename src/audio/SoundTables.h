// What there is to be heard: effects, songs and ambience, from the game data's tables.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace Velmora::World {

struct SoundTables {
    struct Stage {
        std::vector<std::string> Files;  // one of them is played
        bool Loop = false, Repeat = false;
        int Idx = -1;
        float Fadeout = 0;  // seconds
    };
    struct Effect {
        std::string Group;  // the folder of its files
        std::vector<Stage> Stages;
    };
    struct Song {
        std::string File, Title, Singer;
        bool Town = false;
    };

    // By name; none without the file. What is damaged in it is left out, and logged. Throws an IoException
    // for a file that the disk does not give.
    template <class T> using Table = std::optional<std::map<std::string, T>>;
    static Table<Effect> Effects();
    static Table<std::vector<Song>> Music();
    static Table<std::vector<std::string>> Ambience();

    // Calls use(name, value text) for each member of the outermost object. What stands between them does not
    // matter, a comma behind the last one included. Throws for a value that is no whole object or array.
    static void ForEachEntry(const std::string& json,
                             const std::function<void(const std::string&, const std::string&)>& use);
};

}  // namespace Velmora::World
