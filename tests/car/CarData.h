// The game data that all tests of cars share, since its tables are read once in a process.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "base/Files.h"
#include "car/tables/CarFlags.h"
#include "data/GameData.h"
#include "platform/Frame.h"
#include "standins/files/MadeUpCars.h"
#include "standins/files/TempFolder.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::Testing {

struct CarTest : testing::Test {
    CarTest() {
        Platform::MainThread::Claim();
        if (!Data) Write();
        World::CarFlags::Current() = {};
    }

    static void Put(const std::string& name, std::string_view text) {
        const std::string path = *Data / name;
        Files::CreateFolders(Files::Parent(path));
        Files::Replace(path, text);
    }

    CaughtLog Said;

  private:
    static inline std::unique_ptr<TempFolder> Data;

    static void Write() {
        Data = std::make_unique<TempFolder>();
        Demo::WriteCars(Data->Path);
        World::GameData::SetRoot(Data->Path);
        Put("paint_ids.txt", "4 0 256 0 0 0 wrong\n" + Files::ReadText(*Data / "paint_ids.txt"));
        Put("car_items.txt",
            "10 101 1\n11 101 2 further fields\r\n12 101 99\n20 103 6\n21 103 0\n30 115 5\n40 104 3\n41 104 "
            "4\n"
            "50 126 8\n13752 999 0\nno row\n60  5\n");
        Put("car_effects.txt",
            "item 20 Wind,Fire\nitem 13752 EffectType_Item_AngelPhoenix\nset a "
            "Fire,EffectType_SetItem_Legend_X,Ice "
            "20,40\nset b Never x\nset c Half 20,41\nboost item 40 2\nboost set a 7 20,40\nboost set b 9 "
            "20,77\n");
        // Some rows name files that a test damages.
        Put("wheels/pack/list.xml", "<part id='9' name='a' mesh='bent' tex=''/>");
        Put("decals/list.xml",
            "<part id='5' name='Flash' tex='FLASH'/><part id='6' name='Loud' tex='FLASH'/>");
        Put("lamps/list.xml",
            "<part id='4' name='a' mesh='Beacon' tex='Beacon'/><part id='9' name='a' mesh='Dark' tex=''/>");
        Put("car_legend.txt", "#old No 20\na Hero,Star 20,40\nb Zero 0,20\nc None x\n");
    }
};

}  // namespace Velmora::Testing
