// Tests music, ambience and effects with small sound files and tables.
#include "audio/GameSound.h"

#include <gtest/gtest.h>

#include "base/Files.h"
#include "base/Random.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "platform/Frame.h"
#include "platform/device/App.h"
#include "platform/device/Preferences.h"
#include "standins/files/SoundFiles.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/RunUntil.h"

namespace Velmora::World {
namespace {

using namespace Platform;

// Each test gets its own folder with tables and short tones. The sound system, the preferences and
// the settings of App belong to the whole process, so the constructor sets what a test relies on
// and the destructor removes what it leaves behind.
class GameSoundTest : public testing::Test {
  protected:
    GameSoundTest() {
        // The flag is static, so it still has the value from the previous test.
        _isSilent = true;
        MainThread::Claim();
        App::DataFolder = _folder / "app";
        GameData::SetRoot(_folder.Path);
        Files::CreateFolders(_folder / "sound");
        // The table is meant to be awkward: gone.mp3 and both songs of "lost" have no file, one
        // file name contains a bracket, and a comma precedes the last bracket.
        Write(
            "sound/bgm.json",
            R"({"town": [{"file": "a.ogg", "title": "A"}, {"file": "gone.mp3"}, {"file": "b}.ogg", "title": "B"}],
                  "lost": [{"file": "x.ogg"}, {"file": "y.ogg"}],})");
        Write("sound/bgn.json", R"({"rain": ["rain.ogg"]})");
        // Three stages: a start, a loop, and an end that fades out for half a second. There is no
        // file for stop.ogg.
        Write("sound/fx.json", R"({"engine": {"group": "car", "stages": [{"files": ["start.ogg"]},
              {"files": ["idle.ogg"], "loop": true}, {"files": ["stop.ogg"], "fadeout": 0.5}]}})");
        for (const char* file :
             {"bgm/town/a.ogg", "bgm/town/b}.ogg", "bgn/rain.ogg", "fx/car/start.ogg", "fx/car/idle.ogg"}) {
            const std::string path = _folder / std::string("sound/") + file;
            Files::CreateFolders(Files::Parent(path));
            // Two frames of RunUntil, so that songs end and follow each other quickly.
            constexpr double seconds = 0.2;
            Files::Replace(path, Testing::OggTone(seconds));
        }
    }
    ~GameSoundTest() override {
        // The order matters: the object is destroyed, a frame runs, and only then is the remaining
        // sound rendered and thrown away.
        if (GameSound::Instance) Destroy(GameSound::Instance->Object());
        Frame::Run(0.1);
        std::vector<float> rest(48000);
        Sound::Render(rest);  // otherwise, the next test would hear the end of the sounds
        Preferences::Clear();
    }
    void Write(const std::string& path, std::string_view text) { Files::Replace(_folder / path, text); }

    // Runs frames of a tenth of a second, and plays their sound, until done() is true.
    template <class Done> static bool RunUntil(Done done) {
        return Testing::RunUntil(
            [&] {
                // The condition is checked before the sound is rendered, so it sees _isSilent as
                // the previous frame left it.
                if (done()) return true;
                // A tenth of a second in stereo: 4800 samples for each of two channels at 48000
                // per second.
                std::vector<float> samples(9600);
                Sound::Render(samples);
                // One sample that is not exactly zero is enough to count as sound.
                _isSilent = std::ranges::count(samples, 0.0f) == std::ssize(samples);
                return false;
            },
            0.1);
    }
    static inline bool _isSilent = true;  // whether nothing was heard in the last frame of RunUntil

    const Testing::TempFolder _folder;
    const Testing::CaughtLog _log;
};

