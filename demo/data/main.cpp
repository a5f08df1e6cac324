// Shows how a phone gets its game data: the first run, a start with nothing new, and a patch, from a data
// server of its own on this machine.
#include <fmt/format.h>

#include <cstdio>
#include <filesystem>
#include <random>
#include <thread>

#include "base/Settings.h"
#include "data/DataPatch.h"
#include "data/DataUnpack.h"
#include "data/GameData.h"
#include "demo/data/DataServer.h"
#include "platform/App.h"
#include "platform/Device.h"
#include "platform/Frame.h"
#include "platform/Resources.h"

using namespace Velmora;
using World::DataPatch, World::DataUnpack;

namespace {

Demo::DataServer::FileMap MakeCity() {
    std::mt19937 random(1);
    Demo::DataServer::FileMap files;
    const auto add = [&](const std::string& path, std::size_t size) {
        ByteBuffer bytes(size);
        for (auto& byte : bytes) byte = static_cast<std::uint8_t>(random());
        files[path] = std::move(bytes);
    };
    add("cars.txt", 2000);
    for (int i = 0; i < 300; ++i) add(fmt::format("field/kr/{}.zvt", i), 200'000);
    for (int i = 0; i < 50; ++i) add(fmt::format("cars/{}.kqm", i), 500'000);
    for (int i = 0; i < 20; ++i) add(fmt::format("sound/{}.mp3", i), 1'000'000);
    return files;
}

void Print(const World::PassScreen& screen) {
    static std::string last;
    std::string line = screen.Title;
    if (screen.Progress >= 0) line += fmt::format("  {:.0f} %", screen.Progress * 100);
    if (!screen.Detail.empty()) line += "  " + screen.Detail;
    if (line != last) std::puts(line.c_str());
    last = std::move(line);
}

}  // namespace

int main(int count, char** arguments) {
    Demo::DataServer server("127.0.0.1");
    auto city = MakeCity();
    server.Publish(city, "first-version");

    const auto folder =
        std::filesystem::temp_directory_path() / fmt::format("velmora-phone-{}", std::random_device()());
    std::filesystem::create_directories(folder);
    Settings::DataServerPin = server.Pin();
    Platform::App::DataFolder = folder;
    Platform::App::CommandLine.assign(arguments, arguments + count);
    Platform::Device::System = Platform::Device::Kind::Android;
    Platform::Device::Model = "Demo";
    Platform::Resources::Put("config", "-online " + server.Address());
    World::PassScreen::Draw = Print;

    int games = 0;
    const int boot = Platform::Scenes::Add([&] {
        if (DataUnpack::Pending()) return DataUnpack::Start_();
        DataPatch::Begin([&] {
            std::puts("The game starts.\n");
            ++games;
        });
    });
    const auto start = [&] {
        Platform::Scenes::Load(boot);
        for (const int before = games; games == before;) {
            Platform::Frame::Run();
            std::this_thread::sleep_for(std::chrono::milliseconds(16));
        }
    };
    start();
    for (int i = 0; i < 40; ++i) city[fmt::format("cars/{}.kqm", i)][0] ^= 1;
    server.Publish(city, "second-version");
    start();
    std::filesystem::remove_all(folder);
}
