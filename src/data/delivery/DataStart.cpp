#include "data/delivery/DataStart.h"

#include "base/Files.h"
#include "base/Futures.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "data/delivery/DataPatch.h"
#include "data/delivery/DataUnpack.h"
#include "data/store/DataPak.h"
#include "platform/device/App.h"

namespace Velmora::World {

DataStart::DataStart() {
    StartWords::Args();  // only the main thread can read the start words, so do that before the thread starts
    _thread = StartThread("DataStart", [this](const std::stop_token& stop) {
        try {
            _result.set_value(FindNext(stop));
        } catch (...) {
            _result.set_exception(std::current_exception());
        }
    });
}

bool DataStart::IsDone() const { return IsReady(_next); }

DataStart::Step DataStart::FindNext(const std::stop_token& stop) {
    Step step = Step::Play;
    Files::AskUntilAnswered(Platform::App::DataFolder, stop, [&step](const DamagedFiles& damaged) {
        Platform::App::CreateDataFolder();
        DataPak::Prepare(damaged);
        // If the folder of the game data is damaged, the game starts with the data as it is.
        damaged.TryRead([&step] {
            step = DataUnpack::Pending() ? Step::Download : DataPatch::Wanted() ? Step::Patch : Step::Play;
        });
        // The game must also be able to look up single paths.
        damaged.TryRead([] { Files::Size(GameData::Root()); });
    });
    return step;
}

}  // namespace Velmora::World
