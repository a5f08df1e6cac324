// Composes the paint atlases of new cars on worker threads, and shows the finished ones, a few in each frame.
#include <fmt/format.h>

#include <algorithm>
#include <stop_token>
#include <utility>

#include "base/Files.h"
#include "base/Forever.h"
#include "base/Futures.h"
#include "base/Log.h"
#include "base/WorkerPool.h"
#include "car/building/CarBuilder.h"
#include "car/tables/CarFlags.h"
#include "platform/core/Perf.h"

namespace Velmora::World {

using namespace Platform;

namespace {

struct Job {
    std::function<Pixels()> Compose;  // null after StartJobs has passed it to the workers
    Ref<Texture2D> Atlas;             // null after the car has been destroyed
    std::string Car;
    double Start;                   // by Perf::T
    std::future<Pixels> Work = {};  // the result of Compose
};
// The atlases that are not shown yet, the oldest first.
std::vector<Job>& Jobs() {
    static auto& jobs = Forever<std::vector<Job>>();
    return jobs;
}

// Lets workers compose the oldest atlases of the cars that still exist. They are few at a time, because each
// one needs 1 MB of main memory until it is shown.
void StartJobs() {
    std::erase_if(Jobs(), [](const Job& job) { return job.Compose && !job.Atlas; });
    constexpr std::size_t most = 16;
    for (std::size_t i = 0; i < std::min(most, Jobs().size()); ++i) {
        Job& job = Jobs()[i];
        if (job.Compose) job.Work = WorkerPool::Shared().Run(std::exchange(job.Compose, nullptr));
    }
}

class AtlasPump final : public Component {
  public:
    void Update() override {
        static int id = -1;
        const Perf::Sample sample(id, "CarBuilder.AtlasPump", Profiler::UpdateSuffix);
        CarBuilder::FinishAtlases();
    }
    ~AtlasPump() override { _stop.request_stop(); }
    // For workers that wait for a silent disk.
    std::stop_token StopToken() const { return _stop.get_token(); }

  private:
    std::stop_source _stop;
};

// Copies the pixels into the texture. Returns how many milliseconds that took.
double Show(Texture2D& atlas, Pixels px) {
    const double start = Perf::T();
    constexpr int edge = PaintAtlas::Edge;
    atlas.Resize({.Width = edge, .Height = edge, .Levels = Texture::AllLevels});
    std::ranges::copy(px, atlas.Pixels().begin());
    atlas.Upload();
    atlas.DropPixels();
    PixelPool::Return(std::move(px));
    return Perf::T() - start;
}

void Finish(Job& job) {
    try {
        Pixels px = job.Work.get();
        if (!job.Atlas) return PixelPool::Return(std::move(px));
        const double copyingMs = Show(*job.Atlas, std::move(px));
        const double totalMs = Perf::T() - job.Start;
        Perf::Add(Perf::Load, copyingMs);
        if (copyingMs > 5 || totalMs > 200)
            Log::Info(fmt::format("build {}: atlas composed in {:.0f} ms (apply {:.1f} ms)", job.Car, totalMs,
                                  copyingMs));
    } catch (const std::exception& error) {
        if (job.Atlas) Log::Warning("build " + job.Car + ": atlas failed: " + error.what());
    }
}

}  // namespace

bool CarBuilder::AsyncAtlas() { return !CarFlags::Current().SyncAtlas; }

void CarBuilder::ComposeLater(const std::string& car, const Ref<Texture2D>& atlas,
                              std::function<Pixels()> work) {
    static Ref<AtlasPump> pump;
    if (!pump) {
        const auto object = SceneObject::Create("CarAtlasPump");
        object->SurviveLoads();
        pump = object->Add<AtlasPump>();
    }
    auto compose = [work = std::move(work), stop = pump->StopToken()] {
        // Wait for the disk if it is silent, because an atlas is only composed once.
        const Files::Patience patience(GameData::Root(), stop);
        return work();
    };
    Jobs().push_back({std::move(compose), atlas, car, Perf::T()});
    StartJobs();
}

void CarBuilder::FinishAtlases() {
    constexpr double longest = 4;  // milliseconds
    const double end = Perf::T() + longest;
    for (std::size_t i = 0; i < Jobs().size() && Perf::T() < end;) {
        if (!IsReady(Jobs()[i].Work)) {
            ++i;
            continue;
        }
        Job job = std::move(Jobs()[i]);
        Jobs().erase(Jobs().begin() + static_cast<std::ptrdiff_t>(i));
        Finish(job);
    }
    StartJobs();
}

void CarBuilder::ComposeNow(const TextureAsset& texture, const PaintFiles& paint) {
    Show(*texture, paint.Compose());
}

}  // namespace Velmora::World
