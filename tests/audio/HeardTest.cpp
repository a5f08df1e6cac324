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

#include "audio/GameSound.h"
#include "audio/voice/VoiceOutput.h"
#include "audio/voice/VoiceSender.h"
#include "base/Files.h"
#include "data/GameData.h"
#include "platform/Frame.h"
#include "platform/device/App.h"
#include "platform/device/Preferences.h"
#include "standins/files/SoundFiles.h"
#include "standins/files/TempFolder.h"
#include "tests/support/Recorded.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using namespace VoiceCore;

// The tones that can be heard, by their pitch in Hz.
const std::map<int, const char*> tones = {
    {400, "song"},    {600, "speech"}, {900, "rain"},  {1200, "engine starts"},
    {1500, "engine"}, {2000, "horn"},  {2500, "bell"}, {3000, "engine, twice as fast"}};

// A person who says "aah" without end.
class SteadyVoice final : public ClockSource {
  public:
    std::string Name() const override { return "steady voice"; }

  protected:
    void Fill(Samples frame, std::int64_t first) override {
        for (std::int16_t& sample : frame) {
            const double seconds = static_cast<double>(first++) / VoiceInfo::Rate;
            sample = static_cast<std::int16_t>(16000 * std::sin(2 * std::numbers::pi * 600 * seconds));
        }
    }
};

class HeardTest : public testing::Test {
  protected:
    HeardTest() {
        MainThread::Claim();
        App::DataFolder = _folder / "app";
        GameData::SetRoot(_folder.Path);
        constexpr double longTime = 60;
        Write("bgm/town/song.ogg", Testing::OggTone(longTime, 400));
        Write("bgn/rain.ogg", Testing::OggTone(longTime, 900));
        Write("fx/car/start.ogg", Testing::OggTone(0.5, 1200));
        Write("fx/car/idle.ogg", Testing::OggTone(1, 1500));
        Write("fx/car/horn.ogg", Testing::OggTone(longTime, 2000));
        Write("fx/car/bell.ogg", Testing::OggTone(longTime, 2500));
        Write("bgm.json", R"({"town": [{"file": "song.ogg"}]})");
        Write("bgn.json", R"({"rain": ["rain.ogg"]})");
        Write("fx.json", R"({"horn": {"group": "car", "stages": [{"files": ["horn.ogg"]}]},
            "bell": {"group": "car", "stages": [{"files": ["bell.ogg"]}]},
            "engine": {"group": "car", "stages": [{"files": ["start.ogg"]}, {"files": ["idle.ogg"], "loop": true}]}})");
        _speech.SetSource(std::make_shared<SteadyVoice>());
        _speech.Transmit = true;
    }
    ~HeardTest() override {
        Destroy(GameSound::Instance->Object());
        Destroy(Listener::Find()->Object());
        Frame::Run(0.1);
        Preferences::Clear();
    }

    // Adds what is heard as soon as the sound is steady and contains this number of tones. Files are loaded
    // in the background, so this takes a different number of frames each time.
    void Hear(const char* moment, int count) {
        std::string last;
        for (int steadyFrames = 0, frames = 0; steadyFrames < 10 && frames < 2000; ++frames) {
            const std::string now = HearFrame();
            const bool isSteady = now == last && std::ranges::count(now, '\n') == count;
            steadyFrames = isSteady ? steadyFrames + 1 : 0;
            last = now;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        Text += moment + ("\n" + last);
    }

    std::string Text = "Volumes at the left and the right ear, in percent of a file's own volume\n";
    std::shared_ptr<VoiceTalker> Friend;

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
            for (VoiceFrame frame; _speech.TryTake(frame); _speech.Recycle(std::move(frame)))
                Friend->Push(frame.Seq, frame.Sample, frame.Flags, frame.Data, 0, frame.Length);
        }
        Frame::Run(0.1);
        std::vector<float> samples(9600);
        Sound::Render(samples);
        std::string text;
        for (const auto& [pitch, name] : tones) {
            std::complex<double> left, right;
            for (std::size_t i = 0; i < samples.size(); i += 2) {
                const auto wave = std::polar(1.0, std::numbers::pi * pitch * static_cast<double>(i) / 48000);
                left += wave * double{samples[i]};
                right += wave * double{samples[i + 1]};
            }
            const auto percent = [](const std::complex<double>& sum) {
                return std::lround(std::abs(sum) / 4800 * 2 / 0.5 * 100);
            };
            if (percent(left) + percent(right) > 1)
                text += fmt::format("    {:22} {:3} {:3}\n", name, percent(left), percent(right));
        }
        return text;
    }

    const Testing::TempFolder _folder;
    VoiceSender _speech{24000, 3};
};

TEST_F(HeardTest, PlaysADriveAsRecorded) {
    GameSound::Ensure();
    GameSound::MusicVolume = 0.6f;
    GameSound::AmbienceVolume = 0.3f;
    GameSound::FxVolume = 0.8f;
    GameSound::Music("town");
    GameSound::Ambience("rain");
    Hear("music and rain", 2);

    GameSound::MusicVolume = 0.2f;
    const auto car = SceneObject::Create("car");
    const auto engine = GameSound::Begin("engine", car, 0.5f);
    Hear("with less music, the engine runs", 3);
    engine->SetPitch(2);
    engine->SetVolume(0.25f);
    Hear("it turns faster, but sounds quieter", 3);
    GameSound::End(engine);
    GameSound::Ambience({});
    GameSound::Fx("bell", {}, 0.5f);
    GameSound::Fx("horn", Vec3{3, 0, 4}, 1);
    Hear("without engine and rain, a bell everywhere, and a horn 5 m away at the front right", 3);
    Listener::Find()->Object()->SetRotation(Quat::AngleAxis(90, Vec3::Up()));
    Hear("after a turn to the right, the horn is at the front left", 3);

    GameSound::StopMusic();
    const auto speech = VoiceOutput::Create();
    Friend = speech->Talker(7, true);
    Hear("a friend speaks", 3);
    Friend->Volume = 0.5f;
    Hear("the friend is turned down", 3);
    Listener::SetVolume(0.5f);
    Hear("everything is turned down", 3);
    speech->SpeakerOn = false;
    Hear("without speech", 2);
    Listener::SetPaused(true);
    Hear("in a pause", 0);
    speech->Close();
    Destroy(car);
    EXPECT_TRUE(Testing::IsAsRecorded("audio/Drive.txt", Text, 2));
}

}  // namespace
}  // namespace Velmora::World
