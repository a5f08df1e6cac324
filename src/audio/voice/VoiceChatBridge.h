// The hosted voice chat, for the game logic: plain calls, and texts that it polls. No call waits, and none
// throws: a failure becomes LastError, a warning in the log and a step of Serial.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Velmora::VoiceCore {

// Tabs stand between the parts of a line, and lines end in a line feed. For the main thread.
class VoiceChatBridge {
  public:
    static constexpr int Api = 1;
    enum : int { Idle = 0, Initializing = 1, Ready = 2, LoggingIn = 3, LoggedIn = 4, Failed = -1 };

    static int ApiVersion() { return Api; }
    static std::string PackageInfo();
    static int State();
    static std::string LastError();
    // Moves on whenever one of these texts may have changed.
    static int Serial();
    static std::string Describe();  // for developers

    // Forgets the service and all that it was told, as at the start of the app.
    static void Reset();
    static void Start(const std::string& server, const std::string& domain, const std::string& issuer);
    static void Login(const std::string& playerName, const std::string& displayName);
    static void Logout();

    // ---- Channels

    static void JoinGroup(const std::string& name);
    // Players hear one another from where they are. The model is the client's own number.
    static void JoinPositional(const std::string& name, int audible, int conversational, float rolloff,
                               int model);
    static void Leave(const std::string& name);
    // "name;" for each, with a "+" in front while it is being joined.
    static std::string Channels();
    // Channel, player id, display name, then 1 or 0 for: speaks, is this player, is muted.
    static std::string Participants();
    // Mode 0 speaks to nobody, 2 to that channel, any other to all.
    static void SetTransmit(int mode, const std::string& channel);
    static void Set3D(const std::string& channel, float px, float py, float pz, float fx, float fy, float fz,
                      float ux, float uy, float uz);
    // Whom this player does not want to hear: a line each with channel and player id.
    static void SetLocalMutes(std::string_view lines);

    // ---- Devices

    static void MuteInput(bool muted);
    static void MuteOutput(bool muted);
    static void SetVolumes(int input, int output);  // -50 to 50
    // What counts as speech: how long it lasts on, and from 0 to 100.
    static void SetVad(int hangoverMs, int sensitivity);
    static std::string InputDevices();  // "name;" for each, "=", the active one or "-"
    static bool SelectInput(const std::string& name);
    // A WAV file in place of the microphone; not on phones.
    static bool Inject(const std::string& wavPath, bool on);
    // 0 not asked, 1 granted, 2 denied, 3 denied for good, 5 being asked.
    static int MicPermission();
    static void AskMic();

    // ---- Tokens, which the game logic gets from the game server

    // The oldest wish: number, action, user, channel, target user. Empty when there is none.
    static std::string NextTokenAsk();
    static void GiveToken(int id, const std::string& token);  // an empty one is a refusal
};

// Lets the platform's services start without the platform's own sign-in package. To be called before the
// first scene.
class NoPlatformAuth {
  public:
    static void Register();
};

}  // namespace Velmora::VoiceCore