TEST_F(GameSoundTest, ShufflesMusicAndSkipsMissingSongs) {
    // The title is static and may come from an earlier test, which would spoil the count of titles
    // below.
    GameSound::NowTitle.clear();
    GameSound::Music("town");
    EXPECT_TRUE(GameSound::CanSkip());
    std::set<std::string> titles;
    EXPECT_TRUE(RunUntil([&] {
        titles.insert(GameSound::NowTitle);
        return titles.size() == 3;  // the initial "", A and B
    }));

    GameSound::PlayOne("town", "b}.ogg");
    EXPECT_TRUE(RunUntil([] { return GameSound::NowTitle == "B"; }));
    GameSound::SkipNext();
    int frames = 0;
    // Ends early if another title appears, which the next line then reports. Otherwise it gives up
    // after 500 frames, 50 seconds of sound, in which the chosen song has to keep repeating
    // although a skip was requested.
    EXPECT_TRUE(RunUntil([&] { return GameSound::NowTitle != "B" || ++frames == 500; }));
    EXPECT_EQ(GameSound::NowTitle, "B");
    GameSound::StopMusic();
    EXPECT_FALSE(GameSound::CanSkip());
    GameSound::Music("lost");  // must not search without end for a song in a group without files
    Frame::Run(0.1);
}

TEST_F(GameSoundTest, PlaysFilesThatTheDiskCouldNotReadAtFirst) {
    GameSound::NowTitle.clear();
    // So many failures that no read succeeds until the number is set back to 0.
    Demo::DiskFaults::FailReads(1 << 30);
    GameSound::Music("town");
    EXPECT_FALSE(GameSound::Has("engine"));
    Demo::DiskFaults::FailReads(0);
    // The failed attempt must not be remembered as "there is no such effect": the same question
    // has to be answered with yes once the disk works.
    EXPECT_TRUE(RunUntil([] { return GameSound::Has("engine") && !GameSound::NowTitle.empty(); }));

    const auto playEffect = [] {
        GameSound::Fx("engine", Vec3{1, 2, 3}, 1);
        // Music and ambience have one source each, so a third one belongs to the effect.
        return Thing::Count<SoundSource>() > 2;
    };
    Demo::DiskFaults::FailReads(1 << 30);
    playEffect();
    const auto car = SceneObject::Create("car");
    const auto engine = GameSound::Begin("engine", car, 1);
    GameSound::Ambience("rain");
    // Waits until the files of both effects and of the ambience have failed to load. If the disk
    // were repaired earlier, the test could pass without any failure.
    EXPECT_TRUE(RunUntil([this] { return _log.Count("fx/car/") > 1 && _log.Count("rain.ogg") > 0; }));
    Demo::DiskFaults::FailReads(0);
    // The effect is requested again in each frame until it plays.
    EXPECT_TRUE(RunUntil(playEffect));
    // Begin was called once, during the failure, and is not repeated here: the effect has to
    // recover on its own and reach its looping stage.
    EXPECT_TRUE(RunUntil([&engine] { return engine->Src->Loops; }));
    const auto sources = GameSound::Instance->Object()->GetAll<SoundSource>();
    EXPECT_TRUE(RunUntil([&sources] {
        // The ambience was also requested only once. It is recognised by a source of GameSound
        // that loops and plays.
        return std::ranges::any_of(sources,
                                   [](const auto& source) { return source->Loops && source->IsPlaying(); });
    }));
    Destroy(car);
}

TEST_F(GameSoundTest, StartsTheAmbienceWhenTheDiskAnswersAgain) {
    Demo::DiskFaults::FailReads(1 << 30);  // before the table has been read
    GameSound::Ambience("rain");
    Demo::DiskFaults::FailReads(0);
    EXPECT_TRUE(RunUntil([] { return !_isSilent; }));

    GameSound::Ambience(std::nullopt);
    EXPECT_TRUE(RunUntil([] { return _isSilent; }));
    // The second half covers another moment of failure: the table is known and the file was loaded
    // before, but now it cannot be read when it starts.
    Demo::DiskFaults::FailReads(1 << 30);  // while the loaded file starts
    GameSound::Ambience("rain");
    EXPECT_TRUE(RunUntil([this] { return _log.Count("rain.ogg") > 0; }));
    Demo::DiskFaults::FailReads(0);
    EXPECT_TRUE(RunUntil([] { return !_isSilent; }));
}

