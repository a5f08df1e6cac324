// Tests the voice-chat bridge with a fake service, which records all calls.
#include "audio/voice/VoiceChatBridge.h"

#include <gtest/gtest.h>

#include <climits>

#include "platform/Frame.h"
#include "platform/core/Thing.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/FakeVoiceChat.h"

namespace Velmora::VoiceCore {
namespace {

using Bridge = VoiceChatBridge;
using Platform::VoiceChatException;
using Testing::FakeParticipant;
using Lines = std::vector<std::string>;

class VoiceChatBridgeTest : public testing::Test {
  protected:
    VoiceChatBridgeTest() {
        Platform::MainThread::Claim();
        Platform::ServicesCore::Current = _services;
        Bridge::Reset();
    }
    ~VoiceChatBridgeTest() override { Platform::ServicesCore::Current = nullptr; }
    void EnterPartyChannel() {
        Bridge::Start("server", "domain", "issuer");
        Bridge::Login("p1", "One");
        Bridge::JoinGroup("party");
        _chat.Calls.clear();
    }

    std::shared_ptr<Testing::FakeServices> _services = std::make_shared<Testing::FakeServices>();
    Testing::FakeVoiceChat& _chat = *_services->Client;
    const Testing::CaughtLog _log;
};

TEST_F(VoiceChatBridgeTest, ReportsErrorsOfTheServiceAndCanTryAgain) {
    EXPECT_EQ(
        Bridge::Describe(),
        "state 0 channels [] tx -1 inMuted False outMuted False vol -2147483648/-2147483648 vad -2147483648 "
        "mutes 0 mic 1");
    const VoiceChatException inner("SocketException", "no route");
    _chat.Errors.emplace("initialize",
                         VoiceChatException("AggregateException", "two faults", {inner, inner}, true));
    Bridge::Start("server", "domain", "issuer");
    EXPECT_EQ(Bridge::State(), Bridge::Failed);
    EXPECT_EQ(Bridge::LastError(), "initialize: AggregateException two faults");
    EXPECT_EQ(_log.Last(), "voicechat app: initialize inner: SocketException no route");
    _chat.Errors.clear();
    Bridge::Start("server", "domain", "issuer");
    EXPECT_EQ(Bridge::State(), Bridge::Ready);
    EXPECT_EQ(Bridge::LastError(), "");

    Bridge::Login("p1", "One");
    EXPECT_EQ(Bridge::State(), Bridge::LoggedIn);
    EXPECT_EQ(_chat.Calls.back(), "input muted true");
    _chat.Errors.emplace("join", VoiceChatException("TimeoutException", "no answer"));
    Bridge::JoinGroup("party");
    EXPECT_EQ(Bridge::LastError(), "join party: TimeoutException no answer");
    EXPECT_EQ(Bridge::Channels(), "");
    const int before = Bridge::Serial();
    _chat.RecoveryFailed();
    EXPECT_EQ(Bridge::State(), Bridge::Ready);
    EXPECT_GT(Bridge::Serial(), before);
}

TEST_F(VoiceChatBridgeTest, PassesOnlyChangedSettingsToTheService) {
    EnterPartyChannel();
    EXPECT_EQ(Bridge::Channels(), "party;");
    for (int i = 0; i < 2; ++i) {
        Bridge::JoinGroup("party");
        Bridge::SetTransmit(1, "");
        Bridge::SetTransmit(2, "elsewhere");
        Bridge::SetVolumes(80, -80);
        Bridge::SetVad(-5, 250);
        Bridge::MuteInput(false);
    }
    EXPECT_EQ(_chat.Calls, (Lines{"transmission 2 ", "input volume 50", "output volume -50", "vad off",
                                  "vad 0 576 100", "input muted false"}));
    Bridge::JoinPositional("road", 50, 5, 1.5f, 2);
    Bridge::SetTransmit(1, "");  // must be repeated, because there is a new channel
    EXPECT_EQ(_chat.Calls.back(), "transmission 2 ");
    EXPECT_EQ(Bridge::InputDevices(), "Microphone;=Microphone");
    EXPECT_FALSE(Bridge::SelectInput("Phone"));
    EXPECT_TRUE(Bridge::Inject("talk.wav", true));
    Bridge::Logout();
    EXPECT_EQ(_chat.Calls.back(), "logout");
    EXPECT_EQ(Bridge::Channels(), "");
}

TEST_F(VoiceChatBridgeTest, MutesPlayersWhoAreInTheChannelAndWhoJoinLater) {
    EnterPartyChannel();
    const auto early = std::make_shared<FakeParticipant>();
    const auto late = std::make_shared<FakeParticipant>();
    early->ChannelName = late->ChannelName = "party";
    early->Id = "p2";
    late->Id = "p3";
    early->Name = "Two\tor\nthree";
    _chat.JoinedChannels[0].Participants = {early};
    Bridge::SetLocalMutes("party\tp2\nparty\tp3\n");
    EXPECT_TRUE(early->IsMutedLocally);
    _chat.ParticipantAdded(late);
    EXPECT_TRUE(late->IsMutedLocally);
    early->IsMutedLocally = false;  // the service may forget it while the connection is lost
    _chat.Recovered();
    EXPECT_TRUE(early->IsMutedLocally);
    EXPECT_EQ(Bridge::Participants(), "party\tp2\tTwo or three\t0\t0\t1\n");
    Bridge::SetLocalMutes("");
    EXPECT_FALSE(early->IsMutedLocally);
}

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
    Bridge::MuteInput(false);
    EXPECT_EQ(callsAfterError("input", [] { Bridge::MuteInput(true); }), Lines{"input muted true"});
    EXPECT_EQ(callsAfterError("output", [] { Bridge::MuteOutput(true); }), Lines{"output muted true"});
    EXPECT_EQ(callsAfterError("input", [] { Bridge::SetVolumes(7, INT_MIN); }), Lines{"input volume 7"});
    EXPECT_EQ(callsAfterError("leave", [] { Bridge::Leave("party"); }), Lines{"leave party"});
    EXPECT_EQ(callsAfterError("logout", [] { Bridge::Logout(); }), (Lines{"leave all", "logout"}));
}

TEST_F(VoiceChatBridgeTest, MutesPlayersAgainAfterALostConnection) {
    EnterPartyChannel();
    Bridge::SetLocalMutes("party\tp2");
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

TEST_F(VoiceChatBridgeTest, GetsTokensFromTheGameLogicOrFailsAfter20Seconds) {
    EnterPartyChannel();
    std::vector<std::pair<std::string, std::string>> answers;
    const auto requestToken = [&] {
        _chat.Tokens->Get(
            {.Action = "join", .Channel = "party", .FromUser = "p1"},
            [&](const std::string& token, const std::string& error) { answers.emplace_back(token, error); });
    };
    EXPECT_EQ(Bridge::NextTokenAsk(), "");
    for (int i = 0; i < 3; ++i) requestToken();
    EXPECT_EQ(Bridge::NextTokenAsk(), "1\tjoin\tp1\tparty\t");
    Bridge::GiveToken(1, "secret");
    Bridge::GiveToken(1, "answered before");
    Bridge::GiveToken(2, "not asked for yet");
    Bridge::NextTokenAsk();
    Bridge::GiveToken(2, "");
    Bridge::NextTokenAsk();
    Platform::Frame::Run(21);
    EXPECT_EQ(Bridge::NextTokenAsk(), "");
    EXPECT_EQ(answers, (decltype(answers){{"secret", ""},
                                          {"", "voicechat app: the game server refused the token"},
                                          {"", "voicechat app: no token from the game server"}}));
}

}  // namespace
}  // namespace Velmora::VoiceCore
