// Decodes the frames of a video file one after the other, with libavcodec, if that is installed. Only one
// thread at a time may use a VideoFile.
#pragma once

#include <memory>

#include "base/Bytes.h"
#include "platform/assets/Bitmap.h"

namespace Velmora::Platform {

class VideoFile {
  public:
    // Throws a NotSupportedException if libavcodec is not installed, and an InvalidDataException if the
    // file is damaged or of a kind that libavcodec does not support.
    explicit VideoFile(std::shared_ptr<const ByteBuffer> file);
    ~VideoFile();

    // Decodes the next frame. `time` is the moment at which it is due, in seconds after the start of the
    // video. Returns false at the end.
    bool Read(Bitmap& image, double& time);
    void Rewind();  // continues with the first frame

  private:
    struct Decoder;
    std::unique_ptr<Decoder> _decoder;
};

}  // namespace Velmora::Platform
