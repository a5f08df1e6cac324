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
    const auto source = output->_src = object->Add<SoundSource>();
    source->Clip = Make<SoundClip>("voice", SoundData::Silence(output->_outRate, 1, output->_outRate));
    source->Loops = true;
    source->IgnoresListener = true;
    source->SetFilter([self = &*output](std::span<float> data, int channels) { self->Fill(data, channels); });
    source->Play();
    return output;
}

void VoiceOutput::Close() {
    if (_src) _src->Stop();
    Destroy(Object());
    StopRecord();  // may fail
}

void VoiceOutput::OnDestroyed() {
    if (_src) _src->SetFilter({});  // when this component alone goes
    StopRecord();
}

// ---- Who speaks

std::shared_ptr<const VoiceOutput::TalkerList> VoiceOutput::Now() const {
    const std::scoped_lock lock(_gate);
    return _talkers;
}

VoiceOutput::TalkerList VoiceOutput::Talkers() const { return *Now(); }

std::shared_ptr<VoiceTalker> VoiceOutput::Talker(std::uint32_t id, bool make) {
    const auto find = [id](const TalkerList& talkers) -> std::shared_ptr<VoiceTalker> {
        const auto found = std::ranges::find(talkers, id, [](const auto& talker) { return talker->Id; });
        return found == talkers.end() ? nullptr : *found;
    };
    const auto known = find(*Now());
    if (known || !make) return known;
    // Outside the lock: the sound thread must not wait for the new one's decoder.
    const auto made = std::make_shared<VoiceTalker>(id);
    const std::scoped_lock lock(_gate);
    if (const auto others = find(*_talkers)) return others;
    auto talkers = *_talkers;
    talkers.push_back(made);
    Replace(std::move(talkers));
    return made;
}

void VoiceOutput::Remove(std::uint32_t id) {
    const std::scoped_lock lock(_gate);
    auto talkers = *_talkers;
    std::erase_if(talkers, [id](const auto& talker) { return talker->Id == id; });
    Replace(std::move(talkers));
}

void VoiceOutput::Replace(TalkerList talkers) {
    _left.push_back(std::exchange(_talkers, std::make_shared<const TalkerList>(std::move(talkers))));
}

// ---- The sound thread

std::span<float> VoiceOutput::Mix(std::size_t samples, const TalkerList& talkers, std::int64_t now) {
    if (_mix.size() < samples) _mix.resize(samples);
    const std::span<float> mix(_mix.data(), samples);
    std::ranges::fill(mix, 0.0f);
    for (const auto& talker : talkers)
        talker->Mix(mix, now, static_cast<double>(VoiceInfo::TicksPerSecond) / VoiceInfo::PlayRate);
    return mix;
}

// To a device of another rate: between the samples, of which the last one is kept for the next time.
std::span<float> VoiceOutput::Resample(std::size_t frames, const TalkerList& talkers, std::int64_t now) {
    const double step = static_cast<double>(VoiceInfo::PlayRate) / _outRate;
    const double end = step * static_cast<double>(frames) + _resPos;
    const std::span<const float> mix = Mix(static_cast<std::size_t>(end), talkers, now);
    const auto sample = [&](std::size_t k) -> double { return k == 0 ? _resLast : mix[k - 1]; };
    if (_res.size() < frames) _res.resize(frames);
    double at = _resPos;
    for (std::size_t i = 0; i < frames; ++i, at += step) {
        const std::size_t k = std::min(static_cast<std::size_t>(at), mix.size());
        const double before = sample(k), after = sample(std::min(k + 1, mix.size()));
        _res[i] = static_cast<float>(before + (at - static_cast<double>(k)) * (after - before));
    }
    if (!mix.empty()) _resLast = mix.back();
    _resPos = end - static_cast<double>(mix.size());
    return {_res.data(), frames};
}

