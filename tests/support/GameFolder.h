// A temporary folder with the whole game data of the stand-in game. GameData reads it while it exists.
#pragma once

#include "data/GameData.h"
#include "standins/files/GameFiles.h"
#include "standins/files/TempFolder.h"

namespace Velmora::Testing {

class GameFolder {
  public:
    GameFolder() {
        for (const auto& [path, bytes] : Demo::MadeUpGame(Demo::MakeCarImages(Demo::SavedCar::InCity))) {
            Files::CreateFolders(Files::Parent(_folder / path));
            Files::Replace(_folder / path, bytes);
        }
        World::GameData::SetRoot(_folder.Path);
    }

  private:
    const TempFolder _folder;
};

}  // namespace Velmora::Testing
