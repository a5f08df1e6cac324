#include "audio/voice/VoiceChatBridge.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <climits>
#include <map>
#include <optional>
#include <set>

#include "audio/voice/AccessTokenQueue.h"
#include "base/Log.h"
#include "base/Text.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Host.h"
#include "platform/sound/VoiceChat.h"

namespace Velmora::VoiceCore {

using namespace Platform;

namespace {

constexpr int oneChannel = 2;     // a mode of SetTransmit
constexpr int unknown = INT_MIN;  // marks a setting whose value in the client is not known

enum class Microphone { NotAsked, Asking, Granted, Denied, DeniedForGood };

// Whether the microphone or the loudspeaker is muted.
struct DeviceMute {
    bool IsWanted = false;                 // what the game logic has asked for
    std::optional<bool> InClient = false;  // no value if this is unknown, for example after an error
};

// Everything that the bridge remembers.
struct Session {
    int State = VoiceChatBridge::Idle;
    std::string LastError;
    int Changes = 0;  // counts changes for VoiceChatBridge::Serial
    ServicesCore::Credentials Credentials;
    bool HandlesEvents = false;             // whether HandleEvents was called
    int BackgroundHandler = 0;              // the number of the handler of App::BackgroundChanged
    std::set<std::string> Joined, Joining;  // the channels of the player, and those that he is joining
    Microphone Mic = Microphone::NotAsked;
    // The participants that the player does not want to hear, as KeyOf returns them.
    std::set<std::string, std::less<>> Mutes;
    std::shared_ptr<AccessTokenQueue> Tokens = std::make_shared<AccessTokenQueue>();
    DeviceMute InputMute, OutputMute;

    // ---- The settings that the client has now. After an error they are unknown, so that the game logic's
    // next call passes them on again

    int TransmitMode = -1;
    std::string TransmitChannel;
    int InputVolume = unknown, OutputVolume = unknown;
    int VadSensitivity = unknown, VadHangover = 0;
    std::map<std::string, bool> AppliedMutes;  // for each participant (KeyOf), whether he is muted

