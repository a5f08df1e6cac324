// The hosted voice-chat service, as its client package and the services core below it offer it to the app. A
// phone brings its own package in behind these interfaces. All calls and events are for the main thread.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/Errors.h"
#include "base/Event.h"
#include "platform/core/Math.h"

namespace Velmora::Platform {

// What the packages report, with the name that the error's type has there.
class VoiceChatException : public Exception {
  public:
    VoiceChatException(std::string type, const std::string& message,
                       std::vector<VoiceChatException> inner = {}, bool isAggregate = false)
        : Exception(message), Type(std::move(type)), Inner(std::move(inner)), IsAggregate(isAggregate) {}

    std::string Type;
    std::vector<VoiceChatException> Inner;
    bool IsAggregate;  // stands for all of its inner errors
};

// Called once when something that takes time has ended; with its error, or none.
using VoiceChatDone = std::function<void(const VoiceChatException* error)>;

class VoiceChatParticipant {
  public:
    virtual ~VoiceChatParticipant() = default;
    virtual std::string Channel() const = 0;
    virtual std::string PlayerId() const = 0;
    virtual std::string DisplayName() const = 0;
    virtual bool IsSelf() const = 0;
    virtual bool IsSpeaking() const = 0;
    virtual bool IsMuted() const = 0;
    virtual void MuteLocally(bool muted) = 0;

    Event<> SpeechDetected, MuteChanged;
};

// Gives the service the tokens with which it lets a player in.
class VoiceChatTokens {
  public:
    struct TokenRequest {
        std::string Issuer;
        double SecondsValid = 0;
        std::string TargetUser, Action, Channel, FromUser, Realm;
    };
    // Called once, from any thread: with the token, or an empty one and why there is none.
    using Answer = std::function<void(const std::string& token, const std::string& error)>;

    virtual ~VoiceChatTokens() = default;
    virtual void Get(const TokenRequest& request, Answer answer) = 0;  // from any thread
};

class VoiceChatClient {
  public:
    enum class Transmission { None, OneChannel, AllChannels };
    struct Positional {
        int AudibleDistance, ConversationalDistance;
        float FadeIntensity;
        int FadeModel;
    };
    struct Channel {
        std::string Name;
        std::vector<std::shared_ptr<VoiceChatParticipant>> Participants;
    };

    virtual ~VoiceChatClient() = default;

    virtual void SetTokens(std::shared_ptr<VoiceChatTokens> tokens) = 0;
    virtual void Initialize(const std::string& logLevel, VoiceChatDone done) = 0;
    // The others' states arrive as they change.
    virtual void Login(const std::string& playerId, const std::string& displayName, VoiceChatDone done) = 0;
    virtual void Logout(VoiceChatDone done) = 0;
    virtual bool IsLoggedIn() const = 0;
    virtual std::string PlayerId() const = 0;

    // Channels carry sound only.
    virtual void JoinGroup(const std::string& channel, VoiceChatDone done) = 0;
    virtual void JoinPositional(const std::string& channel, const Positional& properties,
                                VoiceChatDone done) = 0;
    virtual void Leave(const std::string& channel, VoiceChatDone done) = 0;
    virtual void LeaveAll(VoiceChatDone done) = 0;
    virtual std::vector<Channel> ActiveChannels() const = 0;
    virtual std::vector<std::string> TransmittingChannels() const = 0;

    virtual void SetTransmission(Transmission mode, const std::string& channel, VoiceChatDone done) = 0;
    virtual void DisableAutomaticDetection(VoiceChatDone done) = 0;
    virtual void SetDetection(int hangoverMs, int noiseFloor, int sensitivity, VoiceChatDone done) = 0;
    virtual void Set3DPosition(const std::string& channel, const Vec3& speaker, const Vec3& listener,
                               const Vec3& forward, const Vec3& up, bool mayPan) = 0;

    virtual void MuteInput(bool muted) = 0;
    virtual void MuteOutput(bool muted) = 0;
    virtual void SetInputVolume(int volume) = 0;
    virtual void SetOutputVolume(int volume) = 0;
    virtual std::vector<std::string> InputDevices() const = 0;
    virtual std::string ActiveInputDevice() const = 0;  // empty without one
    virtual void SelectInputDevice(const std::string& name, VoiceChatDone done) = 0;
    // A WAV file in place of the microphone.
    virtual void StartInjection(const std::string& wavPath) = 0;
    virtual void StopInjection() = 0;

    Event<const std::string&> ChannelJoined, ChannelLeft;
    Event<const std::shared_ptr<VoiceChatParticipant>&> ParticipantAdded, ParticipantRemoved;
    Event<> LoggedOut, Recovering, Recovered, RecoveryFailed;
};

// What the sign-in package of the platform would tell the services, and the app tells in its place: each of
// them, or that there is none.
class ServicesIdentity {
  public:
    virtual ~ServicesIdentity() = default;
    virtual std::optional<std::string> PlayerId() const = 0;
    virtual std::optional<std::string> AccessToken() const = 0;
    virtual std::optional<std::string> EnvironmentId() const = 0;
};

class ServicesCore {
  public:
    enum class State { Uninitialized, Initializing, Initialized };
    struct Credentials {
        std::string Server, Domain, Issuer, Key;
    };

    virtual ~ServicesCore() = default;
    virtual std::string VoiceChatPackage() const = 0;  // its name
    virtual State InitializationState() const = 0;
    virtual void Initialize(const Credentials& voiceChat, VoiceChatDone done) = 0;
    virtual void Register(std::shared_ptr<ServicesIdentity> identity) = 0;
    // None before the services are initialised, or without the package.
    virtual std::shared_ptr<VoiceChatClient> VoiceChat() const = 0;

    // The one of this device; none where there is none.
    static inline std::shared_ptr<ServicesCore> Current;
};

}  // namespace Velmora::Platform
