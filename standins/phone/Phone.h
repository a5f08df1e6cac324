// A phone on which the game data has its life. Each start of the app is a process of its own: first run or
// patch pass, as the boot would choose.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "standins/servers/DataServer.h"

namespace Velmora::Demo {

class Phone {
  public:
    // The folder is all that stays between starts.
    explicit Phone(std::string folder) : _folder(std::move(folder)) {}

    struct Start {
        long KillAt = 0;         // ends half-way through this change to the disk
        std::int64_t Room = -1;  // bytes that fit on the disk; less than 0 is without end
        bool IsRoomTold = true;  // some disks do not say how much fits
        bool Repairs = false;
        bool IsPhone = true;    // a computer keeps all files loose
        bool IsShown = false;   // in real time, the loading screen as text on the standard output
        int CloseAfterMs = -1;  // the player has enough; less than 0 is never
        int FailLookUpsMs = 0;  // for so long, the disk does not say which files exist
    };
    struct End {
        int Code = 0;
        bool IsKilled = false;
        std::string Log;
    };
    // Returns once the game could begin, or after a minute with another code than 0.
    End Run(const DataServer& server, const Start& start) const;
    // The program runs itself again for each start, so its main function asks here first whether this is one.
    static std::optional<int> RunIfAsked(int count, char** arguments);

    // What the game would read of those files; those that are not there are left out.
    DataServer::FileMap Read(const DataServer::FileMap& files) const;

    std::string PacksFolder() const { return _folder + "/data/paks"; }
    std::string LooseFolder() const { return _folder + "/data/assets"; }

  private:
    const std::string _folder;
};

}  // namespace Velmora::Demo
