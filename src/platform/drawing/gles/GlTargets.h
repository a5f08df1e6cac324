// The framebuffers to which the renderer draws: for the screen, for textures, and for multisampling.
#pragma once

#include <array>
#include <map>
#include <tuple>

#include "platform/device/Screen.h"
#include "platform/drawing/gles/GlTextures.h"
#include "platform/drawing/gles/OpenGl.h"

namespace Velmora::Platform {

class GlTargets {
  public:
    explicit GlTargets(GlTextures& textures);
    ~GlTargets();

    // A framebuffer with its properties.
    struct Surface {
        GLuint Framebuffer = 0;
        PixelSize Size;
        TextureFormat Format = TextureFormat::Rgba8;
        int Samples = 0;  // per pixel; 0 without multisampling
    };
    // The surface that is being drawn to.
    const Surface& Current() const { return _current; }
    bool IsScreen() const { return _isScreen; }

    // Starts drawing to a texture, or to the screen if `target` is empty.
    void DrawTo(const Asset<RenderTexture>& target, int samples = 0);
    // Discards the image of the target, which is about to be replaced completely. Otherwise, a phone would
    // first read the old one from memory.
    void DiscardImage();
    // Ends drawing with depth and multisampling: copies the multisampled pixels to the target, which can then
    // be read. Drawing without depth may go on.
    void Resolve();
    // Copies the image of the screen to the window, and scales it to the window's size.
    void Present(PixelSize window);
    // Frees buffers that are no longer used. For example, each new size of the window needs other buffers.
    void FreeUnused();

  private:
    // Returns the surface of a texture, or that of the screen if `target` is empty.
    Surface SurfaceOf(const Asset<RenderTexture>& target);
    // Returns a multisampled surface of the same size and format, or `plain` if the device does not support
    // it.
    Surface MultisampledLike(const Surface& plain, int samples);
    // Returns a depth buffer. Targets of the same size that are new in this frame share it.
    GLuint DepthBufferFor(PixelSize size, int samples);
    void Bind(const Surface& surface);
    void BindWindow();

    GlTextures& _textures;
    // The buffers of the window. They are 0, except on iOS: there, SDL creates a framebuffer with a
    // renderbuffer for the window, and shows the renderbuffer that is bound at the end of a frame.
    GLuint _windowFramebuffer, _windowRenderbuffer;
    Surface _current;
    Surface _resolved;  // where the pixels of a multisampled surface are copied; otherwise equal to _current
    bool _isScreen = true;
    bool _isDrawing = false;       // true from DrawTo to Resolve
    Asset<RenderTexture> _screen;  // the image of the screen, which Present copies to the window
    // The framebuffers of textures, by the id of the texture.
    std::map<std::uint64_t, std::pair<Ref<RenderTexture>, GLuint>> _framebuffers;
    // The depth buffers that were created in this frame, by width, height and samples.
    std::map<std::tuple<int, int, int>, GLuint> _depthBuffers;
    struct Multisampled {
        // Two framebuffers that share their buffers. Passes use them in turn, because ANGLE, the driver of
        // many Android phones, copies pixels late: if the next pass clears the same framebuffer, the copy is
        // cleared, too.
        std::array<GLuint, 2> Framebuffers{};
        GLuint Colours = 0;
        bool WasUsed = false;     // in this frame
        bool IsComplete = false;  // whether the device supports this combination
    };
    // The buffers for multisampling, by width, height, samples and format.
    std::map<std::tuple<int, int, int, TextureFormat>, Multisampled> _multisampled;
};

}  // namespace Velmora::Platform
