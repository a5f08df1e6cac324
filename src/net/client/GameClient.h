// GameClient connects a game logic to the game servers. It logs in, enters the city, and sends and receives
// messages.
//
//     GameClient client;
//     client.SetLog([](const std::string& line) { std::puts(line.c_str()); });
//     if (auto refusal = client.LoginAsync(host, port, user, password).get()) return Show(*refusal);
//     client.SelectAsync(client.Characters()[0].CharacterId).get();
//     client.EnterFieldAsync(GameClient::CityRegion(x, y), x, y, z).get();
//     // in each frame:
//     client.Poll([&](const std::string& from, const GameClient::Message& message) {
//         switch (message->Id()) {
//             case GopCarStatus::ClassId: Move(static_cast<const GopCarStatus&>(*message)); break;
//             case Disconnected::ClassId: ...
//         }
//     });
//     client.SendCarStatus(x, y, z, yaw, speed);
//
// The futures do not throw if a server refuses something or does not reply. The comment of each function says
// what it returns then. A future can be ready before Poll has delivered the notices that the server sent
// before its reply. If they change what you show next, such as the members of a party, call Poll first.
//
// Any thread may call any function at any time, with two exceptions. Only one of LoginAsync,
// CreateCharacterAsync, SelectAsync and EnterFieldAsync may run at a time, so wait for its future before you
// call the next one. And only one thread, usually the one that runs the game, may call Poll, SendCarStatus
// and the destructor.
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

// Poll delivers this message when a connection has closed, unless a newer connection to the same server or a
// new login had already replaced it. The game can continue without an agent server, but not without the game
// server. After a new login, Poll may still deliver this message for a connection that had closed before. So
// end the game only if GameClient::Connected() is false, too.
struct Disconnected : Core::Packets::LocalPacket<Disconnected> {
    PACKET_NAME(Disconnected)

    std::string Who;  // "game" for the game server, or the name of the agent server
};

class GameClient {
  public:
    using Message = std::shared_ptr<const Packet>;

    // The version and the country code that the client tells the server.
    static constexpr std::uint32_t Version = 627;
    static constexpr std::uint8_t Country = 191;

    GameClient();
    // Calls DisposeAsync and waits until it is done.
    ~GameClient();
    GameClient(const GameClient&) = delete;
    GameClient& operator=(const GameClient&) = delete;

    // ---- State

    // The host of the last LoginAsync, even if that failed. "127.0.0.1" before the first one.
    std::string Host() const;
    std::uint32_t AccountId() const;    // 0 before the login
    std::uint32_t CharacterId() const;  // 0 before a character is selected
    // The name of the selected character. A later selection makes a new text and does not change this one, so
    // the reference stays valid as long as the client exists.
    const std::u16string& CharacterName() const;
    // All characters of the account. A later login or a new character makes a new list and does not change
    // this one.
    const std::vector<CharacterInfo>& Characters() const;
    // The last reply to a SelectAsync, or null before the first one.
    std::shared_ptr<const PrSelectCharacter> Selected() const;
    // Whether the connection to the game server is open. If the network fails without closing the connection,
    // this remains true for about a minute, but UdpOn() returns false after 5 seconds. If only this
    // connection has become silent, for example because the phone has a new address, UdpOn() can remain true.
    bool Connected() const;
    // Sets the function that writes the client's log lines. Several threads may call that function at the
    // same time.
    void SetLog(std::function<void(const std::string&)> log);

    // ---- Login (its steps are in Login.cpp). LoginAsync and SelectAsync return nothing on success, or else
    // a text that tells the player what went wrong.

    std::future<std::optional<std::string>> LoginAsync(std::string host, std::int32_t port, std::string user,
                                                       std::string pass);
    // Returns the result of the server and the list of characters. The result is 0 on success, and 255 if the
    // server did not reply.
    std::future<std::pair<std::uint8_t, const std::vector<CharacterInfo>&>> CreateCharacterAsync(
        std::u16string name, std::uint8_t type);
    // Selects the character with which the player plays, and logs in to the agent servers. Also succeeds if
    // an agent server refuses the login or does not reply.
    std::future<std::optional<std::string>> SelectAsync(std::uint32_t characterId);

    // ---- The city field, in which all players drive (Field.cpp)

    // Enters the city at this position. `region` must be CityRegion(x, y). Returns false if the server does
    // not reply.
    std::future<bool> EnterFieldAsync(std::uint32_t region, float x, float y, float z);
    void LeaveField();
    // Tells the game server the new position of the player, and the region that contains it. Call it whenever
    // CityRegion of the player's position has changed, because car states do not contain the region. The
    // stand-in server does not need it.
    void SendMoveField(std::uint32_t region, float x, float y, float z);
    // Tells all servers that the client is still there. Call it regularly, for example every 10 seconds.
    void KeepAlive();
    // The time of the server in milliseconds. It wraps around after 2^32, and goes on while the phone sleeps.
    // Until the server has sent its clock, this is Clock::MillisecondsWithSleep().
    std::uint32_t ServerNow() const;

