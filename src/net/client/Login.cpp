// Coroutines that log in to the game server and its agent servers, and create and select characters.
#include <fmt/format.h>
#include <unistd.h>

#include <asio/redirect_error.hpp>
#include <asio/steady_timer.hpp>
#include <asio/use_awaitable.hpp>
#include <span>

#include "base/Spawn.h"
#include "base/Text.h"
#include "net/client/ClientCore.h"
#include "net/messages/Agents.h"
#include "net/messages/Characters.h"
#include "net/messages/Handshake.h"
#include "net/messages/LoginMessages.h"

namespace Velmora::Protocol::GameServer {

namespace {

std::u16string MachineName() {
    char name[256] = {};
    gethostname(name, sizeof name - 1);
    return ToUtf16(name);
}

void ReadCharacters(ClientCore& client, const std::vector<ByteBuffer>& objects) {
    std::vector<CharacterInfo> characters;
    for (const ByteBuffer& object : objects) {
        PacketReader reader(object);
        characters.push_back(CharacterInfo::Read(reader));
    }
    client.Characters.Set(std::move(characters));
}

// Returns the text that tells the player why the server refused the login.
std::string RefusalOf(const PrUserLogin& answer) {
    if (answer.ErrorCode == 4) return "ไอดีหรือรหัสผ่านไม่ถูกต้อง";
    return fmt::format("login ไม่ผ่าน (error {})", answer.ErrorCode);
}

std::string AddressOf(ClientCore& client, const PcGameAgentList::Agent& agent) {
    {
        std::scoped_lock lock(client.Mutex);
        if (client.Host == "127.0.0.1" || client.Host == "localhost") return client.Host;
    }
    return fmt::format("{}.{}.{}.{}", agent.Ip & 255, agent.Ip >> 8 & 255, agent.Ip >> 16 & 255,
                       agent.Ip >> 24);
}

// A connection to an agent server that is opened while the client may still be logging in to others.
struct Attempt {
    explicit Attempt(const Waits::Strand& strand) : End(strand, asio::steady_timer::time_point::max()) {}

