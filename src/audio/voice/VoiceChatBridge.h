// Gives the game logic access to a hosted voice-chat service, with simple functions and texts. No function
// waits for the service or throws. An error is stored in LastError, logged as a warning, and changes Serial.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Velmora::VoiceCore {

// Main thread only. In texts with several fields, the fields are separated by tabs, and each line ends with a
// line feed.
class VoiceChatBridge {
  public:
    static constexpr int Api = 1;  // the version of this interface
    enum : int { Idle = 0, Initializing = 1, Ready = 2, LoggingIn = 3, LoggedIn = 4, Failed = -1 };

    static int ApiVersion() { return Api; }
    // Names the service's client package, the version of the app, and the platform.
    static std::string PackageInfo();
    static int State();  // one of the numbers above, such as Ready
    static std::string LastError();
    // A number that changes whenever the state, the channels, the participants or the token requests may have
    // changed. To save time, read these only then.
    static int Serial();
    static std::string Describe();  // a summary for developers

    // Forgets all state and all settings, as after a start of the app. For tests.
    static void Reset();
    // Starts the service. Does nothing if it is starting or running.
    static void Start(const std::string& server, const std::string& domain, const std::string& issuer);
    // Logs the player in, if the state is Ready. The microphone is muted then, until you call
    // MuteInput(false).
    static void Login(const std::string& playerName, const std::string& displayName);
    // If the service refuses this, the state becomes LoggedIn again, and the microphone is muted as after a
    // login.
    static void Logout();

    // ---- Channels. JoinGroup and JoinPositional do nothing until State() is LoggedIn, a moment after Login

    static void JoinGroup(const std::string& name);
    // Joins a channel in which players hear those who are near them: up to the distance `audible`, and at
    // full volume up to `conversational`. `rolloff` is how strongly the volume falls in between, and `model`
    // is the service's number for the kind of fall.
    static void JoinPositional(const std::string& name, int audible, int conversational, float rolloff,
                               int model);
    static void Leave(const std::string& name);
    // Returns "name;" for each channel, and "+name;" while the player is still joining it.
    static std::string Channels();
    // Returns a line for each participant of each channel: channel, player id, display name, and 1 or 0 for
    // each of these: speaks now, is the player of this device, is muted.
    static std::string Participants();
    // Chooses who hears the player. Mode 0 is nobody, 2 only `channel`, and every other mode all channels.
    // Does nothing before the login, and for a `channel` that the player has not joined.
    static void SetTransmit(int mode, const std::string& channel);
    // Sets the player's position (p), forward direction (f) and upward direction (u) in a positional channel.
    static void Set3D(const std::string& channel, float px, float py, float pz, float fx, float fy, float fz,
                      float ux, float uy, float uz);
    // Sets which players this player does not hear. Each line consists of a channel and a player id. All
    // others are heard again.
    static void SetLocalMutes(std::string_view lines);

    // ---- Devices. MuteInput, MuteOutput, SetVolumes and SetVad do nothing before the login. If the service
    // refuses a setting, the next call tries again, even with the same value

    // While the player is in another app (App::IsInBackground), the microphone and the loudspeaker are always
    // muted. When he returns, these settings apply again.
    static void MuteInput(bool muted);
    static void MuteOutput(bool muted);
    static void SetVolumes(int input, int output);  // from -50 to 50
    // Sets how the service detects speech: for how long it goes on after the last sound, and a sensitivity
    // from 0 to 100.
    static void SetVad(int hangoverMs, int sensitivity);
    // Returns "name;" for each microphone, then "=" and the name of the active one, or "=-" if none is
    // active.
    static std::string InputDevices();
    // Returns false if there is no such microphone.
    static bool SelectInput(const std::string& name);
    // Sends the sound of a WAV file instead of the microphone's, or stops that. Returns false if this fails,
    // and always on phones.
    static bool Inject(const std::string& wavPath, bool on);
    // Whether the app may use the microphone: 0 the player was not asked yet, 1 yes, 2 no, 3 no and the
    // player cannot be asked again, 5 the player is being asked.
    static int MicPermission();
    static void AskMic();  // asks the player for the permission to use the microphone

    // ---- Access tokens, which the service needs and the game logic gets from the game server

    // Returns the oldest new request as one line without a line feed: id, action, user, channel, and target
    // user. Returns an empty text if there is none.
    static std::string NextTokenAsk();
    // Answers a request. An empty token means that the game server refused it.
    static void GiveToken(int id, const std::string& token);
};

// Allows the platform's services to start although the phone has no sign-in package. The app must call
// Register before the first scene.
class NoPlatformAuth {
  public:
    static void Register();
};

}  // namespace Velmora::VoiceCore
