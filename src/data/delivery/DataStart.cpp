#include "data/delivery/DataStart.h"

#include "base/Files.h"
#include "base/Futures.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "data/delivery/DataPatch.h"
#include "data/delivery/DataUnpack.h"
#include "data/store/DataPak.h"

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
    Files::AskUntilAnswered(DataPak::Root(), stop, [&step](const DamagedFiles& damaged) {
        DataPak::Prepare(damaged);
        // Throws if the disk cannot look up single paths. The game needs that, too.
        Files::Size(GameData::Root());
        step = DataUnpack::Pending() ? Step::Download : DataPatch::Wanted() ? Step::Patch : Step::Play;
    });
    return step;
}

}  // namespace Velmora::World
