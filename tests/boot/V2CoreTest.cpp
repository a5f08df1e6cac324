// The start check's request, its HTTP exchange with the server, and which answers it trusts.
#include "boot/update/V2Core.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "base/Errors.h"
#include "standins/servers/UpdateServer.h"
#include "tests/support/RawServer.h"

namespace Velmora::Boot {
namespace {

using namespace V2Core;

std::span<const std::uint8_t> BytesOf(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

TEST(V2CoreTest, WritesTheRequestAsOneLineOfJson) {
    Hello hello{.Platform = "Android",
                .Build = 42,
                .VersionName = "1. \"2\"\\\n",
                .CurrentCode = "c1",
                .PreviousCode = "c0",
                .FailedCodes = {"f1", "f2"},
                .DataHash = "0123456789abcdef",
                .Variant = "astc",
                .DeviceId = "d",
                .Nonce = "n",
                .IndexSeq = 7};
    EXPECT_EQ(
        HelloJson(hello),
        R"({"v":1,"p":"Android","b":42,"vn":"1. \"2\"\\\u000a","code":"c1","prev":"c0","bad":["f1","f2"],)"
        R"("data":"0123456789abcdef","dv":"astc","dev":"d","n":"n","ix":7})");
    hello.FailedCodes.assign(40, "f");
    hello.DataHash = "not a hash";
    const std::string json = HelloJson(hello);
    EXPECT_EQ(std::ranges::count(json, 'f'), 32);
    EXPECT_NE(json.find(R"("data":"",)"), json.npos);
}

TEST(V2CoreTest, ReadsTimes) {
    using namespace std::chrono;
    EXPECT_EQ(ParseTime("2029-12-31T23:58:57Z"), sys_days(2029y / December / 31d) + 23h + 58min + 57s);
    for (const char* wrong : {"0000-12-31T23:58:57Z", "2029-13-31T23:58:57Z", "2029-02-29T23:58:57Z",
                              "2029-12-31T24:58:57Z", "2029-12-31T23:60:57Z", "2029-12-31T23:58:60Z", ""})
        EXPECT_FALSE(ParseTime(wrong)) << wrong;
}

struct AnswerTest : testing::Test {
    // Reads an answer that is signed with the key. Returns why it was refused, or an empty text.
    std::string Read(std::string_view json, const Demo::SigningKeyPair& key) {
        std::string why;
        Got = ReadVerifiedAnswer(BytesOf(json), key.Public().Id, key.Sign(BytesOf(json)), Keys,
                                 {"n1", "Android", 42, *ParseTime("2030-01-01T00:00:00Z")}, why);
        return why;
    }
    // Reads a valid answer with further members.
    std::string Read(const std::string& members) {
        return Read(R"({"v":1,"n":"n1","p":"Android","b":42,"t":"2029-12-31T23:00:00Z",)"
                    R"("exp":"2030-01-01T00:00:01Z")" +
                        members + "}",
                    InUse);
    }

