// Records what a phone requests, logs and stores from its first download to later patches and repairs.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <regex>

#include "base/Text.h"
#include "data/store/PackIndex.h"
#include "data/store/ShortHash.h"
#include "standins/files/RandomGameFiles.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/Phone.h"
#include "tests/support/Recorded.h"

namespace Velmora::World {
namespace {

using Demo::DataServer, Demo::MadeUpBytes;

// Each test is one long story on a single phone folder and a single server. Between two calls of
// Start it changes City, the server's responses or the phone's packs, and Start publishes City,
// runs the phone and appends the sorted requests, the log and the changed files to Text. At the
// end, the whole Text is compared with a recorded file. The folder, City and LastFiles live on
// from start to start, so moving or removing a step also changes the sections after it.
struct PhoneDiary : testing::Test {
    // Starts the app, and adds to the diary what it has done.
    void Start(const std::string& title, const Demo::Phone::Start& start = {}) {
        // Edits of City reach the server only here, so a test can make several of them before the
        // next start.
        Server.Publish(City, "version");
        const Demo::Phone::End end = Phone.Run(Server, start);
        // This holds for the failing scenarios too: a missing file, a full disk or a server error
        // must still end with code 0.
        EXPECT_EQ(end.Code, 0) << end.Log;
        Text += fmt::format("==== {}\n\nrequests\n", title);
        // The app sends its requests on several threads, so their order varies.
        std::vector<std::string> requests = Server.TakeFullRequests();
        std::ranges::sort(requests);
        for (const std::string& request : requests) Add(request);
        Text += "\nlog\n";
        for (const std::string_view line : Split(end.Log, '\n'))
            if (line != "the game begins while the report is being sent") Add(std::string(line));
        Text += "\nchanged files\n";
        AddChangedFiles();
        Text += '\n';
    }

    // Adds a text as one line, without everything that differs between two runs.
    void Add(std::string text) {
        while (text.ends_with("\r\n")) text.resize(text.size() - 2);
        // The order matters: the double line break must go before the single one, and that before
        // the bare newline. "A\r\nB\r\n\r\nC" becomes "A, B | C"; with "\r\n" first it would be
        // "A, B, , C".
        const std::pair<std::string, std::string> replaced[] = {{Server.Address(), "SERVER"},
                                                                {Folder.Path, "PHONE"},
                                                                {"\r\n\r\n", " | "},
                                                                {"\r\n", ", "},
                                                                {"\n", " "}};
        // Each search begins at the start of the text again, so the loop ends only if a
        // replacement doesn't contain what it replaces, and an empty search text would never end.
        for (const auto& [from, to] : replaced)
            for (std::size_t at; (at = text.find(from)) != text.npos;) text.replace(at, from.size(), to);
        // "12 ms" becomes "N ms", while the word boundary leaves "5 sounds" alone.
        text = std::regex_replace(text, std::regex("\\d+ (m?s)\\b"), "N $1");
        if (!text.empty()) Text += fmt::format("    {}\n", text);
    }

    // Adds the sizes and hashes of all files that have changed since the last call.
    void AddChangedFiles() {
        std::map<std::string, std::string> files;
        for (const std::string& path : Files::FilesBelow(Folder / "data")) {
            const std::string file = Folder / ("data/" + path);
            // This file contains the current time.
            files[path] = path == "patch_swept.txt"
                              ? std::regex_replace(Files::ReadText(file), std::regex("\\d"), "0")
                              : fmt::format("{} bytes, {}", Files::Size(file), ShortHashOfFile(file));
        }
        // For a new path, the lookup inserts an empty text, which differs from any "bytes" entry.
        // The path is also in files, so the next loop can't take it for deleted.
        for (const auto& [path, content] : files)
            if (LastFiles[path] != content) Text += fmt::format("    {}: {}\n", path, content);
        for (const auto& [path, content] : LastFiles)
            if (!files.contains(path)) Text += fmt::format("    {}: deleted\n", path);
        LastFiles = std::move(files);
    }

    // Publishes new versions of some files.
    void ChangeCity(const std::map<std::string, std::size_t>& sizes) {
        for (const auto& [path, size] : sizes) City[path] = MadeUpBytes("new " + path, size);
    }

