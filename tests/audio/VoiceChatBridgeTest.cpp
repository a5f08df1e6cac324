// Tests the voice-chat bridge with a fake service, which records all calls.
#include "audio/voice/VoiceChatBridge.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "base/Text.h"
#include "platform/Frame.h"
#include "platform/core/Thing.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Host.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/FakeVoiceChat.h"
#include "tests/support/Recorded.h"

namespace Velmora::VoiceCore {
namespace {

using Bridge = VoiceChatBridge;
using Platform::VoiceChatException;
using Testing::FakeParticipant;
using Lines = std::vector<std::string>;

// The bridge is used through static calls, so its state would pass from one test to the next. It
// is therefore reset before and after each test, and the services are taken away only after the
// last reset. The tests drive it from two sides: they call the bridge as the game does, and raise
// events or set errors in the fake as the service would.
class VoiceChatBridgeTest : public testing::Test {
  protected:
    VoiceChatBridgeTest() {
        Platform::MainThread::Claim();
        Platform::ServicesCore::Current = _services;
        Bridge::Reset();
    }
    ~VoiceChatBridgeTest() override {
        Bridge::Reset();
        Platform::ServicesCore::Current = nullptr;
    }
    // Brings the bridge to the usual starting point, logged in and in one group channel. The fake
    // answers at once unless it is set to be slow, so no waiting is needed. The calls made on the
    // way are dropped, and a test sees only its own.
    void EnterPartyChannel() {
        Bridge::Start("server", "domain", "issuer");
        Bridge::Login("p1", "One");
        Bridge::JoinGroup("party");
        _chat.Calls.clear();
    }