void VoiceOutput::Fill(std::span<float> data, int channels) {
    const std::int64_t start = VoiceInfo::Now();
    const auto width = static_cast<std::size_t>(channels);
    const std::size_t frames = data.size() / width;
    std::shared_ptr<const TalkerList> talkers;
    std::shared_ptr<Queue<Block>> record;
    {
        const std::scoped_lock lock(_gate);
        talkers = _talkers;
        record = _rec;
    }
    const std::span<float> block =
        _outRate == VoiceInfo::PlayRate ? Mix(frames, *talkers, start) : Resample(frames, *talkers, start);
    const float wanted = Volume, volume = SpeakerOn && std::isfinite(wanted) ? wanted : 0;
    for (std::size_t i = 0; i < frames; ++i) {
        block[i] = std::clamp(volume * block[i], -1.0f, 1.0f);
        std::fill_n(&data[i * width], width, block[i]);
    }
    if (record) record->Push(Block(block.begin(), block.end()));

    const std::int64_t took = VoiceInfo::Now() - start;
    SamplesOut += static_cast<std::int64_t>(frames);
    ++Callbacks;
    CallbackTicks += took;
    MaxCallbackTicks = std::max(MaxCallbackTicks.load(), took);
}

// ---- Recording

static constexpr std::size_t headerSize = 44;

void VoiceOutput::Record(const std::string& path) {
    StopRecord();
    FileHandle file(path, FileHandle::Mode::Write);
    file.Write(std::array<std::uint8_t, headerSize>{});
    _recFile = std::move(file);
    _recSamples = 0;
    const std::scoped_lock lock(_gate);
    _rec = std::make_shared<Queue<Block>>();
}

void VoiceOutput::FlushRecord() try {
    if (!_rec) return;
    bool hasWritten = false;
    while (const auto block = _rec->Take()) {
        ByteBuffer bytes(block->size() * 2);
        for (std::size_t i = 0; i < block->size(); ++i)
            StoreLittle(&bytes[i * 2], static_cast<std::int16_t>((*block)[i] * 32767));
        _recFile.Write(bytes);
        _recSamples += static_cast<std::int64_t>(block->size());
        hasWritten = true;
    }
    if (!hasWritten) return;
    WriteHeader();
    _recFile.Sync();
} catch (const IoException&) {
    EndRecord();
    throw;
}

void VoiceOutput::WriteHeader() {
    std::array<std::uint8_t, headerSize> header{};
    const auto text = [&](std::size_t at, std::string_view word) {
        std::ranges::copy(word, header.begin() + at);
    };
    const auto dataSize = static_cast<std::uint32_t>(_recSamples * 2),
               rate = static_cast<std::uint32_t>(_outRate);
    text(0, "RIFF");
    StoreLittle<std::uint32_t>(&header[4], 36 + dataSize);
    text(8, "WAVEfmt ");
    StoreLittle<std::uint32_t>(&header[16], 16);
    StoreLittle<std::uint16_t>(&header[20], 1);  // PCM
    StoreLittle<std::uint16_t>(&header[22], 1);  // channels
    StoreLittle<std::uint32_t>(&header[24], rate);
    StoreLittle<std::uint32_t>(&header[28], 2 * rate);
    StoreLittle<std::uint16_t>(&header[32], 2);
    StoreLittle<std::uint16_t>(&header[34], 16);
    text(36, "data");
    StoreLittle<std::uint32_t>(&header[40], dataSize);
    _recFile.WriteAt(0, header);
}

void VoiceOutput::StopRecord() {
    FlushRecord();
    EndRecord();
}

void VoiceOutput::EndRecord() {
    _recFile = {};
    const std::scoped_lock lock(_gate);
    _rec.reset();
}

void VoiceOutput::Update() {
    std::vector<std::shared_ptr<const TalkerList>> gone;
    {
        const std::scoped_lock lock(_gate);
        const auto [first, last] =
            std::ranges::partition(_left, [](const auto& talkers) { return talkers.use_count() > 1; });
        gone.assign(first, last);
        _left.erase(first, last);
    }
    if (!_rec || Time::Unscaled() < _flushAt) return;
    _flushAt = Time::Unscaled() + 0.5;
    FlushRecord();
}

}  // namespace Velmora::VoiceCore
