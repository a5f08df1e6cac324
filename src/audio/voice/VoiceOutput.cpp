/*
 * Mixes the speech of all talkers on the sound thread and, during a recording, passes each
 * finished block through a queue to the main thread, which writes it to a WAV file. The sound
 * source calls Fill, which gets the mix, converted if the device's rate is not 48000, applies the
 * volume and copies the result to each channel. Both threads reach the list of talkers and the
 * recording queue through pointers that one mutex protects. Update has to run regularly, because
 * it releases replaced lists and completes the file.
 */
#include "audio/voice/VoiceOutput.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/Errors.h"

namespace Velmora::VoiceCore {

using namespace Platform;

Ref<VoiceOutput> VoiceOutput::Create() {
    const auto object = SceneObject::Create("PartyVoiceOutput");
    object->SurviveLoads();
    const auto output = object->Add<VoiceOutput>();
    output->_outRate = Sound::Output.Rate;
    output->DspBuffer = Sound::Output.BufferLength;
    output->DspBuffers = Sound::Output.Buffers;
    const auto source = output->_source = object->Add<SoundSource>();
    source->Clip = Make<SoundClip>("voice", SoundData::Silence(output->_outRate, 1, output->_outRate));
    source->Loops = true;
    source->IgnoresListener = true;
    // The filter keeps a plain pointer to this component, so OnDestroyed has to remove it. It is
    // set after _outRate, which Fill reads, and before Play.
    source->SetFilter([self = &*output](std::span<float> data, int channels) { self->Fill(data, channels); });
    source->Play();
    return output;
}

void VoiceOutput::Close() {
    if (_source) _source->Stop();
    Destroy(Object());
    StopRecord();  // comes last, because it may throw
}

void VoiceOutput::OnDestroyed() {
    // The source still exists if only this component was destroyed. It must not call Fill any more.
    if (_source) _source->SetFilter({});
    // If Close has already ended the recording, or does so later, the second StopRecord finds no
    // queue and writes nothing.
    StopRecord();
}

// ---- Talkers

std::shared_ptr<const VoiceOutput::TalkerList> VoiceOutput::CurrentTalkers() const {
    const std::scoped_lock lock(_mutex);
    return _talkers;
}

VoiceOutput::TalkerList VoiceOutput::Talkers() const { return *CurrentTalkers(); }

std::shared_ptr<VoiceTalker> VoiceOutput::Talker(std::uint32_t id, bool make) {
    const auto find = [id](const TalkerList& talkers) -> std::shared_ptr<VoiceTalker> {
        const auto found = std::ranges::find(talkers, id, [](const auto& talker) { return talker->Id; });
        return found == talkers.end() ? nullptr : *found;
    };
    const auto known = find(*CurrentTalkers());
    if (known || !make) return known;
    // This is done before the lock, because the sound thread must not wait until the new decoder is ready.
    const auto newTalker = std::make_shared<VoiceTalker>(id);
    const std::scoped_lock lock(_mutex);
    // Two threads may both have missed the same id above. The second one to get the lock returns
    // the first one's talker, so an id is not added twice. Its own new talker is deleted after the
    // unlock, because it was declared before the lock.
    if (const auto fromOtherThread = find(*_talkers)) return fromOtherThread;
    auto talkers = *_talkers;
    talkers.push_back(newTalker);
    ReplaceTalkers(std::move(talkers));
    return newTalker;
}

void VoiceOutput::Remove(std::uint32_t id) {
    const std::scoped_lock lock(_mutex);
    // Changes a copy, because the sound thread may be reading the current list without the lock.
    // An unknown id just leads to an equal list.
    auto talkers = *_talkers;
    std::erase_if(talkers, [id](const auto& talker) { return talker->Id == id; });
    ReplaceTalkers(std::move(talkers));
}

void VoiceOutput::ReplaceTalkers(TalkerList talkers) {
    _replacedTalkers.push_back(
        std::exchange(_talkers, std::make_shared<const TalkerList>(std::move(talkers))));
}

// ---- The sound thread

std::span<float> VoiceOutput::Mix(std::size_t samples, std::int64_t now) {
    if (_mix.size() < samples) _mix.resize(samples);
    const std::span<float> mix(_mix.data(), samples);
    // Without samples there is nothing to fade, so _mixedTalkers stays as it is, and removed
    // talkers fade in the next call that mixes something.
    if (mix.empty()) return mix;
    std::ranges::fill(mix, 0.0f);
    const auto add = [&](VoiceTalker& talker) {
        talker.Mix(mix, now, static_cast<double>(VoiceInfo::TicksPerSecond) / VoiceInfo::PlayRate);
    };
    const auto talkers = CurrentTalkers();
    for (const auto& talker : *talkers) add(*talker);
    if (talkers == _mixedTalkers) return mix;
    // Mix removed talkers once more while their volume falls to 0. Otherwise, their end would be a click.
    for (const auto& talker : *_mixedTalkers) {
        // Compares the objects and not their ids. If a talker was removed and created again with
        // the same id, the old one fades out while the new one already plays.
        if (std::ranges::find(*talkers, talker) != talkers->end()) continue;
        talker->Muted = true;
        add(*talker);
    }
    _mixedTalkers = talkers;
    return mix;
}

// Interpolates between mixed samples. The last mixed sample of a call is needed again in the next one.
std::span<float> VoiceOutput::MixAtDeviceRate(std::size_t samples, std::int64_t now) {
    // The number of mixed samples for each device sample. For 100 samples at 44100, this is about
    // 1.088, and `end` is 108.84 if _position was 0. So 108 samples are mixed, and 0.84 remains as
    // the next _position.
    const double step = static_cast<double>(VoiceInfo::PlayRate) / _outRate;
    const double end = step * static_cast<double>(samples) + _position;
    const std::span<const float> mix = Mix(static_cast<std::size_t>(end), now);
    // Index 0 is the last sample of the previous call, and index k is mix[k - 1]. This lets the
    // interpolation continue across the border between two calls.
    const auto sample = [&](std::size_t k) -> double { return k == 0 ? _lastMixed : mix[k - 1]; };
    if (_resampled.size() < samples) _resampled.resize(samples);
    double position = _position;
    for (std::size_t i = 0; i < samples; ++i, position += step) {
        // Both indexes are limited to the size of the mix, so that neither rounding in the running
        // sum nor a last partial step reads beyond its end.
        const std::size_t k = std::min(static_cast<std::size_t>(position), mix.size());
        const double before = sample(k);
        const double after = sample(std::min(k + 1, mix.size()));
        _resampled[i] = static_cast<float>(before + (position - static_cast<double>(k)) * (after - before));
    }
    if (!mix.empty()) _lastMixed = mix.back();
    _position = end - static_cast<double>(mix.size());
    return {_resampled.data(), samples};
}

void VoiceOutput::Fill(std::span<float> data, int channels) {
    const std::int64_t start = VoiceInfo::Now();
    const auto channelCount = static_cast<std::size_t>(channels);
    const std::size_t samples = data.size() / channelCount;
    // Holding a copy of the pointer keeps the queue alive if EndRecord runs during this call.
    std::shared_ptr<Queue<Block>> recording;
    {
        const std::scoped_lock lock(_mutex);
        recording = _recording;
    }
    const std::span<float> block =
        _outRate == VoiceInfo::PlayRate ? Mix(samples, start) : MixAtDeviceRate(samples, start);
    _volume.BeginBlock(SpeakerOn ? Volume.load() : 0, samples);
    for (std::size_t i = 0; i < samples; ++i) {
        // The sum of several talkers can exceed the range: two at 0.8 give 1.6, which becomes 1.
        // FlushRecord also relies on this limit when it converts to 16 bits.
        block[i] = std::clamp(_volume.At(i) * block[i], -1.0f, 1.0f);
        std::fill_n(&data[i * channelCount], channelCount, block[i]);
    }
    // The recording gets the samples after the volume and the limit, so it contains what is
    // played, at the device's rate.
    if (recording) recording->Push(Block(block.begin(), block.end()));

    const std::int64_t duration = VoiceInfo::Now() - start;
    SamplesOut += static_cast<std::int64_t>(samples);
    ++Callbacks;
    CallbackTicks += duration;
    // Reading and then storing is enough as long as Fill is the only writer.
    MaxCallbackTicks = std::max(MaxCallbackTicks.load(), duration);
}

// ---- Recording

static constexpr std::size_t headerSize = 44;

void VoiceOutput::Record(const std::string& path) {
    StopRecord();
    FileHandle file(path, FileHandle::Mode::Write);
    // Reserves the space of the header, whose sizes are not known yet. WriteHeader fills it in
    // later. The members change only after this write, so a failure here leaves no half-started
    // recording.
    file.Write(std::array<std::uint8_t, headerSize>{});
    _file = std::move(file);
    _samplesInFile = 0;
    const std::scoped_lock lock(_mutex);
    _recording = std::make_shared<Queue<Block>>();
}

void VoiceOutput::FlushRecord() try {
    // Needs no lock, because only the main thread changes this pointer.
    if (!_recording) return;
    bool hasWritten = false;
    while (const auto block = _recording->Pop()) {
        ByteBuffer bytes(block->size() * 2);
        for (std::size_t i = 0; i < block->size(); ++i)
            StoreLittle(&bytes[i * 2], static_cast<std::int16_t>((*block)[i] * 32767));
        _file.Write(bytes);
        _samplesInFile += static_cast<std::int64_t>(block->size());
        hasWritten = true;
    }
    if (!hasWritten) return;
    // The header follows the samples, so that its sizes never count samples that were not yet
    // written.
    WriteHeader();
    _file.Sync();
} catch (const IoException&) {
    // Ends the recording before the exception goes on. Otherwise, Update would try the failing
    // file again every half second.
    EndRecord();
    throw;
}

void VoiceOutput::WriteHeader() {
    std::array<std::uint8_t, headerSize> header{};
    const auto text = [&](std::size_t offset, std::string_view word) {
        std::ranges::copy(word, header.begin() + offset);
    };
    const auto dataSize = static_cast<std::uint32_t>(_samplesInFile * 2);
    const auto rate = static_cast<std::uint32_t>(_outRate);
    text(0, "RIFF");
    // Counts all bytes after this field: the 36 other bytes of the header and the samples. For
    // 24000 samples, dataSize is 48000, and this is 48036.
    StoreLittle<std::uint32_t>(&header[4], 36 + dataSize);
    text(8, "WAVEfmt ");
    StoreLittle<std::uint32_t>(&header[16], 16);
    StoreLittle<std::uint16_t>(&header[20], 1);  // PCM
    StoreLittle<std::uint16_t>(&header[22], 1);  // the number of channels
    StoreLittle<std::uint32_t>(&header[24], rate);
    StoreLittle<std::uint32_t>(&header[28], 2 * rate);
    StoreLittle<std::uint16_t>(&header[32], 2);
    StoreLittle<std::uint16_t>(&header[34], 16);
    text(36, "data");
    StoreLittle<std::uint32_t>(&header[40], dataSize);
    _file.WriteAt(0, header);
}

void VoiceOutput::StopRecord() {
    // If this throws, FlushRecord has already called EndRecord, so the recording is over in either
    // case.
    FlushRecord();
    EndRecord();
}

void VoiceOutput::EndRecord() {
    _file = {};
    const std::scoped_lock lock(_mutex);
    _recording.reset();
}

void VoiceOutput::Update() {
    std::vector<std::shared_ptr<const TalkerList>> unused;  // deleted after the mutex is unlocked
    {
        const std::scoped_lock lock(_mutex);
        // Moves the lists that are still in use to the front and returns the rest. A count of 1
        // cannot rise again, because new copies are made only from _talkers, which no longer
        // points to these lists.
        const auto [first, last] = std::ranges::partition(
            _replacedTalkers, [](const auto& talkers) { return talkers.use_count() > 1; });
        unused.assign(first, last);
        _replacedTalkers.erase(first, last);
    }
    if (!_recording || Time::Unscaled() < _nextFlush) return;
    _nextFlush = Time::Unscaled() + 0.5;
    FlushRecord();
}

}  // namespace Velmora::VoiceCore
