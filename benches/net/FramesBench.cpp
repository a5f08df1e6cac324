// Measures the speed of encryption, compared with plain copying, and the time and memory allocations that a
// car state needs from an object to a network frame and back.
#include "net/transport/Frames.h"

#include <benchmark/benchmark.h>

#include "net/codec/PacketRegistry.h"
#include "net/messages/CarStates.h"
#include "net/messages/Messages.h"
#include "net/transport/PacketCipher.h"
#include "standins/phone/HeapUse.h"

namespace Velmora::Core::Net {
namespace {

// This is the baseline for Encrypt, so both use the same three sizes.
void Copy(benchmark::State& state) {
    const ByteBuffer from(static_cast<std::size_t>(state.range(0)), 1);
    ByteBuffer to(from.size());
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), from.size());
        benchmark::DoNotOptimize(to.data());
        // Makes the compiler assume that the copied bytes are read, so that it cannot leave out
        // the copy.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(Copy)->Arg(72)->Arg(1 << 10)->Arg(1 << 20);

void Encrypt(benchmark::State& state) {
    ByteBuffer data(static_cast<std::size_t>(state.range(0)), 1);
    for (auto _ : state) benchmark::DoNotOptimize(PacketCipher::Encrypt(data, 12345));
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(Encrypt)->Arg(72)->Arg(1 << 10)->Arg(1 << 20);

void CarStateThroughEncryptedFrame(benchmark::State& state) {
    using Packets::PacketRegistry;
    PacketRegistry::RegisterAssembly(Protocol::GameServer::ConnectionMessages());
    Protocol::GameServer::GopCarStatus car;
    car.Rest.resize(48);
    // The sender and the receiver each have their own key. Both must start with the same value,
    // and they live outside the loop because the frames form one continuous stream.
    std::uint32_t sendKey = 1, receiveKey = 1;
    const std::int64_t before = Testing::HeapUse::Allocations;
    for (auto _ : state) {
        // The writer is new in each iteration, so its buffer is part of the measured time and
        // allocations.
        Packets::PacketWriter frame(256);
        Frames::Write(car, sendKey, frame);
        const auto header = frame.Written().first(Frames::HeaderSize);
        // The header must be decoded first, because the length in it tells where the body ends.
        // The steps also have to use the receiver's key in the order of the stream.
        const std::uint32_t length = Frames::LengthOf(header, receiveKey);
        const auto body =
            Frames::DecryptBody(frame.Written().subspan(Frames::HeaderSize, length), receiveKey);
        benchmark::DoNotOptimize(PacketRegistry::Deserialize(body));
    }
    // This is a division of integers, so a few extra allocations outside the frames disappear in
    // the result: 5003 allocations in 1000 iterations are shown as 5.
    state.counters["allocations"] = static_cast<double>((Testing::HeapUse::Allocations - before) /
                                                        static_cast<std::int64_t>(state.iterations()));
}
BENCHMARK(CarStateThroughEncryptedFrame);

}  // namespace
}  // namespace Velmora::Core::Net
