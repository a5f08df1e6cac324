// Takes the game data of a made-up phone through its life, with the loading screens as text.
#include <fmt/format.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "base/Files.h"
#include "base/Numbers.h"
#include "standins/files/BootSong.h"
#include "standins/files/RandomGameFiles.h"
#include "standins/phone/Phone.h"

using namespace Velmora;
using Demo::DataServer, Demo::MadeUpBytes;

namespace {

struct Life {
    DataServer Server;
    std::string Folder;
    Demo::Phone Phone{Folder};
    DataServer::FileMap City = Demo::RandomGameFiles(30'000'000);
    int Version = 0;
    bool IsWell = true;

    void Publish() { Server.Publish(City, fmt::format("data-{}", ++Version)); }

    // As fast as a good mobile network, so that there is something to see.
    static void Pace(DataServer::Response& response) { response.BytesPerMs = 12'000; }

    // Some files may be missing or old afterwards.
    void Start(const char* title, const Demo::Phone::Start& start = {}, std::size_t expectedMissing = 0) {
        fmt::print("\n{}\n", title);
        std::fflush(stdout);
        Demo::Phone::Start shown = start;
        shown.IsShown = true;
        const Demo::Phone::End end = Phone.Run(Server, shown);
        const DataServer::FileMap found = Phone.Read(City);
        std::size_t right = 0;
        for (const auto& [path, bytes] : found) right += City.at(path) == bytes;
        fmt::print("  {} MB came. The phone has {} of {} files as the server has them.\n",
                   Megabytes(Server.TakeSent(), 1), right, City.size());
        if (end.Code == 0 && right + expectedMissing == City.size()) return;
        IsWell = false;
        fmt::print("  That is wrong. The app ended with code {} and wrote:\n{}", end.Code, end.Log);
    }
};

}  // namespace

int main(int count, char** arguments) try {
    if (const auto code = Demo::Phone::RunIfAsked(count, arguments)) return *code;
    if (count > 1) {
        const std::string word = arguments[1];
        fmt::print(
            "The life of a phone's game data: first run, patches, repair, faults of server and disk.\n\n    "
            "{}\n",
            arguments[0]);
        return word == "--help" || word == "-h" ? 0 : 1;
    }
    std::string folder = std::filesystem::temp_directory_path() / "phone-XXXXXX";
    if (!mkdtemp(folder.data())) throw std::runtime_error("there is no place for a phone's files");
    Life life{.Folder = folder};
    const auto pace = [](const std::string&, DataServer::Response& response) { Life::Pace(response); };
    life.Server.ChangeResponses(pace);

    Demo::AddBootSong(life.City);
    life.Publish();
    life.Start("First run: all data comes, most of it in whole packs");
    life.Start("Start without changes: one question to the server");

    life.City["field/kr/1.zvt"] = MadeUpBytes("new", 9'000'000);
    life.City["ui/new.png"] = MadeUpBytes("new", 5'000'000);
    life.Publish();
    life.Start("Patch: one file has changed, one is new");

    const auto pack = [&life](const char* name) {
        return FileHandle(Files::Join(life.Phone.PacksFolder(), name), FileHandle::Mode::Append);
    };
    pack("field_kr.pak").Truncate(20'000'000);
    life.Start("A pack was cut short: what it lost comes again");

    pack("ui.pak").WriteAt(100, MadeUpBytes("spoilt", 10));
    life.Start("Repair: every file is looked at, since one was spoilt in place", {.Repairs = true});

    life.City["cars/lost.kqm"] = MadeUpBytes("lost", 1000);
    life.City["cars/a.kqm"] = MadeUpBytes("new", 4'000'000);
    life.Publish();
    life.Server.ChangeResponses([](const std::string& path, DataServer::Response& response) {
        Life::Pace(response);
        if (path == "cars/lost.kqm") response.Status = 404;
    });
    life.Start("Patch with a file that the server has lost: the game starts without it", {}, 1);
    life.Server.ChangeResponses(pace);
    life.Start("The server has found it");

    life.City["field/kr/2.zvt"] = MadeUpBytes("new", 25'000'000);
    life.Publish();
    life.Start("Patch without room: nothing is fetched, and the game starts with the data that it has",
               {.Room = 10'000'000}, 1);
    life.Start("There is room again");

    std::filesystem::remove_all(folder);
    return life.IsWell ? 0 : 1;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
