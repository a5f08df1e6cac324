// Simulates a phone whose app downloads and patches its game data. Each start of the app runs in a process of
// its own, without the game: it only does the first download or the patch, whichever the real app would do.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "standins/servers/DataServer.h"

namespace Velmora::Demo {

class Phone {
  public:
    // The folder contains everything that the phone keeps between two starts.
    explicit Phone(std::string folder) : _folder(std::move(folder)) {}

    // What happens during a start of the app.
    struct Start {
        long KillAt = 0;               // loses power at this change to the disk; 0 means never
        std::int64_t FreeSpace = -1;   // how many bytes fit on the disk; less than 0 means no limit
        bool IsFreeSpaceKnown = true;  // whether the disk reports its free space
        bool Repairs = false;          // checks the content of every file
        bool IsPhone = true;           // a computer has loose files instead of packs
        bool IsShown = false;          // runs in real time, and prints the progress screen
        int CloseAfterMs = -1;         // when the player closes the app; less than 0 means never
        int FailLookUpsMs = 0;         // for how long the disk cannot say which files exist
        int FailAllButChangesMs = 0;   // for how long the disk only accepts changes
        // The player closes the app as soon as this returns true.
        std::function<bool()> CloseWhen = {};
    };
    // How a start of the app ended.
    struct End {
        int Code = 0;           // the exit code
        bool IsKilled = false;  // whether Start::KillAt ended the app
        std::string Log;
    };
    // Starts the app and waits until the game could begin and all reports have been sent, or until the app is
    // closed. After a minute, gives up with an exit code other than 0.
    End Run(const DataServer& server, const Start& start) const;
    // For each start, the program runs itself again as a child process. So its main function must call this
    // first, and end with the returned exit code if there is one.
    static std::optional<int> RunIfAsked(int count, char** arguments);

    // Reads these files as the game would. The result lacks the files that the phone does not have.
    DataServer::FileMap Read(const DataServer::FileMap& files) const;

    std::string PacksFolder() const { return _folder + "/data/paks"; }
    std::string LooseFolder() const { return _folder + "/data/assets"; }

  private:
    const std::string _folder;
};

}  // namespace Velmora::Demo
