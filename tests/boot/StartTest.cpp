// Complete starts of the app on a simulated phone, with the stand-in data server: from the boot scene to the
// game logic, or to the box that stops the start.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <nlohmann/json.hpp>
#include <ranges>
#include <semaphore>
#include <sstream>
#include <thread>

#include "base/Clock.h"
#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Text.h"
#include "boot/Loader.h"
#include "boot/screens/GateScreen.h"
#include "boot/screens/LoadingScreen.h"
#include "boot/update/UpdateV2.h"
#include "data/delivery/DataBundles.h"
#include "data/delivery/DataStart.h"
#include "data/store/PackStore.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/Controls.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Host.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "standins/servers/DataServer.h"
#include "tests/support/CanvasText.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "tests/support/RunUntil.h"

namespace Velmora::Boot {
namespace {

using namespace Platform;
using nlohmann::json;
using Testing::InFreshProcess;
using UI::GateScreen;

// Records the calls of the browser and of the app store, and whether the display stays on.
struct FakeHost : Host {
    // Static, because the host is handed over to Host::Set and the tests still read its values. A
    // fresh process has its own copy, so the calls of one round do not show up in the next.
    static inline bool IsKeptAwake = false;
    void KeepAwake() override { IsKeptAwake = true; }
    void AllowSleep() override { IsKeptAwake = false; }
    static inline std::string Calls, State;
    static inline std::string Missing;  // calls with this text fail
    void OpenAddress(const std::string& address) override { Call("open " + address); }
    void UpdateFromStore(bool immediate) override { Call(immediate ? "now" : "later"); }
    static void Call(const std::string& text) {
        Calls += text + "; ";
        // An empty text is found in every string, so without the first check all calls would fail.
        // The call is already in the record at this point, so an attempt that fails is listed too.
        if (!Missing.empty() && text.find(Missing) != text.npos) throw NotSupportedException(text);
    }
    // A state is reported once, and then an empty text follows until a test sets the next one.
    std::optional<std::string> StoreUpdateState() override { return std::exchange(State, ""); }
};

// A phone with an empty data folder, build 42 of the app, and a server that already offers two
// files of game data. A test adds what it needs, calls Boot, and runs frames until the result it
// waits for is there. What the start reads first has to be in place before Boot, since Boot runs
// the first frame itself.
class StartTest : public testing::Test {
  protected:
    StartTest() {
        Server.Publish({{"cars.txt", {1}}, {"field/kr/1.zvt", {2}}}, "one");
        Settings::DataServerPin = Server.Pin();
        Settings::PlayStoreLink = "store:game";
        App::DataFolder = Phone.Path;
        Device::System = Device::Kind::Android;
        Resources::Put("config", "-nointro -nobootmusic -online " + Server.Address());
        Resources::Put("buildstamp", "42\n");
        Host::Set(std::make_unique<FakeHost>());
        Screen::SetDisplay({2400, 1080});
    }

    void Boot(bool trusts = true) {
        // A test with keys of its own passes false, or else they would be overwritten here.
        if (trusts) Server.Updates.PutKeysIntoSettings();
        Scenes::Load(Scenes::Add([] { SceneObject::Create("boot")->Add<Loader>(); }));
        Frame::Run(0.05);
    }
    template <class F> void Await(F condition) { EXPECT_TRUE(Testing::RunUntil(condition)) << Logged; }
    static bool GameRuns() { return static_cast<bool>(SceneObject::Find("started by the module")); }
    // Waits for a box that stops the start, and compares it with a recorded one.
    void AwaitBox(const std::string& name) {
        Await(GateScreen::IsShown);
        EXPECT_TRUE(Testing::IsAsRecorded("boot/screens/" + name + ".txt",
                                          Testing::DescribeCanvas(SceneObject::Find("GateScreen")),
                                          Testing::CanvasTolerance));
    }
    // Presses the phone's back button. Returns whether the app quits.
    static bool QuitsOnBackButton() {
        Input::PressKey(Key::Escape);
        Frame::Run(0.05);
        Input::ReleaseKey(Key::Escape);
        // Clears the flag as well, so that the next press is judged by itself.
        return App::IsQuitting.exchange(false);
    }
    static void Press(const char* button) {
        const auto found = SceneObject::Find(button);
        // A missing button ends this function but not the test that calls it, as ASSERT_TRUE just
        // returns.
        ASSERT_TRUE(found) << button;
        // Calls the button's action directly, so its place on the screen and whatever covers it do
        // not matter.
        found->Get<Button>()->Clicked();
        Frame::Run(0.05);
        Frame::Run(0.05);
    }

