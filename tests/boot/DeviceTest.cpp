// The music of the start, and what only some devices have.
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "boot/BootMusic.h"
#include "boot/DeviceBridges.h"
#include "data/GameData.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/device/App.h"
#include "platform/device/Preferences.h"
#include "standins/files/TempFolder.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/RunUntil.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::InFreshProcess;

// Replaces the packaged clip by ten seconds of silence, so that a test can look at the source
// without depending on the real song. The frame lets the new object start.
void BeginMusic() {
    Resources::Put("bootmusic", Make<SoundClip>("song", SoundData::Silence(480'000, 1, 48'000)));
    BootMusic::Begin();
    Frame::Run(0.1);
}

// In the next hundredth of a second.
bool IsHeard() {
    // Rendering uses up the sound, so each call hears the stretch after the previous one.
    std::vector<float> samples(960);
    Sound::Render(samples);
    return std::ranges::any_of(samples, [](float sample) { return sample != 0; });
}

TEST(BootMusicTest, HandsItsSongToTheGame) {
    const Testing::TempFolder folder;
    InFreshProcess([&folder] {
        App::DataFolder = folder.Path;
        Preferences::SetFloat("set_master", 20);
        BootMusic::Begin();  // with the packaged clip
        // The stored 20 must not be taken over as it is: the listener's volume ends at 1.25.
        EXPECT_EQ(Listener::Volume(), 1.25f);
        EXPECT_TRUE(Testing::RunUntil(IsHeard));
        // A request for another song is refused and leaves the music untouched, as the successful
        // Take below shows.
        EXPECT_FALSE(BootMusic::Take("sound/bgm/main/other.ogg"));
        const auto song = BootMusic::Take("SOUND/BGM/main/mu_bgm_org_boot.ogg");
        ASSERT_TRUE(song);
        EXPECT_GT(song->Clip->Seconds(), 20);
        IsHeard();  // it fades
        EXPECT_FALSE(IsHeard());
        EXPECT_FALSE(BootMusic::Take(BootMusic::Rel));
        // The music belongs to the game now, so a second Begin must not start it again.
        BootMusic::Begin();
        EXPECT_FALSE(SceneObject::Find("BootMusic"));
    });
}

TEST(BootMusicTest, FadesUnderTheMusicOfTheGame) {
    const Testing::TempFolder folder;
    InFreshProcess([&folder] {
        App::DataFolder = folder.Path;
        BeginMusic();
        const auto source = SceneObject::Find("BootMusic")->Get<SoundSource>();
        EXPECT_FLOAT_EQ(source->Volume, 0.7f);
        // An object with this name is the sign that the game plays its own music. The fade from
        // 0.7 reaches 0.35 after half a second and removes the object soon after a full one.
        SceneObject::Create("Bgm");
        Frame::Run(0.6);  // it looks twice a second
        EXPECT_FALSE(BootMusic::Take(BootMusic::Rel));
        Frame::Run(0.5);
        EXPECT_FLOAT_EQ(source->Volume, 0.35f);
        Frame::Run(0.6);
        EXPECT_FALSE(SceneObject::Find("BootMusic"));
    });
}

TEST(IosKeysTest, HasKeysOnlyForTests) {
    InFreshProcess([] {
        IosKeys::TestSet(4, true);
        EXPECT_FALSE(IosKeys::Available() || IosKeys::Connected() || IosKeys::IsDown(4));
    });
    // The start word needs a process of its own, and ReloadArgs has to run before the first key is
    // set.
    InFreshProcess([] {
        Resources::Put("config", "-ioskbtest");
        GameData::ReloadArgs();
        IosKeys::TestSet(4, true);
        // Holding a key is one press: Downs stays at 1.
        IosKeys::TestSet(4, true);
        IosKeys::TestSet(256, true);
        EXPECT_TRUE(IosKeys::IsDown(4));
        EXPECT_FALSE(IosKeys::IsDown(0) || IosKeys::IsDown(256));
        EXPECT_EQ(IosKeys::Downs[4], 1);
        Frame::Run(0.1);
        EXPECT_TRUE(IosKeys::Connected());
        IosKeys::Poll();
        EXPECT_EQ(IosKeys::State[4], 1);
        // The release is counted separately, in Ups.
        IosKeys::TestSet(4, false);
        EXPECT_EQ(IosKeys::Ups[4], 1);
    });
}

}  // namespace
}  // namespace Velmora::World
