// The pictures of a video file, one after the other, by libavcodec, where it is installed. For one thread at
// a time.
#pragma once

#include <memory>

#include "base/Bytes.h"
#include "platform/assets/Bitmap.h"

namespace Velmora::Platform {

class VideoFile {
  public:
    // Throws a NotSupportedException without libavcodec, or for what it does not know, and an
    // InvalidDataException for a file that is no video.
    explicit VideoFile(std::shared_ptr<const ByteBuffer> file);
    ~VideoFile();

    // The next picture, and how many seconds after the first one it is shown; false at the end.
    bool Read(Bitmap& picture, double& at);
    void Rewind();

  private:
    struct Decoder;
    std::unique_ptr<Decoder> _decoder;
};

}  // namespace Velmora::Platform
