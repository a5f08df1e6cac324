// Tests of the content delivery network (CDN): addresses, downloads, and the faults that switch it off.
#include "data/delivery/DataCdn.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <thread>

#include "base/Clock.h"
#include "base/IoThreads.h"
#include "base/Settings.h"
#include "data/delivery/DataPatch.h"
#include "data/store/PackIndex.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "standins/servers/DataServer.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/FreshProcess.h"

namespace Velmora::World {
namespace {

// A key consists of the hash in lower case, the size, and the part of the name after its last
// slash.
TEST(DataCdn, BuildsTheAddressOfAFileFromHashSizeAndName) {
    // The ö takes two bytes in UTF-8 but becomes one underscore, so characters are replaced, not
    // bytes. The space is replaced too, while the digits and the dot stay.
    EXPECT_EQ(DataCdn::Key("0123456789ABCDEF", 1048576, "cars/x/bödy 1.kqm"),
              "ph/0123456789abcdef-1048576/b_dy_1.kqm");
    // Nothing follows the last slash here, so a fixed name fills the gap and the key does not end
    // with a slash.
    EXPECT_EQ(DataCdn::Key("a", 0, "cars/"), "ph/a-0/file");
    // The Thai letter and its tone mark are two code points of three bytes each, hence two
    // underscores.
    EXPECT_EQ(DataCdn::Key("a", 0, "ก่"), "ph/a-0/__");
}

TEST(DataCdn, AcceptsOnlyPlainHttpsAddresses) {
    // Spaces and line breaks around the address and slashes at its end are dropped, because keys
    // are appended to the result. The port stays.
    EXPECT_EQ(DataCdn::Clean("  https://cdn.example:8443/a// \n"), "https://cdn.example:8443/a");
    // An empty result means refused. Ports must be numbers from 1 to 65535, and a line break is
    // refused inside an address, although one at its end is trimmed.
    for (const std::string& refused :
         {std::string("http://cdn.example"), std::string("https://"), std::string("https://a/?b"),
          std::string("https://a/#b"), std::string("https://me@a/"), std::string("https://a\r\nX: y"),
          std::string("https://a:0"), std::string("https://a:65536"), std::string("https://a:b"),
          std::string("cdn.example"), "https://" + std::string(193, 'a'), std::string()})
        EXPECT_EQ(DataCdn::Clean(refused), "") << refused;
    // The limit is 200 characters for the whole address: 8 for the scheme and 192 for the host.
    // The list above has the first length that is refused, 201.
    EXPECT_NE(DataCdn::Clean("https://" + std::string(192, 'a')), "");
}

TEST(DataCdn, AcceptsOnlyAnIndexThatMatchesTheList) {
    // The sizes add up to 10 + 0 + 5 = 15 bytes. The empty line and the carriage return at the end
    // must not disturb the comparison.
    const std::string list = "cars/a\t10\thash\n\ncars/b\t0\thash\ncars/c\t5\thash\r\n";
    // Builds an index whose number of dead bytes and whose place of the empty file can be wrong.
    // The right values are 0 and 10, because cars/b starts where cars/a ends.
    const auto index = [](std::int64_t dead, std::int64_t middle) {
        PackIndexWriter writer(3, dead);
        writer.Add({"cars/a", 0, 10});
        writer.Add({"cars/b", middle, 0});
        writer.Add({"cars/c", 10, 5});
        return writer.Bytes();
    };
    EXPECT_TRUE(DataCdn::IdxMatches(index(0, 10), list, 15));
    EXPECT_FALSE(DataCdn::IdxMatches(index(1, 10), list, 15));
    // The empty file has no bytes to read, but its place must still follow from the sizes before
    // it.
    EXPECT_FALSE(DataCdn::IdxMatches(index(0, 9), list, 15));
    // The last argument is the size of the pack, which must equal the sum of the sizes in the
    // list.
    EXPECT_FALSE(DataCdn::IdxMatches(index(0, 10), list, 16));
    // The list and the size agree with each other here, but the index has two more files.
    EXPECT_FALSE(DataCdn::IdxMatches(index(0, 10), "cars/a\t10\thash", 10));
    // A single byte after a complete index is enough to refuse it.
    ByteBuffer longer = index(0, 10);
    longer.push_back(0);
    EXPECT_FALSE(DataCdn::IdxMatches(longer, list, 15));
    EXPECT_FALSE(DataCdn::IdxMatches({}, list, 15));
}

// Each test runs in a process of its own, because an app asks only once for the address of the CDN, and never
// switches the CDN on again.
struct DataCdnRun : testing::Test {
    using Test = void (*)(Demo::DataServer& server, const Testing::TempFolder& folder);