TEST_F(GameSoundTest, StartsTheMusicWhenTheDiskCanReadTheOnlySongAgain) {
    GameSound::NowTitle.clear();
    // Leaves a.ogg as the only song of "town" that has a file, so no other song can hide that it
    // failed.
    Files::Delete(_folder / "sound/bgm/town/b}.ogg");
    // A group without files makes GameSound read the tables but starts no song. The failure below
    // then hits the song and not the table.
    GameSound::Music("lost");
    EXPECT_TRUE(RunUntil([] { return GameSound::CanSkip(); }));  // The tables have been read.
    Demo::DiskFaults::FailReads(1 << 30);
    GameSound::Music("town");
    EXPECT_TRUE(RunUntil([this] { return _log.Count("a.ogg: cannot") > 0; }));
    Demo::DiskFaults::FailReads(0);
    EXPECT_TRUE(RunUntil([] { return GameSound::NowTitle == "A"; }));
}

TEST_F(GameSoundTest, PlaysMusicAgainWhenTheDiskAnswers) {
    const auto isHeard = [] { return !_isSilent; };
    GameSound::Music("lost");
    EXPECT_TRUE(RunUntil([] { return GameSound::CanSkip(); }));  // The tables have been read.
    Demo::DiskFaults::FailReads(1 << 30, false);                 // while the songs are loaded
    GameSound::Music("town");
    EXPECT_TRUE(RunUntil([this] { return _log.Count("a.ogg") > 0 && _log.Count("}.ogg") > 0; }));
    Demo::DiskFaults::FailReads(0);
    EXPECT_TRUE(RunUntil(isHeard));
    // Both songs failed at first, so both must get their turn, not just the first one that loads.
    EXPECT_TRUE(RunUntil([this] { return _log.Count("music 'A'") > 0 && _log.Count("music 'B'") > 0; }));

    Demo::DiskFaults::FailReads(1 << 30);  // while a loaded song starts
    // Silence alone could be a pause between two songs, so the message is required too.
    EXPECT_TRUE(RunUntil([this] { return _isSilent && _log.Count("waiting for it") > 0; }));
    Demo::DiskFaults::FailReads(0);
    EXPECT_TRUE(RunUntil(isHeard));
}

TEST_F(GameSoundTest, DoesNotRepeatADamagedSongEndlessly) {
    const auto starts = [this](const std::string& title) {
        // Counts the starts of a song by its title in the log.
        return _log.Count("sound: music '" + title + "'");
    };
    const std::string song = Files::ReadText(_folder / "sound/bgm/town/a.ogg");
    // Each page of an Ogg file begins with "OggS", so the cut removes the last page.
    Write("sound/bgm/town/a.ogg", song.substr(0, song.rfind("OggS")));  // keeps the headers, but no sound
    GameSound::Music("town");
    // The second start of B shows that the music went on past the damaged song A.
    EXPECT_TRUE(RunUntil([&] { return starts("B") == 2; }));
    EXPECT_EQ(starts("A"), 0);
    Files::Replace(_folder / "sound/bgm/town/b}.ogg", Testing::UndecodableOgg());  // after it was loaded
    int frames = 0;
    RunUntil([&frames] { return ++frames == 60; });
    // B had started twice, so one more attempt is allowed. In these 60 frames, 6 seconds, a song
    // of 0.2 seconds without such a limit could start about 30 times.
    EXPECT_LE(starts("B"), 3);
}

