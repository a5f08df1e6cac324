// Shows how a simulated phone gets its game data: the first download, patches, repairs, and faults of the
// server and the disk. Prints the progress screens as text.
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

// The phone and its data server.
struct Simulation {
    DataServer Server;
    // Must stay above Phone, whose initializer reads it: members are initialized in the order of
    // their declaration.
    std::string Folder;
    Demo::Phone Phone{Folder};
    DataServer::FileMap City = Demo::RandomGameFiles(30'000'000);
    int Version = 0;
    bool IsAllRight = true;

    // The number goes up before it is used, so the first version is "data-1". Changes to City
    // count as the server's current files only after this call.
    void Publish() { Server.Publish(City, fmt::format("data-{}", ++Version)); }

    // Limits the speed to that of a good mobile network, so that the progress can be seen.
    static void LimitSpeed(DataServer::Response& response) { response.BytesPerMs = 12'000; }

    // Starts the app, then checks the files on the phone. expectedMissing is the number of files that must be
    // missing or outdated then.
    void Start(const char* title, const Demo::Phone::Start& start = {}, std::size_t expectedMissing = 0) {
        fmt::print("\n{}\n", title);
        // Puts the title out before the run, which may print by another route than this buffer.
        std::fflush(stdout);
        Demo::Phone::Start shownStart = start;
        shownStart.IsShown = true;
        const Demo::Phone::End end = Phone.Run(Server, shownStart);
        const DataServer::FileMap found = Phone.Read(City);
        std::size_t right = 0;
        // Counts a file only if its bytes equal those in City, so an outdated file counts like a
        // missing one. at() throws for a path that City lacks, so Read must return no others.
        for (const auto& [path, bytes] : found) right += City.at(path) == bytes;
        fmt::print(
            "  {} MB were downloaded. The phone has {} of the server's {} files in their current version.\n",
            Megabytes(Server.TakeSentBytes(), 1), right, City.size());
        // The sum must match exactly. With one file expected to be missing, a phone that has all
        // files is a failure too.
        if (end.Code == 0 && right + expectedMissing == City.size()) return;
        IsAllRight = false;
        fmt::print("  This is wrong. The app ended with code {} and logged:\n{}", end.Code, end.Log);
    }
};

}  // namespace

int main(int count, char** arguments) try {
    // Has to come before the check of the arguments, which would otherwise answer a run meant for
    // the phone with the help text.
    if (const auto code = Demo::Phone::RunIfAsked(count, arguments)) return *code;
    if (count > 1) {
        const std::string word = arguments[1];
        fmt::print(
            "Shows how a phone gets its game data: first download, patches, repair, faults of server and "
            "disk.\n\n    "
            "{}\n",
            arguments[0]);
        // Any argument ends the program here: a request for help with code 0, every other word
        // with 1.
        return word == "--help" || word == "-h" ? 0 : 1;
    }
    std::string folder = std::filesystem::temp_directory_path() / "phone-XXXXXX";
    // mkdtemp replaces the six X in place, so the string has to be writable and holds the real
    // name afterwards.
    if (!mkdtemp(folder.data())) throw std::runtime_error("cannot create a temporary folder for the phone");
    Simulation simulation{.Folder = folder};
    // Kept under a name because it is set again after the test with the lost file.
    const auto limitSpeed = [](const std::string&, DataServer::Response& response) {
        Simulation::LimitSpeed(response);
    };
    simulation.Server.ChangeResponses(limitSpeed);

    Demo::AddBootSong(simulation.City);
    simulation.Publish();
    simulation.Start("First download: all data arrives, most of it in whole packs");
    simulation.Start("Start without changes: the server says that the data is up to date");

    simulation.City["field/kr/1.zvt"] = MadeUpBytes("new", 9'000'000);
    simulation.City["ui/new.png"] = MadeUpBytes("new", 5'000'000);
    simulation.Publish();
    simulation.Start("Patch: one file has changed, one is new");

    const auto openPack = [&simulation](const char* name) {
        // The handle is a temporary of the statement that calls this, so it is gone before the
        // phone starts again.
        return FileHandle(Files::Join(simulation.Phone.PacksFolder(), name), FileHandle::Mode::Append);
    };
    // Nothing is published here: the server's version stays the same, and only the phone's copy is
    // spoilt. The start passes if all files are right again at its end.
    openPack("field_kr.pak").Truncate(20'000'000);
    simulation.Start("A pack was cut short: the lost files are downloaded again");

    openPack("ui.pak").WriteAt(100, MadeUpBytes("spoilt", 10));
    simulation.Start("Repair: the app checks every file and finds a damaged one", {.Repairs = true});

    simulation.City["cars/lost.kqm"] = MadeUpBytes("lost", 1000);
    simulation.City["cars/a.kqm"] = MadeUpBytes("new", 4'000'000);
    simulation.Publish();
    // This function limits the speed itself, so that the progress of this download can be seen as
    // well.
    simulation.Server.ChangeResponses([](const std::string& path, DataServer::Response& response) {
        Simulation::LimitSpeed(response);
        if (path == "cars/lost.kqm") response.Status = 404;
    });
    // The 1 stands for cars/lost.kqm. The other file of the patch, cars/a.kqm, must still arrive,
    // or the count is wrong.
    simulation.Start("Patch with a file that the server has lost: the game starts without it", {}, 1);
    simulation.Server.ChangeResponses(limitSpeed);
    // Again without a new version: the phone has to notice by itself that a file is still missing.
    simulation.Start("The server has the file again: the phone downloads it");

    simulation.City["field/kr/2.zvt"] = MadeUpBytes("new", 25'000'000);
    simulation.Publish();
    // The new file has 25 MB but only 10 MB are free. It is the one file that may be missing, so
    // all the old ones must have survived.
    simulation.Start(
        "Patch that does not fit on the disk: nothing is downloaded, and the game starts with the old data",
        {.FreeSpace = 10'000'000}, 1);
    simulation.Start("The disk has space again: the phone downloads the patch");

    std::filesystem::remove_all(folder);
    // One wrong start is enough for exit code 1, though the later starts still run.
    return simulation.IsAllRight ? 0 : 1;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
