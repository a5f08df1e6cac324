/*
 * Plays a game server, its agent servers and a relay for car states, all on the shared I/O threads
 * and with one State between them. Accept hands each new connection to AddConnection, whose
 * handler records incoming messages and lets Answer reply as the options demand. Entering the
 * field places a second car on its path, and from then on the loop SendOtherCar sends its states
 * through the relay. Loops and connections hold references to the State, so the destructor first
 * stops them and then waits until the last reference is gone.
 */
#include "standins/servers/GameServer.h"

#include <algorithm>
#include <asio/ip/tcp.hpp>
#include <asio/post.hpp>
#include <asio/redirect_error.hpp>
#include <asio/steady_timer.hpp>
#include <asio/strand.hpp>
#include <asio/use_awaitable.hpp>
#include <cmath>
#include <future>
#include <mutex>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/IoThreads.h"
#include "base/Lifetime.h"
#include "base/Random.h"
#include "base/Spawn.h"
#include "base/Text.h"
#include "net/catalogue/Catalogue.h"
#include "net/catalogue/chat/chat.h"
#include "net/catalogue/field/field.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/Agents.h"
#include "net/messages/CarStates.h"
#include "net/messages/Characters.h"
#include "net/messages/FieldEntry.h"
#include "net/messages/Handshake.h"
#include "net/messages/LoginMessages.h"
#include "net/messages/Messages.h"
#include "net/messages/Relay.h"
#include "net/transport/Connection.h"
#include "net/transport/PacketCipher.h"
#include "net/transport/TcpStream.h"
#include "standins/servers/Relay.h"

namespace Velmora::Demo {

using Core::Net::Connection;
using Core::Net::PacketCipher;
using Core::Packets::PacketRegistry;
using namespace Protocol::GameServer;

namespace {

// The object id of the second player's car.
constexpr std::uint64_t OtherCar = std::uint64_t{GameServer::OtherCharacter} << 16;

// The game server or an agent server. Each listens on a port of its own.
struct Listener {
    // Port 0 lets the system choose a free port. Port reads it from the bound acceptor, so it must
    // be declared after Acceptor. The strand keeps operations on the acceptor from running at the
    // same time.
    Listener(std::string name, const std::string& address)
        : Name(std::move(name)),
          Acceptor(asio::make_strand(IoThreads::Context()),
                   asio::ip::tcp::endpoint(asio::ip::make_address(address), 0)),
          Port(Acceptor.local_endpoint().port()) {}

    const std::string Name;
    asio::ip::tcp::acceptor Acceptor;
    const std::uint16_t Port;
};

// Makes the same character for the same id. Ids other than GameServer::Character share the second
// name.
CharacterInfo CharacterWithId(std::uint32_t id) {
    CharacterInfo character;
    character.CharacterId = id;
    character.Name = id == GameServer::Character ? u"Nok" : u"Somchai";
    character.Level = 12;
    return character;
}

}  // namespace

// Holds what the loops and handlers share. They may outlive a call of GameServer, so it must be
// owned by a shared_ptr.
struct GameServer::State : std::enable_shared_from_this<State> {
    explicit State(Options options)
        : Script(std::move(options)), SendTimer(asio::make_strand(IoThreads::Context())) {}

    // Separate from the constructor, because shared_from_this works only once a shared_ptr owns
    // the object.
    void Start();
    void Stop();
    // The loops that accept connections and send the state of the second car. Their arguments keep the
    // objects alive that they use.
    asio::awaitable<void> Accept(std::shared_ptr<State> running, std::shared_ptr<Listener> listener);
    asio::awaitable<void> SendOtherCar(std::shared_ptr<State> running);
    void AddConnection(const std::shared_ptr<Connection>& connection, const std::string& name);
    // Closes the connection if nothing arrives on it for this time.
    static void CloseIfSilent(const std::shared_ptr<Connection>& connection, std::chrono::milliseconds limit);
    // Replies to a message that the server `name` has received.
    void Answer(Connection& connection, const std::string& name, const Message& message);
    void AssignRelay(Connection& connection);
    PcGameAgentList AgentList() const;
    void AnnounceOtherPlayer(Connection& connection);
    void PlaceOtherCar(float x, float y);
    // Moves the second car to its next position.
    GopCarStatus NextStateOfOtherCar();
    void Record(const std::string& name, const Message& message) {
        if (!Script.KeepsMessages) return;
        std::scoped_lock lock(Mutex);
        Received.emplace_back(name, message);
    }
    // Returns the open connections of one server, or of all servers if the name is empty.
    std::vector<std::shared_ptr<Connection>> Connections(const std::string& server = "",
                                                         bool onlyLoggedIn = false) const {
        // Returns shared pointers in a copied list, so callers can send or close without holding
        // Mutex. The order is that of acceptance, so the last element is the newest connection.
        std::vector<std::shared_ptr<Connection>> open;
        std::scoped_lock lock(Mutex);
        for (const Client& client : Clients)
            if (client.Link->IsOpen() && (server.empty() || client.Server == server) &&
                (!onlyLoggedIn || client.IsLoggedIn))
                open.push_back(client.Link);
        return open;
    }