TEST_F(GameSoundTest, ContinuesAfterARestartWithTheSongsThatWereNotPlayed) {
    // The saved order of songs contains errors: "x" is no number, 2 occurs twice, and the group
    // has no song 9. What remains is 2, then 0.
    Preferences::SetText("bgmdeck_town", "2,x,0,2,9");
    GameSound::Music("town");
    EXPECT_TRUE(RunUntil([] { return Preferences::Int("bgmdeck_town_last", -1) == 2; }));
    // Song 2 has been taken from the deck, so only song 0 is left.
    EXPECT_EQ(Preferences::Text("bgmdeck_town", ""), "0");
    Random::SetSource([] { return ~0u; });  // shuffling does not change the order then
    GameSound::SkipNext();
    // Song 0 was taken and the deck is empty. The default "-" distinguishes an empty text that was
    // saved from no entry at all.
    EXPECT_EQ(Preferences::Text("bgmdeck_town", "-"), "");
    GameSound::SkipNext();
    Random::SetSource({});
    // The new deck has no song 1, because its file is missing. Song 0 was the last one, so it moves to the
    // end.
    EXPECT_EQ(Preferences::Int("bgmdeck_town_last", -1), 2);
    EXPECT_EQ(Preferences::Text("bgmdeck_town", ""), "0");
}

TEST_F(GameSoundTest, PlaysTheNextThePreviousOrASingleSong) {
    Files::CreateFolders(_folder / "sound/bgm/alone");
    for (const char* song : {"town/c", "town/d", "alone/a"})
        Files::Replace(_folder / "sound/bgm/" + song + ".ogg", Testing::OggTone(0.2));
    // The title of the second song contains a quotation mark and a bracket, which must not end the
    // text or the list. Two groups have a file a.ogg, so the group must be part of what identifies
    // a song.
    Write("sound/bgm.json",
          R"({"town": [{"file": "a.ogg", "title": "A", "singer": "Ann"}, {"file": "c.ogg", "title": "C \"]"},
                       {"file": "d.ogg", "title": "D"}],
              "alone": [{"file": "a.ogg", "title": "alone"}]})");
    Random::SetSource([] { return ~0u; });  // shuffling does not change the order then
    const auto starts = [this] { return _log.Count("sound: music"); };
    // Returns the title and the singer of the song that begins after the action.
    const auto songAfter = [&starts](const auto& action) {
        // Counts starts instead of comparing titles, so that a song that follows itself is
        // noticed, too.
        const auto before = starts();
        action();
        EXPECT_TRUE(RunUntil([&] { return starts() > before; }));
        return GameSound::NowTitle + GameSound::NowSinger;
    };
    const auto nothing = [] {};
    EXPECT_EQ(songAfter([] { GameSound::Music("town"); }), "AAnn");
    // The songs after A have no singer, so this also checks that the name of the previous singer
    // disappears.
    EXPECT_EQ(songAfter(GameSound::SkipNext), "C \"]");
    EXPECT_EQ(songAfter(nothing), "D");  // at the end of the song
    EXPECT_EQ(songAfter(GameSound::SkipBack), "C \"]");
    EXPECT_EQ(songAfter(GameSound::SkipBack), "AAnn");
    auto before = starts();
    GameSound::SkipBack();     // there is no earlier song
    GameSound::Music("town");  // is playing already
    EXPECT_EQ(starts(), before);
    EXPECT_EQ(songAfter(nothing), "AAnn");  // all songs were played, so they begin anew
    EXPECT_EQ(songAfter([] { GameSound::PlayOne("town", "d.ogg"); }), "D");
    before = starts();
    GameSound::PlayOne("town", "d.ogg");
    // Requesting the song that is already playing must not start it from the beginning.
    EXPECT_EQ(starts(), before);
    // A single song repeats, both at its end and after a skip.
    EXPECT_EQ(songAfter(nothing), "D");
    EXPECT_EQ(songAfter(GameSound::SkipNext), "D");
    GameSound::StopMusic();
    // A file that is not in the table does not stop the music: the group continues with the song
    // after A, the last one taken from its deck.
    EXPECT_EQ(songAfter([] { GameSound::PlayOne("town", "unknown.ogg"); }), "C \"]");
    EXPECT_EQ(songAfter([] { GameSound::Music("alone"); }), "alone");
    EXPECT_FALSE(GameSound::CanSkip());
    App::HasFocus = false;  // the next song waits until the player returns
    before = starts();
    // Ten frames are one second, five times the length of the song, so it would have begun again
    // by now.
    int frames = 0;
    RunUntil([&frames] { return ++frames == 10; });
    EXPECT_EQ(starts(), before);
    EXPECT_EQ(songAfter([] { App::HasFocus = true; }), "alone");
    // The source of random numbers is shared with the other tests, so it has to be put back.
    Random::SetSource({});
}

