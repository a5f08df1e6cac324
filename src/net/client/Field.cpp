// GameClient: entering and leaving the city field, car states, and the clock of the server.
#include <bit>
#include <cmath>

#include "base/Clock.h"
#include "base/Spawn.h"
#include "net/client/ClientCore.h"
#include "net/messages/CarStates.h"
#include "net/messages/FieldEntry.h"

namespace Velmora::Protocol::GameServer {

std::future<bool> GameClient::EnterFieldAsync(std::uint32_t region, float x, float y, float z) {
    auto request = std::make_shared<PqEnterField>();
    request->Region = region;
    request->X = x;
    request->Y = y;
    request->Z = z;
    request->Channel = ~0u;

    // Send the request to every server once. The server that serves this class of messages gets it last. Any
    // server may reply, but the wait ends if the game server closes its connection.
    const auto game = _core->GameConnection();
    // The wait begins before the first send, so that a quick reply cannot arrive unnoticed. Null
    // in place of a test means that the first PrEnterField counts, whatever it contains.
    auto wait = _core->BeginWait<PrEnterField>(8000, game, nullptr, Waits::ReplyFrom::AnyServer);
    const auto server = _core->ConnectionFor(PqEnterField::ClassId);
    for (const auto& agent : _core->OpenAgents())
        if (agent != server) agent->Send(request);
    if (game && game != server) game->Send(request);
    if (server) server->Send(request);

    // The lambda is a temporary that is gone before the coroutine ends, and captures would go with
    // it. Parameters live in the coroutine's own frame, so the core and the wait are passed as
    // arguments.
    return Spawn(
        _core->Executor,
        [](std::shared_ptr<ClientCore> core, Waits::Pending pending) -> asio::awaitable<bool> {
            co_return co_await core->ReplyWaits.AwaitResult(std::move(pending)) != nullptr;
        }(_core->Hold(), std::move(wait)),
        asio::use_future);
}

void GameClient::LeaveField() {
    const auto request = std::make_shared<PqLeaveField>();
    for (const auto& agent : _core->OpenAgents()) agent->Send(request);
    SendGame(request);
}

void GameClient::SendMoveField(std::uint32_t region, float x, float y, float z) {
    auto request = std::make_shared<PqMoveField>();
    request->F14 = region;
    // These fields are integers that carry the bits of a float. A plain conversion would send
    // another value: 1.0f must go out as 0x3F800000, not as 1.
    request->V1 = std::bit_cast<std::uint32_t>(x);
    request->F4 = std::bit_cast<std::uint32_t>(y);
    request->F8 = std::bit_cast<std::uint32_t>(z);
    SendGame(request);
}

void GameClient::KeepAlive() {
    const auto request = std::make_shared<PqKeepAlive>();
    SendGame(request);
    for (const auto& agent : _core->OpenAgents()) agent->Send(request);
}

std::uint32_t GameClient::ServerNow() const {
    return static_cast<std::uint32_t>(Clock::MillisecondsWithSleep() + _core->ServerClockOffset);
}

void GameClient::SendCarStatus(float x, float y, float z, float yaw, float) {
    // A turn about the z axis: a yaw of pi/2 gives w and z of about 0.707. Until the clock is
    // synced, each call counts as 500 ms, however long ago the last one was.
    SendCarStatus(x, y, z, std::cos(yaw / 2), 0, 0, std::sin(yaw / 2), 0, 0, 0, 500, 0, 0, 0, 0x4800A1);
}

void GameClient::SendCarStatus(float x, float y, float z, float qw, float qx, float qy, float qz, float vx,
                               float vy, float vz, std::uint32_t interval, float wx, float wy, float wz,
                               std::uint32_t flags) {
    // Before the clock is synced, calls with an interval of 100 stamp 100, 200, 300 and so on.
    // _carTime has no lock, which is why only one thread may send car states.
    _carTime = _core->ClockSynced ? ServerNow() : _carTime + interval;
    auto state = std::make_shared<GopCarStatus>();
    // Widened before the shift, because 32 bits would lose the upper half of the id. Character 5
    // becomes 0x50000.
    state->ObjectId = std::uint64_t{CharacterId()} << 16;
    state->Time = _carTime;
    state->X = x;
    state->Y = y;
    state->Z = z;
    CarMotion motion;
    motion.Rotation = {qw, qx, qy, qz};
    motion.Velocity = {vx, vy, vz};
    motion.AngularVelocity = {wx, wy, wz};
    // Sets the bit for callers that pass their own flags; 0x4800A1 already contains it.
    motion.Flags = flags | 0x80;
    state->Rest = motion.ToRest();
    Send(std::move(state));
}

bool GameClient::UdpOn() const {
    const auto relay = _core->CurrentRelay();
    return relay && relay->IsOn();
}

std::int32_t GameClient::UdpStates() const { return _core->UdpStates(); }

std::int32_t GameClient::UdpSlotPort() const { return _core->UdpSlotPort; }

std::uint32_t GameClient::CityRegion(float x, float y) {
    auto index = [](float coordinate) -> std::uint32_t {
        // Rounds down, not towards zero: x = -1 belongs to region -1, and must not share region 0
        // with x = 1.
        const double number = std::floor(coordinate * 0.001953125);  // a region is 512 metres wide
        // Clamping would let NaN through, and converting NaN or a number outside the range to an
        // integer is undefined.
        if (std::isnan(number)) return 0;
        return static_cast<std::uint32_t>(
            static_cast<std::int32_t>(std::clamp(number, -2147483648.0, 2147483647.0)));
    };
    // The y index goes into the upper byte and the x index into the lower one, each raised by 128.
    // For x = 1000 and y = -600 the indices are 1 and -2, which gives 0x7E00 | 0x81 = 0x7E81. An
    // index fits its byte from -128 to 127.
    return (index(y) * 256 + 0x8000) | (index(x) + 128);
}

std::pair<std::uint64_t, std::u16string> GameClient::CarParamInfo(std::span<const std::uint8_t> raw) {
    auto bytesAt = [&raw](std::int64_t offset, std::int64_t size) {
        // Signed on purpose: if the block is shorter than `size`, the right side is negative and
        // the test still refuses the read.
        if (offset > static_cast<std::int64_t>(raw.size()) - size)
            throw IndexException("car parameters end early");
        return raw.data() + offset;
    };
    auto countAt = [&bytesAt](std::int64_t offset) {
        const auto value = LoadLittle<std::int32_t>(bytesAt(offset, 4));
        // A negative count would move later offsets backwards, and bytesAt checks only the upper
        // end.
        if (value < 0) throw IndexException("negative count in car parameters");
        return std::int64_t{value};
    };
    try {
        const auto id = LoadLittle<std::uint64_t>(bytesAt(9, 8));
        // A list of 4-byte entries of varying length pushes back what follows it. With 3 entries,
        // the length of the name is at 277 and its text at 281.
        const std::int64_t skipped = 4 * countAt(212);
        const std::int64_t length = countAt(265 + skipped);
        // Checks the whole text at once, so a huge length fails before the loop starts, and the
        // loop needs no checks.
        const std::uint8_t* units = bytesAt(269 + skipped, 2 * length);
        std::u16string name;
        for (std::int64_t i = 0; i < length; ++i) name += LoadLittle<char16_t>(units + 2 * i);
        return {id, name};
    } catch (const IndexException&) {
        // An id that was already read is dropped too, so the caller never gets half a result.
        return {0, u""};
    }
}

}  // namespace Velmora::Protocol::GameServer
