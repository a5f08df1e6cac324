// What the data server says, also when it lies: each lie gets a clear refusal, and none decides how much
// memory is taken.
#include "data/DataBundles.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <thread>

#include "TestPaks.h"
#include "base/Settings.h"
#include "demo/data/DataServer.h"
#include "tests/support/RawServer.h"

namespace Velmora::World {
namespace {

ByteBuffer Record(const std::string& path, std::int64_t size, std::string_view bytes) {
    ByteBuffer record(2 + path.size() + 8);
    StoreLittle(record.data(), static_cast<std::uint16_t>(path.size()));
    std::ranges::copy(path, record.begin() + 2);
    StoreLittle(record.data() + 2 + path.size(), size);
    record.insert(record.end(), bytes.begin(), bytes.end());
    return record;
}

template <class F> std::string ErrorOf(F work) {
    try {
        work();
    } catch (const std::exception& error) {
        return error.what();
    }
    return "";
}

TEST(DataBundles, ParsesLists) {
    const DataList list = DataBundles::Parse(
        "#hash abc\ncars/a\t10\thash1\r\ncars/a\t11\thash2\tmore\ncode/x\t1\th\ncars/two "
        "fields\t1\ncars/b\tmany\th\n"
        "cars/c\t-1\th\n../out\t1\th\n/out\t1\th\n cars/d\t0\t h ");
    EXPECT_EQ(list, (DataList{{"cars/a", {11, "hash2"}}, {" cars/d", {0, "h"}}}));
}

TEST(DataBundles, RefusesRecordsThatLie) {
    Demo::DataServer server(fmt::format("127.{}.{}.4", getpid() / 250 % 250 + 1, getpid() % 250));
    Settings::DataServerPin = server.Pin();
    Testing::DecideOnPaks();
    const Testing::TempFolder folder;
    const ByteBuffer good = Record("a/good", 4, "good");
    const std::string tooLarge = "/bundle: a record is larger than the answer";
    const std::vector<std::tuple<const char*, ByteBuffer, std::string>> lies = {
        {"nothing wrong", {}, ""},
        {"size past the end", Record("a/x", 100, "short"), tooLarge},
        {"a size that nobody has", Record("a/x", INT64_MAX, ""), tooLarge},
        {"path past the end", {200, 0, 'a'}, tooLarge},
        {"paths that lead outside", Record("../outside", 1, "x"), ""},
        {"a file that is not there", Record("a/x", -1, ""), ""},
    };
    for (const auto& [what, lie, error] : lies) {
        server.SetFault([&](const std::string&, ByteBuffer& body) {
            body = good;
            body.insert(body.end(), lie.begin(), lie.end());
        });
        DataBundles bundles(server.Address());
        DataBundles::Conn conn(server.Address(), {});
        DataPathSet got;
        EXPECT_EQ(ErrorOf([&] { bundles.Bundle(conn, {"a/good"}, {}, folder / "root", got); }), error)
            << what;
        EXPECT_EQ(got, DataPathSet{"a/good"}) << what;
        EXPECT_EQ(Files::FilesBelow(folder.Path), std::vector<std::string>{"root/a/good"}) << what;
    }
}

TEST(HttpStream, BoundsWhatItReads) {
    Testing::RawServer server;
    const auto ask = [&](const std::string& answer) {
        std::thread speaker([&] {
            server.Accept();
            server.Send({answer.begin(), answer.end()});
            server.Close();
        });
        std::string body;
        const std::string error = ErrorOf([&] {
            HttpStream stream(NetStream::Connect("127.0.0.1", server.Port(), {5000, 5000, 5000}));
            const ByteBuffer bytes = stream.ReadBody(stream.ReadHead().First("content-length").value_or(0));
            body.assign(bytes.begin(), bytes.end());
        });
        speaker.join();
        return error.empty() ? body : error;
    };
    EXPECT_EQ(
        ask("HTTP/1.1 200 OK\r\nContent-Length: x\r\nContent-Length: 3\r\nContent-Length: 1\r\n\r\nabc"),
        "abc");
    EXPECT_EQ(ask("HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nabc"), "server closed");
    EXPECT_EQ(ask("HTTP/1.1 200 OK\r\nContent-Length: -1\r\n\r\n"), "bad answer length -1");
    EXPECT_EQ(ask("HTTP/1.1 200 OK\r\nContent-Length: 999999999999\r\n\r\n"),
              "bad answer length 999999999999");
    EXPECT_EQ(ask("HTTP/1.1 200 OK\r\n" + std::string(17'000, 'x')), "no answer head");
    EXPECT_EQ(ask("HTTP/1.1 200"), "server closed");
}

}  // namespace
}  // namespace Velmora::World