    // Must stay above _chat, which is a reference into this object and is bound when the members
    // are created.
    std::shared_ptr<Testing::FakeServices> _services = std::make_shared<Testing::FakeServices>();
    Testing::FakeVoiceChat& _chat = *_services->Client;
    Testing::CaughtLog _log;
};

TEST_F(VoiceChatBridgeTest, ReportsErrorsOfTheServiceAndCanTryAgain) {
    // After a reset, volumes and voice detection stand at INT_MIN, which means that they have not
    // been set yet, so even a 0 counts as a change later.
    EXPECT_EQ(
        Bridge::Describe(),
        "state 0 channels [] tx -1 inMuted False outMuted False vol -2147483648/-2147483648 vad -2147483648 "
        "mutes 0 mic 1");
    const VoiceChatException inner("SocketException", "no route");
    // The key is the word for the kind of call that the fake refuses, here the initialization.
    // LastError shows only the outer exception, while the inner ones go to the log.
    _chat.Errors.emplace("initialize",
                         VoiceChatException("AggregateException", "two faults", {inner, inner}, true));
    Bridge::Start("server", "domain", "issuer");
    EXPECT_EQ(Bridge::State(), Bridge::Failed);
    EXPECT_EQ(Bridge::LastError(), "initialize: AggregateException two faults");
    EXPECT_EQ(_log.Last(), "voicechat app: initialize inner: SocketException no route");
    _chat.Errors.clear();
    // A failed start is not final: the same call may be made again, and success also clears the
    // last error.
    Bridge::Start("server", "domain", "issuer");
    EXPECT_EQ(Bridge::State(), Bridge::Ready);
    EXPECT_EQ(Bridge::LastError(), "");

    Bridge::Login("p1", "One");
    EXPECT_EQ(Bridge::State(), Bridge::LoggedIn);
    // A login ends with a muted microphone, so the player has to switch it on himself.
    EXPECT_EQ(_chat.Calls.back(), "input muted true");
    _chat.Errors.emplace("join", VoiceChatException("TimeoutException", "no answer"));
    Bridge::JoinGroup("party");
    EXPECT_EQ(Bridge::LastError(), "join party: TimeoutException no answer");
    // A refused join must not leave the channel in the list.
    EXPECT_EQ(Bridge::Channels(), "");
    // The serial number tells the game logic that there is news. When the recovery fails, the
    // bridge falls back from LoggedIn to Ready, and the number has to grow, or the game would not
    // notice.
    const int before = Bridge::Serial();
    _chat.RecoveryFailed();
    EXPECT_EQ(Bridge::State(), Bridge::Ready);
    EXPECT_GT(Bridge::Serial(), before);
}

// The bridge remembers what the service has accepted and sends a setting again only when it
// differs or when something has happened that makes a repetition necessary.
TEST_F(VoiceChatBridgeTest, PassesOnlyChangedSettingsToTheService) {
    EnterPartyChannel();
    EXPECT_EQ(Bridge::Channels(), "party;");
    // The second round repeats the first one and must add no calls. Joining the party again is
    // dropped in both rounds, and so is the request to speak to a channel that has not been
    // joined. That request must not replace the remembered mode either, or the second round would
    // send the transmission again.
    for (int i = 0; i < 2; ++i) {
        Bridge::JoinGroup("party");
        Bridge::SetTransmit(1, "");
        Bridge::SetTransmit(2, "elsewhere");
        Bridge::SetVolumes(80, -80);
        Bridge::SetVad(-5, 250);
        Bridge::MuteInput(false);
    }
    // Mode 1 of the bridge arrives as 2 at the service. Values outside the limits are cut: the
    // volumes 80 and -80 become 50 and -50, and -5 and 250 for the voice detection become 0 and
    // 100. The automatic detection is switched off before the values are sent.
    EXPECT_EQ(_chat.Calls, (Lines{"transmission 2 ", "input volume 50", "output volume -50", "vad off",
                                  "vad 0 576 100", "input muted false"}));
    Bridge::JoinPositional("road", 50, 5, 1.5f, 2);
    Bridge::SetTransmit(1, "");  // must be repeated, because there is a new channel
    EXPECT_EQ(_chat.Calls.back(), "transmission 2 ");
    // Each device ends with a semicolon, and the active one follows after the equals sign.
    EXPECT_EQ(Bridge::InputDevices(), "Microphone;=Microphone");
    EXPECT_FALSE(Bridge::SelectInput("Phone"));
    EXPECT_TRUE(Bridge::Inject("talk.wav", true));
    Bridge::Logout();
    EXPECT_EQ(_chat.Calls.back(), "logout");
    EXPECT_EQ(Bridge::Channels(), "");
}

// A mute is kept by channel and player, whether or not the player is there. It takes effect at
// once for those present, when someone joins, and again after a recovery.
TEST_F(VoiceChatBridgeTest, MutesPlayersWhoAreInTheChannelAndWhoJoinLater) {
    EnterPartyChannel();
    const auto early = std::make_shared<FakeParticipant>();
    const auto late = std::make_shared<FakeParticipant>();
    early->ChannelName = late->ChannelName = "party";
    early->Id = "p2";
    late->Id = "p3";
    // Tabs and line breaks separate the fields and the rows of the list of participants, so inside
    // a name they have to become spaces.
    early->Name = "Two\tor\nthree";
    _chat.JoinedChannels[0].Participants = {early};
    Bridge::SetLocalMutes("party\tp2\nparty\tp3\n");
    EXPECT_TRUE(early->IsMutedLocally);
    _chat.ParticipantAdded(late);
    EXPECT_TRUE(late->IsMutedLocally);
    early->IsMutedLocally = false;  // the service may forget it while the connection is lost
    _chat.Recovered();
    EXPECT_TRUE(early->IsMutedLocally);
    // The list has only p2, because the other player was announced by an event but not added to
    // the channel of the fake.
    EXPECT_EQ(Bridge::Participants(), "party\tp2\tTwo or three\t0\t0\t1\n");
    // Each call replaces the whole list, so an empty text ends all mutes.
    Bridge::SetLocalMutes("");
    EXPECT_FALSE(early->IsMutedLocally);
}

// A setting may be remembered only after the service has accepted it. Otherwise, the second
// attempt would look unchanged, and the bridge would drop it.
TEST_F(VoiceChatBridgeTest, RepeatsSettingsThatTheServiceHasRefused) {
    EnterPartyChannel();
    const VoiceChatException error("TimeoutException", "no answer");
    // Calls the bridge twice, the first time with an error of the service. Returns what the service got in
    // the second call.
    const auto callsAfterError = [&](const char* word, const auto& call) {
        _chat.Errors.emplace(word, error);
        call();
        _chat.Errors.clear();
        _chat.Calls.clear();
        call();
        return _chat.Calls;
    };
    // The login has muted the microphone, so without this line the next MuteInput(true) would
    // change nothing and would not reach the service.
    Bridge::MuteInput(false);
    EXPECT_EQ(callsAfterError("input", [] { Bridge::MuteInput(true); }), Lines{"input muted true"});
    EXPECT_EQ(callsAfterError("output", [] { Bridge::MuteOutput(true); }), Lines{"output muted true"});
    // INT_MIN leaves the output volume alone, so only the input volume is sent.
    EXPECT_EQ(callsAfterError("input", [] { Bridge::SetVolumes(7, INT_MIN); }), Lines{"input volume 7"});
    EXPECT_EQ(callsAfterError("leave", [] { Bridge::Leave("party"); }), Lines{"leave party"});
    // Logging out is more than one call: the bridge first leaves all channels. Both calls are
    // repeated, although only the logout itself was refused.
    EXPECT_EQ(callsAfterError("logout", [] { Bridge::Logout(); }), (Lines{"leave all", "logout"}));
}

// The list of mutes belongs to the game, not to the connection. It must outlast a failed recovery
// and a new login without being set again.
TEST_F(VoiceChatBridgeTest, MutesPlayersAgainAfterALostConnection) {
    EnterPartyChannel();
    Bridge::SetLocalMutes("party\tp2");
    // Creates a new participant each time, so a mute on it can only come from the bridge.
    const auto joins = [this] {
        const auto participant = std::make_shared<FakeParticipant>();
        participant->ChannelName = "party";
        participant->Id = "p2";
        _chat.ParticipantAdded(participant);
        return participant;
    };
    EXPECT_TRUE(joins()->IsMutedLocally);
    _chat.RecoveryFailed();
    EnterPartyChannel();
    EXPECT_TRUE(joins()->IsMutedLocally);
}

// While the app is in the background, microphone and loudspeaker must be muted at the service,
// whatever the player has chosen. His choice is kept apart from this and applied on the return,
// including changes that he made in the meantime.
TEST_F(VoiceChatBridgeTest, DoesNotLetThePartyHearAPhoneCall) {
    const auto speak = [] { Bridge::MuteInput(false); };
    const auto muteAll = [] {
        Bridge::MuteInput(true);
        Bridge::MuteOutput(true);
    };
    const auto logout = [] { Bridge::Logout(); };
    const auto login = [] { Bridge::Login("p1", "One"); };
    // Replaces the errors of the fake, so that it refuses both muting and unmuting from now on.
    const auto fail = [this] {
        const VoiceChatException error("TimeoutException", "no answer");
        _chat.Errors = {{"input", error}, {"output", error}};
    };
    // Clears the errors first, because the bridge tries the refused settings again when it hears
    // of the recovery.
    const auto recover = [this] {
        _chat.Errors.clear();
        _chat.Recovered();
    };
    // The three lists run in this order: before the app goes to the background, while it is there,
    // and after it has come back.
    struct Case {
        const char* What;
        std::vector<std::function<void()>> Before, InBackground, AfterReturn;
        const char* Devices;  // as the player wants them in the end
    };
    const char* const speaks = "inMuted False outMuted False";
    const char* const listens = "inMuted True outMuted False";
    const char* const hasMutedAll = "inMuted True outMuted True";
    // A new login mutes the microphone again, so the cases that log in a second time end with a
    // player who only listens, although he spoke before. If the service refuses a mute or an
    // unmute, the recovery has to make up for it.
    for (const Case& c : std::initializer_list<Case>{
             {"the player speaks", {speak}, {}, {}, speaks},
             {"the player has muted all", {muteAll}, {}, {}, hasMutedAll},
             {"mutes all in the background", {speak}, {muteAll}, {}, hasMutedAll},
             {"begins to speak in the background", {}, {speak}, {}, speaks},
             {"logs in again in the background", {speak}, {logout, login}, {}, listens},
             {"logs in again after the return", {speak}, {logout}, {login}, listens},
             {"the connection is lost", {speak}, {[this] { _chat.RecoveryFailed(); }, login}, {}, listens},
             {"the service forgets the mute while the connection is lost",
              {speak},
              {[this] {
                  // Clears the flags directly in the fake, without a call of the bridge. The
                  // bridge must not rely on its memory here, but has to mute both again although
                  // the app is still in the background.
                  _chat.IsInputMuted = _chat.IsOutputMuted = false;
                  _chat.Recovered();
              }},
              {},
              speaks},
             {"the service cannot mute", {speak, fail}, {recover}, {}, speaks},
             {"the service cannot restore", {speak}, {fail}, {recover}, speaks}}) {
        SCOPED_TRACE(c.What);
        Bridge::Reset();
        Bridge::MuteOutput(true);  // has no effect before the login
        // The fake lives through all cases, and only the bridge has been reset, so the flags of
        // the case before must go.
        _chat.IsInputMuted = _chat.IsOutputMuted = false;
        EnterPartyChannel();
        for (const auto& action : c.Before) action();
        Platform::App::SetInBackground(true);
        for (const auto& action : c.InBackground) action();
        // Without a login nobody can hear the player, so the flags count only while he is logged
        // in.
        EXPECT_TRUE(!_chat.IsLoggedIn() || (_chat.IsInputMuted && _chat.IsOutputMuted));
        Platform::App::SetInBackground(false);
        for (const auto& action : c.AfterReturn) action();
        EXPECT_EQ(fmt::format("inMuted {} outMuted {}", _chat.IsInputMuted ? "True" : "False",
                              _chat.IsOutputMuted ? "True" : "False"),
                  c.Devices);
        // What the bridge tells the game has to agree with the real state of the service, which
        // was checked just before.
        EXPECT_NE(Bridge::Describe().find(c.Devices), std::string::npos) << Bridge::Describe();
    }
}

// In each case, the party could hear a player who believes that his microphone is muted.
TEST_F(VoiceChatBridgeTest, MutesTheMicrophoneWheneverTheGameShowsItSo) {
    // Opens both devices behind the back of the bridge, as a service that has lost its settings
    // would.
    const auto forget = [this] { _chat.IsInputMuted = _chat.IsOutputMuted = false; };
    const VoiceChatException error("InvalidOperationException", "no");
    // State and Channels are what the bridge must show after the action, while both devices have
    // to be muted in all cases.
    struct Case {
        const char* What;
        std::function<void()> Action;
        int State;
        const char* Channels;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"the service refuses a login, because the earlier one still counts",
              [&] {
                  // The bridge falls back to Ready, but the fake still has the player and his
                  // channel. The refused login must therefore lead to the existing session: logged
                  // in, in the party, and muted.
                  _chat.RecoveryFailed();
                  _chat.Errors = {{"login", error}};
                  Bridge::Login("p1", "One");
              },
              Bridge::LoggedIn, "party;"},
             {"the service refuses the logout",
              [&] {
                  // The service refuses every way out, so the bridge must go on showing the
                  // session. The microphone is muted nevertheless, since the player has asked to
                  // leave.
                  _chat.Errors = {{"leave", error}, {"logout", error}};
                  Bridge::Logout();
              },
              Bridge::LoggedIn, "party;"},
             {"the service has not answered the logout yet",
              [&] {
                  // The bridge already shows Ready without channels while the answer is pending.
                  // The mute cannot wait for that answer, because the service may still transmit
                  // until then.
                  _chat.IsSlow = true;
                  Bridge::Logout();
              },
              Bridge::Ready, ""},
             {"the connection is lost for good, but the service does not know it yet",
              [&] { _chat.RecoveryFailed(); }, Bridge::Ready, ""},
             {"the connection is lost for good, and the service has forgotten the mutes",
              [&] {
                  // The bridge now remembers a mute that the service has lost. If it only compared
                  // the new wish with its memory, it would send nothing and leave the microphone
                  // open.
                  Bridge::MuteInput(true);
                  forget();
                  _chat.RecoveryFailed();
              },
              Bridge::Ready, ""},
             {"the service forgets the mutes while the connection is lost",
              [&] {
                  Bridge::MuteInput(true);
                  forget();
                  _chat.Recovered();
              },
              Bridge::LoggedIn, "party;"},
             {"the service forgets the mutes during a phone call",
              [&] {
                  // The return from the background ends one mute, but the player has his own one
                  // as well, and that has to be sent again.
                  Bridge::MuteInput(true);
                  Platform::App::SetInBackground(true);
                  forget();
                  Platform::App::SetInBackground(false);
              },
              Bridge::LoggedIn, "party;"},
             {"the service forgets the mutes at a new login",
              [&] {
                  // The new login must send the mutes even though they were in force before the
                  // logout. No channel is joined afterwards, so the list is empty.
                  Bridge::Logout();
                  forget();
                  Bridge::Login("p1", "One");
              },
              Bridge::LoggedIn, ""},
             {"the service cannot mute immediately after the login",
              [&] {
                  Bridge::Logout();
                  forget();
                  // The mute after the login fails here. Joining a channel is the last chance to
                  // repeat it before others can hear the player.
                  _chat.Errors = {{"input", error}};
                  Bridge::Login("p1", "One");
                  _chat.Errors.clear();
                  Bridge::JoinGroup("party");
                  _chat.ChannelJoined("party");
              },
              Bridge::LoggedIn, "party;"},
             {"a handler of the service ends the mute while it begins",
              [&] {
                  // The handler calls the bridge back while the first mute is still under way, and
                  // opens the microphone again. The bridge must end up knowing that it is open, or
                  // it would drop the second mute as unchanged. The handler is removed before
                  // that, so that it cannot undo the second mute too.
                  const int handler = _chat.InputMuteChanged.Add([&] { Bridge::MuteInput(false); });
                  Bridge::MuteInput(true);
                  _chat.InputMuteChanged.Remove(handler);
                  Bridge::MuteInput(true);
              },
              Bridge::LoggedIn, "party;"}}) {
        SCOPED_TRACE(c.What);
        // A case may leave errors, a slow service or joined channels behind, so the fake is put
        // back together with the bridge.
        Bridge::Reset();
        _chat.Errors.clear();
        _chat.IsSlow = false;
        _chat.JoinedChannels.clear();
        EnterPartyChannel();
        Bridge::MuteOutput(true);
        Bridge::MuteInput(false);
        // If the microphone were muted already, the checks after the action would prove nothing.
        ASSERT_FALSE(_chat.IsInputMuted);
        c.Action();
        EXPECT_TRUE(_chat.IsInputMuted);
        EXPECT_TRUE(_chat.IsOutputMuted);
        EXPECT_EQ(Bridge::State(), c.State);
        EXPECT_EQ(Bridge::Channels(), c.Channels);
    }
}

