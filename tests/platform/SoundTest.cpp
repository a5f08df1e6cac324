// Tests of sound sources, the mixer, sound files and the voice codec. The tests call Sound::Render, as the
// loudspeaker does, and measure what is heard.
#include "platform/sound/Sound.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <future>
#include <limits>
#include <numbers>
#include <random>
#include <thread>

#include "base/Errors.h"
#include "base/Files.h"
#include "platform/Frame.h"
#include "platform/device/App.h"
#include "platform/sound/VoiceCodec.h"
#include "standins/files/SoundFiles.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"

namespace Velmora::Platform {
namespace {

// A sine wave with the peak 0.5 has a root mean square of 0.5 / sqrt(2), about 0.354. This is what
// Hear returns for the plain tone at full volume.
constexpr float toneStrength = 0.5f / std::numbers::sqrt2_v<float>;  // of Testing::OggTone

// For a steady tone, this number stays the same wherever in the wave the measurement begins, so
// the tests can compare it with a tolerance of a few hundredths.
struct Heard {
    float Left, Right;  // the root mean square of each channel
};

// Renders the next part of the mix.
Heard Hear(double seconds) {
    // The mix has 48000 frames per second, with the left and the right sample of a frame next to
    // each other: Hear(0.1) asks for 4800 frames, which are 9600 floats, in a single call of
    // Render. The call also moves the playing sounds on by that time, so even a result that is
    // thrown away counts for later positions.
    std::vector<float> samples(static_cast<std::size_t>(seconds * 48000) * 2);
    Sound::Render(samples);
    double left = 0, right = 0;
    for (std::size_t i = 0; i < samples.size(); i += 2) {
        left += samples[i] * samples[i];
        right += samples[i + 1] * samples[i + 1];
    }
    // Has to be at least 1, so `seconds` must cover one frame or more. Otherwise, 0 would be
    // divided by 0.
    const double frames = static_cast<double>(samples.size()) / 2;
    return {static_cast<float>(std::sqrt(left / frames)), static_cast<float>(std::sqrt(right / frames))};
}

// Renders the next part of the mix after a change of the volume. The call of Render in which the volume
// changes gradually does not count.
Heard HearAfterChange(double seconds) {
    // These 480 frames take up the fade. They still use up 0.01 s of the sound, which the tests
    // have to add when they calculate a position.
    Hear(0.01);
    return Hear(seconds);
}

// Sound and Listener are used through static functions, so their state outlives a test. The
// fixture destroys the objects that were made with Object(). What a test changes in the static
// state, it has to set back itself.
class SoundTest : public testing::Test {
  protected:
    SoundTest() { MainThread::Claim(); }
    ~SoundTest() override {
        // The order counts: the objects are destroyed first, then a frame runs, and only then is
        // the mix rendered, so that the fading ends are used up here and not heard in the next
        // test.
        for (const auto& object : _made) Destroy(object);
        Frame::Run(0.1);
        Hear(0.01);  // the end of the fading sounds
    }
    Ref<SceneObject> Object(const Vec3& position = {}) {
        // The list holds a reference to each object until the destructor of the fixture destroys
        // it, so a test can use the returned object without cleaning up.
        _made.push_back(SceneObject::Create());
        _made.back()->SetPosition(position);
        return _made.back();
    }
    static Asset<SoundClip> Tone(double seconds) {
        return SoundClip::FromPackage("tone", Testing::OggTone(seconds));
    }