    bool IsLoggedIn() const { return State == VoiceChatBridge::LoggedIn; }
    void LeaveChannels() {
        Joined.clear();
        Joining.clear();
        AppliedMutes.clear();
    }
};
Session session;

// Returns the client of the service. Throws if there is none.
std::shared_ptr<VoiceChatClient> Client() {
    auto client = ServicesCore::Current ? ServicesCore::Current->VoiceChat() : nullptr;
    if (!client) throw InvalidOperationException("there is no voice-chat service");
    return client;
}

// ---- Errors

std::string TypeName(const std::exception& error) {
    if (const auto* reported = dynamic_cast<const VoiceChatException*>(&error)) return reported->Type;
    return TypeNameOf(error);
}

// Stores an error for the game logic and logs it. `where` names the action that has failed.
void ReportError(std::string_view where, const std::exception& error) {
    session.LastError = fmt::format("{}: {} {}", where, TypeName(error), error.what());
    Log::Warning("voicechat app: " + session.LastError);
    ++session.Changes;
}

// Calls a function. If it throws, reports the error and returns false.
template <class F> bool Try(std::string_view where, F call) {
    try {
        call();
        return true;
    } catch (const std::exception& error) {
        ReportError(where, error);
        return false;
    }
}

// Starts an operation of the client with start(callback), and calls onSuccess() when it has ended. If any of
// this fails, calls onError() and reports the error.
template <class Start, class OnSuccess, class OnError>
void RunOperation(const std::string& where, Start start, OnSuccess onSuccess, OnError onError) {
    const auto fail = [where, onError](const std::exception& error) {
        Try(where, onError);
        ReportError(where, error);
    };
    try {
        start([=](const VoiceChatException* error) {
            if (error) return fail(*error);
            try {
                onSuccess();
            } catch (const std::exception& laterError) {
                fail(laterError);
            }
        });
    } catch (const std::exception& error) {
        fail(error);
    }
}
constexpr auto nothing = [] {};

// ---- The microphone and the loudspeaker

// Mutes a device of the client or makes it audible again. Does nothing if the client has already done so, or
// is not logged in.
void ApplyDeviceMute(std::string_view where, DeviceMute& device, bool mutes,
                     void (VoiceChatClient::*mute)(bool)) {
    const bool hasWorked = Try(where, [&] {
        const auto client = Client();
        if (!client->IsLoggedIn() || device.InClient == mutes) return;
        device.InClient = mutes;  // before the call, because a handler of the client may change it again
        (*client.*mute)(mutes);
    });
    if (!hasWorked) device.InClient.reset();  // the next call tries again
}

// While the player is in another app, both devices are muted. Otherwise, the party would hear his phone call,
// and he would hear the party. The microphone is also muted whenever the game logic sees that he is not
// logged in, because he may still be in a channel until the service has answered.
void ApplyInputMute() {
    const bool mutes = session.InputMute.IsWanted || !session.IsLoggedIn() || App::IsInBackground;
    ApplyDeviceMute("input mute", session.InputMute, mutes, &VoiceChatClient::MuteInput);
}
void ApplyOutputMute() {
    const bool mutes = session.OutputMute.IsWanted || App::IsInBackground;
    ApplyDeviceMute("output mute", session.OutputMute, mutes, &VoiceChatClient::MuteOutput);
}

// Applies both mutes, even if the client is muted already: it may have forgotten this because of a new login,
// a lost connection or a phone call.
void RepeatDeviceMutes() {
    for (DeviceMute* const device : {&session.InputMute, &session.OutputMute})
        if (device->InClient == true) device->InClient.reset();
    ApplyInputMute();
    ApplyOutputMute();
}

// ---- Participants

// Identifies a participant in a channel, in the format of VoiceChatBridge::SetLocalMutes.
std::string KeyOf(const VoiceChatParticipant& participant) {
    return participant.Channel() + "\t" + participant.PlayerId();
}

// Mutes a participant or makes him audible again, as the game logic has asked for.
void ApplyMute(VoiceChatParticipant& participant) {
    if (participant.IsSelf()) return;
    const std::string key = KeyOf(participant);
    const bool mutes = session.Mutes.contains(key);
    const auto applied = session.AppliedMutes.find(key);
    if (applied != session.AppliedMutes.end() && applied->second == mutes) return;
    session.AppliedMutes.erase(key);  // if MuteLocally throws, the next call tries again
    participant.MuteLocally(mutes);
    session.AppliedMutes[key] = mutes;
}

void ApplyMutes() {
    Try("mutes", [] {
        for (const auto& channel : Client()->ActiveChannels())
            for (const auto& participant : channel.Participants) ApplyMute(*participant);
    });
}

// Whether the client is in a channel.
bool IsActive(const std::string& channel) {
    const auto active = Client()->ActiveChannels();
    return std::ranges::find(active, channel, &VoiceChatClient::Channel::Name) != active.end();
}

// ---- The login

// Call this when the client is logged in: after a login, and if the service has refused a login or a logout
// while an earlier login still counts. In the second case, the player may still be in his old channels.
void BeginLogin() {
    session.LeaveChannels();
    session.State = VoiceChatBridge::LoggedIn;
    session.InputMute.IsWanted = true;  // every login starts with a muted microphone
    RepeatDeviceMutes();
    Try("login", [] {
        for (const auto& channel : Client()->ActiveChannels()) session.Joined.insert(channel.Name);
    });
    ApplyMutes();
}

// Call this when the player is not logged in any more.
void EndLogin() {
    session.LeaveChannels();
    if (session.IsLoggedIn()) session.State = VoiceChatBridge::Ready;
    RepeatDeviceMutes();  // the party may still hear him, if the service has not noticed it yet
}

void HandleEvents(VoiceChatClient& client) {
    if (std::exchange(session.HandlesEvents, true)) return;
    session.BackgroundHandler = App::BackgroundChanged.Add([](bool) { RepeatDeviceMutes(); });
    client.ChannelJoined.Add([](const std::string& name) {
        session.Joining.erase(name);
        session.Joined.insert(name);
        ApplyInputMute();  // the client may have refused it after the login
        ++session.Changes;
        Log::Info("voicechat app: in channel " + name);
    });
    client.ChannelLeft.Add([](const std::string& name) {
        session.Joining.erase(name);
        session.Joined.erase(name);
        ++session.Changes;
        Log::Info("voicechat app: out of channel " + name);
    });
    client.ParticipantAdded.Add([](const std::shared_ptr<VoiceChatParticipant>& participant) {
        Try("participant", [&] {
            participant->SpeechDetected.Add([] { ++session.Changes; });
            participant->MuteChanged.Add([] { ++session.Changes; });
            // The entry may be from an earlier visit of the same player.
            session.AppliedMutes.erase(KeyOf(*participant));
            ApplyMute(*participant);
        });
        ++session.Changes;
    });
    client.ParticipantRemoved.Add([](const std::shared_ptr<VoiceChatParticipant>& participant) {
        ++session.Changes;
        try {
            session.AppliedMutes.erase(KeyOf(*participant));
        } catch (const std::exception&) {
            // The client may not know the participant any more. The entry is then removed when he returns.
        }
    });
    client.LoggedOut.Add([] {
        EndLogin();
        ++session.Changes;
    });
    client.Recovering.Add([] {
        Log::Info("voicechat app: connection recovering");
        ++session.Changes;
    });
    client.Recovered.Add([] {
        Log::Info("voicechat app: connection recovered");
        RepeatDeviceMutes();
        session.AppliedMutes.clear();  // the client may have forgotten them
        ApplyMutes();
        ++session.Changes;
    });
    client.RecoveryFailed.Add([] {
        Log::Warning("voicechat app: connection failed to recover");
        EndLogin();
        session.State = VoiceChatBridge::Ready;
        ++session.Changes;
    });
}

// ---- Start

void ReportStartError(const std::exception& error) {
    session.State = VoiceChatBridge::Failed;
    ReportError("initialize", error);
    const auto* reported = dynamic_cast<const VoiceChatException*>(&error);
    if (!reported) return;
    const bool isWrapped =
        !reported->IsAggregate && !reported->Inner.empty() && reported->Inner[0].IsAggregate;
    for (const auto& inner : (isWrapped ? reported->Inner[0] : *reported).Inner)
        Log::Warning(fmt::format("voicechat app: initialize inner: {} {}", inner.Type, inner.what()));
}

void StartClient() try {
    const auto client = Client();
    client->SetTokens(session.Tokens);
    client->Initialize("warning", [client](const VoiceChatException* error) {
        if (error) return ReportStartError(*error);
        HandleEvents(*client);
        session.State = VoiceChatBridge::Ready;
        ++session.Changes;
        Log::Info(
            fmt::format("voicechat app: initialized (server {}, domain {}, issuer {}, key: none in the app - "
                        "tokens from the game server)",
                        session.Credentials.Server, session.Credentials.Domain, session.Credentials.Issuer));
    });
} catch (const std::exception& error) {
    ReportStartError(error);
}

void StartServices() try {
    const auto services = ServicesCore::Current;
    if (!services) throw InvalidOperationException("there are no platform services");
    if (services->InitializationState() == ServicesCore::State::Uninitialized)
        return services->Initialize(session.Credentials, [](const VoiceChatException* error) {
            error ? ReportStartError(*error) : StartClient();
        });
    constexpr const char* names[] = {"Uninitialized", "Initializing", "Initialized"};
    Log::Warning(
        fmt::format("voicechat app: the services were already initialized by something else (state {}); "
                    "the voice-chat credentials may be missing",
                    names[static_cast<int>(services->InitializationState())]));
    StartClient();
} catch (const std::exception& error) {
    ReportStartError(error);
}

// Joins a positional channel, or a group channel if `positional` is null.
void Join(const std::string& name, const VoiceChatClient::Positional* positional) {
    if (!session.IsLoggedIn() || name.empty() || session.Joined.contains(name) ||
        !session.Joining.insert(name).second)
        return;
    ++session.Changes;
    RunOperation(
        "join " + name,
        [&](const VoiceChatDone& done) {
            const auto client = Client();
            positional ? client->JoinPositional(name, *positional, done) : client->JoinGroup(name, done);
        },
        [name] {
            session.Joining.erase(name);
            if (IsActive(name)) session.Joined.insert(name);
            session.TransmitMode = -1;  // the setting must be repeated for the new channel
            ++session.Changes;
        },
        [name] { session.Joining.erase(name); });
}

// Replaces tabs and line feeds by spaces, because they separate the fields and lines of Participants().
std::string WithoutSeparators(std::string text) {
    std::ranges::replace_if(
        text, [](char c) { return c == '\t' || c == '\n'; }, ' ');
    return text;
}

const char* TrueOrFalse(bool value) { return value ? "True" : "False"; }

}  // namespace

// ---- What the game logic calls

void VoiceChatBridge::Reset() {
    App::BackgroundChanged.Remove(session.BackgroundHandler);
    session = {};
}

std::string VoiceChatBridge::PackageInfo() {
    return fmt::format("{} (app {}, {})",
                       ServicesCore::Current ? ServicesCore::Current->VoiceChatPackage() : "no voice chat",
                       App::Version, App::PlatformName);
}
int VoiceChatBridge::State() { return session.State; }
std::string VoiceChatBridge::LastError() { return session.LastError; }
int VoiceChatBridge::Serial() { return session.Changes + session.Tokens->Count(); }

void VoiceChatBridge::Start(const std::string& server, const std::string& domain, const std::string& issuer) {
    if (session.State != Idle && session.State != Failed) return;
    session.Credentials = {server, domain, issuer, ""};
    session.State = Initializing;
    session.LastError.clear();
    ++session.Changes;
    StartServices();
}

void VoiceChatBridge::Login(const std::string& playerName, const std::string& displayName) {
    if (session.State != Ready) return;
    session.State = LoggingIn;
    ++session.Changes;
    RunOperation(
        "login", [&](const VoiceChatDone& done) { Client()->Login(playerName, displayName, done); },
        [] {
            const auto client = Client();
            if (client->IsLoggedIn()) {
                BeginLogin();
                Log::Info("voicechat app: logged in as " + client->PlayerId());
            } else {
                session.State = Ready;
                Log::Warning("voicechat app: login ended without a session");
            }
            ++session.Changes;
        },
        [] {
            if (session.State == LoggingIn) session.State = Ready;
            // The service refuses a login if an earlier one, which the game logic has given up, was
            // successful.
            if (session.State == Ready && Client()->IsLoggedIn()) BeginLogin();
        });
}

void VoiceChatBridge::Logout() {
    session.LeaveChannels();
    if (session.State != LoggedIn && session.State != LoggingIn) return;
    session.State = Ready;
    ++session.Changes;
    ApplyInputMute();
    const auto logout = [] {
        RunOperation(
            "logout", [](const VoiceChatDone& done) { Client()->Logout(done); },
            [] {
                Log::Info("voicechat app: logged out");
                // A login that has ended since the call of Logout may have set the state to LoggedIn.
                if (!Client()->IsLoggedIn()) EndLogin();
                ++session.Changes;
            },
            [] {
                // The player is still logged in. The game logic must see that, so that it can log out again.
                if (session.State == Ready && Client()->IsLoggedIn()) BeginLogin();
            });
    };
    RunOperation(
        "leave all", [](const VoiceChatDone& done) { Client()->LeaveAll(done); }, logout, logout);
}

void VoiceChatBridge::JoinGroup(const std::string& name) { Join(name, nullptr); }

void VoiceChatBridge::JoinPositional(const std::string& name, int audible, int conversational, float rolloff,
                                     int model) {
    const VoiceChatClient::Positional positional{audible, conversational, rolloff, model};
    Join(name, &positional);
}

void VoiceChatBridge::Leave(const std::string& name) {
    if (session.Joined.erase(name) + session.Joining.erase(name) == 0 || !session.IsLoggedIn()) return;
    ++session.Changes;
    RunOperation(
        "leave " + name, [&](const VoiceChatDone& done) { Client()->Leave(name, done); },
        [] { ++session.Changes; },
        [name] {
            if (session.IsLoggedIn() && IsActive(name)) session.Joined.insert(name);
        });
}

std::string VoiceChatBridge::Channels() {
    std::string text;
    for (const auto& name : session.Joined) text += name + ";";
    for (const auto& name : session.Joining) text += "+" + name + ";";
    return text;
}

std::string VoiceChatBridge::Participants() {
    std::string lines;
    if (!session.IsLoggedIn()) return lines;
    Try("participants", [&] {
        for (const auto& channel : Client()->ActiveChannels())
            for (const auto& participant : channel.Participants)
                lines += fmt::format("{}\t{}\t{}\t{:d}\t{:d}\t{:d}\n", channel.Name, participant->PlayerId(),
                                     WithoutSeparators(participant->DisplayName()), participant->IsSpeaking(),
                                     participant->IsSelf(), participant->IsMuted());
    });
    return lines;
}

void VoiceChatBridge::SetTransmit(int mode, const std::string& channel) {
    if (!session.IsLoggedIn() || (mode == session.TransmitMode && channel == session.TransmitChannel)) return;
    if (mode == oneChannel && !session.Joined.contains(channel)) return;
    session.TransmitMode = mode;
    session.TransmitChannel = channel;
    using enum VoiceChatClient::Transmission;
    const auto transmission = mode == 0 ? None : mode == oneChannel ? OneChannel : AllChannels;
    RunOperation(
        "transmission",
        [&](const VoiceChatDone& done) { Client()->SetTransmission(transmission, channel, done); }, nothing,
        [] { session.TransmitMode = -1; });
}

void VoiceChatBridge::Set3D(const std::string& channel, float px, float py, float pz, float fx, float fy,
                            float fz, float ux, float uy, float uz) {
    if (!session.IsLoggedIn() || !session.Joined.contains(channel)) return;
    Try("3d", [&] {
        const Vec3 position{px, py, pz};
        Client()->Set3DPosition(channel, position, position, {fx, fy, fz}, {ux, uy, uz}, true);
    });
}

void VoiceChatBridge::SetLocalMutes(std::string_view lines) {
    session.Mutes.clear();
    for (const std::string_view line : Split(lines, '\n'))
        if (!line.empty()) session.Mutes.emplace(line);
    if (session.IsLoggedIn()) ApplyMutes();
}

// Changes a volume of the client by calling set(), unless it has this value already. `current` is the field
// of the session for the volume.
template <class F> static void ChangeVolume(int& current, int value, F set) {
    if (!session.IsLoggedIn() || current == value) return;
    current = Try("volume", set) ? value : unknown;
}

void VoiceChatBridge::MuteInput(bool muted) {
    if (!session.IsLoggedIn()) return;
    session.InputMute.IsWanted = muted;
    ApplyInputMute();
}

void VoiceChatBridge::MuteOutput(bool muted) {
    if (!session.IsLoggedIn()) return;
    session.OutputMute.IsWanted = muted;
    ApplyOutputMute();
}

void VoiceChatBridge::SetVolumes(int input, int output) {
    ChangeVolume(session.InputVolume, input,
                 [input] { Client()->SetInputVolume(std::clamp(input, -50, 50)); });
    ChangeVolume(session.OutputVolume, output,
                 [output] { Client()->SetOutputVolume(std::clamp(output, -50, 50)); });
}

void VoiceChatBridge::SetVad(int hangoverMs, int sensitivity) {
    constexpr int noiseFloor = 576;
    if (!session.IsLoggedIn() || (hangoverMs == session.VadHangover && sensitivity == session.VadSensitivity))
        return;
    session.VadHangover = hangoverMs;
    session.VadSensitivity = sensitivity;
    const auto forget = [] { session.VadSensitivity = unknown; };
    const auto set = [=] {
        RunOperation(
            "vad",
            [=](const VoiceChatDone& done) {
                Client()->SetDetection(std::clamp(hangoverMs, 0, 60000), noiseFloor,
                                       std::clamp(sensitivity, 0, 100), done);
            },
            nothing, forget);
    };
    RunOperation(
        "vad", [](const VoiceChatDone& done) { Client()->DisableAutomaticDetection(done); }, set, forget);
}

std::string VoiceChatBridge::InputDevices() {
    std::string text;
    if (session.State < Ready) return text;
    Try("devices", [&] {
        for (const auto& name : Client()->InputDevices()) text += name + ";";
        const std::string active = Client()->ActiveInputDevice();
        text += "=" + (active.empty() ? "-" : active);
    });
    return text;
}

bool VoiceChatBridge::SelectInput(const std::string& name) {
    if (session.State < Ready) return false;
    bool exists = false;
    Try("select input", [&] {
        const auto devices = Client()->InputDevices();
        exists = std::ranges::find(devices, name) != devices.end();
    });
    if (exists)
        RunOperation(
            "select input", [&](const VoiceChatDone& done) { Client()->SelectInputDevice(name, done); },
            [name] { Log::Info("voicechat app: input device " + name); }, nothing);
    return exists;
}

bool VoiceChatBridge::Inject(const std::string& wavPath, bool on) {
    if (Device::IsPhone() || !session.IsLoggedIn()) return false;
    return Try("inject", [&] { on ? Client()->StartInjection(wavPath) : Client()->StopInjection(); });
}

int VoiceChatBridge::MicPermission() {
    if (Host::Current().MayRecord()) return 1;
    switch (session.Mic) {
        case Microphone::Asking: return 5;
        case Microphone::DeniedForGood: return 3;
        case Microphone::Denied: return 2;
        default: return 0;
    }
}

void VoiceChatBridge::AskMic() {
    if (session.Mic == Microphone::Asking) return;
    session.Mic = Microphone::Asking;
    Host::Current().AskToRecord([](Permission answer) {
        session.Mic = answer == Permission::Granted  ? Microphone::Granted
                      : answer == Permission::Denied ? Microphone::Denied
                                                     : Microphone::DeniedForGood;
        ++session.Changes;
    });
}

std::string VoiceChatBridge::NextTokenAsk() {
    const auto pending = session.Tokens->Next();
    if (!pending) return "";
    const auto& request = pending->Request;
    return fmt::format("{}\t{}\t{}\t{}\t{}", pending->Id, request.Action, request.FromUser, request.Channel,
                       request.TargetUser);
}

void VoiceChatBridge::GiveToken(int id, const std::string& token) { session.Tokens->Complete(id, token); }

std::string VoiceChatBridge::Describe() {
    std::string text =
        fmt::format("state {} channels [{}] tx {}{} inMuted {} outMuted {} vol {}/{} vad {} mutes {} mic {}",
                    session.State, Channels(), session.TransmitMode,
                    session.TransmitMode == oneChannel ? " " + session.TransmitChannel : "",
                    TrueOrFalse(session.InputMute.IsWanted), TrueOrFalse(session.OutputMute.IsWanted),
                    session.InputVolume, session.OutputVolume, session.VadSensitivity, session.Mutes.size(),
                    MicPermission());
    if (session.State > Initializing) {
        try {
            const auto client = Client();
            text += fmt::format(" loggedIn {} transmitting [{}]", TrueOrFalse(client->IsLoggedIn()),
                                fmt::join(client->TransmittingChannels(), ","));
        } catch (const std::exception&) {
            // Without a working client, the summary does not contain this part.
        }
    }
    if (!session.LastError.empty()) text += " lastError '" + session.LastError + "'";
    return text;
}

void NoPlatformAuth::Register() {
    struct NoIdentity final : ServicesIdentity {
        std::optional<std::string> PlayerId() const override { return {}; }
        std::optional<std::string> AccessToken() const override { return {}; }
        std::optional<std::string> EnvironmentId() const override { return {}; }
    };
    if (!App::HasSignInPackage && ServicesCore::Current)
        ServicesCore::Current->Register(std::make_shared<NoIdentity>());
}

}  // namespace Velmora::VoiceCore
