#include "audio/voice/AccessTokenQueue.h"

#include "platform/core/Time.h"

namespace Velmora::VoiceCore {

using Platform::Time;

void AccessTokenQueue::Get(const TokenRequest& request, Answer answer) {
    const std::scoped_lock lock(_gate);
    _asks.push_back({_lastId + 1, request, std::move(answer), Time::Real()});
    ++_lastId;
}

std::optional<AccessTokenQueue::Ask> AccessTokenQueue::Next() {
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

void AccessTokenQueue::Give(int id, const std::string& token) {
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

}  // namespace Velmora::VoiceCore
