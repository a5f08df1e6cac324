/*
 * Checks how the music of the app's start is begun, silenced, faded out and handed over to the
 * game. Begin creates the scene object BootMusic, whose sound source the tests inspect, and Take
 * gives the song to the game and ends the boot music. Resources, preferences and scene objects are
 * shared by the whole process, so each test runs in a fresh one and prepares its clip, start words
 * or stored volume before Begin.
 */
#include "boot/BootMusic.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <tuple>
#include <vector>

#include "base/Files.h"
#include "data/GameData.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/device/App.h"
#include "platform/device/Preferences.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/RunUntil.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::InFreshProcess;

// Starts the boot music with a silent clip.
void BeginSilentMusic() {
    Resources::Put("bootmusic", Make<SoundClip>("song", SoundData::Silence(480'000, 1, 48'000)));
    BootMusic::Begin();
    Frame::Run(0.1);
}

// Whether the next hundredth of a second contains any sound.
bool IsHeard() {
    // 960 floats are 480 for each of two channels, at 48,000 a second. Each call moves the sound
    // on, so two calls in a row hear different stretches.
    std::vector<float> samples(960);
    Sound::Render(samples);
    return std::ranges::any_of(samples, [](float sample) { return sample != 0; });
}

TEST(BootMusicTest, HandsTheSongOverToTheGame) {
    const Testing::TempFolder folder;
    InFreshProcess([&folder] {
        App::DataFolder = folder.Path;
        Preferences::SetFloat("set_master", 20);
        BootMusic::Begin();  // with the packaged clip
        EXPECT_EQ(Listener::Volume(), 1.25f);
        EXPECT_TRUE(Testing::RunUntil(IsHeard));
        EXPECT_FALSE(BootMusic::Take("sound/bgm/main/other.ogg"));
        // The capitals in the path do not matter. Once the song is taken, a second Take gives
        // nothing and another Begin creates no object.
        const auto song = BootMusic::Take("SOUND/BGM/main/mu_bgm_org_boot.ogg");
        ASSERT_TRUE(song);
        EXPECT_GT(song->Clip->Seconds(), 20);
        IsHeard();  // the sound system fades a stopped source out
        EXPECT_FALSE(IsHeard());
        EXPECT_FALSE(BootMusic::Take(BootMusic::Rel));
        BootMusic::Begin();
        EXPECT_FALSE(SceneObject::Find("BootMusic"));
    });
}

TEST(BootMusicTest, IsSilentWithoutAClipOrWithTheStartWord) {
    for (const char* words : {"", "-nobootmusic"})
        InFreshProcess([words] {
            // With a word, the clip stays in place, so only the word can prevent the music.
            if (*words)
                Resources::Put("config", words);
            else
                Resources::Remove("bootmusic");
            GameData::ReloadArgs();
            BootMusic::Begin();
            EXPECT_FALSE(SceneObject::Find("BootMusic"));
        });
}

TEST(BootMusicTest, AppliesAMasterVolumeThatTheDiskCouldNotReadAtFirst) {
    const Testing::TempFolder folder;
    InFreshProcess([&folder] {
        App::DataFolder = folder.Path;
        Files::Replace(folder / "preferences.json", R"({"set_master": 0.0})");
        // Reads fail until the call with 0. Meanwhile the volume stays at 1, and the stored 0 must
        // take effect later without another Begin.
        Demo::DiskFaults::FailReads(1 << 30);
        BeginSilentMusic();
        EXPECT_EQ(Listener::Volume(), 1);
        Demo::DiskFaults::FailReads(0);
        EXPECT_TRUE(Testing::RunUntil([] { return Listener::Volume() == 0; }));
    });
}

TEST(BootMusicTest, FadesOutWhenTheGamesMusicStarts) {
    const Testing::TempFolder folder;
    InFreshProcess([&folder] {
        App::DataFolder = folder.Path;
        BeginSilentMusic();
        const auto source = SceneObject::Find("BootMusic")->Get<SoundSource>();
        EXPECT_FLOAT_EQ(source->Volume, 0.7f);
        EXPECT_TRUE(source->Loops);
        EXPECT_TRUE(Listener::Find());
        // A scene change must destroy neither the source nor the listener.
        Scenes::Load(Scenes::Add([] {}));  // as after the first download
        Frame::Run(0.1);
        EXPECT_TRUE(source && source->IsPlaying() && Listener::Find());
        const std::tuple<const char*, float, float> changes[] = {
            {"set_mus", 3, 0.3f}, {"set_musOn", 0, 0}, {"set_musOn", 1, 0.3f}, {"set_mus", 7, 0.7f}};
        for (const auto& [preference, value, volume] : changes) {
            Preferences::SetFloat(preference, value);
            Frame::Run(0.6);
            EXPECT_FLOAT_EQ(source->Volume, volume) << preference << " is " << value;
        }
        // The first 0.6 s are enough to notice the new object, and from then on Take gives
        // nothing. After 0.5 s of fading the volume is 0.7 / 2 = 0.35, and 1.1 s after the fade
        // began the object is gone.
        SceneObject::Create("Bgm");
        Frame::Run(0.6);  // it looks for the game's music twice a second
        EXPECT_FALSE(BootMusic::Take(BootMusic::Rel));
        Frame::Run(0.5);
        EXPECT_FLOAT_EQ(source->Volume, 0.35f);
        Frame::Run(0.6);
        EXPECT_FALSE(SceneObject::Find("BootMusic"));
    });
}

}  // namespace
}  // namespace Velmora::World
