// The one object through which the game logic talks to the game servers.
//
//     GameClient client;
//     client.SetLog([](const std::string& line) { std::puts(line.c_str()); });
//     if (auto refusal = client.LoginAsync(host, port, user, password).get()) return Show(*refusal);
//     client.SelectAsync(client.Characters()[0].CharacterId).get();
//     client.EnterFieldAsync(GameClient::CityRegion(x, y), x, y, z).get();
//     // each frame:
//     client.Poll([&](const std::string& from, const GameClient::Message& message) {
//         switch (message->Id()) {
//             case GopCarStatus::ClassId: Move(static_cast<const GopCarStatus&>(*message)); break;
//             case Disconnected::ClassId: …
//         }
//     });
//     client.SendCarStatus(x, y, z, yaw, speed);
//
// Asynchronous operations never throw for a refusal or a time-out: they give nothing, false, a code, or a
// text for the player.
//
// Threads: any may call any operation at any time, but for two things. LoginAsync, CreateCharacterAsync,
// SelectAsync and EnterFieldAsync run one after the other: wait for the end of one before the next. And Poll,
// SendCarStatus and the destructor belong to the game's own thread.
#pragma once

#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "net/codec/Packet.h"
#include "net/messages/CharacterInfo.h"

namespace Velmora::Protocol::GameServer {

struct ClientCore;
struct PrSelectCharacter;

// Comes through the inbox when a connection has closed. The game goes on without an agent, but not without
// "game".
struct Disconnected : Core::Packets::LocalPacket<Disconnected> {
    PACKET_NAME(Disconnected)

    std::string Who;  // "game" or the agent's name
};

class GameClient {
  public:
    using Message = std::shared_ptr<const Packet>;

    static constexpr std::uint32_t Version = 627;
    static constexpr std::uint8_t Country = 191;

    GameClient();
    // Disposes of the client and waits until that is done.
    ~GameClient();
    GameClient(const GameClient&) = delete;
    GameClient& operator=(const GameClient&) = delete;

    // ---- State

    std::string Host() const;
    std::uint32_t AccountId() const;
    std::uint32_t CharacterId() const;
    // As they are now. A new login or character makes new ones, and these stay as they were, for as long as
    // the client lives.
    const std::u16string& CharacterName() const;
    const std::vector<CharacterInfo>& Characters() const;
    // The last answer to a selection, or null.
    std::shared_ptr<const PrSelectCharacter> Selected() const;
    bool Connected() const;
    // Receives the client's English log lines, on any thread and several at a time.
    void SetLog(std::function<void(const std::string&)> log);

    // ---- Login. Each gives nothing on success, else a text for the player.

    std::future<std::optional<std::string>> LoginAsync(std::string host, std::int32_t port, std::string user,
                                                       std::string pass);
    // The server's result, 0 on success and 255 without an answer, and the list of characters.
    std::future<std::pair<std::uint8_t, const std::vector<CharacterInfo>&>> CreateCharacterAsync(
        std::u16string name, std::uint8_t type);
    std::future<std::optional<std::string>> SelectAsync(std::uint32_t characterId);

    // ---- The city field

    std::future<bool> EnterFieldAsync(std::uint32_t region, float x, float y, float z);
    void LeaveField();
    void SendMoveField(std::uint32_t region, float x, float y, float z);
    void KeepAlive();
    // The server's clock in milliseconds.
    std::uint32_t ServerNow() const;

    // By the relay while it answers, else by TCP. `speed` is not sent. `yaw` is in radians: at 0 the car
    // looks along -y, after a quarter turn (pi / 2) along x. CarMotion::Yaw reads it from another player's
    // state.
    void SendCarStatus(float x, float y, float z, float yaw, float speed);
    // Rotation (w first), velocity, milliseconds since the last state, angular velocity, flags.
    void SendCarStatus(float x, float y, float z, float qw, float qx, float qy, float qz, float vx, float vy,
                       float vz, std::uint32_t interval, float wx, float wy, float wz, std::uint32_t flags);
    bool UdpOn() const;
    // Car states received since the relay was last opened.
    std::int32_t UdpStates() const;
    std::int32_t UdpSlotPort() const;

    static std::uint32_t CityRegion(float x, float y);
    // Id and name in a raw car-parameter block; (0, "") when it is damaged.
    static std::pair<std::uint64_t, std::u16string> CarParamInfo(std::span<const std::uint8_t> raw);

    // ---- Messages

    // Hands over the messages that have arrived, with the names of their connections, on the caller's thread.
    // It ends when there are no more, or after some 50 ms: the rest comes with the next call. Messages that
    // answered a request come here, too. Call it also while you wait for an answer: behind very much that
    // nobody has taken, the servers have to wait. What comes from "udp" is other players' word: believe it
    // about their cars, and nothing else. The handler may end the client.
    void Poll(const std::function<void(const std::string& from, const Message& message)>& handler);
    // To the agent that serves the class, else to the game server. The message must not change any more. Set
    // all of its embedded objects (fields of type Object): a message that lacks one cannot be written, which
    // ends the connection.
    void Send(Message message);
    void SendGame(Message message);

    // Sends the request and gives the first reply of class T that the test accepts, or null after the
    // time-out. The test runs on another thread. Of other players' messages only car states count.
    template <class T>
    std::future<std::shared_ptr<const T>> RequestAsync(Message request, std::function<bool(const T&)> match,
                                                       std::int32_t timeoutMs) {
        auto promise = std::make_shared<std::promise<std::shared_ptr<const T>>>();
        Request(std::move(request), T::SimpleName, TestOf<T>(std::move(match)), timeoutMs,
                [promise](const Message& reply) {
                    promise->set_value(std::static_pointer_cast<const T>(reply));
                });
        return promise->get_future();
    }
    // The same without a request.
    template <class T>
    std::future<std::shared_ptr<const T>> WaitAsync(std::function<bool(const T&)> match,
                                                    std::int32_t timeoutMs) {
        return RequestAsync<T>(nullptr, std::move(match), timeoutMs);
    }

    // Takes no more messages, sends for a moment those that wait, and closes everything. Every pending wait
    // ends with nothing. Complete when nothing runs any more.
    std::shared_future<void> DisposeAsync();

  private:
    friend struct ClientCore;

    template <class T> static std::function<bool(const Packet&)> TestOf(std::function<bool(const T&)> match) {
        return [match = std::move(match)](const Packet& reply) {
            const auto* typed = dynamic_cast<const T*>(&reply);
            return typed && (!match || match(*typed));
        };
    }
    void Request(Message request, std::string_view reply, std::function<bool(const Packet&)> accepts,
                 std::int32_t timeoutMs, std::function<void(const Message&)> done);

    std::shared_ptr<ClientCore> _core;
    std::uint32_t _carTime = 0;  // of the last state
};

}  // namespace Velmora::Protocol::GameServer