TEST_F(GameSoundTest, PlaysAnEffectInStagesAndFadesItOut) {
    // The table says "engine": upper and lower case make no difference.
    EXPECT_TRUE(GameSound::Has("Engine"));
    // An effect that is not in the table gives null instead of a handle.
    EXPECT_EQ(GameSound::Begin("horn", GameSound::Instance->Object(), 1), nullptr);
    const auto car = SceneObject::Create("car");
    const auto loop = GameSound::Begin("engine", car, 0.5f);
    ASSERT_TRUE(loop);
    // The next stage is ready before the first one has been heard, and follows without a gap.
    EXPECT_TRUE(Testing::RunUntil([&] { return loop->Src->Loops; }));
    EXPECT_EQ(loop->Src->Clip->Name, "sound/fx/car/idle.ogg");
    std::vector<float> samples(48000);
    Sound::Render(samples);
    // Looks for 50 zeros in a row. The first stage lasts 0.2 seconds, about 19200 values in
    // stereo, so the change of stages lies within the searched range. If nothing is found, the
    // result starts at the end, which the next line expects.
    const auto gap = std::ranges::search_n(samples.begin() + 1000, samples.end(), 50, 0.0f);
    EXPECT_EQ(gap.begin() - samples.begin(), std::ssize(samples));
    EXPECT_EQ(loop->Src->Volume, 0.5f);
    GameSound::End(loop);
    // For the game, the effect is over at once, although its source is still fading out.
    EXPECT_FALSE(loop->Playing());
    Frame::Run(0.25);
    Frame::Run(0.2);
    // 0.45 of the 0.5 seconds for fading out have passed, so the volume must be well below its
    // initial 0.5.
    EXPECT_LT(loop->Src->Volume, 0.3f);
    EXPECT_TRUE(RunUntil([&] { return !loop->Src; }));
    // Ending the effect removes its source but not the object that it was attached to.
    EXPECT_TRUE(car);
    Destroy(car);
}

TEST_F(GameSoundTest, PlaysOnlyTheStagesBeforeTheEnd) {
    // In "idle", an empty stage and one without a file come before the loop and must be passed
    // over. "once" has a second stage with an "idx", and "end" consists of nothing but a stage
    // that fades out.
    Write("sound/fx.json", R"({
        "idle": {"group": "car", "stages": [{}, {"files": ["gone.ogg"]}, {"files": ["idle.ogg"], "repeat": true}]},
        "once": {"group": "car", "stages": [{"files": ["start.ogg"]}, {"files": ["idle.ogg"], "idx": 0}]},
        "end": {"group": "car", "stages": [{"files": ["idle.ogg"], "fadeout": 1}]}})");
    const auto car = SceneObject::Create("car");
    const auto idle = GameSound::Begin("idle", car, 1);
    EXPECT_TRUE(RunUntil([&] { return idle->Src->IsPlaying(); }));
    EXPECT_TRUE(idle->Src->Loops);
    GameSound::End(idle);
    // Ending an effect twice must do no harm.
    GameSound::End(idle);
    EXPECT_FALSE(idle->Src);  // immediately, because the effect has no time for fading out

    const auto once = GameSound::Begin("once", car, 1);
    const auto end = GameSound::Begin("end", car, 1);
    EXPECT_TRUE(RunUntil([&] { return once->Src->IsPlaying(); }));
    EXPECT_TRUE(RunUntil([&] { return !once->Src->IsPlaying(); }));
    EXPECT_TRUE(RunUntil([] { return _isSilent; }));
    // The clip is still that of the first stage, so the second one was not played.
    EXPECT_EQ(once->Src->Clip->Name, "sound/fx/car/start.ogg");
    EXPECT_TRUE(once->Playing());  // until the game logic ends it
    // Its only stage is the one for the end, so nothing may be heard while the effect is active.
    EXPECT_FALSE(end->Src->Clip);
    Destroy(car);
}

