// What is drawn to: the screen, textures, and what goes with them.
#pragma once

#include <GLES3/gl3.h>

#include <map>
#include <tuple>

#include "platform/device/Screen.h"
#include "platform/drawing/gles/GlTextures.h"

namespace Velmora::Platform {

class GlTargets {
  public:
    explicit GlTargets(GlTextures& textures) : _textures(textures) {}
    ~GlTargets();

    // Something to draw to. The one with several samples a pixel is copied to a plain one before anybody
    // reads it.
    struct Surface {
        GLuint Frame = 0;
        PixelSize Size;
        TextureFormat Format = TextureFormat::Rgba8;
        int Samples = 0;
    };
    const Surface& Current() const { return _now; }
    bool IsScreen() const { return _isScreen; }

    // Draws there from now on; no target is the screen.
    void DrawTo(const Asset<RenderTexture>& target, int samples = 0);
    // What is there now is whole: nobody draws to it with depth or samples any more.
    void Finish();
    // Frees what is no longer used; windows that are pulled larger would leave a trail of buffers.
    void Sweep();

  private:
    Surface SurfaceOf(const Asset<RenderTexture>& target);
    Surface SampledLike(const Surface& plain, int samples);
    GLuint DepthFor(PixelSize size, int samples);
    void Bind(const Surface& surface);

    GlTextures& _textures;
    Surface _now, _plain;  // the second one while the first has several samples
    bool _isScreen = true;
    bool _hasDepth = false;  // that somebody may still need
    Asset<RenderTexture> _screen;
    std::map<std::uint64_t, std::pair<Ref<RenderTexture>, GLuint>> _frames;  // framebuffers of textures
    // By size and samples, for the framebuffers that are new in this frame.
    std::map<std::tuple<int, int, int>, GLuint> _depths;
    struct Sampled {
        GLuint Frame = 0, Colours = 0;
        bool WasUsed = false;  // in this frame
        bool IsWhole = false;  // else the device can't do this
    };
    std::map<std::tuple<int, int, int, TextureFormat>, Sampled> _sampled;
};

}  // namespace Velmora::Platform