    const Demo::SigningKeyPair InUse{"00000000000000a1"}, Spare{"00000000000000a2"},
        Other{"00000000000000a3"};
    const std::vector<Key> Keys{InUse.Public(), Spare.Public()};
    std::optional<Answer> Got;
};

TEST_F(AnswerTest, TrustsOnlyAnswersSignedForThisRequest) {
    const std::string good =
        R"({"v":1,"n":"n1","p":"Android","b":42,"t":"2029-12-31T23:00:00Z","exp":"2030-01-01T00:00:01Z"})";
    const auto with = [&good](std::string_view from, std::string_view to) {
        std::string changed = good;
        return changed.replace(changed.find(from), from.size(), to);
    };
    EXPECT_EQ(Read(good, InUse), "");
    EXPECT_EQ(Read(with("2030", "9999"), InUse), "");
    EXPECT_EQ(Read(good, Spare), "");
    ASSERT_TRUE(Got);
    EXPECT_EQ(Got->AppState, "latest");
    EXPECT_EQ(Got->StartTimeoutSeconds, 120);

    EXPECT_EQ(Read(good, Other), "no key 00000000000000a3 in the app");
    EXPECT_FALSE(Got);
    const std::pair<std::string, const char*> cases[] = {
        {"{", "json: key at 1"},
        {with("\"v\":1", "\"v\":2"), "v"},
        {with("n1", "n0"), "nonce is not this request's"},
        {with("Android", "iOS"), "answer for iOS 42, not Android 42"},
        {with("42", "41"), "answer for Android 41, not Android 42"},
        {with("12-31", "02-30"), "t / exp"},
        {with("31T", "31 "), "t / exp"},
        {with("00:00:01Z", "00:00:00Z"), "expired 2030-01-01 00:00:00Z"},
    };
    for (const auto& [json, why] : cases) {
        EXPECT_EQ(Read(json, InUse), why);
        EXPECT_FALSE(Got) << why;
    }
    std::string why;
    const ByteBuffer signature = Spare.Sign(BytesOf(good));
    EXPECT_FALSE(ReadVerifiedAnswer(BytesOf(good), InUse.Public().Id, signature, Keys,
                                    {"n1", "Android", 42, {}}, why));
    EXPECT_EQ(why, "signature is not key 00000000000000a1's");
}

TEST_F(AnswerTest, ReadsAllSections) {
    const std::string sha(64, 'a');
    ASSERT_EQ(
        Read(
            R"(,"app":{"state":"required","channel":"beta","title":"ti","text":"te","action":"store",)"
            R"("store":"play","min":50,"rec":51,"newBuild":52,"url":"u","sha256":"h","size":53},)"
            R"("code":{"id":"0123456789abcdef","sha256":")" +
            sha +
            R"(","group":"g","size":3},"index":{"seq":4,"json":"e30=","sig":"c2ln"},)"
            R"("data":{"hash":"dh","ver":"dv"},"maint":{"on":true,"start":"ms","end":"me","text":"mt"},)"
            R"("dl":{"askMobileDataMB":5,"firstTimeAlwaysAsk":false},"sw":["a",1,"b"],"startTimeoutSeconds":15)"),
        "");
    const Answer& a = *Got;
    EXPECT_EQ(a.KeyId, InUse.Public().Id);
    EXPECT_EQ(a.Sig, InUse.Sign(a.Body));
    const auto text = [](const ByteBuffer& bytes) { return std::string(bytes.begin(), bytes.end()); };
    EXPECT_EQ(fmt::format("{} {} {}, until {}", *a.N, *a.P, a.B, (a.Exp - a.T).count()),
              "n1 Android 42, until 3601");
    EXPECT_EQ(fmt::format("{} {} {} {} {} {} {} {} {} {} {} {}", a.AppState, a.Channel, a.Title, a.Text,
                          a.Action, a.Store, a.Min, a.Rec, a.NewBuild, a.Url, a.Sha256, a.Size),
              "required beta ti te store play 50 51 52 u h 53");
    EXPECT_EQ(fmt::format("{} {} {} {}", *a.CodeId, *a.CodeSha256, a.CodeGroup, a.CodeSize),
              "0123456789abcdef " + sha + " g 3");
    EXPECT_EQ(fmt::format("{} {} {}", a.IndexSeq, text(*a.IndexJson), text(*a.IndexSig)), "4 {} sig");
    EXPECT_EQ(fmt::format("{} {} {} {} {} {}", a.DataHash, a.DataVer, a.MaintOn, a.MaintStart, a.MaintEnd,
                          a.MaintText),
              "dh dv true ms me mt");
    EXPECT_EQ(fmt::format("{} {} {}", a.AskMobileDataMB, a.FirstTimeAlwaysAsk, a.StartTimeoutSeconds),
              "5 false 15");
    EXPECT_EQ(a.Switches, (std::vector<std::string>{"a", "b"}));

    EXPECT_EQ(Read(R"(,"app":{"text":5},"dl":{})"), "");
    EXPECT_EQ(Got->Text, "");
    EXPECT_EQ(Got->AskMobileDataMB, 0);
    EXPECT_EQ(Read(R"(,"code":"x","startTimeoutSeconds":1801)"), "");
    EXPECT_EQ(Got->CodeId, std::nullopt);
    EXPECT_EQ(Got->StartTimeoutSeconds, 120);
    EXPECT_EQ(Read(R"(,"code":{"id":"0123456789abcde"})"), "code");
    EXPECT_EQ(Read(R"(,"index":{"json":"?"})"), "index");
}

// Sends a request to a server that gives this response. Returns the status, the size of the body and the
// header X-KQ-Key, or the error.
std::string ResultOf(const std::string& answer) {
    const std::string request =
        "POST /x HTTP/1.1\r\nHost: host\r\nConnection: close\r\nContent-Type: application/json\r\n"
        "Content-Length: 2\r\nA: b\r\n\r\n{}";
    Testing::RawServer server;
    const std::jthread thread([&] {
        server.Accept();
        const ByteBuffer got = server.Receive(request.size());
        EXPECT_EQ(std::string(got.begin(), got.end()), request);
        server.Send({answer.begin(), answer.end()});
        server.Close();
    });
    World::HttpStream stream(NetStream::Connect("127.0.0.1", server.Port(), {}));
    try {
        const Response response = SendRequest(stream, "POST", "/x", "host", "{}", "A: b\r\n", 20'000);
        const auto key = response.Headers.find("X-KQ-KEY");
        return fmt::format("{} {} {}", response.Status, response.Body.size(),
                           key == response.Headers.end() ? "-" : key->second);
    } catch (const IoException& error) {
        return error.what();
    }
}

TEST(HttpTest, LimitsTheSizeOfResponses) {
    const std::string ok = "HTTP/1.1 200 OK\r\n";
    const std::pair<std::string, const char*> cases[] = {
        {ok + "x-kq-key:  a \r\nno colon\r\n\r\n" + std::string(20'000, 'x'), "200 20000 a"},
        {ok + "\r\n" + std::string(20'001, 'x'), "answer over 20000 bytes"},
        {ok + "a:" + std::string(8189, 'x') + "\r\n\r\n", "200 0 -"},
        {ok + "a:" + std::string(8190, 'x') + "\r\n\r\n", "head line too long"},
        {"HTTP/1.1\r\n\r\n", "no status line"},
        {"HTTP/1.1 -20 x\r\n\r\n", "no status line"},
        {"\r\n", "no status line"},
        {ok, "connection closed in the answer's head"},
        {ok + "content-length: 3\r\n\r\nab", "connection closed in the answer's body"},
    };
    for (const auto& [answer, result] : cases) EXPECT_EQ(ResultOf(answer), result);
    std::string head = ok;
    for (int i = 0; i < 63; ++i) head += "a:b\r\n";
    EXPECT_EQ(ResultOf(head + "\r\n"), "200 0 -");
    EXPECT_EQ(ResultOf(head + "a:b\r\n\r\n"), "head too long");
}

}  // namespace
}  // namespace Velmora::Boot
