// Switches the pack store on for the tests of this program. The first use of the store decides whether and
// where there is one, so all tests that use it must call UsePaks first.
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

inline void UsePaks() {
    static const TempFolder paks;
    static const FolderLock lock(paks.Path);  // as the app locks its own folder, where the packs are
    Platform::App::DataFolder = paks.Path;
    Platform::MainThread::Claim();
    SetStartWords("-pak -pakroot " + paks.Path);
    World::DataPak::Prepare();
}

}  // namespace Velmora::Testing
