// Measures how long the sound thread needs for a buffer, which the loudspeaker plays in 21,333 µs.
#include <benchmark/benchmark.h>

#include "platform/Frame.h"
#include "platform/sound/Sound.h"

namespace Velmora::Platform {
namespace {

// Mixes 30 sounds at their own pitch or at another one.
void MixOf30Sounds(benchmark::State& state) {
    MainThread::Claim();
    const auto clip = Make<SoundClip>("clip", SoundData::Silence(48'000, 2, 48'000));
    const auto object = SceneObject::Create("sounds");
    for (int i = 0; i < 30; ++i) {
        const auto source = object->Add<SoundSource>();
        source->Clip = clip;
        source->Loops = true;
        if (state.range(0)) source->Pitch = 1.1f;
        source->Play();
    }
    std::vector<float> samples(2 * static_cast<std::size_t>(Sound::Output.BufferLength));
    for (auto unused : state) Sound::Render(samples);
    Destroy(object);
    Frame::Run(0);
}
BENCHMARK(MixOf30Sounds)->ArgName("pitch")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace Velmora::Platform