    Testing::CaughtLog Logged;
    Testing::TempFolder Phone;
    Demo::DataServer Server;
    const ByteBuffer Game = Files::ReadAll(TEST_MODULE);
};

TEST_F(StartTest, DownloadsTheGameDataAndRunsDownloadedCode) {
    InFreshProcess([this] {
        json list;
        // Atomic, because the server answers on another thread than the one that runs the frames.
        std::atomic<bool> replays = false;
        Server.ChangeResponses([&](const std::string& path, Demo::DataServer::Response& response) {
            // A server that is far away or busy takes a moment.
            if (path.starts_with("/v2/code?")) std::this_thread::sleep_for(std::chrono::seconds(1));
            if (path != "/v2/hello") return;
            json body = json::parse(std::string(response.Body.begin(), response.Body.end()));
            // Keeps the code list of the first answer. Later it is put into new answers in place
            // of the current one, as a replayed list whose own signature is still valid.
            if (list.is_null()) list = body["index"];
            if (!replays) return;
            body["index"] = list;
            const std::string text = body.dump();
            response.Body.assign(text.begin(), text.end());
            // The body has changed, so it is signed again. Otherwise the answer would be refused
            // for its signature, and the age of the list would not be tested.
            response.Headers =
                fmt::format("X-KQ-Key: {}\r\nX-KQ-Sig: {}\r\n", Server.Updates.AnswerKey.Public().Id,
                            ToBase64(Server.Updates.AnswerKey.Sign(response.Body)));
        });
        const std::string id = Server.Updates.PublishCode(Game, 42);
        // Recommended means that the player may go on with this version. The other values come
        // back further down, in the checks of UpdateV2.
        Server.Updates.SetAppSection(R"("state":"recommended","store":"play","newBuild":43,"channel":"beta")",
                                     R"("sw":["a"],"startTimeoutSeconds":60,"data":{"ver":"9"})");
        Screen::KeepAwake();  // by a game that loads the boot scene again
        Boot();
        AwaitBox("UpdateRecommended");
        EXPECT_FALSE(FakeHost::IsKeptAwake);
        // Game data is not touched while the box waits for the player's decision.
        EXPECT_FALSE(Files::FolderExists(Phone / "assets"));
        Press("btn_ghost");
        Await([] { return FakeHost::IsKeptAwake; });  // during the download
        Await(GameRuns);
        Frame::Run(0.05);
        EXPECT_TRUE(FakeHost::IsKeptAwake);
        EXPECT_FALSE(QuitsOnBackButton());
        EXPECT_FALSE(GateScreen::IsShown());
        // The boot scene was loaded twice, and the loading screen must not stay after that.
        Await([] { return !SceneObject::Find("LoadingCanvas"); });
        EXPECT_EQ(Logged.Count("the optional update box"), 1) << Logged;
        EXPECT_EQ(UpdateV2::RunningCode(), id);
        EXPECT_EQ(UpdateV2::Switches(), std::vector<std::string>{"a"});
        EXPECT_EQ(UpdateV2::AppState() + UpdateV2::Channel() + UpdateV2::DataVersion(), "recommendedbeta9");
        EXPECT_EQ(UpdateV2::StartTimeoutSeconds(), 60);
        EXPECT_EQ(UpdateV2::DeviceId().size(), 32u);
        EXPECT_TRUE(Files::Exists(Phone / "assets/cars.txt") || Files::FolderExists(Phone / "paks"));

        // Another check does not download the code again, even if the disk cannot list its folder.
        std::filesystem::permissions(Phone / "v2/code", std::filesystem::perms::owner_exec);
        Frame::Run(0.05);  // begins to send the report about the game data
        // The report has to be sent before the requests are cleared. Otherwise it could turn up in
        // the list that is compared below.
        Await([] { return !SceneObject::Find("DataReport"); });
        Server.TakeRequests();
        UpdateV2::Retry();
        Await(UpdateV2::Done);
        // Just the question to the server, and no download of the code, which is still on the
        // phone.
        EXPECT_EQ(Server.TakeRequests(), std::vector<std::string>{"/v2/hello"});
        EXPECT_EQ(UpdateV2::RunningCode(), id) << UpdateV2::Report();
        std::filesystem::permissions(Phone / "v2/code", std::filesystem::perms::owner_all);
        Server.Updates.RevokeCode(id);
        UpdateV2::Retry();
        Await(UpdateV2::Done);
        EXPECT_EQ(UpdateV2::RunningCode(), "");
        EXPECT_NE(UpdateV2::Report().find("is revoked in the signed list"), std::string::npos);

        // An older code list does not bring the revoked code back, even if the state file is lost.
        Files::Delete(Phone / "v2/state.json");
        replays = true;
        UpdateV2::Retry();
        Await(UpdateV2::Done);
        EXPECT_EQ(UpdateV2::RunningCode(), "");
        // The signature of the old list is genuine, so its sequence number is what gives it away.
        // The report names this reason, which shows that the list was not refused for another one.
        EXPECT_NE(UpdateV2::Report().find("list NOT USED (list seq"), std::string::npos);

        // The older list does not bring the code back either if somebody copies it to the phone.
        Files::Replace(Phone / "v2/index.json", *FromBase64(list["json"].get<std::string>()));
        // List and signature are replaced together, so that they fit each other and again just the
        // age is wrong.
        Files::Replace(Phone / "v2/index.sig", *FromBase64(list["sig"].get<std::string>()));
        UpdateV2::Retry();
        Await(UpdateV2::Done);
        EXPECT_EQ(UpdateV2::RunningCode(), "");
        EXPECT_NE(UpdateV2::Report().find("kept list NOT USED (list seq"), std::string::npos);
    });
}

// Follows the chapter "Releasing game code" of the library's README, with its functions and its JSON texts.
TEST_F(StartTest, RunsCodeThatIsReleasedOrPackagedAsTheReadmeSays) {
    // First the server delivers the released code, then the app contains the same code itself. The
    // log has to name the right source in both rounds.
    for (const bool isPackaged : {false, true})
        InFreshProcess([&] {
            const Testing::TempFolder desk;
            Files::CreateFolders(desk / "hot");
            // Runs a command in the folder `desk`, and returns what it prints.
            const auto run = [&desk](const std::string& command) {
                // The command runs in bash after the functions of the README are loaded, and its
                // output goes to a file, because std::system returns just the exit status. The
                // script is put in single quotes, so a command must not contain any.
                const std::string script =
                    fmt::format(R"(cd "{}" && . "{}.sh" && {} >printed)", desk.Path, README_RELEASE, command);
                EXPECT_EQ(std::system(fmt::format("bash -c '{}'", script).c_str()), 0) << command;
                return Files::ReadText(desk / "printed");
            };
            Server.Updates.PutKeysIntoSettings();  // for the answers
            Settings::CodeSigningKey.Modulus = run("new_signing_key code.pem");
            Settings::CodeKeySeed = 0;
            std::istringstream pieces(run("new_code_key code.key"));
            // Reads one hexadecimal number after another, and skips the two characters that
            // separate them.
            for (std::uint32_t& piece : Settings::CodeKeyPieces) (pieces >> std::hex >> piece).ignore(2);
            // The command seal writes the file and prints its id, and tee stores the id next to it
            // for the packaged app. Trim removes the line break at the end.
            const std::string id(
                Trim(run("seal \"" TEST_MODULE "\" hot/GameLogic.dll.bytes | tee hot/hot_id")));
            const ByteBuffer file = Files::ReadAll(desk / "hot/GameLogic.dll.bytes");

            json list, answer;
            // The file holds two JSON texts in a row: the example of a list, and that of an
            // answer.
            std::ifstream(README_RELEASE ".json") >> list >> answer;
            answer["code"] = {{"id", id}, {"sha256", ToHex(Sha256(file))}, {"size", file.size()}};
            list["codes"] = {{id, answer["code"]}};
            list["codes"][id]["builds"] = {42};
            Files::Replace(desk / "list.json", list.dump());
            // Signature and answer both use the bytes of the file. Writing the JSON anew for the
            // answer could change them, and the signature would no longer fit.
            answer["index"]["json"] = ToBase64(Files::ReadAll(desk / "list.json"));
            answer["index"]["sig"] = run("sign code.pem list.json");
            Server.ChangeResponses([&](const std::string& path, Demo::DataServer::Response& response) {
                if (path == "/v2/code?p=Android&id=" + id) response = {200, file};
                if (path != "/v2/hello") return;
                const std::string question(response.Body.begin(), response.Body.end());
                // The n has to be that of the request, so it is taken from the answer that the
                // server has prepared.
                answer["n"] = json::parse(question)["n"];
                const std::string text = answer.dump();
                response.Body.assign(text.begin(), text.end());
                response.Headers =
                    fmt::format("X-KQ-Key: {}\r\nX-KQ-Sig: {}\r\n", Server.Updates.AnswerKey.Public().Id,
                                ToBase64(Server.Updates.AnswerKey.Sign(response.Body)));
            });
            // From here on the resources come from the folder, which contains the sealed code.
            // Config and stamp were put in by the fixture and would be lost with Restore, so they
            // are written to files first.
            if (isPackaged) {
                Files::Replace(desk / "config", *Resources::Text("config"));
                Files::Replace(desk / "buildstamp", std::string_view("42"));
                App::ResourceFolder = desk.Path;
                Resources::Restore();
            }
            // Keys made by the README's commands are already in the settings, and Boot must not
            // replace them.
            Boot(false);
            Await(GameRuns);
            EXPECT_EQ(Logged.Count(isPackaged ? "game code: the app's own" : "game code: v2 " + id), 1)
                << Logged;
        });
}

TEST_F(StartTest, TellsTheServerAboutTheAppAndTheDevice) {
    InFreshProcess([this] {
        const std::string older(16, 'b');
        V2Core::DeviceState{
            .DeviceId = std::string(32, 'a'), .CurrentCode = older, .FailedCodes = {"0123456789abcdef"}}
            .Save(Phone / "v2/state.json");
        // The space and the line break do not appear in the request, where data is 01234567.
        Files::Replace(World::DataBundles::LocalHash(), std::string_view(" 01234567\n"));
        const std::string code = Server.Updates.PublishCode(Game, 42);
        Device::System = Device::Kind::Ios;
        App::Version = "1.2";
        Boot();
        Await(GameRuns);
        const auto first = UpdateV2::Answer();
        ASSERT_TRUE(first);
        // The answer is kept byte for byte, with its signature and the id of the key, so it can be
        // checked again later.
        EXPECT_EQ(Files::ReadAll(Phone / "v2/hello.json"), first->Body);
        EXPECT_EQ(Files::ReadAll(Phone / "v2/hello.sig"), first->Sig);
        EXPECT_EQ(Files::ReadText(Phone / "v2/hello.key"), first->KeyId);
        UpdateV2::Retry();
        Await(UpdateV2::Done);

        std::vector<std::string> requests = Server.TakeFullRequests();
        // Drops the requests for game data. What remains is a question, a download, and the
        // question of the retry.
        std::erase_if(requests,
                      [](const std::string& request) { return request.find("/v2/") == request.npos; });
        ASSERT_EQ(requests.size(), 3u);
        const auto hello = [&](std::string_view codes, std::int64_t list, const V2Core::Answer& answer) {
            // The text is compared exactly, including the order of the fields. The n differs from
            // question to question, so it is taken from the answer that returned it.
            const std::string body = fmt::format(
                R"({{"v":1,"p":"iOS","b":42,"vn":"1.2",{},"bad":["0123456789abcdef"],"data":"01234567","dv":"{}",)"
                R"("dev":"{}","n":"{}","ix":{}}})",
                codes, World::DataBundles::Variant(), std::string(32, 'a'), *answer.N, list);
            return fmt::format(
                "POST /v2/hello HTTP/1.1\r\nHost: {}\r\nConnection: close\r\n"
                "Content-Type: application/json\r\nContent-Length: {}\r\n\r\n{}",
                Server.Address(), body.size(), body);
        };
        // At first the phone reports its old code, no earlier one, and 0 as the number of its
        // list, since it has none yet.
        EXPECT_EQ(requests[0], hello(fmt::format(R"("code":"{}","prev":"")", older), 0, *first));
        EXPECT_EQ(requests[1],
                  fmt::format("GET /v2/code?p=iOS&id={} HTTP/1.1\r\nHost: {}\r\nConnection: close\r\n\r\n",
                              code, Server.Address()));
        // After the download, the old code has moved to prev, and ix is the sequence number of the
        // list in the first answer.
        EXPECT_EQ(requests[2], hello(fmt::format(R"("code":"{}","prev":"{}")", code, older), first->IndexSeq,
                                     *UpdateV2::Answer()));
    });
}

// The server waits with each answer until the player has seen what the app is doing.
TEST_F(StartTest, ShowsWhatThePlayerIsWaitingFor) {
    InFreshProcess([this] {
        // The semaphore starts at 0, so a request that calls acquire is held until the test has
        // seen the screen and calls release.
        std::counting_semaphore<> seen(0);
        std::atomic<int> codeRequests = 0;
        Server.ChangeResponses([&](const std::string& path, Demo::DataServer::Response& response) {
            // Code is requested twice: the first answer ends after 1 MiB without waiting, and the
            // request for the rest is held. So the screen stands still at 1 of 4 MB.
            const bool isFirstPart = path.starts_with("/v2/code") && codeRequests++ == 0;
            if (isFirstPart)
                response.CutAt = 1 << 20;
            else if (path.starts_with("/v2") || path.starts_with("/manifest"))
                seen.acquire();
        });
        ByteBuffer code = Game;
        code.resize(4 << 20);
        Server.Updates.PublishCode(code, 42);
        Resources::Put("config", "-nointro -online " + Server.Address());  // with music
        // Load the pictures now. This can take longer than the app waits for the server's answer.
        UI::LoadingScreen::Draw("", 0, "");
        Frame::Run(0.05);
        Boot();
        struct Screen {
            const char *Left, *Right;
            float Progress;
        };
        // Three waits in their order: the question to the server, the rest of the code, and the
        // manifest of the game data. A progress of -1 means that it is unknown.
        for (const Screen& screen : {Screen{"กำลังตรวจสอบเวอร์ชันเกม", "", -1},
                                     {"กำลังอัปเดตเกม", "1.0 / 4.0 MB", 0.25f},
                                     {"กำลังเชื่อมต่อเซิร์ฟเวอร์", "", -1}}) {
            Await([&] {
                const auto canvas = SceneObject::Find("LoadingCanvas");
                if (!canvas) return false;
                const auto labels = canvas->GetAll<Label>();
                const auto bar = SceneObject::Find("Fill")->Get<UiRect>();
                // An unknown progress shows as a part that moves, so its left end gets beyond 0.1
                // at some time. A known one has to end at its value, once the bar has grown that
                // far.
                const bool isBarRight = screen.Progress < 0
                                            ? bar->AnchorMin.X > 0.1f
                                            : std::abs(bar->AnchorMax.X - screen.Progress) < 1e-3f;
                return labels.at(1)->Text == screen.Left && labels.at(2)->Text == screen.Right && isBarRight;
            });
            // Lets exactly one answer go, so the next screen stays until it has been checked.
            seen.release();
        }
        seen.release(100);  // from now on, the server answers immediately
        Await(GameRuns);
        EXPECT_TRUE(SceneObject::Find("BootMusic"));
    });
}

TEST_F(StartTest, StopsWithoutATrustedAnswerUntilARetrySucceeds) {
    InFreshProcess([this] {
        Server.Updates.UsesSpareKey = true;
        // The app contains game code of its own, so the start lacks nothing but a trusted answer.
        Resources::Put("hot/GameLogic.dll", [this] {
            const ByteBuffer file = Server.Updates.EncryptAndSign(Game);
            return std::string(file.begin(), file.end());
        }());
        Server.Updates.PutKeysIntoSettings();
        // With no key for answers in the app, even a genuine one is refused. The keys are put back
        // for the last try.
        const auto keys = std::exchange(Settings::AnswerKeys, {});
        Boot(false);
        AwaitBox("NoServer");
        EXPECT_NE(UpdateV2::GateStop(), "");
        // 2.5 seconds of frames, in which a start that did not stop would send further requests or
        // create DataUnpack.
        for (int i = 0; i < 50; ++i) Frame::Run(0.05);
        // The start does not continue while the screen with the error is shown.
        EXPECT_EQ(Server.TakeRequests(), std::vector<std::string>{"/v2/hello"});
        EXPECT_FALSE(SceneObject::Find("DataUnpack"));
        EXPECT_EQ(Logged.Count("hello answer NOT USED (no key 00000000000000a2 in the app)"), 1) << Logged;
        Press("btn_ghost");
        EXPECT_TRUE(App::IsQuitting.exchange(false));
        EXPECT_TRUE(QuitsOnBackButton());
        Device::System = Device::Kind::Ios;
        EXPECT_FALSE(QuitsOnBackButton());
        // The player sees that the app tries again, even if that fails within the same frame.
        struct SlowFrame : Component {
            // Holds the frame until the check is over. So the retry begins and fails within one
            // frame, which leaves the least time to show the loading screen.
            void LateUpdate() override {
                while (!UpdateV2::Done()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        };
        const auto slow = SceneObject::Create("slow")->Add<SlowFrame>();
        // Not by Press, which runs two frames itself: those are among the ones in which the screen
        // has to be checked.
        SceneObject::Find("btn_primary")->Get<Button>()->Clicked();
        for (int i = 0; i < 6; ++i) {
            Frame::Run(0.05);
            EXPECT_TRUE(SceneObject::Find("LoadingCanvas")) << i;
        }
        Destroy(slow);
        Await(GateScreen::IsShown);
        EXPECT_FALSE(SceneObject::Find("btn_ghost"));  // apps on iPhones do not close themselves
        EXPECT_EQ(Logged.Count("the start check again"), 1);
        EXPECT_FALSE(Files::FolderExists(Phone / "assets"));
        Settings::AnswerKeys = keys;
        Press("btn_primary");
        Await(GameRuns);
        EXPECT_EQ(Logged.Count("game code: the app's own"), 1) << Logged;
    });
}

TEST_F(StartTest, NeverStartsTheGameIfTheAppMustBeUpdated) {
    InFreshProcess([this] {
        Server.Updates.PublishCode(Game, 42);
        // The lowest build allowed is 50, above build 42 of this app.
        Server.Updates.SetAppSection(R"("state":"required","store":"play","min":50)");
        Files::Replace(Phone / "v2", std::string_view("no folder"));  // so the device cannot save files
        Boot();
        AwaitBox("UpdateRequired");
        Press("btn_primary");
        // The store has begun the update, but the box stays, since the old version must not start
        // even then.
        FakeHost::State = "started";
        for (int i = 0; i < 20; ++i) Frame::Run(0.05);
        EXPECT_TRUE(GateScreen::IsShown());
        Press("btn_primary");
        // This state makes the app open the link of the store instead, the third call in the list
        // below.
        FakeHost::State = "none";
        for (int i = 0; i < 20; ++i) Frame::Run(0.05);
        EXPECT_EQ(FakeHost::Calls, "now; now; open store:game; ");
        EXPECT_TRUE(GateScreen::IsShown());
        EXPECT_FALSE(GameRuns());
        EXPECT_FALSE(Files::FolderExists(Phone / "assets"));
    });
}

TEST_F(StartTest, ContinuesWhileTheStoreInstallsARecommendedUpdate) {
    for (const bool isPostponed : {false, true})
        InFreshProcess([&] {
            Server.Updates.SetAppSection(R"("state":"recommended","store":"play")");
            Module::Load(Game);
            Boot();
            Await(GateScreen::IsShown);
            Press("btn_primary");
            EXPECT_EQ(FakeHost::Calls, "later; ");
            // The press alone does not close the box. It takes the news that the update has
            // started, or the other button.
            EXPECT_TRUE(GateScreen::IsShown());
            if (isPostponed)
                Press("btn_ghost");
            else
                FakeHost::State = "started";
            Await(GameRuns);
            EXPECT_FALSE(GateScreen::IsShown());
            // A late failure does not open the store over the running game.
            FakeHost::State = "fail";
            Frame::Run(0.05);
            EXPECT_EQ(FakeHost::Calls, "later; ");
        });
}

TEST_F(StartTest, OpensTheStoreThatTheServerNames) {
    struct Case {
        Device::Kind System;
        const char* Store;
        const char* Calls;
        const char* Missing = "";  // on this phone
    };
    Settings::PlayStorePage = "https://store/game";
    Settings::AppStorePage = "apple:";
    Settings::TestFlightLink = "test:";
    Settings::PackageAddress = "https://packages/";
    // A direct address is opened if it begins with PackageAddress, and otherwise the store's link
    // is used. If one way fails, the next one follows: the update inside the app, then the link,
    // then the page on the web. Missing names the call that fails.
    for (const Case& c :
         {Case{Device::Kind::Android, R"("direct","url":"https://packages/a.apk")",
               "open https://packages/a.apk; "},
          Case{Device::Kind::Android, R"("direct","url":"https://other/a.apk")", "open store:game; "},
          Case{Device::Kind::Android, R"("play")", "now; open store:game; ", "now"},
          Case{Device::Kind::Android, R"("other")", "open store:game; open https://store/game; ", "store:"},
          Case{Device::Kind::Ios, R"("appstore")", "open apple:; "},
          Case{Device::Kind::Ios, R"("testflight")", "open test:; "}})
        InFreshProcess([&] {
            Device::System = c.System;
            FakeHost::Missing = c.Missing;
            // Store goes into the JSON as it is, with its quotes, so a case can add a further
            // field such as url.
            Server.Updates.SetAppSection(fmt::format(R"("state":"required","min":50,"store":{})", c.Store));
            Boot();
            Await(GateScreen::IsShown);
            Press("btn_primary");
            EXPECT_EQ(FakeHost::Calls, c.Calls) << c.Store;
            EXPECT_STREQ(UpdateV2::StoreWord(), UpdateV2::IsIos() ? "App Store" : "Google Play");
        });
}

TEST_F(StartTest, RunsTheAppsOwnCodeIfTheDownloadedCodeFails) {
    // One file is no module at all, the other one loads but has nothing to start. Both pass the
    // check of the download, so the failure comes when they are loaded.
    for (const auto& [code, reason] : {std::pair(ByteBuffer{'n', 'o', 'n', 'e'}, "cannot load the module"),
                                       {Game, "the module has no Velmora.Main.GameMain"}})
        InFreshProcess([&] {
            const std::string id = Server.Updates.PublishCode(code, 42);
            Module::Load(Game);
            // Set after the app's own copy is loaded. Both copies can have the same content, and
            // just the downloaded one is meant to find the variable.
            setenv("TEST_MODULE_IS_EMPTY", "1", 1);
            Boot();
            Await(GameRuns);
            EXPECT_EQ(UpdateV2::RunningCode(), "");
            EXPECT_EQ(Logged.Count(fmt::format("v2: code {} not loaded: {}", id, reason)), 1) << Logged;
            EXPECT_EQ(Module::Loaded().size(), 1u);
        });
}

TEST_F(StartTest, RunsTheAppsOwnCodeOnComputersButKeepsTheDownloadedCode) {
    InFreshProcess([this] {
        Device::System = Device::Kind::Computer;
        const std::string folder = Phone / "check";
        // The option -v2root moves the files of the update check to another folder than v2 on the
        // phone, and the last check of this test looks there.
        Resources::Put("config",
                       fmt::format("-nointro -nobootmusic -online {} -v2root {}", Server.Address(), folder));
        const std::string id = Server.Updates.PublishCode(Game, 42);
        Module::Load(Game);
        setenv("TEST_MODULE_LEAVES_SCENE", "1", 1);
        Boot();
        Await(GameRuns);
        Await([] { return !SceneObject::Find("LoadingCanvas"); });
        EXPECT_EQ(Logged.Count("code " + id + " checked and kept, not loaded"), 1) << Logged;
        EXPECT_TRUE(Files::Exists(V2Core::CodeFile(folder + "/v2/code", id)));
    });
}

TEST_F(StartTest, EndsWithoutABoxIfNoServerIsConfigured) {
    InFreshProcess([this] {
        Resources::Put("config", "-nointro -nobootmusic");
        Module::Load(Game);
        Boot();
        for (int i = 0; i < 20; ++i) Frame::Run(0.05);
        EXPECT_TRUE(UpdateV2::Done());
        // The check ends with a reason to stop, but no box is shown for it, and the game does not
        // start.
        EXPECT_NE(UpdateV2::GateStop(), "");
        EXPECT_FALSE(GateScreen::IsShown() || GameRuns());
    });
}

TEST_F(StartTest, RunsTheAppsOwnCodeIfTheDownloadFails) {
    InFreshProcess([this] {
        const std::string id = Server.Updates.PublishCode(Game, 42);
        std::atomic<bool> isFirst = true;
        Server.ChangeResponses([&isFirst](const std::string& path, Demo::DataServer::Response& response) {
            if (!path.starts_with("/v2/code")) return;
            // The first answer breaks off after 1000 bytes, and the requests after it get an
            // error. So the download cannot be completed by a second try.
            if (isFirst.exchange(false))
                response.CutAt = 1000;
            else
                response.Status = 500;
        });
        Files::CreateFolders(Phone / "assets/code");  // earlier versions of the app kept game code there
        Module::Load(Game);
        Boot();
        Await(GameRuns);
        EXPECT_EQ(UpdateV2::RunningCode(), "");
        // A code that did not arrive completely is not recorded as the current one.
        EXPECT_EQ(V2Core::DeviceState::Load(Phone / "v2/state.json").CurrentCode, "");
        EXPECT_NE(UpdateV2::Report().find(": the app's own code"), std::string::npos) << UpdateV2::Report();
        EXPECT_FALSE(Files::FolderExists(Phone / "assets/code"));
        // The next start only has to download the rest.
        EXPECT_EQ(Files::Size(Phone / ("v2/code/" + id + ".part/GameLogic.dll.bytes")), 1000);
    });
}

// Otherwise, neither the new code nor the game data would fit on the disk.
TEST_F(StartTest, DeletesOldCodeIfTheDiskIsFull) {
    // In the first round the deleted file makes room for the new code. In the second one there is
    // no new code, and the room is for the game data.
    for (const bool hasNewCode : {true, false})
        InFreshProcess([this, hasNewCode] {
            const std::string id = hasNewCode ? Server.Updates.PublishCode(Game, 42) : "";
            const std::string old(16, 'a');
            V2Core::DeviceState{.DeviceId = std::string(32, 'a'), .CurrentCode = old}.Save(Phone /
                                                                                           "v2/state.json");
            const std::string oldFile = V2Core::CodeFile(Phone / "v2/code", old);
            Files::CreateFolders(Files::Parent(oldFile));
            // The old file is 2 MiB larger than the module, so deleting it frees enough space for
            // the new code and the list.
            Files::Replace(oldFile, ByteBuffer(Game.size() + (2 << 20)));
            Module::Load(Game);
            Demo::DiskFaults::SetFreeSpace(100);  // not even enough for the code list
            Boot();
            Await(GameRuns);
            EXPECT_EQ(UpdateV2::RunningCode(), id) << UpdateV2::Report();
        });
}

// The rest of the disk is needed for the game data, and for everything that the game saves.
TEST_F(StartTest, DoesNotFillTheDiskWithCodeThatDoesNotFit) {
    InFreshProcess([this] {
        Server.Updates.PublishCode(Game, 42);
        Module::Load(Game);
        Demo::DiskFaults::SetFreeSpace(static_cast<std::int64_t>(Game.size()));  // the file is a bit larger
        Boot();
        Await(GameRuns);
        EXPECT_EQ(UpdateV2::RunningCode(), "") << UpdateV2::Report();
    });
}

TEST_F(StartTest, DoesNotRunCodeThatWasReplacedAfterTheCheck) {
    InFreshProcess([this] {
        const std::string id = Server.Updates.PublishCode(Game, 42);
        // The box makes the start wait between the check of the file and its loading, which is
        // when the file is replaced.
        Server.Updates.SetAppSection(R"("state":"recommended")");
        Module::Load(Game);
        Boot();
        Await(GateScreen::IsShown);
        ASSERT_EQ(UpdateV2::RunningCode(), id);
        ByteBuffer older = Game;  // signed with the same key
        // One more byte makes it another file, though with a valid signature. Just the hash in the
        // signed list can tell the two apart.
        older.push_back(0);
        Files::Replace(V2Core::CodeFile(Phone / "v2/code", id), Server.Updates.EncryptAndSign(older));
        Press("btn_ghost");
        Await(GameRuns);
        EXPECT_EQ(UpdateV2::RunningCode(), "");
        EXPECT_EQ(Logged.Count("not loaded: the file is not the one the signed list gives (SHA-256)"), 1)
            << Logged;
    });
}

TEST_F(StartTest, KeepsTheLoadingScreenIfNothingCanRun) {
    // In the first round there is no module: none is published, and none is loaded as the app's
    // own. In the second one, the data folder is locked by another client.
    for (const char* reason : {"game code: InvalidOperationException: there is no module",
                               "start: another client is already running with the data in "})
        InFreshProcess([&] {
            std::optional<FolderLock> otherClient;
            if (std::string_view(reason).starts_with("start")) {
                Device::System = Device::Kind::Computer;  // no pack store, which would create folders
                otherClient.emplace(Phone.Path);
            }
            Boot();
            Await([&] { return Logged.Count(reason) == 1; });
            for (int i = 0; i < 20; ++i) Frame::Run(0.05);
            EXPECT_TRUE(SceneObject::Find("LoadingCanvas"));
            // The folder belongs to the other client, so the start must not write into it.
            EXPECT_EQ(Files::FoldersIn(Phone.Path).empty(), otherClient.has_value());
        });
}

TEST_F(StartTest, WaitsForTheDiskAndChangesNothing) {
    using Demo::DiskFaults;
    const std::string id(32, 'a');
    V2Core::DeviceState{.DeviceId = id}.Save(Phone / "v2/state.json");
    // The phone already has both files that the server offers, so the start has no game data to
    // download. A request for a bundle or a pack would mean that a failing disk was taken for an
    // empty one.
    Files::CreateFolders(Phone / "assets");
    Files::Replace(Phone / "assets/cars.txt", ByteBuffer{1});
    {
        // The block ends the store's life before the app opens the same folder.
        World::PackStore packs(Phone / "paks");
        packs.Write("field/kr/1.zvt", ByteBuffer{2});
        packs.Flush();
    }
    struct Case {
        std::function<void()> Fail;
        int WaitMs;  // for how long the loading screen must stay
    };
    // Three faults last 1500 ms, and the loading screen must stay for 1300 of them. The difference
    // leaves room for a frame that is already under way. A disk that can just be read is no reason
    // to wait.
    for (const Case& disk : {Case{[] { DiskFaults::FailLookUps(1500); }, 1300},
                             {[this] { DiskFaults::FailAllButChanges(Phone.Path, 1500); }, 1300},
                             {[this] { DiskFaults::MountLater(Phone.Path, 1500); }, 1300},
                             {[] { DiskFaults::SetReadOnly(true); }, 0}})
        InFreshProcess([&] {
            Module::Load(Game);
            disk.Fail();
            const std::int64_t start = Clock::Milliseconds();
            Boot();
            while (Clock::Milliseconds() - start < disk.WaitMs) {
                Frame::Run(0.05);
                EXPECT_TRUE(SceneObject::Find("LoadingCanvas"));
                EXPECT_FALSE(GameRuns());
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            }
            Await(GameRuns);
            // A new id would mean that the unreadable state file had been replaced by a fresh one.
            EXPECT_EQ(UpdateV2::DeviceId(), id);
            for (const std::string& request : Server.TakeRequests())
                EXPECT_FALSE(request.starts_with("/bundle") || request.starts_with("/paks")) << request;
        });
}

TEST_F(StartTest, SaysThatItWaitsForTheGameData) {
    InFreshProcess([this] {
        constexpr int hour = 3'600'000;  // milliseconds
        // The fault lasts far longer than the test, until the call with 0 ends it. So the screen
        // with the title cannot be missed.
        Demo::DiskFaults::FailAllButChanges(Phone / "paks", hour);
        Module::Load(Game);
        Boot();
        Await([] {
            const auto screen = SceneObject::Find("LoadingCanvas");
            return UpdateV2::Done() && screen &&
                   screen->GetAll<Label>().at(1)->Text == World::DataStart::WaitingTitle;
        });
        Demo::DiskFaults::FailAllButChanges(Phone / "paks", 0);
        Await(GameRuns);
    });
}

TEST_F(StartTest, WaitsWithOneErrorIfItCanNeitherReadNorReplaceFiles) {
    InFreshProcess([this] {
        namespace fs = std::filesystem;
        const std::string id(32, 'a');
        V2Core::DeviceState{.DeviceId = id}.Save(Phone / "v2/state.json");
        Files::CreateFolders(Phone / "paks");
        // The file comes before its folder, since nothing in the folder can be reached once the
        // folder has lost its permissions. For the same reason, they are given back in reverse
        // order.
        const std::vector<std::string> damaged = {Phone / "v2/state.json", Phone / "v2", Phone / "paks"};
        for (const std::string& path : damaged) fs::permissions(path, fs::perms::none);
        Module::Load(Game);
        Boot();
        Await([] { return !Files::LastingError().empty(); });  // after 10 s
        const std::string error = Files::LastingError();
        // The error has to stay the same for at least another second, 100 times 10 ms, while the
        // app keeps trying.
        for (int i = 0; i < 100; ++i) {
            Frame::Run(0.05);
            EXPECT_EQ(Files::LastingError(), error);
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        for (const std::string& path : damaged | std::views::reverse)
            fs::permissions(path, fs::perms::owner_all);
        Await(GameRuns);
        EXPECT_EQ(UpdateV2::DeviceId(), id);
    });
}

TEST_F(StartTest, StopsTheCheckImmediatelyWhenTheAppEnds) {
    InFreshProcess([this] {
        Server.ChangeResponses(
            [](const std::string&, auto&) { std::this_thread::sleep_for(std::chrono::hours(1)); });
        Boot();
        // The request has arrived, so the check is waiting for the answer when it is stopped.
        Await([this] { return !Server.TakeRequests().empty(); });
        const std::int64_t start = Clock::Milliseconds();
        // Destroying the object stands for the end of the app, and must not wait for the open
        // connection.
        Destroy(SceneObject::Find("UpdateV2"));
        Frame::Run(0.1);
        EXPECT_LT(Clock::Milliseconds() - start, 5900);  // it would wait 6 seconds for the answer
    });
}

}  // namespace
}  // namespace Velmora::Boot
