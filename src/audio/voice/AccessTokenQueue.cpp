/*
 * Requests move from _waiting to _handedOut in Next, and leave through Complete or by expiring.
 * Old ones expire only inside Next, so the game logic must keep calling it. Answers run after the
 * mutex is released, because one that called Get again would otherwise lock it twice.
 */
#include "audio/voice/AccessTokenQueue.h"

#include "platform/core/Time.h"

namespace Velmora::VoiceCore {

using Platform::Time;

void AccessTokenQueue::Get(const TokenRequest& request, Answer answer) {
    const std::scoped_lock lock(_mutex);
    _waiting.push_back({_lastId + 1, request, std::move(answer), Time::Real()});
    ++_lastId;
}

std::optional<AccessTokenQueue::PendingRequest> AccessTokenQueue::Next() {
    constexpr double longestWait = 20;
    std::vector<PendingRequest> expired;
    std::optional<PendingRequest> next;
    {
        const std::scoped_lock lock(_mutex);
        const double now = Time::Real();
        for (auto entry = _handedOut.begin(); entry != _handedOut.end();) {
            // The age counts from Get, not from the handover: a request that has waited 25 seconds
            // is still returned once, and fails in the following call unless Complete comes first.
            if (now - entry->second.Time <= longestWait) {
                ++entry;
                continue;
            }
            expired.push_back(std::move(entry->second));
            entry = _handedOut.erase(entry);
        }
        if (!_waiting.empty()) {
            next = _waiting.front();
            _waiting.erase(_waiting.begin());
            _handedOut.emplace(next->Id, *next);
        }
    }
    for (const PendingRequest& request : expired)
        request.Done("", "voicechat app: no token from the game server");
    return next;
}

void AccessTokenQueue::Complete(int id, const std::string& token) {
    Answer done;
    {
        const std::scoped_lock lock(_mutex);
        const auto entry = _handedOut.find(id);
        if (entry == _handedOut.end()) return;
        // Taking the entry out under the lock ensures that Next cannot fail the same request too.
        done = std::move(entry->second.Done);
        _handedOut.erase(entry);
    }
    done(token, token.empty() ? "voicechat app: the game server refused the token" : "");
}

}  // namespace Velmora::VoiceCore
