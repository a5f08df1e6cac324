#include "standins/files/GameFiles.h"

#include <cmath>
#include <future>
#include <numbers>

#include "base/Files.h"
#include "standins/files/BootSong.h"
#include "standins/files/EffectTextures.h"
#include "standins/files/MadeUpCars.h"
#include "standins/files/PeopleFiles.h"
#include "standins/files/SoundFiles.h"
#include "standins/files/TempFolder.h"

namespace Velmora::Demo {

namespace {

constexpr double fullTurn = 2 * std::numbers::pi;

ByteBuffer BytesOf(std::string_view text) { return {text.begin(), text.end()}; }

// Adds the tables of the sounds, the sounds of an engine and a horn, and one song.
void AddSounds(FileMap& files) {
    files["sound/fx.json"] = BytesOf(R"({
        "engine": {"group": "car", "stages": [{"files": ["engine.ogg"], "loop": true}]},
        "horn": {"group": "car", "stages": [{"files": ["horn.ogg"]}]}})");
    files["sound/bgm.json"] = BytesOf(R"({
        "main": [{"file": "mu_bgm_org_boot.ogg", "title": "On the way", "singer": "The Stand-ins"}]})");
    AddBootSong(files);
    files["sound/bgn.json"] = BytesOf("{}");
    // An engine that turns 20 times per second.
    files["sound/fx/car/engine.ogg"] = Testing::OggSound(1, [](double second) {
        double sample = 0;
        for (int i = 1; i <= 6; ++i) sample += std::sin(fullTurn * 20 * i * second + i * i) / i;
        return 0.25 * sample;
    });
    // A horn with two tones, which fades out at the end.
    files["sound/fx/car/horn.ogg"] = Testing::OggSound(0.6, [](double second) {
        const double tones = std::sin(fullTurn * 420 * second) + std::sin(fullTurn * 530 * second);
        return 0.2 * tones * std::min(1.0, 20 * (0.6 - second));
    });
}

}  // namespace

FileMap MadeUpGame(const CarImages& images, CityPlace city) {
    const Testing::TempFolder folder;
    // The city and the cars take the longest to write, and ./run waits for them, so they are written at the
    // same time.
    std::future<void> cityFiles =
        std::async(std::launch::async, [&folder, city] { WriteCity(folder.Path, 2, city); });
    std::future<void> carFiles = std::async(std::launch::async, [&folder] { WriteCars(folder.Path); });
    WritePeople(folder.Path);
    SaveCarTextures(folder.Path);
    cityFiles.get();
    carFiles.get();
    FileMap files;
    for (const std::string& path : Files::FilesBelow(folder.Path))
        files[path] = Files::ReadAll(Files::Join(folder.Path, path));
    AddSounds(files);
    files["physics/world.bin"] = images.World;
    files["physics/pages.bin"] = images.Pages;
    files["physics/aibody.bin"] = images.AiBody;
    return files;
}

}  // namespace Velmora::Demo
