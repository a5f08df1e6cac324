#include "PartyVoice.h"

#include "platform/device/Input.h"

namespace Velmora::Main {

using namespace VoiceCore;

void PartyVoice::Start() {
    _output = VoiceOutput::Create();
    std::shared_ptr<IVoiceSource> source = VoiceMicFactory::Make();
    if (!source) source = std::make_shared<TestSignalSource>();
    _sender.SetSource(std::move(source));
}

void PartyVoice::Update() {
    constexpr std::uint32_t self = 1;
    _sender.Transmit = Platform::Input::IsDown(Platform::Key::Letter('V'));
    _sender.Pump();
    for (VoiceFrame frame; _sender.TryTake(frame); _sender.Recycle(std::move(frame)))
        _output->Talker(self, true)->Push(frame.Seq, frame.Sample, frame.Flags, frame.Data, 0, frame.Length);
}

void PartyVoice::OnDestroyed() {
    if (_output) _output->Close();
}

}  // namespace Velmora::Main