TEST_F(GameSoundTest, StopsAmbienceEvenWhileItsFileIsLoading) {
    GameSound::Ambience("rain");
    GameSound::Ambience(std::nullopt);
    // Waits until the file has been loaded. Silence before that would prove nothing.
    EXPECT_TRUE(RunUntil([] { return GameSound::Instance->ClipCount() == 1; }));
    Frame::Run(0.1);
    std::vector<float> samples(9600);
    Sound::Render(samples);
    EXPECT_EQ(std::ranges::count(samples, 0.0f), 9600);

    GameSound::Ambience("rain");
    GameSound::Fx("engine", Vec3{1, 2, 3}, 1);
    EXPECT_TRUE(RunUntil([] { return Thing::Count<SoundSource>() == 3; }));  // music, ambience, the effect
    GameSound::Ambience(std::nullopt);
    EXPECT_TRUE(RunUntil([] { return Thing::Count<SoundSource>() == 2; }));
}

TEST_F(GameSoundTest, FindsEffectsWithoutAFreeWorkerThread) {
    std::promise<void> hasFound;
    const auto found = hasFound.get_future().share();
    std::vector<std::future<std::future_status>> busyWorkers;
    // One task for each thread, so that no worker is free. The tasks wait until Has has returned,
    // but at most five seconds.
    for (int i = 0; i < WorkerPool::Shared().ThreadCount(); ++i)
        busyWorkers.push_back(
            WorkerPool::Shared().Run([found] { return found.wait_for(std::chrono::seconds(5)); }));
    EXPECT_TRUE(GameSound::Has("engine"));
    hasFound.set_value();
    // A timeout here would mean that Has was waiting for a worker and returned only after the
    // tasks had given up.
    for (auto& worker : busyWorkers) EXPECT_EQ(worker.get(), std::future_status::ready);
}

TEST_F(GameSoundTest, SkipsOnlyTheDamagedEntriesOfATable) {
    // "engine" is a number instead of an object, and "horn" has no stages.
    Write("sound/fx.json", R"({"engine": 5, "horn": {"group": "car"}})");
    Write("sound/bgn.json", R"({"rain"})");
    // The byte E9 alone is not valid UTF-8, so the title becomes the replacement character. The
    // broken group "x" and the empty group "y" must not keep "town" from playing.
    Write("sound/bgm.json",
          "{\"town\": [{\"file\": \"a.ogg\", \"title\": \"\xE9\"}], \"x\": [{\"file\": 5}], \"y\": []}");
    GameSound::Music("town");
    EXPECT_TRUE(RunUntil([] { return GameSound::NowTitle == "\uFFFD"; }));
    EXPECT_FALSE(GameSound::Has("engine"));
    // Each damaged table is reported once, not again at each use.
    for (const char* file : {"sound/fx.json", "sound/bgm.json"}) EXPECT_EQ(_log.Count(file), 1);
    EXPECT_EQ(_log.Count("sound: sound/bgn.json: a name of the table has no value"), 1);
}

TEST_F(GameSoundTest, SaysThatThereAreNoEffects) {
    // Must happen before the first call to GameSound in this test, while the table has not been
    // read.
    Files::Delete(_folder / "sound/fx.json");
    GameSound::Fx("engine", {}, 1);
    EXPECT_TRUE(RunUntil([this] { return _log.Count("GameSound: no sound/fx.json in the game data") == 1; }));
}

}  // namespace
}  // namespace Velmora::World
