#include "standins/files/GameFiles.h"

#include <cmath>
#include <numbers>

#include "base/Files.h"
#include "standins/files/CityFiles.h"
#include "standins/files/EffectTextures.h"
#include "standins/files/MadeUpCars.h"
#include "standins/files/PeopleFiles.h"
#include "standins/files/SoundFiles.h"
#include "standins/files/TempFolder.h"

namespace Velmora::Demo {

namespace {

constexpr double circle = 2 * std::numbers::pi;

ByteBuffer BytesOf(std::string_view text) { return {text.begin(), text.end()}; }

// An engine at 20 turns a second, a horn, and a song of four chords.
void AddSound(FileMap& files) {
    files["sound/fx.json"] = BytesOf(R"({
        "engine": {"group": "car", "stages": [{"files": ["engine.ogg"], "loop": true}]},
        "horn": {"group": "car", "stages": [{"files": ["horn.ogg"]}]}})");
    files["sound/bgm.json"] = BytesOf(R"({
        "city": [{"file": "evening.ogg", "title": "Evening", "singer": "The Stand-ins", "town": true}]})");
    files["sound/bgn.json"] = BytesOf("{}");
    files["sound/fx/car/engine.ogg"] = Testing::OggSound(1, [](double second) {
        double sound = 0;
        for (int i = 1; i <= 6; ++i) sound += std::sin(circle * 20 * i * second + i * i) / i;
        return 0.25 * sound;
    });
    files["sound/fx/car/horn.ogg"] = Testing::OggSound(0.6, [](double second) {
        return 0.2 * (std::sin(circle * 420 * second) + std::sin(circle * 530 * second)) *
               std::min(1.0, 20 * (0.6 - second));
    });
    files["sound/bgm/city/evening.ogg"] = Testing::OggSound(16, [](double second) {
        constexpr double chords[4][3] = {
            {220, 261.6, 329.6}, {174.6, 220, 261.6}, {261.6, 329.6, 392}, {196, 246.9, 293.7}};
        const double beat = std::fmod(second, 0.5), fade = std::exp(-4 * beat);
        double sound = 0;
        for (const double pitch : chords[static_cast<int>(second / 4) % 4])
            sound += std::sin(circle * pitch * second) * (0.4 + 0.6 * fade);
        return 0.12 * sound;
    });
}

}  // namespace

FileMap MadeUpGame(const CarImages& images) {
    const Testing::TempFolder folder;
    WriteCity(folder.Path, 2);
    WriteCars(folder.Path);
    WritePeople(folder.Path);
    SaveCarTextures(folder.Path);
    FileMap files;
    for (const std::string& path : Files::FilesBelow(folder.Path))
        files[path] = Files::ReadAll(Files::Join(folder.Path, path));
    AddSound(files);
    files["physics/world.bin"] = images.World;
    files["physics/pages.bin"] = images.Pages;
    files["physics/aibody.bin"] = images.AiBody;
    return files;
}

}  // namespace Velmora::Demo
