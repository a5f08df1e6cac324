#include "audio/voice/VoiceChatBridge.h"

#include <fmt/format.h>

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

constexpr int oneChannel = 2;  // a mode of transmission
constexpr int unset = INT_MIN;

enum class Microphone { NotAsked, Asking, Granted, Denied, DeniedForGood };

// What the bridge knows of the service.
struct Session {
    int State = VoiceChatBridge::Idle;
    std::string LastError;
    int Changes = 0;
    ServicesCore::Credentials Credentials;
    bool IsHooked = false;
    std::set<std::string> Joined, Joining;
    Microphone Mic = Microphone::NotAsked;
    std::set<std::string, std::less<>> Mutes;  // channel, tab, player id
    std::shared_ptr<AccessTokenQueue> Tokens = std::make_shared<AccessTokenQueue>();

    // What it was last told. Whatever fails is forgotten, so that the next call tells it again.
    int Mode = -1;
    std::string ModeChannel;
    std::optional<bool> InputMuted = false, OutputMuted = false;
    int InputVolume = unset, OutputVolume = unset;
    int VadSensitivity = unset, VadHangover = 0;
    std::map<std::string, bool> Applied;  // mutes

    bool IsLoggedIn() const { return State == VoiceChatBridge::LoggedIn; }
    void LeaveChannels() {
        Joined.clear();
        Joining.clear();
        Applied.clear();
    }
};
Session session;

std::shared_ptr<VoiceChatClient> Client() {
    auto client = ServicesCore::Current ? ServicesCore::Current->VoiceChat() : nullptr;
    if (!client) throw InvalidOperationException("there is no voice-chat service");
    return client;
}

// ---- Errors

std::string TypeOf(const std::exception& error) {
    if (const auto* reported = dynamic_cast<const VoiceChatException*>(&error)) return reported->Type;
    return TypeNameOf(error);
}

void Fail(std::string_view where, const std::exception& error) {
    session.LastError = fmt::format("{}: {} {}", where, TypeOf(error), error.what());
    Log::Warning("voicechat app: " + session.LastError);
    ++session.Changes;
}

// False when the call has failed, which is reported.
template <class F> bool Try(std::string_view where, F call) {
    try {
        call();
        return true;
    } catch (const std::exception& error) {
        Fail(where, error);
        return false;
    }
}

// Begins something that takes time. A failure, at once or in the end, is reported and goes to `failed`.
template <class Begin, class Done, class Failed>
void Await(const std::string& where, Begin begin, Done done, Failed failed) {
    const auto fail = [where, failed](const std::exception& error) {
        Try(where, failed);
        Fail(where, error);
    };
    try {
        begin([=](const VoiceChatException* error) {
            if (error) return fail(*error);
            try {
                done();
            } catch (const std::exception& later) {
                fail(later);
            }
        });
    } catch (const std::exception& error) {
        fail(error);
    }
}
constexpr auto nothing = [] {};

// ---- Who is there

std::string KeyOf(const VoiceChatParticipant& participant) {
    return participant.Channel() + "\t" + participant.PlayerId();
}

void ApplyMute(VoiceChatParticipant& participant) {
    if (participant.IsSelf()) return;
    const std::string key = KeyOf(participant);
    const bool isWanted = session.Mutes.contains(key);
    if (const auto told = session.Applied.find(key);
        told != session.Applied.end() && told->second == isWanted)
        return;
    session.Applied.erase(key);
    participant.MuteLocally(isWanted);
    session.Applied[key] = isWanted;
}

void ApplyMutes() {
    Try("mutes", [] {
        for (const auto& channel : Client()->ActiveChannels())
            for (const auto& participant : channel.Participants) ApplyMute(*participant);
    });
}

bool IsActive(const std::string& channel) {
    const auto active = Client()->ActiveChannels();
    return std::ranges::find(active, channel, &VoiceChatClient::Channel::Name) != active.end();
}

void Hook(VoiceChatClient& client) {
    if (std::exchange(session.IsHooked, true)) return;
    client.ChannelJoined.Add([](const std::string& name) {
        session.Joining.erase(name);
        session.Joined.insert(name);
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
            session.Applied.erase(KeyOf(*participant));  // he may have been here before
            ApplyMute(*participant);
        });
        ++session.Changes;
    });
    client.ParticipantRemoved.Add([](const std::shared_ptr<VoiceChatParticipant>& participant) {
        ++session.Changes;
        try {
            session.Applied.erase(KeyOf(*participant));
        } catch (const std::exception&) {
            // Whoever is gone need not answer.
        }
    });
    client.LoggedOut.Add([] {
        session.LeaveChannels();
        if (session.IsLoggedIn()) session.State = VoiceChatBridge::Ready;
        ++session.Changes;
    });
    client.Recovering.Add([] {
        Log::Info("voicechat app: connection recovering");
        ++session.Changes;
    });
    client.Recovered.Add([] {
        Log::Info("voicechat app: connection recovered");
        session.Applied.clear();  // all may be heard again
        ApplyMutes();
        ++session.Changes;
    });
    client.RecoveryFailed.Add([] {
        Log::Warning("voicechat app: connection failed to recover");
        session.LeaveChannels();
        session.State = VoiceChatBridge::Ready;
        ++session.Changes;
    });
}