// Logins and logouts can overlap, because the service answers later. The last wish of the player
// has to win, and a refusal must not shut him out.
TEST_F(VoiceChatBridgeTest, CanLogInAgainAfterALogoutDuringTheLogin) {
    Bridge::Start("server", "domain", "issuer");
    _chat.IsSlow = true;
    Bridge::Login("p1", "One");
    Bridge::Logout();
    // Delivers the answers to both calls. The late success of the login must not bring the player
    // back after his logout.
    _chat.Answer();
    EXPECT_EQ(Bridge::State(), Bridge::Ready);
    Bridge::Login("p1", "One");
    _chat.Answer();
    EXPECT_EQ(Bridge::State(), Bridge::LoggedIn);

    // This time, the service has answered the logout first, so the player is logged in when he tries again.
    Bridge::Logout();
    _chat.Answer();
    // The service has the player, yet refuses to log him in. The bridge has to accept this as a
    // login instead of reporting a failure.
    _chat.Player = "p1";
    _chat.Errors = {{"login", VoiceChatException("InvalidOperationException", "already logged in")}};
    Bridge::Login("p1", "One");
    _chat.Answer();
    EXPECT_EQ(Bridge::State(), Bridge::LoggedIn);
}

// The service asks for a token, the game logic fetches the request by polling, and the answer goes
// back under the number of the request. Each request gets exactly one answer: a token, a refusal,
// or an error when the time is over.
TEST_F(VoiceChatBridgeTest, GetsTokensFromTheGameLogicOrFailsAfter20Seconds) {
    EnterPartyChannel();
    std::vector<std::pair<std::string, std::string>> answers;
    // Asks as the service would, and notes the token and the error of each answer in the order of
    // their arrival.
    const auto requestToken = [&] {
        _chat.Tokens->Get(
            {.Action = "join", .Channel = "party", .FromUser = "p1"},
            [&](const std::string& token, const std::string& error) { answers.emplace_back(token, error); });
    };
    EXPECT_EQ(Bridge::NextTokenAsk(), "");
    for (int i = 0; i < 3; ++i) requestToken();
    // Tabs separate the number, the action, the user, the channel and one more field, which is
    // empty here. Each call hands out one request, so the other two still wait.
    EXPECT_EQ(Bridge::NextTokenAsk(), "1\tjoin\tp1\tparty\t");
    Bridge::GiveToken(1, "secret");
    // Number 1 has been answered, and number 2 has not been handed out yet, so neither this answer
    // nor the next may have an effect.
    Bridge::GiveToken(1, "answered before");
    Bridge::GiveToken(2, "not asked for yet");
    Bridge::NextTokenAsk();
    // An empty token means that the game server refuses.
    Bridge::GiveToken(2, "");
    Bridge::NextTokenAsk();
    // The third request has been handed out but gets no answer. After 19 s it still waits, so
    // there are two answers. With 2 s more, 21 s have passed, which is beyond the limit, and the
    // bridge answers with an error itself.
    Platform::Frame::Run(19);
    EXPECT_EQ(Bridge::NextTokenAsk(), "");
    EXPECT_EQ(answers.size(), 2u);
    Platform::Frame::Run(2);
    EXPECT_EQ(Bridge::NextTokenAsk(), "");
    EXPECT_EQ(answers, (decltype(answers){{"secret", ""},
                                          {"", "voicechat app: the game server refused the token"},
                                          {"", "voicechat app: no token from the game server"}}));
}