    // Must stay above Phone, whose initializer reads Folder.Path; members are built in the order
    // of their declaration.
    Testing::TempFolder Folder;
    DataServer Server;
    Demo::Phone Phone{Folder.Path};
    DataServer::FileMap City = Demo::RandomGameFiles(1'100'000);
    // Describes each file as the last section left it. It starts empty, so the first section lists
    // the files as new.
    std::map<std::string, std::string> LastFiles;
    std::string Text;
};

// The order in which files are downloaded depends on threads, unless they differ in their DataBundles::Order.
TEST_F(PhoneDiary, WithoutACdn) {
    ChangeCity(
        {{"code/old.dll", 10}, {"field/tex/a.png", 10}, {"field/tex/b.png", 10}, {"field/kr/3.kqf", 10}});
    Start("First download");
    Start("Start without changes");

    // Two of these return below with another extension, b.png as b.kqt and 3.kqf as 3.zvt, while
    // 1.mp3 is gone for good.
    for (const char* old : {"sound/bgm/1.mp3", "field/tex/b.png", "field/kr/3.kqf"}) City.erase(old);
    ChangeCity({{"sound/fx.json", 10},
                {"ui/lost.png", 20},
                {"field/kr/3.zvt", 60'000},
                {"field/tex/b.kqt", 30},
                {"field/12/spoilt.zvt", 40}});
    Server.ChangeResponses([](const std::string& path, DataServer::Response& response) {
        if (path == "ui/lost.png") response.Status = 404;
        // Flipping one bit keeps the size of 40 bytes, so only the content gives the error away.
        if (path == "field/12/spoilt.zvt") response.Body[0] ^= 1;
    });
    Start("Patch, for which the server lacks a file and sends a wrong one");
    // City stays as it was, so only the responses differ from the start before.
    Server.ChangeResponses({});
    Start("The server has both files");

    // The returned handle is a temporary that ends with its statement, so it is gone before the
    // next start.
    const auto openPack = [this](const char* name) {
        return FileHandle(Files::Join(Phone.PacksFolder(), name), FileHandle::Mode::Append);
    };
    openPack("ui.pak").WriteAt(5, MadeUpBytes("spoilt", 10));
    Start("Repair of a damaged file", {.Repairs = true});
    // The next start runs without Repairs, unlike the one before.
    openPack("field_kr.pak").Truncate(1'200'000);
    Start("A pack was cut short");
    // The pack and its index are made by hand and must agree: the buffer has 40 << 20 = 41,943,040
    // bytes, the same number as in the entry of tree/large.png. Publishing that file with 20 bytes
    // then makes the old content useless.
    openPack("tree.pak").WriteAt(0, ByteBuffer(40 << 20));
    PackIndexWriter index(2, 0);
    index.Add({"tree/empty.txt", 0, 0});
    index.Add({"tree/large.png", 0, 40 << 20});
    Files::Replace(Phone.PacksFolder() + "/tree.idx", index.Bytes());
    ChangeCity({{"tree/large.png", 20}});
    Start("Patch that leaves many unused bytes in a pack");

    ChangeCity({{"cars/a.kqm", 3'000'000}});
    // The file needs 3,000,000 bytes, three times the free space. The limit is an argument of this
    // start alone.
    Start("Patch that does not fit on the disk", {.FreeSpace = 1'000'000});
    Server.ChangeResponses([](const std::string& path, DataServer::Response& response) {
        if (path.starts_with("/manifest2")) response.Status = 500;
    });
    Start("The server has no list");
    // Unlike the error 500 before, the request for the list now succeeds, but no files are in it.
    City.clear();
    Server.ChangeResponses({});
    Start("The server has an empty list");
    EXPECT_TRUE(Testing::IsAsRecorded("data/PhoneDiary.txt", Text));
}

TEST_F(PhoneDiary, WithACdn) {
    Server.HasCdn = true;
    Server.ChangeResponses([](const std::string& path, DataServer::Response& response) {
        // Only the copy below /net/ is changed, so the server's own index stays right.
        if (path.starts_with("/net/") && path.ends_with("/cars.idx")) response.Body.back() ^= 1;
    });
    Start("First download, for which the CDN sends a wrong index");
    ChangeCity({{"sound/lost.json", 10},
                {"sound/bgm/new.mp3", 1'300'000},
                {"ui/spoilt.png", 20},
                {"cars/a.kqm", 5000},
                {"field/tex/new.kqt", 1'400'000},
                {"field/12/lost.zvt", 1'200'000}});
    Server.ChangeResponses([](const std::string& path, DataServer::Response& response) {
        if (!path.starts_with("/net/")) return;
        if (path.ends_with("/spoilt.png")) response.Body[0] ^= 1;
        // Matches sound/lost.json and field/12/lost.zvt, one small and one large file.
        if (path.find("/lost.") != path.npos) response.Status = 404;
    });
    Start("Patch, for which the CDN lacks two files and sends a wrong one");
    // The size drops from 1,300,000 to 1,100,000 bytes, which makes this the one file that differs
    // from the last patch.
    ChangeCity({{"sound/bgm/new.mp3", 1'100'000}});
    Server.ChangeResponses([](const std::string& path, DataServer::Response& response) {
        if (path.starts_with("/net/")) response.Body[0] ^= 1;
    });
    Start("Patch, for which the CDN sends a wrong large file");
    // The disk cannot store this file, because its folder is a file.
    ChangeCity({{"cars.txt/new", 10}});
    Server.ChangeResponses({});
    Start("Patch with a file that the disk cannot store");
    EXPECT_TRUE(Testing::IsAsRecorded("data/PhoneDiaryWithCdn.txt", Text));
}

}  // namespace
}  // namespace Velmora::World
