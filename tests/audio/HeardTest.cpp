// A recorded drive for the ears: what the loudspeaker plays at several moments. Each sound is a tone of its
// own, so the mix shows which sounds are heard, and how loud they are on both sides.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <map>
#include <numbers>
#include <thread>
#include <tuple>

#include "audio/GameSound.h"
#include "audio/voice/VoiceOutput.h"
#include "audio/voice/VoiceSender.h"
#include "base/Files.h"
#include "data/GameData.h"
#include "platform/Frame.h"
#include "platform/device/App.h"
#include "platform/device/Preferences.h"
#include "platform/drawing/Camera.h"
#include "standins/files/SoundFiles.h"
#include "standins/files/TempFolder.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/Recorded.h"
#include "tests/support/RunUntil.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using namespace VoiceCore;

// The tones that can be heard, by their pitch in Hz.
const std::map<int, const char*> tones = {
    {400, "song"},    {600, "speech"}, {900, "rain"},  {1200, "engine starts"},
    {1500, "engine"}, {2000, "horn"},  {2500, "bell"}, {3000, "engine, twice as fast"},
    {3600, "door"}};

// A person who says "aah" without end.
class SteadyVoice final : public ClockSource {
  public:
    std::string Name() const override { return "steady voice"; }

  protected:
    // The phase follows from the running sample number first, not from the place in this frame, so
    // the wave goes on without a jump from one frame to the next. The peak of 16000 is about half
    // of the 16-bit range, close to the 0.5 that HearFrame counts as 100 percent.
    void Fill(Samples frame, std::int64_t first) override {
        for (std::int16_t& sample : frame) {
            const double seconds = static_cast<double>(first++) / VoiceInfo::Rate;
            sample = static_cast<std::int16_t>(16000 * std::sin(2 * std::numbers::pi * 600 * seconds));
        }
    }
};

