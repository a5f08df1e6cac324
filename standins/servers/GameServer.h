// A stand-in for the game servers, on this machine: a game server with its agent servers and the relay. It
// speaks the real protocol. It serves a single account through the whole game: login, characters, agent
// servers and the city field. There, a second player drives around and says hello.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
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
        int Agents = 2;      // number of agent servers, named "agent1", "agent2", ...
        ByteBuffer CarSpec;  // the physics parameters that a player gets when entering the field
        // The positions of the second player's car, one for each tenth of a second. After the last one, the
        // car begins again at the first. If the list is empty, there is no second player.
        using Position = std::array<float, 2>;
        std::vector<Position> OtherCarPath = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
        // Whether to keep all received messages for Received and Count. This needs more and more memory.
        bool KeepsMessages = false;

        // The options below let tests simulate faults. Messages are given by their class ids.
        // The agent list gives these ports for these agents, in place of their own.
        std::map<std::string, int> OtherAgentPorts;
        std::string Address = "127.0.0.1";       // where all servers listen
        std::string AgentAddress = "127.0.0.1";  // the address of all agents in the agent list
        // If set, agents close a connection on which nothing arrives for this time after it was opened.
        std::optional<std::chrono::milliseconds> MaxAgentSilence;
        std::uint8_t FirstResult = 0;               // PrFirstPacket::Result
        std::uint8_t LoginResult = 1;               // PrUserLogin::Result
        std::uint32_t LoginError = 0;               // PrUserLogin::ErrorCode
        bool HasCharacter = true;                   // whether the account has a character at the login
        bool AssignsRelayEarly = false;             // before the reply to the login, not only in the field
        std::set<std::uint32_t> Unanswered;         // requests without a reply, and notices that are not sent
        std::set<std::uint32_t> AnsweredByGame;     // requests to agents to which the game server replies
        std::vector<std::uint32_t> ServedByAgents;  // messages that agents say they serve
        std::set<std::string> RefusingAgents;       // names of the agents that refuse the login
    };

    static constexpr std::uint32_t Account = 1001;
    static constexpr std::uint32_t Character = 7;       // the player's character
    static constexpr std::uint32_t OtherCharacter = 8;  // the second player's character

    explicit GameServer(Options options);
    // Closes all connections and waits until no thread uses the server any more.
    ~GameServer();
    GameServer(const GameServer&) = delete;
    GameServer& operator=(const GameServer&) = delete;

    // The port of the game server.
    std::uint16_t Port() const;

    // All messages received so far, each with the name of the server that received it: "game", the name of an
    // agent, or "udp" for the relay. Throws if Options::KeepsMessages is not set.
    std::vector<std::pair<std::string, Message>> Received() const;
    // Returns how many messages of class T this server has received. Throws like Received.
    template <class T> int Count(const std::string& server) const {
        int count = 0;
        for (const auto& [name, message] : Received())
            if (name == server && &message->Class() == &Core::Packets::ClassOf<T>) ++count;
        return count;
    }

    // Sends a message to all clients that have logged in to the game server. A RawPacket can carry any bytes,
    // even damaged ones.
    void Broadcast(const Message& message);
    // Sends a message through the relay, as if the second player had sent it. It goes to the client from
    // which the relay heard last.
    void SendByRelay(const Core::Packets::Packet& message);
    // While the relay is silent, it ignores all datagrams.
    void SetRelaySilent(bool silent);
    // Closes the connections of one server, or of all servers, as if it had crashed.
    void DropConnections(const std::string& server = "");

  private:
    struct State;
    std::shared_ptr<State> _state;
};

}  // namespace Velmora::Demo
