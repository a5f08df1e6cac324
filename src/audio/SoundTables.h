// Reads the sound tables of the game data, which list all effects, songs and ambience groups:
//
//     sound/fx.json     effects; their names must be in lower case, and their files are in sound/fx/GROUP/
//     sound/bgm.json    groups of songs, whose files are in sound/bgm/NAME_OF_THE_GROUP/
//     sound/bgn.json    groups of ambience files, which are all in sound/bgn/
//
// The names of the files include their ending: ".mp3" for MP3 files, and any other for Ogg Vorbis files.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace Velmora::World {

struct SoundTables {
    // A part of an effect, such as the start of an engine. GameSound::Begin plays the stages in their order.
    struct Stage {
        std::vector<std::string> Files;     // one of them is chosen at random
        bool Loop = false, Repeat = false;  // the stage repeats if one of the two is true
        // Stages with an Idx of 0 or more, or with a Fadeout, belong after the loop. GameSound::Begin does
        // not play them, and stops at the first one.
        int Idx = -1;
        float Fadeout = 0;  // the seconds in which GameSound::End fades the effect out
    };
    struct Effect {
        std::string Group;  // the folder of its files
        std::vector<Stage> Stages;
    };
    struct Song {
        std::string File, Title, Singer;
        bool Town = false;  // in the table, but without effect
    };

    // These functions read a table, whose keys are names. They return no value if the file does not exist.
    // Damaged entries are skipped, and the last of them is logged. The functions throw an IoException if the
    // disk cannot read the file right now.
    template <class T> using Table = std::optional<std::map<std::string, T>>;
    static Table<Effect> Effects();
    static Table<std::vector<Song>> Music();
    static Table<std::vector<std::string>> Ambience();

    // Calls use(name, value) for each member of the outermost JSON object, with the value as JSON text.
    // Unlike a JSON parser, it accepts a comma after the last member. Throws if a value is not a complete
    // object or array.
    static void ForEachEntry(const std::string& json,
                             const std::function<void(const std::string&, const std::string&)>& use);
};

}  // namespace Velmora::World
