// Composes the atlases of new cars beside the game, and shows each as soon as it is ready.
#include <fmt/format.h>

#include <chrono>

#include "base/Forever.h"
#include "base/Log.h"
#include "base/WorkerPool.h"
#include "car/building/CarBuilder.h"
#include "car/tables/CarFlags.h"
#include "platform/core/Perf.h"

namespace Velmora::World {

using namespace Platform;

namespace {

struct Job {
    std::future<Pixels> Work;
    Ref<Texture2D> Atlas;  // gone with the car
    std::string Car;
    double Start;
};
std::vector<Job>& Jobs() {
    static auto& jobs = Forever<std::vector<Job>>();
    return jobs;
}

class AtlasPump final : public Component {
  public:
    void Update() override {
        static int id = -1;
        const Perf::Sample sample(id, "CarBuilder.AtlasPump", Profiler::UpdateSuffix);
        CarBuilder::FinishAtlases();
    }
};

// Gives the milliseconds that it took.
double Show(Texture2D& atlas, Pixels px) {
    const double start = Perf::T();
    constexpr int edge = PaintAtlas::Edge;
    atlas.Resize({.Width = edge, .Height = edge, .Levels = Texture::AllLevels});
    std::ranges::copy(px, atlas.Pixels().begin());
    atlas.Upload();
    PixelPool::Return(std::move(px));
    return Perf::T() - start;
}

void Finish(Job& job) {
    try {
        Pixels px = job.Work.get();
        if (!job.Atlas) return PixelPool::Return(std::move(px));
        const double applying = Show(*job.Atlas, std::move(px)), all = Perf::T() - job.Start;
        Perf::Add(Perf::Load, applying);
        if (applying > 5 || all > 200)
            Log::Info(fmt::format("build {}: atlas composed in {:.0f} ms (apply {:.1f} ms)", job.Car, all,
                                  applying));
    } catch (const std::exception& error) {
        if (job.Atlas) Log::Warning("build " + job.Car + ": atlas failed: " + error.what());
    }
}

}  // namespace

bool CarBuilder::AsyncAtlas() { return !CarFlags::Now().SyncAtlas; }

void CarBuilder::ComposeLater(const std::string& car, const TextureAsset& atlas,
                              std::function<Pixels()> work) {
    static Ref<AtlasPump> pump;
    if (!pump) {
        const auto object = SceneObject::Create("CarAtlasPump");
        object->SurviveLoads();
        pump = object->Add<AtlasPump>();
    }
    Jobs().push_back({WorkerPool::Shared().Run(std::move(work)), atlas, car, Perf::T()});
}

void CarBuilder::FinishAtlases() {
    for (std::size_t i = Jobs().size(); i-- > 0;) {
        if (Jobs()[i].Work.wait_for(std::chrono::seconds(0)) != std::future_status::ready) continue;
        Job job = std::move(Jobs()[i]);
        Jobs().erase(Jobs().begin() + static_cast<std::ptrdiff_t>(i));
        Finish(job);
    }
}

void CarBuilder::ComposeNow(const TextureAsset& atlas, PaintAtlas& from) { Show(*atlas, from.Compose()); }

Pixels CarBuilder::CopyPx(const TextureAsset& t) {
    const std::span<const Colour32> from = t->Pixels();
    Pixels px = PixelPool::Rent(from.size());
    std::ranges::copy(from, px.begin());
    return px;
}

Pixels CarBuilder::MaskTo512(const TextureAsset& t) {
    constexpr int edge = PaintAtlas::Edge;
    const int width = t->Width();
    if (t->Height() != width || width < 2 * edge || width % edge != 0) return {};
    const int a = width / edge;
    const std::span<const Colour32> from = t->Pixels();
    Pixels px = PixelPool::Rent(PaintAtlas::Size);
    auto into = px.begin();
    for (int i = 0; i < edge; ++i)
        for (int j = 0; j < edge; ++j) {
            int r = 0, g = 0, b = 0, alpha = 0;
            for (int y = i * a; y < (i + 1) * a; ++y)
                for (const Colour32& c :
                     from.subspan(static_cast<std::size_t>(y * width + j * a), static_cast<std::size_t>(a)))
                    r += c.R, g += c.G, b += c.B, alpha += c.A;
            const auto mean = [count = a * a](int sum) { return static_cast<std::uint8_t>(sum / count); };
            *into++ = {mean(r), mean(g), mean(b), mean(alpha)};
        }
    return px;
}

}  // namespace Velmora::World
