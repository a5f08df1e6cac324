// Made-up game data for all tests of cars. The tests share it, because a process reads its tables only once.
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
        if (!Data) WriteGameData();
        World::CarFlags::Current() = {};
    }

    // Writes a file of the game data.
    static void Put(const std::string& name, std::string_view text) {
        const std::string path = *Data / name;
        Files::CreateFolders(Files::Parent(path));
        Files::Replace(path, text);
    }

    CaughtLog Logged;

  private:
    static inline std::unique_ptr<TempFolder> Data;

    static void WriteGameData() {
        Data = std::make_unique<TempFolder>();
        Demo::WriteCars(Data->Path);
        World::GameData::SetRoot(Data->Path);
        Put("paint_ids.txt", "4 0 256 0 0 0 wrong\n" + Files::ReadText(*Data / "paint_ids.txt"));
        // The fields are item, kind and value. The kinds are paints (101), wheels (103), front bumpers (104),
        // decals (115) and neon lights (126).
        Put("car_items.txt",
            "10 101 1\n"
            "11 101 2 further fields\r\n"
            "12 101 99\n"
            "20 103 6\n"
            "21 103 0\n"
            "30 115 5\n"
            "40 104 3\n"
            "41 104 4\n"
            "50 126 8\n"
            "13752 999 0\n"
            "no row\n"
            "60  5\n");
        Put("car_effects.txt",
            "item 20 Wind,Fire\n"
            "item 13752 EffectType_Item_AngelPhoenix\n"
            "set a Fire,EffectType_SetItem_Legend_X,Ice 20,40\n"
            "set b Never x\n"
            "set c Half 20,41\n"
            "boost item 40 2\n"
            "boost set a 7 20,40\n"
            "boost set b 9 20,77\n");
        // CarBuildTest damages the files of wheel 9, decal 6 and lamp 9.
        Put("wheels/pack/list.xml", "<part id='9' name='a' mesh='bent' tex=''/>");
        Put("decals/list.xml",
            "<part id='5' name='Flash' tex='FLASH'/><part id='6' name='Loud' tex='FLASH'/>");
        Put("lamps/list.xml",
            "<part id='4' name='a' mesh='Beacon' tex='Beacon'/><part id='9' name='a' mesh='Dark' tex=''/>");
        Put("car_legend.txt", "#old No 20\na Hero,Star 20,40\nb Zero 0,20\nc None x\n");
    }
};

}  // namespace Velmora::Testing
