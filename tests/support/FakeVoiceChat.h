// A voice-chat service without a service: notes each call as a line of text, and ends at once what takes
// time, with the error that the test has put there.
#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <optional>

#include "platform/sound/VoiceChat.h"

namespace Velmora::Testing {

using Platform::Vec3;
using Platform::VoiceChatDone;
using Platform::VoiceChatException;

struct FakeParticipant final : Platform::VoiceChatParticipant {
    std::string In, Id, Shown;
    bool Self = false, Speaks = false, Muted = false;

    std::string Channel() const override { return In; }
    std::string PlayerId() const override { return Id; }
    std::string DisplayName() const override { return Shown; }
    bool IsSelf() const override { return Self; }
    bool IsSpeaking() const override { return Speaks; }
    bool IsMuted() const override { return Muted; }
    void MuteLocally(bool muted) override { Muted = muted; }
};

class FakeVoiceChat final : public Platform::VoiceChatClient {
  public:
    std::vector<std::string> Calls;
    std::map<std::string, VoiceChatException, std::less<>> Errors;  // by the call's first word
    std::vector<Channel> Active;
    std::vector<std::string> Devices{"Microphone"};
    std::string Device = "Microphone", Player;
    std::shared_ptr<Platform::VoiceChatTokens> Tokens;

    void SetTokens(std::shared_ptr<Platform::VoiceChatTokens> tokens) override { Tokens = std::move(tokens); }
    void Initialize(const std::string& level, VoiceChatDone done) override {
        End(done, "initialize {}", level);
    }
    void Login(const std::string& player, const std::string& shown, VoiceChatDone done) override {
        if (!Errors.contains("login")) Player = player;
        End(done, "login {} {}", player, shown);
    }
    void Logout(VoiceChatDone done) override {
        if (!Errors.contains("logout")) Player.clear();
        End(done, "logout");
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
        if (!Errors.contains("leave"))
            std::erase_if(Active, [&](const Channel& active) { return active.Name == channel; });
        End(done, "leave {}", channel);
    }
    void LeaveAll(VoiceChatDone done) override {
        if (!Errors.contains("leave")) Active.clear();
        End(done, "leave all");
    }
    std::vector<Channel> ActiveChannels() const override { return Active; }
    std::vector<std::string> TransmittingChannels() const override { return {}; }

    void SetTransmission(Transmission mode, const std::string& channel, VoiceChatDone done) override {
        End(done, "transmission {} {}", static_cast<int>(mode), channel);
    }
    void DisableAutomaticDetection(VoiceChatDone done) override { End(done, "vad off"); }
    void SetDetection(int hangoverMs, int noiseFloor, int sensitivity, VoiceChatDone done) override {
        End(done, "vad {} {} {}", hangoverMs, noiseFloor, sensitivity);
    }
    void Set3DPosition(const std::string& channel, const Vec3& speaker, const Vec3&, const Vec3&, const Vec3&,
                       bool) override {
        Call("3d {} {} {} {}", channel, speaker.X, speaker.Y, speaker.Z);
    }

    void MuteInput(bool muted) override { Call("input muted {}", muted); }
    void MuteOutput(bool muted) override { Call("output muted {}", muted); }
    void SetInputVolume(int volume) override { Call("input volume {}", volume); }
    void SetOutputVolume(int volume) override { Call("output volume {}", volume); }
    std::vector<std::string> InputDevices() const override { return Devices; }
    std::string ActiveInputDevice() const override { return Device; }
    void SelectInputDevice(const std::string& name, VoiceChatDone done) override {
        Device = name;
        End(done, "select {}", name);
    }
    void StartInjection(const std::string& wavPath) override { Call("inject {}", wavPath); }
    void StopInjection() override { Call("inject off"); }

  private:
    // Throws the error that stands for the call.
    template <class... A> void Call(fmt::format_string<A...> format, A&&... arguments) {
        const std::string& call = Calls.emplace_back(fmt::format(format, std::forward<A>(arguments)...));
        if (const auto error = Errors.find(call.substr(0, call.find(' '))); error != Errors.end())
            throw error->second;
    }
    template <class... A>
    void End(const VoiceChatDone& done, fmt::format_string<A...> format, A&&... arguments) {
        std::optional<VoiceChatException> error;
        try {
            Call(format, std::forward<A>(arguments)...);
        } catch (const VoiceChatException& failure) {
            error = failure;
        }
        done(error ? &*error : nullptr);
    }
    void Join(const std::string& channel, const std::string& kind, const VoiceChatDone& done) {
        if (!Errors.contains("join")) Active.push_back({channel, {}});
        End(done, "join {} {}", channel, kind);
    }
};

class FakeServices final : public Platform::ServicesCore {
  public:
    std::shared_ptr<FakeVoiceChat> Client = std::make_shared<FakeVoiceChat>();
    State Now = State::Uninitialized;
    Credentials Given;
    std::shared_ptr<Platform::ServicesIdentity> Identity;

    std::string VoiceChatPackage() const override { return "fake.voicechat"; }
    State InitializationState() const override { return Now; }
    void Initialize(const Credentials& voiceChat, VoiceChatDone done) override {
        Given = voiceChat;
        Now = State::Initialized;
        done(nullptr);
    }
    void Register(std::shared_ptr<Platform::ServicesIdentity> identity) override {
        Identity = std::move(identity);
    }
    std::shared_ptr<Platform::VoiceChatClient> VoiceChat() const override {
        return Now == State::Initialized ? Client : nullptr;
    }
};

}  // namespace Velmora::Testing