    // Constant after construction, so threads read it without a lock.
    const Options Script;
    // Filled by Start before the loops run and not changed afterwards, so it needs no lock.
    std::vector<std::shared_ptr<Listener>> Listeners;  // the game server, then the agents
    std::shared_ptr<Relay> CarRelay;
    asio::steady_timer SendTimer;
    // Written when messages arrive and read by the sending loop, which may run on another thread.
    std::atomic<bool> InField = false;
    std::atomic<std::size_t> PathIndex = 0;  // of the next position in OtherCarPath, modulo its size

    std::atomic<bool> Stopped = false;

    mutable std::mutex Mutex;  // guards the fields below
    Lifetime<State> Life;      // the loops and connections hold a reference to it
    struct Client {
        std::string Server;
        std::shared_ptr<Connection> Link;
        bool IsLoggedIn = false;
    };
    // Closed connections stay in this list until Stop, which is why Connections tests whether each
    // is open.
    std::vector<Client> Clients;
    std::vector<std::pair<std::string, Message>> Received;
};

void GameServer::State::Start() {
    // Must come first, because the calls of Hold below need a started lifetime.
    Life.Start(shared_from_this());
    // The game server has index 0 and "agent1" index 1. Port and AgentList rely on this order.
    Listeners.push_back(std::make_shared<Listener>("game", Script.Address));
    for (int i = 1; i <= Script.Agents; ++i)
        Listeners.push_back(std::make_shared<Listener>("agent" + std::to_string(i), Script.Address));
    // The State owns the relay, so a strong reference here would keep both alive forever.
    CarRelay = std::make_shared<Relay>(Script.Address, [self = weak_from_this()](const Message& message) {
        if (const auto state = self.lock()) state->Record("udp", message);
    });
    CarRelay->Start(Life.Hold());
    // Starts after the list is complete, because the first connection may already ask for the
    // ports of the agents.
    for (const auto& listener : Listeners)
        Spawn(listener->Acceptor.get_executor(), Accept(Life.Hold(), listener), asio::detached);
    Spawn(SendTimer.get_executor(), SendOtherCar(Life.Hold()), asio::detached);
}

void GameServer::State::Stop() {
    // Set before the acceptors are closed and the timer is cancelled, because the loops test it
    // when that wakes them.
    Stopped = true;
    // An acceptor must not be used by two threads at once, so it is closed on the strand where its
    // loop runs.
    for (const auto& listener : Listeners)
        asio::post(listener->Acceptor.get_executor(), [listener] {
            asio::error_code ignored;
            listener->Acceptor.close(ignored);
        });
    // Ends the current wait early. If the loop is not waiting at that moment, it notices Stopped
    // by itself after at most one more period of 100 ms.
    asio::post(SendTimer.get_executor(), [self = shared_from_this()] { self->SendTimer.cancel(); });
    CarRelay->Stop();
    std::shared_ptr<State> running;  // released last, because it may be the last reference
    decltype(Clients) clients;
    {
        // Shares the lock with AddConnection. A new connection is either in the list before the
        // swap, and gets disposed below, or finds Life released and is dropped.
        std::scoped_lock lock(Mutex);
        running = Life.Release();
        clients.swap(Clients);
    }
    // Runs without Mutex, since the handlers of the connections may take it. Emptying Clients also
    // breaks the cycle in which State and connections keep each other alive.
    for (const Client& client : clients) client.Link->DisposeAsync();
}

asio::awaitable<void> GameServer::State::Accept(std::shared_ptr<State>, std::shared_ptr<Listener> listener) {
    while (!Stopped) {
        asio::error_code error;
        asio::ip::tcp::socket socket(IoThreads::Context());
        co_await listener->Acceptor.async_accept(socket, asio::redirect_error(asio::use_awaitable, error));
        // Closing the acceptor also ends up here, and the loop condition then ends the loop. After
        // another error it accepts again.
        if (error) continue;
        AddConnection(std::make_shared<Connection>(std::make_shared<Core::Net::TcpStream>(std::move(socket))),
                      listener->Name);
    }
}

// The game server first sends the encryption key, without encrypting it. Connections to agent servers are not
// encrypted.
void GameServer::State::AddConnection(const std::shared_ptr<Connection>& connection,
                                      const std::string& name) {
    // Added before Start, so that the first message is not missed. The handler keeps the State
    // alive.
    connection->PacketReceived.Add([self = shared_from_this(), name](Connection& from,
                                                                     const Message& message) {
        self->Record(name, message);
        // Some messages to agents are answered over the newest open connection to the game server,
        // so such a connection must exist when they arrive. The name of the agent is still passed
        // on.
        const bool isAnsweredByGame = name != "game" && self->Script.AnsweredByGame.contains(message->Id());
        self->Answer(isAnsweredByGame ? *self->Connections("game").back() : from, name, message);
    });
    {
        std::scoped_lock lock(Mutex);
        // Stop has already released the lifetime, so this connection is not started.
        if (!Life) return;
        // The connection carries a reference to the lifetime, so the destructor of GameServer
        // waits for it too.
        connection->Tag = Life.Hold();
        Clients.push_back({name, connection});
    }
    if (name == "game" && !Script.Unanswered.contains(PcFirstAccept::ClassId)) {
        // The key itself is not sent. The packet carries just V1, V2 and Shift.
        const auto made = PacketCipher::MakeFirstAccept(Random::Next);
        auto accept = std::make_shared<PcFirstAccept>();
        accept->V1 = made.V1;
        accept->V2 = made.V2;
        accept->Shift = made.Shift;
        // Set before sending, because the client may reply with encrypted packets as soon as it
        // has this one.
        connection->SetReceiveKey(made.Key);
        connection->Send(accept);
        // Set after sending, or the packet with V1, V2 and Shift would itself be encrypted.
        connection->SetSendKey(made.Key);
    }
    if (name != "game" && Script.MaxAgentSilence) CloseIfSilent(connection, *Script.MaxAgentSilence);
    // Comes last, when the handlers and keys are in place.
    connection->Start();
}

void GameServer::State::CloseIfSilent(const std::shared_ptr<Connection>& connection,
                                      std::chrono::milliseconds limit) {
    // Shared by the two handlers, and atomic because they may run on different threads.
    const auto isSilent = std::make_shared<std::atomic<bool>>(true);
    connection->PacketReceived.Add([isSilent](Connection&, const Message&) { *isSilent = false; });
    // The handler holds the timer, which would otherwise be destroyed, and its wait cancelled,
    // when this method returns.
    const auto timer = std::make_shared<asio::steady_timer>(IoThreads::Context(), limit);
    // Checks once, when the limit has passed: with a limit of 500 ms, one message after 400 ms
    // keeps the connection open for good. The weak pointer lets the connection go earlier if
    // nobody else holds it.
    timer->async_wait([timer, isSilent, weak = std::weak_ptr(connection)](const asio::error_code&) {
        const auto open = weak.lock();
        if (open && *isSilent) open->CloseAsync();
    });
}

void GameServer::State::Answer(Connection& connection, const std::string& name, const Message& message) {
    // Messages that the test wants to stay unanswered have been recorded by now.
    if (Script.Unanswered.contains(message->Id())) return;
    if (dynamic_cast<const PqFirstPacket*>(message.get())) {
        auto answer = std::make_shared<PrFirstPacket>();
        answer->Result = Script.FirstResult;
        connection.Send(answer);
    } else if (dynamic_cast<const PqUserLogin*>(message.get())) {
        auto answer = std::make_shared<PrUserLogin>();
        answer->Result = Script.LoginResult;
        answer->ErrorCode = Script.LoginError;
        answer->AccountId = Account;
        // Without a character the list stays empty.
        if (Script.HasCharacter) answer->Objects = {CharacterWithId(Character).ToObjectBytes()};
        {
            std::scoped_lock lock(Mutex);
            // Marks the client before the answer is sent, so that a Broadcast right after the
            // login reaches it.
            for (Client& client : Clients) client.IsLoggedIn |= client.Link.get() == &connection;
        }
        // Sends the port of the relay even before the answer to the login. Entering the field
        // sends it again.
        if (Script.AssignsRelayEarly) AssignRelay(connection);
        connection.Send(answer);
    } else if (const auto* creation = dynamic_cast<const PqNewCharacter*>(message.get())) {
        auto answer = std::make_shared<PrNewCharacter>();
        CharacterInfo made = CharacterWithId(Character + 100);
        made.Name = creation->Name;
        // The answer lists the existing character as well as the new one, whose id is 100 higher.
        answer->Characters = {CharacterWithId(Character).ToObjectBytes(), made.ToObjectBytes()};
        connection.Send(answer);
    } else if (const auto* selection = dynamic_cast<const PqSelectCharacter*>(message.get())) {
        auto answer = std::make_shared<PrSelectCharacter>();
        answer->Character = CharacterWithId(selection->F10);
        connection.Send(answer);
        if (!Script.Unanswered.contains(PcGameAgentList::ClassId))
            connection.Send(std::make_shared<PcGameAgentList>(AgentList()));
    } else if (dynamic_cast<const PqLoginAgent*>(message.get())) {
        auto answer = std::make_shared<PrLoginAgent>();
        // The result is 1 for an agent that shall refuse and 0 for the others.
        answer->Result = Script.RefusingAgents.contains(name);
        // Looks up the id by name, so that it matches the one in the list that the client
        // received.
        for (const auto& agent : AgentList().Agents)
            if (ToUtf8(agent.Name) == name) answer->AgentId = agent.Id;
        answer->ClassIds.assign(Script.ServedByAgents.begin(), Script.ServedByAgents.end());
        connection.Send(answer);
    } else if (const auto* entry = dynamic_cast<const PqEnterField*>(message.get());
               entry && name == "game") {
        auto clock = std::make_shared<PcTimeSync_GS>();
        // Runs 1,000,000 ms, or 1000 seconds, ahead of the clock of this process. The sum wraps at
        // 32 bits.
        clock->F10 = static_cast<std::uint32_t>(Clock::Milliseconds()) + 1'000'000;
        connection.Send(clock);
        auto spec = std::make_shared<MobileCarSpec>();
        spec->Data = Script.CarSpec;
        connection.Send(spec);
        AssignRelay(connection);
        connection.Send(std::make_shared<PrEnterField>());
        if (!Script.OtherCarPath.empty()) AnnounceOtherPlayer(connection);
        // Must come before InField is set, because the sending loop reads PathIndex from then on.
        // With an empty path the index is set but not used.
        PlaceOtherCar(entry->X, entry->Y);
        InField = true;
    } else if (dynamic_cast<const PqLeaveField*>(message.get())) {
        InField = false;
    }
}

// Tells the client the port of the relay. The token is the same for each connection.
void GameServer::State::AssignRelay(Connection& connection) {
    auto slot = std::make_shared<MobileUdp>();
    slot->Port = CarRelay->Port();
    slot->Token = 42;
    connection.Send(slot);
}

PcGameAgentList GameServer::State::AgentList() const {
    PcGameAgentList list;
    // Starts at 1 to leave out the game server, so "agent1" gets id 101.
    for (std::size_t i = 1; i < Listeners.size(); ++i) {
        auto& agent = list.Agents.emplace_back();
        agent.Name = ToUtf16(Listeners[i]->Name);
        agent.Id = static_cast<std::uint32_t>(100 + i);
        // Puts the first part of the address into the lowest byte: localhost, with the parts 127,
        // 0, 0 and 1, becomes 0x0100007F.
        agent.Ip =
            LoadLittle<std::uint32_t>(asio::ip::make_address_v4(Script.AgentAddress).to_bytes().data());
        // An entry for this agent replaces its real port, which sends clients to another listener.
        const auto other = Script.OtherAgentPorts.find(Listeners[i]->Name);
        agent.Port = other == Script.OtherAgentPorts.end() ? Listeners[i]->Port : other->second;
    }
    return list;
}

// Announces the second player, who then says hello in the chat.
void GameServer::State::AnnounceOtherPlayer(Connection& connection) {
    auto announcement = std::make_shared<GopNewObject>();
    announcement->V0 = OtherCar;
    announcement->V1 = std::make_shared<OcParamDriver>();
    // The car is announced first, because the greeting refers to it by its object id.
    connection.Send(announcement);
    auto greeting = std::make_shared<GopMovChat>();
    greeting->V0 = OtherCar;
    greeting->F20 = CharacterWithId(OtherCharacter).Name;
    greeting->V2 = u"Hello! Follow me.";
    connection.Send(greeting);
}

// Puts the second car on its path, 2.5 seconds ahead of the point that is nearest to the player.
void GameServer::State::PlaceOtherCar(float x, float y) {
    // 25 positions at 100 ms each make up the 2.5 seconds. A change of the sending period must
    // change this too.
    constexpr std::ptrdiff_t lead = 25;
    const auto nearest = std::ranges::min_element(Script.OtherCarPath, {}, [=](const auto& position) {
        return std::hypot(position[0] - x, position[1] - y);
    });
    // May lie beyond the end of the path, since the reader takes it modulo the size. With 30
    // positions and the nearest at 10, it is 35, which means position 5.
    PathIndex = static_cast<std::size_t>(nearest - Script.OtherCarPath.begin() + lead);
}

GopCarStatus GameServer::State::NextStateOfOtherCar() {
    const std::size_t index = PathIndex++;
    const auto [x, y] = Script.OtherCarPath[index % Script.OtherCarPath.size()];
    // The first position follows the last, so the path is a closed loop. The path must not be
    // empty, which SendOtherCar checks.
    const auto [nextX, nextY] = Script.OtherCarPath[(index + 1) % Script.OtherCarPath.size()];
    // The direction to the next position. Driving along -y gives atan2(0, 1) = 0, and along +x
    // atan2(1, 0), a quarter turn.
    const float yaw = std::atan2(nextX - x, y - nextY);  // a car with yaw 0 looks along -y
    GopCarStatus car;
    car.ObjectId = OtherCar;
    car.Time = static_cast<std::uint32_t>(Clock::Milliseconds());
    car.X = x;
    car.Y = y;
    CarMotion motion;
    // A quaternion for a turn about the z axis, with the scalar first. It takes half the angle, so
    // a quarter turn gives about 0.707 for both numbers.
    motion.Rotation = {std::cos(yaw / 2), 0, 0, std::sin(yaw / 2)};
    car.Rest = motion.ToRest();
    return car;
}

// Sends the state of the second car ten times a second, only through the relay.
asio::awaitable<void> GameServer::State::SendOtherCar(std::shared_ptr<State>) {
    while (!Stopped) {
        // Cancelling the timer reports an error here instead of throwing. The test after the wait
        // then finds Stopped set.
        asio::error_code ignored;
        SendTimer.expires_after(std::chrono::milliseconds(100));
        co_await SendTimer.async_wait(asio::redirect_error(asio::use_awaitable, ignored));
        // Tested again, because Stopped and InField may have changed during the wait.
        if (!Stopped && InField && !Script.OtherCarPath.empty())
            CarRelay->Send(NextStateOfOtherCar(), OtherCharacter);
    }
}

GameServer::GameServer(Options options) : _state(std::make_shared<State>(std::move(options))) {
    // A GameClient does the same, but it may run in another process.
    PacketRegistry::RegisterAssembly(ConnectionMessages());
    PacketRegistry::RegisterAssembly(CatalogueClasses());
    // Comes after the registration, since clients may connect at once and their messages need the
    // registered classes.
    _state->Start();
}

GameServer::~GameServer() {
    _state->Stop();
    // Blocks until the loops and connections have given back their references, so none of them
    // runs after the server is gone.
    IoThreads::WaitFor(_state->Life.Ended());
}

std::uint16_t GameServer::Port() const { return _state->Listeners[0]->Port; }

std::vector<std::pair<std::string, GameServer::Message>> GameServer::Received() const {
    // Fails loudly, because an empty list would look as if nothing had arrived.
    if (!_state->Script.KeepsMessages) throw InvalidOperationException("this server keeps no messages");
    std::scoped_lock lock(_state->Mutex);
    return _state->Received;
}

void GameServer::Broadcast(const Message& message) {
    // Leaves out connections to agents and clients that have not sent a login yet.
    for (const auto& connection : _state->Connections("game", true)) connection->Send(message);
}

void GameServer::SendByRelay(const Packet& message) { _state->CarRelay->Send(message, OtherCharacter); }
void GameServer::SetRelaySilent(bool silent) { _state->CarRelay->Silent = silent; }

// Closes the connections of one server, or of all servers if the name is empty. The listeners go
// on accepting, so clients can connect again.
void GameServer::DropConnections(const std::string& server) {
    for (const auto& connection : _state->Connections(server)) connection->CloseAsync();
}

}  // namespace Velmora::Demo