TEST_F(VoiceChatBridgeTest, KnowsThePhone) {
    EXPECT_EQ(Bridge::ApiVersion(), 1);
    EXPECT_EQ(Bridge::PackageInfo(), "fake.voicechat (app 1.0, Linux)");
    EnterPartyChannel();
    // The kind of device is shared by all tests, so it is set back after the check. On Android, a
    // file cannot be played into the channel.
    Platform::Device::System = Platform::Device::Kind::Android;
    EXPECT_FALSE(Bridge::Inject("talk.wav", true));
    Platform::Device::System = Platform::Device::Kind::Computer;

    // Register sets an identity only if the app has no package for signing in. In the first call
    // it must leave the place empty.
    Platform::App::HasSignInPackage = true;
    NoPlatformAuth::Register();
    EXPECT_FALSE(_services->Identity);
    Platform::App::HasSignInPackage = false;
    NoPlatformAuth::Register();
    ASSERT_TRUE(_services->Identity);
    // One check for all three: it fails as soon as one of them has a value.
    EXPECT_FALSE(_services->Identity->PlayerId() || _services->Identity->AccessToken() ||
                 _services->Identity->EnvironmentId());
}

// A phone on which the player has not allowed the use of the microphone yet.
struct PhoneWithMicrophone final : Platform::Host {
    bool MayRecord() override { return IsAllowed; }
    // Keeps the answer instead of calling it, so that the test decides when and how the player
    // replies.
    void AskToRecord(std::function<void(Platform::Permission)> answer) override {
        Answer = std::move(answer);
    }
    // Both are static, because the host takes over the object, and the test has no pointer to it.
    static inline bool IsAllowed;
    static inline std::function<void(Platform::Permission)> Answer;
};

