// Tests the speech between players, from a source to the loudspeaker. Time only passes in Frame::Run.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>

#include "audio/voice/VoiceOutput.h"
#include "audio/voice/VoiceSender.h"
#include "base/Errors.h"
#include "platform/Frame.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "tests/support/Recorded.h"

namespace Velmora::VoiceCore {
namespace {

using Platform::Frame;

// A source that delivers all its voice frames at once. Each consists of a single value.
struct ListSource final : IVoiceSource {
    std::vector<int> Levels;
    // Also serves as the capture time that Read reports, so a test can tell from which value a
    // frame was made even if others before it were skipped.
    std::size_t Next = 0;
    bool IsActive = false, IsDisposed = false;

    explicit ListSource(std::vector<int> levels) : Levels(std::move(levels)) {}
    std::string Name() const override { return "list"; }
    bool Active() const override { return IsActive; }
    void SetActive(bool active) override { IsActive = active; }
    void Dispose() override { IsDisposed = true; }
    // Hands out one value per call, whether or not the source is active, and returns false once
    // the list is used up. Value number 22 carries ticks 22 and, with 320 samples in a frame,
    // sample 7040. Both stamps are taken before Next moves on. Values must fit into 16 bits.
    bool Read(Samples frame, std::uint32_t& sample, std::int64_t& ticks) override {
        if (Next == Levels.size()) return false;
        ticks = static_cast<std::int64_t>(Next);
        sample = static_cast<std::uint32_t>(Next * frame.size());
        std::ranges::fill(frame, static_cast<std::int16_t>(Levels[Next++]));
        return true;
    }
};

// One Pump encodes just a few frames, six in the test of the buffers below, so a single call would
// leave part of a longer list unread. Ten calls are enough for the 23 and the 30 values of the
// tests that use this. The frames wait in the sender's queue until the pumping is over.
std::vector<VoiceFrame> PumpAll(VoiceSender& sender) {
    for (int i = 0; i < 10; ++i) sender.Pump();
    std::vector<VoiceFrame> frames;
    for (VoiceFrame frame; sender.TryTake(frame);) frames.push_back(std::move(frame));
    return frames;
}

// Between two calls of Frame::Run the clock stands still, so the number of frames that are due is
// exact: one for each full 20 milliseconds since the source became active.
TEST(ClockSource, DeliversAFrameEvery20MillisecondsAndDropsOldOnes) {
    Platform::MainThread::Claim();
    Frame::Run(0.01);
    TestSignalSource source;
    std::int16_t frame[VoiceInfo::FrameSamples];
    std::uint32_t sample = 0;
    std::int64_t ticks = 0;
    const auto readAll = [&] {
        int count = 0;
        while (source.Read(frame, sample, ticks)) ++count;
        return count;
    };
    EXPECT_EQ(readAll(), 0);
    source.SetActive(true);
    // The 0.1 milliseconds above 60 keep rounding from leaving the third frame just short of its
    // time.
    Frame::Run(0.0601);
    EXPECT_EQ(readAll(), 3);
    Frame::Run(0.02);
    // This is the fourth frame, with index 3. It starts at sample 3 * 320 = 960 and 60
    // milliseconds after T0Ticks, which shows that ticks are nanoseconds.
    ASSERT_TRUE(source.Read(frame, sample, ticks));
    EXPECT_EQ(sample, 960u);
    EXPECT_EQ(ticks - source.T0Ticks(), 60'000'000);
    // About 50 frames have become due, but a reader that comes back after such a gap gets just the
    // latest. With the whole backlog, speech would stay a second behind.
    Frame::Run(1);
    EXPECT_EQ(readAll(), 1);
    source.SetActive(false);
    // Time that passes while the source is inactive must not count. SetActive starts the clock of
    // the source anew, so the next frame is due 20 milliseconds after it.
    Frame::Run(5);
    source.SetActive(true);
    EXPECT_EQ(readAll(), 0);
    Frame::Run(0.0201);
    EXPECT_EQ(readAll(), 1);
}

// Two seconds of the test signal: the loudness of every fifth frame, and its first sample.
TEST(TestSignalSource, SoundsAsRecorded) {
    Platform::MainThread::Claim();
    Frame::Run(0.01);
    TestSignalSource source;
    source.SetActive(true);
    std::string text;
    for (int i = 0; i < 100; ++i) {
        // The tiny surplus makes sure that a frame is due after each step. Over 100 steps it adds
        // up to 0.01 milliseconds, far too little for an additional frame.
        Frame::Run(0.0200001);
        std::int16_t frame[VoiceInfo::FrameSamples];
        std::uint32_t sample = 0;
        std::int64_t ticks = 0;
        ASSERT_TRUE(source.Read(frame, sample, ticks));
        // The initial value 0.0 makes the sum a double. The squares of 320 loud 16-bit samples
        // would not fit into an int.
        const double sum = std::transform_reduce(std::begin(frame), std::end(frame), 0.0, std::plus(),
                                                 [](double value) { return value * value; });
        if (i % 5 == 0)
            text +=
                fmt::format("{} ms: {:.0f} {}\n", i * 20, std::sqrt(sum / VoiceInfo::FrameSamples), frame[0]);
    }
    EXPECT_TRUE(Testing::IsAsRecorded("audio/TestSignal.txt", text, 2));
}

// Builds a 44-byte header and the samples behind it, which are written with 16 bits whatever the
// header says in bits. With two channels, the samples alternate between left and right. The total
// size at 4, the format at 20, the byte rate at 28 and the block size at 32 are not filled in; a
// caller that compares whole files must set them.
ByteBuffer Wav(int rate, int channels, int bits, const std::vector<int>& samples) {
    ByteBuffer file(44 + 2 * samples.size());
    const auto text = [&](std::size_t offset, std::string_view word) {
        std::ranges::copy(word, file.begin() + static_cast<std::ptrdiff_t>(offset));
    };
    text(0, "RIFF");
    text(8, "WAVEfmt ");
    StoreLittle(&file[16], 16);
    // Channels and bits are cast because their header fields are two bytes wide, while the chunk
    // size and the rate take four.
    StoreLittle(&file[22], static_cast<std::int16_t>(channels));
    StoreLittle(&file[24], rate);
    StoreLittle(&file[34], static_cast<std::int16_t>(bits));
    text(36, "data");
    StoreLittle(&file[40], 1'000'000);  // a size beyond the end of the file
    for (std::size_t i = 0; i < samples.size(); ++i)
        StoreLittle(&file[44 + 2 * i], static_cast<std::int16_t>(samples[i]));
    return file;
}

TEST(WavSource, RepeatsTheFirstChannelOfAFileAndRejectsOtherFormats) {
    const Testing::TempFolder folder;
    const std::string path = folder / "talk.wav";
    // Only the left channel gets values. If the source mixed both channels or took the right one,
    // the numbers expected below would be halved or zero.
    std::vector<int> stereo(2 * 800);
    for (int i = 0; i < 800; ++i) stereo[static_cast<std::size_t>(2 * i)] = i;
    Files::Replace(path, Wav(32000, 2, 16, stereo));
    WavSource source(path);
    // 800 sample pairs at 32000 per second last 0.025 seconds, which is 0.0 with one decimal.
    EXPECT_EQ(source.Name(), "wav talk.wav (0.0 s)");
    Platform::MainThread::Claim();
    Frame::Run(0.01);  // from now on, time only passes in Frame::Run
    source.SetActive(true);
    std::int16_t frame[VoiceInfo::FrameSamples];
    std::uint32_t sample = 0;
    std::int64_t ticks = 0;
    Frame::Run(0.0401);
    ASSERT_TRUE(source.Read(frame, sample, ticks));
    // The source delivers 16000 samples per second, so it advances two file samples for each of
    // its own: sample 1 is file sample 2, and sample 319 is file sample 638.
    EXPECT_EQ(frame[1], 2);
    EXPECT_EQ(frame[319], 638);
    ASSERT_TRUE(source.Read(frame, sample, ticks));
    // The file yields 400 samples at this rate. The second frame starts at 320, so its index 79 is
    // the last one, file sample 798, and index 80 starts over. The data size in the header
    // promises more than that, so the end of the file decides where to repeat.
    EXPECT_EQ(frame[79], 798);
    EXPECT_EQ(frame[80], 0);  // the first sample of the file

    // Replaces the file at the same path and opens it again. The result is empty if the file was
    // accepted; an exception of another type is not caught and fails the test.
    const auto errorOf = [&](const ByteBuffer& file) -> std::string {
        Files::Replace(path, file);
        try {
            WavSource damaged(path);
        } catch (const InvalidDataException& error) {
            return error.what();
        }
        return "";
    };
    EXPECT_EQ(errorOf(ByteBuffer(40)), "not a WAV file: " + path);
    EXPECT_EQ(errorOf(Wav(16000, 1, 8, {1, 2})), "WAV must be 16-bit PCM: " + path);
    auto backwards = Wav(16000, 1, 16, {1, 2});
    // The size of the format chunk is negative here. A reader that simply added it to its position
    // would move backwards instead of on to the next chunk.
    StoreLittle(&backwards[16], -24);
    EXPECT_EQ(errorOf(backwards), "WAV must be 16-bit PCM: " + path);
}

// The list holds silence at 0, speech at 1, silence from 2 to 21 and speech at 22. The gate skips
// the first value, lets 15 silent ones follow the speech and skips the remaining five, which makes
// 17 frames sent and 6 skipped.
TEST(VoiceSender, SendsSpeechAndTheFirstMomentsAfterItButNoSilence) {
    std::vector<int> levels{0, 3000};
    levels.insert(levels.end(), 20, 0);
    levels.push_back(3000);
    const auto source = std::make_shared<ListSource>(levels);
    VoiceSender sender(24000, 3);
    sender.SetSource(source);
    // While Transmit is off, Pump neither activates the source nor reads from it. Otherwise the
    // first values would be missing below.
    sender.Pump();
    EXPECT_FALSE(source->IsActive);
    sender.Transmit = true;
    const auto frames = PumpAll(sender);
    ASSERT_EQ(frames.size(), 17u);  // speech, 15 frames (300 ms) after it, and speech again
    EXPECT_EQ(sender.Skipped, 6);
    for (std::size_t i = 0; i < frames.size(); ++i) {
        // Seq counts the frames sent, without gaps for skipped ones, so a receiver does not take a
        // pause for loss. The flag marks the frames with which speech begins after silence, here
        // the first and the last.
        EXPECT_EQ(frames[i].Seq, i);
        EXPECT_EQ(frames[i].Flags, i == 0 || i == 16);
        EXPECT_GT(frames[i].Length, 0);
    }
    // In contrast to Seq, the sample number and the capture time include the skipped frames, so
    // the length of the pause is not lost.
    EXPECT_EQ(frames[16].Sample, 22u * 320);
    EXPECT_EQ(frames[16].CapturedTicks, 22);
    EXPECT_EQ(sender.Frames, 17);
    EXPECT_EQ(sender.PayloadBytes,
              std::accumulate(frames.begin(), frames.end(), std::int64_t{0},
                              [](std::int64_t sum, const VoiceFrame& frame) { return sum + frame.Length; }));
    EXPECT_TRUE(sender.Speaking);
    EXPECT_NEAR(sender.Level, 3000 / 32768.0, 1e-6);
    sender.Transmit = false;
    sender.Pump();
    EXPECT_FALSE(sender.Speaking || source->IsActive);
    EXPECT_EQ(sender.Level, 0);
    // Setting the same source again must not dispose it, or it would be unusable from then on.
    // Replacing it by nothing does dispose it.
    sender.SetSource(source);
    EXPECT_FALSE(source->IsDisposed);
    sender.SetSource(nullptr);
    EXPECT_TRUE(source->IsDisposed);
}

TEST(VoiceSender, UsesBuffersAgainAndDropsItsFramesAtTheEnd) {
    const auto source = std::make_shared<ListSource>(std::vector<int>(60, 3000));
    VoiceSender sender(24000, 3);
    sender.SetSource(source);
    sender.Transmit = true;
    sender.Pump();
    EXPECT_EQ(sender.Frames, 6);  // not all at once, because the game must not wait for long
    VoiceFrame frame;
    ASSERT_TRUE(sender.TryTake(frame));
    // The address is remembered for a comparison only. Once the frame has been moved into Recycle,
    // the memory belongs to the sender again.
    const std::uint8_t* const buffer = frame.Data.data();
    sender.Recycle(std::move(frame));
    const ByteBuffer other(VoiceFrame::MaxLength);  // would get the memory if the sender had freed it
    sender.Pump();
    bool isUsedAgain = false;
    while (sender.TryTake(frame)) isUsedAgain |= frame.Data.data() == buffer;
    EXPECT_TRUE(isUsedAgain);
    // The call of TryTake that ended the loop has left no old data in the frame.
    EXPECT_TRUE(frame.Data.empty());
    // Puts new frames into the queue, so that Dispose has something to drop.
    sender.Pump();
    sender.Dispose();
    EXPECT_FALSE(sender.TryTake(frame));
    EXPECT_TRUE(source->IsDisposed);
    EXPECT_FALSE(sender.Transmit);
}

// Has a packet of speech for each frame number.
class VoiceTalkerTest : public testing::Test {
  protected:
    // Encodes 30 packets in advance. With the voice gate off no frame is skipped, so the index in
    // _frames equals the number of the value in the list.
    VoiceTalkerTest() {
        Platform::MainThread::Claim();
        Frame::Run(0.1);  // from now on, time only passes in Frame::Run
        std::vector<int> levels;
        for (int i = 0; i < 30; ++i) levels.push_back(i % 2 ? 4000 : -4000);
        VoiceSender sender(24000, 3);
        sender.VoiceGate = false;
        sender.SetSource(std::make_shared<ListSource>(levels));
        sender.Transmit = true;
        _frames = PumpAll(sender);
    }
    // Packets repeat after 30 numbers, so 65534 and 65535 use packets 14 and 15. The number is
    // also passed as the sample, by which the trace is checked later.
    void Push(std::uint16_t seq, std::uint8_t flags = 0) {
        const VoiceFrame& frame = _frames[seq % _frames.size()];
        _talker.Push(seq, seq, flags, frame.Data, 0, frame.Length);
    }
    void PushAll(std::initializer_list<int> numbers) {
        for (const int seq : numbers) Push(static_cast<std::uint16_t>(seq));
    }
    // Returns how many of the calls produced sound, which includes replacements for missing
    // frames. It can be smaller than the number of calls, because a talker that is still buffering
    // yields nothing.
    int Play(int frames) {
        int played = 0;
        for (int i = 0; i < frames; ++i) played += _talker.Next(7);
        return played;
    }