    // Sends the state of the player's car to other players: through the relay while the relay replies, or
    // else through a server. `yaw` is in radians: at 0 the car looks along -y, and after a quarter turn
    // (pi/2) along x. CarMotion::Yaw reads it from another player's state. `speed` is not sent. The object id
    // of the player's car is CharacterId() * 65536.
    void SendCarStatus(float x, float y, float z, float yaw, float speed);
    // Sends the state of the car with its exact motion, in game space: position, rotation (a quaternion, w
    // first), velocity, angular velocity and flags (the function above sends 0x4800A1). `interval` is the
    // time since the last state in milliseconds. It is not sent: until the server has sent its clock, the sum
    // of the intervals is the time of the state.
    void SendCarStatus(float x, float y, float z, float qw, float qx, float qy, float qz, float vx, float vy,
                       float vz, std::uint32_t interval, float wx, float wy, float wz, std::uint32_t flags);
    // Whether car states are sent through the relay at the moment.
    bool UdpOn() const;
    // The number of car states received through the relay since it was last opened.
    std::int32_t UdpStates() const;
    // The port of the relay that was last assigned to this client, even before a new login. 0 if there was
    // none yet.
    std::int32_t UdpSlotPort() const;

    // Returns the number of the region that contains this position. Regions are squares of 512 x 512 metres.
    static std::uint32_t CityRegion(float x, float y);
    // Returns the id and the name in a raw block of car parameters, or (0, "") if the block is damaged.
    // MobileCarSpec::Data has another format.
    static std::pair<std::uint64_t, std::u16string> CarParamInfo(std::span<const std::uint8_t> raw);

    // ---- Messages

    // Calls the handler for each message that has arrived, on the calling thread. `from` is the name of its
    // connection: "game", the name of an agent server, or "udp" for the relay. Messages from "udp" were sent
    // by other players, and nothing says by which of them. So use these messages only to show cars. Replies
    // to requests are delivered here, too.
    //
    // Poll returns when there are no more messages, or after about 50 ms; the next call continues. Call it
    // regularly, even while you wait for a reply: if too many messages are waiting, the client stops reading
    // from the servers. The handler may destroy the client.
    void Poll(const std::function<void(const std::string& from, const Message& message)>& handler);
    // Sends a message to the agent server that serves its class, or else to the game server. Car states may
    // go through the relay. The message is lost if there is no connection, or if the server has not yet sent
    // its first message on it. Do not change the message after this call. Set all of its embedded objects
    // (fields of type Object): a message that lacks one cannot be written, and the connection is closed.
    // Throws an ArgumentException if the message is null.
    void Send(Message message);
    // Like Send, but always sends to the game server, even if an agent server serves the class.
    void SendGame(Message message);

    // Sends a request and returns the first reply of class T for which `match` returns true, or null if none
    // arrives in time. Without `match`, every message of class T is a reply. From other players, only car
    // states are considered.
    //
    // `match` runs on another thread, and the request continues even if its future is destroyed. So if the
    // player can close the panel that waits for the reply, `match` must not use the panel, and must return
    // false when the panel is gone. Otherwise, it takes the reply for which the next panel waits:
    //
    //     _list = client.RequestAsync<PrGetPartyList>(
    //         std::make_shared<PqGetPartyList>(),
    //         // Any thread may check whether a Ref is empty, but not use what it refers to.
    //         [panel = Ref<PartyPanel>(this)](const PrGetPartyList&) { return static_cast<bool>(panel); },
    //         5000);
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
    // Like RequestAsync, but sends nothing and only waits for a message.
    template <class T>
    std::future<std::shared_ptr<const T>> WaitAsync(std::function<bool(const T&)> match,
                                                    std::int32_t timeoutMs) {
        return RequestAsync<T>(nullptr, std::move(match), timeoutMs);
    }

    // Closes all connections. Messages that were sent before still have a moment to go out. All pending
    // requests end without a reply. The future becomes ready when no thread uses the client any more.
    std::shared_future<void> DisposeAsync();

  private:
    friend struct ClientCore;

    template <class T> static std::function<bool(const Packet&)> TestOf(std::function<bool(const T&)> match) {
        return [match = std::move(match)](const Packet& reply) {
            const auto* typed = dynamic_cast<const T*>(&reply);
            return typed && (!match || match(*typed));
        };
    }
    // Sends the request, and calls `done` with the first message for which `accepts` returns true, or with
    // null. `reply` is the name of the expected class, for the log.
    void Request(Message request, std::string_view reply, std::function<bool(const Packet&)> accepts,
                 std::int32_t timeoutMs, std::function<void(const Message&)> done);

    std::shared_ptr<ClientCore> _core;
    std::uint32_t _carTime = 0;  // the time of the last car state that was sent
};

}  // namespace Velmora::Protocol::GameServer