// Prepares the sound files, the camera and the speech, and collects what is heard in Text, which
// the test compares with a recorded file at the end. The volumes, the pause, the main camera and
// the sound objects are shared by the whole process, so the destructor has to clear up behind the
// test.
class HeardTest : public testing::Test {
  protected:
    HeardTest() {
        MainThread::Claim();
        App::DataFolder = _folder / "app";
        GameData::SetRoot(_folder.Path);
        Write("bgm/town/song.ogg", Testing::OggTone(LongTime, 400));
        Write("bgn/rain.ogg", Testing::OggTone(LongTime, 900));
        Write("fx/car/start.ogg", Testing::OggTone(0.6, 1200));
        Write("fx/car/idle.ogg", Testing::OggTone(1, 1500));
        Write("fx/car/horn.ogg", Testing::OggTone(LongTime, 2000));
        Write("fx/car/bell.ogg", Testing::OggTone(LongTime, 2500));
        Write("fx/car/door.ogg", Testing::OggTone(LongTime, 3600));
        Write("bgm.json", R"({"town": [{"file": "song.ogg", "title": "Song", "singer": "Singer"}]})");
        Write("bgn.json", R"({"rain": ["rain.ogg"]})");
        // The group is also the folder below fx. The engine has two stages: start.ogg plays once
        // for 0.6 s, then idle.ogg repeats. No file is written for missing.ogg, so
        // ef_mi_door_close names a file that does not exist.
        Write("fx.json", R"({"horn": {"group": "car", "stages": [{"files": ["horn.ogg"]}]},
            "bell": {"group": "car", "stages": [{"files": ["bell.ogg"]}]},
            "ef_mi_door_open": {"group": "car", "stages": [{"files": ["door.ogg"]}]},
            "ef_mi_door_close": {"group": "car", "stages": [{"files": ["missing.ogg"]}]},
            "engine": {"group": "car", "stages": [{"files": ["start.ogg"]}, {"files": ["idle.ogg"], "loop": true}]}})");
        // The positions in the test are relative to this point: a horn at 103, 2, 54 is 3 m to the
        // right and 4 m ahead, which makes 5 m.
        _camera->SetPosition({100, 2, 50});
        Camera::SetMain(_camera->Add<Camera>());
        Listener::SetVolume(0.1f);  // GameSound sets this to 1, and ends the pause
        Listener::SetPaused(true);
        _speech.SetSource(std::make_shared<SteadyVoice>());
        _speech.Transmit = true;
    }
    ~HeardTest() override {
        Destroy(GameSound::Instance->Object());
        Destroy(Listener::Find()->Object());
        Destroy(_camera);
        Listener::SetPaused(false);
        // Room for 20 s in stereo, 2 * 48000 * 20 = 1,920,000 values, which is as long as the
        // longest effect. The test ends in a pause, so the pause is lifted before this rest is
        // rendered.
        std::vector<float> rest(static_cast<std::size_t>(2 * 48000 * LongTime));
        Sound::Render(rest);  // otherwise, the next test would hear the end of the effects
        Frame::Run(0.1);
        Preferences::Clear();
        std::tie(GameSound::MusicVolume, GameSound::AmbienceVolume, GameSound::FxVolume) = _volumes;
    }

    // Adds what is heard as soon as the sound is steady and contains this number of tones. Other threads read
    // the files, so the pauses get longer and longer until they have caught up.
    void Hear(const char* moment, int count) {
        std::string last;
        std::chrono::milliseconds pause(1);
        // The counter needs three comparisons in a row without a difference, and the first frame
        // has nothing to match, so a moment with tones takes at least four frames, or 0.4 s of
        // sound. The wait doubles before each sleep, from 2 ms up to 4096 ms, about 8 s
        // altogether. If the number of tones is still wrong then, the last frame goes into the
        // text anyway, and the comparison with the record shows it.
        for (int steadyFrames = 0; steadyFrames < 3 && pause < std::chrono::seconds(4);) {
            const std::string now = HearFrame();
            const bool isComplete = std::ranges::count(now, '\n') == count;
            const bool isSteady = isComplete && Testing::Differences(last, now, Tolerance).empty();
            steadyFrames = isSteady ? steadyFrames + 1 : 0;
            last = now;
            if (!isComplete) std::this_thread::sleep_for(pause *= 2);
        }
        Text += moment + ("\n" + last);
    }

    static constexpr double LongTime = 20;  // the length of most sounds in seconds
    static constexpr double Tolerance = 2;  // in percent
    std::string Text = "Volumes at the left and the right ear, in percent of a file's own volume\n";
    std::shared_ptr<VoiceTalker> Friend;
    const Testing::CaughtLog Log;

  private:
    void Write(const std::string& file, std::span<const std::uint8_t> bytes) const {
        const std::string path = _folder / ("sound/" + file);
        Files::CreateFolders(Files::Parent(path));
        Files::Replace(path, bytes);
    }
    void Write(const std::string& file, std::string_view text) const {
        Write(file, std::span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size()));
    }

    // Runs a frame of 0.1 s, and returns the tones that the loudspeaker plays in it.
    std::string HearFrame() {
        if (Friend) {
            _speech.Pump();
            // Each frame goes back to the sender only after Push has used its data, because
            // Recycle stands in the step of the loop.
            for (VoiceFrame frame; _speech.TryTake(frame); _speech.Recycle(std::move(frame)))
                Friend->Push(frame.Seq, frame.Sample, frame.Flags, frame.Data, 0, frame.Length);
        }
        Frame::Run(0.1);
        // 0.1 s at 48000 Hz, as 4800 pairs of a left and a right value.
        std::vector<float> samples(9600);
        Sound::Render(samples);
        std::string text;
        for (const auto& [pitch, name] : tones) {
            std::complex<double> left, right;
            for (std::size_t i = 0; i < samples.size(); i += 2) {
                // Since i counts both sides, the time is i / 2 / 48000 s, and the 2 of the usual 2
                // * pi cancels out. All pitches in the table fit a whole number of times into 0.1
                // s, for example 40 waves at 400 Hz and 60 at 600 Hz, so one tone adds nothing to
                // the sum of another.
                const auto wave = std::polar(1.0, std::numbers::pi * pitch * static_cast<double>(i) / 48000);
                left += wave * double{samples[i]};
                right += wave * double{samples[i + 1]};
            }
            // A sine with a peak of 0.5 gives a sum of 0.5 * 4800 / 2 = 1200, and 1200 / 4800 * 2
            // / 0.5 * 100 = 100 percent. The absolute value makes the result independent of the
            // phase.
            const auto percent = [](const std::complex<double>& sum) {
                return std::lround(std::abs(sum) / 4800 * 2 / 0.5 * 100);
            };
            // Leaves out tones that round to 0 on both sides, or to 1 on just one of them, so that
            // traces do not count as a sound in Hear.
            if (percent(left) + percent(right) > 1)
                text += fmt::format("    {:22} {:3} {:3}\n", name, percent(left), percent(right));
        }
        return text;
    }

    const Testing::TempFolder _folder;
    const Ref<SceneObject> _camera = SceneObject::Create("camera");
    // The volumes before this test.
    const std::tuple<float, float, float> _volumes{GameSound::MusicVolume, GameSound::AmbienceVolume,
                                                   GameSound::FxVolume};
    VoiceSender _speech{24000, 3};
};

