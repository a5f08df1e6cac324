// A stand-in for the game servers on loopback: one game server with agent servers and a relay, which speak
// the real protocol from the server's side. It plays one account's evening: login, character, agents, city
// field, and a second player who drives there and says hello.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "net/codec/Packet.h"

namespace Velmora::Demo {

class GameServer {
  public:
    using Message = std::shared_ptr<const Core::Packets::Packet>;

    struct Options {
        int Agents = 2;
        ByteBuffer CarSpec;  // sent to who enters the field
        // Where the second player is, one place for each tenth of a second, over and over; none without him.
        using Place = std::array<float, 2>;
        std::vector<Place> Round = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};

        // For tests of what can go wrong.
        int SilentAgent = 0;  // the port of one more agent
        std::uint8_t FirstResult = 0;
        std::uint8_t LoginResult = 1;
        std::uint32_t LoginError = 0;
        std::set<std::uint32_t> Unanswered;         // class ids of requests without an answer
        std::set<std::uint32_t> AnsweredByGame;     // of those that agents leave to the game server
        std::vector<std::uint32_t> ServedByAgents;  // class ids
        std::set<std::string> RefusingAgents;
    };

    static constexpr std::uint32_t Account = 1001;
    static constexpr std::uint32_t Character = 7;
    static constexpr std::uint32_t OtherCharacter = 8;

    explicit GameServer(Options options);
    // Closes everything and waits until nothing runs any more.
    ~GameServer();
    GameServer(const GameServer&) = delete;
    GameServer& operator=(const GameServer&) = delete;

    std::uint16_t Port() const;

    // What has arrived, with the name of the server that it reached: "game", an agent's name or "udp".
    std::vector<std::pair<std::string, Message>> Received() const;
    template <class T> int Count(const std::string& server) const {
        int count = 0;
        for (const auto& [name, message] : Received())
            if (name == server && &message->Class() == &Core::Packets::ClassOf<T>) ++count;
        return count;
    }

    // To everybody who has logged in to the game server. A RawPacket carries any body, damaged ones too.
    void Broadcast(const Message& message);
    // From the relay to the client that it heard last.
    void SendByRelay(const Core::Packets::Packet& message);
    // Stops and starts the relay's answers.
    void SilenceRelay(bool silent);
    // Ends the connections to one server, or to all, as when it goes down.
    void DropConnections(const std::string& server = "");

  private:
    struct State;
    std::shared_ptr<State> _state;
};

}  // namespace Velmora::Demo