// ---- Start

void FailStart(const std::exception& error) {
    session.State = VoiceChatBridge::Failed;
    Fail("initialize", error);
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
        if (error) return FailStart(*error);
        Hook(*client);
        session.State = VoiceChatBridge::Ready;
        ++session.Changes;
        Log::Info(
            fmt::format("voicechat app: initialized (server {}, domain {}, issuer {}, key: none in the app - "
                        "tokens from the game server)",
                        session.Credentials.Server, session.Credentials.Domain, session.Credentials.Issuer));
    });
} catch (const std::exception& error) {
    FailStart(error);
}

void StartServices() try {
    const auto services = ServicesCore::Current;
    if (!services) throw InvalidOperationException("there are no platform services");
    if (services->InitializationState() == ServicesCore::State::Uninitialized)
        return services->Initialize(session.Credentials, [](const VoiceChatException* error) {
            error ? FailStart(*error) : StartClient();
        });
    constexpr const char* names[] = {"Uninitialized", "Initializing", "Initialized"};
    Log::Warning(
        fmt::format("voicechat app: the services were already initialized by something else (state {}); "
                    "the voice-chat credentials may be missing",
                    names[static_cast<int>(services->InitializationState())]));
    StartClient();
} catch (const std::exception& error) {
    FailStart(error);
}

void Join(const std::string& name, const VoiceChatClient::Positional* place) {
    if (!session.IsLoggedIn() || name.empty() || session.Joined.contains(name) ||
        !session.Joining.insert(name).second)
        return;
    ++session.Changes;
    Await(
        "join " + name,
        [&](const VoiceChatDone& done) {
            const auto client = Client();
            place ? client->JoinPositional(name, *place, done) : client->JoinGroup(name, done);
        },
        [name] {
            session.Joining.erase(name);
            if (IsActive(name)) session.Joined.insert(name);
            session.Mode = -1;
            ++session.Changes;
        },
        [name] { session.Joining.erase(name); });
}

// A display name stays within its part of the line.
std::string OneLine(std::string text) {
    std::ranges::replace_if(
        text, [](char c) { return c == '\t' || c == '\n'; }, ' ');
    return text;
}

const char* Flag(bool value) { return value ? "True" : "False"; }

}  // namespace

// ---- What the game logic calls

void VoiceChatBridge::Reset() { session = {}; }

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
    Await(
        "login", [&](const VoiceChatDone& done) { Client()->Login(playerName, displayName, done); },
        [] {
            const auto client = Client();
            session.State = client->IsLoggedIn() ? LoggedIn : Ready;
            if (session.IsLoggedIn()) {
                session.InputMuted.reset();
                MuteInput(true);
                Log::Info("voicechat app: logged in as " + client->PlayerId());
            } else {
                Log::Warning("voicechat app: login ended without a session");
            }
            ++session.Changes;
        },
        [] { session.State = Ready; });
}

void VoiceChatBridge::Logout() {
    session.LeaveChannels();
    if (session.State != LoggedIn && session.State != LoggingIn) return;
    session.State = Ready;
    ++session.Changes;
    const auto logout = [] {
        Await(
            "logout", [](const VoiceChatDone& done) { Client()->Logout(done); },
            [] {
                Log::Info("voicechat app: logged out");
                ++session.Changes;
            },
            [] {  // so that it can be told again
                if (session.State != Ready || !Client()->IsLoggedIn()) return;
                session.State = LoggedIn;
                for (const auto& channel : Client()->ActiveChannels()) session.Joined.insert(channel.Name);
            });
    };
    Await(
        "leave all", [](const VoiceChatDone& done) { Client()->LeaveAll(done); }, logout, logout);
}

void VoiceChatBridge::JoinGroup(const std::string& name) { Join(name, nullptr); }

void VoiceChatBridge::JoinPositional(const std::string& name, int audible, int conversational, float rolloff,
                                     int model) {
    const VoiceChatClient::Positional place{audible, conversational, rolloff, model};
    Join(name, &place);
}

void VoiceChatBridge::Leave(const std::string& name) {
    if (session.Joined.erase(name) + session.Joining.erase(name) == 0 || !session.IsLoggedIn()) return;
    ++session.Changes;
    Await(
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
            for (const auto& one : channel.Participants)
                lines += fmt::format("{}\t{}\t{}\t{:d}\t{:d}\t{:d}\n", channel.Name, one->PlayerId(),
                                     OneLine(one->DisplayName()), one->IsSpeaking(), one->IsSelf(),
                                     one->IsMuted());
    });
    return lines;
}

void VoiceChatBridge::SetTransmit(int mode, const std::string& channel) {
    if (!session.IsLoggedIn() || (mode == session.Mode && channel == session.ModeChannel)) return;
    if (mode == oneChannel && !session.Joined.contains(channel)) return;
    session.Mode = mode;
    session.ModeChannel = channel;
    using enum VoiceChatClient::Transmission;
    const auto to = mode == 0 ? None : mode == oneChannel ? OneChannel : AllChannels;
    Await(
        "transmission", [&](const VoiceChatDone& done) { Client()->SetTransmission(to, channel, done); },
        nothing, [] { session.Mode = -1; });
}

