// Voice chat, as far as one player can try it alone. A real game sends the encoded voice frames to the other
// players of the party. This one plays them back to the player, who hears what the others would hear.
#pragma once

#include "audio/voice/VoiceOutput.h"
#include "audio/voice/VoiceSender.h"

namespace Velmora::Main {

class PartyVoice final : public Platform::Component {
  public:
    void Start() override;
    void Update() override;
    void OnDestroyed() override;

  private:
    static constexpr int Bitrate = 16000, Complexity = 5;
    VoiceCore::VoiceSender _sender{Bitrate, Complexity};
    Platform::Ref<VoiceCore::VoiceOutput> _output;
};

}  // namespace Velmora::Main