    VoiceTalker _talker{7};
    std::vector<VoiceFrame> _frames;
};

// The numbers pass from 65535 to 0, so the talker must compare them modulo 65536. Otherwise frame
// 0 would look hopelessly late.
TEST_F(VoiceTalkerTest, PlaysOnceThreeFramesHaveArrived) {
    _talker.TraceOn = true;
    for (const int seq : {65534, 65535}) {
        Push(static_cast<std::uint16_t>(seq));
        EXPECT_EQ(Play(1), 0);
    }
    Push(0);
    EXPECT_EQ(_talker.Depth(), 3);
    EXPECT_FALSE(_talker.Speaking());
    // The clock has not moved since the packets were pushed, so this is the arrival time of all
    // three. Frame::Run then separates it from the time of playing.
    const std::int64_t arrival = VoiceInfo::Now();
    Frame::Run(0.05);
    EXPECT_EQ(Play(3), 3);
    for (const std::uint32_t sample : {65534u, 65535u, 0u}) {
        const auto timing = _talker.Trace.Pop();
        EXPECT_EQ(timing->Sample, sample);
        EXPECT_EQ(timing->ArrivedTicks, arrival);
        EXPECT_EQ(timing->PlayTicks, 7);
    }
    EXPECT_GT(_talker.Level(), 0.02f);
    EXPECT_TRUE(_talker.Speaking());
    // No more frames arrive. Two are replaced, and then the talker waits until it has buffered again.
    EXPECT_EQ(Play(5), 2);
    EXPECT_EQ(_talker.Concealed, 2);
    EXPECT_EQ(_talker.Underruns, 1);
    EXPECT_EQ(_talker.Received, 3);
    EXPECT_EQ(_talker.PayloadBytes, _frames[14].Length + _frames[15].Length + _frames[0].Length);
    // A talker counts as speaking for about 0.3 seconds after its last sound: still at 0.29, no
    // longer at 0.31.
    Frame::Run(0.29);
    EXPECT_TRUE(_talker.Speaking());
    Frame::Run(0.02);
    EXPECT_FALSE(_talker.Speaking());
}

// Compares what is played with a decoder that gets the same packets directly.
TEST_F(VoiceTalkerTest, ReplacesALostFrameByItsCopyInTheNextOneAndADamagedOneBySilence) {
    PushAll({0, 1, 2, 4, 5, 6});
    const std::uint8_t damaged[] = {0xFF, 0xFF, 0xFF};
    // A second packet with the number 5 takes the place of the intact one that is still waiting.
    _talker.Push(5, 5, 0, damaged, 0, 3);
    Platform::VoiceDecoder decoder;
    for (int seq = 0; seq < 9; ++seq) {  // no more packets arrive after the seventh
        SCOPED_TRACE(seq);
        std::array<float, VoiceInfo::PlayFrame> expected{}, heard{};
        const auto packet = [&](int number) {
            const VoiceFrame& frame = _frames[static_cast<std::size_t>(number)];
            return std::span(frame.Data).first(static_cast<std::size_t>(frame.Length));
        };
        // Packet 3 is missing, but packet 4 contains a copy of it. For the damaged frame 5 the
        // reference decoder is not called at all, so expected stays silent and both decoders keep
        // the same state. Without the same calls in the same order, the exact comparison below
        // would fail.
        if (seq == 3)
            decoder.DecodeLost(packet(4), expected);
        else if (seq > 6)
            decoder.Conceal(expected);
        else if (seq != 5)
            decoder.Decode(packet(seq), expected);
        _talker.Mix(heard, 0, 1);
        // The talker fades in during the first hundredth of a second, which the bare decoder does
        // not do, so these samples are left out.
        const std::size_t fadeIn = seq == 0 ? VoiceInfo::PlayRate / 100 : 0;
        EXPECT_TRUE(std::equal(heard.begin() + fadeIn, heard.end(), expected.begin() + fadeIn));
    }
}

TEST_F(VoiceTalkerTest, ReplacesMissingFramesAndSkipsSuperfluousOnes) {
    PushAll({0, 1, 2, 3, 4, 7, 8, 9, 10, 11, 12, 13});
    EXPECT_EQ(Play(1), 1);
    // Frame 5 cannot be restored, because packet 6 with its copy is missing too; it is concealed.
    // Frame 6 comes next and is restored from packet 7.
    EXPECT_EQ(_talker.Dropped, 5);  // 9 of the frames 0 to 13 may stay, so 5 is the next, which is missing
    EXPECT_EQ(_talker.Lost, 1);
    EXPECT_EQ(_talker.Concealed, 1);
    EXPECT_EQ(Play(1), 1);
    EXPECT_EQ(_talker.Fec, 1);
    EXPECT_EQ(Play(3), 3);  // 7, 8, 9
    Push(8);                // only a little late, so playing goes back to it
    EXPECT_EQ(_talker.Slips, 1);
    // Playing continues at 8 and the newest frame is 13, which makes a depth of six.
    EXPECT_EQ(_talker.Depth(), 6);
    Push(4);
    EXPECT_EQ(_talker.Late, 1);
    const auto received = _talker.Received.load();
    const ByteBuffer data(500);
    // Packets that are empty or too long are ignored and not counted as received. A range that
    // leaves the buffer, here 300 + 300 of 500 bytes, is an error of the caller and throws.
    _talker.Push(9, 0, 0, data, 0, 0);
    _talker.Push(9, 0, 0, data, 0, 401);
    EXPECT_THROW(_talker.Push(9, 0, 0, data, 300, 300), ArgumentException);
    EXPECT_EQ(_talker.Received, received);
    Push(1000);  // so far from the others that the sender must have restarted
    EXPECT_EQ(_talker.Depth(), 1);
    // The restart has emptied the buffer, so one frame is again too few to begin with.
    EXPECT_EQ(Play(1), 0);
}

TEST_F(VoiceTalkerTest, ReplacesTwoFramesInEachPauseOfTheNetwork) {
    PushAll({0, 1, 2});
    EXPECT_EQ(Play(4), 4);  // the last one is a replacement
    PushAll({4});
    // Frame 3 has already been replaced, so 4 is played, followed by two new replacements. The
    // limit of two counts anew after each real frame; that makes three replacements in total.
    EXPECT_EQ(Play(5), 3);
    EXPECT_EQ(_talker.Concealed, 3);
    Push(50, 1);  // the player speaks again
    PushAll({51, 52});
    // Playing jumps to 50 without replacing the 45 numbers before it. Three frames and two
    // replacements make five.
    EXPECT_EQ(Play(9), 5);
}

TEST_F(VoiceTalkerTest, SoundsTheSameHoweverMuchTheDeviceAsksForAtOnce) {
    for (const int rate : {44100, 96000}) {
        Platform::Sound::Output.Rate = rate;
        // Each run gets a new output and the same nine packets, so the two results can differ only
        // by the block sizes. These must add up to 3000. Blocks of one and two samples show
        // whether the position between two samples survives from one Fill to the next.
        const auto play = [this](const std::vector<std::size_t>& blocks) {
            const auto output = VoiceOutput::Create();
            for (std::uint16_t seq = 0; seq < 9; ++seq) {
                const VoiceFrame& frame = _frames[seq];
                output->Talker(7, true)->Push(seq, 0, 0, frame.Data, 0, frame.Length);
            }
            std::vector<float> all(3000);
            std::span<float> rest = all;
            for (const std::size_t size : blocks) {
                output->Fill(rest.first(size), 1);
                rest = rest.subspan(size);
            }
            output->Close();
            Frame::Run(0.1);
            return all;
        };
        const auto once = play({3000}), often = play({1, 2, 997, 1000, 500, 500});
        for (std::size_t i = 0; i < once.size(); ++i) ASSERT_NEAR(once[i], often[i], 1e-5f) << i;
    }
    // The settings of the sound device are global and would change the tests that follow.
    Platform::Sound::Output = {};
}

TEST_F(VoiceTalkerTest, IsHeardAndRecordedAtAnySampleRateOfTheDevice) {
    for (const int rate : {48000, 44100, 96000}) {
        SCOPED_TRACE(rate);
        Platform::Sound::Output.Rate = rate;
        const auto output = VoiceOutput::Create();
        const auto talker = output->Talker(7, true);
        EXPECT_EQ(output->Talker(7, true), talker);
        EXPECT_EQ(output->Talker(8, false), nullptr);
        const Testing::TempFolder folder;
        output->Record(folder / "party.wav");
        std::uint16_t seq = 0;
        std::size_t frames = 0;
        double sum = 0;
        for (int call = 0; call < 40; ++call) {
            // Four waiting frames are more than a talker needs to begin, and no call uses up more
            // than one, so it does not run dry. The largest block has 573 samples, which is 624 at
            // 48000 per second if the device runs at 44100.
            while (talker->Depth() < 4) {
                const VoiceFrame& frame = _frames[seq % _frames.size()];
                talker->Push(seq++, 0, 0, frame.Data, 0, frame.Length);
            }
            // The size grows by seven with each call, so the ends of the blocks fall on different
            // places within the speech frames.
            std::vector<float> data(2 * (300 + static_cast<std::size_t>(call) * 7));
            output->Fill(data, 2);
            for (std::size_t i = 0; i < data.size(); i += 2) EXPECT_EQ(data[i], data[i + 1]);
            frames += data.size() / 2;
            sum = std::accumulate(data.begin(), data.end(), sum,
                                  [](double s, float v) { return s + std::abs(v); });
        }
        EXPECT_GT(sum, 1.0);
        // One sample for both channels counts once. The 40 calls ask for 17460 of them, which is
        // about 18 speech frames at a rate of 48000.
        EXPECT_EQ(output->SamplesOut, static_cast<std::int64_t>(frames));
        // If no sample is skipped or mixed twice, the talker has decoded as much speech as the output has
        // played.
        EXPECT_NEAR(static_cast<double>(talker->Played), static_cast<double>(frames) * 48000 / rate / 960, 1);
        // The block is filled with ones first, so a zero proves that Fill has written silence.
        // Only the last value is checked, because the sound may fade within the block.
        const auto isHeard = [&output] {
            std::vector<float> data(200, 1.0f);
            output->Fill(data, 2);
            return data.back() != 0;
        };
        EXPECT_TRUE(isHeard());
        talker->Muted = true;
        EXPECT_FALSE(isHeard());
        talker->Muted = false;
        // A volume that is infinite or not a number must give silence, not such values in the
        // samples.
        talker->Volume = std::numeric_limits<float>::infinity();
        EXPECT_FALSE(isHeard());
        talker->Volume = 1;
        output->Volume = std::numeric_limits<float>::quiet_NaN();
        EXPECT_FALSE(isHeard());
        output->Volume = 1;
        output->SpeakerOn = false;
        EXPECT_FALSE(isHeard());

        Frame::Run(1);  // VoiceOutput::Update completes the file
        const ByteBuffer file = Files::ReadAll(folder / "party.wav");
        // The five calls of isHeard have added 100 samples each. Silence is recorded as well, and
        // both channels become one with two bytes per sample.
        EXPECT_EQ(file.size(), 44 + 2 * (frames + 500));
        EXPECT_EQ(LoadLittle<std::uint32_t>(&file[24]), static_cast<std::uint32_t>(rate));
        EXPECT_EQ(LoadLittle<std::uint32_t>(&file[40]), file.size() - 44);
        output->Close();
        Frame::Run(0.1);
    }
    Platform::Sound::Output = {};
}

// A friend says a steady tone. Half a second later something silences him, and half a second after that he is
// heard again.
TEST(VoiceOutput, DoesNotClickWhenSpeechEndsOrBegins) {
    Platform::MainThread::Claim();
    bool isOnline = true;
    // Declared before the list of changes because its functions refer to these variables, which
    // get new objects in each round.
    Platform::Ref<VoiceOutput> output;
    std::shared_ptr<VoiceTalker> talker;
    struct Change {
        const char* What;
        std::function<void(bool isHeard)> Make;
    };
    for (const Change& change : std::initializer_list<Change>{
             {"the network", [&](bool isHeard) { isOnline = isHeard; }},
             {"the volume of the friend", [&](bool isHeard) { talker->Volume = isHeard ? 0.7f : 0; }},
             {"the friend is muted", [&](bool isHeard) { talker->Muted = !isHeard; }},
             {"the friend leaves and returns",
              [&](bool isHeard) { isHeard ? void(talker = output->Talker(7, true)) : output->Remove(7); }},
             {"the volume of all", [&](bool isHeard) { output->Volume = isHeard ? 0.7f : 0; }},
             {"the loudspeaker", [&](bool isHeard) { output->SpeakerOn = isHeard; }}}) {
        SCOPED_TRACE(change.What);
        output = VoiceOutput::Create();
        talker = output->Talker(7, true);
        const auto otherFriend = output->Talker(8, true);
        Platform::VoiceEncoder encoder(24000, 5);
        std::vector<std::function<void()>> waiting;  // packets that the network holds back
        std::vector<float> heard;
        for (std::uint16_t seq = 0; seq < 75; ++seq) {
            if (seq == 25 || seq == 50) change.Make(seq == 50);
            std::array<std::int16_t, VoiceInfo::FrameSamples> tone;
            // The phase runs on over the frame borders. If each frame started at zero, the tone
            // itself would click.
            for (std::size_t i = 0; i < tone.size(); ++i)
                tone[i] = static_cast<std::int16_t>(
                    8000 * std::sin(0.043 * static_cast<double>(seq * tone.size() + i)));
            std::array<std::uint8_t, VoiceTalker::MaxLen> packet;
            const auto length = static_cast<int>(encoder.Encode(tone, packet));
            // Copies the packet but refers to the variable talker, because a friend who returns
            // has a new object. While he is away, packets go to the old one, which the variable
            // keeps alive.
            waiting.push_back([=, &talker] { talker->Push(seq, 0, 0, packet, 0, length); });
            // When the network is back, 26 packets arrive at once, those of frames 25 to 50.
            if (isOnline)
                for (const auto& push : std::exchange(waiting, {})) push();
            std::vector<float> block(VoiceInfo::PlayFrame);
            output->Fill(block, 1);
            heard.insert(heard.end(), block.begin(), block.end());
        }
        const auto loudest = [&heard](std::size_t frame) {
            return std::ranges::max(
                std::span(heard).subspan(frame * VoiceInfo::PlayFrame, VoiceInfo::PlayFrame));
        };
        EXPECT_GT(loudest(24), 0.1f);
        EXPECT_EQ(loudest(49), 0);
        EXPECT_GT(loudest(74), 0.1f);
        // The bend is the difference between two neighbouring steps. A smooth tone keeps it tiny,
        // whereas a sudden jump by 0.1 appears with about its full height. The search starts with
        // the first change and leaves out the beginning of the tone.
        float sharpestBend = 0;
        for (std::size_t i = 25 * VoiceInfo::PlayFrame; i < heard.size(); ++i)
            sharpestBend = std::max(sharpestBend, std::abs(heard[i] - 2 * heard[i - 1] + heard[i - 2]));
        EXPECT_LT(sharpestBend, 0.0015f);  // 0.0004 in the tone itself
        EXPECT_FALSE(otherFriend->Muted) << "The change has also muted another friend.";
        output->Close();
        Frame::Run(0.1);
    }
}

TEST_F(VoiceTalkerTest, IsRecordedInAFileThatOtherProgramsCanPlay) {
    Platform::MainThread::Claim();
    const auto output = VoiceOutput::Create();
    EXPECT_EQ(output->DspBuffer, 1024);
    EXPECT_EQ(output->DspBuffers, 2);
    const Testing::TempFolder folder;
    const std::string path = folder / "party.wav";
    std::vector<float> heard(2 * 960);
    // Three frames are needed before the talker starts. Each call then plays 960 samples for two
    // channels, which is 1920 bytes in a recording.
    const auto speak = [&] {
        const auto talker = output->Talker(7, true);
        for (std::uint16_t seq = 0; seq < 3; ++seq) {
            const VoiceFrame& frame = _frames[seq];
            talker->Push(seq, 0, 0, frame.Data, 0, frame.Length);
        }
        output->Fill(heard, 2);
    };
    output->Record(folder / "earlier.wav");
    speak();
    output->Record(path);  // ends the recording before
    EXPECT_EQ(Files::Size(folder / "earlier.wav"), 44 + 2 * 960);
    speak();
    output->StopRecord();
    // The next call of speak overwrites the buffer.
    const auto recorded = heard;
    speak();  // is not recorded any more
    std::vector<int> samples;
    // Takes the left of two equal channels and cuts off the fraction, as the recording must do for
    // the files to be identical.
    for (std::size_t i = 0; i < recorded.size(); i += 2)
        samples.push_back(static_cast<int>(recorded[i] * 32767));
    EXPECT_GT(std::ranges::max(samples), 500);
    ByteBuffer expected = Wav(48000, 1, 16, samples);
    // Completes the header that Wav leaves unfinished and puts the true data size in place of its
    // oversized one.
    StoreLittle<std::uint32_t>(&expected[4], 36 + 2 * 960);
    StoreLittle<std::uint16_t>(&expected[20], 1);
    StoreLittle<std::uint32_t>(&expected[28], 2 * 48000);
    StoreLittle<std::uint16_t>(&expected[32], 2);
    StoreLittle<std::uint32_t>(&expected[40], 2 * 960);
    EXPECT_EQ(Files::ReadAll(path), expected);

    output->Remove(8);
    EXPECT_EQ(output->Talkers().size(), 1u);
    output->Remove(7);
    EXPECT_TRUE(output->Talkers().empty());
    output->Close();
    Frame::Run(0.1);
}

TEST(VoiceOutput, EndsTheRecordingWhenTheDiskIsFull) {
    Platform::MainThread::Claim();
    const Testing::TempFolder folder;
    const auto output = VoiceOutput::Create();
    // The recording needs 2000 bytes for its samples but the disk has room for 100. Fill does not
    // report this; the error appears when the data is flushed.
    const auto record = [&] {
        Demo::DiskFaults::SetFreeSpace(100);
        output->Record(folder / "party.wav");
        std::vector<float> data(2000);
        output->Fill(data, 2);
    };
    record();
    EXPECT_THROW(output->FlushRecord(), IoException);
    // The failed attempt has ended the recording, so there is nothing left that could fail again.
    EXPECT_NO_THROW(output->FlushRecord());
    record();
    EXPECT_THROW(output->Close(), IoException);
    Demo::DiskFaults::SetFreeSpace(-1);
    Frame::Run(0.1);
    // Close has done its work in spite of the exception: the output is gone after the next frames.
    EXPECT_FALSE(output);
}

}  // namespace
}  // namespace Velmora::VoiceCore