  private:
    std::vector<Ref<SceneObject>> _made;
};

TEST_F(SoundTest, PlaysAClipToItsEndWithVolumeAndPitch) {
    const auto source = Object()->Add<SoundSource>();
    source->Clip = Tone(0.5);
    EXPECT_NEAR(source->Clip->Seconds(), 0.5, 1e-3);
    EXPECT_FALSE(source->IsPlaying());
    source->Play();
    EXPECT_NEAR(Hear(0.1).Left, toneStrength, 0.02f);
    EXPECT_NEAR(source->Position(), 0.1, 1e-3);
    source->Volume = 0.5f;
    source->Pitch = 2;
    // Volume and Pitch were only assigned so far. The frame lets the source pass them on before
    // the mix is rendered again.
    Frame::Run(0.1);
    EXPECT_NEAR(HearAfterChange(0.09).Right, toneStrength / 2, 0.02f);
    // 0.1 s were played at normal speed, then 0.01 + 0.09 s at double speed: 0.1 + 2 * 0.1 = 0.3.
    EXPECT_NEAR(source->Position(), 0.3, 1e-3);
    source->SetPosition(0.45);
    EXPECT_NEAR(source->Position(), 0.45, 1e-3);
    // At double speed, 0.02 s lead from 0.45 to 0.49, just before the end at 0.5. The next 0.01 s
    // would lead to 0.51, so the source stops by itself.
    Hear(0.02);
    EXPECT_TRUE(source->IsPlaying());
    Hear(0.01);
    EXPECT_FALSE(source->IsPlaying());
    EXPECT_EQ(Hear(0.1).Left, 0);

    source->Play();
    // The pitch is still 2 here. Neither the position before the start nor a pitch of 0 or below
    // may move the sound forward, so the position has to stay at the start through both rounds.
    source->SetPosition(-1);
    for (const float pitch : {0, -1}) {  // stands still
        source->Pitch = pitch;
        Frame::Run(0.1);
        Hear(0.1);
        EXPECT_LT(source->Position(), 1e-3);
    }
    source->Pitch = 2;
    source->Loops = true;
    source->Play();
    // 0.6 s at double speed are 1.2 s of a clip of 0.5 s: two whole rounds and 0.2 s of the third.
    Hear(0.6);  // at double speed
    EXPECT_TRUE(source->IsPlaying());
    EXPECT_NEAR(source->Position(), 0.2, 1e-3);
    // An inactive object silences its source. Play has no effect until the object is active again,
    // and it does not start later by itself: the test calls Play once more.
    source->Object()->SetActive(false);
    EXPECT_EQ(HearAfterChange(0.1).Left, 0);
    source->Play();
    EXPECT_FALSE(source->IsPlaying());
    source->Object()->SetActive(true);
    source->Play();
    // The source is playing when it loses its clip. Play without a clip must end the old sound
    // instead of letting it go on.
    source->Clip = {};  // for example because the disk could not read the next song
    source->Play();
    EXPECT_FALSE(source->IsPlaying());
}

TEST_F(SoundTest, PlaysOneShotsAtTheSameTimeAndRemovesThem) {
    const auto source = Object()->Add<SoundSource>();
    const auto clip = Tone(0.1);
    source->PlayOnce(clip);
    source->PlayOnce(clip, 0.5f);
    // IsPlaying tells about the clip that Play starts, not about the one-shots, although both are
    // heard through the same source.
    EXPECT_FALSE(source->IsPlaying());
    // Both one-shots begin with the same frame, so their waves lie exactly on top of each other
    // and the strengths add up: 1 + 0.5 = 1.5.
    EXPECT_NEAR(Hear(0.05).Left, 1.5f * toneStrength, 0.03f);

    // Counted while `source` exists, so one more means the source that PlayOnceAt creates for
    // itself.
    const int before = Thing::Count<SoundSource>();
    // Plays the remaining 0.05 s of the first two one-shots, so that only the new one is measured
    // below.
    Hear(0.1);
    SoundSource::PlayOnceAt({}, clip);
    EXPECT_NEAR(Hear(0.05).Left, toneStrength, 0.02f);
    // The clip of 0.1 s is over by now, but rendering does not remove its source. That happens in
    // the next frame, which is why the count falls only after Frame::Run.
    Hear(0.15);
    EXPECT_EQ(Thing::Count<SoundSource>(), before + 1);
    Frame::Run(0.1);
    EXPECT_EQ(Thing::Count<SoundSource>(), before);
}

TEST_F(SoundTest, ContinuesWhenTheClipIsDestroyed) {
    const auto source = Object()->Add<SoundSource>();
    // The clip is a temporary object here, and the other one loses its last reference in the test
    // when Clip becomes null. The mixer has to keep what it needs of both. They start together, so
    // their strengths add up to twice the tone.
    source->PlayOnce(Tone(0.1));
    source->Clip = Tone(0.1);
    source->Play();
    source->Clip = nullptr;
    EXPECT_NEAR(Hear(0.05).Left, 2 * toneStrength, 0.03f);
}

TEST_F(SoundTest, DistanceAndDirectionChangeTheVolumeInSpace) {
    const auto ear = Object({0, 0, 10});
    ear->Add<Listener>();
    ear->SetRotation(Quat::AngleAxis(180, Vec3::Up()));  // looks towards -z, so -x is on the right
    const auto source = Object({-4, 0, 10})->Add<SoundSource>();
    source->Clip = Tone(1);
    source->IsInSpace = true;
    source->Play();
    const Heard beside = Hear(0.1);
    EXPECT_LT(beside.Left, 0.01f);
    // The volume falls with the distance: 4 units away, a quarter is left. A sound exactly at the
    // side is heard in one channel only.
    EXPECT_NEAR(beside.Right, toneStrength / 4, 0.01f);
    source->Object()->SetPosition({4, 0, 10});
    Frame::Run(0.1);
    const Heard onTheLeft = HearAfterChange(0.1);
    EXPECT_NEAR(onTheLeft.Left, toneStrength / 4, 0.01f);
    EXPECT_LT(onTheLeft.Right, 0.01f);
    // With a distance of 0 there is no direction and nothing to divide by. The tone must come at
    // full strength from both sides.
    source->Object()->SetPosition(ear->Position());
    Frame::Run(0.1);
    const Heard here = HearAfterChange(0.1);
    EXPECT_NEAR(here.Left, toneStrength, 0.02f);
    EXPECT_NEAR(here.Right, toneStrength, 0.02f);
    // Half a unit straight ahead. Below a distance of 1 the tone gets no louder, otherwise it
    // would have twice its strength here. Both channels are equal because the source is neither
    // left nor right.
    source->Object()->SetPosition({0, 0, 9.5f});
    Frame::Run(0.1);
    const Heard close = HearAfterChange(0.1);
    EXPECT_NEAR(close.Left, toneStrength, 0.02f);
    EXPECT_NEAR(close.Left, close.Right, 1e-3f);

    Listener::SetVolume(0.5f);
    EXPECT_NEAR(HearAfterChange(0.1).Left, toneStrength / 2, 0.02f);
    // The volume of the listener is still 0.5, but the source now ignores it and returns to full
    // strength. Even so, the pauses below must silence it.
    source->IgnoresListener = true;
    Frame::Run(0.1);
    EXPECT_NEAR(HearAfterChange(0.1).Left, toneStrength, 0.02f);
    // The plus sign turns the lambda into a pointer to a function, so both entries of the list
    // have the same type. The same checks run for a pause by the game and for an app in the
    // background.
    for (const auto pause : {Listener::SetPaused, +[](bool isPaused) { App::IsInBackground = isPaused; }}) {
        pause(true);
        // The sound fades out here and still moves on a little. Only after that can the position
        // be expected to stand exactly still.
        Hear(0.01);
        const double position = source->Position();
        EXPECT_EQ(Hear(0.1).Left, 0);
        EXPECT_EQ(source->Position(), position);
        pause(false);
        EXPECT_GT(Hear(0.1).Left, 0);
    }
    // The volume of the listener is static and would make the following tests quieter.
    Listener::SetVolume(1);
}

// One source gets numbers that make no sense, the other one plays a plain tone. The mix must be
// that tone alone, at its normal strength.
TEST_F(SoundTest, InvalidNumbersDoNotSilenceOtherSources) {
    static constexpr float nan = std::numeric_limits<float>::quiet_NaN();
    const auto other = Object()->Add<SoundSource>();
    const auto source = Object()->Add<SoundSource>();
    source->Clip = other->Clip = Tone(1);
    source->Play();
    other->Play();
    source->PlayOnce(source->Clip, nan);
    source->Pitch = source->Volume = nan;
    // This volume applies to both sources. It must not reach `other`, whose tone is expected at
    // full strength.
    Listener::SetVolume(nan);
    Frame::Run(0.1);
    constexpr float largest = std::numeric_limits<float>::max();
    // NaN plus any number is NaN, so a single such sample in the sum would spoil the whole mix.
    // The largest float would drown the tone, or become infinite when something is added to it.
    for (const float level : {nan, largest, -largest}) {
        source->SetFilter([level](std::span<float> samples, int) { std::ranges::fill(samples, level); });
        EXPECT_NEAR(Hear(0.1).Left, toneStrength, 0.02f) << "The filter returns " << level;
    }
}

TEST_F(SoundTest, PlaysEverySampleExactlyOnce) {
    // The wave grows from 0 to 8 * 0.03 = 0.24. Since its waves differ from each other, a part
    // that is skipped or repeated does not go unnoticed.
    const auto fromSilence = [](double second) {
        return 8 * second * std::sin(880 * std::numbers::pi * second);
    };
    const auto data =
        SoundData::FromMemory(Testing::OggSound(0.03, fromSilence), SoundData::Format::OggVorbis, false);
    // The clip is decoded a second time, apart from the mixer, and serves as the expected result.
    std::vector<std::int16_t> samples(static_cast<std::size_t>(data->Frames));
    data->Open()->Read(samples);
    const auto source = Object()->Add<SoundSource>();
    source->Clip = Make<SoundClip>("tone", data);
    source->Loops = true;
    Listener::SetPaused(true);
    source->Play();
    Hear(0.01);
    Listener::SetPaused(false);  // The sound must not lose its start.
    std::size_t position = 0;
    // The sizes are odd, tiny and larger than the clip. 0.03 s are 1440 frames, so the call with
    // 4096 frames passes the end of the loop twice, from frame 80 to 4176, and the last one passes
    // it again.
    for (const std::size_t frames : {1, 2, 77, 4096, 480}) {
        std::vector<float> heard(2 * frames);
        Sound::Render(heard);
        // The clip has one channel, which goes to both sides, hence i / 2. A float can hold a
        // 16-bit number divided by 32768 without rounding, so the samples are compared for exact
        // equality.
        for (std::size_t i = 0; i < heard.size(); ++i)
            ASSERT_EQ(heard[i], static_cast<float>(samples[(position + i / 2) % samples.size()]) / 32768)
                << position + i / 2;
        position += frames;
        EXPECT_NEAR(source->Position(), static_cast<double>(position % samples.size()) / data->Rate, 1e-4);
    }
}

TEST_F(SoundTest, PlaysBothChannelsAtAnyRateAndVolume) {
    // The samples of the left channel rise steadily, and those of the right channel fall.
    struct Slopes final : SoundData {
        struct Stream final : SoundStream {
            // The span holds the samples of both channels in turn, while the returned count is in
            // frames, so it is half the size of the span.
            std::optional<std::size_t> Read(std::span<std::int16_t> samples) override {
                for (std::size_t i = 0; i < samples.size(); i += 2, ++Frame) {
                    // 8 * Frame fits into 16 bits up to frame 4095. The 1000 frames that are
                    // compared below need only the first 250 of the clip.
                    samples[i] = static_cast<std::int16_t>(8 * Frame);
                    samples[i + 1] = static_cast<std::int16_t>(-4 * Frame);
                }
                return samples.size() / 2;
            }
            void Seek(std::int64_t) override {}
            int Frame = 0;
        };
        Slopes() {
            Channels = 2;
            Rate = 24'000;
        }
        std::unique_ptr<SoundStream> Open() const override { return std::make_unique<Stream>(); }
    };
    const auto source = Object()->Add<SoundSource>();
    source->Clip = Make<SoundClip>("slopes", std::make_shared<Slopes>());
    // The clip has 24000 frames per second and half the speed leaves 12000, a quarter of the 48000
    // of the mix.
    source->Pitch = 0.5f;  // four samples of the loudspeaker for each one of the clip
    source->Play();
    std::vector<float> heard(2000);
    Sound::Render(heard);
    for (std::size_t i = 0; i < 1000; ++i) {
        // Between two samples, the mixer has to follow the straight line. For i = 6, the position
        // is 1.5 and the left channel has 8 * 1.5 = 12, halfway between 8 and 16. Taking the
        // nearest sample would give steps.
        const float frame = static_cast<float>(i) / 4;
        ASSERT_NEAR(heard[2 * i], 8 * frame / 32768, 1e-6f) << i;
        ASSERT_NEAR(heard[2 * i + 1], -4 * frame / 32768, 1e-6f) << i;
    }
    // At this volume, both slopes lie far outside of what a loudspeaker can play. They must be cut
    // off at 1 and -1 and keep their sign.
    source->Volume = 1000;
    Frame::Run(0.1);
    Hear(0.01);
    Sound::Render(heard);
    EXPECT_EQ(std::pair(heard[0], heard[1]), std::pair(1.0f, -1.0f));  // as loud as possible
}

// A jump between two samples is heard as a click. Devices ask for few or many samples at a time.
TEST_F(SoundTest, ChangesNeverCauseClicks) {
    Object()->Add<Listener>();
    const auto source = Object({0, 0, 1})->Add<SoundSource>();
    const auto voice = Object()->Add<SoundSource>();
    // The wave begins at its peak of 0.5, so any start, stop or jump that is not smoothed shows as
    // a large step. 0.1 s hold exactly 44 waves, so the loop itself has no step.
    const auto fromPeakToPeak = [](double second) { return 0.5 * std::cos(880 * std::numbers::pi * second); };
    voice->Clip = source->Clip = SoundClip::FromPackage("tone", Testing::OggSound(0.1, fromPeakToPeak));
    // Begins at -0.5 where the other clip would go on at 0.5, the largest possible jump between
    // the two.
    const auto opposite = SoundClip::FromPackage(
        "opposite", Testing::OggSound(0.1, [&](double second) { return -fromPeakToPeak(second); }));
    source->IsInSpace = true;
    // Returns a filter that replaces the sound of a source by a constant level. A constant has no
    // steps of its own, so any step comes from the change.
    const auto fill = [](float level) {
        return [level](std::span<float> samples, int) { std::ranges::fill(samples, level); };
    };
    float last = 0;  // the last sample that was heard
    // The order of the list matters, because each change starts from the state that the one before
    // has left. The first ones concern `source`. Once it has played to its end, `voice` is heard
    // alone.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"begins", [&] { source->Play(); }},
        {"is quieter", [&] { source->Volume = 0.3f; }},
        {"jumps to another position", [&] { source->SetPosition(0.011); }},
        {"begins again", [&] { source->Volume = 1, source->Play(); }},
        {"moves to the other side",
         [&] {
             source->Object()->SetPosition({1, 0, 0});
         }},
        {"moves far away",
         [&] {
             source->Object()->SetPosition({0, 0, 100});
         }},
        {"moves back",
         [&] {
             source->Object()->SetPosition({0, 0, 1});
         }},
        {"pauses", [] { Listener::SetPaused(true); }},
        {"continues", [] { Listener::SetPaused(false); }},
        {"stops", [&] { source->Stop(); }},
        {"begins after a stop", [&] { source->Play(); }},
        {"continues with a clip that does not fit",
         [&] {
             // PlayNext takes the clip that is set at this moment. The usual clip is put back at
             // once, as the next round of the test plays it again.
             const auto clip = std::exchange(source->Clip, opposite);
             source->PlayNext();
             source->Clip = clip;
         }},
        {"plays to its end", [&] { source->Loops = false; }},
        {"has another filter", [&] { voice->SetFilter(fill(-0.3f)); }},
        {"has no filter",
         [&] {
             // Checks the result of the change before this one: `source` has ended, so the last
             // sample is the level of the filter alone.
             EXPECT_NEAR(last, -0.3f, 0.01f) << "The other filter is not heard.";
             voice->SetFilter({});
         }},
        {"has a filter again", [&] { voice->SetFilter(fill(0.3f)); }},
        {"has a filter and stops", [&] { voice->Stop(); }},
        {"has a filter and plays to its end",
         [&] {
             voice->Play();
             // The voice was stopped, so it has to begin again first. Hear does not update `last`,
             // so it is set by hand to the level that is reached by then.
             Hear(0.01);
             last = 0.3f;
             voice->Loops = false;
         }},
        {"loses its filter right before its end", [&] {
             voice->SetFilter(fill(0.3f));
             voice->Play();
             // Leaves only 1 ms of the clip of 0.1 s, so that losing the filter and reaching the
             // end fall together.
             Hear(0.099);
             last = 0.3f;
             voice->SetFilter({});
         }}};
    for (const std::size_t frames : {4, 480, 1024}) {
        voice->SetFilter(fill(0.3f));
        // Some of the changes switch the loops off, so each round has to switch them on again.
        voice->Loops = source->Loops = true;
        voice->Play();
        Hear(0.01);
        last = 0.3f;
        for (const auto& [what, change] : changes) {
            change();
            Frame::Run(0.01);
            float greatest = 0;
            float loudest = 0;  // after the change
            // 6000 frames are 0.125 s, longer than the clips of 0.1 s. So the time after a change
            // includes the end of a clip or of a loop.
            for (std::size_t heard = 0; heard < 6000; heard += frames) {
                std::vector<float> samples(2 * frames);
                Sound::Render(samples);
                // Looks at the left channel only. The exchange returns the sample before and
                // stores the new one. As `last` outlives the loop, the step from one call of
                // Render to the next and the step across a change count as well.
                for (std::size_t i = 0; i < samples.size(); i += 2)
                    greatest = std::max(greatest, std::abs(std::exchange(last, samples[i]) - samples[i]));
                if (heard > 5400) loudest = std::max(loudest, std::abs(last));
            }
            // The tone itself moves by up to 0.5 * 880 * pi / 48000, about 0.029, from one sample
            // to the next. The limit leaves as much again for fading, while an unhidden jump of
            // 0.3 is far above it.
            EXPECT_LT(greatest, 0.06f) << what << ", " << frames << " at a time";
            EXPECT_LT(loudest, 0.85f) << what << ", " << frames << " at a time";
        }
    }
}

TEST_F(SoundTest, ContinuesASongAsIfNothingHadHappened) {
    // Static, so that the lambda for the second clip can use it without a capture.
    static const auto wave = [](double second) { return 0.5 * std::sin(880 * std::numbers::pi * second); };
    constexpr double firstPart = 0.2505;  // ends in the middle of a wave
    const auto source = Object()->Add<SoundSource>();
    const auto other = Object()->Add<SoundSource>();
    source->Clip = SoundClip::FromPackage("song", Testing::OggSound(firstPart, wave));
    source->Play();
    // The second clip holds the same wave from 0.2505 s on. If the two are joined without a gap or
    // an overlap, one unbroken wave is heard. Play has already taken the first clip, so replacing
    // Clip does not disturb it.
    source->Clip = SoundClip::FromPackage(
        "rest", Testing::OggSound(0.5, [](double second) { return wave(second + firstPart); }));
    source->PlayNext();
    double time = 0;
    // Compares the mix with the ideal wave, frame by frame. `time` belongs to the test and goes on
    // from call to call, so a sample lost or repeated in one step also makes the following steps
    // fail.
    const auto expectWave = [&time](const char* what) {
        std::vector<float> heard(2 * 4827);  // the first part ends at the peak of a wave
        Sound::Render(heard);
        for (std::size_t i = 0; i < heard.size(); i += 2, time += 1 / 48000.0)
            ASSERT_NEAR(heard[i], wave(time), 0.015) << what << ", at " << time;
    };
    expectWave("begins");
    source->SetPosition(source->Position());
    expectWave("is set to where it is");
    // The third call renders the frames from 9654 to 14481. The first clip ends within them, at
    // 0.2505 * 48000 = 12024.
    expectWave("continues with another clip");
    // The filter is set, replaced and removed. None of this may be heard, since it changes no
    // sample.
    for (const bool hasFilter : {true, true, false}) {  // for example because it is set in each frame
        source->SetFilter(hasFilter ? [](std::span<float>, int) {} : SoundSource::Filter());
        expectWave("has a filter that changes nothing");
    }
    // The loudspeaker needs the next samples at the worst moment: while no source is playing.
    Sound::Output.BufferLength = 480'000;
    const double position = source->HandOver();
    // `time` counts from the start of the song, the position from the start of the second clip.
    // The difference is the length of the first one.
    EXPECT_NEAR(position, time - firstPart, 1e-6);
    const auto speaker =
        std::async(std::launch::async, [&expectWave] { expectWave("is taken over by another source"); });
    // Gives the other thread time to ask for samples before `other` plays. It must still get the
    // wave without a gap, and no silence.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    other->Clip = source->Clip;
    other->Play();
    other->SetPosition(position);
    // The thread uses `time` and the changed Output, so it has to be done before Output, which is
    // static, is set back.
    speaker.wait();
    Sound::Output = {};
}

// To hide the jump between two clips, the mixer moves samples. In bright sounds, this would be heard as a
// thump.
TEST_F(SoundTest, BrightClipsFollowEachOtherWithoutAThump) {
    constexpr std::size_t length = 1000;
    struct Noise final : SoundData {
        struct Stream final : SoundStream {
            std::optional<std::size_t> Read(std::span<std::int16_t> samples) override {
                const std::size_t count = std::min(samples.size(), Left);
                Left -= count;
                // The values lie between -16384 and 16383, which is about -0.5 to 0.5 in the mix,
                // and their average is close to 0. The generator is static, so the ten clips do
                // not repeat the same noise.
                std::ranges::generate(samples.first(count), [] {
                    static std::minstd_rand random;
                    return static_cast<std::int16_t>(random() % 32768 - 16384);
                });
                return count;
            }
            void Seek(std::int64_t) override {}
            std::size_t Left = length;
        };
        std::unique_ptr<SoundStream> Open() const override { return std::make_unique<Stream>(); }
    };
    const auto source = Object()->Add<SoundSource>();
    source->Clip = Make<SoundClip>("noise", std::make_shared<Noise>());
    // Puts the same clip into the queue ten times. Each one is 1000 frames long and opens its own
    // stream, so each call of Render below gets exactly one of them.
    for (int clip = 0; clip < 10; ++clip) source->PlayNext();
    for (int clip = 0; clip < 10; ++clip) {
        float heard[2 * length];
        Sound::Render(heard);
        // The first 1000 floats are 500 frames. The average of so much noise strays from 0 by
        // about 0.289 / sqrt(500) = 0.013. An offset that is added to hide the jump and fades too
        // slowly would lift it above 0.1.
        const float sum = std::accumulate(heard, heard + length, 0.0f);  // of the first half
        EXPECT_LT(std::abs(sum / length), 0.1f) << "at the start of clip " << clip;
    }
}

TEST_F(SoundTest, PlaysEachSongOnceAndGivesItBack) {
    // Counts the open streams. A local struct can't use the variables of the function around it
    // unless they are static. It is atomic because the streams are destroyed on another thread.
    static std::atomic<int> streams = 0;
    struct Song final : SoundData {
        // Like a song from the disk, it continues with its start after the end.
        struct Stream final : SoundStream {
            explicit Stream(std::int16_t level) : Level(level) { ++streams; }
            ~Stream() override { --streams; }
            std::optional<std::size_t> Read(std::span<std::int16_t> samples) override {
                std::ranges::fill(samples, Level);
                // Returns 480 frames, then 0 for the end, then 480 again. A mixer that goes on
                // reading after the end would hear the song a second time.
                return std::exchange(IsOver, !IsOver) ? 0 : 480;
            }
            void Seek(std::int64_t) override {}
            const std::int16_t Level;
            bool IsOver = false;
        };
        explicit Song(std::int16_t level) : Level(level) {}
        std::unique_ptr<SoundStream> Open() const override { return std::make_unique<Stream>(Level); }
        const std::int16_t Level;
    };
    const auto source = Object()->Add<SoundSource>();
    // Queues a song with a constant level and returns the last sample that was rendered.
    const auto playNext = [&](std::int16_t level, std::size_t frames) {
        source->Clip = Make<SoundClip>("song", std::make_shared<Song>(level));
        source->PlayNext();
        std::vector<float> heard(2 * frames);
        Sound::Render(heard);
        return heard.back();
    };
    playNext(16384, 650);  // the song is over and fades out
    EXPECT_TRUE(source->IsPlaying());
    // -16384 / 32768 is -0.5. If the first song came back after its end, its 0.5 would be added to
    // this sample.
    EXPECT_EQ(playNext(-16384, 480), -0.5f) << "The song before is played again.";
    for (int song = 0; song < 3; ++song) playNext(0, 480);
    Frame::Run(0.01);
    const auto start = std::chrono::steady_clock::now();
    // One stream may remain, that of the last song. The others are destroyed at some later time,
    // so the test waits for it, but no longer than ten seconds.
    while (streams > 1 && std::chrono::steady_clock::now() - start < std::chrono::seconds(10))
        std::this_thread::yield();  // a worker thread destroys them
    EXPECT_EQ(streams, 1) << "Songs that are over are still open.";
}

// The destructor of the decoder may have to wait for the disk, so it must not run on the main thread.
TEST_F(SoundTest, FadesOutWhileAWorkerThreadDestroysTheDecoder) {
    struct Steady final : SoundData {
        struct Stream final : SoundStream {
            explicit Stream(std::promise<std::thread::id>& end) : End(end) {}
            // Reports which thread runs the destructor. The promise can be set only once, so the
            // clip must be opened only once as well.
            ~Stream() override { End.set_value(std::this_thread::get_id()); }
            std::optional<std::size_t> Read(std::span<std::int16_t> samples) override {
                std::ranges::fill(samples, 16384);
                return samples.size();
            }
            void Seek(std::int64_t) override {}
            std::promise<std::thread::id>& End;
        };
        std::unique_ptr<SoundStream> Open() const override { return std::make_unique<Stream>(End); }
        // Mutable because Open is const and the stream needs to change it. `data` keeps the
        // promise alive longer than the stream.
        mutable std::promise<std::thread::id> End;
    };
    const auto data = std::make_shared<Steady>();
    const auto source = Object()->Add<SoundSource>();
    source->Clip = Make<SoundClip>("steady", data);
    source->Play();
    Hear(0.1);
    source->Stop();
    // get() waits until the stream is gone. Nothing has been rendered since Stop, so the end that
    // is heard next must come from samples that were read before.
    EXPECT_NE(data->End.get_future().get(), std::this_thread::get_id());
    // The level falls in a straight line from 0.5 to 0 within 0.01 s. The root mean square of such
    // a slope is its height divided by sqrt(3), about 0.289.
    EXPECT_NEAR(Hear(0.01).Left, 0.5 / std::numbers::sqrt3, 0.01);
    EXPECT_EQ(Hear(0.01).Left, 0);
}

// Each filter uses a variable that is destroyed right after the source was stopped or destroyed, while
// another thread renders the sound.
TEST_F(SoundTest, FiltersDoNotRunAfterTheirSourceHasStopped) {
    const auto silence = Make<SoundClip>("voice", SoundData::Silence(480, 1, 48000));
    std::atomic<int> calls = 0;
    // Declared after `silence` and `calls`, so it is destroyed first. Its destructor asks the loop
    // to stop and waits for it, so no filter is called after `calls` is gone.
    const std::jthread speaker([](const std::stop_token& stop) {
        while (!stop.stop_requested()) Hear(0.001);
    });
    for (int i = 0; i < 100; ++i) {
        auto level = std::make_unique<float>(0.5f);
        const auto source = Object()->Add<SoundSource>();
        source->Clip = silence;
        source->Loops = true;
        // The filter gets the bare pointer and does not keep the number alive. The number exists
        // only until level.reset() at the end of the round.
        source->SetFilter([&calls, level = level.get()](std::span<float> samples, int channels) {
            EXPECT_EQ(samples.size() % static_cast<std::size_t>(channels), 0u);
            std::ranges::fill(samples, *level);
            ++calls;
        });
        source->Play();
        while (calls <= i) std::this_thread::yield();
        // Odd rounds stop the source. Even ones destroy its object, which needs a frame to take
        // effect. After either of them, the mixer must be done with the filter, even if it was
        // just running on the other thread.
        if (i % 2) {
            source->Stop();
        } else {
            Destroy(source->Object());
            Frame::Run(0.01);
        }
        level.reset();
    }
}

TEST_F(SoundTest, TheEndIsNotHeardWithoutItsFilter) {
    const auto source = Object()->Add<SoundSource>();
    source->Clip = Tone(1);
    source->SetFilter([](std::span<float> samples, int) { std::ranges::fill(samples, 0.0f); });
    source->Play();
    Hear(0.01);
    // Both calls come between two parts of the mix. The end that fades out has to be made from
    // what was heard last, which was silence, and not from the tone that the filter has hidden.
    source->SetFilter({});
    source->Stop();
    EXPECT_EQ(Hear(0.01).Left, 0);
}

// Would deadlock if the filter were destroyed while the mixer is locked.
TEST_F(SoundTest, TheDestructorOfAFilterMayStopSounds) {
    const auto source = Object()->Add<SoundSource>();
    const auto other = Object()->Add<SoundSource>();
    for (const auto& one : {source, other}) {
        one->Clip = Tone(1);
        one->Play();
    }
    // A shared pointer calls its deleter even if it holds null. The lambda owns this one, so
    // `other` is stopped at the moment when the last copy of the filter is destroyed.
    source->SetFilter(
        [stop = std::shared_ptr<void>(nullptr, [other](void*) { other->Stop(); })](auto, int) {});
    source->SetFilter({});
    EXPECT_FALSE(other->IsPlaying());
}

// Reads up to `count` samples, fewer only at the end of the sound. Waits for the disk.
std::vector<std::int16_t> ReadSamples(SoundStream& stream, std::size_t count) {
    std::vector<std::int16_t> samples(count);
    std::size_t done = 0;
    while (done < count) {
        // There are three results: a number of samples, 0 at the end of the sound, and no value if
        // nothing is decoded yet. An empty optional is not equal to 0, so the loop ends only at
        // the real end and otherwise tries again.
        const auto got = stream.Read(std::span(samples).subspan(done));
        if (got == 0u) break;
        if (!got) std::this_thread::yield();
        done += got.value_or(0);
    }
    samples.resize(done);
    return samples;
}

TEST(SoundFile, StreamsTheSameSamplesThatItDecodesAtOnce) {
    using enum SoundData::Format;
    const Testing::TempFolder folder;
    const std::string path = folder / "song";
    // Both sounds are longer than what ReadAhead decodes in advance.
    for (const auto& [file, format, frames] :
         {std::tuple{Testing::OggTone(3), OggVorbis, 144'000}, {Testing::SilentMp3(100), Mp3, 100 * 1152}}) {
        Files::Replace(path, file);
        const auto whole = SoundData::FromMemory(file, format, false);
        // 200,000 is more than either sound has (144,000 and 115,200), so this reads to the end.
        // It becomes the reference for the streams from memory and from the disk.
        const auto all = ReadSamples(*whole->Open(), 200'000);
        EXPECT_EQ(all.size(), static_cast<std::size_t>(frames));
        for (const auto& data :
             {SoundData::FromMemory(file, format, true), SoundData::FromDisk(path, format)}) {
            EXPECT_EQ(data->Frames, frames);
            const auto streamed = data->Open();
            EXPECT_EQ(ReadSamples(*streamed, 200'000), all);
            streamed->Seek(0);  // as at the end of a loop
            EXPECT_EQ(ReadSamples(*streamed, 5000), std::vector(all.begin(), all.begin() + 5000));
            // The first jump leads forwards from 5000, the second one back. Samples that were
            // decoded in advance for the old position must not appear after a jump.
            for (const int from : {100'000, 1000}) {
                streamed->Seek(from);
                EXPECT_EQ(ReadSamples(*streamed, 700),
                          std::vector(all.begin() + from, all.begin() + from + 700));
            }
        }
    }
    const ByteBuffer noise(5000, 77);
    // Bytes that are no sound, and an empty buffer, are refused when the data is created and not
    // only when it is played.
    EXPECT_THROW(SoundData::FromMemory(noise, OggVorbis, true), InvalidDataException);
    EXPECT_THROW(SoundData::FromMemory(noise, Mp3, false), InvalidDataException);
    EXPECT_THROW(SoundData::FromMemory({}, Mp3, false), InvalidDataException);
}

TEST(SoundFile, PlaysTheRestOfADamagedMp3Song) {
    ByteBuffer file = Testing::SilentMp3(100);
    // Destroys the start and a part further on, 6000 bytes in all. At most 20 of the 100 frames,
    // with 1152 samples each, may be lost with them.
    for (const std::size_t damage : {0, 20'000}) std::fill_n(file.begin() + damage, 3000, 77);
    const auto data = SoundData::FromMemory(file, SoundData::Format::Mp3, true);
    EXPECT_GT(data->Frames, 80 * 1152);
    EXPECT_GT(ReadSamples(*data->Open(), 200'000).size(), 80u * 1152);
}

// Otherwise, the music breaks off whenever the disk of a phone is busy for a moment.
TEST(SoundFile, DecodesASecondInAdvance) {
    const Testing::TempFolder folder;
    Files::Replace(folder / "song", Testing::OggTone(3));
    const auto song = SoundData::FromDisk(folder / "song", SoundData::Format::OggVorbis)->Open();
    std::size_t ready = 0;
    // The thread that decodes gets more and more time before the sound is read without a break.
    for (std::chrono::milliseconds pause(1); ready < 48'000 && pause < std::chrono::seconds(5); pause *= 2) {
        std::this_thread::sleep_for(pause);
        std::vector<std::int16_t> samples(512);
        // Each attempt counts from 0: a whole second must be read in one go. Read returns no value
        // as soon as the decoder is not ahead any more, which ends the attempt, and the next pause
        // is twice as long.
        ready = 0;
        while (ready < 48'000) {
            const auto count = song->Read(samples);
            if (!count) break;
            ready += *count;
        }
    }
    EXPECT_GE(ready, 48'000u);
}

TEST(SoundFile, GoesOnAfterTheDiskWasSilentInTheMiddle) {
    const Testing::TempFolder folder;
    std::minstd_rand random;
    // Noise needs so many bytes that the file is not read at once.
    const ByteBuffer file = Testing::OggSound(
        10, [&random](double) { return std::uniform_real_distribution(-0.5, 0.5)(random); });
    Files::Replace(folder / "song", file);
    // The expected samples come from the same bytes in memory, which the faults of the disk don't
    // touch. Ten seconds are 480,000 samples, so the limit of 500,000 reaches the end.
    const auto all =
        ReadSamples(*SoundData::FromMemory(file, SoundData::Format::OggVorbis, false)->Open(), 500'000);
    const auto song = SoundData::FromDisk(folder / "song", SoundData::Format::OggVorbis)->Open();
    auto heard = ReadSamples(*song, 1000);
    // The song is already open and partly read. What follows must be neither cut short nor
    // shifted, so both the number of samples and their values are compared.
    Demo::DiskFaults::FailAllButChanges(folder.Path, 300);
    const auto rest = ReadSamples(*song, 500'000);
    heard.insert(heard.end(), rest.begin(), rest.end());
    EXPECT_EQ(heard.size(), all.size());
    EXPECT_TRUE(heard == all);
}

TEST(SoundFile, IsSilentIfTheDecoderFailsAfterOpeningTheFile) {
    const auto stream =
        SoundData::FromMemory(Testing::UndecodableOgg(), SoundData::Format::OggVorbis, true)->Open();
    // The stream has to report its end. If it said that nothing is ready yet, ReadSamples would
    // wait forever. Going back to the start must not change that.
    for (int attempt = 0; attempt < 3; ++attempt) {
        EXPECT_TRUE(ReadSamples(*stream, 100).empty());
        stream->Seek(0);
    }
}

TEST_F(SoundTest, ReadsStreamedSongsFromTheDiskEachTime) {
    const Testing::TempFolder folder;
    const std::string path = folder / "song.ogg";
    Files::Replace(path, Testing::OggTone(0.5));
    const auto source = Object()->Add<SoundSource>();
    source->Clip = Make<SoundClip>("song", SoundData::FromDisk(path, SoundData::Format::OggVorbis));
    // Returns the greatest strength that was heard until the source stopped by itself.
    const auto playToTheEnd = [&source] {
        source->Play();
        float heard = 0;
        while (source->IsPlaying()) heard = std::max(heard, Hear(0.01).Left);
        return heard;
    };
    EXPECT_NEAR(playToTheEnd(), toneStrength, 0.02f);
    Files::Delete(path);
    // Play opens the file anew, so the song is silent once the file is gone. The source must also
    // stop, otherwise the loop in playToTheEnd would not end.
    EXPECT_EQ(playToTheEnd(), 0);
}

TEST(VoiceCodec, ReplacesLostPackets) {
    VoiceEncoder encoder(24000, 5);
    VoiceDecoder decoder;
    std::vector<ByteBuffer> packets;
    for (int packet = 0; packet < 20; ++packet) {
        std::int16_t samples[VoiceEncoder::Samples];
        // The phase counts on from packet to packet, so that the packets together hold one
        // unbroken sine wave.
        for (int i = 0; i < VoiceEncoder::Samples; ++i)
            samples[i] =
                static_cast<std::int16_t>(8000 * std::sin((packet * VoiceEncoder::Samples + i) * 0.1));
        packets.emplace_back(400);
        // Encode writes into the 400 bytes and returns how many it has used. The packet is cut to
        // that size.
        packets.back().resize(encoder.Encode(samples, packets.back()));
        EXPECT_GT(packets.back().size(), 10u);
    }
    float samples[VoiceDecoder::Samples];
    const auto volume = [&samples] {
        double sum = 0;
        for (const float sample : samples) sum += sample * sample;
        return std::sqrt(sum / VoiceDecoder::Samples);
    };
    // The strength of the sine wave that was encoded: the peak 8000 / 32768 divided by sqrt(2),
    // about 0.17.
    const double sent = 8000 / 32768.0 / std::numbers::sqrt2;
    for (int packet = 0; packet < 15; ++packet)
        decoder.Decode(packets[static_cast<std::size_t>(packet)], samples);
    EXPECT_NEAR(volume(), sent, sent / 4);
    // The next packet also helps to restore the one before it. It is therefore used twice, first
    // for the gap and then for its own samples, and the decoder needs the two calls in this order.
    decoder.DecodeLost(packets[16], samples);  // instead of packet 15
    EXPECT_GT(volume(), sent / 3);
    decoder.Decode(packets[16], samples);
    // Now there is no later packet to help. The decoder has to make up the sound from what it has
    // played, so a tenth of the strength is enough.
    decoder.Conceal(samples);
    EXPECT_GT(volume(), sent / 10);
    EXPECT_THROW(decoder.Decode(ByteBuffer(300, 0xFF), samples), InvalidDataException);
    EXPECT_THROW(decoder.Decode({}, samples), InvalidDataException);
}

}  // namespace
}  // namespace Velmora::Platform