    asio::steady_timer End;  // expires when the attempt has ended
    // The result, as soon as the attempt has ended. One of the two is null.
    std::shared_ptr<Connection> Connected;
    std::exception_ptr Error;
};

std::shared_ptr<Attempt> StartToConnect(ClientCore& client, const PcGameAgentList::Agent& agent) {
    const auto attempt = std::make_shared<Attempt>(client.Executor);
    Spawn(client.Executor, client.Connect(TcpConnector::Make(), AddressOf(client, agent), agent.Port, 6000),
          [attempt, running = client.Hold()](const std::exception_ptr& error,
                                             const std::shared_ptr<Connection>& connected) {
              attempt->Connected = connected;
              attempt->Error = error;
              attempt->End.expires_at(std::chrono::steady_clock::now());
          });
    return attempt;
}

// Replaces all open connections with new ones, at the same time, if the first of them has been open for too
// long: many servers close a connection on which nothing arrives for some seconds.
void ReplaceSilentConnections(ClientCore& client, std::span<std::shared_ptr<Attempt>> attempts,
                              std::span<const PcGameAgentList::Agent> agents) {
    constexpr std::chrono::seconds maxSilence(2);
    const Attempt& next = *attempts.front();
    if (!next.Connected || std::chrono::steady_clock::now() - next.End.expiry() < maxSilence) return;
    for (std::size_t i = 0; i < attempts.size(); ++i)
        if (attempts[i]->Connected) attempts[i] = StartToConnect(client, agents[i]);
}

asio::awaitable<void> LoginAgent(ClientCore& client, const PcGameAgentList::Agent& agent,
                                 const std::shared_ptr<Connection>& connection) {
    const std::string name = ToUtf8(agent.Name);
    auto wait = client.BeginWait<PrLoginAgent>(
        6000, connection, [id = agent.Id](const PrLoginAgent& answer) { return answer.AgentId == id; });
    auto login = std::make_shared<PqLoginAgent>();
    login->F10 = login->F18 = client.AccountId;
    login->F14 = client.CharacterId;
    login->Ip = 0x0100007F;
    login->Name = u"Native";
    // Queue the login before the connection starts, so that it is the first message, and is not encrypted
    // even if the server has already sent its key.
    connection->Send(login);
    client.AddConnection(connection, ClientCore::ServerKind::Agent, name);
    const auto answer = co_await client.AwaitReply<PrLoginAgent>(std::move(wait));
    if (client.IsDisposed()) co_return;
    if (!answer || answer->Result != 0) {
        client.WriteLog(fmt::format("agent {}: login failed", name));
        co_return;
    }
    client.RouteTo(connection, answer->ClassIds);
    client.WriteLog(
        fmt::format("agent {}@{}: serves {} packet classes", name, agent.Port, answer->ClassIds.size()));
}

}  // namespace

asio::awaitable<std::optional<std::string>> Login(std::shared_ptr<ClientCore> client, std::string host,
                                                  std::int32_t port, std::string user, std::string pass) {
    {
        std::scoped_lock lock(client->Mutex);
        client->Host = host;
    }
    const auto connector = TcpConnector::Make();
    std::shared_ptr<Connection> game;
    Waits::Pending accepted;
    try {
        game = co_await client->Connect(connector, host, port, 15'000);
        // Begin the wait before the connection starts, because the server speaks first.
        accepted = client->BeginWait<PcFirstAccept>(8000, game);
        // If a message of the game logic came first, the server would end the connection.
        game->BeginWith(Core::Packets::ClassOf<PqFirstPacket>);
        client->AddConnection(game, ClientCore::ServerKind::Game, "game");
    } catch (const std::exception& error) {
        co_return fmt::format("ต่อเซิร์ฟเวอร์ไม่ได้: {}", error.what());
    }
    // Lets the next login begin with another address of the host.
    const auto noReply = [&connector](const char* text) {
        connector->TryLast();
        return text;
    };
    if (!co_await client->AwaitReply<PcFirstAccept>(std::move(accepted)))
        co_return noReply("เซิร์ฟเวอร์ไม่ตอบ (ไม่มี PcFirstAccept)");

    auto first = std::make_shared<PqFirstPacket>();
    first->Version = GameClient::Version;
    first->F14 = GameClient::Country;
    first->MachineName = MachineName();
    const auto welcome = co_await client->Request<PrFirstPacket>(game, first, 6000);
    if (!welcome) co_return noReply("เซิร์ฟเวอร์ไม่ตอบ PqFirstPacket");
    if (welcome->Result != 0) co_return fmt::format("เซิร์ฟเวอร์ไม่รับ client นี้ (result {})", welcome->Result);

    auto login = std::make_shared<PqUserLogin>();
    login->S10 = ToUtf16(user);
    login->S18 = ToUtf16(pass);
    login->S1C = u"_";
    login->W50 = login->S10;
    const auto answer = co_await client->Request<PrUserLogin>(game, login, 6000);
    if (!answer) co_return noReply("เซิร์ฟเวอร์ไม่ตอบการ login");
    if (answer->Result != 1) co_return RefusalOf(*answer);

    client->AcceptLogin(*game);
    client->AccountId = answer->AccountId;
    ReadCharacters(*client, answer->Objects);
    client->WriteLog(
        fmt::format("logged in as account {}, {} character(s)", answer->AccountId, answer->Objects.size()));
    co_return std::nullopt;
}

asio::awaitable<std::uint8_t> CreateCharacter(std::shared_ptr<ClientCore> client, std::u16string name,
                                              std::uint8_t type) {
    auto request = std::make_shared<PqNewCharacter>();
    request->Name = std::move(name);
    request->F18 = type;
    const auto server = client->ConnectionFor(PqNewCharacter::ClassId);
    const auto answer =
        co_await client->Request<PrNewCharacter>(server, request, 6000, Waits::ReplyFrom::AnyServer);
    if (!answer) co_return 255;
    if (answer->Result == 0) ReadCharacters(*client, answer->Characters);
    co_return answer->Result;
}

asio::awaitable<std::optional<std::string>> Select(std::shared_ptr<ClientCore> client,
                                                   std::uint32_t characterId) {
    const auto server = client->ConnectionFor(PqSelectCharacter::ClassId);
    auto list = client->BeginWait<PcGameAgentList>(8000, server, nullptr, Waits::ReplyFrom::AnyServer);
    auto request = std::make_shared<PqSelectCharacter>();
    request->F10 = characterId;
    const auto answer =
        co_await client->Request<PrSelectCharacter>(server, request, 8000, Waits::ReplyFrom::AnyServer);
    if (!answer) {
        // The wait for the agent list must also run to its end, because it logs its own time-out.
        co_await client->AwaitReply<PcGameAgentList>(std::move(list));
        co_return "เลือกตัวละครไม่ได้ (เซิร์ฟเวอร์ไม่ตอบ)";
    }
    client->Selected.Set(answer);
    client->CharacterId = characterId;
    client->CharacterName.Set(answer->Character.Name);

    const auto agents = co_await client->AwaitReply<PcGameAgentList>(std::move(list));
    if (!agents) co_return std::nullopt;
    // Connect to all agent servers at the same time, because each of them may be far away.
    std::vector<std::shared_ptr<Attempt>> attempts;
    for (const PcGameAgentList::Agent& agent : agents->Agents)
        attempts.push_back(StartToConnect(*client, agent));
    for (std::size_t i = 0; i < attempts.size(); ++i) {
        const PcGameAgentList::Agent& agent = agents->Agents[i];
        ReplaceSilentConnections(*client, std::span(attempts).subspan(i),
                                 std::span(agents->Agents).subspan(i));
        try {
            asio::error_code ended;
            co_await attempts[i]->End.async_wait(asio::redirect_error(asio::use_awaitable, ended));
            if (attempts[i]->Error) std::rethrow_exception(attempts[i]->Error);
            co_await LoginAgent(*client, agent, attempts[i]->Connected);
        } catch (const std::exception& error) {
            if (client->IsDisposed()) break;
            client->WriteLog(fmt::format("agent {}: {}", ToUtf8(agent.Name), error.what()));
        }
    }
    co_return std::nullopt;
}

}  // namespace Velmora::Protocol::GameServer
