#include "audio/voice/VoiceChatBridge.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <map>
#include <mutex>
#include <optional>
#include <set>

#include "base/Log.h"
#include "base/Text.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Host.h"
#include "platform/sound/VoiceChat.h"

namespace Velmora::VoiceCore {

using namespace Platform;

namespace {

constexpr int unset = INT_MIN;
constexpr int oneChannel = 2;  // a mode of transmission

enum class Microphone { NotAsked, Asking, Granted, Denied, DeniedForGood };

int state = VoiceChatBridge::Idle;
std::string lastError;
std::atomic<int> serial = 0;  // token wishes come from any thread
ServicesCore::Credentials credentials;
bool isHooked = false;
std::set<std::string> joined, joining;
int sentMode = -1;  // none, or to be sent again
std::string sentChannel;
bool inputMuted = false, outputMuted = false;
int inputVolume = unset, outputVolume = unset;
int vadSensitivity = unset, vadHangover = 0;
std::set<std::string, std::less<>> mutes;  // channel, tab, player id
std::map<std::string, bool> applied;       // what was last told about them
Microphone microphone = Microphone::NotAsked;

std::shared_ptr<VoiceChatClient> Client() {
    auto client = ServicesCore::Current ? ServicesCore::Current->VoiceChat() : nullptr;
    if (!client) throw InvalidOperationException("there is no voice-chat service");
    return client;
}

bool IsLoggedIn() { return state == VoiceChatBridge::LoggedIn; }

// ---- Errors

std::string TypeOf(const std::exception& error) {
    if (const auto* reported = dynamic_cast<const VoiceChatException*>(&error)) return reported->Type;
    return TypeNameOf(error);
}

void Fail(std::string_view where, const std::exception& error) {
    lastError = fmt::format("{}: {} {}", where, TypeOf(error), error.what());
    Log::Warning("voicechat app: " + lastError);
    ++serial;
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
        failed();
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

// ---- Tokens

struct Ask {
    int Id;
    VoiceChatTokens::Wish Wish;
    VoiceChatTokens::Answer Done;
    double At;  // seconds since the start of the app
};

// Wishes of the client, until the game logic has answered them.
class TokenProvider final : public VoiceChatTokens {
  public:
    void Get(const Wish& wish, Answer answer) override {
        {
            const std::scoped_lock lock(_gate);
            _asks.push_back({++_lastId, wish, std::move(answer), Time::Real()});
        }
        ++serial;
    }

    // Hands the oldest one out; those that have been out for too long have failed.
    std::optional<Ask> Next() {
        constexpr double longest = 20;
        std::vector<Ask> late;
        std::optional<Ask> next;
        {
            const std::scoped_lock lock(_gate);
            const double now = Time::Real();
            for (auto out = _out.begin(); out != _out.end();) {
                if (now - out->second.At <= longest) {
                    ++out;
                    continue;
                }
                late.push_back(std::move(out->second));
                out = _out.erase(out);
            }
            if (!_asks.empty()) {
                next = _asks.front();
                _asks.erase(_asks.begin());
                _out.emplace(next->Id, *next);
            }
        }
        for (const Ask& ask : late) ask.Done("", "voicechat app: no token from the game server");
        return next;
    }

    void Give(int id, const std::string& token) {
        Answer done;
        {
            const std::scoped_lock lock(_gate);
            const auto out = _out.find(id);
            if (out == _out.end()) return;
            done = std::move(out->second.Done);
            _out.erase(out);
        }
        done(token, token.empty() ? "voicechat app: the game server refused the token" : "");
    }

  private:
    std::mutex _gate;
    std::vector<Ask> _asks;
    std::map<int, Ask> _out;
    int _lastId = 0;
};

// The client may ask until the process ends.
const std::shared_ptr<TokenProvider>& Tokens() {
    static const auto& tokens = *new std::shared_ptr<TokenProvider>(std::make_shared<TokenProvider>());
    return tokens;
}

// ---- Who is there

void ApplyMute(VoiceChatParticipant& participant) {
    if (participant.IsSelf()) return;
    const std::string key = participant.Channel() + "\t" + participant.PlayerId();
    const bool isWanted = mutes.contains(key);
    if (const auto told = applied.find(key); told != applied.end() && told->second == isWanted) return;
    applied[key] = isWanted;
    participant.MuteHere(isWanted);
}

void LeaveChannels() {
    joined.clear();
    joining.clear();
}

void Hook(VoiceChatClient& client) {
    if (std::exchange(isHooked, true)) return;
    client.ChannelJoined.Add([](const std::string& name) {
        joining.erase(name);
        joined.insert(name);
        ++serial;
        Log::Info("voicechat app: in channel " + name);
    });
    client.ChannelLeft.Add([](const std::string& name) {
        joining.erase(name);
        joined.erase(name);
        ++serial;
        Log::Info("voicechat app: out of channel " + name);
    });
    client.ParticipantAdded.Add([](const std::shared_ptr<VoiceChatParticipant>& participant) {
        Try("participant", [&] {
            participant->SpeechDetected.Add([] { ++serial; });
            participant->MuteChanged.Add([] { ++serial; });
            ApplyMute(*participant);
        });
        ++serial;
    });
    client.ParticipantRemoved.Add([](const std::shared_ptr<VoiceChatParticipant>& participant) {
        ++serial;
        try {
            applied.erase(participant->Channel() + "\t" + participant->PlayerId());
        } catch (const std::exception&) {
            // Whoever is gone need not answer.
        }
    });
    client.LoggedOut.Add([] {
        LeaveChannels();
        if (IsLoggedIn()) state = VoiceChatBridge::Ready;
        ++serial;
    });
    client.Recovering.Add([] {
        Log::Info("voicechat app: connection recovering");
        ++serial;
    });
    client.Recovered.Add([] {
        Log::Info("voicechat app: connection recovered");
        ++serial;
    });
    client.RecoveryFailed.Add([] {
        Log::Warning("voicechat app: connection failed to recover");
        LeaveChannels();
        state = VoiceChatBridge::Ready;
        ++serial;
    });
}

// ---- Start

void FailStart(const std::exception& error) {
    state = VoiceChatBridge::Failed;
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
    client->SetTokens(Tokens());
    client->Initialize("warning", [client](const VoiceChatException* error) {
        if (error) return FailStart(*error);
        Hook(*client);
        state = VoiceChatBridge::Ready;
        ++serial;
        Log::Info(
            fmt::format("voicechat app: initialized (server {}, domain {}, issuer {}, key: none in the app - "
                        "tokens from the game server)",
                        credentials.Server, credentials.Domain, credentials.Issuer));
    });
} catch (const std::exception& error) {
    FailStart(error);
}

void StartServices() try {
    const auto services = ServicesCore::Current;
    if (!services) throw InvalidOperationException("there are no platform services");
    if (services->InitializationState() == ServicesCore::State::Uninitialized)
        return services->Initialize(
            credentials, [](const VoiceChatException* error) { error ? FailStart(*error) : StartClient(); });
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
    if (!IsLoggedIn() || name.empty() || joined.contains(name) || !joining.insert(name).second) return;
    ++serial;
    Await(
        "join " + name,
        [&](const VoiceChatDone& done) {
            const auto client = Client();
            place ? client->JoinPositional(name, *place, done) : client->JoinGroup(name, done);
        },
        [name] {
            joining.erase(name);
            const auto active = Client()->ActiveChannels();
            if (std::ranges::find(active, name, &VoiceChatClient::Channel::Name) != active.end())
                joined.insert(name);
            sentMode = -1;
            ++serial;
        },
        [name] { joining.erase(name); });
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

std::string VoiceChatBridge::PackageInfo() {
    return fmt::format("{} (app {}, {})",
                       ServicesCore::Current ? ServicesCore::Current->VoiceChatPackage() : "no voice chat",
                       App::Version, App::PlatformName);
}
int VoiceChatBridge::State() { return state; }
std::string VoiceChatBridge::LastError() { return lastError; }
int VoiceChatBridge::Serial() { return serial; }

void VoiceChatBridge::Start(const std::string& server, const std::string& domain, const std::string& issuer) {
    if (state != Idle && state != Failed) return;
    credentials = {server, domain, issuer, ""};
    state = Initializing;
    lastError.clear();
    ++serial;
    StartServices();
}

void VoiceChatBridge::Login(const std::string& playerName, const std::string& displayName) {
    if (state != Ready) return;
    state = LoggingIn;
    ++serial;
    Await(
        "login", [&](const VoiceChatDone& done) { Client()->Login(playerName, displayName, done); },
        [] {
            const auto client = Client();
            state = client->IsLoggedIn() ? LoggedIn : Ready;
            if (IsLoggedIn()) {  // with the microphone off
                client->MuteInput(true);
                inputMuted = true;
                Log::Info("voicechat app: logged in as " + client->PlayerId());
            } else {
                Log::Warning("voicechat app: login ended without a session");
            }
            ++serial;
        },
        [] { state = Ready; });
}

void VoiceChatBridge::Logout() {
    LeaveChannels();
    applied.clear();
    if (state != LoggedIn && state != LoggingIn) return;
    state = Ready;
    ++serial;
    const auto logout = [] {
        Await(
            "logout", [](const VoiceChatDone& done) { Client()->Logout(done); },
            [] {
                Log::Info("voicechat app: logged out");
                ++serial;
            },
            nothing);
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
    if (joined.erase(name) + joining.erase(name) == 0 || !IsLoggedIn()) return;
    ++serial;
    Await(
        "leave " + name, [&](const VoiceChatDone& done) { Client()->Leave(name, done); }, [] { ++serial; },
        nothing);
}

std::string VoiceChatBridge::Channels() {
    std::string text;
    for (const auto& name : joined) text += name + ";";
    for (const auto& name : joining) text += "+" + name + ";";
    return text;
}

std::string VoiceChatBridge::Participants() {
    std::string lines;
    if (!IsLoggedIn()) return lines;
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
    if (!IsLoggedIn() || (mode == sentMode && channel == sentChannel)) return;
    if (mode == oneChannel && !joined.contains(channel)) return;
    sentMode = mode;
    sentChannel = channel;
    using enum VoiceChatClient::Transmission;
    const auto to = mode == 0 ? None : mode == oneChannel ? OneChannel : AllChannels;
    Await(
        "transmission", [&](const VoiceChatDone& done) { Client()->SetTransmission(to, channel, done); },
        nothing, [] { sentMode = -1; });
}

void VoiceChatBridge::Set3D(const std::string& channel, float px, float py, float pz, float fx, float fy,
                            float fz, float ux, float uy, float uz) {
    if (!IsLoggedIn() || !joined.contains(channel)) return;
    Try("3d", [&] {
        const Vec3 place{px, py, pz};
        Client()->Set3DPosition(channel, place, place, {fx, fy, fz}, {ux, uy, uz}, true);
    });
}

void VoiceChatBridge::SetLocalMutes(std::string_view lines) {
    mutes.clear();
    for (const std::string_view line : Split(lines, '\n'))
        if (!line.empty()) mutes.emplace(line);
    if (!IsLoggedIn()) return;
    Try("mutes", [] {
        for (const auto& channel : Client()->ActiveChannels())
            for (const auto& participant : channel.Participants) ApplyMute(*participant);
    });
}

void VoiceChatBridge::MuteInput(bool muted) {
    if (!IsLoggedIn() || muted == inputMuted) return;
    inputMuted = muted;
    Try("input mute", [muted] { Client()->MuteInput(muted); });
}

void VoiceChatBridge::MuteOutput(bool muted) {
    if (!IsLoggedIn() || muted == outputMuted) return;
    outputMuted = muted;
    Try("output mute", [muted] { Client()->MuteOutput(muted); });
}

void VoiceChatBridge::SetVolumes(int input, int output) {
    if (!IsLoggedIn()) return;
    Try("volume", [&] {
        if (std::exchange(inputVolume, input) != input) Client()->SetInputVolume(std::clamp(input, -50, 50));
        if (std::exchange(outputVolume, output) != output)
            Client()->SetOutputVolume(std::clamp(output, -50, 50));
    });
}

void VoiceChatBridge::SetVad(int hangoverMs, int sensitivity) {
    constexpr int noiseFloor = 576;
    if (!IsLoggedIn() || (hangoverMs == vadHangover && sensitivity == vadSensitivity)) return;
    vadHangover = hangoverMs;
    vadSensitivity = sensitivity;
    const auto again = [] { vadSensitivity = unset; };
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
    if (state < Ready) return text;
    Try("devices", [&] {
        for (const auto& name : Client()->InputDevices()) text += name + ";";
        const std::string active = Client()->ActiveInputDevice();
        text += "=" + (active.empty() ? "-" : active);
    });
    return text;
}

bool VoiceChatBridge::SelectInput(const std::string& name) {
    if (state < Ready) return false;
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
    if (Device::IsPhone() || !IsLoggedIn()) return false;
    return Try("inject", [&] { on ? Client()->StartInjection(wavPath) : Client()->StopInjection(); });
}

int VoiceChatBridge::MicPermission() {
    if (Host::Current().MayRecord()) return 1;
    switch (microphone) {
        case Microphone::Asking: return 5;
        case Microphone::DeniedForGood: return 3;
        case Microphone::Denied: return 2;
        default: return 0;
    }
}

void VoiceChatBridge::AskMic() {
    if (microphone == Microphone::Asking) return;
    microphone = Microphone::Asking;
    Host::Current().AskToRecord([](Permission answer) {
        microphone = answer == Permission::Granted  ? Microphone::Granted
                     : answer == Permission::Denied ? Microphone::Denied
                                                    : Microphone::DeniedForGood;
        ++serial;
    });
}

std::string VoiceChatBridge::NextTokenAsk() {
    const auto ask = Tokens()->Next();
    if (!ask) return "";
    const auto& wish = ask->Wish;
    return fmt::format("{}\t{}\t{}\t{}\t{}", ask->Id, wish.Action, wish.FromUser, wish.Channel,
                       wish.TargetUser);
}

void VoiceChatBridge::GiveToken(int id, const std::string& token) { Tokens()->Give(id, token); }

std::string VoiceChatBridge::Describe() {
    std::string text = fmt::format(
        "state {} channels [{}] tx {}{} inMuted {} outMuted {} vol {}/{} vad {} mutes {} mic {}", state,
        Channels(), sentMode, sentMode == oneChannel ? " " + sentChannel : "", Flag(inputMuted),
        Flag(outputMuted), inputVolume, outputVolume, vadSensitivity, mutes.size(), MicPermission());
    if (state > Initializing) try {
            const auto client = Client();
            text += fmt::format(" loggedIn {} transmitting [{}]", Flag(client->IsLoggedIn()),
                                fmt::join(client->TransmittingChannels(), ","));
        } catch (const std::exception&) {
            // Says nothing about a client that cannot answer.
        }
    if (!lastError.empty()) text += " lastError '" + lastError + "'";
    return text;
}

void NoPlatformAuth::Register() {
    struct Nobody final : ServicesIdentity {
        std::string PlayerId() const override { return ""; }
        std::string AccessToken() const override { return ""; }
        std::string EnvironmentId() const override { return ""; }
    };
    if (!App::HasSignInPackage && ServicesCore::Current)
        ServicesCore::Current->Register(std::make_shared<Nobody>());
}

}  // namespace Velmora::VoiceCore
