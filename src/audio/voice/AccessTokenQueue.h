// The hosted voice chat lets a player in, or into a channel, who shows it a token of the game server. Its
// client asks for them here, and the game logic fetches them. For any thread.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/sound/VoiceChat.h"

namespace Velmora::VoiceCore {

class AccessTokenQueue final : public Platform::VoiceChatTokens {
  public:
    struct Ask {
        int Id;
        TokenRequest Request;
        Answer Done;
        double At;  // seconds since the start of the app
    };

    void Get(const TokenRequest& request, Answer answer) override;

    // Hands the oldest one out; those that have been out for too long have failed.
    std::optional<Ask> Next();
    // An empty token is a refusal. Nothing happens for a wish that is not out.
    void Give(int id, const std::string& token);

    int Count() const { return _lastId; }  // of all wishes since the start

  private:
    std::mutex _gate;
    std::vector<Ask> _asks;
    std::map<int, Ask> _out;
    std::atomic<int> _lastId = 0;
};

}  // namespace Velmora::VoiceCore
