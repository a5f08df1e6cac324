// What the program is told on its command line.
#pragma once

#include <string>

namespace Velmora::App {

struct Options {
    std::string Server, User;  // a game server as HOST:PORT, and the account there; or none
    std::string Images;        // folder of the physics images
    std::string Phone;         // folder that keeps the phone's data between runs
    std::string Logic;         // file of the game logic
    std::string Pictures;      // folder
    std::string Words;         // further start words
    double Seconds = 30;       // that the game plays by itself where there is no display
    bool IsFresh = false;      // the phone has no data yet
    bool WantsHelp = false;

    static const char* const Help;
    // Throws an ArgumentException that says what is wrong.
    static Options Parse(int count, char** words);
};

}  // namespace Velmora::App