    // The test is a plain function pointer, so the lambdas passed here cannot capture anything and
    // get all they need as arguments. The I/O threads stop only after WithServer has destroyed the
    // folder and the server.
    static void InOwnProcess(Test test) {
        Testing::InFreshProcess([test] {
            WithServer(test);
            IoThreads::Stop();
        });
    }
    static void WithServer(Test test) {
        Demo::DataServer server;
        const Testing::TempFolder folder;
        Files::Replace(folder / "trusted.pem", server.Certificate());
        // Must be set before the test opens its first connection, because the server's certificate
        // is not among the authorities of the system. The file exists until the test returns, as
        // the folder is destroyed after it.
        setenv("SSL_CERT_FILE", (folder / "trusted.pem").c_str(), 1);
        Settings::DataServerPin = server.Pin();
        server.HasCdn = true;
        server.Publish({{"small", ByteBuffer(100, 's')},
                        {"middle", ByteBuffer(60'000, 'm')},
                        {"big", ByteBuffer(3'000'000, 'b')}},
                       "one");
        test(server, folder);
    }
    // The hash and the size come from the content, so a test must pass exactly the bytes that were
    // published. Other bytes give the key of another file.
    static std::string KeyOf(const std::string& name, const ByteBuffer& bytes) {
        return DataCdn::Key(DataCdn::HashOf(bytes), static_cast<std::int64_t>(bytes.size()), name);
    }
};

TEST_F(DataCdnRun, ResumesBigFilesAndReconnectsClosedConnections) {
    InOwnProcess([](Demo::DataServer& server, const Testing::TempFolder& folder) {
        const std::string host = server.Address();
        const std::string file = folder / "big.part";
        const ByteBuffer small(100, 's'), big(3'000'000, 'b');
        // A third of the file is already there, so only the other 2,000,000 bytes may be requested
        // and counted.
        Files::Replace(file, std::string(1'000'000, 'b'));
        std::int64_t received = 0;
        const auto fetch = [&](const std::string& key) {
            return DataCdn::Fetch(host, key, 3'000'000, file, [&](std::int64_t count) { received += count; });
        };
        EXPECT_EQ(fetch(KeyOf("big", big)), DataCdn::Ok);
        EXPECT_EQ(received, 2'000'000);
        EXPECT_EQ(DataCdn::HashOf(Files::ReadAll(file)), DataCdn::HashOf(big));
        // One byte more than the whole file cannot be the start of it, so the download must begin
        // again instead of resuming.
        Files::Replace(file, std::string(3'000'001, 'x'));
        EXPECT_EQ(fetch(KeyOf("big", big)), DataCdn::Ok);
        EXPECT_EQ(Files::Size(file), 3'000'000);
        Files::Delete(file);
        EXPECT_EQ(fetch("ph/none"), DataCdn::Miss);

        DataCdn::Line line(host);
        EXPECT_EQ(line.Get(KeyOf("small", small), 100).Bytes, small);
        EXPECT_EQ(line.Get("ph/none", 100).Result, DataCdn::Miss);
        // The first request from now on ends without a response, later ones get the normal one.
        // The flag is shared because the handler may be copied, and copies must not each fail
        // once.
        server.ChangeResponses(
            [&, first = std::make_shared<bool>(true)](const std::string&, Demo::DataServer::Response&) {
                if (std::exchange(*first, false)) throw std::runtime_error("gone");
            });
        EXPECT_EQ(line.Get(KeyOf("small", small), 100).Result, DataCdn::Ok);
        // The two misses are the requests for ph/none. The lost connection was replaced without
        // counting as a fault, and downloads count as ok only when the caller reports them with
        // Good.
        EXPECT_EQ(DataCdn::Summary(), "cdn 0 ok, 2 not there, 0 faults");
        // The file has 100 bytes, one more than expected here, which counts as a fault and not as
        // a miss.
        EXPECT_FALSE(DataCdn::GetSmall(host, KeyOf("small", small), 99));
        EXPECT_EQ(DataCdn::Summary(), "cdn 0 ok, 2 not there, 1 faults");
    });
}

// Requests ten files. In each case, the server closes the connection after its response to the fourth
// request, which is mostly wrong. By then, it has received further requests.
TEST_F(DataCdnRun, RepeatsRequestsThatWereSentAheadIfTheConnectionEnds) {
    InOwnProcess([](Demo::DataServer& server, const Testing::TempFolder&) {
        using Response = Demo::DataServer::Response;
        Demo::DataServer::FileMap files;
        // Each file is filled with its own letter, so a response that is assigned to the wrong
        // request is noticed.
        for (char name = 'a'; name <= 'j'; ++name) files[{name}] = ByteBuffer(100, name);
        server.Publish(files, "two");
        const ByteBuffer right = files["d"], wrong(50, 'd');
        // Without a length, only the end of the connection ends the body, so 99 of 100 bytes look
        // complete to HTTP. Only the expected size shows that one is missing.
        for (const auto& [what, fault] : std::vector<std::pair<const char*, Response>>{
                 {"nothing wrong", {.Status = 200, .Body = right, .Headers = "Connection: close\r\n"}},
                 {"half a head", {.Body = right, .Head = "HTTP/1.1 2", .CutAt = 0}},
                 {"half a body", {.Status = 200, .Body = right, .CutAt = 50}},
                 {"no length", {.Body = right, .Head = "HTTP/1.1 200 OK\r\n\r\n", .CutAt = 99}},
                 {"another length", {.Status = 200, .Body = wrong, .Headers = "Connection: close\r\n"}},
                 {"an error", {.Status = 500, .Body = wrong, .Headers = "Connection: close\r\n"}},
                 {"another address", {.Status = 302, .Body = wrong, .Headers = "Connection: close\r\n"}}}) {
            std::atomic<bool> isFirst = true;  // of its connection
            std::atomic<bool> isFaultDue = true;
            server.ChangeResponses([&](const std::string& path, Response& response) {
                if (!path.starts_with("/net/")) return;
                // A waiting response is held back until the next request has arrived, which proves
                // that requests are sent ahead. The first request of a connection is answered at
                // once, and nothing follows j, so waiting there would never end.
                const bool waits = !isFirst.exchange(false) && !path.ends_with("/j");
                if (path.ends_with("/d") && isFaultDue.exchange(false)) {
                    response = fault;
                    // The line must reconnect after the fault, so the repeated request for d is
                    // the first of a new connection and must not wait.
                    isFirst = true;
                }
                // Set after the fault has replaced the whole response, which would otherwise lose
                // the value. So even the faulty response to d is sent only once e has been
                // requested.
                response.WaitsForNext = waits;
            });
            DataCdn::Line line(server.Address());
            std::string received;
            // Fills the line as far as it has room, then reads one response, until none is
            // outstanding.
            for (auto next = files.begin();;) {
                for (; next != files.end() && line.HasRoom(); ++next)
                    line.Request(next->first, KeyOf(next->first, next->second), 100);
                const auto response = line.ReadResponse();
                if (!response) break;
                EXPECT_EQ(response->Bytes, files[response->Path]) << response->Path << " after " << what;
                received += response->Path;
            }
            // Each file arrives once and in the order of the requests, although d and those behind
            // it were sent twice.
            EXPECT_EQ(received, "abcdefghij") << what;
        }
        // Counts all cases together, as they share a process. Even the error 500 is no fault if
        // repeating the request succeeds.
        EXPECT_EQ(DataCdn::Summary(), "cdn 0 ok, 0 not there, 0 faults");
    });
}

TEST_F(DataCdnRun, SendsRequestsAheadOnlyToAServerThatRespondsToThem) {
    InOwnProcess([](Demo::DataServer& server, const Testing::TempFolder&) {
        // Static, because the server's threads may still wait for it when this function has ended.
        static std::atomic<bool> isOver = false;
        Demo::DataServer::FileMap files;
        for (char name = 'a'; name <= 'x'; ++name) files[{name}] = ByteBuffer(100, name);
        server.Publish(files, "two");
        std::atomic<bool> isFirstJ = true, isFirstT = true;
        server.ChangeResponses([&](const std::string& path, Demo::DataServer::Response& response) {
            const char name = path.back();
            // Without a length, the next response cannot be found.
            if (name == 'b' || name == 'd' || name == 'f') response.Head = "HTTP/1.1 404 Not here\r\n\r\n";
            // Only the first request for j and for t stays without a response, so the line can
            // repeat it on a new connection. The letter is compared first, so that other files do
            // not use up the flag.
            if ((name == 'j' && isFirstJ.exchange(false)) || (name == 't' && isFirstT.exchange(false)))
                isOver.wait(false);
        });
        struct Case {
            std::string Names;
            bool SendsAhead;  // whether the line still does so in the end
            const char* What;
        };
        std::vector<std::jthread> lines;  // at the same time, because a silent server costs 15 s
        for (const Case& c :
             {Case{"abcdefgh", false, "responses without a length"},
              Case{"ijklmnop", false, "silent from the first request that was followed by others"},
              Case{"qrstuvwx", true, "silent only after it has responded to requests that were sent ahead"}})
            lines.emplace_back([&, c] {
                DataCdn::Line line(server.Address());
                const auto request = [&](char name) {
                    line.Request({name}, KeyOf({name}, files.at({name})), 100);
                };
                // Reads one response after each filling, so the line can learn from the server's
                // behaviour before it sends more.
                for (auto next = c.Names.begin(); next != c.Names.end(); line.ReadResponse())
                    for (; next != c.Names.end() && line.HasRoom(); ++next) request(*next);
                while (line.ReadResponse()) {
                }
                // With one request outstanding, the line has room only if it still sends requests
                // ahead. An empty line would not show the difference.
                request(c.Names[0]);
                EXPECT_EQ(line.HasRoom(), c.SendsAhead) << c.What;
            });
        // Waits for all lines to finish. Only then may the silent responses be released, otherwise
        // they would arrive before the lines give up.
        lines.clear();
        isOver = true;
        isOver.notify_all();
    });
}

TEST_F(DataCdnRun, TrustsTheNetworkAsSoonAsTheDiskCanReadTheAuthorities) {
    InOwnProcess([](Demo::DataServer& server, const Testing::TempFolder&) {
        const ByteBuffer small(100, 's');
        // Makes the reads fail for as long as the first download tries, so the authorities cannot
        // be loaded.
        Demo::DiskFaults::FailReads(1 << 30);
        EXPECT_FALSE(DataCdn::GetSmall(server.Address(), KeyOf("small", small), 100));
        Demo::DiskFaults::FailReads(0);
        // The same process succeeds now, so a failed attempt to load the authorities must not be
        // remembered.
        EXPECT_EQ(DataCdn::GetSmall(server.Address(), KeyOf("small", small), 100), small);
    });
}

TEST_F(DataCdnRun, LogsWhatIsWrongWithAResponse) {
    InOwnProcess([](Demo::DataServer& server, const Testing::TempFolder& folder) {
        using Response = Demo::DataServer::Response;
        const std::string key = KeyOf("small", ByteBuffer(100, 's'));
        const std::string file = folder / "small";
        const Testing::CaughtLog log;
        // Starts a download with `have` bytes already in the file, and expects a fault that is
        // logged once with this reason.
        const auto expect = [&](const Response& response, const std::string& why, std::int64_t have) {
            server.ChangeResponses([&](const std::string& path, Response& sent) {
                if (path.starts_with("/net/")) sent = response;
            });
            Files::Replace(file, std::string(static_cast<std::size_t>(have), 's'));
            EXPECT_EQ(DataCdn::Fetch(server.Address(), key, 100, file, {}), DataCdn::Fault);
            EXPECT_EQ(log.Count(fmt::format("cdn: {}: {} - from our server", key, why)), 1) << log;
            // Ends the row of faults, because the third in a row would switch the CDN off and the
            // next download would return Miss. The total still grows: the five cases below reach
            // the limit of five, so another case needs a process of its own.
            DataCdn::Good();
        };
        expect({.Head = "HTTP/1.1 200 OK\r\n"}, "closed", 0);
        expect({.Status = 500}, "HTTP 500", 0);
        expect({.Status = 200, .Body = ByteBuffer(101)}, "length 101, wanted 100", 0);
        // The length fits the 90 missing bytes, but status 200 announces a whole file. Appending
        // it to the 10 bytes could spoil the file, so the status is the fault.
        expect({.Head = "HTTP/1.1 200 OK\r\nContent-Length: 90\r\n\r\n"}, "HTTP 200", 10);
        expect({.Status = 200, .Body = ByteBuffer(100, 's'), .CutAt = 30}, "cut short, 70 bytes missing", 0);
        EXPECT_EQ(Files::Size(file), 30);  // the next download resumes here
    });
}

TEST_F(DataCdnRun, GivesUpADownloadThatIsTooSlow) {
    InOwnProcess([](Demo::DataServer& server, const Testing::TempFolder& folder) {
        // At one byte per millisecond, the middle file would take a minute and the big one 50
        // minutes.
        server.ChangeResponses([](const std::string& path, Demo::DataServer::Response& response) {
            if (path.starts_with("/net/")) response.BytesPerMs = 1;
        });
        const Testing::CaughtLog log;
        // Runs beside the small download, so that the test waits for both at the same time.
        std::jthread bigDownload([&] {
            EXPECT_EQ(DataCdn::Fetch(server.Address(), KeyOf("big", ByteBuffer(3'000'000, 'b')), 3'000'000,
                                     folder / "big", {}),
                      DataCdn::Fault);
        });
        EXPECT_FALSE(DataCdn::GetSmall(server.Address(), KeyOf("middle", ByteBuffer(60'000, 'm')), 60'000));
        bigDownload.join();
        EXPECT_EQ(log.Count(": slow ("), 2) << log;
    });
}

TEST_F(DataCdnRun, StopsWithTheAppEvenIfTheServerIsSilent) {
    InOwnProcess([](Demo::DataServer& server, const Testing::TempFolder&) {
        // Static, because the server's threads may still wait for it when this function has ended.
        static std::atomic<bool> isOver = false;
        server.ChangeResponses([](const std::string&, auto&) { isOver.wait(false); });
        const std::int64_t start = Clock::Milliseconds();
        // First the question for the address of the CDN, then the sending of a report. Each must
        // return soon after the stop, which comes after 100 ms.
        for (const bool asks : {true, false}) {
            std::stop_source stop;
            const std::jthread app([&stop] {
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
                stop.request_stop();
            });
            if (asks)
                EXPECT_FALSE(DataCdn::Usable(server.Address(), stop.get_token()));
            else
                DataPatch::Send(server.Address(), "patch", "Test", "line", stop.get_token());
        }
        EXPECT_LT(Clock::Milliseconds() - start, 5900);  // without the stop, the app would wait for 6 seconds
        isOver = true;
        isOver.notify_all();
    });
}

TEST_F(DataCdnRun, SwitchesTheCdnOffAfterThreeFaultsInARow) {
    InOwnProcess([](Demo::DataServer& server, const Testing::TempFolder& folder) {
        for (int faults = 0; faults < 3; ++faults) {
            EXPECT_TRUE(DataCdn::Usable(server.Address())) << faults;
            // Reports a fault directly, without a download. The loop checks that the CDN is still
            // usable after none, one and two of them.
            DataCdn::Bad("x", "y");
        }
        EXPECT_FALSE(DataCdn::Usable(server.Address()));
        const ByteBuffer small(100, 's');
        // The server has this file and would send it, so an empty result shows that the CDN is no
        // longer used.
        EXPECT_FALSE(DataCdn::GetSmall(server.Address(), KeyOf("small", small), 100));
        EXPECT_EQ(DataCdn::Fetch(server.Address(), KeyOf("small", small), 100, folder / "small", {}),
                  DataCdn::Miss);
    });
}

TEST_F(DataCdnRun, AsksOnlyOnceForTheAddressEvenIfTheServerDoesNotRespond) {
    InOwnProcess([](Demo::DataServer& server, const Testing::TempFolder&) {
        server.ChangeResponses([](const std::string&, auto&) { throw std::runtime_error("gone"); });
        const Testing::CaughtLog log;
        for (int i = 0; i < 2; ++i) EXPECT_FALSE(DataCdn::Usable(server.Address()));
        // The second call sends no request, because the failure of the first one is remembered.
        EXPECT_EQ(server.TakeRequests(), std::vector<std::string>{"/cdnbase"});
        EXPECT_EQ(log.Count("cdn: not asked ("), 1) << log;
    });
}

TEST_F(DataCdnRun, SwitchesTheCdnOffAfterFiveFaults) {
    InOwnProcess([](Demo::DataServer& server, const Testing::TempFolder&) {
        EXPECT_TRUE(DataCdn::Usable(server.Address()));
        // Four faults, but never more than two in a row, because Good starts the row again. It
        // does not reduce the total.
        for (const bool isGood : {false, false, true, false, false, true}) {
            if (isGood)
                DataCdn::Good();
            else
                DataCdn::Bad("x", "y");
        }
        EXPECT_TRUE(DataCdn::Usable(server.Address()));
        // Only the first fault since the last success, but the fifth in all.
        DataCdn::Bad("x", "y");
        EXPECT_FALSE(DataCdn::Usable(server.Address()));
        EXPECT_EQ(DataCdn::Summary(), "cdn 2 ok, 0 not there, 5 faults, off");
    });
}

}  // namespace
}  // namespace Velmora::World
