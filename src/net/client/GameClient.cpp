/*
 * Puts the public calls of the client on top of one shared ClientCore. Login, character creation
 * and selection run as coroutines on its executor, while the caller holds a future. Incoming
 * messages wait in the core's inbox until Poll hands them to the game on the game's own thread.
 * Running work holds the core and not the client, so the destructor first closes everything and
 * waits for the end.
 */
#include "net/client/GameClient.h"

#include "base/Clock.h"
#include "base/IoThreads.h"
#include "base/Spawn.h"
#include "net/catalogue/Catalogue.h"
#include "net/client/ClientCore.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/Messages.h"

namespace Velmora::Protocol::GameServer {

namespace {

// Not used: to send nothing, the client passes null. The class is only registered because game logics may
// look up its class id.
struct NoRequest : Core::Packets::LocalPacket<NoRequest> {
    PACKET_NAME(NoRequest)
};

void RegisterMessages() {
    using Core::Packets::PacketRegistry;
    // A static local is initialised once, even if several threads create their first clients
    // together; the others wait here until the registration is complete.
    static const bool done = [] {
        PacketRegistry::RegisterAssembly(ConnectionMessages());
        PacketRegistry::RegisterAssembly(CatalogueClasses());
        PacketRegistry::Register(Core::Packets::ClassOf<NoRequest>);
        PacketRegistry::Register(Core::Packets::ClassOf<Disconnected>);
        return true;
    }();
    (void)done;
}

}  // namespace

GameClient::GameClient() {
    RegisterMessages();
    _core = ClientCore::Make();
}

GameClient::~GameClient() {
    IoThreads::WaitFor(DisposeAsync());
    // Tells a Poll further up the stack, whose handler has destroyed this client, to stop.
    _core->IsClientDestroyed = true;
}

std::shared_future<void> GameClient::DisposeAsync() {
    // Runs again in the destructor if the game has already called it. The shared future lets both
    // callers wait for the same end.
    _core->Dispose();
    return _core->Ended();
}

std::string GameClient::Host() const {
    // Login writes the host on another thread, so the text is copied under the lock.
    std::scoped_lock lock(_core->Mutex);
    return _core->Host;
}

std::uint32_t GameClient::AccountId() const { return _core->AccountId; }
std::uint32_t GameClient::CharacterId() const { return _core->CharacterId; }
const std::u16string& GameClient::CharacterName() const { return _core->CharacterName.Get(); }
const std::vector<CharacterInfo>& GameClient::Characters() const { return _core->Characters.Get(); }
std::shared_ptr<const PrSelectCharacter> GameClient::Selected() const { return _core->Selected.Get(); }

bool GameClient::Connected() const {
    const auto game = _core->GameConnection();
    return game && game->IsOpen();
}

void GameClient::SetLog(std::function<void(const std::string&)> log) {
    std::scoped_lock lock(_core->LogMutex);
    _core->Log = std::move(log);
}

std::future<std::optional<std::string>> GameClient::LoginAsync(std::string host, std::int32_t port,
                                                               std::string user, std::string pass) {
    // The coroutine goes on after this function has returned, so it receives its own strings and a
    // held core.
    return Spawn(_core->Executor,
                 Login(_core->Hold(), std::move(host), port, std::move(user), std::move(pass)),
                 asio::use_future);
}

std::future<std::pair<std::uint8_t, const std::vector<CharacterInfo>&>> GameClient::CreateCharacterAsync(
    std::u16string name, std::uint8_t type) {
    using Result = std::pair<std::uint8_t, const std::vector<CharacterInfo>&>;
    // The coroutine yields only the result byte, and asio::use_future would pass on just that. The
    // promise lets the handler add the list, read after the creation has ended, so that it
    // includes the new character.
    auto promise = std::make_shared<std::promise<Result>>();
    Spawn(_core->Executor, CreateCharacter(_core->Hold(), std::move(name), type),
          [promise, core = _core](const std::exception_ptr& error, std::uint8_t result) {
              if (error)
                  promise->set_exception(error);
              else
                  promise->set_value({result, core->Characters.Get()});
          });
    return promise->get_future();
}

std::future<std::optional<std::string>> GameClient::SelectAsync(std::uint32_t characterId) {
    return Spawn(_core->Executor, Select(_core->Hold(), characterId), asio::use_future);
}

void GameClient::Poll(const std::function<void(const std::string&, const Message&)>& handler) {
    constexpr std::int64_t maxMilliseconds = 50;
    const auto core = _core;  // keeps the inbox alive if the handler destroys this client
    // The time is checked only after a message, so each call handles at least one if there is any.
    // With handlers that take 20 ms each, three run, and the fourth message waits for the next
    // Poll.
    const std::int64_t end = Clock::Milliseconds() + maxMilliseconds;
    do {
        // Remove the message before the call. If the handler throws, the next Poll continues with the next
        // message.
        const auto entry = core->Inbox.Pop();
        if (!entry) {
            // Reached only when the inbox is empty, not when the time runs out with messages left.
            core->UnreadBytes = 0;
            return;
        }
        // The handler may destroy this client, so what follows uses only local variables and no
        // members.
        handler(entry->first, entry->second);
    } while (!core->IsClientDestroyed && Clock::Milliseconds() < end);
}

// Without this check, a missing message would crash the game, and sometimes only later and on another thread.
static void CheckNotNull(const GameClient::Message& message) {
    if (!message) throw ArgumentException("the message to send is null");
}

void GameClient::Send(Message message) {
    CheckNotNull(message);
    _core->Send(message);
}

void GameClient::SendGame(Message message) {
    CheckNotNull(message);
    // Without a game connection the message is dropped silently, but a null message throws even
    // then.
    if (const auto game = _core->GameConnection()) game->Send(std::move(message));
}

void GameClient::Request(Message request, std::string_view reply, std::function<bool(const Packet&)> accepts,
                         std::int32_t timeoutMs, std::function<void(const Message&)> done) {
    // The wait must exist before the request goes out, or a fast reply could be missed.
    auto wait = _core->ReplyWaits.Begin(reply, std::move(accepts), timeoutMs);
    // WaitAsync passes null here to wait without sending.
    if (request) _core->Send(request);
    // The handler does not use `core`, but holding it keeps ReplyWaits alive while the coroutine
    // waits in it.
    Spawn(_core->Executor, _core->ReplyWaits.AwaitResult(std::move(wait)),
          [done = std::move(done), core = _core->Hold()](const std::exception_ptr&, const Message& message) {
              // Called even after an error, because RequestAsync fills its promise only here.
              done(message);
          });
}

}  // namespace Velmora::Protocol::GameServer
