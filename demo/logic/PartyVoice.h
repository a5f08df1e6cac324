// The party's voice. This server has no messages for it, so a player who speaks hears himself as others
// would.
#pragma once

#include "audio/voice/VoiceOutput.h"
#include "audio/voice/VoiceSender.h"

namespace Velmora::Main {

class PartyVoice final : public Platform::Component {
  public:
    void Start() override;
    void Update() override;  // speaks while V is held
    void OnDestroyed() override;

  private:
    VoiceCore::VoiceSender _sender{16000, 5};
    Platform::Ref<VoiceCore::VoiceOutput> _output;
};

}  // namespace Velmora::Main
