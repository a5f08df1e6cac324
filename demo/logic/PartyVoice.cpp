#include "PartyVoice.h"

#include "platform/device/Input.h"

namespace Velmora::Main {

using namespace VoiceCore;

void PartyVoice::Start() {
    _output = VoiceOutput::Create();
    // Make returns null, because this build cannot use microphones. A test signal takes their place.
    std::shared_ptr<IVoiceSource> source = VoiceMicFactory::Make();
    if (!source) source = std::make_shared<TestSignalSource>();
    _sender.SetSource(std::move(source));
}

// The player speaks while V is held down.
void PartyVoice::Update() {
    constexpr std::uint32_t ownId = 1;
    _sender.Transmit = Platform::Input::IsDown(Platform::Key::Letter('V'));
    _sender.Pump();
    for (VoiceFrame frame; _sender.TryTake(frame); _sender.Recycle(std::move(frame)))
        _output->Talker(ownId, true)->Push(frame.Seq, frame.Sample, frame.Flags, frame.Data, 0, frame.Length);
}

void PartyVoice::OnDestroyed() {
    if (_output) _output->Close();
}

}  // namespace Velmora::Main
