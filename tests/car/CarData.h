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

// Writes the small car: its folder is "sedan", its id is 9 (SmallCar.cpp).
void WriteSmallCar();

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

    // Writes the files of another car model, which looks like the made-up one.
    static void PutModel(const std::string& car) {
        const std::string original = *Data / "cars/roadster/";
        Put("cars/" + car + "/body_0.0m", Files::ReadText(original + "body_0.0m"));
        for (const char* image : {"_base.png", "_color.png"})
            Put("cars/" + car + "/" + car + image, Files::ReadText(original + "roadster" + image));
    }

    CaughtLog Logged;

  private:
    static inline std::unique_ptr<TempFolder> Data;

    static void WriteGameData() {
        Data = std::make_unique<TempFolder>();
        Demo::WriteCars(Data->Path);
        World::GameData::SetRoot(Data->Path);
        WriteSmallCar();
        // On old Macs, lines ended with CR alone.
        Put("cars.txt", Files::ReadText(*Data / "cars.txt") + "9\tsedan\tSedan\r10\tsedan\tTaxi\tno class\r");
        Put("paint_ids.txt", "4 0 256 0 0 0 wrong\n" + Files::ReadText(*Data / "paint_ids.txt"));
        // The fields are item, kind and value. The kinds are paints (101), wheels (103), decals (115), neon
        // lights (126), and a kind for each part folder. The items from 102 on are one of each kind.
        Put("car_items.txt",
            "\xEF\xBB\xBF"  // the byte order mark of UTF-8
            "10 101 1\n"
            "11 101 2 further fields\r\n"
            "12 101 99\n"
            "13 101 3\n"
            "20 103 6\n"
            "21 103 0\n"
            "30 115 5\n"
            "31 115 7\n"
            "32 115 8\n"
            "40 104 3\n"
            "41 104 4\n"
            "50 126 8\n"
            "102 102 2\n"
            "104 104 3\n"
            "105 105 15\n"
            "106 106 16\n"
            "107 107 3\n"
            "108 108 18\n"
            "109 109 19\n"
            "110 110 20\n"
            "111 111 21\n"
            "112 112 5\n"
            "113 113 7\n"
            "114 114 24\n"
            "13752 999 0\n"
            "no row\n"
            "60  5\n");
        Put("car_effects.txt",
            "item 20 Wind,Fire\n"
            "item 61 EffectType_Item_AngelPhoenix\n"
            "item 0 Nothing\n"
            "set a Fire,EffectType_SetItem_Legend_X,Ice 20,40\n"
            "set b Never x\n"
            "set c Half 20,41\n"
            "boost item 40 2\n"
            "boost item 41 no number\n"
            "boost item 0 3\n"
            "boost set a 7 20,40\n"
            "boost set b 9 20,77\n");
        // CarBuildTest damages the files of wheel 9, decal 6 and lamp 9.
        Put("wheels/pack/list.xml",
            "<part id='9' name='a' mesh='bent' tex=''/><part id='6' name='a' mesh='star' tex='star'/>"
            "<part id='5' name='a' mesh='star' tex='missing'/>");
        Put("decals/list.xml",
            "<part id='0' name='Star' tex='star'/><part id='4' name='a' tex='SMALL'/>"
            "<part id='5' name='Bolt' tex='FLASH'/><part id='6' name='Loud' tex='FLASH'/>"
            "<part id='7' name=' Lines ' tex='STRIPES'/><part id='8' name='Star' tex='star'/>");
        Put("plates/list.xml",
            "<part id='0' name='Plain' tex='plain'/><part id='7' name='Gold' tex='gold'/>");
        Put("glass/list.xml", "<part id='0' name='Dark' tex='Dark'/><part id='2' name='a' tex=' Blue '/>");
        Put("lamps/list.xml",
            "<part id='4' name='a' mesh='Beacon' tex='Beacon'/><part id='9' name='a' mesh='Dark' tex=''/>"
            "<part id='3' name='a' mesh='Siren' tex='Siren'/>");
        // The files of these sounds are missing, so the log tells which of them should be played.
        const auto sound = [](const std::string& name) {
            return R"("ef_mi_)" + name + R"(": {"group": "car", "stages": [{"files": [")" + name + R"("]}]})";
        };
        Put("sound/fx.json", "{" + sound("door_open") + "," + sound("door_close") + "," +
                                 sound("trunk_open") + "," + sound("trunk_close") + "}");
        Put("car_legend.txt", "#old No 20\na Hero,Star 20,40\nb Zero 0,20\nc None x\n");
    }
};

}  // namespace Velmora::Testing