// A recorded evening of voice chat. For each step, the text contains what the service is told, what is
// logged, and what the game logic can read afterwards, as far as that has changed.
class VoiceEveningTest : public VoiceChatBridgeTest {
  protected:
    VoiceEveningTest() {
        PhoneWithMicrophone::IsAllowed = false;
        Platform::Host::Set(std::make_unique<PhoneWithMicrophone>());
    }
    // Puts a plain host back, since the host is shared by all tests.
    ~VoiceEveningTest() override { Platform::Host::Set(std::make_unique<Platform::Host>()); }

    // Runs one step and writes down its effects in a fixed order: news, calls, log, and then the
    // state if it has changed. Old log lines are dropped before the action. Old calls are not, so
    // those made between two steps appear in the next one.
    void Do(const std::string& what, const std::function<void()>& action) {
        const int serial = Bridge::Serial();
        _log.Take();
        action();
        Text += what + (Bridge::Serial() == serial ? "\n" : " (with news)\n");
        for (const std::string& call : std::exchange(_chat.Calls, {}))
            Text += fmt::format("    service: {}\n", Trim(call));
        for (const std::string& line : _log.Take()) Text += "    log: " + line + "\n";
        AddIfChanged(_lastSummary, Bridge::Describe());
        AddIfChanged(_lastParticipants, Bridge::Participants());
    }
    // Does something while the service is slow, and then lets it answer.
    void DoSlowly(const std::string& what, const std::function<void()>& action) {
        _chat.IsSlow = true;
        Do(what, action);
        // A step of its own, so that the text shows separately what happens at once and what only
        // the answer brings.
        Do("the service answers", [this] { _chat.Answer(); });
        _chat.IsSlow = false;
    }
    // Needs a joined channel, as it uses the first one. The player is in the list before the event
    // is raised, so the bridge finds him if it reads the list on the event.
    std::shared_ptr<FakeParticipant> Join(const std::string& id, const std::string& name) {
        const auto player = std::make_shared<FakeParticipant>();
        player->ChannelName = _chat.JoinedChannels.at(0).Name;
        player->Id = id;
        player->Name = name;
        player->IsThisPlayer = id == _chat.Player;
        _chat.JoinedChannels[0].Participants.push_back(player);
        Do(name + " joins", [&] { _chat.ParticipantAdded(player); });
        return player;
    }

