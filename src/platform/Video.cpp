#include "platform/Video.h"

#include <algorithm>

#include "platform/Frame.h"

namespace Velmora::Platform {

// An MP4 file tells the size of its picture in the header of a track: two numbers in 16.16 fixed point,
// behind dates that are longer in its second version. A sound track tells 0.
Asset<VideoClip> VideoClip::FromPackage(const std::string& name, std::span<const std::uint8_t> file) {
    constexpr std::string_view header = "tkhd";
    constexpr std::ptrdiff_t version = 4, width = 80, longer = 12;
    const auto clip = Make<VideoClip>(name, 1, 1);
    for (auto at = file.begin();; ++at) {
        at = std::search(at, file.end(), header.begin(), header.end());
        if (file.end() - at < width + longer + 8) return clip;
        const auto size = at + width + (at[version] == 1 ? longer : 0);
        if (const int pixels = size[0] << 8 | size[1]) {
            clip->Width = pixels;
            clip->Height = std::max(size[4] << 8 | size[5], 1);
            return clip;
        }
    }
}

void VideoPlayer::Play() {
    _isPlaying = true;
    Frame::Post([player = Ref<VideoPlayer>(this)] {
        if (!player || !player->_isPlaying) return;
        player->_isPlaying = false;
        player->Failed("this device plays no video");
    });
}

}  // namespace Velmora::Platform
