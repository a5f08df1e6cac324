// Interfaces to a hosted voice-chat service. The service comes as a client package for phones, on top of a
// services core that signs the player in. The phone's native app implements these interfaces with that
// package. Main thread only, except where noted.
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

// An error from the package. `Type` is the name of the error's type in the package.
class VoiceChatException : public Exception {
  public:
    VoiceChatException(std::string type, const std::string& message,
                       std::vector<VoiceChatException> inner = {}, bool isAggregate = false)
        : Exception(message), Type(std::move(type)), Inner(std::move(inner)), IsAggregate(isAggregate) {}

    std::string Type;
    std::vector<VoiceChatException> Inner;
    bool IsAggregate;  // this error only groups its inner errors
};

// Called once on the main thread, when an operation has ended. `error` is nullptr if it succeeded.
using VoiceChatDone = std::function<void(const VoiceChatException* error)>;

class VoiceChatParticipant {
  public:
    virtual ~VoiceChatParticipant() = default;
    virtual std::string Channel() const = 0;
    virtual std::string PlayerId() const = 0;
    virtual std::string DisplayName() const = 0;
    virtual bool IsSelf() const = 0;  // the player of this device
    virtual bool IsSpeaking() const = 0;
    virtual bool IsMuted() const = 0;
    virtual void MuteLocally(bool muted) = 0;  // silences this participant on this device only

    Event<> SpeechDetected, MuteChanged;
};

// Provides the access tokens that the service asks for. Any thread may call it.
class VoiceChatTokens {
  public:
    // What the player wants to do with the token, such as joining a channel.
    struct TokenRequest {
        std::string Issuer;
        double SecondsValid = 0;
        std::string TargetUser, Action, Channel, FromUser, Realm;
    };
    // Called once, on any thread, with the token, or with an empty token and the reason.
    using Answer = std::function<void(const std::string& token, const std::string& error)>;

    virtual ~VoiceChatTokens() = default;
    virtual void Get(const TokenRequest& request, Answer answer) = 0;
};

class VoiceChatClient {
  public:
    enum class Transmission { None, OneChannel, AllChannels };
    // How the volume of a positional channel depends on the distance between players.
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
    virtual void Login(const std::string& playerId, const std::string& displayName, VoiceChatDone done) = 0;
    virtual void Logout(VoiceChatDone done) = 0;
    virtual bool IsLoggedIn() const = 0;
    virtual std::string PlayerId() const = 0;

    // Joins a channel for speech, without text chat. In a positional channel, players hear those who are near
    // them.
    virtual void JoinGroup(const std::string& channel, VoiceChatDone done) = 0;
    virtual void JoinPositional(const std::string& channel, const Positional& properties,
                                VoiceChatDone done) = 0;
    virtual void Leave(const std::string& channel, VoiceChatDone done) = 0;
    virtual void LeaveAll(VoiceChatDone done) = 0;
    virtual std::vector<Channel> ActiveChannels() const = 0;
    virtual std::vector<std::string> TransmittingChannels() const = 0;

    virtual void SetTransmission(Transmission mode, const std::string& channel, VoiceChatDone done) = 0;
    // Speech detection: the client only sends while it detects speech. `hangoverMs` is from 0 to 60000,
    // `sensitivity` from 0 to 100.
    virtual void DisableAutomaticDetection(VoiceChatDone done) = 0;
    virtual void SetDetection(int hangoverMs, int noiseFloor, int sensitivity, VoiceChatDone done) = 0;
    virtual void Set3DPosition(const std::string& channel, const Vec3& speaker, const Vec3& listener,
                               const Vec3& forward, const Vec3& up, bool mayPan) = 0;

    virtual void MuteInput(bool muted) = 0;
    virtual void MuteOutput(bool muted) = 0;
    virtual void SetInputVolume(int volume) = 0;  // volumes are from -50 to 50
    virtual void SetOutputVolume(int volume) = 0;
    virtual std::vector<std::string> InputDevices() const = 0;
    virtual std::string ActiveInputDevice() const = 0;  // empty if there is none
    virtual void SelectInputDevice(const std::string& name, VoiceChatDone done) = 0;
    // Sends the sound of a WAV file instead of the microphone's.
    virtual void StartInjection(const std::string& wavPath) = 0;
    virtual void StopInjection() = 0;

    Event<const std::string&> ChannelJoined, ChannelLeft;
    Event<const std::shared_ptr<VoiceChatParticipant>&> ParticipantAdded, ParticipantRemoved;
    Event<> LoggedOut, Recovering, Recovered, RecoveryFailed;
};

// The identity of the player for the services core. The app provides it if the phone has no sign-in package
// that would (App::HasSignInPackage). Each value may be missing.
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
    virtual std::string VoiceChatPackage() const = 0;  // the name of the package, for the log
    virtual State InitializationState() const = 0;
    virtual void Initialize(const Credentials& voiceChat, VoiceChatDone done) = 0;
    virtual void Register(std::shared_ptr<ServicesIdentity> identity) = 0;
    // Returns nullptr before the services are initialised, and if there is no voice-chat package.
    virtual std::shared_ptr<VoiceChatClient> VoiceChat() const = 0;

    // The services core of this device, or nullptr if it has none. The phone's native app sets it.
    static inline std::shared_ptr<ServicesCore> Current;
};

}  // namespace Velmora::Platform
