// Reads lists, files and HTTP responses from a data server that sends wrong data. It must neither make the
// app store wrong files nor make it allocate much memory.
#include "data/delivery/DataBundles.h"

#include <gtest/gtest.h>

#include <fstream>
#include <future>
#include <thread>

#include "base/Files.h"
#include "base/Settings.h"
#include "data/store/ShortHash.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "standins/servers/DataServer.h"
#include "tests/data/TestPaks.h"
#include "tests/support/RawServer.h"

namespace Velmora::World {
namespace {

// A file in the response to "/bundle".
ByteBuffer Record(const std::string& path, std::int64_t size, std::string_view bytes) {
    // A record has the length of the path in 2 bytes, the path, the size in 8 bytes and then the
    // contents. For "a/good" with the contents "good" that makes 2 + 6 + 8 + 4 = 20 bytes. `size`
    // is independent of `bytes`, so that a test can announce a wrong one.
    ByteBuffer record(2 + path.size() + 8);
    StoreLittle(record.data(), static_cast<std::uint16_t>(path.size()));
    std::ranges::copy(path, record.begin() + 2);
    StoreLittle(record.data() + 2 + path.size(), size);
    record.insert(record.end(), bytes.begin(), bytes.end());
    return record;
}

// Returns an empty string if nothing is thrown, so that one comparison covers success and failure.
template <class F> std::string ErrorOf(F work) {
    try {
        work();
    } catch (const std::exception& error) {
        return error.what();
    }
    return "";
}

TEST(DataBundles, ReadsOnlyValidLinesOfADataList) {
    const DataList list = DataBundles::Parse(
        "#hash abc\ncars/a\t10\thash1\r\ncars/a\t11\thash2\tmore\ncode/x\t1\th\ncars/two "
        "fields\t1\ncars/b\tmany\th\n"
        "cars/c\t-1\th\ncars/c\t9223372036854775807\th\n../out\t1\th\n/out\t1\th\n cars/d\t0\t h ");
    // The later of two lines for the same path wins, and a fourth field is ignored. The path keeps
    // its leading space, but the hash loses the spaces around it. A size of 0 is valid. The
    // largest 64-bit number is not, and neither is a path below code/.
    EXPECT_EQ(list, (DataList{{"cars/a", {11, "hash2"}}, {" cars/d", {0, "h"}}}));
}

TEST(DataBundles, DownloadsTheFirstAreaOfTheGameBeforeTheOthers) {
    DataPaths paths = {"field/12/a", "field/tex/a.kqt", "fieldx/a", "field/a.png",
                       "field/kr/a", "cars/a",          "cars.txt"};
    DataBundles::SortByOrder(paths);
    // "fieldx/a" is not below field/, so it is not held back with the areas. The numbered folder
    // comes last.
    EXPECT_EQ(paths, (DataPaths{"fieldx/a", "cars.txt", "cars/a", "field/kr/a", "field/tex/a.kqt",
                                "field/a.png", "field/12/a"}));
}

// Otherwise, an app that checks a large pack would hang for many seconds when the player leaves it.
TEST(DataBundles, StopsHashingAFile) {
    const Testing::TempFolder folder;
    Files::Replace(folder / "a", "x");
    std::stop_source stop;
    EXPECT_EQ(DataBundles::HashOf(folder / "a", stop.get_token()), ShortHash(ByteBuffer{'x'}));
    stop.request_stop();
    // A stopped check throws instead of returning the hash of what it has read so far, which would
    // look like a damaged file.
    EXPECT_THROW(DataBundles::HashOf(folder / "a", stop.get_token()), IoException);
}

// The disk can list and read files all that time, so this must not look like damage.
TEST(DataBundles, WaitsIfTheDiskCannotLookUpFilesForALongTime) {
    using namespace std::chrono_literals;
    Testing::UsePaks();
    const Testing::TempFolder folder;
    for (const char* name : {"a", "b"}) Files::Replace(folder / name, "x");
    const DataFile file{1, ShortHash(ByteBuffer{'x'})};
    Demo::DiskFaults::FailLookUps(11'000);
    // Verify blocks, so it needs its own thread. Without the launch policy the call could be
    // deferred, and wait_for would then not report a timeout.
    auto changed = std::async(std::launch::async, [&] {
        return DataBundles::Verify({{"a", file}, {"b", file}}, folder.Path, [](int) {});
    });
    // The look-ups still fail at this moment, so Verify must neither have given up nor have
    // reported the files as changed.
    EXPECT_EQ(changed.wait_for(10'500ms), std::future_status::timeout);
    EXPECT_NE(Files::LastingError().find("cannot look up " + folder.Path), std::string::npos);
    EXPECT_EQ(changed.get(), DataPaths());
    EXPECT_EQ(Files::LastingError(), "");
}

TEST(DataBundles, StoresOnlyTheGoodFilesOfADamagedResponse) {
    Demo::DataServer server;
    Settings::DataServerPin = server.Pin();
    Testing::UsePaks();
    const Testing::TempFolder folder;
    const ByteBuffer good = Record("a/good", 4, "good"), last = Record("a/last", 4, "last");
    const std::string tooLarge = "/bundle: a record is larger than the answer";
    struct Case {
        const char* What;
        ByteBuffer Record;  // follows the good record
        std::string Error;
        std::size_t CutAt = SIZE_MAX;
        bool IsWasted = false;  // whether requesting this file again would be in vain
    };
    // The two cuts fall inside the record of a/x, which has 2 + 3 + 8 = 13 bytes before its
    // contents. A cut 15 bytes after the good record leaves 2 of the 9 bytes of the file. A cut
    // after 3 bytes leaves one letter of the path, so that the error cannot name the file. The
    // bytes 200, 0 announce a path of 200 letters, of which one follows.
    for (const Case& test : std::vector<Case>{
             {"nothing wrong", {}, ""},
             {"size past the end", Record("a/x", 100, "short"), tooLarge},
             {"a huge size", Record("a/x", INT64_MAX, ""), tooLarge},
             {"path past the end", {200, 0, 'a'}, tooLarge},
             {"half a file", Record("a/x", 9, "123456789"), "server closed in a/x", good.size() + 15},
             {"half a path", Record("a/x", 9, "123456789"), "server closed", good.size() + 3},
             {"a path that leads outside", Record("../outside", 1, "x"), ""},
             {"a path from the root", Record(folder / "outside", 1, "x"), ""},
             {"a path through a file", Record("a/good/x", 1, "x"), "", SIZE_MAX, true},
             {"a path that is too long for the disk", Record(std::string(300, 'x'), 1, "x"), "", SIZE_MAX,
              true},
             {"a file other than the listed one", Record("a/listed", 1, "x"), "", SIZE_MAX, true},
             {"a file that is not there", Record("a/x", -1, ""), "", SIZE_MAX, true},
         }) {
        // The function refers to variables of this round, so it must be replaced before the next
        // request is made in another round.
        server.ChangeResponses([&](const std::string&, Demo::DataServer::Response& response) {
            response.Body = good;
            response.Body.insert(response.Body.end(), test.Record.begin(), test.Record.end());
            // The last record shows that reading goes on after a bad file that is merely skipped.
            // After an error nothing more is read.
            if (test.Error.empty()) response.Body.insert(response.Body.end(), last.begin(), last.end());
            response.CutAt = test.CutAt;
        });
        // New objects in each round, so that the counters do not carry over from the case before.
        DataBundles bundles(server.Address());
        DataBundles::Conn conn(server.Address(), {});
        DataPathSet got;
        const DataList list = {{"a/listed", {1, "another hash"}}};
        EXPECT_EQ(ErrorOf([&] { bundles.Bundle(conn, {"a/good"}, list, folder / "root", got); }), test.Error)
            << test.What;
        EXPECT_EQ(got.contains("a/last"), test.Error.empty()) << test.What;
        EXPECT_EQ(bundles.HasWastedFiles, test.IsWasted) << test.What;
        got.erase("a/last");
        EXPECT_EQ(got, DataPathSet{"a/good"}) << test.What;
        // Files that must be downloaded again do not count.
        EXPECT_EQ(bundles.Got, test.Error.empty() ? 8 : 4) << test.What;
        Files::Delete(folder / "root/a/x.part");
        Files::Delete(folder / "root/a/last");
        // This searches the whole temporary folder and not just root, because "../outside" and the
        // path from the root would both end up beside root.
        EXPECT_EQ(Files::FilesBelow(folder.Path), std::vector<std::string>{"root/a/good"}) << test.What;
    }

    // The body is a valid record, so only the status can be the reason for the refusal.
    server.ChangeResponses([&](const std::string&, Demo::DataServer::Response& response) {
        response = {.Status = 500, .Body = good};
    });
    DataBundles bundles(server.Address());
    DataBundles::Conn conn(server.Address(), {});
    DataPathSet got;
    EXPECT_EQ(ErrorOf([&] { bundles.Bundle(conn, {"a/good"}, {}, folder / "root", got); }),
              "/bundle: HTTP/1.1 500 Not here");
}

// The largest amount of memory that the process has used since the last call.
long PeakMegabytes() {
    // On Linux, VmHWM is the peak of the resident memory in kilobytes. It must be read before the
    // line with clear_refs, because writing 5 there resets the peak to the present use.
    std::ifstream status("/proc/self/status");
    long kilobytes = 0;
    for (std::string word; status >> word;)
        if (word == "VmHWM:") status >> kilobytes;
    std::ofstream("/proc/self/clear_refs") << "5";
    return kilobytes / 1024;
}

TEST(HttpStream, LimitsTheSizeOfResponses) {
    Testing::RawServer server;
    const auto ask = [&](const std::string& response) {
        // The server needs its own thread, since it has to accept and send while this one connects
        // and reads.
        std::thread speaker([&] {
            server.Accept();
            server.Send({response.begin(), response.end()});
            server.Close();
        });
        std::string body;
        const std::string error = ErrorOf([&] {
            HttpStream stream(NetStream::Connect("127.0.0.1", server.Port(), {5000, 5000, 5000}));
            const ByteBuffer bytes =
                stream.ReadBody(stream.ReadHead().FirstNumber("content-length").value_or(0));
            body.assign(bytes.begin(), bytes.end());
        });
        // ErrorOf catches the exceptions of the client, so this line is reached after a failure
        // too. Destroying a thread that has not been joined would end the process.
        speaker.join();
        return error.empty() ? body : error;
    };
    // The first length that is a number counts: x is passed over, 3 is used and 1 is ignored.
    EXPECT_EQ(
        ask("HTTP/1.1 200 OK\r\nContent-Length: x\r\nContent-Length: 3\r\nContent-Length: 1\r\n\r\nabc"),
        "abc");
    EXPECT_EQ(ask("HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nabc"), "server closed");
    EXPECT_EQ(ask("HTTP/1.1 200 OK\r\nContent-Length: -1\r\n\r\n"), "bad answer length -1");
    EXPECT_EQ(ask("HTTP/1.1 200 OK\r\nContent-Length: 999999999999\r\n\r\n"),
              "bad answer length 999999999999");
    // The head has no end here. The message differs from the one for a closed connection below,
    // which shows that a limit on the head stopped the reading.
    EXPECT_EQ(ask("HTTP/1.1 200 OK\r\n" + std::string(17'000, 'x')), "no answer head");
    EXPECT_EQ(ask("HTTP/1.1 200"), "server closed");

    // The promised length must not decide how much memory is allocated.
    PeakMegabytes();
    // The call above has reset the peak, so this is the use just before the request.
    const long before = PeakMegabytes();
    // 256 MB is an accepted length, unlike the two refused above, so the client really starts to
    // read. Only 3 bytes arrive, and a buffer filled to the promised size would exceed the 50 MB
    // allowed below.
    EXPECT_EQ(ask("HTTP/1.1 200 OK\r\nContent-Length: 268435456\r\n\r\nabc"), "server closed");
    EXPECT_LT(PeakMegabytes(), before + 50);
}

}  // namespace
}  // namespace Velmora::World