    std::string Text;

  private:
    // The text is stored before the tabs are replaced, because the next one arrives with tabs
    // again and would otherwise differ from it each time. If a text becomes empty, this is
    // remembered, but adds no line.
    void AddIfChanged(std::string& last, std::string now) {
        if (last == now) return;
        last = now;
        std::ranges::replace(now, '\t', '|');
        for (const std::string_view line : Split(now, '\n'))
            if (!line.empty()) Text += fmt::format("    {}\n", line);
    }
    std::string _lastSummary, _lastParticipants;
};

// One long session, in which each step starts from the state that the last one has left. Moving or
// removing a step can therefore change the recorded text of the later ones.
TEST_F(VoiceEveningTest, IsAsRecorded) {
    Platform::ServicesCore::Current = nullptr;
    Do("without the services", [] { Bridge::Start("a", "b", "c"); });
    Platform::ServicesCore::Current = _services;
    // None of these calls has a started service behind it yet, so the text shows how the bridge
    // answers calls that come too early.
    Do("before the start", [] {
        Bridge::Login("p1", "One");
        Bridge::Logout();
        Bridge::JoinGroup("party");
        Bridge::SelectInput("Headset");
        Bridge::InputDevices();
    });
    DoSlowly("start", [] { Bridge::Start("voice.example", "city", "game"); });
    const auto& key = _services->VoiceChatCredentials;
    Text +=
        fmt::format("    credentials: '{}' '{}' '{}' '{}'\n", key.Server, key.Domain, key.Issuer, key.Key);
    DoSlowly("login", [] { Bridge::Login("p1", "One"); });

    // ---- The microphone and the loudspeaker
    using enum Platform::Permission;
    // The second question comes while the first one is still open.
    Do("may I use the microphone?", [] {
        Bridge::AskMic();
        Bridge::AskMic();
    });
    Do("no", [] { PhoneWithMicrophone::Answer(Denied); });
    Do("never again", [] {
        Bridge::AskMic();
        PhoneWithMicrophone::Answer(DeniedPermanently);
    });
    // Changes only the phone and calls nothing in the bridge, as a player would who leaves the app
    // for the settings.
    Do("the player allows it in the settings of the phone", [] { PhoneWithMicrophone::IsAllowed = true; });
    _chat.Microphones = {"Phone", "Headset"};
    // With no active microphone, the list ends with a minus sign after the equals sign.
    _chat.ActiveMicrophone = "";
    Do("chooses the headset", [] {
        EXPECT_EQ(Bridge::InputDevices(), "Phone;Headset;=-");
        EXPECT_TRUE(Bridge::SelectInput("Headset"));
        EXPECT_FALSE(Bridge::SelectInput("Radio"));
    });
    // The second round has the same values, so the text also shows which of them reach the service
    // again.
    for (int i = 0; i < 2; ++i)
        Do("sets volumes", [] {
            Bridge::MuteInput(false);
            Bridge::MuteOutput(true);
            Bridge::SetVolumes(10, -20);
            Bridge::SetVad(300, 40);
        });

    // ---- Channels and other players
    DoSlowly("joins the party", [] {
        Bridge::JoinGroup("party");
        Bridge::JoinGroup("party");
        Bridge::JoinGroup("");
    });
    Join("p1", "One");
    const auto friendly = Join("p2", "Two");
    // The list names a player who has not joined yet, and the player himself.
    Do("mutes a stranger", [] { Bridge::SetLocalMutes("party\tp3\nparty\tp1"); });
    const auto stranger = Join("p3", "Three");
    // Both speak, but only one of them raises the event.
    Do("the others speak", [&] {
        friendly->Speaks = stranger->Speaks = true;
        friendly->SpeechDetected();
    });
    Do("mutes the friend instead", [] { Bridge::SetLocalMutes("party\tp2\n"); });
    Do("a friend is muted by the service", [&] { friendly->MuteChanged(); });
    Do("the stranger leaves", [&] {
        // The stranger joined last, so he is the last in the list. He is gone from it before the
        // event is raised.
        _chat.JoinedChannels[0].Participants.pop_back();
        _chat.ParticipantRemoved(stranger);
    });
    Do("hears people on the road", [] { Bridge::JoinPositional("road", 50, 5, 1.5f, 2); });
    Do("speaks to the party", [] { Bridge::SetTransmit(2, "party"); });
    // The modes are 0 for nobody, 1 for all channels and 2 for the named one.
    Do("speaks to nobody", [] { Bridge::SetTransmit(0, ""); });
    _chat.ChannelsWithSpeech = {"party", "road"};
    Do("speaks to all", [] { Bridge::SetTransmit(1, ""); });
    // The second position is for a channel that has not been joined.
    Do("drives", [] {
        Bridge::Set3D("road", 1, 2, 3, 4, 5, 6, 7, 8, 9);
        Bridge::Set3D("elsewhere", 1, 2, 3, 4, 5, 6, 7, 8, 9);
    });
    Do("plays a file", [] { EXPECT_TRUE(Bridge::Inject("talk.wav", true)); });
    Do("stops it", [] { EXPECT_TRUE(Bridge::Inject("talk.wav", false)); });

    // ---- Events of the service
    Do("is moved to another channel", [this] {
        _chat.ChannelLeft("road");
        _chat.ChannelJoined("tunnel");
    });
    friendly->IsMutedLocally = false;  // the service forgets this while the connection is lost
    Do("the connection is lost", [this] { _chat.Recovering(); });
    Do("the connection is back", [this] { _chat.Recovered(); });

    // ---- Errors
    const VoiceChatException error("TimeoutException", "no answer");
    // From here on, the fake refuses these kinds of calls until the errors are replaced or
    // cleared. The checks in the next steps expect empty or false results instead of exceptions.
    for (const char* word : {"login", "logout", "join", "leave", "transmission", "vad", "3d", "input",
                             "output", "select", "inject", "devices"})
        _chat.Errors.emplace(word, error);
    Do("the service fails: channels", [] {
        Bridge::JoinGroup("guild");
        Bridge::Leave("party");
        Bridge::SetTransmit(0, "");
        Bridge::Set3D("tunnel", 1, 2, 3, 4, 5, 6, 7, 8, 9);
    });
    Do("the service fails: devices", [] {
        Bridge::MuteInput(true);
        Bridge::MuteOutput(false);
        Bridge::SetVolumes(1, 2);
        Bridge::SetVad(3, 4);
        EXPECT_EQ(Bridge::InputDevices(), "");
        EXPECT_FALSE(Bridge::SelectInput("Phone"));
        EXPECT_FALSE(Bridge::Inject("talk.wav", true));
    });
    DoSlowly("the service fails: logout", [] { Bridge::Logout(); });
    // Replaces all errors by a single one, so that now only reading the channels fails.
    _chat.Errors = {{"channels", error}};
    Do("the service fails: players", [] {
        Bridge::SetLocalMutes("");
        EXPECT_EQ(Bridge::Participants(), "");
    });
    _chat.Errors.clear();
    DoSlowly("leaves", [] {
        Bridge::Leave("party");
        Bridge::Logout();
    });
    _chat.Errors.emplace("login", error);
    Do("the service refuses the next login", [] { Bridge::Login("p1", "One"); });

    _chat.Errors.clear();
    const auto loginAndJoin = [] {
        Bridge::Login("p1", "One");
        Bridge::JoinGroup("party");
    };
    Do("logs in again", loginAndJoin);
    Do("the service logs the player out", [this] {
        // The fake forgets the player and his channels before it raises the event, so that the
        // bridge finds a consistent state when it reacts.
        _chat.Player.clear();
        _chat.JoinedChannels.clear();
        _chat.LoggedOut();
    });
    Do("logs in again", loginAndJoin);
    Do("the connection is lost for good", [this] { _chat.RecoveryFailed(); });
    _chat.IsSlow = true;
    // Called outside of a step, so its calls to the service appear in the next one. Clearing the
    // player afterwards makes the login end without one.
    Bridge::Login("p1", "One");
    _chat.Player.clear();
    Do("a login ends without a player", [this] { _chat.Answer(); });
    _chat.IsSlow = false;

    // Resets only the bridge. The services keep running, so the next start meets services that it
    // has not started itself.
    Bridge::Reset();
    Do("another part of the app has started the services", [] { Bridge::Start("a", "b", "c"); });
    EXPECT_TRUE(Testing::IsAsRecorded("audio/VoiceChat.txt", Text));
}

}  // namespace
}  // namespace Velmora::VoiceCore