void VoiceChatBridge::Set3D(const std::string& channel, float px, float py, float pz, float fx, float fy,
                            float fz, float ux, float uy, float uz) {
    if (!session.IsLoggedIn() || !session.Joined.contains(channel)) return;
    Try("3d", [&] {
        const Vec3 place{px, py, pz};
        Client()->Set3DPosition(channel, place, place, {fx, fy, fz}, {ux, uy, uz}, true);
    });
}

void VoiceChatBridge::SetLocalMutes(std::string_view lines) {
    session.Mutes.clear();
    for (const std::string_view line : Split(lines, '\n'))
        if (!line.empty()) session.Mutes.emplace(line);
    if (session.IsLoggedIn()) ApplyMutes();
}

// Tells the client a value that it does not have yet.
template <class Value, class F>
static void Tell(std::string_view where, Value& told, Value value, Value unknown, F tell) {
    if (!session.IsLoggedIn() || told == value) return;
    told = Try(where, tell) ? value : unknown;
}

void VoiceChatBridge::MuteInput(bool muted) {
    Tell<std::optional<bool>>("input mute", session.InputMuted, muted, {},
                              [muted] { Client()->MuteInput(muted); });
}

void VoiceChatBridge::MuteOutput(bool muted) {
    Tell<std::optional<bool>>("output mute", session.OutputMuted, muted, {},
                              [muted] { Client()->MuteOutput(muted); });
}

void VoiceChatBridge::SetVolumes(int input, int output) {
    Tell("volume", session.InputVolume, input, unset,
         [input] { Client()->SetInputVolume(std::clamp(input, -50, 50)); });
    Tell("volume", session.OutputVolume, output, unset,
         [output] { Client()->SetOutputVolume(std::clamp(output, -50, 50)); });
}

void VoiceChatBridge::SetVad(int hangoverMs, int sensitivity) {
    constexpr int noiseFloor = 576;
    if (!session.IsLoggedIn() || (hangoverMs == session.VadHangover && sensitivity == session.VadSensitivity))
        return;
    session.VadHangover = hangoverMs;
    session.VadSensitivity = sensitivity;
    const auto again = [] { session.VadSensitivity = unset; };
    const auto set = [=] {
        Await(
            "vad",
            [=](const VoiceChatDone& done) {
                Client()->SetDetection(std::clamp(hangoverMs, 0, 60000), noiseFloor,
                                       std::clamp(sensitivity, 0, 100), done);
            },
            nothing, again);
    };
    Await(
        "vad", [](const VoiceChatDone& done) { Client()->DisableAutomaticDetection(done); }, set, again);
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
    bool isThere = false;
    Try("select input", [&] {
        const auto devices = Client()->InputDevices();
        isThere = std::ranges::find(devices, name) != devices.end();
    });
    if (isThere)
        Await(
            "select input", [&](const VoiceChatDone& done) { Client()->SelectInputDevice(name, done); },
            [name] { Log::Info("voicechat app: input device " + name); }, nothing);
    return isThere;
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
    const auto ask = session.Tokens->Next();
    if (!ask) return "";
    const auto& wish = ask->Request;
    return fmt::format("{}\t{}\t{}\t{}\t{}", ask->Id, wish.Action, wish.FromUser, wish.Channel,
                       wish.TargetUser);
}

void VoiceChatBridge::GiveToken(int id, const std::string& token) { session.Tokens->Give(id, token); }

std::string VoiceChatBridge::Describe() {
    std::string text = fmt::format(
        "state {} channels [{}] tx {}{} inMuted {} outMuted {} vol {}/{} vad {} mutes {} mic {}",
        session.State, Channels(), session.Mode, session.Mode == oneChannel ? " " + session.ModeChannel : "",
        Flag(session.InputMuted.value_or(false)), Flag(session.OutputMuted.value_or(false)),
        session.InputVolume, session.OutputVolume, session.VadSensitivity, session.Mutes.size(),
        MicPermission());
    if (session.State > Initializing) try {
            const auto client = Client();
            text += fmt::format(" loggedIn {} transmitting [{}]", Flag(client->IsLoggedIn()),
                                fmt::join(client->TransmittingChannels(), ","));
        } catch (const std::exception&) {
            // Says nothing about a client that cannot answer.
        }
    if (!session.LastError.empty()) text += " lastError '" + session.LastError + "'";
    return text;
}

void NoPlatformAuth::Register() {
    struct Nobody final : ServicesIdentity {
        std::optional<std::string> PlayerId() const override { return {}; }
        std::optional<std::string> AccessToken() const override { return {}; }
        std::optional<std::string> EnvironmentId() const override { return {}; }
    };
    if (!App::HasSignInPackage && ServicesCore::Current)
        ServicesCore::Current->Register(std::make_shared<Nobody>());
}

}  // namespace Velmora::VoiceCore
