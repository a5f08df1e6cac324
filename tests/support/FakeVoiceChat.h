// A replacement for the voice-chat service. It records each call as a line of text. Asynchronous operations
// end with the error that the test has set for them, immediately or when the test calls Answer.
#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <deque>
#include <map>
#include <optional>
#include <utility>

#include "platform/sound/VoiceChat.h"

namespace Velmora::Testing {

using Platform::Vec3;
using Platform::VoiceChatDone;
using Platform::VoiceChatException;

// Lets a test play the voice-chat service: it sets the public fields beforehand and reads them and
// the recorded lines afterwards. FakeServices hands out its one FakeVoiceChat only while its state
// is Initialized. In the client, an operation with a callback goes through Finish, which records
// it with Call, catches the error that Call throws, and passes that error to the callback now or
// from the queue. Functions that use Call directly, such as MuteInput, let the same error reach
// their caller as an exception.
struct FakeParticipant final : Platform::VoiceChatParticipant {
    std::string ChannelName, Id, Name;
    bool IsMutedLocally = false, IsThisPlayer = false, Speaks = false;

    std::string Channel() const override { return ChannelName; }
    std::string PlayerId() const override { return Id; }
    std::string DisplayName() const override { return Name; }
    bool IsSelf() const override { return IsThisPlayer; }
    bool IsSpeaking() const override { return Speaks; }
    bool IsMuted() const override { return IsMutedLocally; }
    void MuteLocally(bool muted) override { IsMutedLocally = muted; }
};

class FakeVoiceChat final : public Platform::VoiceChatClient {
  public:
    std::vector<std::string> Calls;
    // The errors of calls. The key is the first word of the call, or "channels" or "devices" for these lists.
    std::map<std::string, VoiceChatException, std::less<>> Errors;
    std::vector<Channel> JoinedChannels;
    std::vector<std::string> ChannelsWithSpeech;  // those that the player transmits to
    std::vector<std::string> Microphones{"Microphone"};
    std::string ActiveMicrophone = "Microphone";
    std::string Player;  // the id of the player who is logged in; empty if there is none
    std::shared_ptr<Platform::VoiceChatTokens> Tokens;
    bool IsInputMuted = false, IsOutputMuted = false;
    Event<> InputMuteChanged;
    // This delays only the callbacks. The call is recorded and the fields change at once, so after
    // a slow Login, IsLoggedIn() is already true while its callback still waits.
    bool IsSlow = false;  // whether asynchronous operations only end when Answer is called

    // Ends all operations that have begun, in their order.
    void Answer() {
        while (!_waiting.empty()) {
            // The operation leaves the queue before its callback runs, because the callback may
            // begin another slow operation. That one is added at the end, and this same loop ends
            // it too.
            const auto end = std::move(_waiting.front());
            _waiting.pop_front();
            end();
        }
    }

    void SetTokens(std::shared_ptr<Platform::VoiceChatTokens> tokens) override { Tokens = std::move(tokens); }
    void Initialize(const std::string& logLevel, VoiceChatDone done) override {
        Finish(done, "initialize {}", logLevel);
    }
    void Login(const std::string& player, const std::string& name, VoiceChatDone done) override {
        // A login that is to fail must leave the previous player in place, so the error is looked
        // up here, before Finish reports it.
        if (!Errors.contains("login")) Player = player;
        Finish(done, "login {} {}", player, name);
    }
    void Logout(VoiceChatDone done) override {
        if (!Errors.contains("logout")) Player.clear();
        Finish(done, "logout");
    }
    bool IsLoggedIn() const override { return !Player.empty(); }
    std::string PlayerId() const override { return Player; }

    void JoinGroup(const std::string& channel, VoiceChatDone done) override { Join(channel, "group", done); }
    void JoinPositional(const std::string& channel, const Positional& p, VoiceChatDone done) override {
        Join(channel,
             fmt::format("{} {} {} {}", p.AudibleDistance, p.ConversationalDistance, p.FadeIntensity,
                         p.FadeModel),
             done);
    }
    void Leave(const std::string& channel, VoiceChatDone done) override {
        // Removes every entry with this name. Leaving a channel that was not joined changes
        // nothing and still succeeds, unless the test has set an error.
        if (!Errors.contains("leave"))
            std::erase_if(JoinedChannels, [&](const Channel& joined) { return joined.Name == channel; });
        Finish(done, "leave {}", channel);
    }
    void LeaveAll(VoiceChatDone done) override {
        // The error key is the same as for Leave, since "leave all" also begins with "leave".
        if (!Errors.contains("leave")) JoinedChannels.clear();
        Finish(done, "leave all");
    }
    std::vector<Channel> ActiveChannels() const override {
        // Throws to the caller if there is an error for "channels". Unlike the operations, this
        // query adds nothing to Calls.
        FailIfWanted("channels");
        return JoinedChannels;
    }
    std::vector<std::string> TransmittingChannels() const override { return ChannelsWithSpeech; }

