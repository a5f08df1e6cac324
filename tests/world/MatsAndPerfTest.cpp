// Tests the base materials of the game (Mats), and the measurement of where the time of a frame goes (Perf).
#include <gtest/gtest.h>

#include "formats/Mats.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/core/Perf.h"
#include "platform/core/Profiler.h"

namespace Velmora::World {
namespace {

using namespace Platform;

// Checks which calls of Mats share a material and which values they put into it, and then how Perf
// adds up times and passes them to hooks. Mats gives equal arguments of FxMesh the same material,
// while Standard makes a new one each time. Perf and Profiler keep their times in static state, so
// the steps of the second test build on each other, and both tests undo the switches, resources
// and hooks they change.
TEST(Mats, SharesMaterialsOnlyBetweenMeshesOfEffects) {
    MainThread::Claim();
    EXPECT_NE(Mats::Standard(), Mats::Standard());
    EXPECT_TRUE(Mats::CarPaint()->IsInstanced);
    const auto texture = Texture2D::White();
    const auto value = [](const auto& material, const char* name) { return material->Get(name).Float(); };
    const auto mesh = Mats::FxMesh(5, 2, true, false, texture);
    EXPECT_EQ(mesh, Mats::FxMesh(5, 2, true, false, texture));
    EXPECT_EQ(value(mesh, "_Src"), 5);
    // The blend factor 2 arrives as 1, while the factor 5 above stays as it is.
    EXPECT_EQ(value(mesh, "_Dst"), 1);
    EXPECT_EQ(value(mesh, "_FogBlack"), 1);
    EXPECT_EQ(value(mesh, "_Cull"), 2);
    EXPECT_EQ(value(Mats::FxMesh(5, 2, true, true, texture), "_Mask"), 14);

    const auto own = Mats::Fx(0x83, 5, 6);
    EXPECT_EQ(own->GetShader()->Name, Resources::Load<Material>("Materials/Fx")->GetShader()->Name);
    EXPECT_EQ(value(own, "_Op"), 2);
    EXPECT_EQ(value(own, "_FogBlack"), 0);
    EXPECT_EQ(Mats::Fx(1, 5, 2)->GetShader()->Name, Mats::FxAdd()->GetShader()->Name);
    EXPECT_EQ(Mats::D3dBlend(7), 1);
    // A switch shared by all callers. While it is on, factor 7 stays 7 instead of becoming 1, so
    // it must be turned off again for later tests.
    Mats::DstAlphaRaw() = true;
    EXPECT_EQ(Mats::D3dBlend(7), 7);
    Mats::DstAlphaRaw() = false;

    // Without their resources, Field still returns a material but CarGlass returns null, so
    // callers of CarGlass must expect that.
    Resources::Remove("Materials/Field");
    Resources::Remove("Materials/CarGlass");
    EXPECT_TRUE(Mats::Field());
    EXPECT_FALSE(Mats::CarGlass());
    Resources::Restore();
}

TEST(Perf, AddsUpTimesInEachFrameAndReportsSamples) {
    MainThread::Claim();
    int id = -1;
    { const Perf::Sample sample(id, "SkyDome", Profiler::LateSuffix); }
    // Without hooks there is nobody to ask for a number, so the id stays at -1 and is asked for
    // later.
    EXPECT_EQ(id, -1);
    std::vector<std::string> names;
    int added = 0;
    Perf::NamedId = [&](const std::string& name) { return names.push_back(name), 7; };
    Perf::NamedAdd = [&](int of, double ms, std::int64_t) { added += of == 7 && ms >= 0; };
    // Each sample ends with its turn of the loop, which makes two additions. The first stores 7 in
    // id, so the second does not ask again and names holds one entry.
    for (int i = 0; i < 2; ++i) const Perf::Sample sample(id, "SkyDome", Profiler::LateSuffix);
    EXPECT_EQ(names, (std::vector<std::string>{"SkyDome.Late"}));
    EXPECT_EQ(added, 2);
    // An exception from a hook reaches the caller, unless another exception is already being thrown.
    Perf::NamedAdd = [](int, double, std::int64_t) { throw InvalidOperationException("profiler"); };
    EXPECT_THROW(const Perf::Sample sample(id, "", ""), InvalidOperationException);
    const auto fail = [&] {
        const Perf::Sample sample(id, "", "");
        throw NotSupportedException("step");
    };
    EXPECT_THROW(fail(), NotSupportedException);
    // The first hook refers to local variables of this test, so the hooks must not outlive it.
    Perf::NamedId = {};
    Perf::NamedAdd = {};

    Frame::Run(0.1);
    Perf::Add(Perf::Stream, 1.5);
    Perf::Add(Perf::Stream, 1);
    Frame::Run(0.1);
    // Comes after the frame has ended, so it counts for the next one and LastText still says
    // npc=0. The stream time is 1.5 + 1 = 2.5.
    Perf::Add(Perf::Npc, 9);
    EXPECT_EQ(Perf::LastText(), " phys=0 ticks=0 stream=2.5 fx=0 main=0 load=0 ui=0 npc=0");
    EXPECT_EQ(Perf::Engine(), "");
    // On a busy machine, any stage of the frames above can have taken long enough to be listed.
    for (const auto stage :
         {Profiler::Frame, Profiler::Presenting, Profiler::Cameras, Profiler::LateUpdates, Profiler::Gui})
        Profiler::Record(stage, 0);
    // With the other stages set to 0, only this one is long enough to be listed. 3'100'000 is
    // shown as 3.
    Profiler::Record(Profiler::Updates, 3'100'000);
    EXPECT_EQ(Perf::Engine(), " Updates=3 Updates=3");
}

}  // namespace
}  // namespace Velmora::World