// The moments build on each other, as each one keeps the sounds of the one before. The number
// passed to Hear is the number of tones expected in the mix, so a new sound in this drive also
// changes the numbers after it.
TEST_F(HeardTest, PlaysADriveAsRecorded) {
    // Load the effects first, so that they start at once later.
    for (const char* name : {"engine", "bell", "horn", "ef_mi_door_open", "ef_mi_door_close"})
        GameSound::Fx(name, {}, 0);
    // The five clips are start, idle, bell, horn and door. The file of ef_mi_door_close does not
    // exist, so it adds none.
    ASSERT_TRUE(Testing::RunUntil([] { return GameSound::Instance->ClipCount() == 5; }));
    GameSound::MusicVolume = 0.6f;
    GameSound::AmbienceVolume = 0.3f;
    GameSound::FxVolume = 0.8f;
    const auto car = SceneObject::Create("car");
    const auto engine = GameSound::Begin("engine", car, 0.5f);
    // Four frames take 0.4 s of the 0.6 s of the starting sound. The rest is too short to be
    // steady again, so the next moment can only settle on the running engine.
    Hear("the engine starts", 1);
    Hear("it runs", 1);
    GameSound::Music("town");
    GameSound::Ambience("rain");
    Hear("with music and rain", 3);
    GameSound::MusicVolume = 0.2f;
    GameSound::AmbienceVolume = 0.4f;
    // Doubles 1500 Hz to 3000 Hz, which has its own entry in the table of tones.
    engine->SetPitch(2);
    engine->SetVolume(0.25f);
    Hear("less music, more rain, and the engine turns faster, but sounds quieter", 3);
    // Engine and rain end here, and three effects begin. With the song, that makes the four tones
    // of the next moment.
    GameSound::End(engine);
    GameSound::Ambience({});
    GameSound::Fx("bell", {}, 0.5f);
    GameSound::Fx("horn", Vec3{103, 2, 54}, 1);
    GameSound::Fx("ef_mi_door_open", Vec3{98, 2, 50}, 1);
    Hear("a bell everywhere, a horn 5 m away at the front right, a door 2 m away on the left", 4);
    // The view turns from +z to +x. The horn, 3 m along x and 4 m along z from the camera, is now
    // 3 m ahead and 4 m to the left, and the door is 2 m behind.
    Camera::Main()->Object()->SetRotation(Quat::AngleAxis(90, Vec3::Up()));
    Hear("after a turn to the right, the horn is at the front left, and the door behind", 4);

    GameSound::StopMusic();
    const auto speech = VoiceOutput::Create();
    // From now on, HearFrame also passes the steady voice to this talker.
    Friend = speech->Talker(7, true);
    Hear("a friend speaks", 4);
    Friend->Volume = 0.5f;
    Hear("the friend is turned down", 4);
    Listener::SetVolume(0.5f);
    Hear("everything is turned down", 4);
    // The new scene is empty. The bell, which was started without a position, and the speech must
    // outlast the change.
    Scenes::Load(Scenes::Add([] {}));
    Hear("in the next scene, there is neither horn nor door", 2);
    speech->SpeakerOn = false;
    Hear("without speech", 1);
    Listener::SetPaused(true);
    Hear("in a pause", 0);
    speech->Close();
    EXPECT_TRUE(Testing::IsAsRecorded("audio/Drive.txt", Text, Tolerance));
    // Keeps only the lines of the sound code, so that messages from other parts do not disturb the
    // comparison.
    std::string log;
    for (const std::string& line : Log.Lines())
        if (line.starts_with("sound: ")) log += line + "\n";
    EXPECT_TRUE(Testing::IsAsRecorded("audio/DriveLog.txt", log));
}

}  // namespace
}  // namespace Velmora::World
