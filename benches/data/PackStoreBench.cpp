// Measures how fast the pack store reads many small files, compared with reading the same bytes directly; how
// fast the check of all files is, compared with hashing alone; how long it takes to load indexes; and how
// long readers wait for writers.
#include <benchmark/benchmark.h>

#include <random>
#include <thread>

#include "base/WorkerPool.h"
#include "data/delivery/DataBundles.h"
#include "data/store/DataPak.h"
#include "data/store/PackIndex.h"
#include "data/store/ShortHash.h"
#include "platform/assets/Resources.h"
#include "platform/device/App.h"
#include "standins/files/TempFolder.h"

namespace Velmora::World {
namespace {

constexpr int FileCount = 20'000, Groups = 10;

std::string PathOf(int i) { return "field/" + std::to_string(i % Groups) + "/" + std::to_string(i) + ".kqf"; }

// DataBundles::Verify reads from the app's own pack store, so the benchmarks use this store, too.
PackStore& MakeStore(const std::string& folder) {
    Platform::App::CommandLine = {"bench"};
    Platform::Resources::Put("config", "-pak -pakroot " + folder);
    return DataPak::Store();
}

// A pack store with 20,000 files of 2 to 200 KB.
struct City {
    City() {
        std::mt19937 random(1);
        ByteBuffer bytes(200'000);
        for (auto& byte : bytes) byte = static_cast<std::uint8_t>(random());
        for (int i = 0; i < FileCount; ++i)
            Store.Write(PathOf(i), std::span(bytes).first(2'000 + random() % 198'000));
        Store.Flush();
        for (int group = 0; group < Groups; ++group) {
            const std::string name = "field_" + std::to_string(group);
            Packs.emplace_back(Store.PakPath(name), FileHandle::Mode::Read);
            const ByteBuffer index = Files::ReadAll(Store.IdxPath(name));
            PackIndexReader reader(index);
            for (int i = 0; i < reader.Count(); ++i) {
                const PackIndexEntry entry = reader.Next();
                Locations.push_back({group, entry.Offset, entry.Size});
            }
        }
    }
    struct Location {
        int Pack;
        std::int64_t Offset, Size;
    };
    Testing::TempFolder Folder;
    PackStore& Store = MakeStore(Folder.Path);
    std::vector<FileHandle> Packs;
    std::vector<Location> Locations;
};

City& TheCity() {
    static City city;
    return city;
}

void ReadDirectly(benchmark::State& state) {
    City& city = TheCity();
    std::mt19937 random(static_cast<unsigned>(state.thread_index()));
    std::int64_t bytes = 0;
    for (auto _ : state) {
        const City::Location& location = city.Locations[random() % FileCount];
        ByteBuffer buffer(static_cast<std::size_t>(location.Size));
        city.Packs[static_cast<std::size_t>(location.Pack)].ReadAt(location.Offset, buffer);
        benchmark::DoNotOptimize(buffer.data());
        bytes += location.Size;
    }
    state.SetBytesProcessed(bytes);
}

// With the argument 1, another thread writes to the store at the same time.
void ReadFromStore(benchmark::State& state) {
    City& city = TheCity();
    std::jthread writer;
    if (state.range(0) && state.thread_index() == 0)
        writer = std::jthread([&](const std::stop_token& stop) {
            const ByteBuffer bytes(50'000);
            for (int i = 0; !stop.stop_requested(); ++i) {
                city.Store.Write("cars/" + std::to_string(i % 1000), bytes);
                city.Store.FlushEvery(100);
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        });
    std::mt19937 random(static_cast<unsigned>(state.thread_index()));
    std::int64_t bytes = 0;
    for (auto _ : state) {
        const std::string path = PathOf(static_cast<int>(random() % FileCount));
        ByteBuffer buffer;
        city.Store.Read(path, buffer);
        benchmark::DoNotOptimize(buffer.data());
        bytes += static_cast<std::int64_t>(buffer.size());
    }
    state.SetBytesProcessed(bytes);
}

BENCHMARK(ReadDirectly)->Threads(8)->UseRealTime();
BENCHMARK(ReadFromStore)->ArgName("writer")->Arg(0)->Arg(1)->Threads(8)->UseRealTime();

// Checks all files of the city against a list.
void Verify(benchmark::State& state) {
    City& city = TheCity();
    DataList list;
    std::int64_t bytes = 0;
    ByteBuffer buffer;
    for (int i = 0; i < FileCount; ++i) {
        city.Store.Read(PathOf(i), buffer);
        bytes += static_cast<std::int64_t>(buffer.size());
        list[PathOf(i)] = {static_cast<std::int64_t>(buffer.size()), ShortHash(buffer)};
    }
    std::size_t bad = 0;
    for (auto _ : state) bad += DataBundles::Verify(list, "", [](int) {}).size();
    if (bad > 0) state.SkipWithError("the files are not as listed");
    state.SetBytesProcessed(bytes * static_cast<std::int64_t>(state.iterations()));
}

// Hashes bytes that are already in main memory, on 6 threads, as Verify does if the computer has enough
// cores.
void HashAlone(benchmark::State& state) {
    const ByteBuffer bytes(100'000);
    const auto hash = [&bytes] {
        for (int i = 0; i < 1000; ++i) benchmark::DoNotOptimize(ShortHash(bytes));
    };
    for (auto _ : state) RunOnThreads({{"Hash", 6, hash}});
    state.SetBytesProcessed(6 * 1000 * 100'000 * static_cast<std::int64_t>(state.iterations()));
}

BENCHMARK(Verify)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(HashAlone)->Unit(benchmark::kMillisecond)->UseRealTime();

// The indexes of 30 packs with 100,000 files.
struct BigIndex {
    BigIndex() {
        for (int group = 0; group < 30; ++group) {
            const std::string name = "field_" + std::to_string(group);
            PackIndexWriter index(100'000 / 30, 0);
            for (int i = 0; i < 100'000 / 30; ++i)
                index.Add({"field/" + std::to_string(group) + "/" + std::to_string(i) + "_tile.kqf", i, 1});
            Files::Replace(Folder / (name + ".idx"), index.Bytes());
            FileHandle(Folder / (name + ".pak"), FileHandle::Mode::Write).Truncate(100'000);
        }
    }
    Testing::TempFolder Folder;
};

void LoadIndex(benchmark::State& state) {
    const BigIndex index;
    for (auto _ : state) PackStore store(index.Folder.Path);
}
BENCHMARK(LoadIndex)->Unit(benchmark::kMillisecond);

// Measures the longest time that a reader waits for the index while four threads write and flush.
void LongestWait(benchmark::State& state) {
    const BigIndex index;
    PackStore store(index.Folder.Path);
    std::vector<std::jthread> writers;
    for (int w = 0; w < 4; ++w)
        writers.emplace_back([&store, w](const std::stop_token& stop) {
            const ByteBuffer bytes(10'000);
            for (int i = 0; !stop.stop_requested(); ++i) {
                store.Write("field/" + std::to_string(i % 30) + "/" + std::to_string(w), bytes);
                if (i % 100 == 0) store.Flush();
            }
        });
    std::chrono::nanoseconds longest{};
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        benchmark::DoNotOptimize(store.SizeOf("field/7/77_tile.kqf"));
        longest = std::max<std::chrono::nanoseconds>(longest, std::chrono::steady_clock::now() - start);
    }
    state.counters["longest_us"] = static_cast<double>(longest.count()) / 1000;
}
BENCHMARK(LongestWait)->UseRealTime();

}  // namespace
}  // namespace Velmora::World
