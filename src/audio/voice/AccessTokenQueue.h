// The hosted voice chat needs an access token of the game server before it lets a player log in or join a
// channel. Its client requests the tokens here, and the game logic gets them from the game server. Any thread
// may use this class.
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
    struct PendingRequest {
        int Id;
        TokenRequest Request;
        Answer Done;
        double Time;  // seconds since the start of the app
    };

    // Adds a request. Called by the client of the voice chat.
    void Get(const TokenRequest& request, Answer answer) override;

    // Returns the oldest request that the game logic does not know yet. Requests that it got earlier and has
    // not completed fail now if they are more than 20 seconds old.
    std::optional<PendingRequest> Next();
    // Answers a request with a token from the game server. An empty token means that the server refused it.
    // Does nothing if the request was completed before or has failed.
    void Complete(int id, const std::string& token);

    int Count() const { return _lastId; }  // the number of all requests so far

  private:
    std::mutex _mutex;
    std::vector<PendingRequest> _waiting;      // requests that the game logic does not know yet
    std::map<int, PendingRequest> _handedOut;  // requests that Next has returned, by their ids
    std::atomic<int> _lastId = 0;
};

}  // namespace Velmora::VoiceCore
