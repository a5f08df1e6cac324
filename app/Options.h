// The options of the program's command line.
#pragma once

#include <string>

#include "standins/files/CityFiles.h"

namespace Velmora::App {

struct Options {
    std::string Server;      // the game server as HOST:PORT; empty for the stand-in server
    std::string User;        // the account on that server; empty for the stand-in server
    std::string Images;      // the folder with the physics images; empty for the stand-in images
    std::string Phone;       // the simulated phone's folder; empty for the folder "phone" next to the program
    std::string Logic;       // the file with the game logic; empty for the stand-in game logic
    std::string Pictures;    // the folder for screenshots; empty if none are wanted
    std::string StartWords;  // more start words for the app
    Demo::CityPlace City;    // where the made-up city lies on the map
    double Seconds = 30;     // how long the game plays if there is no display
    bool IsFresh = false;    // whether the phone's data is deleted first
    bool WantsHelp = false;

    static const char* const Help;
    // Reads the arguments of main(). Throws an ArgumentException if they are wrong.
    static Options Parse(int count, char** arguments);
};

}  // namespace Velmora::App