    // Records the mode as its number. ChannelsWithSpeech does not follow from this call; it holds
    // what the test has put there.
    void SetTransmission(Transmission mode, const std::string& channel, VoiceChatDone done) override {
        Finish(done, "transmission {} {}", static_cast<int>(mode), channel);
    }
    // Shares its first word with SetDetection, so an error for "vad" makes both fail.
    void DisableAutomaticDetection(VoiceChatDone done) override { Finish(done, "vad off"); }
    void SetDetection(int hangoverMs, int noiseFloor, int sensitivity, VoiceChatDone done) override {
        Finish(done, "vad {} {} {}", hangoverMs, noiseFloor, sensitivity);
    }
    void Set3DPosition(const std::string& channel, const Vec3& speaker, const Vec3& listener,
                       const Vec3& forward, const Vec3& up, bool mayPan) override {
        // Writes a vector as its three coordinates in parentheses, so that X = 1, Y = 2, Z = 3
        // becomes "(1 2 3)".
        const auto text = [](const Vec3& v) { return fmt::format("({} {} {})", v.X, v.Y, v.Z); };
        Call("3d {} speaker {} listener {} forward {} up {} panning {}", channel, text(speaker),
             text(listener), text(forward), text(up), mayPan);
    }

    void MuteInput(bool muted) override {
        Call("input muted {}", muted);
        // The event is raised only if the value really changes, and after the field has its new
        // value, so handlers can read it. If Call throws for "input", neither happens. That key
        // also covers SetInputVolume.
        if (std::exchange(IsInputMuted, muted) != muted) InputMuteChanged();
    }
    void MuteOutput(bool muted) override {
        Call("output muted {}", muted);
        IsOutputMuted = muted;
    }
    void SetInputVolume(int volume) override { Call("input volume {}", volume); }
    void SetOutputVolume(int volume) override { Call("output volume {}", volume); }
    std::vector<std::string> InputDevices() const override {
        FailIfWanted("devices");
        return Microphones;
    }
    std::string ActiveInputDevice() const override { return ActiveMicrophone; }
    void SelectInputDevice(const std::string& name, VoiceChatDone done) override {
        ActiveMicrophone = name;
        Finish(done, "select {}", name);
    }
    void StartInjection(const std::string& wavPath) override { Call("inject {}", wavPath); }
    void StopInjection() override { Call("inject off"); }

  private:
    // Records a call. Throws if the test has set an error for it.
    template <class... A> void Call(fmt::format_string<A...> format, A&&... arguments) {
        // The line is stored before the error is looked up, so failed calls appear in Calls as
        // well.
        const std::string& call = Calls.emplace_back(fmt::format(format, std::forward<A>(arguments)...));
        // The key is the text before the first space: "join team group" gives "join". Without a
        // space, as in "logout", find returns npos and substr keeps the whole line.
        FailIfWanted(call.substr(0, call.find(' ')));
    }
    void FailIfWanted(const std::string& word) const {
        // Throws a copy and keeps the entry, so every later call with this word fails too until
        // the test removes the error.
        if (const auto error = Errors.find(word); error != Errors.end()) throw error->second;
    }
    // Records an asynchronous call and ends it.
    template <class... A>
    void Finish(const VoiceChatDone& done, fmt::format_string<A...> format, A&&... arguments) {
        // Stays empty if the call succeeds. The callback then gets a null pointer.
        std::optional<VoiceChatException> error;
        try {
            Call(format, std::forward<A>(arguments)...);
        } catch (const VoiceChatException& failure) {
            error = failure;
        }
        // Captures copies, because `done` is a reference and `error` a local variable, and both
        // may be gone when Answer runs this. The callback gets a pointer into the closure, which
        // is valid only during the callback.
        const auto end = [done, error] { done(error ? &*error : nullptr); };
        IsSlow ? _waiting.push_back(end) : end();
    }
    void Join(const std::string& channel, const std::string& kind, const VoiceChatDone& done) {
        // Joining a channel twice gives two entries, since nothing looks for an existing one.
        if (!Errors.contains("join")) JoinedChannels.push_back({channel, {}});
        Finish(done, "join {} {}", channel, kind);
    }

    // Filled by Finish while IsSlow is set, and emptied from the front by Answer. Setting IsSlow
    // back to false does not end what already waits here.
    std::deque<std::function<void()>> _waiting;  // end the operations that have begun
};

class FakeServices final : public Platform::ServicesCore {
  public:
    // Exists from the start, so a test can set errors or slowness before the code under test
    // initializes the services.
    std::shared_ptr<FakeVoiceChat> Client = std::make_shared<FakeVoiceChat>();
    State CurrentState = State::Uninitialized;
    Credentials VoiceChatCredentials;
    std::shared_ptr<Platform::ServicesIdentity> Identity;

    std::string VoiceChatPackage() const override { return "fake.voicechat"; }
    State InitializationState() const override { return CurrentState; }
    void Initialize(const Credentials& voiceChat, VoiceChatDone done) override {
        VoiceChatCredentials = voiceChat;
        // Set before the callback runs, so that the callback can already get the client from
        // VoiceChat(). This initialization always succeeds, and it ignores the client's IsSlow.
        CurrentState = State::Initialized;
        done(nullptr);
    }
    void Register(std::shared_ptr<Platform::ServicesIdentity> identity) override {
        Identity = std::move(identity);
    }
    std::shared_ptr<Platform::VoiceChatClient> VoiceChat() const override {
        return CurrentState == State::Initialized ? Client : nullptr;
    }
};

}  // namespace Velmora::Testing
