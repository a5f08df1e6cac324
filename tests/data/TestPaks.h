// A process decides once whether and where it has a pack store. Tests that ask for it all begin with this.
#pragma once

#include "base/Files.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "data/store/DataPak.h"
#include "platform/assets/Resources.h"
#include "platform/device/App.h"
#include "standins/files/TempFolder.h"

namespace Velmora::Testing {

inline void SetStartWords(const std::string& words) {
    Platform::Resources::Put("config", words);
    World::GameData::ReloadArgs();
}

inline void DecideOnPaks() {
    static const TempFolder paks;
    static const FolderLock lock(paks.Path);  // the app has its own folder, and the packs may lie in it
    Platform::App::DataFolder = paks.Path;
    Platform::MainThread::Claim();
    SetStartWords("-pak -pakroot " + paks.Path);
    World::DataPak::Prepare();
}

}  // namespace Velmora::Testing
